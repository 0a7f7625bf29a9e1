#pragma once

#include "Joint/JointRows.h"
#include "Model/Controllers/VEQDynParamController.h"

class VEQDynJoint;
class VEQKJFactory;

// Friction that goes by what a joint carries: a coefficient over the speed, times the load on the sliding surfaces. It
// is written as formulas over the joint's outputs, which drive its friction parameters; hosts can read the formulas and
// their values, and take the controllers away. A joint in no solver gets none.
//
// Sizes are in the host's units, like all in a formula.

/// Coefficient over the speed, as hosts name the values: static, low speed, dynamic, high speed. It grows in proportion
/// to the speed up to the low one, and goes from the static to the dynamic one between the two.
using HostFrictionLaw = double[4];

/// Bearing of two rings at the ends of a length.
void BuildCylindricalJointFriction(VEQDynJoint& joint, const HostFrictionLaw& rotation,
                                   const HostFrictionLaw& translation, double length, double radius);
/// The same; the axial load rubs at an arm of its own.
void BuildHingeJointFriction(VEQDynJoint& joint, const HostFrictionLaw& law, double length, double radius,
                             double axialArm);
void BuildPointToPointJointFriction(VEQDynJoint& joint, const HostFrictionLaw& law, double radius);
/// Thread in such a bearing; the lead is the way for one radian.
void BuildScrewJointFriction(VEQDynJoint& joint, const HostFrictionLaw& law, double length, double radius, double lead);
void BuildSliderJointFriction(VEQDynJoint& joint, const HostFrictionLaw& law, double length, double width);

/// Coefficient with the sign that opposes a rate.
VEQKJExpression* FrictionCoefficientExpression(const HostFrictionLaw& law, VEQKJExpression* rate);
/// The variable that is bound to an output of the joint already, or a new one with the joint's name after this one.
VEQKJVariable* GetReactionVariable(VEQDynJoint& joint, TYVDynOutputParamEnum id, VEQKJFactory& formulas,
                                   const char* name);
/// Lets a parameter of a joint follow a formula, by this new controller, in place of what the library has done before.
void DriveJointParameterByExpression(VEQDynJoint& joint, TYVDynOutputParamEnum id, VEQKJExpression* formula,
                                     VEQDynParamController* controller);

/// Friction force of a degree of freedom. The law is known besides the formula, so that friction can hold a joint at
/// rest, too, and never turns its motion round.
class VEQDynFrictionController final : public VEQDynParamController {
public:
    /// A ball rubs against its turn, whatever direction that has: the first degree of freedom stands for all of them.
    enum Motion { eOwn, eEveryTurn, eOfAnother };

    /// The load is a force, or a torque for a turn; the law's speeds are in the host's units.
    VEQDynFrictionController(VEQMemAllocator& allocator, const FrictionLaw& law, VEQKJExpression& load, Motion motion)
        : VEQDynParamController(allocator), law_(law), load_(load), motion_(motion) {}

    void BeginStep() override;
    bool IsObsolete() const override { return GetParameter() && !GetParameter()->GetOwner(); }
    void AddRows(JointRows& rows, VEQDynDofKind kind, const VEQTYV3Vector& axis) const;

private:
    ~VEQDynFrictionController() override = default;

    FrictionLaw law_;
    VEQKJExpression& load_;  // part of the controller's formula
    double loadValue_ = 0.0;
    Motion motion_;
};
