/*
 * Builds the graph nodes for division, powers, roots, logarithms, trigonometry, absolute value and
 * remainder. Each struct in Operation pairs Value, which computes a number, with Derivative, which
 * builds new nodes from the arguments and their derivatives by the chain rule. The free functions
 * further down wrap these structs in nodes, and division and pow first try shortcuts that need no
 * new node. Derivatives are written with the same functions, so the shortcuts work there too. Mod
 * alone carries data, its divisor.
 */
#include "FunctionGraph/Values/VEQDynRealFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"

// Matches the extern template in the header: the members of the base are instantiated here once
// and not in every file that includes it.
template class VEQDynTypedFunction<VEQDynRealFunction, double, eReal>;

namespace Operation {

struct Division : Rule<eDivision, Real, Real, Real> {
    // A zero divisor returns the dividend, so 5 / 0 gives 5 and no infinity enters the graph.
    // Derivatives that divide inherit this.
    static double Value(double a, double b) { return b == 0.0 ? a : a / b; }
    static Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Real>& a, const Ptr<Real>& b, const Ptr<Real>& da,
                                const Ptr<Real>& db) {
        return da / b - (a * db) / (b * b);
    }
    // Goes through the operator and not straight to a node, so that its shortcuts are tried on the
    // new arguments.
    static Ptr<Real> Rebuild(const Ptr<Real>& a, const Ptr<Real>& b) { return a / b; }
};

struct Pow : Rule<ePow, Real, Real, Real> {
    static double Value(double x, double y) { return std::pow(x, y); }
    static Ptr<Real> Derivative(const Ptr<Real>& self, const Ptr<Real>& x, const Ptr<Real>& y, const Ptr<Real>& dx,
                                const Ptr<Real>& dy) {
        // Covers a varying base and a varying exponent: y x^(y-1) dx + ln(x) x^y dy, where self
        // stands for x^y.
        return y * dx * pow(x, y - 1.0) + dy * ln(x) * self;
    }
    static Ptr<Real> Rebuild(const Ptr<Real>& x, const Ptr<Real>& y) { return pow(x, y); }
};

struct Sqrt : Rule<eSqrt, Real, Real> {
    // Negative input, such as a tiny rounding error below zero, gives 0 and not NaN.
    static double Value(double x) { return x <= 0.0 ? 0.0 : std::sqrt(x); }
    static Ptr<Real> Derivative(const Ptr<Real>& self, const Ptr<Real>&, const Ptr<Real>& dx) {
        // Where self is 0, the division returns its dividend, so the derivative is 0.5 dx and
        // stays finite.
        return 0.5 * dx / self;
    }
};

struct Ln : Rule<eLn, Real, Real> {
    static double Value(double x) { return std::log(x); }
    static Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Real>& x, const Ptr<Real>& dx) { return dx / x; }
};

struct Cos : Rule<eCos, Real, Real> {
    static double Value(double x) { return std::cos(x); }
    static Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Real>& x, const Ptr<Real>& dx) { return -(dx * sin(x)); }
};

struct Sin : Rule<eSin, Real, Real> {
    static double Value(double x) { return std::sin(x); }
    static Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Real>& x, const Ptr<Real>& dx) { return dx * cos(x); }
};

struct Tan : Rule<eTan, Real, Real> {
    static double Value(double x) { return std::tan(x); }
    static Ptr<Real> Derivative(const Ptr<Real>& self, const Ptr<Real>&, const Ptr<Real>& dx) {
        // Uses 1 + tan² in place of 1 / cos², which reuses the node at hand and needs no division.
        return dx * (1.0 + self * self);
    }
};

struct Acos : Rule<eAcos, Real, Real> {
    static double Value(double x) { return std::acos(x); }
    static Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Real>& x, const Ptr<Real>& dx) {
        // At x = 1 or -1 the root is 0, and the division then yields -dx instead of an infinite
        // slope.
        return -dx / sqrt(1.0 - x * x);
    }
};

struct Asin : Rule<eAsin, Real, Real> {
    static double Value(double x) { return std::asin(x); }
    static Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Real>& x, const Ptr<Real>& dx) {
        return dx / sqrt(1.0 - x * x);
    }
};

struct Atan2 : Rule<eAtan2, Real, Real, Real> {
    static double Value(double y, double x) { return std::atan2(y, x); }
    static Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Real>& y, const Ptr<Real>& x, const Ptr<Real>& dy,
                                const Ptr<Real>& dx) {
        // At the origin numerator and denominator are both 0, which the division turns into 0.
        return (x * dy - dx * y) / (x * x + y * y);
    }
};

struct Abs : Rule<eAbs, Real, Real> {
    static double Value(double x) { return std::abs(x); }
    /// 0 at the kink.
    static Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Real>& x, const Ptr<Real>& dx) {
        return ::IfThenElse(x > 0.0, dx, ::IfThenElse(x < 0.0, -dx, Constant(x->GetFactory(), 0)));
    }
};

struct Mod : Rule<eMod, Real, Real> {
    double divisor;

    explicit Mod(double d) : divisor(d) {}
    auto Key() const { return std::tuple(divisor); }
    // Brings x to the nearest remainder around zero, from -divisor/2 to divisor/2, both ends
    // included. With the divisor 360, 270 becomes -90, -270 becomes 90, and 180 stays 180. The
    // divisor must be positive, since the comparisons take half of it as the upper bound.
    double Value(double x) const {
        const double rest = std::fmod(x, divisor);
        return rest > 0.5 * divisor ? rest - divisor : rest < -0.5 * divisor ? rest + divisor : rest;
    }
    // The result differs from x by a multiple of the divisor, constant between the jumps, so the
    // slope is that of x. The jumps themselves add nothing.
    static Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Real>&, const Ptr<Real>& dx) { return dx; }
};

}  // namespace Operation

using Real = VEQDynFunctionPtr<VEQDynRealFunction>;

Real Constant(VEQDynFunctionFactory& factory, double value) {
    return CreateConstantNode<VEQDynRealFunction>(factory, value);
}
Real Constant(VEQDynFunctionFactory& factory, int value) {
    // The cast picks the overload for double; without it this function would call itself without
    // end.
    return Constant(factory, static_cast<double>(value));
}

VEQDynFunctionPtr<VEQDynRealVariableFunction> CreateVariable(VEQDynFunctionFactory& factory, double value,
                                                             TYVDynVarDimensionEnum dimension) {
    return CreateVariableNode<VEQDynRealVariableFunction>(factory, value, dimension);
}

Real operator/(const Real& a, const Real& b) {
    // 0 / b is 0 and a / 1 is a, so a itself is returned. For 0 / 0 this agrees with
    // Division::Value.
    return a->IsZero() || b->IsOne() ? a : CreateOperatorNode(Operation::Division(), a, b);
}
Real Inverse(const Real& a) {
    return 1.0 / a;
}

// Multiplies a into the sums and negations of e, going down until a term is neither: a (x + -y)
// becomes a x + -(a y). Only e is opened up; a sum inside a stays whole.
Real DistributeProduct(const Real& a, const Real& e) {
    const auto term = [&](int i) { return DistributeProduct(a, e->GetTypedArgument<VEQDynRealFunction>(i)); };
    return e->GetOperation() == eSum ? term(0) + term(1) : e->GetOperation() == eMinus ? -term(0) : a * e;
}

Real pow(const Real& x, const Real& y) {
    // The exponent 0 gives 1 for every base, 0 included, just as std::pow does.
    return y->IsOne() ? x : y->IsZero() ? Constant(x->GetFactory(), 1) : CreateOperatorNode(Operation::Pow(), x, y);
}
Real pow(const Real& x, int n) {
    return pow(x, Constant(x->GetFactory(), n));
}
Real max(const Real& a, const Real& b) {
    // Equal values select b, and so does a NaN on either side, because the comparison is then
    // false.
    return IfThenElse(a > b, a, b);
}
Real min(const Real& a, const Real& b) {
    return IfThenElse(a < b, a, b);
}

Real abs(const Real& x) {
    return CreateOperatorNode(Operation::Abs(), x);
}
Real acos(const Real& x) {
    return CreateOperatorNode(Operation::Acos(), x);
}
Real asin(const Real& x) {
    return CreateOperatorNode(Operation::Asin(), x);
}
Real atan2(const Real& y, const Real& x) {
    return CreateOperatorNode(Operation::Atan2(), y, x);
}
Real cos(const Real& x) {
    return CreateOperatorNode(Operation::Cos(), x);
}
Real ln(const Real& x) {
    return CreateOperatorNode(Operation::Ln(), x);
}
Real mod(const Real& x, double d) {
    return CreateOperatorNode(Operation::Mod(d), x);
}
// The cast is unchecked: the caller must make sure that the node is a Mod, otherwise the behavior
// is undefined.
double GetDivisorOfMod(const VEQDynFunction& mod) {
    using Node = VEQDynNAryOperator<Operation::Mod, VEQDynRealFunction>;
    return static_cast<const Node&>(mod).GetOperationData().divisor;
}
Real sin(const Real& x) {
    return CreateOperatorNode(Operation::Sin(), x);
}
Real sqrt(const Real& x) {
    return CreateOperatorNode(Operation::Sqrt(), x);
}
Real tan(const Real& x) {
    return CreateOperatorNode(Operation::Tan(), x);
}
