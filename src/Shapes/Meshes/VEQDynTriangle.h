#pragma once

#include "Shapes/VEQDynShape.h"

/// Triangle given by its corners.
///
/// Corner k is feature k + 1, the edge opposite corner k is feature 4 + k, and the face is feature 7.
class VEQDynTriangle final : public VEQDynShape {
public:
    static constexpr int firstEdgeId = 4, faceId = 7;

    VEQDynTriangle(VEQMemAllocator& allocator, const VEQTYV3Vector& p0, const VEQTYV3Vector& p1,
                   const VEQTYV3Vector& p2)
        : VEQDynShape(allocator, eTriangle) {
        SetVertices(p0, p1, p2);
    }

    /// Makes it another triangle, so that one object serves a walk over many.
    void SetVertices(const VEQTYV3Vector& p0, const VEQTYV3Vector& p1, const VEQTYV3Vector& p2) {
        vertices_[0] = p0, vertices_[1] = p1, vertices_[2] = p2;
        normal_ = Cross(p1 - p0, p2 - p0);
        normal_.Normalize();
    }
    const VEQTYV3Vector& GetVertex(int i) const { return vertices_[i]; }
    /// Edge opposite corner i, from the next corner to the one after it.
    VEQTYV3Vector GetEdge(int i) const { return vertices_[(i + 2) % 3] - vertices_[(i + 1) % 3]; }
    /// Unit normal, counter-clockwise; zero for a triangle without area.
    const VEQTYV3Vector& GetNormal() const { return normal_; }

    /// Corners of a feature, −1 in the entries that it does not need; returns their number, 0 for an unknown feature.
    static int GetVerticesById(int featureId, int (&vertices)[3]);
    /// Feature of up to three different corners, −1 where there is none.
    static int GetFeatureId(const int (&vertices)[3]);
    /// False for an edge that does not exist.
    static bool GetEdgeVertices(int edge, int (&vertices)[2]);

    double GetDiameter() const override;
    /// Whether the point lies on the triangle, within the precision of the single numbers that meshes come in; the
    /// tolerance is not used.
    bool IsPointInside(double x, double y, double z, double tolerance) const override;
    VEQTYV3Vector GetAnyPoint() const override { return vertices_[0]; }

    bool IsConvex() const override { return true; }
    std::optional<double> GetWidestRadius() const override { return {}; }
    TYVDynHRESULT GetSupportPoint(const VEQTYV3Vector& direction, VEQDynSupportMappingData& record) const override {
        const double d0 = Dot(direction, vertices_[0]), d1 = Dot(direction, vertices_[1]),
                     d2 = Dot(direction, vertices_[2]);
        const int vertex = d2 > d0 && d2 > d1 ? 2 : d1 > d0 ? 1 : 0;
        record.featureId = vertex + 1;
        record.point = vertices_[vertex];
        return TYVDynSuccess;
    }
    TYVDynHRESULT GetFeatureNormal(const VEQDynSupportMappingData&, VEQTYV3Vector& normal) const override {
        normal = normal_;
        return TYVDynSuccess;
    }
    VEQDynSupportFeature FindSupportFeature(const VEQTYV3Vector& point,
                                            const VEQDynSupportMappingData* const (&records)[3],
                                            double tolerance) const override;
    void GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const override;
    int GetNbFeatures() const override { return 7; }

private:
    VEQTYV3Vector vertices_[3];
    VEQTYV3Vector normal_;
};
