#pragma once

#include <TYVDynamics/TYVDynInputForExpression.h>

#include "Frame/VEQDynImplClass.h"

/// Binds a symbolic variable to one output of an object: the library writes the value, the host's formulas read it.
/// Made by the expression manager. The owner holds its bindings, and lets go of them when it is destroyed.
class VEQDynInputForExpression : public VEQDynImplClass {
public:
    VEQDynInputForExpression(VEQMemAllocator& allocator, VEQKJVariable* variable, VEQDynImplClass* owner)
        : VEQDynImplClass(allocator, false), variable_(variable), owner_(owner) {}

    TYVDynOutputParamEnum GetOutputParam() const { return outputParam_; }
    void SetOutputParam(TYVDynOutputParamEnum id) { outputParam_ = id; }
    /// Null once the owner has been destroyed.
    VEQDynImplClass* GetOwner() const { return owner_; }
    void SetOwner(VEQDynImplClass* owner) { owner_ = owner; }
    VEQKJVariable* GetVariable() const { return variable_; }
    void SetVariable(VEQKJVariable* variable) { variable_ = variable; }

    double GetValue() const { return value_; }
    /// Also gives the variable its value.
    void SetValue(double value);

    /// What the host holds of the binding. It belongs to the owner and is made anew if the host has released it too
    /// often; null when there is no memory.
    virtual TYVDynInputForExpression* GetHandle();

private:
    VEQKJVariable* variable_;  // the host's
    double value_ = 0.0;       // host units
    VEQDynImplClass* owner_;   // holds this binding
    TYVDynOutputParamEnum outputParam_ = P_NOT_DEFINED;
};

/// Binds a variable to a parameter of an object, which a controller may drive by a formula.
class VEQDynParameterForExpression final : public VEQDynInputForExpression {
public:
    using VEQDynInputForExpression::VEQDynInputForExpression;

    /// The parameter controller; null when none drives the parameter.
    VEQDynImplClass* GetController() const { return controller_; }
    void SetController(VEQDynImplClass* controller) { controller_ = controller; }

    TYVDynParameterForExpression* GetHandle() override;

    /// Hands a changed formula to the owner.
    void UpdateOwner(VEQDynExpression* expression);

private:
    VEQDynImplClass* controller_ = nullptr;  // takes itself out when it is destroyed
};
