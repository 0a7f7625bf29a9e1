#include "Joint/VEQDynJoint.h"

#include <Eigen/Dense>
#include <cmath>
#include <numbers>
#include <string>

#include "Frame/UnitScaling.h"
#include "Frame/VEQDynExpressionManager.h"
#include "Frame/VEQDynInputForExpression.h"
#include "Joint/Controllers/JointFriction.h"
#include "Joint/Controllers/VEQDynDofController.h"
#include "Joint/JointKind.h"
#include "Model/Simulation.h"
#include "Model/VEQDynEventManager.h"

namespace {

std::array<VEQDynElementParameter, 6> MakeLoadParameters(TYVDynOutputParamEnum first) {
    std::array<VEQDynElementParameter, 6> parameters{};
    for (int i = 0; i < 6; ++i) {
        VEQDynElementParameter& parameter = parameters[i];
        parameter.id = static_cast<TYVDynOutputParamEnum>(first + i);
        parameter.distancePower = i < 3 ? 1 : 2;
        parameter.massPower = 1;
    }
    return parameters;
}

bool IsBetween(int id, int first, int last) {
    return id >= first && id <= last;
}

}  // namespace

VEQDynJoint::VEQDynJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b, TYVDynJointTypeEnum type,
                         const JointFreedom& freedom, int nbDof)
    : VEQDynConstraint(allocator, &a, &b),
      bodyA_(&a),
      bodyB_(&b),
      type_(type),
      freedom_(freedom),
      nbDof_(nbDof),
      activeForces_(MakeLoadParameters(P_ActiveForce_Dof0)),
      frictionForces_(MakeLoadParameters(P_FrictionForce_Dof0)) {
    dofLocks_.fill(true);
    for (int side = 0; side < 2; ++side) {
        const auto node = VEQDynRef<VEQDynPositionableNode>::Adopt(new (allocator) VEQDynPositionableNode(allocator));
        if (!node) return;
        (side == 0 ? a : b).AddChild(node.Get());
        frames_[side] = firstFrames_[side] = VEQDynPublicRef<VEQDynPositionableNode>(node.Get());
    }
}

VEQDynJoint::~VEQDynJoint() {
    for (VEQDynDofController* controller : dofControllers)
        controller->LoseJoint();
    ReleaseChain();
    for (int side = 0; side < 2; ++side)
        DetachFrame(side);
}

void VEQDynJoint::WakeBodies() const {
    bodyA_->WakeUp();
    bodyB_->WakeUp();
}

// Where it is

/// The body lets go of a frame that the joint gives up.
void VEQDynJoint::DetachFrame(int side) {
    VEQDynPositionableNode* frame = frames_[side].Get();
    if (frame && frame->GetParent()) frame->GetParent()->RemoveChild(frame);
    frames_[side].Reset();
}

void VEQDynJoint::SetFrame(int side, VEQDynPositionableNode& node) {
    if (frames_[side] == &node) return;
    const VEQDynPublicRef<VEQDynPositionableNode> newFrame(&node);
    DetachFrame(side);
    VEQDynPhysical& body = side == 0 ? *bodyA_ : *bodyB_;
    body.AddChild(&node);
    frames_[side] = newFrame;
    for (const auto& joint : elementaryJoints_) {
        if (joint->bodyA_ == &body) {
            joint->SetFrame(0, node);
        } else if (joint->bodyB_ == &body) {
            joint->SetFrame(1, node);
        }
    }
    if (!IsDecomposed()) UpdateDofValues(false);
    WakeBodies();
}

void VEQDynJoint::SetFramePlacements(const VEQTYVTransformation& a, const VEQTYVTransformation& b) {
    frames_[0]->SetTransformation(a);
    frames_[1]->SetTransformation(b);
}

void VEQDynJoint::SetAnchorPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo) {
    const VEQTYV3Point world = relativeTo ? relativeTo->GetTransformation() * point : point;
    if (!std::isfinite(world.SquareNorm())) return;
    for (const auto& frame : frames_) {
        VEQTYVTransformation placement = frame->GetTransformation();
        placement.SetVector(world);
        frame->SetWorldTransformation(placement);
    }
}

VEQTYV3Point VEQDynJoint::GetAnchorPoint() const {
    return (bodyA_->GetTransformationRef() * GetFrameAPlacement()).GetVector();
}

void VEQDynJoint::SetFrameOrientation(const VEQTYV3x3Matrix& world) {
    for (const auto& frame : frames_)
        frame->SetWorldTransformation({frame->GetTransformation().GetVector(), world});
}

void VEQDynJoint::ComputeOrthonormalBasis(VEQTYV3Vector direction, VEQTYV3Vector& u, VEQTYV3Vector& w) {
    direction.Normalize();
    const bool isAcrossX = std::abs(1.0 - direction.x * direction.x) > 0.1f;
    u = isAcrossX ? VEQTYV3Vector(0.0, -direction.z, direction.y) : VEQTYV3Vector(direction.z, 0.0, -direction.x);
    u.Normalize();
    w = Cross(direction, u);
}

VEQTYV3x3Matrix VEQDynJoint::MakeAxes(const VEQTYV3Vector& direction) {
    VEQTYV3Vector u, w;
    ComputeOrthonormalBasis(direction, u, w);
    return VEQTYV3x3Matrix::FromColumns(direction, u, w);
}

void VEQDynJoint::SetAxis(VEQTYV3Vector direction, const VEQDynPositionable* relativeTo) {
    constexpr double shortest = 1e-6;
    const double length = direction.Normalize();
    if (!(length > shortest) || !std::isfinite(length)) {
        valid_ = false;
        return;
    }
    SetFrameOrientation(MakeAxes(relativeTo ? relativeTo->GetTransformation() * direction : direction));
    UpdateDofValues(false);
}

VEQTYV3Vector VEQDynJoint::GetAxis() const {
    return (bodyB_->GetTransformationRef() * GetFrameBPlacement()).GetMatrix().GetColumn(0);
}

// Degrees of freedom

int VEQDynJoint::GetNbDof(bool freeOnly) const {
    if (!IsDecomposed()) return freeOnly ? std::min(nbDof_, freedom_.GetNbFree()) : nbDof_;
    int count = 0;
    for (const auto& joint : elementaryJoints_)
        count += joint->GetNbDof(freeOnly);
    return count;
}

const VEQDynJoint& VEQDynJoint::GetElementaryJointOfDof(int& i) const {
    if (i < 0) return *this;
    int local = i;
    for (const auto& joint : elementaryJoints_) {
        const int count = joint->GetNbDof();
        if (local < count) {
            i = local;
            return std::as_const(*joint).GetElementaryJointOfDof(i);
        }
        local -= count;
    }
    return *this;
}

void VEQDynJoint::ReportBadDof(const char* operation) const {
    if (!IsMessageLevelActive(TYVDynMessageLevel_ERROR)) return;
    if (GetNbDof() == 0)
        return SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_DEV_CALL_DEFAULT_METHOD, operation);
    const std::string text = std::string(GetClassName()) + "::" + operation;
    SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_BAD_INPUT_DOF_INDEX, text.c_str());
}

void VEQDynJoint::GetDofValues(int i, VEQDynDofValues& values) const {
    const VEQDynJoint& owner = GetElementaryJointOfDof(i);
    if (i < 0 || i >= owner.nbDof_ || owner.IsDecomposed()) return ReportBadDof("GetDofValues");
    values = owner.dofValues_[i];
}

void VEQDynJoint::SetDofValues(int i, const VEQDynDofValues& values) {
    VEQDynJoint& owner = GetElementaryJointOfDof(i);
    if (i < 0 || i >= owner.nbDof_ || owner.IsDecomposed()) return ReportBadDof("SetDofValues");
    owner.dofValues_[i] = values;
}

VEQDynDofInfo VEQDynJoint::GetDofInfo(int i) const {
    const VEQDynJoint& owner = GetElementaryJointOfDof(i);
    if (i < 0 || i >= owner.nbDof_ || owner.IsDecomposed()) {
        if (GetNbDof() > 0) ReportBadDof("GetDofInfo");
        return {};
    }
    VEQDynDofInfo info = owner.GetOwnDofInfo(i);
    if (owner.bodyA_ != bodyA_) {
        const VEQTYVTransformation toA =
            bodyA_->GetTransformationRef().Inverse() * owner.bodyA_->GetTransformationRef();
        info.origin = toA * info.origin;
        info.axis = toA * info.axis;
    }
    return info;
}

void VEQDynJoint::LockDof(int i, bool isLocked) {
    JointFreedom freedom = freedom_;
    freedom.Lock(i, isLocked);
    Change(*this, freedom_, freedom);
}

std::optional<JointKind> VEQDynJoint::Describe() const {
    if (!freedom_.IsKnown()) return std::nullopt;
    return JointKind(freedom_);
}

VEQDynDofInfo VEQDynJoint::GetOwnDofInfo(int i) const {
    const VEQDynDofKind kind = freedom_.GetKind(i);
    if (kind == DOF_UNKNOW) return {};
    const VEQTYVTransformation frame = GetFrameAPlacement();
    const int axis = freedom_.GetAxis(i);
    if (!freedom_.IsCarried(i)) return {frame.GetVector(), frame.GetMatrix().GetColumn(axis), kind};
    const VEQTYV3Vector carried = bodyB_->GetTransformationRef() * GetFrameBPlacement().GetMatrix().GetColumn(axis);
    return {frame.GetVector(), bodyA_->GetTransformationRef().GetMatrix().MultTranspose(carried), kind};
}

VEQDynDofMotion VEQDynJoint::WriteDofMotion(const VEQTYV3Point& at, const VEQTYV3Vector& force,
                                            const VEQTYV3Vector& torque, double unit) const {
    VEQDynDofMotion motion;
    motion.unit = unit;
    for (const int side : {0, 1}) {
        const VEQDynPhysical& body = side == 0 ? *bodyA_ : *bodyB_;
        const double sign = side == 0 ? -1.0 : 1.0;
        const VEQTYV3Vector moment = Cross(at - body.GetState().comPosition, force) + torque;
        for (int i = 0; i < 3; ++i) {
            motion.jacobian[6 * side + i] = sign * force[i];
            motion.jacobian[6 * side + 3 + i] = sign * moment[i];
        }
    }
    return motion;
}

void VEQDynJoint::UpdateDofValues(bool withPositions) {
    for (const auto& joint : elementaryJoints_)
        joint->UpdateDofValues(withPositions);
    if (IsDecomposed() || nbDof_ == 0) return;
    const JointPose pose(*this);
    for (int i = 0; i < nbDof_; ++i) {
        VEQDynDofValues values = MeasureOwnDof(pose, i);
        if (!withPositions) values.value = dofValues_[i].value;
        dofValues_[i] = values;
    }
}

VEQDynDofValues VEQDynJoint::MeasureDofValues(int i) const {
    const VEQDynJoint& owner = GetElementaryJointOfDof(i);
    if (i < 0 || i >= owner.nbDof_ || owner.IsDecomposed()) return {};
    return owner.MeasureOwnDof(JointPose(owner), i);
}

VEQDynDofMotion VEQDynJoint::GetOwnDofMotion(int i) const {
    const VEQDynDofPath path = GetOwnDofPath(JointPose(*this), i);
    const bool turns = GetOwnDofInfo(i).kind == DOF_ROTATE;
    return WriteDofMotion(path.point, turns ? VEQTYV3Vector() : path.direction,
                          turns ? path.direction : VEQTYV3Vector(), path.unit);
}

namespace {

using Wrench = Eigen::Matrix<double, 6, 1>;

Wrench ToWrench(const VEQTYV3Vector& first, const VEQTYV3Vector& second) {
    return Wrench(first.x, first.y, first.z, second.x, second.y, second.z);
}

}  // namespace

VEQDynDofMotion VEQDynJoint::GetDofMotion(int i) const {
    int own = i;
    const VEQDynJoint& owner = GetElementaryJointOfDof(own);
    if (i < 0 || own >= owner.nbDof_ || owner.IsDecomposed()) return {};
    return &owner == this ? GetOwnDofMotion(i) : FindLoneMotion(i);
}

/// With s the motions of all degrees of freedom, w · s is given for each. Lengths count in units of the joint's size.
VEQDynDofMotion VEQDynJoint::FindLoneMotion(int i) const {
    int own = i;
    const VEQDynJoint& owner = GetElementaryJointOfDof(own);
    const VEQDynDofPath path = owner.GetOwnDofPath(JointPose(owner), own);
    const VEQDynDofKind kind = owner.GetOwnDofInfo(own).kind;
    const VEQTYV3Point center = path.point;
    Eigen::Matrix<double, Eigen::Dynamic, 6> motions(GetNbDof(), 6);
    Eigen::VectorXd works(GetNbDof());
    double reach = 0.0;
    int count = 0;
    const auto visit = [&](const VEQDynJoint& part, const auto& itself) -> void {
        for (const auto& inner : part.elementaryJoints_)
            itself(*inner, itself);
        if (part.IsDecomposed()) return;
        const JointPose pose(part);
        for (int k = 0; k < part.nbDof_; ++k, ++count) {
            const VEQDynDofTwist twist = part.GetOwnDofTwist(pose, k);
            const VEQTYV3Vector arm = center - twist.point;
            reach = std::max(reach, arm.Norm());
            motions.row(count) = ToWrench(twist.linear + Cross(twist.angular, arm), twist.angular);
            works(count) = 0.0;
            if (&part != &owner) continue;
            if (owner.MixesDofs()) {
                works(count) = k == own ? path.unit : 0.0;
            } else if (part.GetOwnDofInfo(k).kind == kind) {
                works(count) = Dot(kind == DOF_ROTATE ? twist.angular : twist.linear, path.direction);
            }
        }
    };
    visit(*this, visit);
    const double size = reach > 0.0 ? reach : 1.0;
    motions.rightCols(3) *= size;
    Wrench load = motions.completeOrthogonalDecomposition().solve(works);
    if (IsDecomposed() && elementaryJoints_.front()->bodyA_ == bodyB_) load = -load;  // the chain begins at B
    return WriteDofMotion(center, {load(0), load(1), load(2)}, size * VEQTYV3Vector(load(3), load(4), load(5)),
                          path.unit);
}

VEQDynDofTwist VEQDynJoint::GetOwnDofTwist(const JointPose& pose, int i) const {
    const VEQDynDofInfo info = GetOwnDofInfo(i);
    const VEQTYV3Vector axis = bodyA_->GetTransformationRef() * info.axis;
    if (info.kind == DOF_ROTATE) return {pose.anchorB, {}, axis};
    return {pose.anchorB, axis, {}};
}

/// As `MeasureOwnDof` tells the value.
VEQDynDofPath VEQDynJoint::GetOwnDofPath(const JointPose& pose, int i) const {
    const bool turns = freedom_.GetKind(i) == DOF_ROTATE;
    return {pose.anchorB, turns ? MeasureTurnSlope(pose, freedom_, i) : pose.GetAxisA(freedom_.GetAxis(i))};
}

/// On from its last value. Where a host has placed the bodies anew, end stops may tell that they have gone the other
/// way round.
double VEQDynJoint::CountTurn(const JointPose& pose, int dof) const {
    constexpr double rounding = 1e-3;
    const double former = GetOwnDofValues(dof).value, value = ContinueAngle(MeasureTurn(pose, freedom_, dof), former);
    if (laws_.empty()) return value;
    const VEQDynDofLimits& limits = GetLaw(dof).limits;
    if (limits.FindSide(value - rounding) <= 0 && limits.FindSide(value + rounding) >= 0) return value;
    // It may be on its way back to a stop that has moved.
    if (limits.FindSide(former - rounding) > 0 || limits.FindSide(former + rounding) < 0) return value;
    Simulation* solver = GetSolver();
    const double h = solver ? solver->GetStep() : 0.0;
    const double turned = h * (pose.velocityB.angular - pose.velocityA.angular).Norm();
    return std::abs(value - former) > 2.0 * turned + rounding ? limits.FindTurn(value) : value;
}

double VEQDynJoint::MeasureOwnValue(const JointPose& pose, int i) const {
    if (freedom_.GetKind(i) == DOF_ROTATE) return CountTurn(pose, i);
    return Dot(pose.GetOffset(), pose.GetAxisA(freedom_.GetAxis(i)));
}

VEQDynDofValues VEQDynJoint::MeasureOwnDof(const JointPose& pose, int i) const {
    const VEQTYV3Vector direction = GetOwnDofPath(pose, i).direction,
                        spin = pose.velocityB.angular - pose.velocityA.angular;
    VEQDynDofValues values = GetOwnDofValues(i);
    values.value = MeasureOwnValue(pose, i);
    if (freedom_.GetKind(i) == DOF_ROTATE) {
        values.rate = Dot(spin, direction);
    } else {
        const VEQTYV3Point at = pose.anchorB;
        const VEQTYV3Vector relative = pose.velocityB.linear + Cross(pose.velocityB.angular, at - pose.centerB) -
                                       pose.velocityA.linear - Cross(pose.velocityA.angular, at - pose.centerA);
        values.rate = Dot(relative, direction);
    }
    return values;
}

/// A ball has no use for it.
void VEQDynJoint::Remember(const JointPose& pose, double /*h*/) {
    if (freedom_.GetTurns().size() == 3 && !freedom_.areTurnsAngles) return;
    for (int i = 0; i < nbDof_; ++i) {
        if (freedom_.GetKind(i) == DOF_ROTATE && freedom_.IsFree(i)) dofValues_[i].value = CountTurn(pose, i);
    }
}

void VEQDynJoint::SetDofLocked(int i, bool locked) {
    if (i < 0) return;
    int local = i;
    VEQDynJoint& owner = GetElementaryJointOfDof(local);
    if (&owner != this) owner.SetDofLocked(local, locked);
    if (i < static_cast<int>(dofLocks_.size())) dofLocks_[i] = locked;
}

bool VEQDynJoint::IsDofLocked(int i) const {
    const VEQDynJoint& owner = GetElementaryJointOfDof(i);
    return i >= 0 && i < static_cast<int>(dofLocks_.size()) && owner.dofLocks_[i];
}

void VEQDynJoint::SetDofLockValue(int i, double value) {
    if (i < 0) return;
    int local = i;
    VEQDynJoint& owner = GetElementaryJointOfDof(local);
    if (&owner != this) owner.SetDofLockValue(local, value);
    if (i < static_cast<int>(dofLockValues_.size())) dofLockValues_[i] = value;
}

double VEQDynJoint::GetDofLockValue(int i) const {
    const VEQDynJoint& owner = GetElementaryJointOfDof(i);
    return i >= 0 && i < static_cast<int>(dofLockValues_.size()) ? owner.dofLockValues_[i] : 0.0;
}

VEQTYVTransformation VEQDynJoint::ComputeRelativeFramePlacement() const {
    return (bodyA_->GetTransformationRef() * GetFrameAPlacement()).Inverse() *
           (bodyB_->GetTransformationRef() * GetFrameBPlacement());
}

/// By which angles the turns that are held have gone astray, as the rows see them: however far the others go, there is
/// nothing in it of these.
void VEQDynJoint::GetRelativePosition(double (&position)[6]) const {
    const VEQTYVTransformation relative = ComputeRelativeFramePlacement();
    const VEQTYV3x3Matrix& turn = relative.GetMatrix();
    for (int i = 0; i < 3; ++i) {
        position[i] = freedom_.Slides(i) ? 0.0 : relative.GetVector()[i];
        position[3 + i] = 0.0;
    }
    const auto measure = [&](int axisOfA, int axisOfB) {
        return std::asin(std::clamp(turn(axisOfA, axisOfB), -1.0, 1.0));
    };
    const std::span<const int> turns = freedom_.GetTurns();
    if (turns.empty()) {
        VEQTYVQuaternion q;
        q.ImportMatrix(turn);
        double angles[3];
        q.ExportAngles(angles);
        std::copy_n(angles, 3, position + 3);
    } else if (turns.size() == 1) {
        const int axis = turns[0], next = (axis + 1) % 3, last = (axis + 2) % 3;
        position[3 + next] = turn(axis, axis) < 0.0 ? std::numbers::pi : -measure(last, axis);  // it points backwards
        position[3 + last] = measure(next, axis);
    } else if (turns.size() == 2) {
        const bool isInOrder = turns[1] == (turns[0] + 1) % 3;
        position[3 + 3 - turns[0] - turns[1]] = (isInOrder ? -1.0 : 1.0) * measure(turns[0], turns[1]);
    }
}

// Loads

void VEQDynJoint::SetActiveForces(const VEQDynWrench& load) {
    hasActiveForces_ = true;
    Change(*this, dofForce_, {});
    Change(*this, dofTorque_, {});
    const VEQDynWrench former = GetHostLoad();
    for (int i = 0; i < 3; ++i) {
        activeForces_[i].holder.SetValue(load.force[i]);
        activeForces_[3 + i].holder.SetValue(load.torque[i]);
    }
    if (load.force != former.force || load.torque != former.torque) WakeBodies();
}

/// On B at its anchor, for a force or torque of one along one of the joint's own degrees of freedom; world axes.
VEQDynWrench VEQDynJoint::GetLoadAlong(const JointPose& pose, int i) const {
    if (MixesDofs()) {
        const VEQDynDofMotion motion = GetOwnDofMotion(i);
        const double* onB = motion.jacobian + 6;
        return VEQDynPhysicHelper::MoveForce(pose.centerB, {{onB[0], onB[1], onB[2]}, {onB[3], onB[4], onB[5]}},
                                             pose.anchorB);
    }
    const VEQTYV3Vector direction = GetOwnDofPath(pose, i).direction;
    if (GetOwnDofInfo(i).kind == DOF_ROTATE) return {{}, direction};
    return {direction, {}};
}

VEQDynWrench VEQDynJoint::GetActiveForces(unsigned withoutFormulas) const {
    const JointPose pose(*this);
    const auto toFrameA = [&](const VEQTYV3Vector& v) { return pose.axesA.MultTranspose(v); };
    VEQDynWrench load = GetHostLoad(), byFormulas;
    if (dofForce_.dof >= 0) load.force = {};
    if (dofTorque_.dof >= 0) load.torque = {};
    for (const DofLoad& own : {dofForce_, dofTorque_}) {
        if (own.dof < 0) continue;
        const VEQDynWrench along = GetLoadAlong(pose, own.dof);
        load += {own.size * toFrameA(along.force), own.size * toFrameA(along.torque)};
    }
    for (int i = 0; i < std::min(GetNbDof(), 6); ++i) {
        if ((drivenDofs_ & 1u << i) == 0) continue;
        const VEQDynDofInfo info = GetDofInfo(i);
        // Joints that are made of others have no path of their own.
        const VEQTYV3Vector axis = IsDecomposed() ? GetFrameAPlacement().GetMatrix().MultTranspose(info.axis)
                                                  : toFrameA(GetOwnDofPath(pose, i).direction);
        const bool turns = info.kind == DOF_ROTATE;
        VEQTYV3Vector& ofHost = turns ? load.torque : load.force;
        ofHost -= Dot(ofHost, axis) / std::max(axis.SquareNorm(), 1e-300) * axis;
        if ((withoutFormulas & 1u << i) != 0) continue;
        const double size = activeForces_[i].holder.GetValue();
        if (MixesDofs()) {
            const VEQDynWrench along = GetLoadAlong(pose, i);
            byFormulas += {size * toFrameA(along.force), size * toFrameA(along.torque)};
        } else {
            (turns ? byFormulas.torque : byFormulas.force) += size * axis;
        }
    }
    load += byFormulas;
    return load;
}

/// Formulas leave these values alone.
VEQDynWrench VEQDynJoint::GetHostLoad() const {
    const auto get = [&](int i) {
        const VEQDynParameterHolder<double>& ofHost = activeForces_[i].holder;
        return ofHost.GetValue();
    };
    return {{get(0), get(1), get(2)}, {get(3), get(4), get(5)}};
}

void VEQDynJoint::ReportActiveForces() const {
    for (const auto& joint : elementaryJoints_)
        joint->ReportActiveForces();
    if (!hasActiveForces_) return;
    const VEQTYV3x3Matrix axes = bodyA_->GetTransformationRef().GetMatrix() * GetFrameAPlacement().GetMatrix();
    const VEQTYV3Point point = (bodyB_->GetTransformationRef() * GetFrameBPlacement()).GetVector();
    const VEQDynWrench onB = RotateForce(axes, GetActiveForces());
    bodyA_->AddStepForce(point, VEQDynWrench() - onB);
    bodyB_->AddStepForce(point, onB);
}

void VEQDynJoint::SetDofActiveForce(int i, double force) {
    VEQDynJoint& owner = GetElementaryJointOfDof(i);
    if (&owner != this) return owner.SetDofActiveForce(i, force);
    if (i < 0 || i >= nbDof_) return ReportBadDof("SetDofActiveForce");
    hasActiveForces_ = true;
    Change(*this, GetDofKind(i) == DOF_ROTATE ? dofTorque_ : dofForce_, {i, force});
}

double VEQDynJoint::GetDofActiveForce(int i) const {
    const VEQDynJoint& owner = GetElementaryJointOfDof(i);
    if (&owner != this) return owner.GetDofActiveForce(i);
    if (i >= 6) return 0.0;
    const bool turns = GetDofKind(i) == DOF_ROTATE;
    const DofLoad& load = turns ? dofTorque_ : dofForce_;
    if (i == load.dof && (drivenDofs_ & 1u << i) == 0) return load.size;
    const JointPose pose(*this);
    const VEQDynWrench all = GetActiveForces();
    return Dot(pose.axesA.MultTranspose(GetOwnDofPath(pose, i).direction), turns ? all.torque : all.force);
}

/// Friction of the degrees of freedom which this very joint owns. It only brakes: what counts of a force is how large
/// it is.
void VEQDynJoint::AddFriction(JointRows& rows) const {
    const VEQDynJoint& whole = GetOriginalJoint(false);
    if (!whole.hasFrictionForces_ || !isHeldByTree) return;
    constexpr int mostRows = 3;
    const int first = rows.GetNbRows();
    for (int i = 0; i < 6 && rows.GetNbRows() + mostRows <= maxRows; ++i) {
        int dof = i;
        const auto id = static_cast<TYVDynOutputParamEnum>(P_FrictionForce_Dof0 + i);
        const VEQDynParameterForExpression* parameter = whole.FindParameterForExpression(id);
        if (!parameter || &whole.GetElementaryJointOfDof(dof) != this || dof >= GetNbDof()) continue;
        const auto* controller = static_cast<const VEQDynParamController*>(parameter->GetController());
        if (!controller || controller->GetSolver() != whole.GetSolver()) continue;
        const VEQDynDofInfo info = GetOwnDofInfo(dof);
        const VEQTYV3Vector axis = GetOwnDofPath(rows.GetPose(), dof).direction;
        if (const auto* friction = dynamic_cast<const VEQDynFrictionController*>(controller)) {
            friction->AddRows(rows, info.kind, axis);
        } else {
            rows.Drive(info.kind, axis, {}, std::abs(whole.frictionForces_[i].holder.GetValue()));
        }
    }
    for (VEQDynConstraintRow& row : rows.GetRowsFrom(first))
        row.isOfFormula = true;
}

void VEQDynJoint::ComputeReactionForces(VEQDynWrench& onA, VEQDynWrench& onB) const {
    if (!IsDecomposed()) {
        GetReactionWrenches(onA, onB);
        return;
    }
    onA = onB = {};
    const VEQTYV3Point originA = GetAnchorPoint();
    const VEQTYV3Point originB = (bodyB_->GetTransformationRef() * GetFrameBPlacement()).GetVector();
    for (const auto& joint : elementaryJoints_) {
        VEQDynWrench a, b;
        joint->ComputeReactionForces(a, b);
        const VEQTYV3Point jointA = joint->GetAnchorPoint();
        const VEQTYV3Point jointB = (joint->bodyB_->GetTransformationRef() * joint->GetFrameBPlacement()).GetVector();
        if (joint->bodyA_ == bodyA_) onA += VEQDynPhysicHelper::MoveForce(jointA, a, originA);
        if (joint->bodyB_ == bodyA_) onA += VEQDynPhysicHelper::MoveForce(jointB, b, originA);
        if (joint->bodyB_ == bodyB_) onB += VEQDynPhysicHelper::MoveForce(jointB, b, originB);
        if (joint->bodyA_ == bodyB_) onB += VEQDynPhysicHelper::MoveForce(jointA, a, originB);
    }
}

void VEQDynJoint::GetReactionForceInFrame(int which, VEQDynWrench& wrench) const {
    if (which != 1 && which != 2) return;
    VEQDynWrench onA, onB;
    ComputeReactionForces(onA, onB);
    const VEQTYV3x3Matrix axes = which == 1
                                     ? bodyA_->GetTransformationRef().GetMatrix() * GetFrameAPlacement().GetMatrix()
                                     : bodyB_->GetTransformationRef().GetMatrix() * GetFrameBPlacement().GetMatrix();
    wrench = RotateForceTransposed(axes, which == 1 ? onA : onB);
}

void VEQDynJoint::SetBreakingForceAndTorque(double force, double torque) {
    Change(*this, breakingForce_, force);
    Change(*this, breakingTorque_, torque);
}

void VEQDynJoint::StoreReactions(const VEQDynWrench& onA, const VEQDynWrench& onB) {
    if (!AreReactionsWanted()) return;
    const auto moveToFrame = [](const VEQDynPhysical& body, const VEQTYVTransformation& frame,
                                const VEQDynWrench& load) {
        return VEQDynPhysicHelper::MoveForce(body.GetState().comPosition, load,
                                             (body.GetTransformationRef() * frame).GetVector());
    };
    const VEQDynWrench atA = moveToFrame(*bodyA_, GetFrameAPlacement(), onA);
    const VEQDynWrench atB = moveToFrame(*bodyB_, GetFrameBPlacement(), onB);
    SetReactionWrenches(atA, atB);
    if (IsBreakable()) CheckBreak(atA, atB);
    // The part that holds the far body carries what the whole joint does.
    for (VEQDynJoint* whole = parentJoint_; whole; whole = whole->parentJoint_) {
        if (!whole->IsBreakable() || !Involves(&whole->GetBodyB())) continue;
        VEQDynWrench onWholeA, onWholeB;
        whole->ComputeReactionForces(onWholeA, onWholeB);
        whole->CheckBreak(onWholeA, onWholeB);
    }
}

bool VEQDynJoint::CheckBreak(const VEQDynWrench& /*onA*/, const VEQDynWrench& onB) {
    const bool breaks = (breakingForce_ >= 0.0 && onB.force.Norm() > breakingForce_) ||
                        (breakingTorque_ >= 0.0 && onB.torque.Norm() > breakingTorque_);
    broken_ |= breaks;
    return breaks;
}

// What the motion solver asks

bool VEQDynJoint::UpdateEnabled() {
    if (IsEnabled() != isOff) return false;
    isOff = !isOff;
    if (isOff) return true;
    HoldAnew();
    return true;
}

/// Frame A keeps its place on its body.
void VEQDynJoint::HoldAnew() {
    for (const auto& part : elementaryJoints_)
        part->HoldAnew();
    for (VEQDynDofValues& values : dofValues_)
        values.value = 0.0;  // angles count on from there
    SetFrameOrientation(frames_[0]->GetTransformation().GetMatrix());
    HoldAsTheyStand();
    UpdateInternalJoints();
    UpdateDofValues(true);
}

/// What goes along a curve or a surface is held in joint coordinates alone, by the equations.
void VEQDynJoint::AddTies(JointRows& rows) const {
    if (freedom_.IsKnown() && !freedom_.IsGuided()) rows.HoldAllBut(freedom_);
}

void VEQDynJoint::AddActions(JointRows& rows) const {
    const JointPose& pose = rows.GetPose();
    for (int i = 0; i < static_cast<int>(laws_.size()); ++i) {
        const VEQDynDofLaw& law = GetLaw(i);
        const bool rubs = HasFriction(law.friction);
        if (!freedom_.IsFree(i) || (!law.limits.IsOn() && !law.motor.isOn && !rubs)) continue;
        rows.AddLaw(freedom_.GetKind(i), GetOwnDofPath(pose, i).direction,
                    law.limits.IsOn() ? MeasureOwnValue(pose, i) : 0.0, law, rubs ? ComputeFriction(pose, i) : 0.0);
    }
}

int VEQDynJoint::BuildRows(double h, VEQDynConstraintRow* rows) const {
    return BuildRows(JointPose(*this), h, rows);
}

int VEQDynJoint::BuildTies(bool withMotions, VEQDynConstraintRow* rows) const {
    JointRows builder(*this, JointPose(*this), 1.0, rows, withMotions);
    AddTies(builder);
    return builder.GetNbRows();
}

int VEQDynJoint::BeginStep(double h, VEQDynConstraintRow* rows) {
    const JointPose pose(*this);
    Remember(pose, h);
    return BuildRows(pose, h, rows);
}

int VEQDynJoint::BuildRows(const JointPose& pose, double h, VEQDynConstraintRow* buffer) const {
    JointRows rows(*this, pose, h, buffer);
    AddTies(rows);
    AddActions(rows);
    AddFriction(rows);
    ForEachController([&](VEQDynDofController& controller, int dof) {
        const int first = rows.GetNbRows();
        controller.AddRows(*this, dof, rows);
        for (VEQDynConstraintRow& row : rows.GetRowsFrom(first))
            row.owner = &controller;
    });
    return rows.GetNbRows();
}

void VEQDynJoint::NoteStops(std::span<const VEQDynConstraintRow> rows) {
    for (const VEQDynConstraintRow& row : rows) {
        if (row.isReached) (row.side < 0 ? hasMetUpperStop_ : hasMetLowerStop_) = true;
        // A joint that a host has put beyond its stop goes back without speed, but may have far to go.
        if (row.IsStop() && std::abs(row.error) < std::abs(row.room) && row.error != 0.0) leavesStop_ = true;
    }
}

void VEQDynJoint::TellStops() {
    if (std::exchange(hasMetLowerStop_, false)) RaiseLimitEvent(-1);
    if (std::exchange(hasMetUpperStop_, false)) RaiseLimitEvent(1);
    if (std::exchange(leavesStop_, false)) WakeBodies();
}

bool VEQDynJoint::ActsInMode() const {
    const Simulation* solver = GetSolver();
    return !IsDecomposed() || ActsThroughParts() || (solver && solver->IsInJointCoordinates());
}

bool VEQDynJoint::HasActingJoints() const {
    const Simulation* solver = GetSolver();
    const auto isActing = [&](const auto& joint) {
        return joint->motionPlace >= 0 && joint->GetSolver() == solver && !joint->isOff && joint->ActsInMode();
    };
    return solver && !solver->IsInJointCoordinates() && !GetCoupledJoints().empty() &&
           std::ranges::all_of(GetCoupledJoints(), isActing);
}

bool VEQDynJoint::IsDriving() const {
    for (int i = 0; i < static_cast<int>(laws_.size()); ++i) {
        if (freedom_.IsFree(i) && GetLaw(i).motor.IsDriving()) return true;
    }
    return false;
}

bool VEQDynJoint::IsDriven() const {
    if (hasActiveForces_ && GetSolver() && GetSolver()->IsInJointCoordinates()) {
        const VEQDynWrench load = GetActiveForces();
        if (load.force != VEQTYV3Vector() || load.torque != VEQTYV3Vector()) return true;
    }
    return IsDriving() || std::ranges::any_of(dofControllers, &VEQDynDofController::IsDriving);
}

template <class Visit>
void VEQDynJoint::ForEachController(Visit visit) const {
    const VEQDynJoint& whole = GetOriginalJoint(false);
    const Simulation* solver = whole.dofControllers.empty() ? nullptr : whole.GetSolver();
    if (!solver || !solver->IsInJointCoordinates()) return;
    for (VEQDynDofController* controller : whole.dofControllers) {
        int dof = controller->GetDofIndex();
        if (controller->GetSolver() == solver && &whole.GetElementaryJointOfDof(dof) == this) visit(*controller, dof);
    }
}

void VEQDynJoint::StoreControllerLoad(const VEQTYV3x3Matrix& axes) {
    VEQDynWrench load;
    bool isControlled = false;
    ForEachController([&](const VEQDynDofController& controller, int dof) {
        if (!controller.IsEnabled()) return;
        isControlled = true;
        const VEQDynWrench along = RotateForceTransposed(axes, GetLoadAlong(JointPose(*this), dof));
        const double force = controller.GetLastAction().force;
        load += {force * along.force, force * along.torque};
    });
    for (VEQDynJoint* joint = this; isControlled && joint; joint = joint->parentJoint_)
        joint->constraintWrench = load;
}

int VEQDynJoint::GetNbConstraintRows() {
    VEQDynConstraintRow rows[maxRows];
    return rowCount_ = BuildRows(1.0, rows);
}

void VEQDynJoint::ComputeConstraintErrors(double* errors) {
    VEQDynConstraintRow rows[maxRows];
    const int count = BuildRows(1.0, rows);
    for (int i = 0; i < count; ++i)
        errors[i] = rows[i].error;
}

void VEQDynJoint::ComputeConstraintRows(double h, VEQDynConstraintRow* rows) {
    BuildRows(h, rows);
}

bool VEQDynJoint::CheckValidity() {
    valid_ = bodyA_->GetSolver() && bodyA_->GetSolver() == bodyB_->GetSolver();
    return valid_;
}

void VEQDynJoint::RaiseLimitEvent(int side) {
    if (Simulation* solver = GetSolver()) solver->GetEventManager().AddLimitEvent(GetOriginalJoint(false), side > 0);
}

// Units

void VEQDynJoint::TranslateOrigin(const VEQTYV3Vector& shift) {
    for (const auto& body : fakeBodies_)
        body->Translate(shift.x, shift.y, shift.z);
    for (const auto& joint : elementaryJoints_)
        joint->TranslateOrigin(shift);
}

void VEQDynJoint::ConvertUnits(const UnitChange& units) {
    for (const auto& frame : frames_) {
        if (frame->GetPublicObject()) continue;
        const VEQTYV3Vector origin = frame->GetRelativeTransformation().GetVector() * units.distance;
        frame->SetPosition(origin.x, origin.y, origin.z);
    }
    for (const auto& body : fakeBodies_) {
        const VEQTYV3Vector position = body->GetTransformationRef().GetVector() * units.distance;
        body->SetPosition(position.x, position.y, position.z);
    }
    for (int i = 0; i < nbDof_; ++i) {
        if (GetOwnDofInfo(i).kind != DOF_TRANSLATE) continue;
        VEQDynDofValues& values = dofValues_[i];
        units.Length(values.value);
        units.Length(values.rate);
        units.Length(values.acceleration);
    }
    for (int i = 0; i < static_cast<int>(laws_.size()); ++i)
        GetLaw(i).ConvertUnits(units, freedom_.GetKind(i));
    units.Force(dofForce_.size);
    units.Torque(dofTorque_.size);
    if (breakingForce_ > 0.0) units.Force(breakingForce_);
    if (breakingTorque_ > 0.0) units.Torque(breakingTorque_);
    for (auto* loads : {&activeForces_, &frictionForces_}) {
        for (VEQDynElementParameter& load : *loads) {
            VEQDynParameterHolder<double>& stored = load.holder;  // also while a formula stands for it
            stored.SetValue(stored.GetValue() * std::pow(units.distance, load.distancePower) * units.mass);
        }
    }
    for (const auto& joint : elementaryJoints_)
        joint->ConvertUnits(units);
}

// Elementary joints

VEQDynRigidBody* VEQDynJoint::AddFakeBody(const VEQTYV3Point& position) {
    VEQMemAllocator& allocator = GetMemAllocator();
    auto* body = new (allocator) VEQDynRigidBody(allocator, nullptr, nullptr);
    if (!body) return nullptr;
    fakeBodies_.push_back(VEQDynPublicRef<VEQDynPhysical>::Adopt(body));
    body->FollowSolverOf(*bodyA_);
    body->SetPosition(position.x, position.y, position.z);
    return body;
}

void VEQDynJoint::RemoveElementaryJoint(std::size_t i) {
    elementaryJoints_[i]->parentJoint_ = nullptr;
    elementaryJoints_.erase(elementaryJoints_.begin() + static_cast<std::ptrdiff_t>(i));
}

void VEQDynJoint::ReleaseChain() {
    while (!elementaryJoints_.empty())
        RemoveElementaryJoint(elementaryJoints_.size() - 1);
    fakeBodies_.clear();
}

VEQDynJoint& VEQDynJoint::GetOriginalJoint(bool oneLevel) {
    VEQDynJoint* joint = this;
    while (joint->parentJoint_) {
        joint = joint->parentJoint_;
        if (oneLevel) break;
    }
    return *joint;
}

int VEQDynJoint::GetPriority() const {
    return parentJoint_ ? parentJoint_->GetPriority() : priority_;
}

void VEQDynJoint::SetKeyframed(bool keyframed) {
    for (VEQDynJoint* joint = this; joint; joint = joint->parentJoint_)
        joint->keyframed_ = keyframed;
}

bool VEQDynJoint::IsKeyframed() const {
    return parentJoint_ ? parentJoint_->IsKeyframed() : keyframed_;
}

// Formulas of the host

void VEQDynJoint::MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) {
    if (!GetExpressionManager()) return;
    const bool isDof = IsBetween(id, O_Dof0, O_Dof0 + 17) && (id - O_Dof0) / 3 < GetNbDof();
    if (isDof || IsBetween(id, O_JointError0, O_JointError5) || IsBetween(id, O_Fx_FromB_InA, O_Fx_FromB_InA + 5)) {
        isReactionRead_ |= !isDof && id >= O_Fx_FromB_InA;
        MapInputForExpression(id, variable);
    } else if (IsBetween(id, P_ActiveForce_Dof0, P_Enabled)) {
        MapParameterForExpression(id, variable);
    } else {
        VEQDynImplClass::MapOuputParamValue(id, variable);
    }
}

void VEQDynJoint::UpdateOutputParamValue(VEQDynRRTree* tree, VEQDynInputForExpression* entry) {
    const int id = entry->GetOutputParam();
    TYVDynFactory& factory = GetExpressionManager()->GetFactory();
    if (IsBetween(id, O_JointError0, O_JointError5)) {
        double position[6];
        GetRelativePosition(position);
        const int i = id - O_JointError0;
        return SetOutputValue(entry, i < 3 ? FromImplDistance(factory, position[i]) : position[i]);
    }
    if (IsBetween(id, O_Dof0, O_Dof0 + 17)) {
        const int i = (id - O_Dof0) / 3;
        VEQDynDofValues values;
        UpdateDofValues(true);
        GetDofValues(i, values);
        const double all[] = {values.value, values.rate, values.acceleration};
        const double value = all[(id - O_Dof0) % 3];
        return SetOutputValue(entry, GetDofKind(i) == DOF_TRANSLATE ? FromImplDistance(factory, value) : value);
    }
    if (IsBetween(id, O_Fx_FromB_InA, O_Fx_FromB_InA + 5)) {
        VEQDynWrench onA;
        GetReactionForceInFrame(1, onA);
        const int i = id - O_Fx_FromB_InA;
        return SetOutputValue(
            entry, i < 3 ? FromImplForce(factory, onA.force[i]) : FromImplTorque(factory, onA.torque[i - 3]));
    }
    if (id == P_Enabled) return SetOutputValue(entry, IsEnabled() ? 1.0 : 0.0);
    VEQDynImplClass::UpdateOutputParamValue(tree, entry);
}

void VEQDynJoint::UpdateInnerParameter(VEQDynParameterForExpression* parameter, VEQDynExpression* expression) {
    const int id = parameter->GetOutputParam();
    const auto drive = [&](std::array<VEQDynElementParameter, 6>& loads, int i) {
        // The component of a degree of freedom has the unit of its kind.
        const bool turns = i < GetNbDof() ? GetDofKind(i) == DOF_ROTATE : i >= 3;
        loads[i].holder.SetDistanceUnitPower(turns ? 2 : 1);
        loads[i].holder.SetMassUnitPower(1);
        if (loads[i].holder.SetExpressionParameter(parameter, expression)) WakeBodies();
    };
    if (parameter->GetOwner() != this) return;
    if (id == P_Enabled) {
        if (enabled_.SetExpressionParameter(parameter, expression)) WakeBodies();
    } else if (IsBetween(id, P_ActiveForce_Dof0, P_ActiveForce_Dof5)) {
        const unsigned bit = 1u << (id - P_ActiveForce_Dof0);
        hasActiveForces_ = true;
        drivenDofs_ = expression ? drivenDofs_ | bit : drivenDofs_ & ~bit;
        drive(activeForces_, id - P_ActiveForce_Dof0);
    } else if (IsBetween(id, P_FrictionForce_Dof0, P_FrictionForce_Dof5)) {
        hasFrictionForces_ = true;
        drive(frictionForces_, id - P_FrictionForce_Dof0);
    } else {
        VEQDynImplClass::UpdateInnerParameter(parameter, expression);
    }
}
