#pragma once

#include "Shapes/VEQDynShape.h"

/// Box around the origin of its frame, its faces normal to the axes.
///
/// Vertex v lies at +hx when v has the bit 4, at +hy when it has the bit 2 and at +hz when it has the bit 1, else at
/// the negative half-extents. Face 2a is the one at −h of axis a, face 2a + 1 the one at +h.
class VEQDynBox final : public VEQDynShape {
public:
    static constexpr int nbVertices = 8, nbEdges = 12, nbFaces = 6;
    static constexpr int firstVertexId = 1, firstEdgeId = 9, firstFaceId = 21;  // feature ids

    static constexpr int EdgeVertices[nbEdges][2] = {{0, 1}, {2, 3}, {4, 5}, {6, 7}, {0, 2}, {1, 3},
                                                     {4, 6}, {5, 7}, {0, 4}, {1, 5}, {2, 6}, {3, 7}};
    static constexpr int EdgeFaces[nbEdges][2] = {{0, 2}, {0, 3}, {1, 2}, {1, 3}, {0, 4}, {0, 5},
                                                  {1, 4}, {1, 5}, {2, 4}, {2, 5}, {3, 4}, {3, 5}};
    /// Counter-clockwise seen from outside.
    static constexpr int FaceVertices[nbFaces][4] = {{2, 0, 1, 3}, {4, 6, 7, 5}, {1, 0, 4, 5},
                                                     {2, 3, 7, 6}, {4, 0, 2, 6}, {1, 5, 7, 3}};
    /// Edge i joins the vertices i and i + 1 of the face.
    static constexpr int FaceEdges[nbFaces][4] = {{4, 0, 5, 1},   {6, 3, 7, 2},  {0, 8, 2, 9},
                                                  {1, 11, 3, 10}, {8, 4, 10, 6}, {9, 7, 11, 5}};
    static constexpr int VertexFaces[nbVertices][3] = {{0, 2, 4}, {0, 2, 5}, {0, 3, 4}, {0, 3, 5},
                                                       {1, 2, 4}, {1, 2, 5}, {1, 3, 4}, {1, 3, 5}};

    VEQDynBox(VEQMemAllocator& allocator, double hx, double hy, double hz)
        : VEQDynShape(allocator, eBox), halfExtents_(hx, hy, hz) {}

    const VEQTYV3Vector& GetHalfExtents() const { return halfExtents_; }
    void SetHalfExtents(const VEQTYV3Vector& halfExtents);

    VEQTYV3Vector GetVertex(int v) const {
        return {v & 4 ? halfExtents_.x : -halfExtents_.x, v & 2 ? halfExtents_.y : -halfExtents_.y,
                v & 1 ? halfExtents_.z : -halfExtents_.z};
    }
    static VEQTYV3Vector GetFaceNormal(int face);
    /// Bisector of the normals of the faces around the edge or vertex. Fails for one that does not exist.
    TYVDynHRESULT GetEdgeNormal(int edge, VEQTYV3Vector& normal) const;
    TYVDynHRESULT GetVertexNormal(int vertex, VEQTYV3Vector& normal) const;
    /// Feature of the edge that a surface point lies next to; 0 when that is none or a corner.
    int GetEdgeIdAtPoint(const VEQTYV3Vector& point, double tolerance) const;

    VEQDynInterval GetExtent(const VEQTYV3Vector& axis, double) const override {
        const double half =
            std::abs(axis.x) * halfExtents_.x + std::abs(axis.y) * halfExtents_.y + std::abs(axis.z) * halfExtents_.z;
        return {-half, half};
    }
    double GetDiameter() const override { return 2.0 * halfExtents_.Norm(); }
    bool IsPointInside(double x, double y, double z, double tolerance) const override {
        return std::abs(x) <= halfExtents_.x + tolerance && std::abs(y) <= halfExtents_.y + tolerance &&
               std::abs(z) <= halfExtents_.z + tolerance;
    }
    VEQTYV3Vector GetAnyPoint() const override { return halfExtents_; }

    bool IsConvex() const override { return true; }
    std::optional<double> GetWidestRadius() const override { return 0.0; }
    /// A vertex; the one on the positive side where the direction does not decide.
    TYVDynHRESULT GetSupportPoint(const VEQTYV3Vector& direction, VEQDynSupportMappingData& record) const override {
        const int vertex = (direction.x < 0 ? 0 : 4) | (direction.y < 0 ? 0 : 2) | (direction.z < 0 ? 0 : 1);
        record.featureId = firstVertexId + vertex;
        record.point = GetVertex(vertex);
        return TYVDynSuccess;
    }
    TYVDynHRESULT GetFeatureNormal(const VEQDynSupportMappingData& record, VEQTYV3Vector& normal) const override {
        return GetVertexNormal(record.featureId - firstVertexId, normal);
    }
    VEQDynSupportFeature FindSupportFeature(const VEQTYV3Vector& point,
                                            const VEQDynSupportMappingData* const (&records)[3],
                                            double tolerance) const override;
    void GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const override;
    int GetNbFeatures() const override { return firstFaceId + nbFaces; }

    std::optional<VEQDynClearance> GetClearance(const VEQTYV3Vector& point, bool outside) const override;

private:
    VEQTYV3Vector halfExtents_;
};
