#pragma once

/// Curve of the host, for joints that hold a point or a slider on it. It answers in the host's world and length unit.
class TYVDynCurveInterface {
public:
    virtual ~TYVDynCurveInterface() = default;

    /// Point and derivatives by the parameter; a null output is not wanted.
    virtual void Evaluate(double t, double point[3], double d1[3], double d2[3], double d3[3]) = 0;
    virtual void GetParameterRange(double& tMin, double& tMax) = 0;
    /// Whether the curve begins anew where it ends.
    virtual bool IsClosed() = 0;
    /// Parameter of the curve point nearest to a point; false when there is none.
    virtual bool ProjectPoint(const double point[3], double& t) = 0;
};

using TYVDynUserCurve = TYVDynCurveInterface;
