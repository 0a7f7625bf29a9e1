/*
 * Derives first moment, origin inertia and 6x6 matrix, in that order because each step reads
 * earlier results, and prints inertias.
 */
#include "Numerics/VEQDynRRInertia.h"

#include "Support/VEQTYVStream.h"

void VEQDynRRInertia::UpdateAsMatrix() {
    firstMoment_ = cog_ * mass_;
    // Parallel axis theorem: mass 2 at (1, 0, 0) adds diag(0, 2, 2).
    originInertia_ = i_ - VEQTYV3x3Matrix::CrossProduct(firstMoment_) * VEQTYV3x3Matrix::CrossProduct(cog_);
    GetAsArticulatedInertia().AsMatrix(spatialMatrix_);
}

VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynRRInertia& inertia) {
    return stream << "{I = " << inertia.GetI() << ", CoG = " << inertia.GetCoG() << ", M = " << inertia.GetM() << "}";
}
