#pragma once

#include <tuple>

#include "FunctionGraph/VEQDynTypedFunction.h"

/// Tuples print nothing; their elements do.
template <class... V>
VEQTYVStream& operator<<(VEQTYVStream& stream, const std::tuple<V...>&) {
    return stream;
}

/// Function with several results: the point of a curve and its derivatives, or of a skin (four and six vectors), or the
/// matrices of a joint (three). The .cpp makes these instances.
template <class... T>
class VEQDynTupleFunction
    : public VEQDynTypedFunction<VEQDynTupleFunction<T...>, std::tuple<typename T::ValueType...>, eTuple> {
public:
    static VEQDynFunctionPtr<VEQDynTupleFunction> Make(const VEQDynFunctionPtr<T>&... elements);
    /// Element i; that of a tuple made from functions is the one it was made from. `TupleGet` gives it its type.
    VEQDynFunctionPtr<VEQDynFunction> GetElement(int i) const;

protected:
    using Base = VEQDynTypedFunction<VEQDynTupleFunction, std::tuple<typename T::ValueType...>, eTuple>;
    using Base::Base;
};

template <class... T>
auto MakeTuple(const VEQDynFunctionPtr<T>&... elements) {
    return VEQDynTupleFunction<typename T::TypedFunction...>::Make(elements...);
}
template <int i, class... T>
auto TupleGet(const VEQDynFunctionPtr<VEQDynTupleFunction<T...>>& tuple) {
    return VEQDynFunctionPtr<std::tuple_element_t<i, std::tuple<T...>>>::Cast(tuple->GetElement(i));
}
template <class... V>
auto Constant(VEQDynFunctionFactory& factory, const std::tuple<V...>& value) {
    return std::apply([&](const V&... v) { return MakeTuple(Constant(factory, v)...)->CreateConstant(); }, value);
}
