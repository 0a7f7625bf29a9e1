#pragma once

#include "FunctionGraph/VEQDynFunctions.h"
#include "Numerics/VEQDynMathDenseVector.h"
#include "Support/VEQTYVArray.h"

inline VEQDynMathDenseVector ZeroLike(const VEQDynMathDenseVector& v) {
    return VEQDynMathDenseVector(v.GetSize());
}
inline std::uint64_t HashValue(const VEQDynMathDenseVector& v) {
    return HashNumbers(v.GetBuffer(), v.GetSize());
}

/// Function whose value is a vector of any length, for what `VEQDynVectorFunction` cannot hold.
class VEQDynMathDenseVectorFunction
    : public VEQDynTypedFunction<VEQDynMathDenseVectorFunction, VEQDynMathDenseVector, eMathDenseVector> {
public:
    int GetN() const { return GetResult().GetSize(); }
    /// Component i; that of a vector made from components is the one it was made from.
    VEQDynFunctionPtr<VEQDynRealFunction> operator[](int i) const;
    /// The component whose number is the selector's value: of a vector with one alternative per formulation, the one
    /// in force.
    VEQDynFunctionPtr<VEQDynRealFunction> operator[](
        const VEQDynFunctionPtr<VEQDynDAEFormulationEnumFunction>& selector) const;

    /// A word in place of the numbers.
    void PrintResult(VEQTYVStream& stream) const override;

protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

extern template class VEQDynTypedFunction<VEQDynMathDenseVectorFunction, VEQDynMathDenseVector, eMathDenseVector>;

VEQDynFunctionPtr<VEQDynMathDenseVectorFunction> Constant(VEQDynFunctionFactory& factory,
                                                          const VEQDynMathDenseVector& value);
/// From its components, one at least.
VEQDynFunctionPtr<VEQDynMathDenseVectorFunction> MathDenseVector(
    const VEQTYVArray<VEQDynFunctionPtr<VEQDynRealFunction>>& components);
template <VEQDynReal... Components>
requires(sizeof...(Components) >= 1) VEQDynFunctionPtr<VEQDynMathDenseVectorFunction> MathDenseVector(
    const VEQDynFunctionPtr<Components>&... components) {
    VEQTYVArray<VEQDynFunctionPtr<VEQDynRealFunction>> list;
    (list.Append(components), ...);
    return MathDenseVector(list);
}
