/*
 * Gathers element functions into one function whose value is an array, and reads single elements
 * back out. Make adds the gathering node; GetElement goes the other way and adds a node only where
 * the array was not gathered from functions. Derivatives are taken element by element along the
 * same two paths.
 */
#include "FunctionGraph/Values/VEQDynArrayFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"
#include "FunctionGraph/Values/VEQDynSpatialVectorFunction.h"

namespace Operation {

template <class T>
using Array = VEQDynArrayFunction<T>;

template <class T>
struct CreateArray : StarRule<eCreateArray, Array<T>, T> {
    static void Value(const VEQDynValues<T>& elements, typename Array<T>::ValueType& array) {
        array.Resize(elements.Size());
        for (int i = 0; i < elements.Size(); ++i)
            array[i] = elements[i];
    }
    static Ptr<Array<T>> Derivative(const Ptr<Array<T>>& self, std::span<const Ptr<T>>,
                                    std::span<const Ptr<T>> derivatives) {
        // The factory comes from the array itself, because an empty array has no element to ask
        // for one.
        return CreateStarOperatorNode(self->GetFactory(), CreateArray(), derivatives);
    }
};

template <class T>
struct ArrayGet : Rule<eArrayGet, T, Array<T>> {
    int index;

    explicit ArrayGet(int i) : index(i) {}
    // Elements 0 and 1 of one array have the same argument, so the index has to tell the two
    // operations apart.
    auto Key() const { return std::tuple(index); }
    const typename T::ValueType& Value(const typename Array<T>::ValueType& a) const { return a[index]; }
    Ptr<T> Derivative(const Ptr<T>&, const Ptr<Array<T>>&, const Ptr<Array<T>>& da) const {
        // Goes through GetElement, so a derivative gathered from functions yields its element
        // directly. The leading :: is needed because the bare name means this struct here.
        return ::ArrayGet(da, index);
    }
    Ptr<T> Rebuild(const Ptr<Array<T>>& a) const { return ::ArrayGet(a, index); }
};

}  // namespace Operation

template <class T>
VEQDynFunctionPtr<VEQDynArrayFunction<T>> VEQDynArrayFunction<T>::Make(
    VEQDynFunctionFactory& factory, const VEQTYVArray<VEQDynFunctionPtr<T>>& elements) {
    const std::span functions(elements.GetBuffer(), elements.Size());
    return CreateStarOperatorNode(factory, Operation::CreateArray<T>(), functions);
}
template <class T>
VEQDynFunctionPtr<T> VEQDynArrayFunction<T>::GetElement(int i) const {
    if (this->GetOperation() == eCreateArray) return this->template GetTypedArgument<T>(i);
    return CreateOperatorNode(Operation::ArrayGet<T>(i), VEQDynFunctionPtr<VEQDynArrayFunction>::Cast(this));
}

using SpatialVectors = VEQDynPairFunction<VEQDynSpatialVectorFunction, VEQDynSpatialVectorFunction>;

// Make and GetElement are defined in this file, so another element type needs its own instances
// here before it links.
template class VEQDynTypedFunction<VEQDynArrayFunction<VEQDynRealFunction>, VEQTYVArray<double>, eArray>;
template class VEQDynTypedFunction<VEQDynArrayFunction<SpatialVectors>, VEQTYVArray<SpatialVectors::ValueType>, eArray>;
template class VEQDynArrayFunction<VEQDynRealFunction>;
template class VEQDynArrayFunction<SpatialVectors>;
