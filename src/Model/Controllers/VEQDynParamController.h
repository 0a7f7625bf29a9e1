#pragma once

#include "Frame/VEQDynExpression.h"
#include "Frame/VEQDynInputForExpression.h"
#include "Frame/VEQDynPublicRef.h"
#include "Model/Controllers/VEQDynController.h"

/// Lets a parameter of another object follow a formula. The formula is computed before each step of the solver.
class VEQDynParamController : public VEQDynController {
public:
    explicit VEQDynParamController(VEQMemAllocator& allocator) : VEQDynController(allocator, eTYVDynParamController) {}

    /// Null: none. A parameter follows the controller that has got it last, and is the host's again when that one gives
    /// it up.
    void SetParameter(VEQDynParameterForExpression* parameter);
    VEQDynParameterForExpression* GetParameter() const { return parameter_.Get(); }
    void SetExpression(VEQDynExpression* expression);
    VEQDynExpression* GetExpression() const { return expression_.Get(); }

    /// Whether the equations of motion may hold the formula, in joint coordinates: there, active forces of joints and
    /// the parameters of springs follow it throughout a step.
    void SetInternal(bool internal);
    bool IsInternal() const { return isInternal_; }
    /// False when another controller has taken the parameter over, or its owner is gone.
    bool HasParameter() const { return parameter_ && parameter_->GetController() == this && parameter_->GetOwner(); }

    void BeginStep() override;
    void ShortenStep() override { BeginStep(); }

protected:
    ~VEQDynParamController() override;

    /// Gives the parameter the formula's value, unless that is no number.
    void Evaluate();

private:
    void Attach();
    void TellOwner();

    VEQDynPublicRef<VEQDynParameterForExpression> parameter_;
    VEQDynPublicRef<VEQDynExpression> expression_;
    bool isInternal_ = false;
    double toldValue_ = 0.0;  // that the owner knows of
};
