#include "Frame/VEQDynImplClass.h"

#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/TYVDynObject.h>

#include <cstdint>
#include <string>
#include <vector>

#include "Frame/HostMessages.h"
#include "Frame/VEQDynExpressionManager.h"
#include "Frame/VEQDynInputForExpression.h"
#include "Frame/VEQDynRef.h"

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

struct VEQDynImplClass::Formulas {
    VEQTYVString uniqueStringId;
    std::vector<VEQDynRef<VEQDynInputForExpression>> inputs;
    std::vector<VEQDynRef<VEQDynParameterForExpression>> parameters;
};

VEQDynImplClass::VEQDynImplClass(VEQMemAllocator& allocator, bool named) : VEQDynAddRefClass(allocator) {
    if (named) GetFormulas().uniqueStringId = ownNamePrefix + std::to_string(reinterpret_cast<std::uintptr_t>(this));
}

VEQDynImplClass::~VEQDynImplClass() {
    publicObject_ = nullptr;
    if (!formulas_) return;
    Detach(formulas_->inputs, expressionManager_);
    Detach(formulas_->parameters, expressionManager_);
}

VEQDynImplClass::Formulas& VEQDynImplClass::GetFormulas() {
    if (!formulas_) formulas_ = std::make_unique<Formulas>();
    return *formulas_;
}

void VEQDynImplClass::SetUniqueStringId(const VEQTYVString& id) {
    GetFormulas().uniqueStringId = id;
}

const VEQTYVString& VEQDynImplClass::GetUniqueStringId() const {
    static const VEQTYVString none;
    return formulas_ ? formulas_->uniqueStringId : none;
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
    for (int i = 0; i < GetNbParametersForExpression(); ++i)
        isOwn |= GetParameterForExpression(i) == parameter;
    SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_DEV_CALL_DEFAULT_METHOD,
                isOwn ? "VEQDynImplClass::UpdateInnerParameter is call in parent class "
                      : "VEQDynImplClass::UpdateInnerParameter with wrong parameter");
}

void VEQDynImplClass::GetOutputParamFunction(VEQDynInputForExpression*, VEQDynRRTree*,
                                             VEQDynFunctionPtr<VEQDynFunction>&) {}

int VEQDynImplClass::GetNbInputsForExpression() const {
    return formulas_ ? formulas_->inputs.size() : 0;
}

int VEQDynImplClass::GetNbParametersForExpression() const {
    return formulas_ ? formulas_->parameters.size() : 0;
}

VEQDynInputForExpression* VEQDynImplClass::FindInputForExpression(TYVDynOutputParamEnum id) const {
    return formulas_ ? Find(formulas_->inputs, id) : nullptr;
}

VEQDynParameterForExpression* VEQDynImplClass::FindParameterForExpression(TYVDynOutputParamEnum id) const {
    return formulas_ ? Find(formulas_->parameters, id) : nullptr;
}

VEQDynInputForExpression* VEQDynImplClass::GetInputForExpression(int i) const {
    return formulas_ ? Get(formulas_->inputs, i) : nullptr;
}

VEQDynParameterForExpression* VEQDynImplClass::GetParameterForExpression(int i) const {
    return formulas_ ? Get(formulas_->parameters, i) : nullptr;
}

void VEQDynImplClass::MapInputForExpression(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    if (VEQDynInputForExpression* entry = FindInputForExpression(id)) return entry->SetVariable(variable);
    VEQDynRef<VEQDynInputForExpression> entry = expressionManager_->CreateInputForExpression(variable, this);
    if (!entry) return;
    entry->SetOutputParam(id);
    expressionManager_->RegisterObject(entry.Get());
    GetFormulas().inputs.push_back(std::move(entry));
}

void VEQDynImplClass::MapParameterForExpression(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    if (VEQDynParameterForExpression* entry = FindParameterForExpression(id)) return entry->SetVariable(variable);
    VEQDynRef<VEQDynParameterForExpression> entry = expressionManager_->CreateParameterForExpression(variable, this);
    if (!entry) return;
    entry->SetOutputParam(id);
    expressionManager_->RegisterObject(entry.Get());
    GetFormulas().parameters.push_back(std::move(entry));
}

void VEQDynImplClass::SetOutputValue(VEQDynInputForExpression* entry, double value) {
    entry->SetValue(value);
}
