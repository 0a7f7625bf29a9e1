/*
 * Joins several functions into one node whose value is a tuple, and takes single elements out
 * again. Make builds the node; GetElement hands back the argument it was made from, or builds a
 * TupleGet node on a tuple that another operation computes. Derivatives go element by element
 * through the same functions, so an element of a made tuple's derivative comes out without an
 * extra node.
 */
#include "FunctionGraph/Values/VEQDynTupleFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"
#include "FunctionGraph/Values/VEQDynMatrixFunction.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"

namespace Operation {

template <class... T>
using Tuple = VEQDynTupleFunction<T...>;

template <class... T>
struct MakeTuple : Rule<eMakeTuple, Tuple<T...>, T...> {
    static typename Tuple<T...>::ValueType Value(const typename T::ValueType&... v) { return {v...}; }
    static Ptr<Tuple<T...>> Derivative(const Ptr<Tuple<T...>>&, const Ptr<T>&..., const Ptr<T>&... derivatives) {
        return ::MakeTuple(derivatives...);
    }
};

// Each index has an operation of its own: TupleGet<2> is eTupleGet0 + 2. The enumerators for the
// indices in use must therefore follow one another without a gap.
template <int i, class... T>
struct TupleGet
    : Rule<static_cast<VEQDynOperationEnum>(eTupleGet0 + i), std::tuple_element_t<i, std::tuple<T...>>, Tuple<T...>> {
    using Element = std::tuple_element_t<i, std::tuple<T...>>;

    static VEQTYVString Name() { return "TupleGet"; }
    static const typename Element::ValueType& Value(const typename Tuple<T...>::ValueType& t) { return std::get<i>(t); }
    static Ptr<Element> Derivative(const Ptr<Element>&, const Ptr<Tuple<T...>>&, const Ptr<Tuple<T...>>& dt) {
        return ::TupleGet<i>(dt);
    }
    static Ptr<Element> Rebuild(const Ptr<Tuple<T...>>& t) { return ::TupleGet<i>(t); }
};

}  // namespace Operation

template <class... T>
VEQDynFunctionPtr<VEQDynTupleFunction<T...>> VEQDynTupleFunction<T...>::Make(const VEQDynFunctionPtr<T>&... elements) {
    return CreateOperatorNode(Operation::MakeTuple<T...>(), elements...);
}

template <class... T>
VEQDynFunctionPtr<VEQDynFunction> VEQDynTupleFunction<T...>::GetElement(int i) const {
    if (this->GetOperation() == eMakeTuple) return this->GetArgument(i);
    const auto self = VEQDynFunctionPtr<VEQDynTupleFunction>::Cast(this);
    VEQDynFunctionPtr<VEQDynFunction> element;
    // The rule needs its index at compile time, but i is known only at run time, so the fold
    // compares each k with i and builds the node for the match. With i outside the tuple, element
    // stays as constructed.
    [&]<int... k>(std::integer_sequence<int, k...>) {
        ((k == i ? void(element = CreateOperatorNode(Operation::TupleGet<k, T...>(), self)) : void()), ...);
    }
    (std::make_integer_sequence<int, sizeof...(T)>());
    return element;
}

using Point = VEQDynVector3Function;
using CurvePoint = VEQDynTupleFunction<Point, Point, Point, Point>;
using SkinPoint = VEQDynTupleFunction<Point, Point, Point, Point, Point, Point>;
using JointMatrices = VEQDynTupleFunction<VEQDynMatrixFunction, VEQDynMatrixFunction, VEQDynMatrixFunction>;

// Make and GetElement are defined in this .cpp, so a tuple of other types needs its own pair of
// lines here to link.
template class VEQDynTypedFunction<CurvePoint, CurvePoint::ValueType, eTuple>;
template class VEQDynTypedFunction<SkinPoint, SkinPoint::ValueType, eTuple>;
template class VEQDynTypedFunction<JointMatrices, JointMatrices::ValueType, eTuple>;
template class VEQDynTupleFunction<Point, Point, Point, Point>;
template class VEQDynTupleFunction<Point, Point, Point, Point, Point, Point>;
template class VEQDynTupleFunction<VEQDynMatrixFunction, VEQDynMatrixFunction, VEQDynMatrixFunction>;
