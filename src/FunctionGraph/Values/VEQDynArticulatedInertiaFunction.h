#pragma once

#include "FunctionGraph/Values/VEQDynMatrix3x3Function.h"
#include "Numerics/VEQDynRRArticulatedInertia.h"

inline VEQDynRRArticulatedInertia ZeroLike(const VEQDynRRArticulatedInertia&) {
    return {};
}
inline std::uint64_t HashValue(const VEQDynRRArticulatedInertia& a) {
    return CombineHashes(HashValue(a.GetH()), CombineHashes(HashValue(a.GetI()), HashValue(a.GetM())));
}

/// Function whose value is the inertia [[I, H], [Hᵀ, M]] of a body together with what hangs on it. The product of a
/// placement and an inertia takes it from the parent frame into the local frame.
class VEQDynArticulatedInertiaFunction
    : public VEQDynTypedFunction<VEQDynArticulatedInertiaFunction, VEQDynRRArticulatedInertia, eArticulatedInertia> {
public:
    // Those of an inertia made from blocks are the ones it was made from.
    VEQDynFunctionPtr<VEQDynMatrix3x3Function> GetH() const;
    VEQDynFunctionPtr<VEQDynMatrix3x3Function> GetI() const;
    VEQDynFunctionPtr<VEQDynMatrix3x3Function> GetM() const;
    VEQDynFunctionPtr<VEQDynMatrixFunction> AsMatrix() const;

protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

extern template class VEQDynTypedFunction<VEQDynArticulatedInertiaFunction, VEQDynRRArticulatedInertia,
                                          eArticulatedInertia>;

VEQDynFunctionPtr<VEQDynArticulatedInertiaFunction> Constant(VEQDynFunctionFactory& factory,
                                                             const VEQDynRRArticulatedInertia& value);
VEQDynFunctionPtr<VEQDynArticulatedInertiaFunction> ArticulatedInertia(
    const VEQDynFunctionPtr<VEQDynMatrix3x3Function>& h, const VEQDynFunctionPtr<VEQDynMatrix3x3Function>& i,
    const VEQDynFunctionPtr<VEQDynMatrix3x3Function>& m);
/// That of a single rigid body.
VEQDynFunctionPtr<VEQDynArticulatedInertiaFunction> ArticulatedInertia(
    const VEQDynFunctionPtr<VEQDynInertiaFunction>& body);
