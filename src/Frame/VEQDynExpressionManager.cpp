/*
 * Connects host variables to quantities of model objects. A binding is created and registered,
 * CreateExpression then finds the binding of each variable in a formula, and UpdateInputs has the
 * owners refresh what the bindings hold. PushInputValues carries these values into the variables,
 * so it has to follow UpdateInputs for formulas to see current ones. The list holds plain pointers
 * in order of registration, and the lookups rely on that order.
 */
#include "Frame/VEQDynExpressionManager.h"

#include <TYVDynamics/VEQKJFactory.h>

#include <algorithm>
#include <iterator>

#include "Frame/VEQDynExpression.h"
#include "Frame/VEQDynInputForExpression.h"

// Both ends of a range belong to it. The test compares enumerator values, so a new enumerator
// placed inside a range counts as known after the forces, and reordering the enumeration can
// change the groups.
bool VEQDynExpressionManager::IsKnownAfterForces(TYVDynOutputParamEnum id) {
    struct Range {
        TYVDynOutputParamEnum first, last;
    };
    static constexpr Range ranges[] = {
        {O_NbCollision, O_CollisionArea},
        {O_MaxDepth, O_NbDof},
        {O_ddGx, O_GTz},
        {O_SpringForce, O_SpringForce},
        {O_BushingForce, O_BushingForceTorque},
        {O_BeamForce_X, O_BeamTorqueInB_Z},
        {O_ddDof0, O_ddDof0},
        {O_ddDof1, O_ddDof1},
        {O_ddDof2, O_ddDof2},
        {O_ddDof3, O_ddDof3},
        {O_ddDof4, O_ddDof4},
        {O_ddDof5, O_ddDof5},
        {O_Fx_FromB_InA, O_Tz_FromB_InA},
        {O_ForceUsed, O_ForceUsed},
    };
    return std::ranges::any_of(ranges, [&](const Range& range) { return id >= range.first && id <= range.last; });
}

VEQDynExpressionManager::VEQDynExpressionManager(VEQMemAllocator& allocator, TYVDynFactory& factory)
    : VEQDynImplClass(allocator, false), factory_(factory) {}

// Defined here because unique_ptr needs the complete VEQKJFactory to delete it, and the header
// only declares that class.
VEQDynExpressionManager::~VEQDynExpressionManager() = default;

VEQKJFactory& VEQDynExpressionManager::GetFormulas() {
    if (!formulas_) formulas_ = std::make_unique<VEQKJFactory>();
    return *formulas_;
}

template <class Entry>
VEQDynRef<Entry> VEQDynExpressionManager::CreateEntry(VEQKJVariable* variable, VEQDynImplClass* owner) {
    auto entry = VEQDynRef<Entry>::Adopt(new (GetMemAllocator()) Entry(GetMemAllocator(), variable, owner));
    if (!entry) return {};
    entry->SetTYVDynMessageReceiver(GetTYVDynMessageReceiver());
    entry->SetExpressionManager(this);
    // An entry without a handle counts as failed too, so callers have a single test for null.
    return entry->GetHandle() ? entry : VEQDynRef<Entry>();
}

VEQDynRef<VEQDynInputForExpression> VEQDynExpressionManager::CreateInputForExpression(VEQKJVariable* variable,
                                                                                      VEQDynImplClass* owner) {
    return CreateEntry<VEQDynInputForExpression>(variable, owner);
}

VEQDynRef<VEQDynParameterForExpression> VEQDynExpressionManager::CreateParameterForExpression(VEQKJVariable* variable,
                                                                                              VEQDynImplClass* owner) {
    VEQDynRef<VEQDynParameterForExpression> parameter = CreateEntry<VEQDynParameterForExpression>(variable, owner);
    if (parameter && variable) parameter->SetValue(variable->GetValue());
    return parameter;
}

void VEQDynExpressionManager::RegisterObject(VEQDynInputForExpression* entry) {
    // A second registration would have the binding refreshed twice in each update.
    if (!entry || std::ranges::find(registeredInputs_, entry) != registeredInputs_.end()) return;
    registeredInputs_.push_back(entry);
}

void VEQDynExpressionManager::UnregisterObject(VEQDynInputForExpression* entry) {
    std::erase(registeredInputs_, entry);
}

VEQDynInputForExpression* VEQDynExpressionManager::FindInputByVariable(const VEQKJVariable* variable) const {
    if (!variable) return nullptr;
    // Searched from the back: with A and then B registered for one variable, this finds B, while
    // the search by name finds A.
    const auto found = std::find_if(registeredInputs_.rbegin(), registeredInputs_.rend(),
                                    [&](const auto* entry) { return entry->GetVariable() == variable; });
    return found == registeredInputs_.rend() ? nullptr : *found;
}

VEQDynInputForExpression* VEQDynExpressionManager::FindInputByVariableName(const VEQTYVString& name) const {
    const auto found = std::ranges::find_if(registeredInputs_, [&](const auto* entry) {
        return entry->GetVariable() && entry->GetVariable()->GetName() == name;
    });
    return found == registeredInputs_.end() ? nullptr : *found;
}

VEQDynRef<VEQDynExpression> VEQDynExpressionManager::CreateExpression(VEQKJExpression* expression) {
    if (!expression) {
        SendMessage(TYVDynMessageLevel_FATAL, TYVDynMessageID_DEV_NULL_POINTER,
                    " VEQDynExpressionManager::CreateExpression\\_KJFactory");
        return {};
    }
    VEQDynExpression::Inputs inputs;
    // VEQDynExpression::Evaluate pairs inputs and variables by index, so the inputs must be
    // collected in the order of GetPresentVariables.
    for (const VEQKJVariable* variable : expression->GetPresentVariables()) {
        VEQDynInputForExpression* entry = FindInputByVariable(variable);
        if (!entry) {
            const VEQTYVString text = VEQTYVString("VEQDynExpressionManager::CreateExpression\\ the var ") +
                                      variable->GetName() + " is not know by tyvdyn";
            SendMessage(TYVDynMessageLevel_FATAL, TYVDynMessageID_BAD_INPUT_UNKNOWN_VAR, text.str(), expression);
            return {};
        }
        inputs.emplace_back(entry);
    }
    auto result = VEQDynRef<VEQDynExpression>::Adopt(
        new (GetMemAllocator()) VEQDynExpression(GetMemAllocator(), *expression, std::move(inputs)));
    if (result) result->SetExpressionManager(this);
    return result;
}

void VEQDynExpressionManager::UpdateInputs(VEQDynRRTree* tree, OutputGroup group) {
    // Owners must not register or unregister bindings during the refresh, since that could
    // invalidate the iterators of this loop.
    for (VEQDynInputForExpression* entry : registeredInputs_) {
        // An output known after the forces gives true == true for AfterForces and true == false
        // for BeforeForces, so each output falls into exactly one group.
        const bool isInGroup = IsKnownAfterForces(entry->GetOutputParam()) == (group == AfterForces);
        if (isInGroup && entry->GetOwner()) entry->GetOwner()->UpdateOutputParamValue(tree, entry);
    }
}

void VEQDynExpressionManager::PushInputValues() {
    // When a variable has several bindings, the one registered last writes last and wins, in line
    // with FindInputByVariable.
    for (const VEQDynInputForExpression* entry : registeredInputs_) {
        if (entry->GetVariable()) entry->GetVariable()->SetValue(entry->GetValue());
    }
}
