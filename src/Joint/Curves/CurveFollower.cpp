#include "Joint/Curves/CurveFollower.h"

#include <algorithm>
#include <cmath>

#include "Frame/LoadTimeSwitches.h"
#include "Model/VEQDynPhysical.h"

void CurveFollower::SetCurve(VEQDynCurve* curve, const VEQDynPhysical& carrier) {
    curve_ = VEQDynRef<VEQDynCurve>(curve);
    carrier_ = &carrier;
    isPlaced_ = false;
    if (!curve) return;
    if (!Switches.approximateCurves) curve->SetPlacement(carrier.GetTransformationRef());
    curve->GetParameterRange(minimum_, maximum_);
    parameter_ = minimum_;
}

/// Newton's method for (q(t) − p) · q'(t) = 0, from the former place; the host's own projection where that leads
/// astray.
void CurveFollower::Follow(const VEQTYV3Point& point) {
    if (!curve_) return;
    const VEQTYV3Point p = carrier_->GetTransformationRef().Inverse() * point;
    const double range = maximum_ - minimum_;
    const bool isClosed = curve_->IsClosed();
    constexpr int nbSteps = 8;
    constexpr double precise = 1e-12, farJump = 0.1;  // shares of the range
    double t = parameter_;
    for (int step = 0; isPlaced_ && step < nbSteps; ++step) {
        const VEQDynCurve::Point q = curve_->Evaluate(t, 2);
        const VEQTYV3Vector offset = q.point - p;
        const double slope = q.d1.SquareNorm() + Dot(offset, q.d2);
        if (!(slope > 0.0)) break;
        const double next = t - Dot(offset, q.d1) / slope;
        const double bounded = isClosed ? next : std::clamp(next, minimum_, maximum_);
        const bool hasConverged = std::abs(bounded - t) <= precise * range;
        t = bounded;
        if (!(std::abs(t - parameter_) <= farJump * range)) break;
        if (hasConverged) {
            parameter_ = t;
            return;
        }
    }
    if (!curve_->ProjectPointInFrame(p, t)) {
        constexpr int nbSamples = 1000;
        t = curve_->FindClosestParameter(minimum_, maximum_, p, nbSamples);
    }
    parameter_ = isClosed ? t : std::clamp(t, minimum_, maximum_);
    isPlaced_ = true;
}

int CurveFollower::GetEnd() const {
    if (!curve_ || curve_->IsClosed()) return 0;
    return parameter_ <= minimum_ ? -1 : parameter_ >= maximum_ ? 1 : 0;
}

CurveFollower::Place CurveFollower::GetPlace() const {
    if (!curve_) return {};
    const VEQDynCurve::Point q = curve_->Evaluate(parameter_, 1);
    return {carrier_->GetTransformationRef() * q.point, carrier_->GetTransformationRef() * q.d1};
}
