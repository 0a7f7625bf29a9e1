#pragma once

#include <TYVDynamics/TYVDynController.h>

class TYVDynExpression;
class TYVDynParameterForExpression;
class VEQDynParamController;

/// Lets a parameter of another object follow a formula: the stiffness of a spring that ages, the target of a motor that
/// a controller of the host's chooses by what a joint does.
///
///     spring->MapOuputParamValue(P_Stiffness, nullptr);
///     controller->SetParameter(spring->GetParamVarForExpression(P_Stiffness));
///     controller->SetExpression(factory->CreateExpression(formula));
///     solver->AddParamController(controller);
///
/// A force that depends on the motion, like that of a gas on a piston, is a `TYVDynForce` that follows a formula. In
/// joint coordinates it does so throughout each step, and keeps the energy however long the steps are. What is to act
/// the same way along a joint or by the actuator of a spring has to be internal (`SetInternal`).
///
/// The formula is written in the host's units and is computed before each step. While it is no finite number, the
/// parameter keeps its last value. The object's own value waits until the controller is destroyed or gets another
/// parameter. A parameter follows one controller, the last one that has got it.
class TYVDynParamController final : public TYVDynController {
public:
    using Implementation = VEQDynParamController;
    TYVDynParamController(VEQDynParamController& implementation, TYVDynFactory& factory);

    /// Null: none, also for the formula.
    virtual void SetParameter(TYVDynParameterForExpression* parameter);
    virtual TYVDynParameterForExpression* GetParameter() const;
    virtual void SetExpression(TYVDynExpression* expression);
    virtual TYVDynExpression* GetExpression() const;
    /// Lets the equations of motion hold the formula, in joint coordinates: a control loop on the active force of a
    /// joint, or on a spring, then works throughout a step and stays stable however stiff it is. Of what the formula
    /// reads, positions and speeds of everything change within the step, and so does what springs measure and carry.
    /// The friction of joints and forces on bodies are so from the start.
    virtual void SetInternal(bool internal);
    virtual bool IsInternal() const;
    virtual VEQDynParamController& GetTYVDynParamControllerImpl() const;
};
