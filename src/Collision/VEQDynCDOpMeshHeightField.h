#pragma once

#include <vector>

#include "Collision/VEQDynCDOpShapeHeightField.h"
#include "Shapes/Meshes/VEQDynMesh.h"

/// A box on a height field.
class VEQDynCDOpBoxHeightField final : public VEQDynCDOpShapeHeightField {
public:
    using VEQDynCDOpShapeHeightField::VEQDynCDOpShapeHeightField;

private:
    void CollideGround() override;
};

/// A mesh on a height field, convex or not, closed or open.
class VEQDynCDOpMeshHeightField : public VEQDynCDOpShapeHeightField {
public:
    using VEQDynCDOpShapeHeightField::VEQDynCDOpShapeHeightField;

protected:
    void CollideGround() override;

private:
    /// Whether no ground under the box reaches up to it.
    bool IsAboveGround(const VEQTYVTransformation& placement, const VEQTYV3Vector& halfExtents, int nbTriangles) const;
    void CollideTriangle(int triangle, const VEQTYV3Vector (&corners)[3]);
    void CollideEdge(int edge, const VEQTYV3Point& start, const VEQTYV3Point& end);

    virtual const VEQDynMesh& Mesh() const;
    VEQTYV3Point GetVertex(int vertex) const;  // frame of the field

    // Number of the run that has last seen a vertex or an edge: triangles share them.
    std::vector<unsigned> seenVertices_, seenEdges_;
    unsigned run_ = 0;
};

/// Any other convex solid on a height field, as a mesh of its support points, which is made for each test.
class VEQDynCDOpConvexHeightField final : public VEQDynCDOpMeshHeightField {
public:
    VEQDynCDOpConvexHeightField(VEQMemAllocator& allocator, const VEQDynShape& a, const VEQDynShape& b)
        : VEQDynCDOpMeshHeightField(allocator, a, b) {
        Reset(a, b);
    }

    TYVDynHRESULT Reset(const VEQDynShape& a, const VEQDynShape& b) override;

private:
    void CollideGround() override {
        if (mesh_) VEQDynCDOpMeshHeightField::CollideGround();
    }
    const VEQDynMesh& Mesh() const override { return *mesh_; }

    VEQDynRef<VEQDynMesh> mesh_;  // null without memory
};
