#pragma once

#include <TYVDynamics/TYVDynCurveInterface.h>

#include "Frame/VEQDynAddRefClass.h"
#include "Support/VEQTYVTransformation.h"

class TYVDynFactory;

/// Curve of a joint: the host's curve, seen from the frame of the body that carries it, in the library's length unit.
/// Without a host curve it is a point in the origin.
///
/// With the switch `approximateCurves` the host's curve answers in the body's frame by itself, and the placement does
/// not count.
class VEQDynCurve final : public VEQDynAddRefClass {
public:
    struct Point {
        VEQTYV3Point point;
        VEQTYV3Vector d1, d2, d3;  // derivatives by the parameter
    };

    VEQDynCurve(VEQMemAllocator& allocator, TYVDynFactory& factory) : VEQDynAddRefClass(allocator), factory_(factory) {}

    /// The host keeps its curve alive while it is set.
    void SetUserCurve(TYVDynCurveInterface* curve);
    TYVDynCurveInterface* GetUserCurve() const { return userCurve_; }
    /// Frame in the world in which the curve is told.
    void SetPlacement(const VEQTYVTransformation& placement);

    /// Leaves the limits alone without a host curve.
    void GetParameterRange(double& tMin, double& tMax) const;
    bool IsClosed() const;

    /// The point, with derivatives up to an order from 0 to 3; the others are 0. On a closed curve t is brought into
    /// the range first.
    Point Evaluate(double t, int order = 0);
    /// Parameter of the curve point nearest to a point of the world, as the host finds it; false when there is none.
    bool ProjectPoint(const VEQTYV3Point& point, double& t) const;
    /// The same for a point in the curve's frame.
    bool ProjectPointInFrame(const VEQTYV3Point& point, double& t) const;
    /// The same by trying n + 1 parameters from tMin to tMax; the point is written in the curve's frame.
    double FindClosestParameter(double tMin, double tMax, const VEQTYV3Point& point, int n);

private:
    double WrapParameter(double t) const;

    TYVDynFactory& factory_;
    TYVDynCurveInterface* userCurve_ = nullptr;
    VEQTYVTransformation placement_;  // host unit
    double lastParameter_ = 0.0;
    int lastOrder_ = -1;  // highest derivative in `last_`; −1 when there is nothing
    Point last_;          // curve frame, host unit
};
