/*
 * Copies positions, normals and triangles into flat arrays that the caller has made large enough,
 * and lays planar texture coordinates over the mesh. GetUsedVertexPositions, GetVertexNormals and
 * ComputeTextureCoordinates share the order of the vertex cursor, so their entries match one for
 * one. ComputeTextureCoordinates keeps its result in the mesh, from where GetTextureCoordinates
 * copies it out.
 */
#include "Shapes/Meshes/VEQDynMesh.h"

#include <algorithm>
#include <cmath>

void VEQDynMesh::GetVertexArray(double* out) const {
    std::copy_n(polyMesh_->GetPositions(), 3 * static_cast<std::ptrdiff_t>(GetNbVertices()), out);
}

void VEQDynMesh::GetUsedVertexPositions(double* out) const {
    for (VEQDynPolySurfaceVertexCursor v(*polyMesh_); !v.IsEnd(); v.Next())
        out = std::copy_n(polyMesh_->GetPositions() + 3 * static_cast<std::ptrdiff_t>(v.index), 3, out);
}

// Stops with false at the first vertex whose index has no normal: with 9 stored numbers, at index
// 3 or above. What was written before that stays in out.
bool VEQDynMesh::GetVertexNormals(double* out) const {
    const auto& normals = polyMesh_->GetNormals();
    for (VEQDynPolySurfaceVertexCursor v(*polyMesh_); !v.IsEnd(); v.Next()) {
        if (v.index >= normals.Size() / 3) return false;
        out = std::copy_n(normals.GetBuffer() + 3 * static_cast<std::ptrdiff_t>(v.index), 3, out);
    }
    return true;
}

void VEQDynMesh::GetOrientedTriangles(int* out) const {
    for (VEQDynPolyMeshTriangleCursor t(*polyMesh_); !t.IsEnd(); t.Next(), out += 3)
        GetOrientedTriangle(t.index, out);
}

void VEQDynMesh::GetCompactTriangles(int* out) const {
    for (VEQDynPolyMeshTriangleCursor t(*polyMesh_); !t.IsEnd(); t.Next()) {
        for (int k = 0; k < 3; ++k)
            *out++ = GetVertexFeatureId(polyMesh_->GetTriangles()[3 * static_cast<std::ptrdiff_t>(t.index) + k]);
    }
}

// Texture

void VEQDynMesh::ComputeTextureCoordinates(bool swap, bool flipV) {
    const int nbVertices = GetNbVertices();
    if (nbVertices < 3) return;
    std::vector<double> positions(3 * static_cast<std::size_t>(nbVertices));
    GetUsedVertexPositions(positions.data());
    const auto getPosition = [&](int i) {
        const double* p = positions.data() + 3 * static_cast<std::ptrdiff_t>(i);
        return VEQTYV3Vector(p[0], p[1], p[2]);
    };

    VEQTYV3x3Matrix toPlane;
    VEQTYV3Vector normal = Cross(getPosition(1) - getPosition(0), getPosition(2) - getPosition(0));
    constexpr double nearlyUpright = 0.999;
    // The first three used vertices choose the plane. When they lie on a line, or their normal is
    // within about 2.6 degrees of the z axis either way, no rotation is set.
    if (normal.Normalize() > 0.0 && std::abs(normal.z) < nearlyUpright) toPlane.SetRotation(normal, {0, 0, 1});

    VEQDynAABB box;
    textureCoordinates_.resize(2 * static_cast<std::size_t>(nbVertices));
    for (int i = 0; i < nbVertices; ++i) {
        const VEQTYV3Vector p = toPlane * getPosition(i);
        box.Add({p.x, p.y, 0.0});
        textureCoordinates_[2 * static_cast<std::size_t>(i)] = p.x;
        textureCoordinates_[2 * static_cast<std::size_t>(i) + 1] = p.y;
    }
    const VEQTYV3Vector centre = (box.min + box.max) * 0.5;
    const double size = std::max(box.max.x - box.min.x, box.max.y - box.min.y);
    // One scale for both directions keeps the proportions: a box of 4 by 2 gives 0.25, so u runs
    // from 0 to 1 and v from 0.25 to 0.75. Without extent, every coordinate becomes 0.5.
    const double scale = size > 0.0 ? 1.0 / size : 0.0;
    for (std::size_t i = 0; i < textureCoordinates_.size(); i += 2) {
        double& u = textureCoordinates_[i];
        double& v = textureCoordinates_[i + 1];
        u = (u - centre.x) * scale + 0.5;
        v = (v - centre.y) * scale + 0.5;
        if (swap) std::swap(u, v);
        if (flipV) v = 1.0 - v;
    }
}

void VEQDynMesh::GetTextureCoordinates(double* out) const {
    const std::size_t size = 2 * static_cast<std::size_t>(GetNbVertices());
    const std::size_t nbComputed = std::min(size, textureCoordinates_.size());
    // Pads with zeros when coordinates were computed for fewer vertices than there are now, or not
    // at all.
    std::fill_n(std::copy_n(textureCoordinates_.begin(), nbComputed, out), size - nbComputed, 0.0);
}
