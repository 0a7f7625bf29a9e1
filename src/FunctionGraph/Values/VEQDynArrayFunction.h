/*
 * Lets arrays serve as values in the function graph and declares the functions that have them.
 * ZeroLike, Compare, HashValue and the stream operator go through the elements with the rules of
 * the element type. CreateArray, ArrayGet and Constant are thin helpers that end in Make and
 * GetElement.
 */
#pragma once

#include "FunctionGraph/Values/VEQDynPairFunction.h"
#include "Support/VEQTYVArray.h"

template <class V>
VEQTYVArray<V> ZeroLike(const VEQTYVArray<V>& a) {
    // The zero keeps the length, so [3, 4] gives [0, 0]. An empty array would compare unequal to
    // that, and IsZero could not recognise an array of zeros.
    VEQTYVArray<V> zeros;
    for (const V& v : a)
        zeros.Append(ZeroLike(v));
    return zeros;
}
/// Shorter arrays first.
template <class V>
int Compare(const VEQTYVArray<V>& a, const VEQTYVArray<V>& b) {
    // A difference in size also keeps the loop from running, so b is not read past its end: [5]
    // against [1, 2] gives -1 without a look at the 5.
    int order = Compare(a.Size(), b.Size());
    for (int i = 0; i < a.Size() && !order; ++i)
        order = Compare(a[i], b[i]);
    return order;
}
template <class V>
std::uint64_t HashValue(const VEQTYVArray<V>& a) {
    // The size is not mixed in: [0.0] and [0.0, 0.0] both hash to 0, and it is Compare that tells
    // them apart.
    std::uint64_t hash = 0;
    for (const V& v : a)
        hash = CombineHashes(hash, HashValue(v));
    return hash;
}
template <class V>
VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQTYVArray<V>& a) {
    stream << "[";
    for (int i = 0; i < a.Size(); ++i)
        stream << (i ? ", " : "") << a[i];
    return stream << "]";
}

/// Function whose value is an array: of reals, or of pairs of spatial vectors. The .cpp makes these instances.
template <class T>
class VEQDynArrayFunction
    : public VEQDynTypedFunction<VEQDynArrayFunction<T>, VEQTYVArray<typename T::ValueType>, eArray> {
public:
    static VEQDynFunctionPtr<VEQDynArrayFunction> Make(VEQDynFunctionFactory& factory,
                                                       const VEQTYVArray<VEQDynFunctionPtr<T>>& elements);
    /// Element i, which must be there; that of an array made from functions is the one it was made from.
    VEQDynFunctionPtr<T> GetElement(int i) const;

protected:
    using Base = VEQDynTypedFunction<VEQDynArrayFunction, VEQTYVArray<typename T::ValueType>, eArray>;
    using Base::Base;
};

template <class T>
VEQDynFunctionPtr<VEQDynArrayFunction<T>> CreateArray(VEQDynFunctionFactory& factory,
                                                      const VEQTYVArray<VEQDynFunctionPtr<T>>& elements) {
    return VEQDynArrayFunction<T>::Make(factory, elements);
}
template <class T>
VEQDynFunctionPtr<T> ArrayGet(const VEQDynFunctionPtr<VEQDynArrayFunction<T>>& array, int i) {
    return array->GetElement(i);
}
template <class V>
auto Constant(VEQDynFunctionFactory& factory, const VEQTYVArray<V>& value) {
    // The call inside decltype is not evaluated, so value[0] is not read and the array may be
    // empty.
    VEQTYVArray<decltype(Constant(factory, value[0]))> elements;
    for (const V& v : value)
        elements.Append(Constant(factory, v));
    return CreateArray(factory, elements)->CreateConstant();
}
