#include "Frame/VEQDynImplClass.h"

#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/TYVDynObject.h>

#include <cstdint>
#include <string>

#include "Frame/HostMessages.h"
#include "Frame/VEQDynExpressionManager.h"
#include "Frame/VEQDynInputForExpression.h"

namespace {

template <class Entry>
Entry* Find(const std::vector<VEQDynRef<Entry>>& entries, TYVDynOutputParamEnum id) {
    for (const VEQDynRef<Entry>& entry : entries) {
        if (entry->GetOutputParam() == id) return entry.Get();
    }
    return nullptr;
}

template <class Entry>
Entry* Get(const std::vector<VEQDynRef<Entry>>& entries, int i) {
    return i >= 0 && i < std::ssize(entries) ? entries[i].Get() : nullptr;
}

/// The owner goes; a host may still hold the entries' public objects.
template <class Entry>
void Detach(std::vector<VEQDynRef<Entry>>& entries, VEQDynExpressionManager* manager) {
    for (const VEQDynRef<Entry>& entry : entries) {
        entry->SetOwner(nullptr);
        if (manager) manager->UnregisterObject(entry.Get());
        if (TYVDynObject* handle = entry->GetPublicObject()) handle->GetTYVDynFactory()->Release(handle);
    }
    entries.clear();
}

}  // namespace

VEQDynImplClass::VEQDynImplClass(VEQMemAllocator& allocator, bool named) : VEQDynAddRefClass(allocator) {
    if (named) uniqueStringId_ = ownNamePrefix + std::to_string(reinterpret_cast<std::uintptr_t>(this));
}

VEQDynImplClass::~VEQDynImplClass() {
    publicObject_ = nullptr;
    Detach(inputs_, expressionManager_);
    Detach(parameters_, expressionManager_);
}

void VEQDynImplClass::AddRefWithPublicObject() {
    if (publicObject_) publicObject_->GetTYVDynFactory()->AddRef(publicObject_);
    AddRef();
}

void VEQDynImplClass::ReleaseWithPublicObject() {
    if (publicObject_) publicObject_->GetTYVDynFactory()->Release(publicObject_);
    Release();
}

void VEQDynImplClass::MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    if (expressionManager_ && id == O_UID) {
        MapInputForExpression(id, variable);
    } else {
        SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_BAD_INPUT_UNKNOWN_VAR,
                    " iInnerID is not a valid id for this object ");
    }
}

void VEQDynImplClass::UpdateOutputParamValue(VEQDynRRTree*, VEQDynInputForExpression* entry) {
    if (entry->GetOutputParam() == O_UID) {
        SetOutputValue(entry, static_cast<double>(reinterpret_cast<std::uintptr_t>(this)));
    }
}

void VEQDynImplClass::UpdateInnerParameter(VEQDynParameterForExpression* parameter, VEQDynExpression*) {
    bool isOwn = false;
    for (const auto& own : parameters_)
        isOwn |= own == parameter;
    SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_DEV_CALL_DEFAULT_METHOD,
                isOwn ? "VEQDynImplClass::UpdateInnerParameter is call in parent class "
                      : "VEQDynImplClass::UpdateInnerParameter with wrong parameter");
}

void VEQDynImplClass::GetOutputParamFunction(VEQDynInputForExpression*, VEQDynRRTree*,
                                             VEQDynFunctionPtr<VEQDynFunction>&) {}

VEQDynInputForExpression* VEQDynImplClass::FindInputForExpression(TYVDynOutputParamEnum id) const {
    return Find(inputs_, id);
}

VEQDynParameterForExpression* VEQDynImplClass::FindParameterForExpression(TYVDynOutputParamEnum id) const {
    return Find(parameters_, id);
}

VEQDynInputForExpression* VEQDynImplClass::GetInputForExpression(int i) const {
    return Get(inputs_, i);
}

VEQDynParameterForExpression* VEQDynImplClass::GetParameterForExpression(int i) const {
    return Get(parameters_, i);
}

void VEQDynImplClass::MapInputForExpression(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    if (VEQDynInputForExpression* entry = FindInputForExpression(id)) return entry->SetVariable(variable);
    VEQDynRef<VEQDynInputForExpression> entry = expressionManager_->CreateInputForExpression(variable, this);
    if (!entry) return;
    entry->SetOutputParam(id);
    expressionManager_->RegisterObject(entry.Get());
    inputs_.push_back(std::move(entry));
}

void VEQDynImplClass::MapParameterForExpression(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    if (VEQDynParameterForExpression* entry = FindParameterForExpression(id)) return entry->SetVariable(variable);
    VEQDynRef<VEQDynParameterForExpression> entry = expressionManager_->CreateParameterForExpression(variable, this);
    if (!entry) return;
    entry->SetOutputParam(id);
    expressionManager_->RegisterObject(entry.Get());
    parameters_.push_back(std::move(entry));
}

void VEQDynImplClass::SetOutputValue(VEQDynInputForExpression* entry, double value) {
    entry->SetValue(value);
}
