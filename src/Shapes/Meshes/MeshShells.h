#pragma once

#include <vector>

#include "Shapes/Queries/VEQDynAABB.h"
#include "Shapes/Queries/VEQDynBoxTree.h"

/// Closed shells of a mesh that are stuck into each other, as in parts that are exported piece by piece. Where they
/// overlap, the surface nearest to a point does not tell whether the point is inside.
class MeshShells {
public:
    /// Meshes of one shell, or of shells that lie apart, have none.
    explicit MeshShells(const VEQDynMesh& mesh);

    bool IsEmpty() const { return shells_.empty(); }
    /// Whether the mesh is made of nothing but closed shells, apart or not.
    bool AreAll() const { return areAll_; }
    /// Depth of a point below the surface of the solid that holds it deepest, with the place nearest to it there, which
    /// may be on the wall of a cavity; −1 for a point outside, also in a cavity.
    double FindDepth(const VEQTYV3Vector& p, double tolerance, VEQTYV3Vector& closest) const;

private:
    struct Shell {
        /// Negative on the side that the surface looks to.
        double MeasureDepth(const VEQTYV3Vector& p, double tolerance, VEQTYV3Vector& closest) const;

        VEQDynAABB box;
        double volume;  // negative for a cavity: it looks inward
        VEQDynBoxTree tree;
        std::vector<Shell> cavities{};
    };
    Shell* FindSolid(const VEQTYV3Vector& p);

    std::vector<Shell> shells_;  // of solids
    bool areAll_ = false;
};
