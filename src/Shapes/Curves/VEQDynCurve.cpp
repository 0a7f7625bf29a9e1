/*
 * Evaluates a host's curve and converts between its frame and unit and those of the library.
 * Evaluate wraps the parameter, asks the host unless the last answer still serves, moves the
 * result into the curve's frame and scales it on return. The projections go the opposite way, from
 * the library to the host. Evaluate changes the stored answer, so threads must not share a curve
 * without a lock.
 */
#include "Shapes/Curves/VEQDynCurve.h"

#include <algorithm>
#include <cmath>

#include "Frame/LoadTimeSwitches.h"
#include "Frame/UnitScaling.h"

void VEQDynCurve::SetUserCurve(TYVDynCurveInterface* curve) {
    userCurve_ = curve;
    // The stored answer belongs to the former curve; -1 makes the next Evaluate ask again.
    lastOrder_ = -1;
}

void VEQDynCurve::SetPlacement(const VEQTYVTransformation& placement) {
    placement_ = FromImplPlacement(factory_, placement);
    lastOrder_ = -1;
}

void VEQDynCurve::GetParameterRange(double& tMin, double& tMax) const {
    if (userCurve_) userCurve_->GetParameterRange(tMin, tMax);
}

bool VEQDynCurve::IsClosed() const {
    return userCurve_ && userCurve_->IsClosed();
}

// Needs a host curve, which Evaluate checks first.
double VEQDynCurve::WrapParameter(double t) const {
    if (!userCurve_->IsClosed()) return t;
    double tMin = 0.0, tMax = 0.0;
    userCurve_->GetParameterRange(tMin, tMax);
    // tMax itself stays and does not turn into tMin. An empty range leaves t alone, which also
    // avoids dividing by a zero period.
    if (!(tMax > tMin) || (t >= tMin && t <= tMax)) return t;
    const double period = tMax - tMin;
    // For a range from 0 to 10, t = 23 gives 3 and t = -1 gives 9. The clamp catches rounding at
    // the ends.
    return std::clamp(t - std::floor((t - tMin) / period) * period, tMin, tMax);
}

VEQDynCurve::Point VEQDynCurve::Evaluate(double t, int order) {
    if (!userCurve_) return {};
    t = WrapParameter(t);
    // An answer with higher derivatives also serves a lower order, but not the reverse.
    if (t != lastParameter_ || order > lastOrder_) {
        last_ = {};
        userCurve_->Evaluate(t, &last_.point.x, order >= 1 ? &last_.d1.x : nullptr, order >= 2 ? &last_.d2.x : nullptr,
                             order >= 3 ? &last_.d3.x : nullptr);
        lastParameter_ = t;
        lastOrder_ = order;
        if (!Switches.approximateCurves) {
            const VEQTYV3x3Matrix& rotation = placement_.GetMatrix();
            // The point is shifted and rotated, while derivatives are directions and only rotate.
            // The shift fits because both sides are in the host's unit.
            last_ = {rotation.MultTranspose(last_.point - placement_.GetVector()), rotation.MultTranspose(last_.d1),
                     rotation.MultTranspose(last_.d2), rotation.MultTranspose(last_.d3)};
        }
    }
    const auto scaled = [&](const VEQTYV3Vector& v, int itsOrder) {
        // Hides derivatives left from an earlier call: after order 3, a call with order 1 at the
        // same t still returns zero for d2 and d3.
        return itsOrder <= order ? ToImplDistanceVector(factory_, v) : VEQTYV3Vector();
    };
    return {scaled(last_.point, 0), scaled(last_.d1, 1), scaled(last_.d2, 2), scaled(last_.d3, 3)};
}

bool VEQDynCurve::ProjectPoint(const VEQTYV3Point& point, double& t) const {
    if (!userCurve_) return false;
    const VEQTYV3Vector hostPoint =
        Switches.approximateCurves ? FromImplDistanceVector(factory_, point) : FromImplPosition(factory_, point);
    return userCurve_->ProjectPoint(&hostPoint.x, t);
}

bool VEQDynCurve::ProjectPointInFrame(const VEQTYV3Point& point, double& t) const {
    if (!userCurve_) return false;
    VEQTYV3Point hostPoint = FromImplDistanceVector(factory_, point);
    // The unit is converted before this step, because the placement is in the host's unit.
    if (!Switches.approximateCurves) hostPoint = placement_ * hostPoint;
    return userCurve_->ProjectPoint(&hostPoint.x, t);
}

double VEQDynCurve::FindClosestParameter(double tMin, double tMax, const VEQTYV3Point& point, int n) {
    double best = tMin;
    double bestDistance = HUGE_VAL;
    for (int k = 0; n > 0 && k <= n; ++k) {
        // With n = 4 from 0 to 1 this tries 0, 0.25, 0.5, 0.75 and 1; the minimum keeps rounding
        // from passing tMax. With n <= 0 nothing is tried and tMin is returned.
        const double t = std::min(tMax, tMin + k * ((tMax - tMin) / n));
        const double distance = (Evaluate(t).point - point).SquareNorm();
        // On a tie the smaller parameter stays.
        if (distance >= bestDistance) continue;
        bestDistance = distance;
        best = t;
    }
    return best;
}
