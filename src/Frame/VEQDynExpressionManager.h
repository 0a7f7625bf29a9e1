#pragma once

#include <memory>
#include <vector>

#include "Frame/VEQDynImplClass.h"

class TYVDynFactory;
class VEQKJExpression;
class VEQKJFactory;

/// Knows every binding of a host variable to a quantity of the factory's objects, and makes the expressions that use
/// them. Each factory has one.
class VEQDynExpressionManager final : public VEQDynImplClass {
public:
    /// When an output can be told: once the forces are known (accelerations too), or before.
    enum OutputGroup { AfterForces = 0, BeforeForces = 1 };
    static bool IsKnownAfterForces(TYVDynOutputParamEnum id);

    VEQDynExpressionManager(VEQMemAllocator& allocator, TYVDynFactory& factory);

    TYVDynFactory& GetFactory() const { return factory_; }
    /// For the formulas that the library writes by itself.
    VEQKJFactory& GetFormulas();

    /// New bindings, not yet registered; the caller sets their quantity. A parameter begins with the variable's value.
    /// Null when there is no memory.
    VEQDynRef<VEQDynInputForExpression> CreateInputForExpression(VEQKJVariable* variable, VEQDynImplClass* owner);
    VEQDynRef<VEQDynParameterForExpression> CreateParameterForExpression(VEQKJVariable* variable,
                                                                         VEQDynImplClass* owner);

    /// Registered bindings are not referenced: the owner takes them out before it lets go of them.
    void RegisterObject(VEQDynInputForExpression* entry);
    void UnregisterObject(VEQDynInputForExpression* entry);

    /// The binding registered last when the variable has several.
    VEQDynInputForExpression* FindInputByVariable(const VEQKJVariable* variable) const;
    /// The binding registered first.
    VEQDynInputForExpression* FindInputByVariableName(const VEQTYVString& name) const;

    /// Null, with a message to the host, when the expression is null or has a variable without a binding.
    VEQDynRef<VEQDynExpression> CreateExpression(VEQKJExpression* expression);

    /// Lets the owners refresh the outputs of one group from the solved tree.
    void UpdateInputs(VEQDynRRTree* tree, OutputGroup group);
    /// Gives every variable the value that its binding holds.
    void PushInputValues();

private:
    ~VEQDynExpressionManager() override;
    template <class Entry>
    VEQDynRef<Entry> CreateEntry(VEQKJVariable* variable, VEQDynImplClass* owner);

    TYVDynFactory& factory_;
    std::unique_ptr<VEQKJFactory> formulas_;  // made when it is asked for
    std::vector<VEQDynInputForExpression*> registeredInputs_;
};
