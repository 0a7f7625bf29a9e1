/*
 * Wraps what guides and curves compute as nodes of the function graph, so that they can be
 * differentiated with the rest of the equations. An operation holds a pointer to its guide or
 * curve and asks it for numbers when it is evaluated. Its derivative is a node one order higher:
 * errors lead to slopes, and slopes to slope rates. After the last of these, differences of
 * neighbouring values stand in.
 */
#include "Equations/GuideFunctions.h"

#include "FunctionGraph/VEQDynOperatorNode.h"
#include "FunctionGraph/Values/VEQDynMatrix3x3Function.h"
#include "Joint/Curves/CurveFollower.h"

namespace Operation {

namespace {

using Vector3 = VEQDynVector3Function;
using Matrix3x3 = VEQDynMatrix3x3Function;

/// What the operations on a guide keep of it.
struct Guided {
    const PointGuide* guide;
    int version;

    explicit Guided(const PointGuide& g) : guide(&g), version(g.GetVersion()) {}
    // With the version in it, operations made before and after a change of the guide's version
    // have different keys, though the pointer is the same.
    auto Key() const { return std::tuple(static_cast<const void*>(guide), version); }
};

/// Guides give no third derivatives: differences of fourth order take their place.
template <class FunctionAt>
auto DifferentiateByDifferences(const FunctionAt& at) {
    constexpr double h = 1e-3;
    // The weights are exact for a straight line: f(h) = h gives 4/3 − 1/3 = 1. A caller that adds
    // h * dPoint compares points at 0.001 and 0.002 times dPoint to both sides.
    return 2.0 / 3.0 / h * (at(h) - at(-h)) - 1.0 / 12.0 / h * (at(2.0 * h) - at(-2.0 * h));
}

struct GuideSlopeRates : Rule<eCurveEvaluator, Matrix3x3, Vector3, Vector3>, Guided {
    using Guided::Guided;
    VEQTYV3x3Matrix Value(const VEQTYV3Vector& point, const VEQTYV3Vector& velocity) const {
        return guide->ComputeSlopeRates(point, velocity);
    }
    Ptr<Matrix3x3> Derivative(const Ptr<Matrix3x3>&, const Ptr<Vector3>& point, const Ptr<Vector3>& velocity,
                              const Ptr<Vector3>& dPoint, const Ptr<Vector3>& dVelocity) const {
        // The slope rates are linear in the velocity, so its change simply takes its place; only
        // the point needs differences.
        return DifferentiateByDifferences(
                   [&](double h) { return CreateOperatorNode(*this, point + h * dPoint, velocity); }) +
               CreateOperatorNode(*this, point, dVelocity);
    }
};

struct GuideSlopes : Rule<eCurveEvaluator, Matrix3x3, Vector3>, Guided {
    using Guided::Guided;
    VEQTYV3x3Matrix Value(const VEQTYV3Vector& point) const { return guide->ComputeSlopes(point); }
    Ptr<Matrix3x3> Derivative(const Ptr<Matrix3x3>&, const Ptr<Vector3>& point, const Ptr<Vector3>& dPoint) const {
        return CreateOperatorNode(GuideSlopeRates(*guide), point, dPoint);
    }
};

struct GuideErrors : Rule<eCurveEvaluator, Vector3, Vector3>, Guided {
    using Guided::Guided;
    VEQTYV3Vector Value(const VEQTYV3Vector& point) const { return guide->ComputeErrors(point); }
    Ptr<Vector3> Derivative(const Ptr<Vector3>&, const Ptr<Vector3>& point, const Ptr<Vector3>& dPoint) const {
        return CreateOperatorNode(GuideSlopes(*guide), point) * dPoint;
    }
};

struct CurvePoint : Rule<eCurveEvaluator, Vector3, VEQDynRealFunction> {
    const CurveFollower* curve;
    int version;
    int order;

    CurvePoint(const CurveFollower& c, int o) : curve(&c), version(c.GetVersion()), order(o) {}
    auto Key() const { return std::tuple(static_cast<const void*>(curve), version, order); }
    VEQTYV3Vector Value(double t) const { return curve->ComputeDerivative(t, order); }
    Ptr<Vector3> Derivative(const Ptr<Vector3>&, const Ptr<VEQDynRealFunction>& t,
                            const Ptr<VEQDynRealFunction>& dt) const {
        // Order 2 still leads to the curve's own order 3. From there the order stays, and the
        // values at t ± 0.001 and t ± 0.002 are compared.
        if (order < 3) return dt * CreateOperatorNode(CurvePoint(*curve, order + 1), t);
        return dt * DifferentiateByDifferences([&](double h) { return CreateOperatorNode(*this, t + h); });
    }
};

}  // namespace

}  // namespace Operation

using Vector = VEQDynFunctionPtr<VEQDynVector3Function>;

Vector GuideErrors(const PointGuide& guide, const Vector& point) {
    return CreateOperatorNode(Operation::GuideErrors(guide), point);
}

Vector GuideSlope(const PointGuide& guide, const Vector& point, int number) {
    return CreateOperatorNode(Operation::GuideSlopes(guide), point)->GetLine(number);
}

Vector GuideAccelerations(const PointGuide& guide, const Vector& point, const Vector& velocity,
                          const Vector& acceleration) {
    // Product rule for slopes times velocity. For an error y − x² with x = 3t, the first row of
    // the slope rates is (−6, 0, 0); times the velocity (3, 0, 0) it gives −18, the second
    // derivative of −9t².
    return CreateOperatorNode(Operation::GuideSlopes(guide), point) * acceleration +
           CreateOperatorNode(Operation::GuideSlopeRates(guide), point, velocity) * velocity;
}

Vector CurvePoint(const CurveFollower& curve, const VEQDynFunctionPtr<VEQDynRealFunction>& parameter, int order) {
    return CreateOperatorNode(Operation::CurvePoint(curve, order), parameter);
}
