#pragma once

#include "FunctionGraph/VEQDynFunctions.h"

/// Function whose value is a direction, displacement or position.
class VEQDynVector3Function : public VEQDynTypedFunction<VEQDynVector3Function, VEQTYV3Vector, eVector3> {
public:
    /// Component 0, 1 or 2; that of a vector made from components is the one it was made from.
    VEQDynFunctionPtr<VEQDynRealFunction> operator[](int i) const;
    VEQDynFunctionPtr<VEQDynRealFunction> GetX() const { return (*this)[0]; }
    VEQDynFunctionPtr<VEQDynRealFunction> GetY() const { return (*this)[1]; }
    VEQDynFunctionPtr<VEQDynRealFunction> GetZ() const { return (*this)[2]; }
    VEQDynFunctionPtr<VEQDynRealFunction> GetNorm() const;
    VEQDynFunctionPtr<VEQDynRealFunction> SquareNorm() const;
    VEQDynFunctionPtr<VEQDynRealFunction> DotProduct(const VEQDynFunctionPtr<VEQDynVector3Function>& w) const;

protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

extern template class VEQDynTypedFunction<VEQDynVector3Function, VEQTYV3Vector, eVector3>;

VEQDynFunctionPtr<VEQDynVector3Function> Constant(VEQDynFunctionFactory& factory, const VEQTYV3Vector& value);
/// A variable that no derivative can be taken by.
VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynVector3Function>> CreateVector3Variable(VEQDynFunctionFactory& factory,
                                                                                       const VEQTYV3Vector& value);
VEQDynFunctionPtr<VEQDynVector3Function> Vector3(const VEQDynFunctionPtr<VEQDynRealFunction>& x,
                                                 const VEQDynFunctionPtr<VEQDynRealFunction>& y,
                                                 const VEQDynFunctionPtr<VEQDynRealFunction>& z);
/// h / |h|; h itself where |h| = 0.
VEQDynFunctionPtr<VEQDynVector3Function> Normalized(const VEQDynFunctionPtr<VEQDynVector3Function>& h);
/// The products as plain vectors have them, for laws that are written for both.
inline VEQDynFunctionPtr<VEQDynRealFunction> Dot(const VEQDynFunctionPtr<VEQDynVector3Function>& a,
                                                 const VEQDynFunctionPtr<VEQDynVector3Function>& b) {
    return a * b;
}
inline VEQDynFunctionPtr<VEQDynVector3Function> Cross(const VEQDynFunctionPtr<VEQDynVector3Function>& a,
                                                      const VEQDynFunctionPtr<VEQDynVector3Function>& b) {
    return a ^ b;
}
