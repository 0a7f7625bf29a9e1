#pragma once

#include "Frame/VEQDynRef.h"
#include "GeometryOps/VEQDynPolyMeshOp.h"
#include "Shapes/VEQDynShape.h"

class VEQDynMesh;

/// Approximates the solid inside a closed mesh by balls, for fast collisions. They come as a tree of compounds with
/// sphere sets as leaves, where every node has a bounding shape. Fails for a mesh without triangles.
class VEQDynSphereSetDecompositionOp final : public VEQDynPolyMeshOp {
public:
    /// Shapes around the nodes of the result.
    enum BoundingKind : int { sphere = 2, box = 3 };

    VEQDynSphereSetDecompositionOp(VEQMemAllocator& allocator, const VEQDynMesh& mesh)
        : VEQDynPolyMeshOp(allocator), mesh_(mesh) {}

    /// Works with 2^(depth − 1) cells along the mesh; the balls stick out by about three. 7 unless it is set, 9 at
    /// most; ignored below 2.
    void SetDepth(int depth);
    /// Lets the balls stick out as far as it takes to do with this many. Ignored below 1.
    void SetNbSpheres(int count);
    void SetBoundingKind(BoundingKind kind) { boundingKind_ = kind; }

    /// Null until a run succeeds.
    VEQDynShape* GetResult() const { return result_.Get(); }
    /// −1 without a result.
    int GetNbSpheres() const { return result_ ? nbSpheres_ : -1; }

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_SphereSetDecomposition; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;
    /// Depth, number of balls, and the volume of all bounding shapes together.
    void PrintInfo() const override;

private:
    TYVDynHRESULT Compute() override;
    VEQDynRef<VEQDynMesh> CloseMesh() const;

    static constexpr int finestDepth = 9;  // takes a quarter of a gigabyte

    const VEQDynMesh& mesh_;
    int depth_ = 7;
    int wantedSpheres_ = 0;  // 0 for any number
    BoundingKind boundingKind_ = box;
    VEQDynRef<VEQDynShape> result_;
    int nbSpheres_ = 0;
};
