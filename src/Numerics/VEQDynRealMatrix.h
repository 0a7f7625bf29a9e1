#pragma once

#include "Frame/Revision.h"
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

    /// Called when the host changes a value.
    void SetChanged() { revision_.Count(); }
    const Revision& GetRevision() const { return revision_; }

private:
    VEQDynMathDenseMatrix matrix_;
    Revision revision_;
};
