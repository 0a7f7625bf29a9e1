#include <TYVDynamics/TYVDynFactory.h>

#include <TYVDynamics/TYVDynInputForExpression.h>
#include <TYVDynamics/TYVDynObject.h>

#include "Frame/RecordMode.h"
#include "Frame/VEQDynExpressionManager.h"
#include "Frame/VEQDynInputForExpression.h"
#include "Support/Environment.h"

namespace {

bool IsSwitchedOff(const char* variable) {
    const VEQTYVString text = VEQTYVGetEnv(variable).ToLower();
    return text == "0" || text == "false";
}

}  // namespace

TYVDynFactory::TYVDynFactory(VEQMemAllocator& allocator)
    : allocator_(allocator), expressionManager_(new (allocator) VEQDynExpressionManager(allocator, *this)) {
    if (IsSwitchedOff("TYVDynScaleDistance")) scaleDistance_.Fix(1.0);
    if (IsSwitchedOff("TYVDynTranslateOrigin")) TYVDynFactory::SetTranslateOrigin(0.0, 0.0, 0.0);
    if (IsSwitchedOff("TYVDynScaleMass")) scaleMass_.Fix(1.0);
}

TYVDynFactory::~TYVDynFactory() {
    delete fileName_;
    if (expressionManager_) expressionManager_->Release();
}

void TYVDynFactory::SetTYVDynMessageReceiver(TYVDynMessageReceiverInterface* receiver) {
    receiver_ = receiver;
    if (expressionManager_) expressionManager_->SetTYVDynMessageReceiver(receiver);
}

void TYVDynFactory::Scale::Fix(double newValue) {
    if (!isFixed) value = newValue;
    isFixed = true;
}

void TYVDynFactory::GetTranslateOrigin(double* x, double* y, double* z) const {
    *x = origin_[0];
    *y = origin_[1];
    *z = origin_[2];
}

void TYVDynFactory::SetTranslateOrigin(double x, double y, double z) {
    if (isOriginFixed_) return;
    const double scale = scaleDistance_.value;
    origin_[0] = scale * x;
    origin_[1] = scale * y;
    origin_[2] = scale * z;
    isOriginFixed_ = true;
    scaleDistance_.Fix(scale);
}

void TYVDynFactory::SetScaleDistance(double scale) {
    scaleDistance_.Fix(scale);
}

void TYVDynFactory::SetScaleMass(double scale) {
    scaleMass_.Fix(scale);
}

bool TYVDynFactory::IsScalingFixed() const {
    return isOriginFixed_ && scaleDistance_.isFixed && scaleMass_.isFixed;
}

void TYVDynFactory::AddRef(TYVDynObject* object) {
    if (object) ++object->refCount_;
}

void TYVDynFactory::Release(TYVDynObject* object) {
    if (object && --object->refCount_ <= 0) TYVDynObject::RemoveInstance(allocator_, object);
}

void TYVDynFactory::ResetMaxTag() {
    TYVDynResetMaxTag();
}

void TYVDynFactory::SetRecorder(TYVDynRecorderInterface* recorder) {
    recorder_ = recorder;
    if (!recorder || !fileName_ || ReadRecordMode() == RecordMode::None) return;
    recorder->SetRecordFile(VEQTYVChangeFileExt(*fileName_, "").str());
}

void TYVDynFactory::StopRecording() {
    TYVDynRecorderInterface* recorder = GetRecorder();
    if (recorder && ReadRecordMode() != RecordMode::None) recorder->EndRecording();
    recorder_ = nullptr;
}

void TYVDynFactory::SetFileName(VEQTYVString* fileName) {
    if (fileName != fileName_) delete fileName_;
    fileName_ = fileName;
}

bool TYVDynFactory::IsRegistered(const TYVDynObject* object) const {
    return object->previous_ || firstObject_ == object;
}

void TYVDynFactory::RegisterObject(TYVDynObject* object, VEQDynImplClass*) {
    if (isThreadSafe_ || IsRegistered(object)) return;
    object->previous_ = lastObject_;
    (lastObject_ ? lastObject_->next_ : firstObject_) = object;
    lastObject_ = object;
}

void TYVDynFactory::UnregisterObject(TYVDynObject* object) {
    if (!IsRegistered(object)) return;
    (object->previous_ ? object->previous_->next_ : firstObject_) = object->next_;
    (object->next_ ? object->next_->previous_ : lastObject_) = object->previous_;
    object->previous_ = object->next_ = nullptr;
}
