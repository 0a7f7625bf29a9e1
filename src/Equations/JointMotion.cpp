/*
 * Builds the motion of a joint out of its steps. Slides and turns are written in closed form; ways
 * along curves and surfaces come from differentiating a moving frame. `BuildJointMotion` hands
 * each step its share of coordinates and rates, turns round those that lead the wrong way with
 * `Reverse`, and chains them with `Then`. Since velocities are in the axes of the moving frame,
 * chaining has to carry the first motion over to the second frame.
 */
#include "Equations/JointMotion.h"

#include <algorithm>

#include "Equations/GuideFunctions.h"
#include "FunctionGraph/Values/VEQDynQuaternionFunction.h"
#include "Joint/Curves/CurveFollower.h"

namespace {

using enum JointStep;
using VectorPtr = VEQDynFunctionPtr<VEQDynVector3Function>;
constexpr auto eMotion = VEQDynRRSpatialVector::eMotion;

VEQTYV3Vector GetUnitVector(int axis) {
    return {axis == 0 ? 1.0 : 0.0, axis == 1 ? 1.0 : 0.0, axis == 2 ? 1.0 : 0.0};
}

PlacementPtr TurnAbout(VEQDynFunctionFactory& factory, int axis, const RealPtr& angle) {
    const RealPtr c = cos(angle), s = sin(angle), zero = Constant(factory, 0.0), one = Constant(factory, 1.0);
    RealPtr m[3][3] = {{one, zero, zero}, {zero, one, zero}, {zero, zero, one}};
    // The cyclic order puts the signs in place: axis 1 has u = 2 and w = 0, so −s goes to m[2][0]
    // and s to m[0][2].
    const int u = (axis + 1) % 3, w = (axis + 2) % 3;
    m[u][u] = m[w][w] = c;
    m[u][w] = -s;
    m[w][u] = s;
    return Placement(Matrix(m), Constant(factory, VEQTYV3Vector()));
}

/// A slide or a turn: its axis is the same in both frames, so the way back is that of the opposite coordinate.
JointMotion MoveAlongAxis(VEQDynFunctionFactory& factory, JointStep step, bool isReversed, const RealPtr& q,
                          const RealPtr& rate) {
    const bool turns = step >= eTurnX;
    // Slides are 0 to 2 and turns 3 to 5 in `JointStep`, so `eTurnZ` gives 5 % 3 = 2. Free turns
    // and guided steps must not get here.
    const int axis = static_cast<int>(step) % 3;
    const VEQTYV3Vector direction = (isReversed ? -1.0 : 1.0) * GetUnitVector(axis), none;
    const SpatialPtr unit =
        Constant(factory, VEQDynRRSpatialVector(turns ? direction : none, turns ? none : direction, eMotion));
    const PlacementPtr placement =
        turns ? TurnAbout(factory, axis, isReversed ? -q : q)
              : Placement(Constant(factory, VEQTYV3x3Matrix()), q * Constant(factory, direction));
    return {placement, {unit}, rate * unit, Constant(factory, VEQDynRRSpatialVector(eMotion))};
}

/// The rates are B's angular velocity relative to A in the axes of B.
JointMotion TurnFreely(VEQDynFunctionFactory& factory, bool isReversed, const VariablePtr* q,
                       const VariablePtr* rates) {
    const VectorPtr none = Constant(factory, VEQTYV3Vector());
    const auto rotation = Matrix(Quaternion(RealPtr(q[0]), RealPtr(q[1]), RealPtr(q[2]), RealPtr(q[3])));
    JointMotion motion{Placement(isReversed ? Transpose(rotation) : rotation, none), {}, nullptr, nullptr};
    for (int i = 0; i < 3; ++i) {
        const SpatialPtr axis = Constant(factory, VEQDynRRSpatialVector(GetUnitVector(i), {}, eMotion));
        motion.axes.push_back(isReversed ? -(rotation * axis) : axis);
    }
    const SpatialPtr velocity = SpatialVector(Vector3(rates[0], rates[1], rates[2]), none, eMotion);
    // A turns the opposite way relative to B, and the rotation brings the rates from B's axes to
    // those of A, which is the moving frame now.
    motion.velocity = isReversed ? -(rotation * velocity) : velocity;
    motion.bias = Constant(factory, VEQDynRRSpatialVector(eMotion));  // ω × ω = 0, also when reversed
    return motion;
}

/// Motion of a frame that is given by its axes and origin as functions of some coordinates.
JointMotion MoveFrame(const PlacementPtr& carrier, const VectorPtr (&axes)[3], const VectorPtr& origin,
                      const VariablePtr* positions, const VariablePtr* rates, int nbCoordinates) {
    const auto& [x, y, z] = axes;
    // The carrier must not depend on the coordinates, as the velocity below has no share of it.
    JointMotion motion{carrier * Placement(Matrix(x, y, z), origin), {}, nullptr, nullptr};
    for (int i = 0; i < nbCoordinates; ++i) {
        const VectorPtr turnOfX = x->Differentiate(positions[i]), way = origin->Differentiate(positions[i]);
        // Follows from x' = ω × x and y' = ω × y, for perpendicular unit axes that are
        // right-handed. With x = (cos q, sin q, 0) and y = (−sin q, cos q, 0), y · x' is 1: a turn
        // about z.
        const VectorPtr turn = Vector3(z * y->Differentiate(positions[i]), -(z * turnOfX), y * turnOfX);
        motion.axes.push_back(SpatialVector(turn, Vector3(x * way, y * way, z * way), eMotion));
        const SpatialPtr velocity = rates[i] * motion.axes.back();
        motion.velocity = i == 0 ? velocity : motion.velocity + velocity;
    }
    // A loop of its own, because each derivative needs the velocity summed over all coordinates.
    // For one coordinate with the axis a(q) it gives rate² · a'(q).
    for (int i = 0; i < nbCoordinates; ++i) {
        const SpatialPtr change = rates[i] * motion.velocity->Differentiate(positions[i]);
        motion.bias = i == 0 ? change : motion.bias + change;
    }
    return motion;
}

/// Along a curve, from the frame that carries it to the one that goes along.
JointMotion FollowCurve(VEQDynFunctionFactory& factory, const JointKind::Curve& curve, const VariablePtr* parameter,
                        const VariablePtr* rate) {
    const CurveFollower& follower = *curve.follower;
    const VectorPtr forwards =
        static_cast<double>(follower.GetForwards()) * CurvePoint(follower, RealPtr(*parameter), 1);
    // The third axis, x × y, becomes the part of the upper side that is square to the curve. The
    // curve must not run parallel to the upper side, as y would have no direction there.
    const VectorPtr x = Normalized(forwards), y = Normalized(Constant(factory, follower.GetUpperSide()) ^ x);
    return MoveFrame(Constant(factory, curve.frame.Inverse()), {x, y, x ^ y}, CurvePoint(follower, RealPtr(*parameter)),
                     parameter, rate, 1);
}

JointMotion FollowSkin(VEQDynFunctionFactory& factory, const JointKind::Skin& skin, const VariablePtr* positions,
                       const VariablePtr* rates) {
    const TangentPlane& plane = skin.plane;
    const VectorPtr along = Constant(factory, plane.along);
    const VectorPtr inPlane =
        Constant(factory, VEQTYV3Vector(plane.origin)) +
        (RealPtr(positions[0]) - plane.a) * Constant(factory, plane.unit * plane.along) +
        (RealPtr(positions[1]) - plane.b) * Constant(factory, plane.unit * Cross(plane.normal, plane.along));
    const VectorPtr normal = GuideSlope(*skin.follower, inPlane);
    // Decided once, at the plane's origin, so that the sign cannot jump while the coordinates
    // change.
    const bool looksAway = Dot(skin.follower->ComputeSlopes(plane.origin).GetRow(0), plane.normal) < 0.0;
    const VectorPtr x = looksAway ? -normal : normal, y = Normalized(along - (along * x) * x);
    // Steps from the plane to the surface, by the error along its slope. If the error is the
    // distance from a sphere of radius 1, the point (0.1, 0, 1) moves by 0.005 to (0.0995, 0,
    // 0.995). It takes `normal` and not `x`, whose sign may have been changed.
    return MoveFrame(Constant(factory, skin.frame.Inverse()), {x, y, x ^ y},
                     inPlane - GuideErrors(*skin.follower, inPlane)[0] * normal, positions, rates, 2);
}

}  // namespace

JointMotion Reverse(const JointMotion& motion) {
    // The placement's own change adds nothing to the bias, as it would be the velocity crossed
    // with itself.
    JointMotion reversed{
        Inverse(motion.placement), {}, -(motion.placement * motion.velocity), -(motion.placement * motion.bias)};
    for (const SpatialPtr& axis : motion.axes)
        reversed.axes.push_back(-(motion.placement * axis));
    return reversed;
}

JointMotion Then(const JointMotion& first, const JointMotion& second) {
    const PlacementPtr back = Inverse(second.placement);
    JointMotion both{first.placement * second.placement, {}, nullptr, nullptr};
    for (const SpatialPtr& axis : first.axes)
        both.axes.push_back(back * axis);
    both.axes.insert(both.axes.end(), second.axes.begin(), second.axes.end());
    const SpatialPtr carried = back * first.velocity;
    both.velocity = carried + second.velocity;
    // What the first motion looks like from the second frame turns as this one moves.
    both.bias = back * first.bias + second.bias + Cross(carried, second.velocity);
    return both;
}

JointMotion BuildJointMotion(VEQDynFunctionFactory& factory, const JointKind& kind, bool isReversed,
                             const VariablePtr* positions, const VariablePtr* rates) {
    std::vector<JointMotion> motions;
    auto curve = kind.curves.begin();
    for (const JointStep step : kind.steps) {
        if (step == eOntoCurve || step == eOffCurve) {
            const JointMotion motion = FollowCurve(factory, *curve++, positions, rates);
            // `FollowCurve` leads away from the body with the curve: from A to B for `eOntoCurve`,
            // from B to A for `eOffCurve`. It is turned round where the other way is asked for.
            motions.push_back(isReversed == (step == eOffCurve) ? motion : Reverse(motion));
        } else if (step == eOffSkin) {
            const JointMotion motion = FollowSkin(factory, kind.skin, positions, rates);
            motions.push_back(isReversed ? motion : Reverse(motion));
        } else {
            motions.push_back(step == eTurnFreely ? TurnFreely(factory, isReversed, positions, rates)
                                                  : MoveAlongAxis(factory, step, isReversed, *positions, *rates));
        }
        // The two move by different amounts at a free turn: a slide after it reads positions[4]
        // and rates[3].
        positions += GetNbPositions(step);
        rates += GetNbVelocities(step);
    }
    if (motions.empty()) {
        const SpatialPtr none = Constant(factory, VEQDynRRSpatialVector(eMotion));
        return {Constant(factory, VEQTYVTransformation()), {}, none, none};
    }
    if (!isReversed) {
        JointMotion all = motions.front();
        for (std::size_t i = 1; i < motions.size(); ++i)
            all = Then(all, motions[i]);
        return all;
    }
    // Back along the same way; the axes stay in the order of the dofs.
    JointMotion all = motions.back();
    for (std::size_t i = motions.size() - 1; i-- > 0;) {
        const std::size_t nbCarried = all.axes.size();
        all = Then(all, motions[i]);
        // `Then` puts the new axes last, but their dofs come first. With three steps, 2 grows to 2
        // 1 and is rotated to 1 2, which grows to 1 2 0 and is rotated to 0 1 2.
        std::rotate(all.axes.begin(), all.axes.begin() + static_cast<std::ptrdiff_t>(nbCarried), all.axes.end());
    }
    return all;
}
