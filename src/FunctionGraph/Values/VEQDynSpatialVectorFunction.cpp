/*
 * Makes and combines graph nodes for six-dimensional motions and forces, each with an angular part
 * w, a linear part v and a kind. SpatialVector joins two parts and GetW and GetV take them out
 * again; each looks for the other's node first, so that joining and splitting cancel. The
 * ProductValue overloads compute products with numbers, rotations and placements, while the
 * DifferentiateProduct overloads apply the product rule for placements and bodies. Derivatives are
 * again built from these functions, and the kind passes through them.
 */
#include "FunctionGraph/Values/VEQDynSpatialVectorFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"
#include "FunctionGraph/Values/VEQDynInertiaFunction.h"
#include "FunctionGraph/Values/VEQDynMatrixFunction.h"
#include "FunctionGraph/Values/VEQDynPlacementFunction.h"
#include "FunctionGraph/Values/VEQDynVectorFunction.h"

using Real = VEQDynFunctionPtr<VEQDynRealFunction>;
using ThreeVector = VEQDynFunctionPtr<VEQDynVector3Function>;
using Matrix3x3 = VEQDynFunctionPtr<VEQDynMatrix3x3Function>;
using Frame = VEQDynFunctionPtr<VEQDynPlacementFunction>;
using Body = VEQDynFunctionPtr<VEQDynInertiaFunction>;
using SixVector = VEQDynFunctionPtr<VEQDynSpatialVectorFunction>;
using Kind = VEQDynRRSpatialVector::Type;

VEQDynRRSpatialVector ProductValue(double s, const VEQDynRRSpatialVector& x) {
    return x * s;
}
VEQDynRRSpatialVector ProductValue(const VEQTYV3x3Matrix& r, const VEQDynRRSpatialVector& x) {
    return VEQDynRRSpatialVector::ApplyRotation(r, x);
}
VEQDynRRSpatialVector ProductValue(const VEQTYVTransformation& t, const VEQDynRRSpatialVector& x) {
    return VEQDynRRSpatialVector::ApplyPlacement(t, x);
}

// A placement turns a vector, y = R x, and moves it to another origin, y + (0; t) × y.
SixVector DifferentiateProduct(const Frame& a, const SixVector& x, const Frame& da, const SixVector& dx) {
    // Packs a translation as the motion (0; t). It has to be a motion, since it stands on the left
    // of Cross, whose right side may be a motion or a force.
    const auto slide = [](const ThreeVector& t) {
        return SpatialVector(t->CreateZero(), t, VEQDynRRSpatialVector::eMotion);
    };
    // In this function da carries the rates of change R' and t', so its rotation part is the
    // derivative of a matrix and not itself a rotation.
    const SixVector y = a.GetRotation() * x;
    const SixVector dy = da.GetRotation() * x + a.GetRotation() * dx;
    // The derivative of y + (0; t) × y has three terms. If only the translation varies, dy is 0
    // and just the last one, (0; t') × y, remains.
    return dy + Cross(slide(a.GetTranslation()), dy) + Cross(slide(da.GetTranslation()), y);
}
// A body with the motion (ω; v) has the momentum p = m (v + ω × c) and, about the origin, the angular one I ω + c × p.
SixVector DifferentiateProduct(const Body& a, const SixVector& x, const Body& da, const SixVector& dx) {
    const ThreeVector c = a->GetCoG(), dc = da->GetCoG();
    const ThreeVector w = x->GetW(), dw = dx->GetW();
    // This v is the velocity of the center of gravity, not the linear part of x. The parentheses
    // are needed: ^ binds more weakly than +, so without them the sum would be formed before the
    // cross product.
    const ThreeVector v = x->GetV() + (w ^ c), dv = dx->GetV() + (dw ^ c) + (w ^ dc);
    // For m = 2, c = (1, 0, 0), ω = (0, 0, 3) and no linear part, v is (0, 3, 0), p is (0, 6, 0),
    // and c × p adds (0, 0, 6) to the angular momentum.
    const ThreeVector p = a->GetM() * v, dp = da->GetM() * v + a->GetM() * dv;
    // Product rule on I ω + c × p, term by term. The angular momentum goes first and dp second,
    // and the result is a force whatever the kind of x.
    return SpatialVector(da->GetI() * w + a->GetI() * dw + (dc ^ p) + (c ^ dp), dp, VEQDynRRSpatialVector::eForce);
}

template class VEQDynTypedFunction<VEQDynSpatialVectorFunction, VEQDynRRSpatialVector, eSpatialVector>;

namespace Operation {

struct WVSpatialVector : Rule<eWVSpatialVector, SpatialVector, Vector3, Vector3> {
    Kind kind;

    explicit WVSpatialVector(Kind k) : kind(k) {}
    // The kind belongs to the key because equal parts make different vectors as a motion and as a
    // force.
    auto Key() const { return std::tuple(int{kind}); }
    VEQDynRRSpatialVector Value(const VEQTYV3Vector& w, const VEQTYV3Vector& v) const { return {w, v, kind}; }
    Ptr<SpatialVector> Derivative(const Ptr<SpatialVector>&, const Ptr<Vector3>&, const Ptr<Vector3>&,
                                  const Ptr<Vector3>& dw, const Ptr<Vector3>& dv) const {
        // Joining is linear, so each part is differentiated by itself and the kind is kept. The
        // leading :: reaches the function, as the plain name is a type in this namespace.
        return ::SpatialVector(dw, dv, kind);
    }
};

struct W : Rule<eW, Vector3, SpatialVector> {
    static VEQTYV3Vector Value(const VEQDynRRSpatialVector& x) { return x.GetW(); }
    static Ptr<Vector3> Derivative(const Ptr<Vector3>&, const Ptr<SpatialVector>&, const Ptr<SpatialVector>& dx) {
        return dx->GetW();
    }
    // Goes through GetW, so a new argument that was joined from parts hands out its part without a
    // further node.
    static Ptr<Vector3> Rebuild(const Ptr<SpatialVector>& x) { return x->GetW(); }
};

struct V : Rule<eV, Vector3, SpatialVector> {
    static VEQTYV3Vector Value(const VEQDynRRSpatialVector& x) { return x.GetV(); }
    static Ptr<Vector3> Derivative(const Ptr<Vector3>&, const Ptr<SpatialVector>&, const Ptr<SpatialVector>& dx) {
        return dx->GetV();
    }
    static Ptr<Vector3> Rebuild(const Ptr<SpatialVector>& x) { return x->GetV(); }
};

struct Cross : Rule<eCross, SpatialVector, SpatialVector, SpatialVector> {
    using P = const Ptr<SpatialVector>&;
    static VEQDynRRSpatialVector Value(const VEQDynRRSpatialVector& a, const VEQDynRRSpatialVector& b) {
        return a.Cross(b);
    }
    // The order of the factors must stay, since swapping them changes the result. If a is
    // constant, the first term shrinks to a zero of the kind of b.
    static Ptr<SpatialVector> Derivative(P, P a, P b, P da, P db) { return ::Cross(da, b) + ::Cross(a, db); }
    static Ptr<SpatialVector> Rebuild(P a, P b) { return ::Cross(a, b); }
};

}  // namespace Operation

SixVector Constant(VEQDynFunctionFactory& factory, const VEQDynRRSpatialVector& value) {
    return CreateConstantNode<VEQDynSpatialVectorFunction>(factory, value);
}

SixVector SpatialVector(const ThreeVector& w, const ThreeVector& v, Kind type) {
    // The parts of one vector are that vector.
    if (w->GetOperation() == eW && v->GetOperation() == eV && &w->Argument(0) == &v->Argument(0)) {
        const SixVector whole = SixVector::Cast(&w->Argument(0));
        // The parts of a force that are asked for as a motion must not give back the force, so the
        // kind has to agree; otherwise a new node is made.
        if (whole->GetResult().GetType() == type) return whole;
    }
    return CreateOperatorNode(Operation::WVSpatialVector(type), w, v);
}
SixVector SpatialVector(const Real& wx, const Real& wy, const Real& wz, const Real& vx, const Real& vy, const Real& vz,
                        Kind type) {
    return SpatialVector(Vector3(wx, wy, wz), Vector3(vx, vy, vz), type);
}
SixVector SpatialVector(const VEQDynFunctionPtr<VEQDynVectorFunction>& x, Kind type, bool isLinearFirst) {
    // The offsets 3 and 0 trade places: with the linear part first, the angular part is read from
    // entry 3 on.
    return SpatialVector(Vector3(x, isLinearFirst ? 3 : 0), Vector3(x, isLinearFirst ? 0 : 3), type);
}
SixVector SpatialVector(const VEQDynFunctionPtr<VEQDynMatrixFunction>& column, Kind type) {
    // Returns before any entry is read, so the column may be anything here.
    if (type == VEQDynRRSpatialVector::eNoType) return Constant(column->GetFactory(), VEQDynRRSpatialVector());
    const ThreeVector first = Vector3(column(0, 0), column(1, 0), column(2, 0));
    const ThreeVector second = Vector3(column(3, 0), column(4, 0), column(5, 0));
    const bool isForce = type == VEQDynRRSpatialVector::eForce;
    // Rows holding 1 to 6 become w = (4, 5, 6) and v = (1, 2, 3) for a force, but w = (1, 2, 3)
    // and v = (4, 5, 6) for a motion.
    return isForce ? SpatialVector(second, first, type) : SpatialVector(first, second, type);
}

SixVector Cross(const SixVector& a, const SixVector& b) {
    // A vector crossed with itself is zero, as is a zero factor. The zero is made from b because
    // the result has the kind of b, not that of a.
    if (a->IsZero() || a.Is(b)) return b->CreateZero();
    if (b->IsZero()) return b;
    return CreateOperatorNode(Operation::Cross(), a, b);
}

ThreeVector VEQDynSpatialVectorFunction::GetW() const {
    // Returns the stored argument; a splitting node is made only for a vector that came about in
    // another way, such as a product or a variable.
    if (GetOperation() == eWVSpatialVector) return GetTypedArgument<VEQDynVector3Function>(0);
    return CreateOperatorNode(Operation::W(), SixVector::Cast(this));
}
ThreeVector VEQDynSpatialVectorFunction::GetV() const {
    if (GetOperation() == eWVSpatialVector) return GetTypedArgument<VEQDynVector3Function>(1);
    return CreateOperatorNode(Operation::V(), SixVector::Cast(this));
}
SixVector VEQDynSpatialVectorFunction::Cross(const SixVector& x) const {
    // The :: is required, because inside the class the plain name finds this member and not the
    // free function.
    return ::Cross(SixVector::Cast(this), x);
}
