#pragma once

#include <optional>
#include <span>

#include "Joint/DofLaws.h"
#include "Joint/JointPose.h"
#include "Model/VEQDynConstraint.h"

/// Whether the second order tells nothing of where a turn leads.
bool IsWide(const VEQTYV3Vector& turn);
/// How far a point on a circle leaves its tangent during a turn, to second order; 0 for wide turns.
VEQTYV3Vector ComputeSwerve(const VEQTYV3Vector& turn, const VEQTYV3Vector& arm);

/// Takes down, row by row, what a joint asks of its bodies. Each row is written as a motion of B relative to A, so that
/// a positive impulse pushes B forward along it, and A backward.
///
/// Asking changes nothing, so everybody may ask at any time.
class JointRows {
public:
    /// The pose is that in which they are asked for. A joint may write up to `VEQDynJoint::maxRows` rows. Without
    /// motions only their errors count, so that the rest need not be written.
    JointRows(const VEQDynJoint& joint, const JointPose& pose, double step, VEQDynConstraintRow* rows,
              bool withMotions = true);
    JointRows(const VEQDynJoint&, JointPose&&, double, VEQDynConstraintRow*, bool = true) = delete;  // it would be gone
    JointRows(const JointRows&) = delete;

    const JointPose& GetPose() const { return *pose_; }
    /// Where the joint stands, even if B holds on elsewhere.
    const JointPose& GetPoseOfJoint() const { return poseOfJoint_; }
    /// Length of the step that the rows are for. 0: they tell what is so at any time, for who follows the motion; every
    /// end stop then has its row, however far it is.
    double GetStep() const { return step_; }
    int GetNbRows() const { return count_; }
    /// Those from a number on, for who has more to say about them.
    std::span<VEQDynConstraintRow> GetRowsFrom(int first) const { return {rows_ + first, rows_ + count_}; }

    /// Lets B hold on at another point than its anchor, such as where A's anchor stands on a curve of B.
    void HoldAt(const VEQTYV3Point& pointOfB) {
        if (!own_) pose_ = &own_.emplace(*pose_);
        own_->anchorB = pointOfB;
    }

    /// B moves only as the joint lets it.
    void HoldAllBut(const JointFreedom& freedom);
    /// Somebody else sees to that.
    void LeaveTiesOut() { withTies_ = false; }
    /// The anchors do not part along a direction, or at all.
    void HoldPoint(const VEQTYV3Vector& direction);
    void HoldPoint();
    /// Nor along one that A carries along, so that B can only slide past it.
    void HoldOnRail(const VEQTYV3Vector& direction);
    /// B does not turn about a direction relative to A; the error is the angle by which it has done so.
    void HoldTurn(const VEQTYV3Vector& direction, double error);
    /// The frames keep the same directions, all three of them.
    void HoldAxes() { HoldTurn(ComputeTurn(pose_->axesA, pose_->axesB)); }
    /// The same for a turn of B that has gone astray: three rows.
    void HoldTurn(const VEQTYV3Vector& error);

    /// End stops of a sliding or turning degree of freedom, whose value is given. A motor may drive it at the given
    /// speed.
    void Limit(VEQDynDofKind kind, const VEQTYV3Vector& direction, double value, const VEQDynDofLimits& limits,
               double drivenSpeed = 0.0);
    /// End stop of a turn whose range depends on other turns: how far B may still turn about the direction, and how
    /// fast in this step.
    void HoldBehind(const VEQTYV3Vector& direction, double room, double speed);
    /// End stop that gives way; a step feels its damping only from there on.
    void StopSoftly(VEQDynDofKind kind, const VEQTYV3Vector& direction, int side, double room, double stiffness,
                    double damping);
    /// Motor and friction, each with its own row, so that a motor holds what friction alone would let go, and the other
    /// way round. The friction is a force or a torque.
    void Drive(VEQDynDofKind kind, const VEQTYV3Vector& direction, const VEQDynDofMotor& motor, double friction);

    /// Friction by a load, with a coefficient over the present speed; up to the low speed it grows with the speed.
    void Rub(VEQDynDofKind kind, const VEQTYV3Vector& direction, const FrictionLaw& law, double load);
    /// The same of a ball, whatever its turn.
    void RubBall(const FrictionLaw& law, double load);
    /// By a torque against the turn as a whole. Slow turns may give way to it, by so much speed for a torque of one.
    void RubBall(double torque, double softness = 0.0);

    void AddLaw(VEQDynDofKind kind, const VEQTYV3Vector& direction, double value, const VEQDynDofLaw& law,
                double friction) {
        Limit(kind, direction, value, law.limits, law.motor.isOn ? law.motor.target : 0.0);
        Drive(kind, direction, law.motor, friction);
    }

    /// What an unknown kind of motion stands for in the rows to come; see `VEQDynJoint::GetOwnDofMotion`.
    void SetOtherMotion(const double (&jacobian)[12]);

    /// Any other row: all parts are zero. Its error, if it has any, is a position error whose rate is J v.
    VEQDynConstraintRow& Add();
    /// Row for the motion of B relative to A: velocity of B's anchor along the direction, or turn about it.
    VEQDynConstraintRow& Add(VEQDynDofKind kind, const VEQTYV3Vector& direction);

    /// Turn from one orientation to another as a vector of length 2 sin(angle / 2), in the axes that both are given in.
    static VEQTYV3Vector ComputeTurn(const VEQTYV3x3Matrix& from, const VEQTYV3x3Matrix& to);

private:
    double ForeseeSwerve(const VEQTYV3Vector& direction) const;
    VEQDynConstraintRow& AddDrive(VEQDynDofKind kind, const VEQTYV3Vector& direction);
    VEQDynConstraintRow& AddStop(VEQDynDofKind kind, const VEQTYV3Vector& direction, int side, double room,
                                 double restitution);
    double MeasureRate(VEQDynDofKind kind, const VEQTYV3Vector& direction) const;
    VEQTYV3Vector GetTurn() const { return pose_->velocityB.angular - pose_->velocityA.angular; }
    void AddFriction(VEQDynDofKind kind, const VEQTYV3Vector& direction, double strength, double softness);
    double ComputeReturn(VEQDynDofKind kind, double depth) const;
    double GetMetre() const;

    const VEQDynJoint& joint_;
    const JointPose& poseOfJoint_;
    const JointPose* pose_;
    std::optional<JointPose> own_;  // where B holds on elsewhere
    double step_;
    VEQDynConstraintRow* rows_;
    bool withMotions_, withTies_ = true;
    int count_ = 0;
    double otherMotion_[12] = {};
};

/// What friction in a bearing depends on: the load on A less that on B at A's anchor, in the axes of frame A, and the
/// motion likewise.
struct BearingLoad {
    BearingLoad(const VEQDynJoint& joint, const JointPose& pose);

    /// What friction can hold against, by a law over the present speed: a share of the load on the sliding surfaces,
    /// and the whole preload, which is told as what it holds at rest.
    double ComputeFriction(const FrictionLaw& law, VEQDynSlidingKind kind, double load, double preload) const;

    VEQTYV3Vector force, torque;

private:
    const VEQDynJoint& joint_;
    VEQTYV3Point anchor_;
};
