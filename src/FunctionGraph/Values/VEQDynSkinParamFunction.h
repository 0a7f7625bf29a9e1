#pragma once

#include <TYVDynamics/TYVDynSkinInterface.h>

#include "FunctionGraph/Values/VEQDynPairFunction.h"
#include "FunctionGraph/Values/VEQDynTupleFunction.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"
#include "Support/VEQDynClonablePtr.h"

class VEQDynSkin;

/// A place on a skin; null when the host found none.
using VEQDynSkinPlace = VEQDynClonablePtr<TYVDynSkinParam>;

// Hosts cannot compare places, so each object counts as another place.
inline int Compare(const VEQDynSkinPlace& a, const VEQDynSkinPlace& b) {
    return Compare(static_cast<const void*>(a.Get()), static_cast<const void*>(b.Get()));
}
inline std::uint64_t HashValue(const VEQDynSkinPlace& p) {
    return HashValue(static_cast<const void*>(p.Get()));
}
inline VEQDynSkinPlace ZeroLike(const VEQDynSkinPlace&) {
    return {};
}
inline VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynSkinPlace&) {
    return stream << "SkinParam";
}

/// Function whose value is a place on a skin. It has no numbers in the graph, and its derivative is the pair
/// (du/dx, dv/dx) of the changes of the skin's parameters. It is its own constant.
class VEQDynSkinParamFunction : public VEQDynTypedFunction<VEQDynSkinParamFunction, VEQDynSkinPlace, eSkinParam> {
public:
    using Change = VEQDynPairFunction<VEQDynRealFunction, VEQDynRealFunction>;
    /// The point and its derivatives by u, v, uu, uv and vv, in the skin's frame.
    using SkinPoint = VEQDynTupleFunction<VEQDynVector3Function, VEQDynVector3Function, VEQDynVector3Function,
                                          VEQDynVector3Function, VEQDynVector3Function, VEQDynVector3Function>;

    // The skin must outlive the functions made here.
    VEQDynFunctionPtr<SkinPoint> EvalOnSkin(const VEQDynSkin& skin) const;
    /// The place reached from this one when the skin's parameters change by du and dv.
    VEQDynFunctionPtr<VEQDynSkinParamFunction> GetClosePoint(const VEQDynSkin& skin,
                                                             const VEQDynFunctionPtr<VEQDynRealFunction>& du,
                                                             const VEQDynFunctionPtr<VEQDynRealFunction>& dv,
                                                             VEQCSStopCommand stopCommand) const;

    VEQDynFunctionPtr<Change> Differentiate(const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const;
    VEQDynFunctionPtr<VEQDynSkinParamFunction> CreateZero() const;

protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;

private:
    /// The zero that derivatives need: no change.
    VEQDynFunctionPtr<VEQDynFunction> DoCreateZero() const override;
    VEQDynFunctionPtr<VEQDynFunction> DoCreateOne() const override;
    VEQDynFunctionPtr<VEQDynFunction> DoCreateConstant() const override;
};

extern template class VEQDynTypedFunction<VEQDynSkinParamFunction, VEQDynSkinPlace, eSkinParam>;

/// A variable that no derivative can be taken by.
VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynSkinParamFunction>> CreateSkinParamVariable(
    VEQDynFunctionFactory& factory, const VEQDynSkinPlace& value);
