#pragma once

#include <cmath>
#include <functional>

#include "Frame/VEQDynRef.h"
#include "Joint/Curves/PointGuide.h"
#include "Joint/DofLaws.h"
#include "Shapes/Curves/VEQDynCurve.h"

class VEQDynPhysical;

/// Holds a point on a curve that a body carries. Beyond its ends an open curve goes on straight. Where the host gives
/// no finite numbers, nothing is held.
class CurveFollower final : public PointGuide {
public:
    /// The curve is told in the world as the body stands now; null is allowed.
    void SetCurve(VEQDynCurve* curve, const VEQDynPhysical& carrier);
    VEQDynCurve* GetCurve() const { return curve_.Get(); }
    /// Whether there is a curve that leads anywhere.
    bool IsUsable() const { return curve_ && speed_ > 0.0; }
    void ConvertUnits(const UnitChange& units);

    /// The place on the curve that is nearest to a point, near the former place if there is one. World coordinates.
    struct Place {
        double parameter;  // counts on over the rounds of a closed curve
        VEQTYV3Point point;
        VEQTYV3Vector derivative;  // by the parameter; 0 where nothing is held
    };
    Place FindPlace(const VEQTYV3Point& worldPoint) const;
    /// Visits what the next search begins with, which may be changed. A closed curve counts its rounds from there.
    void VisitPlace(const std::function<void(double&)>& visit);
    /// Parameter where the curve ends (+1) or begins (−1); infinite on a closed curve.
    double GetEnd(int side) const { return isClosed_ ? side * HUGE_VAL : side > 0 ? maximum_ : minimum_; }
    /// Way along the curve from the last place to its end (+1) or beginning (−1); negative beyond it, infinite on a
    /// closed curve.
    double GetRoom(int side) const;

    // The frame that goes along the curve: x forwards, z to the upper side

    /// The upper side is told in the world; where it has no length across the curve, the curve's own bend gives one.
    void SetUpperSide(const VEQTYV3Vector& direction, const VEQTYV3Point& near);
    /// Which way is forwards, as the parameter grows (1) or falls (−1).
    void SetForwards(int sign);
    VEQTYV3x3Matrix FindAxes(const VEQTYV3Point& worldPoint) const;
    /// In the carrier's frame.
    const VEQTYV3Vector& GetUpperSide() const { return upperSide_; }
    int GetForwards() const { return forwards_; }
    /// The point on the curve or its derivative of an order up to 3; in the carrier's frame. Beyond an end it bends on
    /// a little.
    VEQTYV3Vector ComputeDerivative(double parameter, int order) const;

    int GetNbConditions() const override { return 2; }
    int GetComponents() const override { return FindMainAxis(); }
    void CountFromBodies() const override { last_ = ofBodies_; }
    VEQTYV3Vector ComputeErrors(const VEQTYV3Point& point) const override;
    VEQTYV3x3Matrix ComputeSlopes(const VEQTYV3Point& point) const override;
    VEQTYV3x3Matrix ComputeSlopeRates(const VEQTYV3Point& point, const VEQTYV3Vector& velocity) const override;

private:
    struct Projection {
        VEQTYV3Point point;
        double parameter = 0.0;
        VEQDynCurve::Point curve;
        VEQTYV3Vector offset;  // from the curve to the point
        double slope = 0.0;    // of offset · derivative by the parameter, backwards; 0: nothing is held

        bool Holds() const { return slope > 0.0; }
    };
    void Follow(const VEQTYV3Point& point) const;
    VEQDynCurve::Point Evaluate(double t) const;
    Projection Project(const VEQTYV3Point& point, double t) const;
    bool Refine(const VEQTYV3Point& point, Projection& place) const;
    double FindAnew(const VEQTYV3Point& point) const;
    int FindMainAxis() const;
    VEQTYV3x3Matrix PickRows(const VEQTYV3x3Matrix& ofOffset, const VEQTYV3Vector& ofParameter) const;

    VEQDynRef<VEQDynCurve> curve_;
    const VEQDynPhysical* carrier_ = nullptr;
    double minimum_ = 0.0, maximum_ = 0.0;
    bool isClosed_ = false;
    double span_ = 1.0;  // of the parameter
    VEQTYV3Vector upperSide_ = {0.0, 0.0, 1.0};
    int forwards_ = 1;
    double speed_ = 0.0;  // usual length of the derivative

    mutable Projection last_;
    mutable Projection ofBodies_;  // the last one where these were; equations ask for other places, too
};
