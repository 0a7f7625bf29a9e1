#include "FunctionGraph/Values/VEQDynArticulatedInertiaFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"
#include "FunctionGraph/Values/VEQDynInertiaFunction.h"
#include "FunctionGraph/Values/VEQDynMatrixFunction.h"
#include "FunctionGraph/Values/VEQDynPlacementFunction.h"

using Vector = VEQDynFunctionPtr<VEQDynVector3Function>;
using Matrix3x3 = VEQDynFunctionPtr<VEQDynMatrix3x3Function>;
using Frame = VEQDynFunctionPtr<VEQDynPlacementFunction>;
using ArticulatedBody = VEQDynFunctionPtr<VEQDynArticulatedInertiaFunction>;

VEQDynRRArticulatedInertia ProductValue(const VEQTYVTransformation& t, const VEQDynRRArticulatedInertia& a) {
    return VEQDynRRArticulatedInertia::ApplyPlacement(t, a);
}

// With P = S(−Rᵀt) and G = RᵀHR, the moved blocks are M' = RMRᵀ, H' = G + PM' and I' = RᵀIR + PGᵀ − H'P.
ArticulatedBody DifferentiateProduct(const Frame& x, const ArticulatedBody& a, const Frame& dx,
                                     const ArticulatedBody& da) {
    // The inverse of a rotation is its transpose, and transposing is linear, so the derivative of
    // rt is simply the transpose of dr.
    const Matrix3x3 r = x.GetRotation(), dr = dx.GetRotation(), rt = Inverse(r), drt = Transpose(dr);
    // Product rule for three factors, with one of them differentiated in each term.
    const auto turn = [](const Matrix3x3& left, const Matrix3x3& dleft, const Matrix3x3& m, const Matrix3x3& dm,
                         const Matrix3x3& right,
                         const Matrix3x3& dright) { return dleft * m * right + left * dm * right + left * m * dright; };
    const Matrix3x3 p = S(-(rt * x.GetTranslation()));
    // Product rule on Rᵀt; S is linear, so it can be applied to the derivative as it stands.
    const Matrix3x3 dp = S(-(drt * x.GetTranslation() + rt * dx.GetTranslation()));
    const Matrix3x3 m = r * a->GetM() * rt, dm = turn(r, dr, a->GetM(), da->GetM(), rt, drt);
    const Matrix3x3 g = rt * a->GetH() * r, dg = turn(rt, drt, a->GetH(), da->GetH(), r, dr);
    const Matrix3x3 h = g + p * m, dh = dg + dp * m + p * dm;
    // The call of turn covers RᵀIR, the next two terms PGᵀ and the last two -H'P. For a constant
    // placement dr and dp are zero, and what remains comes from the blocks of da.
    const Matrix3x3 di =
        turn(rt, drt, a->GetI(), da->GetI(), r, dr) + dp * Transpose(g) + p * Transpose(dg) - dh * p - h * dp;
    return ArticulatedInertia(dh, di, dm);
}

template class VEQDynTypedFunction<VEQDynArticulatedInertiaFunction, VEQDynRRArticulatedInertia, eArticulatedInertia>;

namespace Operation {

struct CompositeArticulatedInertia
    : Rule<eCompositeArticulatedInertia, ArticulatedInertia, Matrix3x3, Matrix3x3, Matrix3x3> {
    using P = const Ptr<Matrix3x3>&;
    static VEQDynRRArticulatedInertia Value(const VEQTYV3x3Matrix& h, const VEQTYV3x3Matrix& i,
                                            const VEQTYV3x3Matrix& m) {
        return {h, i, m};
    }
    static Ptr<ArticulatedInertia> Derivative(const Ptr<ArticulatedInertia>&, P, P, P, P dh, P di, P dm) {
        return ::ArticulatedInertia(dh, di, dm);
    }
};

struct ArticulatedInertiaH : Rule<eArticulatedInertiaH, Matrix3x3, ArticulatedInertia> {
    static VEQTYVString Name() { return "H"; }
    static VEQTYV3x3Matrix Value(const VEQDynRRArticulatedInertia& a) { return a.GetH(); }
    static Ptr<Matrix3x3> Derivative(const Ptr<Matrix3x3>&, const Ptr<ArticulatedInertia>&,
                                     const Ptr<ArticulatedInertia>& da) {
        return da->GetH();
    }
};

struct ArticulatedInertiaI : Rule<eArticulatedInertiaI, Matrix3x3, ArticulatedInertia> {
    static VEQTYVString Name() { return "I"; }
    static VEQTYV3x3Matrix Value(const VEQDynRRArticulatedInertia& a) { return a.GetI(); }
    static Ptr<Matrix3x3> Derivative(const Ptr<Matrix3x3>&, const Ptr<ArticulatedInertia>&,
                                     const Ptr<ArticulatedInertia>& da) {
        return da->GetI();
    }
};

struct ArticulatedInertiaM : Rule<eArticulatedInertiaM, Matrix3x3, ArticulatedInertia> {
    static VEQTYVString Name() { return "M"; }
    static VEQTYV3x3Matrix Value(const VEQDynRRArticulatedInertia& a) { return a.GetM(); }
    static Ptr<Matrix3x3> Derivative(const Ptr<Matrix3x3>&, const Ptr<ArticulatedInertia>&,
                                     const Ptr<ArticulatedInertia>& da) {
        return da->GetM();
    }
};

struct ArticulatedInertiaAsMatrix : Rule<eAsMatrix, Matrix, ArticulatedInertia> {
    static VEQDynRRMatrixmxn Value(const VEQDynRRArticulatedInertia& a) {
        VEQDynRRMatrixmxn matrix;
        a.AsMatrix(matrix);
        return matrix;
    }
    static Ptr<Matrix> Derivative(const Ptr<Matrix>&, const Ptr<ArticulatedInertia>&,
                                  const Ptr<ArticulatedInertia>& da) {
        return da->AsMatrix();
    }
    // Asks AsMatrix anew, so an argument made from blocks gives a matrix of those blocks instead
    // of another node of this kind.
    static Ptr<Matrix> Rebuild(const Ptr<ArticulatedInertia>& a) { return a->AsMatrix(); }
};

}  // namespace Operation

ArticulatedBody Constant(VEQDynFunctionFactory& factory, const VEQDynRRArticulatedInertia& value) {
    return CreateConstantNode<VEQDynArticulatedInertiaFunction>(factory, value);
}
ArticulatedBody ArticulatedInertia(const Matrix3x3& h, const Matrix3x3& i, const Matrix3x3& m) {
    return CreateOperatorNode(Operation::CompositeArticulatedInertia(), h, i, m);
}

ArticulatedBody ArticulatedInertia(const VEQDynFunctionPtr<VEQDynInertiaFunction>& body) {
    const auto named = [&body](const Matrix3x3& part, const char* suffix) {
        // A name given by the user stays; otherwise the H block of a body named arm becomes
        // arm.iH. The part is returned so that it can be named in the middle of an expression, as
        // h * c is below.
        if (!part->GetNameSetByUser()) part->SetName(body->GetName() + suffix);
        return part;
    };
    const auto mass = body->GetM();
    const auto zero = Constant(body->GetFactory(), 0);
    const Matrix3x3 c = named(S(body->GetCoG()), ".cx");
    const Matrix3x3 h = named(mass * c, ".iH");
    const Matrix3x3 i = named(body->GetI() - named(h * c, ".remove"), ".iI");
    const Matrix3x3 m = named(Matrix(mass, zero, zero, zero, mass, zero, zero, zero, mass), ".iM");
    return ArticulatedInertia(h, i, m);
}

Matrix3x3 VEQDynArticulatedInertiaFunction::GetH() const {
    // The positions 0, 1 and 2 here and in GetI and GetM follow the order h, i, m in which
    // ArticulatedInertia passes its arguments, so they have to change together.
    if (GetOperation() == eCompositeArticulatedInertia) return GetTypedArgument<VEQDynMatrix3x3Function>(0);
    return CreateOperatorNode(Operation::ArticulatedInertiaH(), ArticulatedBody::Cast(this));
}
Matrix3x3 VEQDynArticulatedInertiaFunction::GetI() const {
    if (GetOperation() == eCompositeArticulatedInertia) return GetTypedArgument<VEQDynMatrix3x3Function>(1);
    return CreateOperatorNode(Operation::ArticulatedInertiaI(), ArticulatedBody::Cast(this));
}
Matrix3x3 VEQDynArticulatedInertiaFunction::GetM() const {
    if (GetOperation() == eCompositeArticulatedInertia) return GetTypedArgument<VEQDynMatrix3x3Function>(2);
    return CreateOperatorNode(Operation::ArticulatedInertiaM(), ArticulatedBody::Cast(this));
}
VEQDynFunctionPtr<VEQDynMatrixFunction> VEQDynArticulatedInertiaFunction::AsMatrix() const {
    // The matrix starts with I, although H is the first argument of the node. The lower left block
    // is not stored and is made from H.
    if (GetOperation() == eCompositeArticulatedInertia) return Matrix(GetI(), GetH(), Transpose(GetH()), GetM());
    return CreateOperatorNode(Operation::ArticulatedInertiaAsMatrix(), ArticulatedBody::Cast(this));
}
