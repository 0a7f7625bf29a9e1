#pragma once

#include <array>
#include <optional>

#include "Frame/Memory/ModelArray.h"
#include "Shapes/VEQDynShape.h"

struct SurfacePlace;

/// Surface of quadrilaterals, such as a piece of cloth.
class VEQDynQuadMesh final : public VEQDynShape {
public:
    using Quad = std::array<int, 4>;  // vertices in order around it

    /// Three coordinates a vertex and four vertices a quad. When a quad names a vertex that does not exist the mesh
    /// stays empty and is not valid.
    VEQDynQuadMesh(VEQMemAllocator& allocator, int nbVertices, int nbQuads, const double* positions, const int* quads);
    bool IsValid() const { return isValid_; }

    int GetNbVertices() const { return positions_.size(); }
    int GetNbQuads() const { return quads_.size(); }
    /// A cloth moves the vertices and computes the normals afresh.
    ModelArray<VEQTYV3Vector>& GetPositions() { return positions_; }
    const ModelArray<VEQTYV3Vector>& GetPositions() const { return positions_; }
    const ModelArray<Quad>& GetQuads() const { return quads_; }
    /// Quads that use a vertex, in increasing order.
    std::span<const int> GetQuadsOfVertex(int vertex) const;

    /// Sum over the quads around each vertex, four times their area long.
    const ModelArray<VEQTYV3Vector>& GetNormals() const { return normals_; }
    void ComputeNormals();

    /// Cuts every quad along its longer diagonal. The caller deletes the three arrays with `delete[]`. Each corner of a
    /// triangle is given as the index of the vertex's x in the positions, three times its number. Does nothing when one
    /// of the pointers is null.
    void GetTriangulation(int& nbVertices, int& nbTriangles, double** positions, double** normals,
                          int** triangles) const;

    /// The place nearest to a point, when it lies within the reach.
    std::optional<SurfacePlace> FindNearestPlace(const VEQTYV3Vector& p, double reach) const;

    VEQDynInterval GetExtent(const VEQTYV3Vector& axis, double reach) const override;
    int GetNbFeatures() const override { return GetNbVertices(); }

private:
    ModelArray<VEQTYV3Vector> positions_;
    ModelArray<VEQTYV3Vector> normals_;
    ModelArray<Quad> quads_;
    ModelArray<int> quadsOfVertices_;  // one vertex after another
    ModelArray<int> firstOfVertex_;    // where the quads of a vertex begin there; one more than there are vertices
    bool isValid_ = false;
};
