/*
 * Rebuilds how a body moved during a step from its previous and its present state, so the present
 * state must already be that of the step's end. The BodyWay constructor picks the course: a
 * parabola for a free body, an arc about an axis for a led one that turned enough, else a straight
 * line. GetPlacement follows this course, and the GetFastest methods bound speeds on it from the
 * same fields. WayBounds widens a collidable's bounds by the length of a way, to be merged and
 * searched for the widest axis.
 */
#include "Collision/BodyWay.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Frame/UnitScaling.h"
#include "Model/FreeRotation.h"
#include "Model/Simulation.h"
#include "Model/VEQDynPhysical.h"
#include "Shapes/VEQDynShape.h"

namespace {

/// Turn of the principal axes since the step began. Orientations do not tell how often a body has gone round: who has
/// moved it does.
VEQTYV3Vector FindTurn(const VEQDynPhysical& body) {
    const VEQDynPhysical::PreviousState& former = body.GetPreviousState();
    double angle;
    VEQTYV3Vector axis;
    (body.GetState().comOrientation * former.comOrientation.Conjugate()).GetAngleAxis(angle, axis, 1e-12);
    const double told = Dot(body.GetTurned() - former.turned, axis);
    constexpr double round = 2.0 * std::numbers::pi;
    // Adds the whole rounds that bring the angle nearest to the told one: with angle 0.5 and told
    // 6.9, round(6.4 / 6.28) is 1 and the turn 6.78. The sum may be negative, which turns against
    // the axis.
    return (angle + round * std::round((told - angle) / round)) * axis;
}

}  // namespace

double MeasureSize(const VEQDynShape& shape) {
    VEQTYV3Vector min, max;
    shape.GetLocalAABB(min, max);
    const double diagonal = (max - min).Norm();
    return std::isfinite(diagonal) ? diagonal : 0.0;
}

BodyWay::BodyWay(const VEQDynCollidable& collidable, double step, bool isSteady)
    : start_(collidable.GetTransformationRef()) {
    const VEQDynPhysical* body = collidable.AsPhysical();
    if (!body || !body->IsActive()) return;
    const VEQDynPhysical::PreviousState& former = body->GetPreviousState();
    const VEQDynBodyState& state = body->GetState();
    turn_ = FindTurn(*body);
    centre_ = former.comPosition;
    way_ = state.comPosition - former.comPosition;
    firstWay_ = step * former.velocity[0];
    const VEQTYV3x3Matrix back = MakeTurn(-turn_).GetMatrix();
    const VEQTYV3Vector arm = start_.GetVector() - state.comPosition;
    // The turn is undone about the centre of mass, since the frame's origin may lie elsewhere and
    // has swung around it.
    start_ = {centre_ + back * arm, back * start_.GetMatrix()};
    if (body->GetShape() && body->GetSolver())
        radius_ = ToImplDistance(body->GetSolver()->GetFactory(), MeasureSize(*body->GetShape())) + arm.Norm();

    constexpr double least = 1e-3;  // less turned, an arc is as good as straight
    const double angle = turn_.Norm(), tangent = std::tan(0.5 * angle);
    const bool isLed = !body->constraints.empty() || body->tree;
    // After nearly whole rounds the tangent is close to 0 again, and the division below would
    // throw the axis far away.
    if (isLed && angle > least && std::abs(tangent) > least) {
        const VEQTYV3Vector axis = turn_ / angle, across = way_ - Dot(way_, axis) * axis;
        // A quarter turn about z with across = (1, 0, 0) has tangent 1 and gives (0.5, 0.5, 0);
        // turning about that point leads exactly to across.
        toAxis_ = 0.5 * (across + Cross(axis, across) / tangent);
    }
    isFree_ = !isLed && !isSteady && body->nbContacts == 0;
    const double turning = radius_ * radius_;
    const double along = (isFree_ ? 0.0 : way_.SquareNorm()) + turning * turn_.SquareNorm();
    const double first = (isFree_ ? 0.0 : Dot(firstWay_, way_)) + turning * step * Dot(former.velocity[1], turn_);
    // Compares the speed at the start with the mean one, way and turn weighed together. A free
    // body's way is left out because its parabola already starts with the former velocity.
    if (along > 0.0 && !isSteady) steadiness_ = std::clamp(first / along, 0.0, 1.0);
}

VEQTYVTransformation BodyWay::GetPlacement(double time) const {
    const double share = GetShare(time);
    const VEQTYV3x3Matrix rotation = MakeTurn(share * turn_).GetMatrix();
    VEQTYV3Vector way = share * way_;
    if (isFree_) {
        way = time * firstWay_ + time * time * (way_ - firstWay_);
    } else if (toAxis_ != VEQTYV3Vector()) {
        // The division is sound: toAxis_ is set only when the turn exceeds the least angle.
        const VEQTYV3Vector along = Dot(way_, turn_) / turn_.SquareNorm() * turn_;
        way = share * along + toAxis_ - rotation * toAxis_;
    }
    return {centre_ + way + rotation * (start_.GetVector() - centre_), rotation * start_.GetMatrix()};
}

double BodyWay::GetFastest(const VEQTYV3Vector& direction, double from, double to) const {
    const double turning = GetRate(to) * radius_ * turn_.Norm();
    if (isFree_) {
        const auto getSpeed = [&](double time) { return Dot(direction, firstWay_ + 2.0 * time * (way_ - firstWay_)); };
        // This speed is linear in time, so its maximum lies at one of the two ends.
        return std::max(getSpeed(from), getSpeed(to)) + turning;
    }
    const double mean = Dot(direction, way_);
    // The mean is negative when the body recedes, and then the lower rate counts: −2 with rates
    // 0.5 and 1.5 gives −1.
    return std::max(GetRate(from) * mean, GetRate(to) * mean) + GetRate(to) * GetBend() + turning;
}

double BodyWay::GetFastest() const {
    const double turning = GetRate(1.0) * radius_ * turn_.Norm();
    if (isFree_) return std::max(firstWay_.Norm(), (2.0 * way_ - firstWay_).Norm()) + turning;
    return GetRate(1.0) * (way_.Norm() + GetBend()) + turning;
}

/// By how much the speed along an arc differs from the mean one, at most.
double BodyWay::GetBend() const {
    const double angle = turn_.Norm();
    if (toAxis_ == VEQTYV3Vector()) return 0.0;
    // Small turns have a distant axis, which would make the second bound coarse: for angle 0.5 and
    // a way of 2 across the axis it gives about 4, the first 1.
    return angle < 1.0 ? angle * way_.Norm() : angle * toAxis_.Norm() + way_.Norm();
}

WayBounds::WayBounds(VEQDynCollidable& of, double way) : collidable(&of) {
    constexpr VEQDynInterval everywhere{-HUGE_VAL, HUGE_VAL};
    const double reach = way / of.GetScaleDistance();
    for (int i = 0; i < nbAxes; ++i) {
        // Axes that the k-DOP lacks stay unbounded, so they can't separate anything.
        const VEQDynInterval interval = i < of.GetKDOP().GetNbAxes() ? of.GetKDOP()[i] : everywhere;
        lower[i] = interval.lower - reach;
        upper[i] = interval.upper + reach;
    }
}

void WayBounds::Include(const WayBounds& other) {
    for (int i = 0; i < nbAxes; ++i) {
        lower[i] = std::min(lower[i], other.lower[i]);
        upper[i] = std::max(upper[i], other.upper[i]);
    }
}

int WayBounds::FindWidestAxis() const {
    int widest = 0;
    double most = 0.0;
    for (int i = 0; i < nbAxes; ++i) {
        const double width = upper[i] - lower[i];
        // Unbounded axes are passed over; if no width is finite and positive, axis 0 is returned.
        if (!std::isfinite(width) || width <= most) continue;
        widest = i;
        most = width;
    }
    return widest;
}
