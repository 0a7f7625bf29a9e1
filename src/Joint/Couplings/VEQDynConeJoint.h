#pragma once

#include <algorithm>
#include <array>

#include "Joint/VEQDynJoint.h"

/// Ball joint like a shoulder: B's axis swings within an elliptical cone around A's, and B twists about it between two
/// stops. The frames have the cone's axis along x, and the two swing axes along y and z.
class VEQDynConeJoint final : public VEQDynJoint {
public:
    VEQDynConeJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynJoint(allocator, a, b, eCone, {JointStep::eTurnY, JointStep::eTurnZ, JointStep::eTurnX}, 0) {
        if (IsComplete()) SetFrameOrientation(VEQTYV3x3Matrix());
    }
    const char* GetClassName() const override { return "VEQDynConeJoint"; }

    /// Two swing axes; the cone's axis is their cross product. Directions without length are ignored.
    void SetConeAxis(const VEQTYV3Vector& first, const VEQTYV3Vector& second,
                     const VEQDynPositionable* relativeTo = nullptr);
    /// World directions of both swing axes and of the cone's axis on A.
    void GetConeAxis(VEQTYV3Vector& first, VEQTYV3Vector& second, VEQTYV3Vector& axis) const;
    /// How far B may swing about either axis.
    void SetConeAngles(double first, double second);
    void GetConeAngles(double& first, double& second) const;
    /// A cone that is narrower than a milliradian does not swing at all that way.
    bool IsLocked(int i) const { return !GetFreedom().IsFree(i); }
    /// Present swings about both axes, and twist.
    void ComputeSwingTwistAngles(double& first, double& second, double& twist) const;

    /// Whoever changes these wakes the bodies.
    VEQDynDofLimits& GetTwistLimits() { return twistLimits_; }
    const VEQDynDofLimits& GetTwistLimits() const { return twistLimits_; }
    /// About the first swing axis (0), about the second one (1), and of the twist (2).
    VEQDynDofMotor& GetMotor(int i) { return motors_[i]; }
    const VEQDynDofMotor& GetMotor(int i) const { return motors_[i]; }
    bool IsDriving() const override;

    /// The coefficients are torques: the first law rubs against every turn, the second one where B glides along the
    /// edge of the cone.
    FrictionLaw& GetFriction(int i) { return friction_[i]; }
    const FrictionLaw& GetFriction(int i) const { return friction_[i]; }

    /// It has no error to tell.
    void GetRelativePosition(double (&position)[6]) const override { std::fill_n(position, 6, 0.0); }
    void ConvertUnits(const UnitChange& units) override;

private:
    ~VEQDynConeJoint() override = default;
    void AddActions(JointRows& rows) const override;
    bool StopSwing(JointRows& rows) const;
    /// B's swing from A's axis, by angles about both axes.
    class Swing {
    public:
        Swing(const JointPose& pose, const VEQTYV3Vector& axisOfB);
        /// How the sum of both angles, each times a factor, grows: its rate is the product of this and B's angular
        /// velocity relative to A.
        VEQTYV3Vector GetSlope(double first, double second) const;

        double angles[2];

    private:
        const JointPose& pose_;
        VEQTYV3Vector axisOfB_, axis_;
        double sine_, angle_;
    };
    /// How far B has swung: 1 at the edge.
    struct Height {
        double value = 0.0;
        VEQTYV3Vector slope;  // like that of the swing
    };
    Height MeasureHeight(const Swing& swing) const;
    std::array<double, 2> FindNearestEdge(const Swing& swing) const;
    void HoldBehindEdge(JointRows& rows, const Swing& now, const Swing& beyond) const;
    double MeasurePress(const JointPose& pose, const VEQTYV3Vector& slope) const;
    void AddFriction(JointRows& rows, bool isAtEdge) const;

    static constexpr double leastAngle = 1e-3;

    double angles_[2] = {1.0, 1.0};
    VEQDynDofLimits twistLimits_;
    VEQDynDofMotor motors_[3];
    FrictionLaw friction_[2];
};
