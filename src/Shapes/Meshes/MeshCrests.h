#pragma once

#include "Frame/Memory/ModelArray.h"

class VEQDynMesh;

/// Triangles of a mesh that stick out: the surface falls off from one of their edges, or ends there. Others may touch
/// these also where they have no vertices.
class MeshCrests {
public:
    explicit MeshCrests(const VEQDynMesh& mesh);

    bool Has(int triangle) const { return isOnCrest_[triangle] != 0; }
    /// Whether the mesh is one closed surface that rises nowhere from a triangle, whatever the host says about it.
    bool IsMeshConvex() const { return isMeshConvex_; }

private:
    ModelArray<char> isOnCrest_;  // by triangle
    bool isMeshConvex_ = true;
};
