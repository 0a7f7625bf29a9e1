#pragma once

#include "FunctionGraph/VEQDynFunctions.h"
#include "Numerics/VEQDynRRMatrixmxn.h"
#include "Support/VEQTYVArray.h"

inline VEQDynRRMatrixmxn ZeroLike(const VEQDynRRMatrixmxn& m) {
    return VEQDynRRMatrixmxn(m.GetM(), m.GetN());
}
/// Ones on the diagonal, also when the matrix is not square.
VEQDynRRMatrixmxn OneLike(const VEQDynRRMatrixmxn& m);
inline bool IsOne(const VEQDynRRMatrixmxn& m) {
    return m.GetM() == m.GetN() && Compare(m, OneLike(m)) == 0;
}
inline std::uint64_t HashValue(const VEQDynRRMatrixmxn& m) {
    return CombineHashes(static_cast<std::uint64_t>(m.GetM()), HashNumbers(m.GetBuffer(), m.GetM() * m.GetN()));
}
inline VEQDynRRMatrixmxn ProductValue(double s, const VEQDynRRMatrixmxn& m) {
    return m * s;
}
inline VEQDynRRMatrixmxn TransposeValue(const VEQDynRRMatrixmxn& m) {
    return m.GetTranspose();
}

/// Function whose value is a matrix of at most 36 entries, mostly 6x6. Its size never changes.
class VEQDynMatrixFunction : public VEQDynTypedFunction<VEQDynMatrixFunction, VEQDynRRMatrixmxn, eMatrix> {
public:
    int GetM() const { return GetResult().GetM(); }  ///< rows
    int GetN() const { return GetResult().GetN(); }  ///< columns
    /// Entry of the value as last computed.
    double Eval(int i, int j) const { return GetResult()(i, j); }
    /// Entry in row i and column j, see `MatrixCoefficient`.
    VEQDynFunctionPtr<VEQDynRealFunction> operator()(int i, int j) const;
    VEQDynFunctionPtr<VEQDynVectorFunction> GetRow(int i) const;
    /// The entries row by row; null when there are more than a vector can hold.
    VEQDynFunctionPtr<VEQDynVectorFunction> GetBuffer() const;
    /// A·this, or Aᵀ·this. The product of two matrices is always this one.
    VEQDynFunctionPtr<VEQDynMatrixFunction> MultLeftBy(const VEQDynFunctionPtr<VEQDynMatrixFunction>& a,
                                                       bool transposeLeft) const;
    /// Reads a spatial transform [[R, 0], [t~ R, R]] and gives its rotation R and the translation −Rᵀ t.
    void ToTransformation(VEQDynFunctionPtr<VEQDynVector3Function>& translation,
                          VEQDynFunctionPtr<VEQDynMatrix3x3Function>& rotation) const;

    VEQDynFunctionPtr<VEQDynFunction> TryOwnRule(VEQDynOperationEnum operation, VEQDynFunction* second) override;

protected:
    using VEQDynTypedFunction::VEQDynTypedFunction;
};

extern template class VEQDynTypedFunction<VEQDynMatrixFunction, VEQDynRRMatrixmxn, eMatrix>;

VEQDynFunctionPtr<VEQDynMatrixFunction> Constant(VEQDynFunctionFactory& factory, const VEQDynRRMatrixmxn& value);
/// From its columns, which have one size.
VEQDynFunctionPtr<VEQDynMatrixFunction> Matrix(VEQDynFunctionFactory& factory,
                                               const VEQTYVArray<VEQDynFunctionPtr<VEQDynVectorFunction>>& columns);
/// From m·n entries, row by row.
VEQDynFunctionPtr<VEQDynMatrixFunction> Matrix(VEQDynFunctionFactory& factory, int m, int n,
                                               const VEQTYVArray<VEQDynFunctionPtr<VEQDynRealFunction>>& entries);
/// [[A, B], [C, D]]
VEQDynFunctionPtr<VEQDynMatrixFunction> Matrix(const VEQDynFunctionPtr<VEQDynMatrix3x3Function>& a,
                                               const VEQDynFunctionPtr<VEQDynMatrix3x3Function>& b,
                                               const VEQDynFunctionPtr<VEQDynMatrix3x3Function>& c,
                                               const VEQDynFunctionPtr<VEQDynMatrix3x3Function>& d);
/// Spatial transform [[R, 0], [t~ R, R]] of a placement: takes motions from the child frame to the parent frame.
VEQDynFunctionPtr<VEQDynMatrixFunction> Matrix(const VEQDynFunctionPtr<VEQDynPlacementFunction>& placement);
/// The vector as a column.
VEQDynFunctionPtr<VEQDynMatrixFunction> Matrix(const VEQDynFunctionPtr<VEQDynVectorFunction>& column);

/// Entry in row i and column j. Where the way in which the matrix was made tells it, this is the function that the
/// matrix was made from, or a product of two numbers in place of one of matrices.
VEQDynFunctionPtr<VEQDynRealFunction> MatrixCoefficient(const VEQDynFunctionPtr<VEQDynMatrixFunction>& m, int i, int j);
/// Whether a product that `MultLeftBy` made transposes its left factor.
bool IsTransposeLeft(const VEQDynFunctionPtr<VEQDynMatrixFunction>& product);
