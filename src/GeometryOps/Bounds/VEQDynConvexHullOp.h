#pragma once

#include <array>
#include <vector>

#include "Frame/VEQDynPublicRef.h"
#include "GeometryOps/VEQDynPolyMeshOp.h"
#include "Shapes/Meshes/VEQDynMesh.h"

/// Convex solid in plain arrays.
struct SolidHull {
    std::vector<VEQTYV3Vector> vertices;
    std::vector<std::array<int, 3>> triangles;  // counter-clockwise seen from outside
    double accuracy = 0.0;                      // how far it may lie from the exact hull

    /// The hull of points that do not lie in one plane; empty for others. Its vertices keep the order of the points.
    static SolidHull AroundSolid(const std::vector<VEQTYV3Vector>& points, double accuracy);
    /// The exact hull of any points. Those that lie in one plane, to a hundred thousandth of their extent, have no
    /// solid hull: they get one more point beside the plane, or three around the first one when they lie on one line.
    /// Empty without points.
    static SolidHull Around(std::vector<VEQTYV3Vector> points);
    /// Solid within a convex shape; about as far within it as the tolerance where the shape is rounded like a ball.
    static SolidHull Within(const VEQDynShape& convex, double tolerance);

    /// Leaves out vertices in edges and faces, which rounding has lifted by no more than the tolerance.
    SolidHull Simplify(double tolerance) const;

    /// Null without triangles and without memory.
    VEQDynRef<VEQDynMesh> MakeMesh(VEQMemAllocator& allocator, const VEQIPolyMeshCreator& creator) const;
};

/// Convex mesh around the vertices of a mesh, also of those that no triangle uses. Vertices whose coordinates are no
/// numbers or far too large are left out. Fails for a mesh without others.
class VEQDynConvexHullOp : public VEQDynPolyMeshOp {
public:
    /// Null before the run and after one that failed.
    VEQDynMesh* GetResultMesh() const { return resultMesh_.Get(); }
    /// How far the hull may lie from the exact one, in the unit of the mesh.
    double GetAccuracy() const { return accuracy_; }
    virtual bool IsExact() const = 0;

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_ConvexHull; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;
    void PrintInfo() const override;

protected:
    VEQDynConvexHullOp(VEQMemAllocator& allocator, const VEQIPolyMeshCreator& creator, const VEQDynMesh& mesh)
        : VEQDynPolyMeshOp(allocator), creator_(creator), mesh_(mesh) {}

private:
    TYVDynHRESULT Compute() final;
    /// Does the work for one or more points.
    virtual SolidHull ComputeHull(std::vector<VEQTYV3Vector> points) const = 0;

    double accuracy_ = 1e-6;
    VEQIPolyMeshCreator creator_;
    const VEQDynMesh& mesh_;
    VEQDynPublicRef<VEQDynMesh> resultMesh_;
};

/// Exact hull: its vertices are the extreme vertices of the mesh, unchanged. A flat mesh gets a little thickness; the
/// accuracy then tells how much.
class VEQDynCHOpQuick final : public VEQDynConvexHullOp {
public:
    VEQDynCHOpQuick(VEQMemAllocator& allocator, const VEQIPolyMeshCreator& creator, const VEQDynMesh& mesh)
        : VEQDynConvexHullOp(allocator, creator, mesh) {}

    bool IsExact() const override { return true; }

private:
    SolidHull ComputeHull(std::vector<VEQTYV3Vector> points) const override {
        return SolidHull::Around(std::move(points));
    }
};

/// Hull with few faces: planes that touch the mesh in directions all around it, of which those that cut most off its
/// box bound the result.
class VEQDynCHOpApproximated final : public VEQDynConvexHullOp {
public:
    VEQDynCHOpApproximated(VEQMemAllocator& allocator, const VEQIPolyMeshCreator& creator, const VEQDynMesh& mesh)
        : VEQDynConvexHullOp(allocator, creator, mesh) {}

    /// Half of them are tried, each with a plane on both sides of the mesh.
    int GetNbDirections() const { return nbDirections_; }
    void SetNbDirections(int nbDirections) { nbDirections_ = nbDirections; }
    /// Most planes that are kept beside those of the box.
    void SetMaxPlanes(int maxPlanes) { maxPlanes_ = maxPlanes; }
    /// Planes that cut off less than this fraction of what the best one does are dropped.
    void SetRankRatio(double ratio) { rankRatio_ = ratio; }

    bool IsExact() const override { return false; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;

private:
    SolidHull ComputeHull(std::vector<VEQTYV3Vector> points) const override;

    int nbDirections_ = 100;
    int maxPlanes_ = 200;
    double rankRatio_ = 0.2;
};
