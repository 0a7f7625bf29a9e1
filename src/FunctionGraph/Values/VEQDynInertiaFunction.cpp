/*
 * Builds and differentiates graph nodes whose value is a rigid body's mass, centre of gravity and
 * rotational inertia. `Inertia` joins three part functions into one node, and the getters either
 * hand those parts back or add a node that reads the part from the value. The rules in `Operation`
 * pair a `Value`, which computes numbers, with a `Derivative`, which builds new graph nodes from
 * the arguments and their derivatives. The 6x6 matrix needs the product rule, because mass and
 * centre of gravity enter it multiplied together.
 */
#include "FunctionGraph/Values/VEQDynInertiaFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"
#include "FunctionGraph/Values/VEQDynArticulatedInertiaFunction.h"
#include "FunctionGraph/Values/VEQDynMatrixFunction.h"

template class VEQDynTypedFunction<VEQDynInertiaFunction, VEQDynRRInertia, eInertia>;

namespace Operation {

struct CompositeInertia : Rule<eCompositeInertia, Inertia, Real, Vector3, Matrix3x3> {
    static VEQDynRRInertia Value(double m, const VEQTYV3Vector& cog, const VEQTYV3x3Matrix& i) { return {m, cog, i}; }
    static Ptr<Inertia> Derivative(const Ptr<Inertia>&, const Ptr<Real>&, const Ptr<Vector3>&, const Ptr<Matrix3x3>&,
                                   const Ptr<Real>& dm, const Ptr<Vector3>& dcog, const Ptr<Matrix3x3>& di) {
        // The three parts are independent of each other, so the derivative is their derivatives
        // side by side. As long as this is a composite node, `GetM`, `GetCoG` and `GetI` hand back
        // dm, dcog and di themselves.
        return ::Inertia(dm, dcog, di);
    }
};

struct InertiaM : Rule<eInertiaM, Real, Inertia> {
    static VEQTYVString Name() { return "M"; }
    static double Value(const VEQDynRRInertia& j) { return j.GetM(); }
    static Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Inertia>&, const Ptr<Inertia>& dj) { return dj->GetM(); }
};

struct InertiaCoG : Rule<eInertiaCoG, Vector3, Inertia> {
    static VEQTYVString Name() { return "CoG"; }
    static VEQTYV3Vector Value(const VEQDynRRInertia& j) { return j.GetCoG(); }
    static Ptr<Vector3> Derivative(const Ptr<Vector3>&, const Ptr<Inertia>&, const Ptr<Inertia>& dj) {
        return dj->GetCoG();
    }
};

struct InertiaI : Rule<eInertiaI, Matrix3x3, Inertia> {
    static VEQTYVString Name() { return "I"; }
    static VEQTYV3x3Matrix Value(const VEQDynRRInertia& j) { return j.GetI(); }
    static Ptr<Matrix3x3> Derivative(const Ptr<Matrix3x3>&, const Ptr<Inertia>&, const Ptr<Inertia>& dj) {
        return dj->GetI();
    }
};

struct InertiaAsMatrix : Rule<eAsMatrix, Matrix, Inertia> {
    static VEQDynRRMatrixmxn Value(const VEQDynRRInertia& j) { return j.AsMatrix(); }
    /// Of [[I − h c~, h], [hᵀ, m 1]] with h = m c~.
    static Ptr<Matrix> Derivative(const Ptr<Matrix>&, const Ptr<Inertia>& j, const Ptr<Inertia>& dj) {
        const Ptr<Real> m = j->GetM(), dm = dj->GetM(), zero = Constant(j->GetFactory(), 0.0);
        const Ptr<Matrix3x3> c = S(j->GetCoG()), dc = S(dj->GetCoG()), dh = dm * c + m * dc;
        // Matrix products do not commute, so c and dc must keep their places in both terms. With m
        // = 3, a centre of gravity of (0, 0, 2), dm = 1 and dc = 0, dh equals c and this block
        // becomes dI + diag(4, 4, 0).
        return ::ArticulatedInertia(dh, dj->GetI() - dh * c - m * c * dc,
                                    ::Matrix(dm, zero, zero, zero, dm, zero, zero, zero, dm))
            ->AsMatrix();
    }
};

}  // namespace Operation

using Real = VEQDynFunctionPtr<VEQDynRealFunction>;
using Vector = VEQDynFunctionPtr<VEQDynVector3Function>;
using Matrix3x3 = VEQDynFunctionPtr<VEQDynMatrix3x3Function>;
using Body = VEQDynFunctionPtr<VEQDynInertiaFunction>;

Body Constant(VEQDynFunctionFactory& factory, const VEQDynRRInertia& value) {
    return CreateConstantNode<VEQDynInertiaFunction>(factory, value);
}
Body Inertia(const Real& m, const Vector& cog, const Matrix3x3& i) {
    return CreateOperatorNode(Operation::CompositeInertia(), m, cog, i);
}

Real VEQDynInertiaFunction::GetM() const {
    // The argument numbers in the three getters follow the order in which `Inertia` passes the
    // parts: 0 is m, 1 the centre of gravity, 2 the rotational inertia. Both sides must change
    // together.
    if (GetOperation() == eCompositeInertia) return GetTypedArgument<VEQDynRealFunction>(0);
    return CreateOperatorNode(Operation::InertiaM(), Body::Cast(this));
}
Vector VEQDynInertiaFunction::GetCoG() const {
    if (GetOperation() == eCompositeInertia) return GetTypedArgument<VEQDynVector3Function>(1);
    return CreateOperatorNode(Operation::InertiaCoG(), Body::Cast(this));
}
Matrix3x3 VEQDynInertiaFunction::GetI() const {
    if (GetOperation() == eCompositeInertia) return GetTypedArgument<VEQDynMatrix3x3Function>(2);
    return CreateOperatorNode(Operation::InertiaI(), Body::Cast(this));
}
VEQDynFunctionPtr<VEQDynMatrixFunction> VEQDynInertiaFunction::AsMatrix() const {
    return CreateOperatorNode(Operation::InertiaAsMatrix(), Body::Cast(this));
}
VEQDynFunctionPtr<VEQDynMatrixFunction> Matrix(const Body& body) {
    return body->AsMatrix();
}
