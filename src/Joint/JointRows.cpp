#include "Joint/JointRows.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "Joint/VEQDynJoint.h"
#include "Model/VEQDynWorld.h"
#include "Numerics/FourRows.h"

namespace {

/// Nearer to a stop than this, a joint is there.
constexpr double arrived = 1e-6;
/// A turn that is farther from its stop than this speed takes it in a step cannot reach it.
constexpr double fastTurn = 100.0;
/// Nor can it get to the stop on the other side, unless it is nearer than this speed takes it. Radians or metres.
constexpr double quick = 10.0, quickSlide = 1.0;
/// How many times as fast as its bodies a joint may turn once one of them has been stopped.
constexpr double mostOfBlow = 2.0;

void Write(const VEQTYV3Vector& v, double* place) {
    place[0] = v.x;
    place[1] = v.y;
    place[2] = v.z;
}

/// The same for the cosine between two directions that turn with their bodies.
double ComputeSwerve(const VEQTYV3Vector& turnA, const VEQTYV3Vector& ofA, const VEQTYV3Vector& turnB,
                     const VEQTYV3Vector& ofB) {
    if (IsWide(turnA) || IsWide(turnB)) return 0.0;
    const double cosine = Dot(ofA, ofB), aOnA = Dot(turnA, ofA), aOnB = Dot(turnA, ofB), bOnA = Dot(turnB, ofA),
                 bOnB = Dot(turnB, ofB);
    return 0.5 * (aOnA * aOnB + bOnA * bOnB - cosine * (turnA - turnB).SquareNorm()) - aOnB * bOnA;
}

double GetCoefficient(const FrictionLaw& law, double speed) {
    if (speed >= law.highSpeed) return law.dynamicCoefficient;
    if (speed <= law.lowSpeed) return law.staticCoefficient;
    return std::lerp(law.staticCoefficient, law.dynamicCoefficient,
                     (speed - law.lowSpeed) / (law.highSpeed - law.lowSpeed));
}

/// Up to the low speed friction grows with the speed.
double GetSoftness(const FrictionLaw& law, double load) {
    return law.staticCoefficient > 0.0 ? law.lowSpeed / (law.staticCoefficient * load) : 0.0;
}

/// Whether an axis of B points so far from that of A that the cosines of the others would lead it upside down, or
/// nowhere.
bool IsAstray(const JointPose& pose, int axis) {
    return Dot(pose.GetAxisA(axis), pose.GetAxisB(axis)) < std::numbers::sqrt2 / 2.0;
}

/// The shortest way, in two rows across the axis.
void TurnBack(int axis, JointRows& rows) {
    const JointPose& pose = rows.GetPose();
    const VEQTYV3Vector ofA = pose.GetAxisA(axis), ofB = pose.GetAxisB(axis);
    const VEQTYV3Vector across[] = {pose.GetAxisA((axis + 1) % 3), pose.GetAxisA((axis + 2) % 3)};
    VEQTYV3Vector turn = Cross(ofA, ofB);
    const double sine = turn.Norm(), angle = std::atan2(sine, Dot(ofA, ofB));
    turn = sine > 0.0 ? angle / sine * turn : angle * across[0];
    rows.HoldTurn(across[1], Dot(turn, across[1]));
    rows.HoldTurn(-across[0], -Dot(turn, across[0]));
}

}  // namespace

bool IsWide(const VEQTYV3Vector& turn) {
    constexpr double widest = 1.0;  // there the second order still tells two thirds of the bend
    return !(turn.SquareNorm() < widest * widest);
}

VEQTYV3Vector ComputeSwerve(const VEQTYV3Vector& turn, const VEQTYV3Vector& arm) {
    return IsWide(turn) ? VEQTYV3Vector() : 0.5 * (Dot(turn, arm) * turn - turn.SquareNorm() * arm);
}

JointRows::JointRows(const VEQDynJoint& joint, const JointPose& pose, double step, VEQDynConstraintRow* rows,
                     bool withMotions)
    : joint_(joint), poseOfJoint_(pose), pose_(&pose), step_(step), rows_(rows), withMotions_(withMotions) {}

VEQDynConstraintRow& JointRows::Add() {
    VEQDynConstraintRow& row = rows_[count_++];
    if (withMotions_) {
        row = {};
    } else {
        row.error = 0.0;
    }
    row.role = VEQDynConstraintRow::Role::eHolds;
    row.side = 0;
    row.strength = std::numeric_limits<double>::infinity();
    return row;
}

void JointRows::SetOtherMotion(const double (&jacobian)[12]) {
    std::copy_n(jacobian, 12, otherMotion_);
}

VEQDynConstraintRow& JointRows::Add(VEQDynDofKind kind, const VEQTYV3Vector& direction) {
    VEQDynConstraintRow& row = Add();
    if (!withMotions_) return row;
    if (kind == DOF_UNKNOW) {
        std::copy_n(otherMotion_, 12, row.jacobian);
        return row;
    }
    if (kind == DOF_ROTATE) {
        Write(-direction, row.jacobian + 3);
        Write(direction, row.jacobian + 9);
        return row;
    }
    // Both arms end at B's anchor: action and reaction lie on one line, also where the anchors are apart.
    Write(-direction, row.jacobian);
    Write(-Cross(pose_->anchorB - pose_->centerA, direction), row.jacobian + 3);
    Write(direction, row.jacobian + 6);
    Write(Cross(pose_->anchorB - pose_->centerB, direction), row.jacobian + 9);
    return row;
}

void JointRows::HoldAllBut(const JointFreedom& freedom) {
    if (!withTies_) return;
    DoFast([&] {
        if (!freedom.Slides()) HoldPoint();
        for (int axis = 0; axis < 3 && freedom.Slides(); ++axis) {
            if (!freedom.Slides(axis)) HoldOnRail(pose_->GetAxisA(axis));
        }
        if (freedom.GetTurns().empty()) return HoldAxes();
        if (freedom.GetTurns().size() == 1 && IsAstray(*pose_, freedom.GetTurns()[0]))
            return TurnBack(freedom.GetTurns()[0], *this);
        for (const auto& [a, b] : freedom.GetSquares()) {
            const VEQTYV3Vector ofA = pose_->GetAxisA(a), ofB = pose_->GetAxisB(b);
            HoldTurn(Cross(ofB, ofA), Dot(ofA, ofB));
            if (withMotions_) {
                rows_[count_ - 1].swerve =
                    ComputeSwerve(step_ * pose_->velocityA.angular, ofA, step_ * pose_->velocityB.angular, ofB);
            }
        }
    });
}

void JointRows::HoldPoint(const VEQTYV3Vector& direction) {
    Add(DOF_TRANSLATE, direction).error = Dot(pose_->GetOffset(), direction);
}

void JointRows::HoldOnRail(const VEQTYV3Vector& direction) {
    HoldPoint(direction);
    if (withMotions_) rows_[count_ - 1].swerve = ForeseeSwerve(direction);
}

/// How far B's anchor gets along a direction that A carries along, beyond what the velocities tell. With e the
/// distance, u from A's centre to B's anchor and r the arm of that, e'' = d · (ωB × (ωB × r) + ωA × (ωA × u) − 2 ωA ×
/// u').
double JointRows::ForeseeSwerve(const VEQTYV3Vector& direction) const {
    const VEQDynTwist &a = pose_->velocityA, &b = pose_->velocityB;
    const VEQTYV3Vector arm = pose_->anchorB - pose_->centerB,
                        way = step_ * (b.linear + Cross(b.angular, arm) - a.linear);
    const VEQTYV3Vector turn = step_ * a.angular;
    return Dot(direction, ComputeSwerve(step_ * b.angular, arm) + ComputeSwerve(turn, pose_->anchorB - pose_->centerA) -
                              (IsWide(turn) ? VEQTYV3Vector() : Cross(turn, way)));
}

/// Row within bounds for a degree of freedom. What A leads round goes on straight ahead if nothing holds it.
VEQDynConstraintRow& JointRows::AddDrive(VEQDynDofKind kind, const VEQTYV3Vector& direction) {
    VEQDynConstraintRow& row = Add(kind, direction);
    if (kind == DOF_TRANSLATE && !own_) row.swerve = ForeseeSwerve(direction);
    return row;
}

void JointRows::HoldPoint() {
    const VEQTYV3Vector offset = pose_->GetOffset();
    if (!withMotions_) {
        for (int i = 0; i < 3; ++i)
            Add().error = offset[i];
        return;
    }
    const VEQTYV3Vector swerve = ComputeSwerve(step_ * pose_->velocityB.angular, pose_->anchorB - pose_->centerB) -
                                 ComputeSwerve(step_ * pose_->velocityA.angular, pose_->anchorA - pose_->centerA);
    const VEQTYV3x3Matrix leverA = VEQTYV3x3Matrix::CrossProduct(pose_->anchorB - pose_->centerA),
                          leverB = VEQTYV3x3Matrix::CrossProduct(pose_->anchorB - pose_->centerB);
    for (int i = 0; i < 3; ++i) {  // along the axes of the world
        VEQDynConstraintRow& row = Add();
        row.jacobian[i] = -1.0;
        Write(-leverA.GetColumn(i), row.jacobian + 3);
        row.jacobian[6 + i] = 1.0;
        Write(leverB.GetColumn(i), row.jacobian + 9);
        row.error = offset[i];
        row.swerve = swerve[i];
    }
}

void JointRows::HoldTurn(const VEQTYV3Vector& direction, double error) {
    Add(DOF_ROTATE, direction).error = error;
}

void JointRows::HoldTurn(const VEQTYV3Vector& error) {
    HoldTurn({1.0, 0.0, 0.0}, error.x);
    HoldTurn({0.0, 1.0, 0.0}, error.y);
    HoldTurn({0.0, 0.0, 1.0}, error.z);
}

/// The stop that the joint comes near in this step gets a row, which lets it come just as far. It bounces by the speed
/// with which it arrives, but not beyond the other stop. Where that is so near that a motor might throw the joint there
/// instead, it gets a row, too. Stops that contradict each other hold the joint at the upper one.
void JointRows::Limit(VEQDynDofKind kind, const VEQTYV3Vector& direction, double value, const VEQDynDofLimits& limits,
                      double drivenSpeed) {
    if (!limits.IsOn()) return;
    const auto getRoom = [&](int side) {
        constexpr double absurd = 1e30;
        const VEQDynDofLimit& limit = side > 0 ? limits.upper : limits.lower;
        const double place = limits.upper.isOn ? std::min(limit.value, limits.upper.value) : limit.value;
        const double room = side * (place - value);
        return limit.isOn && std::abs(room) < absurd ? room : HUGE_VAL;  // no stop is at infinity
    };
    if (step_ == 0.0) {
        for (const int side : {1, -1}) {
            const double room = getRoom(side);
            if (room < HUGE_VAL)
                AddStop(kind, direction, side, room, (side > 0 ? limits.upper : limits.lower).restitution);
        }
        return;
    }
    const double rate = MeasureRate(kind, direction);
    const int side = getRoom(1) - step_ * rate <= getRoom(-1) + step_ * rate ? 1 : -1;
    const VEQDynDofLimit& limit = side > 0 ? limits.upper : limits.lower;
    const double room = getRoom(side), speed = side * rate;  // towards the stop
    if (room == HUGE_VAL) return;
    if (kind == DOF_ROTATE && room > step_ * (2.0 * std::abs(speed) + fastTurn)) return;

    VEQDynConstraintRow& row = AddStop(kind, direction, side, room, limit.restitution);
    const bool arrives = speed > 0.0 && step_ * speed >= room;
    row.bias = -side * std::max(room, 0.0) / step_;
    row.isReached = room <= arrived || arrives;

    // A blow to either body may throw the joint there, too.
    const double thrown = mostOfBlow * (pose_->velocityA.angular.Norm() + pose_->velocityB.angular.Norm()),
                 reach = kind == DOF_ROTATE ? quick + thrown : quickSlide * GetMetre();
    const double otherRoom = getRoom(-side);
    if (otherRoom == HUGE_VAL || otherRoom > step_ * (2.0 * std::abs(speed) + std::abs(drivenSpeed) + reach)) return;
    AddStop(kind, direction, -side, otherRoom, (side > 0 ? limits.lower : limits.upper).restitution).bias =
        side * std::max(otherRoom, 0.0) / step_;
}

void JointRows::HoldBehind(const VEQTYV3Vector& direction, double room, double speed) {
    const double rate = MeasureRate(DOF_ROTATE, direction);
    if (step_ > 0.0 && speed > 2.0 * std::abs(rate) + fastTurn) return;
    VEQDynConstraintRow& row = AddStop(DOF_ROTATE, direction, 1, room, 0.0);
    if (step_ == 0.0) return;
    row.bias = -speed;
    row.isReached = room <= arrived || rate > speed;
}

void JointRows::StopSoftly(VEQDynDofKind kind, const VEQTYV3Vector& direction, int side, double room, double stiffness,
                           double damping) {
    const bool damps = room <= 0.0 || step_ == 0.0;
    if (!(stiffness > 0.0) && !damps) return;
    VEQDynConstraintRow& row = Add(kind, direction);
    row.role = VEQDynConstraintRow::Role::eStops;
    row.side = static_cast<signed char>(-side);
    row.room = side * room;
    row.stiffness = stiffness;
    row.damping = damps ? damping : 0.0;
}

VEQDynConstraintRow& JointRows::AddStop(VEQDynDofKind kind, const VEQTYV3Vector& direction, int side, double room,
                                        double restitution) {
    VEQDynConstraintRow& row = AddDrive(kind, direction);
    row.role = VEQDynConstraintRow::Role::eStops;
    row.side = static_cast<signed char>(-side);  // it only pushes back into the range
    row.isForStep = kind == DOF_UNKNOW;          // its speed is not that of a curve's parameter for long
    row.room = side * room;
    row.restitution = restitution;
    if (room < 0.0) row.error = side * ComputeReturn(kind, -room);
    return row;
}

/// How far a joint goes back in the step that is beyond a stop, because a host has moved one of them: calmly, and what
/// rounding and long steps leave at once.
double JointRows::ComputeReturn(VEQDynDofKind kind, double depth) const {
    constexpr double rate = 10.0, leastSpeed = 0.1;  // 1/s; radians or metres a second
    const double least = step_ * leastSpeed * (kind == DOF_ROTATE ? 1.0 : GetMetre());
    return std::min(depth, least - std::expm1(-rate * step_) * depth);
}

double JointRows::GetMetre() const {
    const VEQDynWorld* world = joint_.GetBodyA().GetWorld();
    return world ? world->GetMetre() : 1.0;
}

double JointRows::MeasureRate(VEQDynDofKind kind, const VEQTYV3Vector& direction) const {
    if (kind == DOF_UNKNOW) {
        const VEQTYV3Vector velocities[] = {pose_->velocityA.linear, pose_->velocityA.angular, pose_->velocityB.linear,
                                            pose_->velocityB.angular};
        double rate = 0.0;
        for (int i = 0; i < 12; ++i)
            rate += otherMotion_[i] * velocities[i / 3][i % 3];
        return rate;
    }
    if (kind == DOF_ROTATE) return Dot(GetTurn(), direction);
    return Dot(pose_->velocityB.linear - pose_->velocityA.linear +
                   Cross(pose_->velocityB.angular, pose_->anchorB - pose_->centerB) -
                   Cross(pose_->velocityA.angular, pose_->anchorB - pose_->centerA),
               direction);
}

void JointRows::Drive(VEQDynDofKind kind, const VEQTYV3Vector& direction, const VEQDynDofMotor& motor,
                      double friction) {
    constexpr double strongest = 1e12;  // of any motor, so that its power is a number
    const auto add = [&](VEQDynConstraintRow::Role role, double target, double strength) {
        if (std::isnan(target + strength)) return;
        VEQDynConstraintRow& row = AddDrive(kind, direction);
        row.role = role;
        row.isForStep = kind == DOF_UNKNOW;
        row.strength = std::min(strength, strongest);
        row.isToPlace = motor.isToPlace && role == VEQDynConstraintRow::Role::eDrives;
        if (row.isToPlace) row.room = target;
        if (!row.isToPlace || step_ > 0.0) row.bias = row.isToPlace ? -target / step_ : -target;
    };
    if (motor.isOn) add(VEQDynConstraintRow::Role::eDrives, motor.target, std::abs(motor.maximum));
    if (friction > 0.0) add(VEQDynConstraintRow::Role::eRubs, 0.0, friction);
}

void JointRows::Rub(VEQDynDofKind kind, const VEQTYV3Vector& direction, const FrictionLaw& law, double load) {
    const double strength = load * GetCoefficient(law, std::abs(MeasureRate(kind, direction)));
    if (strength > 0.0) AddFriction(kind, direction, strength, GetSoftness(law, load));
}

void JointRows::RubBall(const FrictionLaw& law, double load) {
    RubBall(load * GetCoefficient(law, GetTurn().Norm()), GetSoftness(law, load));
}

/// Friction opposes the turn, so it hardly brakes what turns besides across a fast one: there it is a damper. A ball at
/// rest is held along the torque that pushes it first, and by no more than that friction in any direction.
void JointRows::RubBall(double torque, double softness) {
    constexpr double atRest = 1e-3;  // radians a second
    if (!(torque > 0.0)) return;
    VEQTYV3Vector along = GetTurn(), u, w;
    const double speed = along.Norm();
    if (speed <= atRest) along = pose_->axesA * BearingLoad(joint_, *pose_).torque;
    if (!(along.Normalize() > 0.0)) along = pose_->GetAxisA(0);
    VEQDynJoint::ComputeOrthonormalBasis(along, u, w);
    AddFriction(DOF_ROTATE, along, torque, softness);
    for (const VEQTYV3Vector& across : {u, w})
        AddFriction(DOF_ROTATE, across, torque, std::max(softness, speed / torque));
}

void JointRows::AddFriction(VEQDynDofKind kind, const VEQTYV3Vector& direction, double strength, double softness) {
    VEQDynConstraintRow& row = AddDrive(kind, direction);
    row.role = VEQDynConstraintRow::Role::eRubs;
    row.isForStep = true;
    row.strength = strength;
    row.softness = softness;
}

VEQTYV3Vector JointRows::ComputeTurn(const VEQTYV3x3Matrix& from, const VEQTYV3x3Matrix& to) {
    VEQTYVQuaternion turn;
    turn.ImportMatrix(to * from.Transpose());
    return 2.0 * turn.GetVectorPart();
}

BearingLoad::BearingLoad(const VEQDynJoint& joint, const JointPose& pose) : joint_(joint), anchor_(pose.anchorA) {
    const VEQDynWrench load = ComputeRelativeContactForce(joint.GetBodyA(), joint.GetBodyB(), pose.anchorA, false);
    force = pose.axesA.MultTranspose(load.force);
    torque = pose.axesA.MultTranspose(load.torque);
}

double BearingLoad::ComputeFriction(const FrictionLaw& law, VEQDynSlidingKind kind, double load, double preload) const {
    const double coefficient = ComputeSpeedDependentFriction(joint_.GetBodyA(), joint_.GetBodyB(), law, anchor_, kind);
    if (law.staticCoefficient != 0.0) load += preload / law.staticCoefficient;
    return coefficient * load;
}
