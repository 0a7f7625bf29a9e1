#pragma once

#include "Frame/VEQDynPublicRef.h"
#include "GeometryOps/Bounds/VEQDynConvexHullOp.h"
#include "GeometryOps/VEQDynPolyMeshOp.h"
#include "Shapes/Meshes/VEQDynIPolyMesh.h"

class VEQDynMesh;
class VEQDynShape;

/// Closed convex mesh of a convex solid. A mesh is its own triangulation.
///
/// Spheres, cylinders and capsules become rings of vertices around the z axis, joined ring to ring, from one pole to
/// the other.
class VEQDynTriangulationOp final : public VEQDynPolyMeshOp {
public:
    VEQDynTriangulationOp(VEQMemAllocator& allocator, const VEQIPolyMeshCreator& creator, VEQDynShape& shape);
    ~VEQDynTriangulationOp() override;

    /// Distance allowed between the widest circles and their chords. As no circle gets more than 720 vertices for it,
    /// `GetTolerance` tells after a run what was reached. Between the circles triangles lie deeper below the surface,
    /// by up to four times the tolerance, and six times where the ends of a capsule differ.
    void SetTolerance(double tolerance) { tolerance_ = tolerance; }
    double GetTolerance() const { return tolerance_; }
    /// Of edges along a circle and of the steps between circles, or the sides of the squares on a box: the edges across
    /// them are up to twice as long. 0: edges may be as long as the shape is wide, and longer on wires and sheets.
    void SetMaxEdgeLength(double length) { maxEdgeLength_ = length; }
    /// Makes the triangles of round shapes so small that all of them keep both, where 720 vertices on a circle allow
    /// it: up to six times as many. Off unless it is set. `EstimateNumberOfVertices` does not count them.
    void SetStrict(bool isStrict) { isStrict_ = isStrict; }

    /// Number of vertices that a run makes, or more of them; 0 for shapes that cannot be triangulated.
    int EstimateNumberOfVertices();

    /// Null before the run and after one that failed.
    VEQDynMesh* GetResultMesh() const { return resultMesh_.Get(); }

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_Triangulation; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;

private:
    struct Fit {
        double deviation = 0.0, longestEdge = 0.0;
    };
    TYVDynHRESULT Compute() override;
    SolidHull FillOtherSolid() const;
    TYVDynHRESULT BuildMesh();
    TYVDynHRESULT BuildStrictly();
    Fit MeasureFit() const;

    VEQIPolyMeshCreator creator_;
    VEQDynShape& shape_;
    double tolerance_ = 1e-14;
    double maxEdgeLength_ = 0.0;
    bool isStrict_ = false;
    VEQDynPublicRef<VEQDynMesh> resultMesh_;
};
