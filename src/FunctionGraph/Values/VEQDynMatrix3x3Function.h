#pragma once

#include "FunctionGraph/VEQDynFunctions.h"

/// Function whose value is a 3x3 matrix, mostly a rotation.
class VEQDynMatrix3x3Function : public VEQDynTypedFunction<VEQDynMatrix3x3Function, VEQTYV3x3Matrix, eMatrix3x3> {
public:
    /// Entry in row i and column j; that of a matrix made from entries is the one it was made from.
    VEQDynFunctionPtr<VEQDynRealFunction> operator()(int i, int j) const;
    /// Row i.
    VEQDynFunctionPtr<VEQDynVector3Function> GetLine(int i) const;
    /// Entry j of a row that `GetLine` gave.
    VEQDynFunctionPtr<VEQDynRealFunction> GetLineCoefficient(const VEQDynVector3Function& line, int j) const;
    VEQDynFunctionPtr<VEQDynMatrix3x3Function> GetInverse() const;

    VEQDynFunctionPtr<VEQDynFunction> TryOwnRule(VEQDynOperationEnum operation, VEQDynFunction* second) override;

protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

extern template class VEQDynTypedFunction<VEQDynMatrix3x3Function, VEQTYV3x3Matrix, eMatrix3x3>;

VEQDynFunctionPtr<VEQDynMatrix3x3Function> Constant(VEQDynFunctionFactory& factory, const VEQTYV3x3Matrix& value);
/// A variable that no derivative can be taken by.
VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynMatrix3x3Function>> CreateMatrix3x3Variable(
    VEQDynFunctionFactory& factory, const VEQTYV3x3Matrix& value);
/// Row by row.
VEQDynFunctionPtr<VEQDynMatrix3x3Function> Matrix(const VEQDynFunctionPtr<VEQDynRealFunction> (&m)[3][3]);
VEQDynFunctionPtr<VEQDynMatrix3x3Function> Matrix(
    const VEQDynFunctionPtr<VEQDynRealFunction>& m00, const VEQDynFunctionPtr<VEQDynRealFunction>& m01,
    const VEQDynFunctionPtr<VEQDynRealFunction>& m02, const VEQDynFunctionPtr<VEQDynRealFunction>& m10,
    const VEQDynFunctionPtr<VEQDynRealFunction>& m11, const VEQDynFunctionPtr<VEQDynRealFunction>& m12,
    const VEQDynFunctionPtr<VEQDynRealFunction>& m20, const VEQDynFunctionPtr<VEQDynRealFunction>& m21,
    const VEQDynFunctionPtr<VEQDynRealFunction>& m22);
/// From its columns.
VEQDynFunctionPtr<VEQDynMatrix3x3Function> Matrix(const VEQDynFunctionPtr<VEQDynVector3Function>& a,
                                                  const VEQDynFunctionPtr<VEQDynVector3Function>& b,
                                                  const VEQDynFunctionPtr<VEQDynVector3Function>& c);
/// The matrix with S(v) u = v × u.
VEQDynFunctionPtr<VEQDynMatrix3x3Function> S(const VEQDynFunctionPtr<VEQDynVector3Function>& v);
