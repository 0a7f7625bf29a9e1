/*
 * Lets a place on a skin move and be evaluated inside the graph. GetClosePoint makes a node that
 * shifts a place by du and dv, and EvalOnSkin makes one that turns a place into its point and
 * partial derivatives. Differentiating a place gives the pair of parameter changes, and the
 * evaluator takes that pair to apply the chain rule to its six vectors. Both rules define
 * Differentiate themselves, since the derivative of a place is not a place.
 */
#include "FunctionGraph/Values/VEQDynSkinParamFunction.h"

#include <limits>

#include "FunctionGraph/VEQDynBasicOperations.h"
#include "Shapes/Curves/VEQDynSkin.h"

template class VEQDynTypedFunction<VEQDynSkinParamFunction, VEQDynSkinPlace, eSkinParam>;

namespace Operation {

using SkinParam = VEQDynSkinParamFunction;

struct SkinParamGetClosePoint : Rule<eSkinParamGetClosePoint, SkinParam, SkinParam, Real, Real> {
    const VEQDynSkin* skin;
    VEQCSStopCommand stopCommand;

    SkinParamGetClosePoint(const VEQDynSkin* s, VEQCSStopCommand command) : skin(s), stopCommand(command) {}
    // The skin counts by its address, so two skins with equal contents are still different ones
    // here.
    auto Key() const { return std::tuple(static_cast<const void*>(skin), int{stopCommand}); }
    VEQDynSkinPlace Value(const VEQDynSkinPlace& start, double du, double dv) const {
        // A null place stays null through any chain of moves, and the skin is not asked.
        return start ? skin->GetClosePoint(*start, du, dv, stopCommand) : nullptr;
    }
    static Ptr<VEQDynFunction> Differentiate(const Ptr<SkinParam>& self, const Ptr<VEQDynRealVariableFunction>& x) {
        const auto start = self->GetTypedArgument<SkinParam>(0)->Differentiate(x);
        // Changes add up: if the start moves by (1, 0) per unit of x and the du argument grows by
        // 2, the result is (3, 0).
        const auto du = First(start) + self->GetTypedArgument<Real>(1)->Differentiate(x);
        const auto dv = Second(start) + self->GetTypedArgument<Real>(2)->Differentiate(x);
        // Null stands for no change, and no pair node is made.
        return du->IsZero() && dv->IsZero() ? nullptr : Ptr<VEQDynFunction>(MakePair(du, dv));
    }
};

struct SkinEvaluator : Rule<eSkinEvaluator, SkinParam::SkinPoint, SkinParam> {
    const VEQDynSkin* skin;

    explicit SkinEvaluator(const VEQDynSkin* s) : skin(s) {}
    auto Key() const { return std::tuple(static_cast<const void*>(skin)); }
    SkinParam::SkinPoint::ValueType Value(const VEQDynSkinPlace& place) const {
        if (place) {
            // The order 2 asks for second derivatives as well. The sequence in the return fixes
            // the tuple indices used by Differentiate: 0 point, 1 u, 2 v, 3 uu, 4 uv, 5 vv.
            const VEQDynSkin::Point p = skin->Evaluate(*place, 2);
            return {p.point, p.du, p.dv, p.duu, p.duv, p.dvv};
        }
        // Off the surface there is no point. A skin without a surface is a point in the origin.
        const double c = skin->GetUserSkin() ? std::numeric_limits<double>::quiet_NaN() : 0.0;
        const VEQTYV3Vector v(c, c, c);
        return {v, v, v, v, v, v};
    }
    Ptr<VEQDynFunction> Differentiate(const Ptr<SkinParam::SkinPoint>& self,
                                      const Ptr<VEQDynRealVariableFunction>& x) const {
        const auto place = self->GetTypedArgument<SkinParam>(0);
        const auto change = place->Differentiate(x);
        // Leaves before the four neighbouring places below are created, which a fixed place does
        // not need.
        if (change->IsZero()) return nullptr;
        // Chain rule for one vector: its derivative by x is du/dx times its u derivative plus
        // dv/dx times its v derivative.
        const auto along = [du = First(change), dv = Second(change)](const Ptr<Vector3>& byU, const Ptr<Vector3>& byV) {
            return du * byU + dv * byV;
        };
        // The host gives no third derivatives: central differences take their place.
        constexpr double h = 1e-6;
        // Evaluates the skin a small constant step away from the place. These are graph nodes, not
        // numbers, so they follow the place when it moves.
        const auto beside = [&](double u, double v) {
            VEQDynFunctionFactory& f = self->GetFactory();
            return place->GetClosePoint(*skin, Constant(f, u), Constant(f, v), eStopAtBoundary)->EvalOnSkin(*skin);
        };
        const auto afterU = beside(h, 0), beforeU = beside(-h, 0), afterV = beside(0, h), beforeV = beside(0, -h);
        const auto alongThird = [&](int i) {
            const auto part = [i](const auto& point) { return Ptr<Vector3>::Cast(point->GetElement(i)); };
            // The two samples lie 2h apart, so their difference is divided by 2h, a factor of
            // 500000 for this h.
            return 0.5 / h * along(part(afterU) - part(beforeU), part(afterV) - part(beforeV));
        };
        // Each element uses the next higher order: the point takes u and v, the u derivative takes
        // uu and uv, the v derivative takes uv and vv. The mixed element 4 thus serves twice. The
        // last three would need third derivatives.
        return MakeTuple(along(TupleGet<1>(self), TupleGet<2>(self)), along(TupleGet<3>(self), TupleGet<4>(self)),
                         along(TupleGet<4>(self), TupleGet<5>(self)), alongThird(3), alongThird(4), alongThird(5));
    }
};

}  // namespace Operation

using Real = VEQDynFunctionPtr<VEQDynRealFunction>;
using Place = VEQDynFunctionPtr<VEQDynSkinParamFunction>;

VEQDynFunctionPtr<VEQDynSkinParamFunction::SkinPoint> VEQDynSkinParamFunction::EvalOnSkin(
    const VEQDynSkin& skin) const {
    return CreateOperatorNode(Operation::SkinEvaluator(&skin), Place::Cast(this));
}
Place VEQDynSkinParamFunction::GetClosePoint(const VEQDynSkin& skin, const Real& du, const Real& dv,
                                             VEQCSStopCommand stopCommand) const {
    return CreateOperatorNode(Operation::SkinParamGetClosePoint(&skin, stopCommand), Place::Cast(this), du, dv);
}

VEQDynFunctionPtr<VEQDynSkinParamFunction::Change> VEQDynSkinParamFunction::Differentiate(
    const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const {
    // The general result can be cast because a moved place yields a pair and DoCreateZero yields a
    // constant of the same type.
    return VEQDynFunctionPtr<Change>::Cast(VEQDynFunction::Differentiate(x));
}
Place VEQDynSkinParamFunction::CreateZero() const {
    // The return type asks for a place, so this gives the place itself; the zero change comes from
    // DoCreateZero.
    return Place::Cast(this);
}
VEQDynFunctionPtr<VEQDynFunction> VEQDynSkinParamFunction::DoCreateZero() const {
    // The type is Change and not a place, so that First and Second can take it apart like any
    // other derivative.
    return CreateConstantNode<Change>(GetFactory(), {});
}
VEQDynFunctionPtr<VEQDynFunction> VEQDynSkinParamFunction::DoCreateOne() const {
    return Place::Cast(this);
}
VEQDynFunctionPtr<VEQDynFunction> VEQDynSkinParamFunction::DoCreateConstant() const {
    return Place::Cast(this);
}

// The value may be null; evaluating it then gives NaN, or zeros on a skin without a surface.
VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynSkinParamFunction>> CreateSkinParamVariable(
    VEQDynFunctionFactory& factory, const VEQDynSkinPlace& value) {
    return CreateVariableNode<VEQDynVariableFunction<VEQDynSkinParamFunction>>(factory, value);
}
