#include <TYVDynamics/TYVDynObject.h>

#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/TYVDynInputForExpression.h>

#include "Frame/VEQDynImplClass.h"
#include "Frame/VEQDynInputForExpression.h"

namespace {

/// The handle of a binding, made when it is asked for the first time; it belongs to the binding's owner.
template <class Handle, class Entry>
Handle* GetHandle(TYVDynFactory& factory, Entry* entry) {
    if (!entry) return nullptr;
    if (TYVDynObject* handle = entry->GetPublicObject()) return static_cast<Handle*>(handle);
    Handle* handle = VEQMemAllocator::NewObject<Handle>(*factory.GetMemAllocator(), *entry, factory);
    if (handle) entry->AddRef();  // the handle's
    return handle;
}

}  // namespace

TYVDynObject::TYVDynObject(TYVDynFactory& factory, VEQDynImplClass& implementation)
    : factory_(factory), implementation_(implementation) {
    factory_.RegisterObject(this, &implementation_);
    implementation_.SetPublicObject(this);
}

TYVDynObject::~TYVDynObject() {
    // Another object may stand on the same implementation by now; it stays known to it.
    if (implementation_.GetPublicObject() == this) implementation_.SetPublicObject(nullptr);
    implementation_.Release();
    factory_.UnregisterObject(this);
}

void TYVDynObject::MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    implementation_.MapOuputParamValue(id, variable);
}

TYVDynInputForExpression* TYVDynObject::GetOutputVarForExpression(TYVDynOutputParamEnum id) {
    return GetHandle<TYVDynInputForExpression>(*GetTYVDynFactory(), implementation_.FindInputForExpression(id));
}

TYVDynParameterForExpression* TYVDynObject::GetParamVarForExpression(TYVDynOutputParamEnum id) {
    return GetHandle<TYVDynParameterForExpression>(*GetTYVDynFactory(), implementation_.FindParameterForExpression(id));
}

void TYVDynObject::SetUniqueStringId(VEQTYVString id) {
    implementation_.SetUniqueStringId(id);
}

VEQTYVString TYVDynObject::GetUniqueStringId() const {
    return implementation_.GetUniqueStringId();
}

void TYVDynObject::ScaleMass(double) {}

void TYVDynObject::ScaleDistance(double) {}

void TYVDynObject::TranslateOrigin(double, double, double) {}

void TYVDynObject::RemoveInstance(VEQMemAllocator& allocator, TYVDynObject* object) {
    VEQMemAllocator::DeleteObject(allocator, object);
}
