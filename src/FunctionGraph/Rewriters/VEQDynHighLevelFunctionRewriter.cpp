/*
 * Breaks placements, spatial vectors and articulated inertias down into operations on their 3x3
 * matrices and 3-vectors. `Do` first rebuilds a function over its rewritten arguments; the value
 * type of the result then picks a rule, and the operation picks the formula within it. A case
 * without a formula gives back the rebuilt function as it is. The rules read the parts of the
 * arguments and put the new parts together with `Placement`, `SpatialVector` and
 * `ArticulatedInertia`.
 */
#include "FunctionGraph/Rewriters/VEQDynHighLevelFunctionRewriter.h"

#include "FunctionGraph/FunctionDumps.h"
#include "FunctionGraph/Values/VEQDynArticulatedInertiaFunction.h"
#include "FunctionGraph/Values/VEQDynInertiaFunction.h"
#include "FunctionGraph/Values/VEQDynPlacementFunction.h"
#include "FunctionGraph/Values/VEQDynSpatialVectorFunction.h"

namespace {

using Function = VEQDynFunctionPtr<VEQDynFunction>;
using Boolean = VEQDynFunctionPtr<VEQDynBooleanFunction>;
using Real = VEQDynFunctionPtr<VEQDynRealFunction>;
using ThreeVector = VEQDynFunctionPtr<VEQDynVector3Function>;
using Matrix3x3 = VEQDynFunctionPtr<VEQDynMatrix3x3Function>;
using Frame = VEQDynFunctionPtr<VEQDynPlacementFunction>;
using SixVector = VEQDynFunctionPtr<VEQDynSpatialVectorFunction>;
using Body = VEQDynFunctionPtr<VEQDynInertiaFunction>;
using ArticulatedBody = VEQDynFunctionPtr<VEQDynArticulatedInertiaFunction>;
using Kind = VEQDynRRSpatialVector::Type;

template <class Handle>
Handle Argument(const Function& f, int i) {
    return f->GetTypedArgument<typename Handle::Type>(i);
}

Kind KindOf(const SixVector& x) {
    return x->GetResult().GetType();
}
SixVector ZeroOf(const SixVector& x) {
    return Constant(x->GetFactory(), VEQDynRRSpatialVector(KindOf(x)));
}

Function RewritePlacement(const Function& f) {
    const Frame x = Argument<Frame>(f, 0), y = Argument<Frame>(f, 1);
    switch (f->GetOperation()) {
        case eProduct:
            // Applying y and then x to a point p gives Rx (Ry p + ty) + tx, so the rotation is Rx
            // Ry and the translation tx + Rx ty. With Rx a quarter turn about z, tx = (1, 0, 0)
            // and ty = (2, 0, 0), the translation is (1, 2, 0).
            return Placement(x.GetRotation() * y.GetRotation(),
                             x.GetTranslation() + x.GetRotation() * y.GetTranslation());
        case eInverse: {
            // Solving q = R p + t for p gives R⁻¹ q − R⁻¹ t; the inverse is built once and serves
            // both parts.
            const Matrix3x3 inverse = Inverse(x.GetRotation());
            return Placement(inverse, -(inverse * x.GetTranslation()));
        }
        case eIfThenElse: {
            // Argument 0 is the condition here, so the two placements are arguments 1 and 2, and x
            // is not used.
            const Boolean condition = Argument<Boolean>(f, 0);
            const Frame a = y, b = Argument<Frame>(f, 2);
            return Placement(IfThenElse(condition, a.GetRotation(), b.GetRotation()),
                             IfThenElse(condition, a.GetTranslation(), b.GetTranslation()));
        }
        default:
            return f;
    }
}

/// What a number, a rotation, a placement or an inertia makes of a spatial vector.
Function RewriteSpatialProduct(const Function& f) {
    const SixVector y = Argument<SixVector>(f, 1);
    const ThreeVector w = y->GetW(), v = y->GetV();
    const Kind kind = KindOf(y);
    switch (f->Argument(0).GetType()) {
        case eReal: {
            const Real s = Argument<Real>(f, 0);
            return SpatialVector(s * w, s * v, kind);
        }
        case eMatrix3x3: {
            const Matrix3x3 r = Argument<Matrix3x3>(f, 0);
            return kind == VEQDynRRSpatialVector::eNoType ? ZeroOf(y) : SpatialVector(r * w, r * v, kind);
        }
        case ePlacement: {
            const Frame x = Argument<Frame>(f, 0);
            const ThreeVector t = x.GetTranslation(), rw = x.GetRotation() * w, rv = x.GetRotation() * v;
            // A motion has its linear part shifted by the turned angular part, a force its angular
            // part by the turned linear part. For a force with w = 0 and v = (0, 1, 0), no
            // rotation and t = (1, 0, 0), the new w is (0, 0, 1).
            if (kind == VEQDynRRSpatialVector::eMotion) return SpatialVector(rw, rv + (t ^ rw), kind);
            if (kind == VEQDynRRSpatialVector::eForce) return SpatialVector(rw + (t ^ rv), rv, kind);
            return ZeroOf(y);
        }
        case eInertia: {
            const Body body = Argument<Body>(f, 0);
            const Real m = body->GetM();
            const Matrix3x3 c = S(body->GetCoG()), mc = m * c;
            // An inertia makes a force of a motion, so the kind of the result is fixed here and
            // not taken from y.
            return SpatialVector((body->GetI() - mc * c) * w + mc * v, m * v - mc * w, VEQDynRRSpatialVector::eForce);
        }
        default:
            return f;
    }
}

Function RewriteCross(const SixVector& x, const SixVector& y) {
    const ThreeVector w = x->GetW(), v = x->GetV(), yw = y->GetW(), yv = y->GetV();
    switch (KindOf(y)) {
        case VEQDynRRSpatialVector::eMotion:
            // A motion crossed with itself gives zero: w × w vanishes, and w × v + v × w cancels.
            return SpatialVector(w ^ yw, (w ^ yv) + (v ^ yw), VEQDynRRSpatialVector::eMotion);
        case VEQDynRRSpatialVector::eForce:
            return SpatialVector((w ^ yw) + (v ^ yv), w ^ yv, VEQDynRRSpatialVector::eForce);
        default:
            return ZeroOf(x);
    }
}

Function RewriteSpatialVector(const Function& f) {
    const SixVector x = Argument<SixVector>(f, 0), y = Argument<SixVector>(f, 1);
    switch (f->GetOperation()) {
        case eProduct:
            return RewriteSpatialProduct(f);
        case eSum:
            // The sum takes its kind from x, without comparing it with that of y.
            return SpatialVector(x->GetW() + y->GetW(), x->GetV() + y->GetV(), KindOf(x));
        case eMinus:
            return SpatialVector(-x->GetW(), -x->GetV(), KindOf(x));
        case eCross:
            return RewriteCross(x, y);
        case eIfThenElse: {
            const Boolean condition = Argument<Boolean>(f, 0);
            const SixVector a = y, b = Argument<SixVector>(f, 2);
            // The kind comes from the choice itself, because argument 0 is the condition and x
            // cannot tell it.
            return SpatialVector(IfThenElse(condition, a->GetW(), b->GetW()),
                                 IfThenElse(condition, a->GetV(), b->GetV()), KindOf(SixVector::Cast(f)));
        }
        default:
            return f;
    }
}

/// The inertia of the parent frame in the local frame of the placement.
Function MoveInertia(const Frame& x, const ArticulatedBody& a) {
    const Matrix3x3 r = x.GetRotation(), inverse = Inverse(r);
    const Matrix3x3 p = S(-inverse * x.GetTranslation());
    const Matrix3x3 m = r * a->GetM() * inverse;
    const Matrix3x3 g = inverse * a->GetH() * r;
    const Matrix3x3 h = g + p * m;
    const Matrix3x3 i = inverse * a->GetI() * r + p * Transpose(g) - h * p;
    const auto name = [](const Matrix3x3& part, const char* text) {
        // A part may be a function that already has a name given by the user, which must not be
        // overwritten.
        if (!part->GetNameSetByUser()) part->SetName(text);
    };
    name(p, "NewRx");
    name(h, "NewH");
    name(i, "NewI");
    name(m, "NewM");
    return ArticulatedInertia(h, i, m);
}

Function RewriteArticulatedInertia(const Function& f) {
    const ArticulatedBody x = Argument<ArticulatedBody>(f, 0), y = Argument<ArticulatedBody>(f, 1);
    switch (f->GetOperation()) {
        case eProduct:
            // Argument 0 of a product is a placement, so it is read again with its own type and x
            // is not used.
            return MoveInertia(Argument<Frame>(f, 0), y);
        case eSum:
            return ArticulatedInertia(x->GetH() + y->GetH(), x->GetI() + y->GetI(), x->GetM() + y->GetM());
        case eMinus:
            return ArticulatedInertia(-x->GetH(), -x->GetI(), -x->GetM());
        default:
            return f;
    }
}

// The type that counts is that of the result: the product of an inertia and a motion lands in the
// rule for spatial vectors, as it is a force.
Function RewriteByType(const Function& f) {
    switch (f->GetType()) {
        case ePlacement:
            return RewritePlacement(f);
        case eSpatialVector:
            return RewriteSpatialVector(f);
        case eArticulatedInertia:
            return RewriteArticulatedInertia(f);
        default:
            return f;  // a rotation or translation has taken itself from its rewritten placement
    }
}

}  // namespace

Function VEQDynHighLevelFunctionRewriter::Do(Function function) {
    // `Rewrite` comes first, because the rules read the parts of the arguments and these must be
    // the rewritten ones.
    const Function rewritten = RewriteByType(function->Rewrite(*this));
    if (trace_) {
        TraceFunction("Before Rewrite", function);
        TraceFunction("After Rewrite", rewritten);
    }
    return rewritten;
}
