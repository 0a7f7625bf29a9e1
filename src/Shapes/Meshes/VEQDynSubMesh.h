#pragma once

#include "Shapes/Meshes/VEQDynMesh.h"

/// Some triangles of a mesh. It has no geometry of its own: its size and features are those of the whole mesh, which
/// must outlive it.
class VEQDynSubMesh final : public VEQDynShape {
public:
    /// Slot numbers of triangles.
    VEQDynSubMesh(VEQMemAllocator& allocator, VEQDynMesh& mesh, std::vector<int> triangles)
        : VEQDynShape(allocator, eSubMesh), mesh_(mesh), triangles_(std::move(triangles)) {}

    VEQDynMesh& GetMesh() const { return mesh_; }
    const std::vector<int>& GetTriangles() const { return triangles_; }
    int GetNbTriangles() const { return triangles_.size(); }
    /// −1 behind the last one.
    int GetTriangleIndex(int i) const { return i >= 0 && i < GetNbTriangles() ? triangles_[i] : -1; }
    /// The same, counted from the first triangle that the mesh still has.
    int GetMeshTriangle(int i) const;

    VEQDynInterval GetExtent(const VEQTYV3Vector& axis, double reach) const override {
        return mesh_.GetExtent(axis, reach);
    }
    double GetDiameter() const override { return mesh_.GetDiameter(); }
    /// A corner of the first triangle; the origin when it does not exist.
    VEQTYV3Vector GetAnyPoint() const override;
    int GetNbFeatures() const override { return mesh_.GetNbFeatures(); }

private:
    VEQDynMesh& mesh_;
    std::vector<int> triangles_;
};
