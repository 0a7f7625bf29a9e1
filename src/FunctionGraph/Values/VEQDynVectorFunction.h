#pragma once

#include "FunctionGraph/VEQDynFunctions.h"
#include "Numerics/VEQDynRRVectorn.h"
#include "Support/VEQTYVArray.h"

inline VEQDynRRVectorn ZeroLike(const VEQDynRRVectorn& v) {
    return VEQDynRRVectorn(v.GetN(), nullptr);
}
inline std::uint64_t HashValue(const VEQDynRRVectorn& v) {
    return HashNumbers(v.GetVector(), v.GetN());
}
inline VEQDynRRVectorn ProductValue(double s, const VEQDynRRVectorn& v) {
    return v * s;
}

/// Function whose value is a short vector, of seven components at most. Their number never changes.
class VEQDynVectorFunction : public VEQDynTypedFunction<VEQDynVectorFunction, VEQDynRRVectorn, eVector> {
public:
    int GetN() const { return GetResult().GetN(); }
    /// Component i; that of a vector made from components is the one it was made from.
    VEQDynFunctionPtr<VEQDynRealFunction> operator[](int i) const;
    /// The component whose number is the selector's value: of a vector with one alternative per formulation, the one
    /// in force.
    VEQDynFunctionPtr<VEQDynRealFunction> operator[](
        const VEQDynFunctionPtr<VEQDynDAEFormulationEnumFunction>& selector) const;

    VEQDynFunctionPtr<VEQDynFunction> TryOwnRule(VEQDynOperationEnum operation, VEQDynFunction* second) override;

protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

extern template class VEQDynTypedFunction<VEQDynVectorFunction, VEQDynRRVectorn, eVector>;

VEQDynFunctionPtr<VEQDynVectorFunction> Constant(VEQDynFunctionFactory& factory, const VEQDynRRVectorn& value);
/// From n components; null when there are more than six.
VEQDynFunctionPtr<VEQDynVectorFunction> Vector(VEQDynFunctionFactory& factory, int n,
                                               const VEQDynFunctionPtr<VEQDynRealFunction>* components);
VEQDynFunctionPtr<VEQDynVectorFunction> Vector(VEQDynFunctionFactory& factory,
                                               const VEQTYVArray<VEQDynFunctionPtr<VEQDynRealFunction>>& components);
template <VEQDynReal... Components>
requires(sizeof...(Components) >= 1 &&
         sizeof...(Components) <=
             6) VEQDynFunctionPtr<VEQDynVectorFunction> Vector(const VEQDynFunctionPtr<Components>&... components) {
    const VEQDynFunctionPtr<VEQDynRealFunction> list[] = {components...};
    return Vector(list[0]->GetFactory(), sizeof...(Components), list);
}
/// The components of a, then those of b.
VEQDynFunctionPtr<VEQDynVectorFunction> Vector(const VEQDynFunctionPtr<VEQDynVector3Function>& a,
                                               const VEQDynFunctionPtr<VEQDynVector3Function>& b);
/// Six components: the angular part first when that is asked for, else as a vector of its kind stands in equations,
/// which is with the LINEAR part first for a force.
VEQDynFunctionPtr<VEQDynVectorFunction> Vector(const VEQDynFunctionPtr<VEQDynSpatialVectorFunction>& x,
                                               bool isAngularFirst);
/// The entries of a matrix row by row; null when there are more than a vector can hold.
VEQDynFunctionPtr<VEQDynVectorFunction> Vector(const VEQDynFunctionPtr<VEQDynMatrixFunction>& m);

/// Components i to i + 2.
VEQDynFunctionPtr<VEQDynVector3Function> Vector3(const VEQDynFunctionPtr<VEQDynVectorFunction>& v, int i);
