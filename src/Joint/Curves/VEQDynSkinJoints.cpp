#include "Joint/Curves/VEQDynSkinJoints.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "Joint/JointKind.h"
#include "Joint/JointRows.h"
#include "Joint/VEQDynCylindricalJoint.h"
#include "Model/Simulation.h"

void VEQDynSkinJoint::SetSkin(VEQDynSkin* skin) {
    follower_.SetSkin(skin, GetBodyB());
    follower_.SetStart(start_.get());
    ReportNewGuide(*this);
}

void VEQDynSkinJoint::SetSkinParameter(std::unique_ptr<TYVDynSkinParam> place) {
    start_ = std::move(place);
    follower_.SetStart(start_.get());
    WakeBodies();
}

void VEQDynSkinJoint::GetRelativePosition(double (&position)[6]) const {
    std::fill_n(position, 6, 0.0);
    const VEQTYV3Point anchor = GetAnchorPoint();
    const SkinFollower::Place place = follower_.FindPlace(anchor);
    position[0] = Dot(anchor - place.point, place.normal);
}

std::optional<JointKind> VEQDynPointSkinJoint::Describe() const {
    follower_.FindPlace(GetAnchorPoint());  // from here the parameters count, before anything moves
    JointKind kind(GetFreedom());
    kind.HoldOnGuide(follower_);
    return kind;
}

void VEQDynPointSkinJoint::Resume() {
    follower_.FindPlace(GetAnchorPoint());
    follower_.SetParameterWays(GetOwnDofValues(3).value, GetOwnDofValues(4).value);
}

VEQDynDofValues VEQDynPointSkinJoint::MeasureOwnDof(const JointPose& pose, int i) const {
    if (i < 3) return VEQDynJoint::MeasureOwnDof(pose, i);
    follower_.FindPlace(pose.anchorA);
    double rates[2];
    follower_.ComputeParameterRates(
        GetBodyA().GetPointVelocity(pose.anchorA) - GetBodyB().GetPointVelocity(pose.anchorA), rates[0], rates[1]);
    double ways[2];
    follower_.GetParameterWays(ways[0], ways[1]);
    return {ways[i - 3], rates[i - 3], GetOwnDofValues(i).acceleration};
}

/// A parameter grows with A's way on the surface across the line along which it stays the same.
VEQDynDofPath VEQDynPointSkinJoint::GetOwnDofPath(const JointPose& pose, int i) const {
    if (i < 3) return VEQDynJoint::GetOwnDofPath(pose, i);
    const VEQTYV3Point place = follower_.FindPlace(pose.anchorA).point;
    VEQTYV3Vector slope;
    for (int k = 0; k < 3; ++k) {
        double rates[2];
        follower_.ComputeParameterRates(VEQTYV3x3Matrix().GetColumn(k), rates[0], rates[1]);
        slope[k] = rates[i - 3];
    }
    const double steepness = slope.Normalize();
    return {place, -slope, steepness > 0.0 ? 1.0 / steepness : 0.0};
}

// A plane on a surface

using enum JointStep;

VEQDynPlaneSkinTangencyJoint::VEQDynPlaneSkinTangencyJoint(VEQMemAllocator& allocator, VEQDynPhysical& a,
                                                           VEQDynPhysical& b)
    : VEQDynSkinJoint(allocator, a, b, ePlaneSkinTangency, {eTurnX, eSlideY, eSlideZ, eOffSkin, eOffSkin}) {
    if (IsComplete()) TakeHold();
}

void VEQDynPlaneSkinTangencyJoint::SetSkin(VEQDynSkin* skin) {
    VEQDynSkinJoint::SetSkin(skin);
    TakeHold();
}

/// The slides stand still in A, so they come before the turn.
std::optional<JointKind> VEQDynPlaneSkinTangencyJoint::Describe() const {
    if (!GetSkin()) return std::nullopt;
    JointKind kind(GetFreedom());
    kind.steps = {eSlideY, eSlideZ, eTurnX, eOffSkin};
    kind.dofs = {1, 2, 0, 3, 4};
    kind.skin = {&follower_, follower_.GetVersion(), GetFrameBPlacement(), plane_};
    return kind;
}

void VEQDynPlaneSkinTangencyJoint::SetSkinParameter(std::unique_ptr<TYVDynSkinParam> place) {
    VEQDynSkinJoint::SetSkinParameter(std::move(place));
    TakeHold();
}

void VEQDynPlaneSkinTangencyJoint::SetAnchorPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo) {
    VEQDynSkinJoint::SetAnchorPoint(point, relativeTo);
    TakeHold();
}

void VEQDynPlaneSkinTangencyJoint::SetNormal(const VEQTYV3Vector& normal) {
    normal_ = normal;
    VEQTYV3Vector direction = normal;
    if (direction.Normalize() > 0.0)
        normalOfA_ = GetBodyA().GetTransformationRef().GetMatrix().MultTranspose(direction);
    TakeHold();
}

/// Everything is written in the frame of B.
void VEQDynPlaneSkinTangencyJoint::LayOnPlane(const VEQTYV3Point& origin, const VEQTYV3Vector& normal,
                                              const VEQTYV3Vector& along) {
    plane_ = {origin, normal, along - Dot(along, normal) * normal};
    plane_.along.Normalize();
    double bend = 0.0;
    for (const VEQTYV3Vector& way : {plane_.along, Cross(normal, plane_.along)})
        bend = std::max(bend, follower_.ComputeSlopeRates(origin, way).GetRow(0).Norm());
    if (bend > 0.0) plane_.unit = 1.0 / bend;
    follower_.IncrementVersion();
}

/// Finds where plane and surface touch by going from the one to the nearest point of the other, to and fro.
void VEQDynPlaneSkinTangencyJoint::TakeHold() {
    const VEQTYV3Vector normal = GetBodyA().GetTransformationRef() * normalOfA_;
    const VEQTYV3x3Matrix axes = MakeAxes(normal);
    SetFrameOrientation(axes);
    const VEQTYV3Point anchor = GetAnchorPoint();
    VEQTYV3Point inPlane = anchor;
    SkinFollower::Place place = follower_.FindPlace(inPlane);
    if (place.normal == VEQTYV3Vector()) return;
    constexpr int nbRounds = 100;
    for (int round = 0; round < nbRounds; ++round) {
        inPlane = place.point - Dot(place.point - anchor, normal) * normal;
        place = follower_.FindPlace(inPlane);
    }
    if (Dot(place.normal, normal) < 0.0) place.normal = -place.normal;
    const VEQTYVTransformation toB = GetBodyB().GetTransformationRef().Inverse();
    LayOnPlane(toB * place.point, toB * place.normal, toB * axes.GetColumn(1));
    SetDofValues(0, {});
    SetDofValues(1, {Dot(inPlane - anchor, axes.GetColumn(1)), 0.0, 0.0});
    SetDofValues(2, {Dot(inPlane - anchor, axes.GetColumn(2)), 0.0, 0.0});
    SetDofValues(3, {});
    SetDofValues(4, {});
}

/// Where the surface begins to bend the other way it is steepest, and a plane that touches it cannot turn on. The place
/// where it does so gets there ever faster, beyond all bounds: within half the time that it would take as fast as now.
bool VEQDynPlaneSkinTangencyJoint::IsAboutToTurnBack(const VEQDynDofValues& a, const VEQDynDofValues& b,
                                                     double h) const {
    constexpr double fewSteps = 2.0;  // one that ended right beside that place could not go on
    constexpr double little = 1e-3;   // radians, for a derivative
    constexpr double rounding = 1e-6;
    const double speed = std::hypot(a.rate, b.rate), moment = little / speed;
    if (!(h * speed > 0.0)) return false;
    // Bends along two ways in the plane; no turn is left where their determinant is 0. Surfaces that bend only one way,
    // as corrugated sheets, have none but for rounding: there their sum tells.
    const VEQTYV3Vector ways[] = {plane_.along, Cross(plane_.normal, plane_.along)};
    double sum = 0.0, determinant = 0.0;
    const auto measure = [&](double time) {
        const VEQTYV3Point place = plane_.GetPoint(a.value + time * a.rate, b.value + time * b.rate);
        const VEQTYV3Vector first = follower_.ComputeSlopeRates(place, ways[0]).GetRow(0),
                            second = follower_.ComputeSlopeRates(place, ways[1]).GetRow(0);
        sum = Dot(first, ways[0]) + Dot(second, ways[1]);
        determinant = Dot(first, ways[0]) * Dot(second, ways[1]) - Dot(first, ways[1]) * Dot(second, ways[0]);
    };
    measure(0.0);
    const double& bend = std::abs(determinant) > rounding * sum * sum ? determinant : sum;
    const double now = bend;
    measure(moment);
    const double timeLeft = now * moment / (now - bend);
    if (!(timeLeft > 0.0 && 0.5 * timeLeft < fewSteps * h)) return false;
    measure(2.0 * timeLeft);
    return now * bend < 0.0;
}

/// So it rebounds there.
void VEQDynPlaneSkinTangencyJoint::AddActions(JointRows& rows) const {
    VEQDynSkinJoint::AddActions(rows);
    if (!isHeldByTree || turn_.dof == 0) return;
    const VEQDynDofMotion motion = GetOwnDofMotion(turn_.dof);
    if (!(motion.unit > 0.0)) return;
    VEQDynDofLimits limits = turn_.limits;
    limits.lower.value *= motion.unit;
    limits.upper.value *= motion.unit;
    VEQDynDofValues values;
    GetDofValues(turn_.dof, values);
    rows.SetOtherMotion(motion.jacobian);
    rows.Limit(DOF_UNKNOW, {}, motion.unit * values.value, limits);
}

/// Far from where it touches the surface, the tangent plane tells places badly. Then it is laid on anew, where the
/// plane of A will touch in the middle of the step.
void VEQDynPlaneSkinTangencyJoint::RenewInternalJoints() {
    turn_ = {};
    if (!isHeldByTree || !GetSkin()) return;
    const auto findNearest = [this](const VEQTYV3Point& point) -> SkinFollower::Place {
        const VEQTYV3Vector normal = follower_.ComputeSlopes(point).GetRow(0);
        return {point - follower_.ComputeErrors(point).x * normal, normal};
    };
    VEQDynDofValues a, b;
    GetDofValues(3, a);
    GetDofValues(4, b);
    const SkinFollower::Place now = findNearest(plane_.GetPoint(a.value, b.value));
    const double h = GetSolver() ? GetSolver()->GetStep() : 0.0, speed = std::hypot(a.rate, b.rate);
    if (IsAboutToTurnBack(a, b, h)) {
        turn_.dof = std::abs(a.rate) > std::abs(b.rate) ? 3 : 4;
        const VEQDynDofValues& place = turn_.dof == 3 ? a : b;
        (place.rate > 0.0 ? turn_.limits.upper : turn_.limits.lower).Set(place.value, 1.0);
    }
    VEQTYV3Vector way;  // of the place in the step
    if (h * speed > 0.0) {
        const double moment = 1e-3 / speed;
        const VEQTYV3Point soon = plane_.GetPoint(a.value + moment * a.rate, b.value + moment * b.rate);
        way = h / moment * (findNearest(soon).point - now.point);
        way = std::min(1.0, plane_.unit / way.Norm()) * way;
    }
    constexpr double tooFar = 0.8;
    const double cosine = Dot(now.normal, plane_.normal),
                 later = Dot(findNearest(now.point + way).normal, plane_.normal);
    if (now.normal == VEQTYV3Vector() || std::min(std::abs(cosine), std::abs(later)) > tooFar) return;
    const SkinFollower::Place next = findNearest(now.point + 0.5 * way);
    const VEQTYV3Vector along = plane_.along, across = Cross(plane_.normal, along), ahead = next.point - now.point;
    const double unit = plane_.unit;
    LayOnPlane(next.point, cosine < 0.0 ? -next.normal : next.normal, along);
    plane_.a = a.value + Dot(ahead, along) / unit;  // the degrees of freedom count on
    plane_.b = b.value + Dot(ahead, across) / unit;
}

void VEQDynPlaneSkinTangencyJoint::VisitReferences(const ReferenceVisitor& visit) {
    for (VEQTYV3Vector* vector : {static_cast<VEQTYV3Vector*>(&plane_.origin), &plane_.normal, &plane_.along}) {
        for (int i = 0; i < 3; ++i)
            visit((*vector)[i]);
    }
    for (double* value : {&plane_.a, &plane_.b, &plane_.unit})
        visit(*value);
}

/// By which the degrees of freedom tell where the plane of A touches; in the frame of B.
VEQTYV3Point VEQDynPlaneSkinTangencyJoint::GetPlaceInPlane() const {
    return plane_.GetPoint(GetOwnDofValues(3).value, GetOwnDofValues(4).value);
}

/// B slides in the plane of A and turns about the place where they touch. As that place moves on the surface, B rolls:
/// the frame there, with the surface's normal as its x axis, stands still for A, and moves backwards for B.
VEQDynDofTwist VEQDynPlaneSkinTangencyJoint::GetOwnDofTwist(const JointPose& pose, int i) const {
    const VEQTYVTransformation& bodyB = GetBodyB().GetTransformationRef();
    const VEQTYV3Point inPlane = GetPlaceInPlane();
    const VEQTYV3Vector normal = follower_.ComputeSlopes(inPlane).GetRow(0);
    const double height = follower_.ComputeErrors(inPlane).x;
    const VEQTYV3Point place = bodyB * (inPlane - height * normal);
    if (i == 0) return {place, {}, pose.GetAxisA(0)};
    if (i < 3) return {place, pose.GetAxisA(i), {}};
    const VEQTYV3Vector way = plane_.unit * (i == 3 ? plane_.along : Cross(plane_.normal, plane_.along));
    const VEQTYV3Vector bend = follower_.ComputeSlopeRates(inPlane, way).GetRow(0);
    // The second axis of that frame lies above the plane's own.
    const VEQTYV3Vector along = plane_.along - Dot(plane_.along, normal) * normal;
    const VEQTYV3Vector change = -(Dot(plane_.along, bend) * normal + Dot(plane_.along, normal) * bend);
    const double spin = Dot(change, Cross(normal, along)) / std::max(along.SquareNorm(), 1e-300);
    return {place, -(bodyB * (way - Dot(normal, way) * normal - height * bend)),
            -(bodyB * (Cross(normal, bend) + spin * normal))};
}

VEQDynDofPath VEQDynPlaneSkinTangencyJoint::GetOwnDofPath(const JointPose& pose, int i) const {
    const VEQDynDofTwist twist = GetOwnDofTwist(pose, i);
    if (i == 0) return {twist.point, twist.angular};
    VEQTYV3Vector direction = twist.linear;
    const double unit = direction.Normalize();
    return {twist.point, direction, unit};
}

void VEQDynPlaneSkinTangencyJoint::GetRelativePosition(double (&position)[6]) const {
    std::fill_n(position, 6, 0.0);
    const VEQTYV3Point point = GetPlaceInPlane();
    const VEQTYV3Vector ofSkin = follower_.ComputeSlopes(point).GetRow(0);
    if (ofSkin == VEQTYV3Vector()) return;
    const VEQTYV3Point touching = point - follower_.ComputeErrors(point).x * ofSkin;
    const VEQTYV3Vector normal = GetBodyA().GetTransformationRef() * normalOfA_;
    const VEQTYVTransformation& bodyB = GetBodyB().GetTransformationRef();
    position[0] = Dot(bodyB * touching - GetAnchorPoint(), normal);
    const double angle = normal.AngleTo(bodyB * ofSkin);
    position[3] = std::min(angle, std::numbers::pi - angle);  // whichever side it looks to
}

VEQDynDofInfo VEQDynPlaneSkinTangencyJoint::GetOwnDofInfo(int i) const {
    if (i < 3) return VEQDynJoint::GetOwnDofInfo(i);
    const VEQTYVTransformation toA = GetBodyA().GetTransformationRef().Inverse() * GetBodyB().GetTransformationRef();
    return {toA * plane_.origin, toA * (i == 3 ? plane_.along : Cross(plane_.normal, plane_.along)), DOF_UNKNOW};
}

// A line on a surface

VEQDynLineSkinAntitangencyJoint::VEQDynLineSkinAntitangencyJoint(VEQMemAllocator& allocator, VEQDynPhysical& a,
                                                                 VEQDynPhysical& b)
    : VEQDynSkinJoint(allocator, a, b, eLineSkinAntitangency) {
    AddElementaryJoint(MakeJoint<VEQDynPlaneSkinTangencyJoint>(allocator, &a, &b));
}

void VEQDynLineSkinAntitangencyJoint::SetSkin(VEQDynSkin* skin) {
    VEQDynSkinJoint::SetSkin(skin);
    GetPlane().SetSkin(skin);
}

void VEQDynLineSkinAntitangencyJoint::SetSkinParameter(std::unique_ptr<TYVDynSkinParam> place) {
    GetPlane().SetSkinParameter(place ? place->Clone() : nullptr);
    VEQDynSkinJoint::SetSkinParameter(std::move(place));
}

void VEQDynLineSkinAntitangencyJoint::SetAnchorPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo) {
    VEQDynSkinJoint::SetAnchorPoint(point, relativeTo);
    GetPlane().SetAnchorPoint(point, relativeTo);
    PlaceCylinder();
}

void VEQDynLineSkinAntitangencyJoint::SetFirstDirection(const VEQTYV3Vector& direction,
                                                        const VEQDynPositionable* relativeTo) {
    GetPlane().SetNormal(relativeTo ? relativeTo->GetTransformation() * direction : direction);
    PlaceCylinder();
}

void VEQDynLineSkinAntitangencyJoint::PlaceCylinder() {
    VEQDynJoint* cylinder = GetCylinder();
    if (!cylinder) return;
    cylinder->SetAnchorPoint(GetPlane().GetAnchorPoint());
    cylinder->SetAxis(GetPlane().GetAxis());
}

void VEQDynLineSkinAntitangencyJoint::SetSkinBody(VEQDynPhysical* body) {
    if (body == GetReferenceBody()) return;
    Simulation* solver = motionIndex >= 0 ? GetSolver() : nullptr;
    const VEQDynPublicRef<VEQDynJoint> keptAlive(this);
    if (solver) solver->RemoveJointForNow(*this);
    if (GetCylinder()) RemoveElementaryJoint(1);
    if (body) AddElementaryJoint(MakeJoint<VEQDynCylindricalJoint>(GetMemAllocator(), &GetBodyB(), body));
    PlaceCylinder();
    if (solver) solver->AddJointAgain(*this);
}

VEQDynPhysical* VEQDynLineSkinAntitangencyJoint::GetReferenceBody() const {
    return GetCylinder() ? &GetCylinder()->GetBodyB() : nullptr;
}
