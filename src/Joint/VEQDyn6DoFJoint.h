#pragma once

#include "Joint/VEQDynJoint.h"

/// Any combination of six degrees of freedom: slides of frame B along the x, y and z axes of frame A (0 to 2) and turns
/// about them (3 to 5). Each is constrained, or free with end stops, a motor and friction. Free turns follow each
/// other, in the order x, y, z: the next one is about the axis that the former ones have turned.
class VEQDyn6DoFJoint final : public VEQDynJoint {
public:
    VEQDyn6DoFJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);

    const char* GetClassName() const override { return "VEQDyn6DoFJoint"; }

    // They answer −1 for a wrong number.
    int ConstrainDof(int i) { return SetConstrained(i, true); }
    int ReleaseDof(int i) { return SetConstrained(i, false); }
    int IsDofConstrained(int i) const { return IsDof(i) ? !GetFreedom().IsFree(i) : -1; }

    /// Turns both frames: their x and y axes follow two directions. −1 unless these are perpendicular.
    int SetOrientation(VEQTYV3Vector x, VEQTYV3Vector y, const VEQDynPositionable* relativeTo = nullptr);
    /// The same with a y axis of the joint's choice.
    int SetMainAxis(const VEQTYV3Vector& x, const VEQDynPositionable* relativeTo = nullptr);
    VEQTYV3x3Matrix GetFrameAOrientation() const { return JointPose(*this).axesA; }
    VEQTYV3x3Matrix GetFrameBOrientation() const { return JointPose(*this).axesB; }

    /// Turns count on past a half turn. −1 for a wrong number.
    int ComputeDofValue(int i, double& value) const;

    static bool IsDof(int i) { return i >= 0 && i < 6; }

private:
    ~VEQDyn6DoFJoint() override = default;
    int SetConstrained(int i, bool constrained);
    double ComputeFriction(const JointPose& pose, int i) const override;
};
