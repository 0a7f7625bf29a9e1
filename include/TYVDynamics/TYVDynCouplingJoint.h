#pragma once

#include <TYVDynamics/TYVDynJoint.h>

class VEQDynAxisCoupling;
class VEQDynCableJoint;
class VEQDynGearJoint;
class VEQDynRackJoint;

/// Gear, rack or cable: ties the motion of A about or along the first axis to that of B about or along the second one.
///
/// The bodies usually hang on joints of their own, such as the hinges of two wheels; name these by `SetCoupledJoints`.
/// Without them the coupling also holds its bodies together, apart from the one motion that it allows.
///
/// What is tied are the degrees of freedom of the coupled joints, so that a gearbox may move as a whole. Without these
/// joints it is how the bodies move as the world sees them: the wheels turn when the gearbox does.
///
/// Loads. A coupling pushes its bodies along or about their axes alone. 50 kg on a drum of 0.1 m pull at the rope with
/// 490 N, which `GetReactionForces` tells on B, and at the drum with 49 N m. The drum's bearing feels that torque and
/// the drum's weight, but not the 490 N. These rest on whatever the load's own joint stands on: the foot of a crane
/// that carries drum and load bears them. Without coupled joints the world takes them, and the foot feels nothing of
/// the load.
class TYVDynCouplingJoint : public TYVDynJoint {
public:
    virtual void SetFirstAxisDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void SetSecondAxisDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetFirstAxisDirection(double* x, double* y, double* z) const;
    virtual void GetSecondAxisDirection(double* x, double* y, double* z) const;
    virtual void SetFirstAxisPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void SetSecondAxisPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetFirstAxisPoint(double* x, double* y, double* z) const;
    virtual void GetSecondAxisPoint(double* x, double* y, double* z) const;

    virtual void SetRatio(double ratio);
    virtual double GetRatio() const;

    /// The joints that carry A and B; null: none.
    virtual void SetCoupledJoints(TYVDynJoint* first, TYVDynJoint* second);
    /// Nothing to do: a coupling is always up to date.
    virtual void SynchronizeCoupling();

protected:
    using TYVDynJoint::TYVDynJoint;

private:
    VEQDynAxisCoupling& GetCoupling() const;
};

/// Two wheels: B turns `ratio` times as fast about its axis as A about its own. Where they mesh and their axes
/// point the same way, they turn against each other: the ratio is negative.
class TYVDynGearJoint final : public TYVDynCouplingJoint {
public:
    using Implementation = VEQDynGearJoint;
    TYVDynGearJoint(VEQDynGearJoint& implementation, TYVDynFactory& factory);

    virtual VEQDynGearJoint& GetTYVDynGearJointImpl() const;
};

/// Pinion and bar: B slides along its axis by `ratio`, a length, while A turns once about its own.
class TYVDynRackJoint final : public TYVDynCouplingJoint {
public:
    using Implementation = VEQDynRackJoint;
    TYVDynRackJoint(VEQDynRackJoint& implementation, TYVDynFactory& factory);

    virtual VEQDynRackJoint& GetTYVDynRackJointImpl() const;
};

/// Two bodies on a rope: B slides `ratio` times as fast along its axis as A along its own. Where one rises while the
/// other one sinks, with both axes upwards, the ratio is negative.
class TYVDynCableJoint final : public TYVDynCouplingJoint {
public:
    using Implementation = VEQDynCableJoint;
    TYVDynCableJoint(VEQDynCableJoint& implementation, TYVDynFactory& factory);

    virtual VEQDynCableJoint& GetTYVDynCableJointImpl() const;
};
