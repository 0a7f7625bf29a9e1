#pragma once

#include "FunctionGraph/Values/VEQDynMatrix3x3Function.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"
#include "Numerics/VEQDynRRInertia.h"

inline VEQDynRRInertia ZeroLike(const VEQDynRRInertia&) {
    return {};
}
inline std::uint64_t HashValue(const VEQDynRRInertia& j) {
    return CombineHashes(HashValue(j.GetM()), CombineHashes(HashValue(j.GetCoG()), HashValue(j.GetI())));
}

/// Function whose value is the inertia of a rigid body in the body's frame. Its derivative carries dm, dc and dI and is
/// no inertia: the spatial matrix of the derivative is not the derivative of the spatial matrix, which `AsMatrix`
/// knows.
class VEQDynInertiaFunction : public VEQDynTypedFunction<VEQDynInertiaFunction, VEQDynRRInertia, eInertia> {
public:
    // Those of an inertia made from parts are the ones it was made from.
    VEQDynFunctionPtr<VEQDynRealFunction> GetM() const;
    VEQDynFunctionPtr<VEQDynVector3Function> GetCoG() const;
    /// Rotational inertia about the centre of gravity.
    VEQDynFunctionPtr<VEQDynMatrix3x3Function> GetI() const;
    /// The 6x6 matrix that maps a motion to a force.
    VEQDynFunctionPtr<VEQDynMatrixFunction> AsMatrix() const;

protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

extern template class VEQDynTypedFunction<VEQDynInertiaFunction, VEQDynRRInertia, eInertia>;

VEQDynFunctionPtr<VEQDynInertiaFunction> Constant(VEQDynFunctionFactory& factory, const VEQDynRRInertia& value);
VEQDynFunctionPtr<VEQDynInertiaFunction> Inertia(const VEQDynFunctionPtr<VEQDynRealFunction>& m,
                                                 const VEQDynFunctionPtr<VEQDynVector3Function>& cog,
                                                 const VEQDynFunctionPtr<VEQDynMatrix3x3Function>& i);
/// The same as `AsMatrix`.
VEQDynFunctionPtr<VEQDynMatrixFunction> Matrix(const VEQDynFunctionPtr<VEQDynInertiaFunction>& body);
