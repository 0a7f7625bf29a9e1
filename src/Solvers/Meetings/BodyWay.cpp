/*
 * Rebuilds how a body came through the last step from its state before and after, and bounds how
 * fast it can have gone in between. The constructor chooses between a parabola, a straight way, an
 * arc and free tumbling; placements and speed bounds follow that choice. Times run from 0 to 1,
 * and EndAt cuts the way short. WayBounds makes rough boxes around such ways, and SortedWays puts
 * them in order along an axis for quick searches of neighbours.
 */
#include "Solvers/Meetings/BodyWay.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Frame/UnitScaling.h"
#include "Model/Contacts/TouchedShape.h"
#include "Model/LastWay.h"
#include "Model/Simulation.h"
#include "Model/VEQDynPhysical.h"
#include "Numerics/Integrators/FreeRotation.h"
#include "Shapes/VEQDynShape.h"

namespace {

/// Turn of the principal axes since the step began. Orientations do not tell how often a body has gone round: who has
/// moved it does.
VEQTYV3Vector FindTurn(const VEQDynPhysical& body) {
    const VEQDynPhysical::PreviousState& former = body.GetPreviousState();
    double angle;
    VEQTYV3Vector axis;
    (body.GetState().comOrientation * former.comOrientation.Conjugate()).GetAngleAxis(angle, axis, 1e-12);
    // The orientations give the angle only up to whole rounds; the turn kept for the body, taken
    // along the same axis, says which round it is.
    const double told = Dot(GetLastTurn(body), axis);
    constexpr double round = 2.0 * std::numbers::pi;
    // With an angle of 0.2 and 6.4 told, 6.2 / 6.28 rounds to one round, and the turn is 6.48.
    return (angle + round * std::round((told - angle) / round)) * axis;
}

/// How far from its centre of mass its farthest point is; turning moves no point of a ball's surface elsewhere.
double MeasureReach(const VEQDynPhysical& body) {
    const VEQDynShape& shape = *body.GetShape();
    const VEQTYVTransformation& placement = body.GetTransformationRef();
    const VEQTYV3Vector centre =
        placement.GetMatrix().MultTranspose(body.GetState().comPosition - placement.GetVector());
    // A ball whose centre of mass lies in its middle has no reach here; one that is off centre
    // swings its middle by that distance.
    if (shape.GetKind() == eSphere) return centre.Norm();
    VEQTYV3Vector min, max, farthest;
    shape.GetLocalAABB(min, max);
    for (int i = 0; i < 3; ++i)
        farthest[i] =
            std::max(body.GetScaleDistance() * max[i] - centre[i], centre[i] - body.GetScaleDistance() * min[i]);
    return std::isfinite(farthest.Norm()) ? farthest.Norm() : 0.0;
}

/// Angle of a turn less that about the axis of a round body, which takes no point of its surface elsewhere.
double MeasureTurnOfSurface(const VEQDynPhysical& body, const VEQTYV3Vector& turn, const VEQTYV3x3Matrix& axes) {
    constexpr double centred = 1e-6;  // of the radius
    const TouchedShape touched(body);
    const bool isCapsule = touched.Get() && touched.Get()->GetKind() == eCapsule;
    const auto placement = isCapsule ? touched.GetPlacement() : touched.FindAxis();
    if (!placement) return turn.Norm();
    const VEQTYV3Vector arm = body.GetState().comPosition - placement->GetVector(),
                        axis = placement->GetMatrix().GetColumn(2);
    // A turn about the axis leaves the surface in place only if the axis passes through the centre
    // of mass; otherwise the whole turn counts.
    if (Cross(arm, axis).Norm() > centred * body.GetRadius()) return turn.Norm();
    return Cross(turn, axes * body.GetTransformationRef().GetMatrix().MultTranspose(axis)).Norm();
}

/// Radians that two bodies turn in a step, together: one of them hardly goes along with the other one.
constexpr double farTurn = 1.0;

}  // namespace

BodyWay::BodyWay(const VEQDynCollidable& collidable, double step, bool isSteady)
    : start_(collidable.GetTransformationRef()), finish_(start_) {
    const VEQDynPhysical* body = collidable.AsPhysical();
    if (!body || !body->IsActive()) return;
    const VEQDynPhysical::PreviousState& former = body->GetPreviousState();
    const VEQDynBodyState& state = body->GetState();
    turn_ = FindTurn(*body);
    centre_ = former.comPosition;
    way_ = GetLastWay(*body);
    firstWay_ = step * former.velocity[0];
    const VEQTYV3x3Matrix back = MakeTurn(-turn_).GetMatrix();
    const VEQTYV3Vector arm = start_.GetVector() - state.comPosition;
    // The start is got by turning the present placement back about the centre of mass, so that it
    // agrees with the turn and way used for the times between.
    start_ = {centre_ + back * arm, back * start_.GetMatrix()};
    if (body->GetShape() && body->GetSolver()) {
        radius_ = MeasureReach(*body);
        reach_ = radius_ + (body->GetShape()->GetKind() == eSphere ? body->GetRadius() : 0.0);
    }

    constexpr double least = 1e-3;  // less turned, an arc is as good as straight
    const double angle = turn_.Norm(), tangent = std::tan(0.5 * angle);
    const bool isLed = !body->constraints.empty() || body->tree;
    if (isLed && angle > least && std::abs(tangent) > least) {
        const VEQTYV3Vector axis = turn_ / angle, across = way_ - Dot(way_, axis) * axis;
        // The axis of the arc lies level with the middle of the chord. For a quarter turn about z
        // and a way of (1, 0, 0) the tangent is 1 and the axis is at (0.5, 0.5, 0) from the centre
        // of mass; near whole rounds the tangent vanishes, which is why it is tested above.
        toAxis_ = 0.5 * (across + Cross(axis, across) / tangent);
        // What only turns on a spring goes straight.
        const double fastest = std::max(former.velocity[0].Norm(), state.linearVelocity.Norm());
        if (angle * toAxis_.Norm() > 2.0 * step * fastest + way_.Norm()) toAxis_ = {};
    }
    // Neither led nor touched, the centre of mass is taken along a parabola that begins with its
    // first velocity.
    isFree_ = !isLed && !isSteady && body->GetMotionNotes().nbContacts == 0;
    mostTurn_ = angle;
    turnOfSurface_ = MeasureTurnOfSurface(*body, turn_, finish_.GetMatrix());
    const VEQTYV3Vector inverse = body->GetInertia() ? body->GetInverseMoments() : VEQTYV3Vector();
    if (isSteady && !isLed && angle > least && !(inverse.x == inverse.y && inverse.y == inverse.z)) {
        const VEQTYV3Vector last = step * state.angularVelocity;
        // Followed back from the end by the last speed, the body may not arrive just where it
        // began; `rest` takes up the difference.
        const VEQTYVQuaternion begin = TurnFreely(state.comOrientation, inverse, last, -1.0);
        tumble_ = {former.comOrientation, state.comOrientation, inverse, last,
                   MeasureTurn(begin, former.comOrientation)};
        const VEQTYV3x3Matrix axes = former.comOrientation.GetMatrix();
        const VEQTYV3Vector spin = axes.MultTranspose(MakeTurn(tumble_->rest).GetMatrix() * body->ComputeSpin()),
                            first = step *
                                    (axes * VEQTYV3Vector(inverse.x * spin.x, inverse.y * spin.y, inverse.z * spin.z));
        const double rest = tumble_->rest.Norm();
        mostTurn_ = std::max({angle, first.Norm() + rest, last.Norm() + rest});
        turnOfSurface_ = std::max({turnOfSurface_, MeasureTurnOfSurface(*body, first, start_.GetMatrix()) + rest,
                                   MeasureTurnOfSurface(*body, last, finish_.GetMatrix()) + rest});
    }
    const double turning = radius_ * radius_;
    // Linear and angular motion are weighed together, the turn by the radius squared. The first
    // speed along the way over the mean one is the steadiness: 0.5 means that after half the time
    // 0.5 * (0.5 + 0.25) = 0.375 of the way is done.
    const double along = (isFree_ ? 0.0 : way_.SquareNorm()) + turning * turn_.SquareNorm();
    const double first = (isFree_ ? 0.0 : Dot(firstWay_, way_)) + turning * step * Dot(former.velocity[1], turn_);
    if (along > 0.0 && !isSteady) steadiness_ = std::clamp(first / along, 0.0, 1.0);
    // Comes last, as GetMotion reads the steadiness, the arc and the kind of way decided above.
    if (!tumble_ && mostTurn_ < farTurn) {
        for (const int end : {0, 1})
            ends_[end] = GetMotion(end);
    }
}

VEQTYVTransformation BodyWay::GetPlacement(double time) const {
    time = std::min(time, end_);
    if (time == 0.0) return start_;
    if (time == 1.0) return finish_;
    const double share = GetShare(time);
    const VEQTYV3x3Matrix rotation = FindRotation(share).GetMatrix();
    return {centre_ + FindWay(time, rotation) + rotation * (start_.GetVector() - centre_),
            rotation * start_.GetMatrix()};
}

VEQDynTwist BodyWay::GetWayBack(double time) const {
    const double share = GetShare(time);
    return {FindWay(time, FindRotation(share).GetMatrix()) - way_, (share - 1.0) * turn_};
}

/// Of the centre of mass, when the body has turned so far.
VEQTYV3Vector BodyWay::FindWay(double time, const VEQTYV3x3Matrix& rotation) const {
    // With a first way of 1 and a whole way of 3 it has gone 1 at half time, and ends at a speed
    // of 5.
    if (isFree_) return time * firstWay_ + time * time * (way_ - firstWay_);
    if (toAxis_ == VEQTYV3Vector()) return GetShare(time) * way_;
    // On an arc the centre goes round the axis, and along it like a screw. Dividing by the turn is
    // possible since an arc needs a turn of more than `least`.
    const VEQTYV3Vector along = Dot(way_, turn_) / turn_.SquareNorm() * turn_;
    return GetShare(time) * along + toAxis_ - rotation * toAxis_;
}

VEQTYVQuaternion BodyWay::FindRotation(double share) const {
    if (!tumble_) return MakeTurn(share * turn_);
    // Share 1 gives the last orientation against the first; at share 0 the rest closes the
    // difference, and no turn is left.
    return MakeTurn((1.0 - share) * tumble_->rest) *
           TurnFreely(tumble_->last, tumble_->inverseMoments, tumble_->turn, share - 1.0) * tumble_->first.Conjugate();
}

double BodyWay::GetFastest(const VEQTYV3Vector& direction, double from, double to) const {
    // A body that stops within the interval has a speed of 0 there. Otherwise the bound may be
    // negative, for one that goes away.
    const double atRest = to > end_ ? 0.0 : -HUGE_VAL, turning = GetRate(to) * radius_ * turnOfSurface_;
    if (from >= end_) return 0.0;
    if (isFree_) {
        const auto getSpeed = [&](double time) { return Dot(direction, firstWay_ + 2.0 * time * (way_ - firstWay_)); };
        return std::max({atRest, getSpeed(from) + turning, getSpeed(to) + turning});
    }
    const double mean = Dot(direction, way_);
    // The rate never falls with time, so a positive mean speed is greatest at the end of the
    // interval and a negative one at its beginning.
    return std::max(atRest, std::max(GetRate(from) * mean, GetRate(to) * mean) + GetRate(to) * GetBend() + turning);
}

double BodyWay::GetFastest() const {
    const double turning = GetRate(1.0) * radius_ * turnOfSurface_;
    if (isFree_) return std::max(firstWay_.Norm(), (2.0 * way_ - firstWay_).Norm()) + turning;
    return GetRate(1.0) * (way_.Norm() + GetBend()) + turning;
}

BodyWay::Bounds BodyWay::GetBounds(double from) const {
    if (from >= end_) return {};
    // The rate grows evenly, by `faster` in the step. An arc adds the pull towards its axis,
    // radius times angular speed squared, and what gaining angular speed takes.
    const double turn = turn_.Norm(), fastest = GetRate(1.0) * turn, faster = GetRate(1.0) - GetRate(0.0),
                 along = isFree_ ? 2.0 * (way_ - firstWay_).Norm() : faster * way_.Norm(),
                 onArc = toAxis_.Norm() * (fastest * fastest + faster * turn);
    return {way_, along + onArc, fastest, faster * turn, radius_};
}

std::array<double, 3> BodyWay::FindMostAccelerations(const BodyWay& a, const BodyWay& b, double from) {
    const Bounds ofA = a.GetBounds(from), ofB = b.GetBounds(from);
    // No speed strays from its mean by more than the acceleration bound times one step, so this
    // holds for the whole step; `apart` adds the distance that it can make.
    const double speed = (ofA.speed - ofB.speed).Norm() + ofA.acceleration + ofB.acceleration,
                 apart = (a.GetCentre(from) - b.GetCentre(from)).Norm() + speed;
    const bool areCentresKnown = a.reach_ > 0.0 && b.reach_ > 0.0;
    const auto asSeenBy = [&](const Bounds& own, const Bounds& other) {
        // Seen from a body that turns, others seem to accelerate too: by twice the turn times
        // their speed, and by the turn squared and its growth times their distance.
        const double coriolis = 2.0 * own.turn * (speed + other.radius * other.turn),
                     centrifugal = (own.turn * own.turn + own.turnsFaster) * (apart + other.radius);
        return areCentresKnown ? own.acceleration + other.GetAccelerationOfPoints() + coriolis + centrifugal : HUGE_VAL;
    };
    return {ofA.GetAccelerationOfPoints() + ofB.GetAccelerationOfPoints(), asSeenBy(ofA, ofB), asSeenBy(ofB, ofA)};
}

/// While it goes on, and does not tumble.
BodyWay::Motion BodyWay::GetMotion(double time) const {
    const double rate = GetRate(time);
    const VEQTYV3x3Matrix rotation = FindRotation(GetShare(time)).GetMatrix();
    const VEQTYV3Vector centre = centre_ + FindWay(time, rotation);
    if (isFree_) return {centre, firstWay_ + 2.0 * time * (way_ - firstWay_), rate * turn_};
    if (toAxis_ == VEQTYV3Vector()) return {centre, rate * way_, rate * turn_};
    const VEQTYV3Vector along = Dot(way_, turn_) / turn_.SquareNorm() * turn_;
    return {centre, rate * (along - Cross(turn_, rotation * toAxis_)), rate * turn_};
}

double BodyWay::GetFastest(const BodyWay& a, const BodyWay& b) {
    const double apart = a.GetFastest() + b.GetFastest(), turning = a.mostTurn_ + b.mostTurn_;
    if (a.end_ < 1.0 || b.end_ < 1.0 || a.tumble_ || b.tumble_ || !(turning < farTurn)) return apart;
    // Nobody has asked how far those reach who stay where they are.
    double besideA = b.GetFastest() > 0.0 ? 0.0 : HUGE_VAL, besideB = a.GetFastest() > 0.0 ? 0.0 : HUGE_VAL;
    for (const int end : {0, 1}) {
        const Motion &ofA = a.ends_[end], &ofB = b.ends_[end];
        const VEQTYV3Vector way = ofA.linear - ofB.linear, arm = ofA.centre - ofB.centre;
        const double turn = (ofA.angular - ofB.angular).Norm();
        // What B sees of A: the relative velocity less what B's own turn gives at that arm, and
        // the difference of turns over A's radius. Two bodies that go round together come out near
        // zero.
        besideB = std::max(besideB, (way - Cross(ofB.angular, arm)).Norm() + turn * a.radius_);
        besideA = std::max(besideA, (way - Cross(ofA.angular, arm)).Norm() + turn * b.radius_);
    }
    return std::min(apart, std::min(besideA, besideB) + 0.5 * turning * apart);  // between the ends it bends
}

/// By how much the speed along an arc differs from the mean one, at most.
double BodyWay::GetBend() const {
    const double angle = turn_.Norm();
    if (toAxis_ == VEQTYV3Vector()) return 0.0;
    return angle < 1.0 ? angle * way_.Norm() : angle * toAxis_.Norm() + way_.Norm();
}

WayBounds::WayBounds(VEQDynCollidable& of, double step, std::span<const VEQTYV3Vector> directions, bool withWay)
    : collidable(&of), number(of.detectorIndex) {
    constexpr VEQDynInterval everywhere{-HUGE_VAL, HUGE_VAL};
    const VEQDynPhysical* body = of.AsPhysical();
    VEQTYV3Vector way;
    double margin = 0.0;
    if (body && body->IsActive()) {
        const VEQDynPhysical::PreviousState& former = body->GetPreviousState();
        const VEQDynBodyState& state = body->GetState();
        // As good as that of the whole body, whatever its shape. A ball may turn as it likes about its middle.
        const double radius = 2.0 * (of.GetShape()->GetKind() == eSphere ? MeasureReach(*body) : body->GetRadius());
        const double turn = GetLastTurn(*body).Norm();
        const bool isStraight = body->constraints.empty() && !body->tree;
        if (isStraight) {
            way = GetLastWay(*body);
            // A turn shifts a point by no more than the arc, and never by more than the diameter,
            // hence the limit of 2.
            margin = step * (state.linearVelocity - former.velocity[0]).Norm() + radius * std::min(turn, 2.0);
        } else if (turn < farTurn) {  // an arc, which leaves its chord by an eighth of its angle
            way = GetLastWay(*body);
            margin = (0.25 * way.Norm() + radius) * turn;
        } else {
            margin = step * (former.velocity[0].Norm() + state.linearVelocity.Norm() +
                             radius * (former.velocity[1].Norm() + state.angularVelocity.Norm()));
        }
    }
    const double scale = 1.0 / of.GetScaleDistance();
    for (int i = 0; i < nbAxes; ++i) {
        const VEQDynInterval interval = i < of.GetKDOP().GetNbAxes() ? of.GetKDOP()[i] : everywhere;
        const double along = i < std::ssize(directions) ? Dot(way, directions[i]) : 0.0;
        // The interval is that from before the way. For 0 to 1, a way of 2 along the axis and no
        // margin it becomes 0 to 3, or 2 to 3 without the way.
        lower[i] = interval.lower - scale * (margin + (withWay ? std::max(-along, 0.0) : -along));
        upper[i] = interval.upper + scale * (margin + (withWay ? std::max(along, 0.0) : along));
    }
}

void WayBounds::Include(const WayBounds& other) {
    for (int i = 0; i < nbAxes; ++i) {
        lower[i] = std::min(lower[i], other.lower[i]);
        upper[i] = std::max(upper[i], other.upper[i]);
    }
}

void WayBounds::Widen(double margin) {
    for (int i = 0; i < nbAxes; ++i) {
        lower[i] -= margin / collidable->GetScaleDistance();
        upper[i] += margin / collidable->GetScaleDistance();
    }
}

int WayBounds::FindWidestAxis() const {
    int widest = 0;
    double most = 0.0;
    for (int i = 0; i < nbAxes; ++i) {
        const double width = upper[i] - lower[i];
        // Endless axes would not tell anybody apart; if none is finite, axis 0 is the answer.
        if (!std::isfinite(width) || width <= most) continue;
        widest = i;
        most = width;
    }
    return widest;
}

WayBounds SortedWays::GetWhole() const {
    // Needs at least one way: there is no empty box to begin with.
    WayBounds whole = ways_.front();
    for (const WayBounds& way : ways_)
        whole.Include(way);
    return whole;
}

void SortedWays::Sort(int axis) {
    axis_ = axis;
    // From one step to the next the order hardly changes.
    std::erase_if(order_, [this](const auto& one) { return one.second >= ways_.size(); });
    // Places are positions in `ways_` as added; new ones go to the end until they are sorted in.
    while (order_.size() < ways_.size())
        order_.emplace_back(0.0, order_.size());
    for (auto& [lower, place] : order_)
        lower = ways_[place].lower[axis];
    if (!std::ranges::is_sorted(order_)) std::ranges::sort(order_);
    sorted_.clear();
    for (const auto& [lower, place] : order_)
        sorted_.push_back(ways_[place]);
    ways_.swap(sorted_);
    // VisitNear begins its search this much lower. If the longest is 3 and the asked one begins at
    // 10, a way that begins below 7 ends below 10 and cannot reach it.
    longest_ = 0.0;
    for (const WayBounds& way : ways_)
        longest_ = std::max(longest_, way.upper[axis] - way.lower[axis]);
}
