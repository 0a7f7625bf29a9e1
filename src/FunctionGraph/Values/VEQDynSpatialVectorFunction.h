#pragma once

#include "FunctionGraph/Values/VEQDynVector3Function.h"
#include "Numerics/VEQDynRRSpatialVector.h"

inline VEQDynRRSpatialVector ZeroLike(const VEQDynRRSpatialVector& x) {
    return VEQDynRRSpatialVector(x.GetType());
}
inline std::uint64_t HashValue(const VEQDynRRSpatialVector& x) {
    return CombineHashes(HashValue(int{x.GetType()}), CombineHashes(HashValue(x.GetW()), HashValue(x.GetV())));
}

/// Function whose value is a motion or a force in six dimensions. It keeps its kind for life: an operation reads the
/// kind of its arguments when it is made.
class VEQDynSpatialVectorFunction
    : public VEQDynTypedFunction<VEQDynSpatialVectorFunction, VEQDynRRSpatialVector, eSpatialVector> {
public:
    /// Angular and linear part; those of a vector made from parts are the ones it was made from.
    VEQDynFunctionPtr<VEQDynVector3Function> GetW() const;
    VEQDynFunctionPtr<VEQDynVector3Function> GetV() const;
    /// Cross product of this motion with a motion or a force.
    VEQDynFunctionPtr<VEQDynSpatialVectorFunction> Cross(const VEQDynFunctionPtr<VEQDynSpatialVectorFunction>& x) const;

protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

extern template class VEQDynTypedFunction<VEQDynSpatialVectorFunction, VEQDynRRSpatialVector, eSpatialVector>;

VEQDynFunctionPtr<VEQDynSpatialVectorFunction> Constant(VEQDynFunctionFactory& factory,
                                                        const VEQDynRRSpatialVector& value);
/// From the angular and the linear part.
VEQDynFunctionPtr<VEQDynSpatialVectorFunction> SpatialVector(const VEQDynFunctionPtr<VEQDynVector3Function>& w,
                                                             const VEQDynFunctionPtr<VEQDynVector3Function>& v,
                                                             VEQDynRRSpatialVector::Type type);
/// From six components, the angular ones first.
VEQDynFunctionPtr<VEQDynSpatialVectorFunction> SpatialVector(const VEQDynFunctionPtr<VEQDynRealFunction>& wx,
                                                             const VEQDynFunctionPtr<VEQDynRealFunction>& wy,
                                                             const VEQDynFunctionPtr<VEQDynRealFunction>& wz,
                                                             const VEQDynFunctionPtr<VEQDynRealFunction>& vx,
                                                             const VEQDynFunctionPtr<VEQDynRealFunction>& vy,
                                                             const VEQDynFunctionPtr<VEQDynRealFunction>& vz,
                                                             VEQDynRRSpatialVector::Type type);
/// From the first six entries of a vector.
VEQDynFunctionPtr<VEQDynSpatialVectorFunction> SpatialVector(const VEQDynFunctionPtr<VEQDynVectorFunction>& x,
                                                             VEQDynRRSpatialVector::Type type, bool isLinearFirst);
/// From the first column of a matrix. A motion stands there with its angular part first, a force with its LINEAR part
/// first; without a kind the result is zero.
VEQDynFunctionPtr<VEQDynSpatialVectorFunction> SpatialVector(const VEQDynFunctionPtr<VEQDynMatrixFunction>& column,
                                                             VEQDynRRSpatialVector::Type type);

VEQDynFunctionPtr<VEQDynSpatialVectorFunction> Cross(const VEQDynFunctionPtr<VEQDynSpatialVectorFunction>& a,
                                                     const VEQDynFunctionPtr<VEQDynSpatialVectorFunction>& b);
