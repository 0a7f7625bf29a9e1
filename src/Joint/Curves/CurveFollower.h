#pragma once

#include "Frame/VEQDynRef.h"
#include "Shapes/Curves/VEQDynCurve.h"

class VEQDynPhysical;

/// Place on a curve that a body carries, which follows a point.
class CurveFollower {
public:
    /// The curve is told in the world as the body stands now; null is allowed.
    void SetCurve(VEQDynCurve* curve, const VEQDynPhysical& carrier);
    VEQDynCurve* GetCurve() const { return curve_.Get(); }
    /// Moves to the curve point nearest to a point of the world, near the former place if there is one.
    void Follow(const VEQTYV3Point& point);

    double GetParameter() const { return parameter_; }
    double GetMinimum() const { return minimum_; }
    double GetMaximum() const { return maximum_; }
    /// −1 at the beginning of an open curve, +1 at its end, 0 between them.
    int GetEnd() const;

    /// Where the place is now, in the world, with the derivative by the parameter.
    struct Place {
        VEQTYV3Point point;
        VEQTYV3Vector derivative;
    };
    Place GetPlace() const;

private:
    VEQDynRef<VEQDynCurve> curve_;
    const VEQDynPhysical* carrier_ = nullptr;
    double minimum_ = 0.0, maximum_ = 0.0;
    double parameter_ = 0.0;
    bool isPlaced_ = false;
};
