/*
 * Builds the graph nodes for short vectors, from single components, two 3-vectors, a spatial
 * vector or a matrix, and reads components or 3-vectors back out. Where it can, reading returns
 * the function that a vector was made from, looking through signs, scalar factors and pairs of
 * 3-vectors, so that taking a vector apart again adds few nodes. Rules in Operation hold the
 * values and derivatives. The Vector functions return null for sizes they do not support, which
 * callers have to expect.
 */
#include "FunctionGraph/Values/VEQDynVectorFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"
#include "FunctionGraph/Values/VEQDynDAEFormulationEnumFunction.h"
#include "FunctionGraph/Values/VEQDynMatrixFunction.h"
#include "FunctionGraph/Values/VEQDynSpatialVectorFunction.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"

template class VEQDynTypedFunction<VEQDynVectorFunction, VEQDynRRVectorn, eVector>;

namespace Operation {

// A rule has a fixed list of argument types, so each number of components is an instance of its
// own. There is at least one component, since Vector makes an empty vector as a constant.
template <class... Reals>
struct VectorFromCoefficients : Rule<eVectorFromCoefficients, Vector, Reals...> {
    static constexpr int size = sizeof...(Reals);

    template <class... Numbers>
    static VEQDynRRVectorn Value(Numbers... components) {
        const double values[] = {components...};
        return VEQDynRRVectorn(size, values);
    }
    /// The components and their derivatives, one list after the other.
    template <class... Functions>
    static Ptr<Vector> Derivative(const Ptr<Vector>& self, const Functions&... functions) {
        // With two components the list is x, y, dx, dy, and list + size points to dx.
        const Ptr<Real> list[] = {functions...};
        return ::Vector(self->GetFactory(), size, list + size);
    }
};

struct VectornCoefficient : Rule<eVectornCoefficient, Real, Vector> {
    int index;

    explicit VectornCoefficient(int i) : index(i) {}
    auto Key() const { return std::tuple(index); }
    VEQTYVString Name() const { return VEQTYVString("VectornCoefficient ") + index; }
    double Value(const VEQDynRRVectorn& v) const { return v[index]; }
    Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Vector>&, const Ptr<Vector>& dv) const { return dv[index]; }
    Ptr<Real> Rebuild(const Ptr<Vector>& v) const { return v[index]; }
};

struct VectornVariableCoefficient : Rule<eVectornVariableCoefficient, Real, Vector, DAEFormulation> {
    static double Value(const VEQDynRRVectorn& v, TYVDynDAEFormulationEnum selector) { return v[selector]; }
    // The selector picks an alternative and has no rate of change, so its derivative is ignored
    // and the same selector is applied to dv.
    static Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Vector>&, const Ptr<DAEFormulation>& selector,
                                const Ptr<Vector>& dv, const Ptr<DAEFormulation>&) {
        return dv[selector];
    }
    static Ptr<Real> Rebuild(const Ptr<Vector>& v, const Ptr<DAEFormulation>& selector) { return v[selector]; }
};

// Shares eCast with MatrixToVector. The two are told apart by their number of arguments, two here
// and one there, on which IsPair relies.
struct SpatialVectorToVector : Rule<eCast, Vector, Vector3, Vector3> {
    static VEQDynRRVectorn Value(const VEQTYV3Vector& a, const VEQTYV3Vector& b) {
        const double values[] = {a.x, a.y, a.z, b.x, b.y, b.z};
        return VEQDynRRVectorn(6, values);
    }
    static Ptr<Vector> Derivative(const Ptr<Vector>&, const Ptr<Vector3>&, const Ptr<Vector3>&, const Ptr<Vector3>& da,
                                  const Ptr<Vector3>& db) {
        return ::Vector(da, db);
    }
};

struct MatrixToVector : Rule<eCast, Vector, Matrix> {
    static VEQDynRRVectorn Value(const VEQDynRRMatrixmxn& m) {
        // Copies all entries without comparing their number with the capacity; Vector(m) does that
        // before it makes the node.
        return VEQDynRRVectorn(m.GetM() * m.GetN(), m.GetBuffer());
    }
    static Ptr<Vector> Derivative(const Ptr<Vector>&, const Ptr<Matrix>&, const Ptr<Matrix>& dm) {
        return ::Vector(dm);
    }
};

}  // namespace Operation

namespace {

using Real = VEQDynFunctionPtr<VEQDynRealFunction>;
using Vector3d = VEQDynFunctionPtr<VEQDynVector3Function>;
using Vectorn = VEQDynFunctionPtr<VEQDynVectorFunction>;
using Formulation = VEQDynFunctionPtr<VEQDynDAEFormulationEnumFunction>;

// Turns an index into a type, so that the indices 0, 1, 2 expand to three times
// VEQDynRealFunction.
template <std::size_t>
using RealAt = VEQDynRealFunction;

template <std::size_t... i>
Vectorn FromComponents(const Real* components, std::index_sequence<i...>) {
    return CreateOperatorNode(Operation::VectorFromCoefficients<RealAt<i>...>(), components[i]...);
}

/// Made from two 3-vectors.
bool IsPair(const VEQDynFunction& v) {
    return v.GetOperation() == eCast && v.GetNbArguments() == 2;
}

}  // namespace

Vectorn Constant(VEQDynFunctionFactory& factory, const VEQDynRRVectorn& value) {
    return CreateConstantNode<VEQDynVectorFunction>(factory, value);
}

// Turns the run-time count into the compile-time one that the rule needs. For n = 0 the components
// are not read, so the pointer does not matter then; a negative n gives null like one above six.
Vectorn Vector(VEQDynFunctionFactory& factory, int n, const Real* components) {
    switch (n) {
        case 0:
            return Constant(factory, VEQDynRRVectorn());
        case 1:
            return FromComponents(components, std::make_index_sequence<1>());
        case 2:
            return FromComponents(components, std::make_index_sequence<2>());
        case 3:
            return FromComponents(components, std::make_index_sequence<3>());
        case 4:
            return FromComponents(components, std::make_index_sequence<4>());
        case 5:
            return FromComponents(components, std::make_index_sequence<5>());
        case 6:
            return FromComponents(components, std::make_index_sequence<6>());
        default:
            return nullptr;
    }
}
Vectorn Vector(VEQDynFunctionFactory& factory, const VEQTYVArray<Real>& components) {
    return Vector(factory, components.Size(), components.GetBuffer());
}
Vectorn Vector(const Vector3d& a, const Vector3d& b) {
    return CreateOperatorNode(Operation::SpatialVectorToVector(), a, b);
}
Vectorn Vector(const VEQDynFunctionPtr<VEQDynSpatialVectorFunction>& x, bool isAngularFirst) {
    // The kind is read from the present result while the graph is built, so the order of the
    // halves is fixed from then on. Only a force with isAngularFirst false gives V before W.
    const bool isForce = x->GetResult().GetType() == VEQDynRRSpatialVector::eForce;
    return isAngularFirst || !isForce ? Vector(x->GetW(), x->GetV()) : Vector(x->GetV(), x->GetW());
}
Vectorn Vector(const VEQDynFunctionPtr<VEQDynMatrixFunction>& m) {
    if (m->GetM() * m->GetN() > VEQDynRRVectorn::Capacity) return nullptr;
    return CreateOperatorNode(Operation::MatrixToVector(), m);
}

Vector3d Vector3(const Vectorn& v, int i) {
    // Keeps a scalar factor outside, so that the vector behind it can still be recognised. For v =
    // s * Vector(a, b) and i = 3, the inner call finds the three components of b, Vector3 joins
    // them to b itself, and the result is s * b.
    if (v->GetOperation() == eProduct && v->Argument(0).GetType() == eReal) {
        return v->GetTypedArgument<VEQDynRealFunction>(0) * Vector3(v->GetTypedArgument<VEQDynVectorFunction>(1), i);
    }
    // All three indices must lie in v, so i is at most GetN() − 3.
    return Vector3(v[i], v[i + 1], v[i + 2]);
}

Real VEQDynVectorFunction::operator[](int i) const {
    if (GetOperation() == eVectorFromCoefficients) return GetTypedArgument<VEQDynRealFunction>(i);
    if (GetOperation() == eMinus) return -GetTypedArgument<VEQDynVectorFunction>(0)[i];
    // Index 4 is component 1 of the second vector: 4 / 3 = 1 and 4 % 3 = 1.
    if (IsPair(*this)) return GetTypedArgument<VEQDynVector3Function>(i / 3)[i % 3];
    return CreateOperatorNode(Operation::VectornCoefficient(i), Vectorn::Cast(this));
}
Real VEQDynVectorFunction::operator[](const Formulation& selector) const {
    // A constant selector is resolved now, which lets the shortcuts for a fixed index apply.
    if (selector->IsConstant()) return (*this)[selector->GetResult()];
    return CreateOperatorNode(Operation::VectornVariableCoefficient(), Vectorn::Cast(this), selector);
}

// Adds two pairs half by half: (a, b) + (c, d) becomes (a + c, b + d). The sum is a pair again, so
// its halves can still be read directly. Null means that there is no special rule; second is
// looked at only for a sum.
VEQDynFunctionPtr<VEQDynFunction> VEQDynVectorFunction::TryOwnRule(VEQDynOperationEnum operation,
                                                                   VEQDynFunction* second) {
    if (operation != eSum || !IsPair(*this) || !IsPair(*second)) return nullptr;
    const auto half = [&](int i) {
        return GetTypedArgument<VEQDynVector3Function>(i) + second->GetTypedArgument<VEQDynVector3Function>(i);
    };
    return Vector(half(0), half(1));
}
