/*
 * Builds the graph nodes for 3-vectors: quotient, cross product, vector from components, component
 * and norm. Each rule in Operation computes the value from plain numbers and gives the derivative
 * as a new piece of graph. The operators, Vector3 and the component access look for a simpler
 * result first and make a node only when there is none. Derivatives go through these same
 * functions, so the simplifications apply to them as well.
 */
#include "FunctionGraph/Values/VEQDynVector3Function.h"

#include "FunctionGraph/VEQDynBasicOperations.h"
#include "FunctionGraph/Values/VEQDynMatrix3x3Function.h"

template class VEQDynTypedFunction<VEQDynVector3Function, VEQTYV3Vector, eVector3>;

namespace Operation {

struct VectorDivision : Rule<eDivision, Vector3, Vector3, Real> {
    // A zero divisor leaves a as it is instead of giving infinities. This also agrees with
    // operator/, which returns a zero vector without looking at the divisor.
    static VEQTYV3Vector Value(const VEQTYV3Vector& a, double b) { return b == 0.0 ? a : a * (1.0 / b); }
    static Ptr<Vector3> Derivative(const Ptr<Vector3>&, const Ptr<Vector3>& a, const Ptr<Real>& b,
                                   const Ptr<Vector3>& da, const Ptr<Real>& db) {
        return da / b - (a * db) / (b * b);
    }
    static Ptr<Vector3> Rebuild(const Ptr<Vector3>& a, const Ptr<Real>& b) { return a / b; }
};

struct OuterProduct : Rule<eOuterProduct, Vector3, Vector3, Vector3> {
    static VEQTYV3Vector Value(const VEQTYV3Vector& a, const VEQTYV3Vector& b) { return Cross(a, b); }
    static Ptr<Vector3> Derivative(const Ptr<Vector3>&, const Ptr<Vector3>& a, const Ptr<Vector3>& b,
                                   const Ptr<Vector3>& da, const Ptr<Vector3>& db) {
        // The cross product changes sign when its factors are swapped, so each derivative must
        // stay on the side of the factor it replaces.
        return (da ^ b) + (a ^ db);
    }
    static Ptr<Vector3> Rebuild(const Ptr<Vector3>& a, const Ptr<Vector3>& b) { return a ^ b; }
};

struct CompositeVector3 : Rule<eCompositeVector3, Vector3, Real, Real, Real> {
    static VEQTYV3Vector Value(double x, double y, double z) { return {x, y, z}; }
    static Ptr<Vector3> Derivative(const Ptr<Vector3>&, const Ptr<Real>&, const Ptr<Real>&, const Ptr<Real>&,
                                   const Ptr<Real>& dx, const Ptr<Real>& dy, const Ptr<Real>& dz) {
        return ::Vector3(dx, dy, dz);
    }
};

struct Vector3Coefficient : Rule<eVector3Coefficient, Real, Vector3> {
    int index;

    explicit Vector3Coefficient(int i) : index(i) {}
    // The index is all that sets two of these rules apart, so it has to be in the key.
    auto Key() const { return std::tuple(index); }
    VEQTYVString Name() const { return VEQTYVString("Vector3Coefficient ") + index; }
    double Value(const VEQTYV3Vector& v) const { return v[index]; }
    Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Vector3>&, const Ptr<Vector3>& dv) const { return dv[index]; }
    Ptr<Real> Rebuild(const Ptr<Vector3>& v) const { return v[index]; }
};

struct Vector3Norm : Rule<eVector3Norm, Real, Vector3> {
    static double Value(const VEQTYV3Vector& v) { return v.Norm(); }
    static Ptr<Real> Derivative(const Ptr<Real>& self, const Ptr<Vector3>& v, const Ptr<Vector3>& dv) {
        // Takes the norm from self rather than building it again. For v = (3, 4, 0) and dv = (1,
        // 0, 0) this is 3 / 5 = 0.6.
        return dv * v / self;
    }
};

}  // namespace Operation

using Real = VEQDynFunctionPtr<VEQDynRealFunction>;
using Vector = VEQDynFunctionPtr<VEQDynVector3Function>;

Vector Constant(VEQDynFunctionFactory& factory, const VEQTYV3Vector& value) {
    return CreateConstantNode<VEQDynVector3Function>(factory, value);
}
VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynVector3Function>> CreateVector3Variable(VEQDynFunctionFactory& factory,
                                                                                       const VEQTYV3Vector& value) {
    return CreateVariableNode<VEQDynVariableFunction<VEQDynVector3Function>>(factory, value);
}

Vector Vector3(const Real& x, const Real& y, const Real& z) {
    // The components of one vector, in order, are that vector.
    const auto isComponent = [&x](const Real& c, int i) {
        // The index is not read from the node c; instead the vector is asked for its component i
        // and that is compared with c. So (v[0], v[1], v[2]) gives back v, while components of two
        // different vectors do not pass.
        return c->GetOperation() == eVector3Coefficient && &c->Argument(0) == &x->Argument(0) &&
               Vector::Cast(&c->Argument(0))[i].Is(c);
    };
    // The operation of x is tested first, because the tests of y and z read the argument of x.
    if (x->GetOperation() == eVector3Coefficient && isComponent(x, 0) && isComponent(y, 1) && isComponent(z, 2)) {
        return Vector::Cast(&x->Argument(0));
    }
    return CreateOperatorNode(Operation::CompositeVector3(), x, y, z);
}

Vector operator/(const Vector& a, const Real& b) {
    return a->IsZero() || b->IsOne() ? a : CreateOperatorNode(Operation::VectorDivision(), a, b);
}

// Minus signs move to the front one at a time, so (−a) ^ b and a ^ (−b) both become −(a ^ b). The
// call repeats on the operand without its sign and ends when neither factor has one.
Vector operator^(const Vector& a, const Vector& b) {
    if (a->IsZero()) return a;
    if (b->IsZero()) return b;
    if (a.Is(b)) return a->CreateZero();
    if (a->GetOperation() == eMinus) return -(Vector::Cast(&a->Argument(0)) ^ b);
    if (b->GetOperation() == eMinus) return -(a ^ Vector::Cast(&b->Argument(0)));
    return CreateOperatorNode(Operation::OuterProduct(), a, b);
}

Vector Normalized(const Vector& h) {
    const Real norm = h->GetNorm();
    const Real one = Constant(h->GetFactory(), 1);
    // The choice is part of the graph and follows the norm. For h = (0, 3, 4) the factor is 1 / 5
    // and the result (0, 0.6, 0.8).
    return h * IfThenElse(norm > 0.0, one / norm, one);
}

// A line of a 3×3 matrix leaves the answer to its matrix. The index is not checked here and must
// be 0, 1 or 2.
Real VEQDynVector3Function::operator[](int i) const {
    if (GetOperation() == eCompositeVector3) return GetTypedArgument<VEQDynRealFunction>(i);
    if (GetOperation() == eMatrix3x3Line) {
        return GetTypedArgument<VEQDynMatrix3x3Function>(0)->GetLineCoefficient(*this, i);
    }
    return CreateOperatorNode(Operation::Vector3Coefficient(i), Vector::Cast(this));
}
Real VEQDynVector3Function::GetNorm() const {
    return CreateOperatorNode(Operation::Vector3Norm(), Vector::Cast(this));
}
Real VEQDynVector3Function::SquareNorm() const {
    // Works on the components rather than squaring GetNorm, so there is no root, and no division
    // by the norm in the derivative.
    const Real x = GetX(), y = GetY(), z = GetZ();
    return x * x + y * y + z * z;
}
Real VEQDynVector3Function::DotProduct(const Vector& w) const {
    return Vector::Cast(this) * w;
}
