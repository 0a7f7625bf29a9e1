/*
 * Finds the place on a parametric curve that is nearest to a point and turns it into constraint
 * equations with their slopes and the rates of these. Follow does the search in the carrier's
 * frame and leaves its result in last_, from which the equations, the room to the ends and the
 * moving frame are computed. Equations may be asked for at trial points, which move last_;
 * ofBodies_ keeps the place that belongs to the bodies, so that CountFromBodies can go back to it.
 * A slope above zero marks a place that holds; without one, errors and slopes are zero.
 */
#include "Joint/Curves/CurveFollower.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Model/VEQDynPhysical.h"

namespace {

bool IsFinite(const VEQTYV3Vector& v) {
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}

/// The curve beyond its end for a body that turns with it: it bends on for a moment and then goes straight. If the bend
/// ended at once, the body would resist less behind the end than before it, and bounce off the stop there.
VEQDynCurve::Point GoOnFrom(const VEQDynCurve::Point& end, double t) {
    constexpr double farthestTurn = 0.1;  // radians
    const double squareSpeed = end.d1.SquareNorm();
    // The part of the second derivative across the tangent. A derivative of zero makes this NaN,
    // which leads to the straight continuation below.
    const VEQTYV3Vector bend = end.d2 - Dot(end.d2, end.d1) / squareSpeed * end.d1;
    if (!IsFinite(bend)) return {end.point + t * end.d1, end.d1, {}, {}};
    // The tangent turns by about the parameter's change times |bend| / |d1|, so this is the change
    // that turns it by 0.1 radians: 0.05 for |d1| = 2 and |bend| = 4. The floor keeps a straight
    // end from dividing by zero.
    const double longest = farthestTurn * std::sqrt(squareSpeed / std::max(bend.SquareNorm(), 1e-300));
    const double bent = std::clamp(t, -longest, longest);
    // The factor of the bend is t²/2 while the bending lasts and grows linearly after it, so point
    // and first derivative have no jump. With longest = 0.05, t = 0.05 gives 0.00125 and t = 0.15
    // gives 0.00625, which is 0.00125 + 0.05 · 0.1.
    return {end.point + t * end.d1 + bent * (t - 0.5 * bent) * bend,
            end.d1 + bent * bend,
            bent == t ? bend : VEQTYV3Vector(),
            {}};
}

}  // namespace

void CurveFollower::SetCurve(VEQDynCurve* curve, const VEQDynPhysical& carrier) {
    curve_ = VEQDynRef<VEQDynCurve>(curve);
    carrier_ = &carrier;
    // Places on the former curve mean nothing on this one. As neither holds now, the next Follow
    // searches the whole curve.
    last_ = ofBodies_ = {};
    IncrementVersion();
    if (!curve) return;
    curve->SetPlacement(carrier.GetTransformationRef());
    minimum_ = maximum_ = 0.0;
    curve->GetParameterRange(minimum_, maximum_);
    isClosed_ = curve->IsClosed();
    span_ = maximum_ - minimum_;
    // Tolerances and sampling steps are shares of the span, so an empty or unbounded range gets 1
    // instead.
    if (!(span_ > 0.0) || !std::isfinite(span_)) span_ = 1.0;
    speed_ = 0.0;
    constexpr int nbSamples = 8;
    const double begin = std::isfinite(minimum_) ? minimum_ : 0.0;
    // Averages the derivative's length at the middles of eight equal parts. Samples that are not
    // finite add nothing; if none is finite, speed_ stays 0 and IsUsable says no.
    for (int i = 0; i < nbSamples; ++i) {
        const double speed = curve->Evaluate(begin + (i + 0.5) / nbSamples * span_, 1).d1.Norm();
        if (std::isfinite(speed)) speed_ += speed / nbSamples;
    }
}

void CurveFollower::ConvertUnits(const UnitChange& units) {
    units.Length(speed_);
    LookAround();  // in the round where it was
}

VEQDynCurve::Point CurveFollower::Evaluate(double t) const {
    // A closed curve is asked with the parameter as it stands, including the rounds that it has
    // counted beyond the range.
    const double inside = isClosed_ ? t : std::clamp(t, minimum_, maximum_);
    VEQDynCurve::Point q = curve_->Evaluate(inside, 3);
    // Where the curve stands still for a moment, as in a cusp, its direction is that of a place beside.
    constexpr double standsStill = 1e-6, beside = 1e-5;
    if (q.d1.Norm() <= standsStill * speed_)
        q = curve_->Evaluate(inside + (inside > 0.5 * (minimum_ + maximum_) ? -beside : beside) * span_, 3);
    if (inside == t) return q;
    return {q.point + (t - inside) * q.d1, q.d1, {}, {}};
}

CurveFollower::Projection CurveFollower::Project(const VEQTYV3Point& point, double t) const {
    Projection place{point, t, Evaluate(t), {}, 0.0};
    const VEQDynCurve::Point& q = place.curve;
    // The slope is still 0 here, so the place does not hold. A third derivative that is not finite
    // is merely set to zero, as it enters nothing but the rates of the slopes.
    if (!IsFinite(q.point) || !IsFinite(q.d1) || !IsFinite(q.d2)) return place;
    if (!IsFinite(q.d3)) place.curve.d3 = {};
    place.offset = point - q.point;
    // Positive where the distance has a minimum. On a circle of radius 2 with the angle as
    // parameter, a point 3 from the centre gives 4 + 2 = 6, and the centre itself 4 − 4 = 0, as no
    // place is nearest there.
    place.slope = q.d1.SquareNorm() - Dot(place.offset, q.d2);
    return place;
}

/// Newton's method for offset · derivative = 0. False where it leads astray.
bool CurveFollower::Refine(const VEQTYV3Point& point, Projection& place) const {
    constexpr int nbSteps = 20;
    constexpr double precise = 1e-14, farJump = 0.1;  // shares of the span
    const double start = place.parameter;
    for (int step = 0; step < nbSteps; ++step) {
        if (!(place.slope > 0.0)) return false;
        const double change = Dot(place.offset, place.curve.d1) / place.slope;
        if (std::abs(change) <= precise * (span_ + std::abs(place.parameter))) return true;
        place = Project(point, place.parameter + change);
        const bool isInside = isClosed_ || (place.parameter >= minimum_ && place.parameter <= maximum_);
        // With a span of 10, moving more than 1 from the start counts as a jump to another branch.
        // Beyond an open end the curve is straight, so long ways are allowed there.
        if (isInside && !(std::abs(place.parameter - start) <= farJump * span_)) return false;
    }
    return std::abs(Dot(place.offset, place.curve.d1)) <= 1e-9 * place.curve.d1.SquareNorm() * span_;
}

/// As the host finds it, or by trying.
double CurveFollower::FindAnew(const VEQTYV3Point& point) const {
    constexpr int nbSamples = 1000;
    double t = 0.0;
    if (!curve_->ProjectPointInFrame(point, t) || !std::isfinite(t)) {
        const double begin = std::isfinite(minimum_) ? minimum_ : -0.5 * span_;
        t = curve_->FindClosestParameter(begin, begin + span_, point, nbSamples);
    }
    if (!isClosed_) return std::clamp(t, minimum_, maximum_);
    // Shifts the result by whole spans into the round nearest to the last place: with a span of 1,
    // a last parameter of 3.9 and t = 0.1, this gives 4.1.
    return last_.Holds() ? t + std::round((last_.parameter - t) / span_) * span_ : t;
}

void CurveFollower::Follow(const VEQTYV3Point& point) const {
    const bool looksAround = std::exchange(looksAround_, false);
    if (!curve_ || (last_.Holds() && !looksAround && point == last_.point)) return;
    Projection place;
    if (last_.Holds()) place = Project(point, last_.parameter);
    const bool isFollowed = last_.Holds() && Refine(point, place);
    // Following finds the nearest place of the neighbourhood, which need not be the nearest of the
    // whole curve. The search over the whole curve replaces it if following failed, or if the
    // other place is nearer by more than rounding, so that equal distances cause no jumps.
    if (!isFollowed || looksAround) {
        Projection other = Project(point, FindAnew(point)), refined = other;
        if (Refine(point, refined) && refined.offset.SquareNorm() <= other.offset.SquareNorm()) other = refined;
        constexpr double rounding = 1e-9;
        if (!isFollowed || other.offset.Norm() + rounding < place.offset.Norm()) place = other;
    }
    last_ = place;
}

void CurveFollower::VisitPlace(const std::function<void(double&)>& visit) {
    double holds = last_.Holds() ? 1.0 : 0.0, looksAround = looksAround_ ? 1.0 : 0.0;
    for (double* value : {&holds, &looksAround, &last_.parameter, &last_.point.x, &last_.point.y, &last_.point.z})
        visit(*value);
    looksAround_ = looksAround != 0.0;
    // Only the start of the search is visited; the rest is computed again from the curve. Slope 0
    // drops the place if the visitor has cleared the first value.
    last_.slope = 0.0;
    if (curve_ && holds != 0.0) last_ = Project(last_.point, last_.parameter);
    ofBodies_ = last_;
}

CurveFollower::Place CurveFollower::FindPlace(const VEQTYV3Point& worldPoint) const {
    if (!curve_) return {0.0, worldPoint, {}};
    const VEQTYVTransformation& placement = carrier_->GetTransformationRef();
    Follow(placement.Inverse() * worldPoint);
    ofBodies_ = last_;
    if (!last_.Holds()) return {last_.parameter, worldPoint, {}};
    return {last_.parameter, placement * last_.curve.point, placement * last_.curve.d1};
}

double CurveFollower::GetRoom(int side) const {
    if (!curve_ || isClosed_) return HUGE_VAL;
    const double way = (side > 0 ? maximum_ : minimum_) - last_.parameter;
    if (!std::isfinite(way)) return HUGE_VAL;
    // Beyond the end the derivative is constant, so the length is exact: 0.2 past it with |d1| = 3
    // gives −0.6.
    if (side * way <= 0.0) return side * way * last_.curve.d1.Norm();
    // Gauss's rule with three points
    constexpr double at[] = {0.1127016653792583, 0.5, 0.8872983346207417}, weights[] = {5.0 / 18, 8.0 / 18, 5.0 / 18};
    double length = 0.0;
    for (int i = 0; i < 3; ++i)
        length += weights[i] * curve_->Evaluate(last_.parameter + at[i] * way, 1).d1.Norm();
    return std::abs(way) * length;
}

// The frame

void CurveFollower::SetUpperSide(const VEQTYV3Vector& direction, const VEQTYV3Point& near) {
    IncrementVersion();
    if (!curve_) return;
    const VEQTYVTransformation& placement = carrier_->GetTransformationRef();
    Follow(placement.Inverse() * near);
    const VEQTYV3Vector& d1 = last_.curve.d1;
    const VEQTYV3Vector anySide =
        std::abs(d1.z) > 0.9 * d1.Norm() ? VEQTYV3Vector(1.0, 0.0, 0.0) : VEQTYV3Vector(0.0, 0.0, 1.0);
    // In order of preference: the wanted direction, the normal of the plane in which the curve
    // bends, and a coordinate axis well away from the tangent. A side within about 0.01 radians of
    // the tangent is refused, as it would not determine a frame; if none fits, the former side
    // stays.
    for (VEQTYV3Vector side : {placement.GetMatrix().MultTranspose(direction), Cross(d1, last_.curve.d2), anySide}) {
        constexpr double leastAngle = 0.01;
        side.Normalize();
        if (!(Cross(side, d1).Norm() > leastAngle * d1.Norm())) continue;
        upperSide_ = side;
        return;
    }
}

void CurveFollower::SetForwards(int sign) {
    if (sign == forwards_) return;
    forwards_ = sign;
    IncrementVersion();
}

VEQTYV3x3Matrix CurveFollower::FindAxes(const VEQTYV3Point& worldPoint) const {
    if (!curve_) return {};
    VEQTYV3Vector forwards = forwards_ * FindPlace(worldPoint).derivative;
    // The upper side need not be square to the curve: left is square to both, and the third axis
    // then takes the part of the upper side that is across.
    VEQTYV3Vector left = Cross(carrier_->GetTransformationRef() * upperSide_, forwards);
    if (!(forwards.Normalize() > 0.0) || !(left.Normalize() > 0.0)) return {};
    return VEQTYV3x3Matrix::FromColumns(forwards, left, Cross(forwards, left));
}

VEQTYV3Vector CurveFollower::ComputeDerivative(double parameter, int order) const {
    if (!curve_) return {};
    const double inside = isClosed_ ? parameter : std::clamp(parameter, minimum_, maximum_);
    VEQDynCurve::Point q = Evaluate(inside);
    if (inside != parameter) q = GoOnFrom(q, parameter - inside);
    return order == 0 ? VEQTYV3Vector(q.point) : order == 1 ? q.d1 : order == 2 ? q.d2 : q.d3;
}

// The equations: the offset's two components across the axis that the curve follows most, and the parameter.

int CurveFollower::FindMainAxis() const {
    // The offset is square to the tangent, so its component along the tangent's largest one
    // follows from the other two and is left out. For d1 = (1, 2, −5) this returns 2, and the rows
    // are those of x and y.
    const VEQTYV3Vector& d1 = last_.curve.d1;
    const int along = std::abs(d1.x) >= std::abs(d1.y) ? 0 : 1;
    return std::abs(d1.z) > std::abs(d1[along]) ? 2 : along;
}

VEQTYV3x3Matrix CurveFollower::PickRows(const VEQTYV3x3Matrix& ofOffset, const VEQTYV3Vector& ofParameter) const {
    const int along = FindMainAxis();
    VEQTYV3x3Matrix rows(0.0);
    for (int j = 0; j < 3; ++j) {
        rows(0, j) = ofOffset((along + 1) % 3, j);
        rows(1, j) = ofOffset((along + 2) % 3, j);
        rows(2, j) = ofParameter[j];
    }
    return rows;
}

VEQTYV3Vector CurveFollower::ComputeErrors(const VEQTYV3Point& point) const {
    Follow(point);
    if (!last_.Holds()) return {};
    return PickRows(VEQTYV3x3Matrix::FromColumns(last_.offset, {}, {}), {last_.parameter, 0.0, 0.0}).GetColumn(0);
}

VEQTYV3x3Matrix CurveFollower::ComputeSlopes(const VEQTYV3Point& point) const {
    Follow(point);
    if (!last_.Holds()) return VEQTYV3x3Matrix(0.0);
    // Follows from keeping offset · d1 at 0 while the point moves.
    const VEQTYV3Vector &d1 = last_.curve.d1, byPoint = d1 / last_.slope;  // derivative of the parameter
    return PickRows(VEQTYV3x3Matrix() - VEQTYV3x3Matrix::OuterProduct(d1, byPoint), byPoint);
}

VEQTYV3x3Matrix CurveFollower::ComputeSlopeRates(const VEQTYV3Point& point, const VEQTYV3Vector& velocity) const {
    Follow(point);
    if (!last_.Holds()) return VEQTYV3x3Matrix(0.0);
    const auto& [q, d1, d2, d3] = last_.curve;
    const VEQTYV3Vector byPoint = d1 / last_.slope;  // derivative of the parameter
    const double rate = Dot(velocity, byPoint);
    // The rate of the slope with its sign turned. The offset changes by velocity − rate · d1,
    // which adds a third d1 · d2 to the two that come from |d1|².
    const double bend = Dot(velocity, d2) - rate * (3.0 * Dot(d1, d2) - Dot(last_.offset, d3));
    const VEQTYV3Vector byPointRate = (rate * d2 + bend * byPoint) / last_.slope;
    return PickRows(VEQTYV3x3Matrix::OuterProduct(d2, -rate * byPoint) - VEQTYV3x3Matrix::OuterProduct(d1, byPointRate),
                    byPointRate);
}
