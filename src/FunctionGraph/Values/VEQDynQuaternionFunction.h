#pragma once

#include "FunctionGraph/Values/VEQDynPlacementFunction.h"

/// Function whose value is a quaternion, mostly the unit quaternion of a rotation. Products of rotations about one axis
/// add the angles.
class VEQDynQuaternionFunction : public VEQDynTypedFunction<VEQDynQuaternionFunction, VEQTYVQuaternion, eQuaternion> {
public:
    /// Component w, x, y or z for i from 0 to 3; that of a quaternion made from components is the one it was made from.
    VEQDynFunctionPtr<VEQDynRealFunction> operator[](int i) const;
    /// The conjugate, which is the inverse of a unit quaternion.
    VEQDynFunctionPtr<VEQDynQuaternionFunction> GetInverse() const;

    VEQDynFunctionPtr<VEQDynFunction> TryOwnRule(VEQDynOperationEnum operation, VEQDynFunction* second) override;

protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

extern template class VEQDynTypedFunction<VEQDynQuaternionFunction, VEQTYVQuaternion, eQuaternion>;

VEQDynFunctionPtr<VEQDynQuaternionFunction> Constant(VEQDynFunctionFactory& factory, const VEQTYVQuaternion& value);
VEQDynFunctionPtr<VEQDynQuaternionFunction> Quaternion(const VEQDynFunctionPtr<VEQDynRealFunction>& w,
                                                       const VEQDynFunctionPtr<VEQDynRealFunction>& x,
                                                       const VEQDynFunctionPtr<VEQDynRealFunction>& y,
                                                       const VEQDynFunctionPtr<VEQDynRealFunction>& z);
VEQDynFunctionPtr<VEQDynQuaternionFunction> Quaternion(const VEQDynFunctionPtr<VEQDynRealFunction> (&q)[4]);

/// Rotation matrix of a unit quaternion.
VEQDynFunctionPtr<VEQDynMatrix3x3Function> Matrix(const VEQDynFunctionPtr<VEQDynQuaternionFunction>& q);
VEQDynFunctionPtr<VEQDynRealFunction> GetRotationEntry(const VEQDynFunctionPtr<VEQDynQuaternionFunction>& q, int i,
                                                       int j);
/// Unit quaternion of a rotation matrix.
VEQDynFunctionPtr<VEQDynQuaternionFunction> ExportToQuaternion(
    const VEQDynFunctionPtr<VEQDynMatrix3x3Function>& rotation);

/// Angles about x, y and z of the rotation Rz(angles[2]) Ry(angles[1]) Rx(angles[0]).
void ExportAngles(const VEQDynFunctionPtr<VEQDynQuaternionFunction>& rotation,
                  VEQDynFunctionPtr<VEQDynRealFunction> (&angles)[3]);
void ExportAngles(const VEQDynFunctionPtr<VEQDynMatrix3x3Function>& rotation,
                  VEQDynFunctionPtr<VEQDynRealFunction> (&angles)[3]);
void ExportAngles(const VEQDynFunctionPtr<VEQDynPlacementFunction>& placement,
                  VEQDynFunctionPtr<VEQDynRealFunction> (&angles)[3]);
