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

    /// Called when the host changes a value: who has read the matrix sees by the count that it has to do so again.
    void SetChanged() { ++revision_; }
    int GetRevision() const { return revision_; }

private:
    VEQDynMathDenseMatrix matrix_;
    int revision_ = 0;
};
