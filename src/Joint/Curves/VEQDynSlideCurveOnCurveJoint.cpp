/*
 * Keeps two curves, one on each body, touching with a common tangent, and works out how their two
 * parameters move the bodies. The setters end in TakeHold, which finds both parameters from the
 * anchor and fits the offset of the coupling to them. Points, tangents and motions are then
 * derived from the current parameters. AddActions takes its jacobian and unit from GetOwnDofMotion
 * to stop the parameters at the ends of open curves.
 */
#include "Joint/Curves/VEQDynSlideCurveOnCurveJoint.h"

#include <algorithm>
#include <cmath>

#include "Joint/JointKind.h"

void VEQDynSlideCurveOnCurveJoint::SetCurve(int i, VEQDynCurve* curve) {
    At(i).follower.SetCurve(curve, i == 0 ? GetBodyA() : GetBodyB());
    ReportNewGuide(*this);
    TakeHold();
}

void VEQDynSlideCurveOnCurveJoint::SetCurveDirection(int i, const VEQTYV3Vector& direction) {
    At(i).direction = direction;
    TakeHold();
}

void VEQDynSlideCurveOnCurveJoint::SetCurveOption(bool coupled) {
    isCoupled_ = coupled;
    TakeHold();
}

// A new ratio needs a new offset_, which TakeHold fits, so that the relation already holds at the
// place found.
void VEQDynSlideCurveOnCurveJoint::SetCurveValue(double ratio) {
    ratio_ = ratio;
    TakeHold();
}

void VEQDynSlideCurveOnCurveJoint::SetAnchorPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo) {
    VEQDynJoint::SetAnchorPoint(point, relativeTo);
    TakeHold();
}

/// The sides stay up that have been so far.
void VEQDynSlideCurveOnCurveJoint::HoldAnew() {
    const std::array<VEQTYV3Vector, 2> given = {At(0).direction, At(1).direction};
    At(0).direction = GetBodyA().GetTransformationRef() * At(0).follower.GetUpperSide();
    At(1).direction = GetBodyB().GetTransformationRef() * At(1).follower.GetUpperSide();
    VEQDynJoint::HoldAnew();
    At(0).direction = given[0];
    At(1).direction = given[1];
}

/// The curves touch near the anchor, and go the same way there.
void VEQDynSlideCurveOnCurveJoint::TakeHold() {
    const VEQTYV3Point anchor = GetAnchorPoint();
    VEQTYV3Vector tangents[2];
    for (const int i : {0, 1}) {
        At(i).follower.SetUpperSide(At(i).direction, anchor);
        const CurveFollower::Place place = At(i).follower.FindPlace(anchor);
        tangents[i] = place.derivative;
        SetDofValues(i, {place.parameter, 0.0, 0.0});
    }
    // The first curve sets the direction of travel, and the second runs backwards when its tangent
    // points against it. A product of zero counts as the same way.
    At(1).follower.SetForwards(Dot(tangents[0], tangents[1]) < 0.0 ? -1 : 1);
    SetFrameOrientation(At(0).follower.FindAxes(anchor));
    VEQDynDofValues first, second;
    GetDofValues(0, first);
    GetDofValues(1, second);
    // With parameters 2 and 5, a ratio of 1 gives the offset 3, and a ratio of -1 gives 7.
    offset_ = second.value - ratio_ * first.value;
}

/// B turns about the tangent where it stands between the curves.
std::optional<JointKind> VEQDynSlideCurveOnCurveJoint::Describe() const {
    if (!At(0).follower.IsUsable() || !At(1).follower.IsUsable()) return std::nullopt;
    JointKind kind(GetFreedom());
    // Here the turn stands between the curves, unlike in the constructor. The numbers in dofs make
    // up for it: the turn stays degree of freedom 2 and the second curve's parameter stays 1.
    kind.steps = {JointStep::eOntoCurve, JointStep::eTurnX, JointStep::eOffCurve};
    kind.dofs = {0, 2, 1};
    kind.curves = {{At(0).follower, GetFrameAPlacement()}, {At(1).follower, GetFrameBPlacement()}};
    return kind;
}

bool VEQDynSlideCurveOnCurveJoint::GetRelation(DofRelation& relation) {
    if (isCoupled_) relation = {{this, this}, {0, 1}, ratio_, offset_};
    return isCoupled_;
}

VEQDynDofInfo VEQDynSlideCurveOnCurveJoint::GetOwnDofInfo(int i) const {
    VEQDynDofValues values;
    GetDofValues(i, values);
    const VEQTYVTransformation& body = (i == 0 ? GetBodyA() : GetBodyB()).GetTransformationRef();
    const VEQTYVTransformation toA = GetBodyA().GetTransformationRef().Inverse();
    // Both places are told in A's frame, so B's curve passes through the world. The axis keeps the
    // length of the derivative, from which GetOwnDofPath gets its unit.
    return {toA * (body * VEQTYV3Point(At(i).follower.ComputeDerivative(values.value, 0))),
            toA * (body * At(i).follower.ComputeDerivative(values.value, 1)), DOF_UNKNOW};
}

VEQDynDofPath VEQDynSlideCurveOnCurveJoint::GetOwnDofPath(const JointPose& /*pose*/, int i) const {
    const VEQDynDofInfo info = GetOwnDofInfo(i);
    const VEQTYVTransformation& body = GetBodyA().GetTransformationRef();
    VEQTYV3Vector tangent = body * info.axis;
    const double unit = tangent.Normalize();
    return {body * info.origin, i == 0 ? tangent : -tangent, unit};
}

/// B moves against A at the point of contact by the way along A's curve less that along its own, and turns with the
/// tangent of A's curve against that of its own. The load that does work on one parameter alone is the mean of these
/// motions that leaves the other alone; the turn about the tangent is free and has no part in it.
VEQDynDofMotion VEQDynSlideCurveOnCurveJoint::GetOwnDofMotion(int dof) const {
    VEQTYV3Vector ways[2], turns[2];
    for (const int i : {0, 1}) {
        VEQDynDofValues values;
        GetDofValues(i, values);
        const VEQTYVTransformation& body = (i == 0 ? GetBodyA() : GetBodyB()).GetTransformationRef();
        const double sign = i == 0 ? 1.0 : -1.0;
        const VEQTYV3Vector slope = body * At(i).follower.ComputeDerivative(values.value, 1);
        const VEQTYV3Vector bend = body * At(i).follower.ComputeDerivative(values.value, 2);
        // A slope of zero has no tangent and would divide by zero below; written this way, the
        // test also catches NaN.
        if (!(slope.SquareNorm() > 0.0)) return {};
        ways[i] = sign * slope;
        // The turn of the tangent per unit of the parameter: a circle of radius 2 told by its
        // angle has slope and bend of length 2, so 4 / 4 = 1.
        turns[i] = sign / slope.SquareNorm() * Cross(slope, bend);
    }
    // An arm that makes ways of the turns, so that both count alike.
    const double widest = std::max(turns[0].Norm(), turns[1].Norm());
    const double arm = widest > 0.0 ? std::max(ways[0].Norm(), ways[1].Norm()) / widest : 0.0;
    const auto multiply = [&](int i, int k) { return Dot(ways[i], ways[k]) + arm * arm * Dot(turns[i], turns[k]); };
    const int other = 1 - dof;
    const double own = multiply(dof, dof), shared = multiply(dof, other), others = multiply(other, other);
    const double determinant = own * others - shared * shared;
    constexpr double parallel = 1e-9;  // curves that fit each other tell no difference
    if (!(determinant > parallel * own * others)) return {};
    // These factors make the load's product with its own motion equal to unit and with the other
    // one zero. For a circle of radius 1 on a straight line, both told by length, own = 2, shared
    // = -1 and others = 1 for the circle's parameter, so a = b = 1: the ways cancel and a pure
    // turning load is left.
    const double unit = ways[dof].Norm(), a = unit * others / determinant, b = -unit * shared / determinant;
    VEQDynDofValues first;
    GetDofValues(0, first);
    const VEQTYV3Point contact =
        GetBodyA().GetTransformationRef() * VEQTYV3Point(At(0).follower.ComputeDerivative(first.value, 0));
    // The turns were weighed by the squared arm in the products, so the turning part of the load
    // needs the same factor.
    return WriteDofMotion(contact, a * ways[dof] + b * ways[other], arm * arm * (a * turns[dof] + b * turns[other]),
                          unit);
}

void VEQDynSlideCurveOnCurveJoint::AddActions(JointRows& rows) const {
    if (!isHeldByTree) return;
    for (const int i : {0, 1}) {
        const CurveFollower& follower = At(i).follower;
        VEQDynDofLimits limits;
        const VEQDynDofMotion motion = GetOwnDofMotion(i);
        // The jacobian moves at unit times the rate of the parameter, so stops and value are
        // scaled alike: with a unit of 2, an end at 3 becomes a stop at 6. An end that is not
        // finite sets no stop.
        if (std::isfinite(follower.GetEnd(-1))) limits.lower.Set(motion.unit * follower.GetEnd(-1), 0.0);
        if (std::isfinite(follower.GetEnd(1))) limits.upper.Set(motion.unit * follower.GetEnd(1), 0.0);
        if (!limits.IsOn() || !(motion.unit > 0.0)) continue;
        VEQDynDofValues values;
        GetDofValues(i, values);
        rows.SetOtherMotion(motion.jacobian);
        rows.Limit(DOF_UNKNOW, {}, motion.unit * values.value, limits);
    }
}

void VEQDynSlideCurveOnCurveJoint::GetRelativePosition(double (&position)[6]) const {
    const VEQDynDofInfo first = GetOwnDofInfo(0), second = GetOwnDofInfo(1);
    // Both origins are in A's frame; their difference is made a vector so that A's position does
    // not enter.
    const VEQTYV3Vector offset = GetBodyA().GetTransformationRef() * VEQTYV3Vector(second.origin - first.origin);
    for (int i = 0; i < 3; ++i) {
        position[i] = offset[i];
        position[3 + i] = 0.0;
    }
}

void VEQDynSlideCurveOnCurveJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    for (Curve& curve : curves_)
        curve.follower.ConvertUnits(units);
}
