#pragma once

#include <utility>

#include "Numerics/VEQDynIMatrix.h"
#include "Support/VEQTYVMatrix.h"

/// Solves with a `VEQTYVMatrix` through its inverse, or its pseudo-inverse where rounding alone keeps it from being
/// singular. Made for small square matrices that are solved with many times.
class VEQDynMatrixWrapTYVMatrix final : public VEQDynIMatrixSolvable {
public:
    VEQDynMatrixWrapTYVMatrix() = default;

    void SetMatrix(VEQTYVMatrix matrix) {
        matrix_ = std::move(matrix);
        factorized_ = matrix_.GetNbRows() == 0;
        inverse_ = VEQTYVMatrix();
    }
    /// With an inverse or pseudo-inverse that the caller knows already.
    void SetMatrix(VEQTYVMatrix matrix, VEQTYVMatrix inverse) {
        matrix_ = std::move(matrix);
        inverse_ = std::move(inverse);
        factorized_ = true;
    }
    const VEQTYVMatrix& GetMatrix() const { return matrix_; }
    const VEQTYVMatrix& GetInverse() const { return inverse_; }
    bool IsFactorized() const { return factorized_; }

    int GetNbRows() const override { return matrix_.GetNbRows(); }
    int GetNbColumns() const override { return matrix_.GetNbColumns(); }
    double GetValue(int i, int j) const override { return matrix_(i, j); }
    void AddValue(int i, int j, double value, CheckOption option) override {
        factorized_ = false;
        matrix_(i, j) = option == Add ? matrix_(i, j) + value : value;
    }
    /// Keeps the inverse.
    void SetZero() override { matrix_ = VEQTYVMatrix(GetNbRows(), GetNbColumns()); }

    bool Factorize() override;
    /// Both factorise first where needed. For a singular matrix, the solutions x of several right-hand sides are 0 and
    /// that of a single one stays as it was.
    bool DirectSolve(const VEQDynMathDenseMatrix& b, VEQDynMathDenseMatrix& x, int steps = 0) override;
    bool DirectSolve(const VEQDynMathDenseVector& b, VEQDynMathDenseVector& x, int steps = 0) override;

private:
    VEQTYVMatrix matrix_;
    VEQTYVMatrix inverse_;
    bool factorized_ = true;
};
