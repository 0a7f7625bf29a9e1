#pragma once

#include "Frame/VEQDynImplClass.h"
#include "Numerics/VEQDynMathDenseMatrix.h"

/// Matrix that hosts and model objects share.
class VEQDynRealMatrix final : public VEQDynImplClass {
public:
    /// Filled with zeros.
    VEQDynRealMatrix(VEQMemAllocator& allocator, int rows, int columns)
        : VEQDynImplClass(allocator, false), matrix_(allocator) {
        matrix_.Init(rows, columns);
    }

    VEQDynMathDenseMatrix& GetMatrix() { return matrix_; }
    const VEQDynMathDenseMatrix& GetMatrix() const { return matrix_; }

private:
    VEQDynMathDenseMatrix matrix_;
};
