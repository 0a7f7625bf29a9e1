/*
 * Keeps what the objects of one model share: allocator, expression manager, message receiver,
 * units and origin, and a linked list of the public objects. Each scale and the origin can be
 * fixed once, by the environment, a setter, DetectAutomaticScale or TakeOverUnits, and later
 * attempts leave them as they are. Objects enter the list in their constructor and leave it in
 * their destructor; a change of units walks through the list and converts each of them.
 */
#include <TYVDynamics/TYVDynFactory.h>

#include <TYVDynamics/TYVDynInputForExpression.h>
#include <TYVDynamics/TYVDynObject.h>

#include <algorithm>
#include <cmath>

#include "Frame/EntryFunctions.h"
#include "Frame/HostMessages.h"
#include "Frame/VEQDynExpressionManager.h"
#include "Frame/VEQDynInputForExpression.h"
#include "Frame/VEQDynMeasuredBody.h"
#include "Support/Environment.h"
#include "Support/EnvironmentVariables.h"

namespace {

// Only "0" and "false", in capitals or not, switch off.
bool IsSwitchedOff(const char* variable) {
    const VEQTYVString text = VEQTYVGetEnv(variable).ToLower();
    return text == "0" || text == "false";
}

/// Power of ten that brings a quantity between 10^lowest and 10^highest; 0 when it lies there or is no positive number.
int FindAdjustingPower(double quantity, double lowest, double highest) {
    // Written as a negation so that NaN gives 0 as well.
    if (!(quantity > 0.0) || std::isinf(quantity)) return 0;
    const double power = std::log10(quantity);
    // A quantity that is too small ends between 0.1 and 1: 0.005 has the logarithm -2.3, floor -3,
    // hence power 2 and 0.5.
    if (power < lowest) return -static_cast<int>(std::floor(power)) - 1;
    // One that is too large ends between 10 and 100: 5000 has the logarithm 3.7, ceiling 4, hence
    // power -2 and 50.
    if (power > highest) return 2 - static_cast<int>(std::ceil(power));
    return 0;
}

const char* Explain(TYVDynCreateError reason) {
    switch (reason) {
        case TYVDynCreateError_None:
            break;
        case TYVDynCreateError_TooSmall:
            return "a dimension is too small or infinite; nothing has been created";
        case TYVDynCreateError_BadCount:
            return "a count or size is not positive, or too large; nothing has been created";
        case TYVDynCreateError_NotBuilt:
            return "nothing can be built from these data";
        case TYVDynCreateError_Missing:
            return "an object or array is missing; nothing has been created";
        case TYVDynCreateError_BadCoefficient:
            return "a coefficient is negative, or a friction or restitution above 1; nothing has been created";
    }
    return "";
}

}  // namespace

// The manager can be null when memory runs out; MakeFactory looks for that afterwards.
TYVDynFactory::TYVDynFactory(VEQMemAllocator& allocator)
    : allocator_(allocator), expressionManager_(new (allocator) VEQDynExpressionManager(allocator, *this)) {
    // Switching off means fixing the neutral value now, so that neither the host nor the automatic
    // scaling can change it later.
    if (IsSwitchedOff(Listed("TYVDynScaleDistance"))) scaleDistance_.Fix(1.0);
    // This fixes the distance scale too, at the value it has by then.
    if (IsSwitchedOff(Listed("TYVDynTranslateOrigin"))) TYVDynFactory::SetTranslateOrigin(0.0, 0.0, 0.0);
    if (IsSwitchedOff(Listed("TYVDynScaleMass"))) scaleMass_.Fix(1.0);
}

// Gives a complete factory or null: one without an expression manager is removed again.
TYVDynFactory* TYVDynFactory::MakeFactory(VEQMemAllocator& allocator) {
    void* block = allocator.TryAllocateMemory(sizeof(TYVDynFactory));
    TYVDynFactory* factory = block ? new (block) TYVDynFactory(allocator) : nullptr;
    if (!factory || factory->expressionManager_) return factory;
    TYVDynRemoveFactory(factory);
    return nullptr;
}

TYVDynFactory::~TYVDynFactory() {
    delete fileName_;
    if (expressionManager_) expressionManager_->Release();
}

// Later objects get the receiver from Publish.
void TYVDynFactory::SetTYVDynMessageReceiver(TYVDynMessageReceiverInterface* receiver) {
    receiver_ = receiver;
    if (expressionManager_) expressionManager_->SetTYVDynMessageReceiver(receiver);
}

// The first valid value stays. Zero, negative numbers, infinity and NaN are ignored and leave the
// scale free.
void TYVDynFactory::Scale::Fix(double newValue) {
    if (isFixed || !(newValue > 0.0) || std::isinf(newValue)) return;
    value = newValue;
    isFixed = true;
}

void TYVDynFactory::GetTranslateOrigin(double* x, double* y, double* z) const {
    *x = origin_[0];
    *y = origin_[1];
    *z = origin_[2];
}

// Takes the origin in the host's units and stores it in scaled ones: with a scale of 10, x = 2
// becomes 20. The sum in the test is not finite as soon as one coordinate is not.
void TYVDynFactory::SetTranslateOrigin(double x, double y, double z) {
    if (isOriginFixed_ || !std::isfinite(x + y + z)) return;
    const double scale = scaleDistance_.value;
    origin_[0] = scale * x;
    origin_[1] = scale * y;
    origin_[2] = scale * z;
    isOriginFixed_ = true;
    // The stored origin already contains this scale, so a later change would make the two
    // disagree.
    scaleDistance_.Fix(scale);
}

void TYVDynFactory::SetScaleDistance(double scale) {
    scaleDistance_.Fix(scale);
}

void TYVDynFactory::SetScaleMass(double scale) {
    scaleMass_.Fix(scale);
}

// When this holds, DetectAutomaticScale changes nothing.
bool TYVDynFactory::IsScalingFixed() const {
    return isOriginFixed_ && scaleDistance_.isFixed && scaleMass_.isFixed;
}

// Chooses whatever is still free from the measured bodies, in a necessary order: mass first,
// because moments of inertia grow with it, then distance from the moments so scaled, then the
// origin from the scaled center. Without usable bodies both scales become 1 and the origin zero,
// and they are fixed all the same.
void TYVDynFactory::DetectAutomaticScale(const std::vector<VEQDynMeasuredBody>& bodies) {
    double largestMass = 0.0;
    double largestMoment = 0.0;
    double totalMass = 0.0;
    VEQTYV3Vector massTimesCenter;
    for (const VEQDynMeasuredBody& body : bodies) {
        if (!std::isfinite(body.mass * body.centerOfGravity.Norm())) continue;  // immovable or nowhere
        totalMass += body.mass;
        massTimesCenter += body.centerOfGravity * body.mass;
        // Fixed bodies count for the center of gravity but not for the scales.
        if (body.isFixed) continue;
        largestMass = std::max(largestMass, body.mass);
        if (body.mass != 0.0) largestMoment = std::max(largestMoment, body.principalMoments.Norm());
    }

    if (!scaleMass_.isFixed) {
        const double scale = std::pow(10.0, FindAdjustingPower(largestMass, -1.0, 2.0));
        for (TYVDynObject* object : GetObjects())
            object->ScaleMass(scale);
        SetScaleMass(scale);
        // Brings the measured moment to the new mass scale, in which the distance scale is chosen.
        largestMoment *= scale;
    }
    double scaleOfCenter = 1.0;
    // The halved power is cut to a whole number: a moment of 0.0002 asks for power 3, which gives
    // 1, so distances grow by 10 and the moment by 100, to 0.02.
    if (!scaleDistance_.isFixed) {
        // A moment of inertia takes the distance scale twice.
        scaleOfCenter = std::pow(10.0, FindAdjustingPower(largestMoment, -2.0, 3.0) / 2);
        SetScaleDistance(scaleOfCenter);
        for (TYVDynObject* object : GetObjects())
            object->ScaleDistance(scaleOfCenter);
    }
    if (!isOriginFixed_) {
        VEQTYV3Vector center;
        if (totalMass != 0.0) {
            // The mass scale cancels out here, so the unscaled sums serve.
            center = massTimesCenter * (scaleOfCenter / totalMass);
            for (TYVDynObject* object : GetObjects())
                object->TranslateOrigin(-center.x, -center.y, -center.z);
        }
        // SetTranslateOrigin multiplies by the distance scale, so it is divided out first. A
        // measured center of 2 with a new scale of 10 moves the objects by -20; -2 is passed on
        // and -20 stored.
        const VEQTYV3Vector origin = center / -GetScaleDistance();
        SetTranslateOrigin(origin.x, origin.y, origin.z);
    }
}

// Takes units and origin from elsewhere, or returns false before anything has changed. What is
// already fixed must agree exactly; what is free must lie within the limits, which NaN fails. The
// origin is expected in scaled units, unlike that of SetTranslateOrigin.
bool TYVDynFactory::TakeOverUnits(double scaleDistance, double scaleMass, const double* origin) {
    constexpr double most = 1e30;
    const auto canBe = [](const Scale& scale, double value) {
        return scale.isFixed ? value == scale.value : value > 1.0 / most && value < most;
    };
    const bool canBeOrigin =
        isOriginFixed_ ? std::equal(origin, origin + 3, origin_) : std::hypot(origin[0], origin[1], origin[2]) < most;
    if (!canBe(scaleDistance_, scaleDistance) || !canBe(scaleMass_, scaleMass) || !canBeOrigin) return false;
    // The objects are converted before SetScaleMass, after which the scale would count as fixed
    // and they would be passed over.
    for (TYVDynObject* object : GetObjects()) {
        if (!scaleMass_.isFixed) object->ScaleMass(scaleMass);
    }
    SetScaleMass(scaleMass);
    // Must be read before the next line fixes the scale.
    const bool isDistanceFree = !scaleDistance_.isFixed;
    SetScaleDistance(scaleDistance);
    // Each object is scaled before it is moved, because the origin is in scaled units.
    for (TYVDynObject* object : GetObjects()) {
        if (isDistanceFree) object->ScaleDistance(scaleDistance);
        if (!isOriginFixed_) object->TranslateOrigin(origin[0], origin[1], origin[2]);
    }
    std::copy_n(origin, 3, origin_);
    isOriginFixed_ = true;
    return true;
}

// One unsound dimension is enough to refuse; an empty list passes.
TYVDynCreateError TYVDynFactory::CheckDimensions(std::initializer_list<double> dimensions) const {
    const auto isSound = [&](double d) { return std::isfinite(d) && d >= GetMinimumDimension(); };
    return std::ranges::all_of(dimensions, isSound) ? TYVDynCreateError_None : TYVDynCreateError_TooSmall;
}

// Also writes the reason when there is none, so the host's variable is set after success too. True
// tells the caller to stop; error may be null.
bool TYVDynFactory::Refuse(int* error, TYVDynCreateError reason, const std::source_location& operation) const {
    if (error) *error = reason;
    if (reason == TYVDynCreateError_None) return false;
    ReportCall(*this, nullptr, operation, Explain(reason));
    return true;
}

void TYVDynFactory::AddRef(TYVDynObject* object) {
    if (object) ++object->refCount_;
}

// Destroys the object when its last reference goes; null is ignored.
void TYVDynFactory::Release(TYVDynObject* object) {
    if (object && --object->refCount_ <= 0) TYVDynObject::RemoveInstance(allocator_, object);
}

void TYVDynFactory::ResetMaxTag() {
    TYVDynResetMaxTag();
}

namespace {

/// Owner of the binding whose variable has this name; null when there is none that the host knows.
TYVDynObject* FindOwner(const VEQDynExpressionManager* manager, const VEQTYVString& name, TYVDynOutputParamEnum& id) {
    const VEQDynInputForExpression* entry = manager ? manager->FindInputByVariableName(name) : nullptr;
    if (!entry || !entry->GetOwner()) return nullptr;
    id = entry->GetOutputParam();
    return entry->GetOwner()->GetPublicObject();
}

}  // namespace

// Looks among the owner's outputs first, then among its parameters.
TYVDynInputForExpression* TYVDynFactory::FindVarForExpression(const VEQTYVString& name) const {
    TYVDynOutputParamEnum id = P_NOT_DEFINED;
    TYVDynObject* owner = FindOwner(expressionManager_, name, id);
    if (!owner) return nullptr;
    TYVDynInputForExpression* output = owner->GetOutputVarForExpression(id);
    return output ? output : owner->GetParamVarForExpression(id);
}

TYVDynParameterForExpression* TYVDynFactory::FindParamVarForExpression(const VEQTYVString& name) const {
    TYVDynOutputParamEnum id = P_NOT_DEFINED;
    TYVDynObject* owner = FindOwner(expressionManager_, name, id);
    return owner ? owner->GetParamVarForExpression(id) : nullptr;
}

// The recorder gets its file, without the extension, only if the name is known by now, so
// SetFileName has to come before.
void TYVDynFactory::SetRecorder(TYVDynRecorderInterface* recorder) {
    recorder_ = recorder;
    if (!recorder || !fileName_ || ReadRecordMode() == RecordMode::None) return;
    recorder->SetRecordFile(VEQTYVChangeFileExt(*fileName_, "").str());
}

// The environment is asked again here, and the recorder is forgotten whatever it says.
void TYVDynFactory::StopRecording() {
    TYVDynRecorderInterface* recorder = GetRecorder();
    if (recorder && ReadRecordMode() != RecordMode::None) recorder->EndRecording();
    recorder_ = nullptr;
}

// Takes ownership of the string. Setting the same pointer again must not delete it.
void TYVDynFactory::SetFileName(VEQTYVString* fileName) {
    if (fileName != fileName_) delete fileName_;
    fileName_ = fileName;
}

// Returns a copy of the list, so a walk over it does not follow links that change meanwhile.
std::vector<TYVDynObject*> TYVDynFactory::GetObjects() const {
    std::vector<TYVDynObject*> objects;
    for (TYVDynObject* object = firstObject_; object; object = object->next_)
        objects.push_back(object);
    return objects;
}

// The first object has no predecessor and is known by the head of the list instead.
bool TYVDynFactory::IsRegistered(const TYVDynObject* object) const {
    return object->previous_ || firstObject_ == object;
}

// Appends at the end, so the list keeps the order of creation. In the thread-safe mode nothing is
// linked, and an object already in the list is not linked twice.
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
    // Cleared links make the object count as unregistered, so a second call does nothing.
    object->previous_ = object->next_ = nullptr;
}
