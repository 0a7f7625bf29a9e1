#include "Frame/VEQDynExpressionManager.h"

#include <algorithm>

#include "Frame/VEQDynInputForExpression.h"

VEQDynRef<VEQDynInputForExpression> VEQDynExpressionManager::CreateInputForExpression(VEQKJVariable* variable,
                                                                                      VEQDynImplClass* owner) {
    return VEQDynRef<VEQDynInputForExpression>::Adopt(new (GetMemAllocator())
                                                          VEQDynInputForExpression(GetMemAllocator(), variable, owner));
}

VEQDynRef<VEQDynParameterForExpression> VEQDynExpressionManager::CreateParameterForExpression(VEQKJVariable* variable,
                                                                                              VEQDynImplClass* owner) {
    return VEQDynRef<VEQDynParameterForExpression>::Adopt(
        new (GetMemAllocator()) VEQDynParameterForExpression(GetMemAllocator(), variable, owner));
}

void VEQDynExpressionManager::RegisterObject(VEQDynInputForExpression* entry) {
    if (!entry || std::ranges::find(registeredInputs_, entry) != registeredInputs_.end()) return;
    registeredInputs_.push_back(entry);
}

void VEQDynExpressionManager::UnregisterObject(VEQDynInputForExpression* entry) {
    std::erase(registeredInputs_, entry);
}

VEQDynInputForExpression* VEQDynExpressionManager::FindInputByVariable(const VEQKJVariable* variable) const {
    if (!variable) return nullptr;
    const auto found = std::find_if(registeredInputs_.rbegin(), registeredInputs_.rend(),
                                    [&](const auto* entry) { return entry->GetVariable() == variable; });
    return found == registeredInputs_.rend() ? nullptr : *found;
}
