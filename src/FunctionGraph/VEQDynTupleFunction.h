#pragma once

#include <tuple>

#include "FunctionGraph/VEQDynTypedFunction.h"

template <class... V>
std::tuple<V...> ZeroLike(const std::tuple<V...>& t) {
    return std::apply([](const V&... v) { return std::tuple<V...>(ZeroLike(v)...); }, t);
}
template <class... V>
int Compare(const std::tuple<V...>& a, const std::tuple<V...>& b) {
    return [&]<std::size_t... i>(std::index_sequence<i...>) {
        int order = 0;
        ((order = order ? order : Compare(std::get<i>(a), std::get<i>(b))), ...);
        return order;
    }
    (std::index_sequence_for<V...>());
}
template <class... V>
std::uint64_t HashValue(const std::tuple<V...>& t) {
    std::uint64_t hash = 0;
    std::apply([&hash](const V&... v) { ((hash = CombineHashes(hash, HashValue(v))), ...); }, t);
    return hash;
}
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
