#pragma once

#include <array>

#include "Equations/JointMotion.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"
#include "Joint/Gimbal.h"

/// From where it was before, by up to half a turn.
RealPtr CountOn(const VariablePtr& before, const RealPtr& angle);

/// Free turns of a joint in the equations. They count on from where they were last.
class TurningGimbal {
public:
    using Vector = VEQDynFunctionPtr<VEQDynVector3Function>;

    /// By the axes of its frames, all in the axes of one frame.
    TurningGimbal(VEQDynFunctionFactory& factory, const VEQDynJoint& joint, const std::array<Vector, 3>& axesA,
                  const std::array<Vector, 3>& axesB);

    const VEQDynJoint* GetJoint() const { return joint_; }
    const Gimbal<RealPtr, Vector>& GetHinges() const { return hinges_; }
    const RealPtr& GetTurn(int axis) const { return turns_[axis]; }
    Gimbal<RealPtr, Vector>::Stretch GetStretch(int axis, const RealPtr& rest) const;

    /// They go on from where the joint is.
    void Refresh() const;
    /// They go on from where the equations are.
    void FollowMotion() const;

private:
    const VEQDynJoint* joint_;
    std::array<VariablePtr, 3> former_, balance_;
    Gimbal<RealPtr, Vector> hinges_;
    std::array<RealPtr, 3> turns_;
};
