/*
 * Ties each public object to its implementation and its factory. Construction enters it into the
 * factory's list and makes it known to the implementation; destruction undoes both and gives back
 * the reference. In between, calls are forwarded.
 */
#include <TYVDynamics/TYVDynObject.h>

#include <TYVDynamics/TYVDynFactory.h>

#include "Frame/VEQDynImplClass.h"
#include "Frame/VEQDynInputForExpression.h"

TYVDynObject::TYVDynObject(TYVDynFactory& factory, VEQDynImplClass& implementation)
    : factory_(factory), implementation_(implementation) {
    factory_.RegisterObject(this, &implementation_);
    implementation_.SetPublicObject(this);
}

TYVDynObject::~TYVDynObject() {
    // Another object may stand on the same implementation by now; it stays known to it.
    if (implementation_.GetPublicObject() == this) implementation_.SetPublicObject(nullptr);
    // May destroy the implementation, so nothing may touch it after this.
    implementation_.Release();
    factory_.UnregisterObject(this);
}

void TYVDynObject::MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    implementation_.MapOuputParamValue(id, variable);
}

// Null when the implementation has no such output; otherwise the entry supplies its public handle.
TYVDynInputForExpression* TYVDynObject::GetOutputVarForExpression(TYVDynOutputParamEnum id) {
    VEQDynInputForExpression* entry = implementation_.FindInputForExpression(id);
    return entry ? entry->GetHandle() : nullptr;
}

TYVDynParameterForExpression* TYVDynObject::GetParamVarForExpression(TYVDynOutputParamEnum id) {
    VEQDynParameterForExpression* entry = implementation_.FindParameterForExpression(id);
    return entry ? entry->GetHandle() : nullptr;
}

void TYVDynObject::SetUniqueStringId(VEQTYVString id) {
    implementation_.SetUniqueStringId(id);
}

VEQTYVString TYVDynObject::GetUniqueStringId() const {
    return implementation_.GetUniqueStringId();
}

// Does nothing by default: the factory calls this and the next two for every object in its list,
// and a class with masses, lengths or positions has to override them.
void TYVDynObject::ScaleMass(double) {}

void TYVDynObject::ScaleDistance(double) {}

void TYVDynObject::TranslateOrigin(double, double, double) {}

// Has to get the allocator that the object was made from, since the memory goes back there.
void TYVDynObject::RemoveInstance(VEQMemAllocator& allocator, TYVDynObject* object) {
    VEQMemAllocator::DeleteObject(allocator, object);
}
