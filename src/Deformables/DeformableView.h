#pragma once

#include "Model/VEQDynPositionable.h"

/// How a deformable body stands in the world: its vertices are in its own frame, in the units of its mesh.
struct DeformableView {
    VEQTYVTransformation placement;
    double scale = 1.0;  // units of the world for one of the mesh

    VEQTYV3Point ToWorld(const VEQTYV3Vector& x) const { return placement * VEQTYV3Point(scale * x); }
    VEQTYV3Vector FromWorld(const VEQTYV3Point& p) const { return 1.0 / scale * (placement.Inverse() * p); }
    /// Placement of another object, as the body sees it.
    VEQTYVTransformation See(const VEQDynPositionable& other) const;
    /// Puts another object where the body sees it.
    void Place(VEQDynPositionable& other, const VEQTYVTransformation& seen) const;
};
