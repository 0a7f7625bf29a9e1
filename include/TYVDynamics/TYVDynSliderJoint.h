#pragma once

#include <TYVDynamics/TYVDynJoint.h>

class VEQDynSliderJoint;

/// B slides along an axis of A, and does not turn. For end stops take a cylindrical joint that may turn from 0 to 0.
class TYVDynSliderJoint final : public TYVDynAxisJoint {
public:
    using Implementation = VEQDynSliderJoint;
    TYVDynSliderJoint(VEQDynSliderJoint& implementation, TYVDynFactory& factory);

    /// Moves B relative to A with this speed, as long as the force suffices; with 0 it is a brake.
    virtual void SetMotor(double targetVelocity, double maxForce);
    virtual void GetMotor(double& targetVelocity, double& maxForce) const;
    virtual void RemoveMotor();

    /// Friction in the bearing, as a coefficient that goes from the static to the dynamic one between two speeds. It
    /// rubs by the load on the joint, which comes from the forces on its bodies, not from what other joints hang on
    /// them. The bush stays with A, and the rail belongs to B: what reaches far out from the bush rubs harder. A moment
    /// that tilts it presses with two forces as far apart as the bush is long; `AddFrictionController` counts half of
    /// that. False when a value had to be corrected.
    virtual bool SetFrictionParameters(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                       double highSpeed);
    virtual double GetFrictionCoefficient() const;

    /// Friction by what the joint carries, in joint coordinates only: the coefficient goes from the static to the
    /// dynamic one between two speeds, and grows with the speed up to the lower one. The guide, which A carries, has
    /// this length and width. The joint has to be in a solver.
    virtual void AddFrictionController(double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                                       double highSpeed, double length, double width);

    /// Shape of the guide, which A carries: arm on which a torque about the axis rubs, length, force of preload. At
    /// first the sizes are 1 of the host's units, and there is no preload: friction means nothing until they are set.
    virtual void SetSpringParameters(const double values[3]);
    virtual double* GetSpringParameters(double values[3]) const;

    /// 0 where the joint was made or anchored.
    virtual double ComputeTranslation() const;
    virtual VEQDynSliderJoint& GetTYVDynSliderJointImpl() const;
};
