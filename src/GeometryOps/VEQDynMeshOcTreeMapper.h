#pragma once

#include "Frame/VEQDynMatrix3D.h"
#include "Frame/VEQDynRef.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynMesh;

/// Finds the cells of a cubic grid that the surface of a mesh touches.
class VEQDynMeshOcTreeMapper {
public:
    /// The grid fills a cube with the given placement in the mesh frame; its edges have 2^(depth − 1) cells.
    VEQDynMeshOcTreeMapper(const VEQDynMesh& mesh, double halfSize, const VEQTYVTransformation& placement, int depth)
        : mesh_(mesh), toCube_(placement.Inverse()), halfSize_(halfSize), size_(1 << (depth - 1)) {}

    /// 1 in the cells that are touched, 0 in the others. Null without memory.
    VEQDynRef<VEQDynMatrix3D> Build(VEQMemAllocator& allocator) const;

private:
    const VEQDynMesh& mesh_;
    VEQTYVTransformation toCube_;
    double halfSize_;
    int size_;
};
