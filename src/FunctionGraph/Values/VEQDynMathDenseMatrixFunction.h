#pragma once

#include "FunctionGraph/VEQDynFunctions.h"
#include "Numerics/VEQDynMathDenseMatrix.h"

inline VEQDynMathDenseMatrix ZeroLike(const VEQDynMathDenseMatrix& m) {
    return VEQDynMathDenseMatrix(m.GetNbRows(), m.GetNbColumns());
}
/// Ones on the diagonal, also when the matrix is not square.
VEQDynMathDenseMatrix OneLike(const VEQDynMathDenseMatrix& m);
inline bool IsOne(const VEQDynMathDenseMatrix& m) {
    return m.GetNbRows() == m.GetNbColumns() && Compare(m, OneLike(m)) == 0;
}
std::uint64_t HashValue(const VEQDynMathDenseMatrix& m);
inline VEQDynMathDenseMatrix ProductValue(double s, const VEQDynMathDenseMatrix& m) {
    return m * s;
}
inline VEQDynMathDenseMatrix TransposeValue(const VEQDynMathDenseMatrix& m) {
    return m.GetTranspose();
}

/// Function whose value is a matrix of any size, for what `VEQDynMatrixFunction` cannot hold.
class VEQDynMathDenseMatrixFunction
    : public VEQDynTypedFunction<VEQDynMathDenseMatrixFunction, VEQDynMathDenseMatrix, eMathDenseMatrix> {
public:
    int GetNbRow() const { return GetResult().GetNbRows(); }
    int GetNbCol() const { return GetResult().GetNbColumns(); }
    /// Entry of the value as last computed.
    const double& Eval(int i, int j) const { return GetResult()(i, j); }
    /// Entry in row i and column j; that of a matrix made from entries is the one it was made from.
    VEQDynFunctionPtr<VEQDynRealFunction> operator()(int i, int j) const;

    /// A word in place of the numbers.
    void PrintResult(VEQTYVStream& stream) const override;
    VEQDynFunctionPtr<VEQDynFunction> TryOwnRule(VEQDynOperationEnum operation, VEQDynFunction* second) override;

protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

extern template class VEQDynTypedFunction<VEQDynMathDenseMatrixFunction, VEQDynMathDenseMatrix, eMathDenseMatrix>;

VEQDynFunctionPtr<VEQDynMathDenseMatrixFunction> Constant(VEQDynFunctionFactory& factory,
                                                          const VEQDynMathDenseMatrix& value);
/// From m·n entries, row by row.
VEQDynFunctionPtr<VEQDynMathDenseMatrixFunction> MathDenseMatrix(
    VEQDynFunctionFactory& factory, int m, int n, const VEQTYVArray<VEQDynFunctionPtr<VEQDynRealFunction>>& entries);
VEQDynFunctionPtr<VEQDynRealFunction> RealMatrixCoefficient(const VEQDynFunctionPtr<VEQDynMathDenseMatrixFunction>& m,
                                                            int i, int j);
