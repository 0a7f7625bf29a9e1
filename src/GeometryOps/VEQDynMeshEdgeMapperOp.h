#pragma once

#include "Frame/VEQDynRef.h"
#include "GeometryOps/Bounds/VEQDynBoundingTree.h"
#include "GeometryOps/VEQDynPolyMeshOp.h"

class VEQDynMesh;
class VEQDynSkeletonTree;

/// Cuts a mesh into one patch around each edge of a skeleton that lies inside it.
///
/// Triangles that clearly lie nearest to one edge go to it at once; from there the patches grow over the surface until
/// they meet, so each hangs together. Loose parts of the mesh go to the nearest edge. An edge without length, or one
/// that doubles an earlier one, gets nothing.
class VEQDynMeshEdgeMapperOp final : public VEQDynPolyMeshOp {
public:
    /// Both must outlive the operator and its result. A mesh without adjacency gets one.
    VEQDynMeshEdgeMapperOp(VEQMemAllocator& allocator, const VEQDynSkeletonTree& skeleton, VEQDynMesh& mesh)
        : VEQDynPolyMeshOp(allocator), skeleton_(skeleton), mesh_(mesh) {}

    /// Root with one element for each edge, that of edge e at e − 1, which bounds the sub-mesh of the patch. Null until
    /// a run succeeds.
    VEQDynBoundingTree* GetResult() const { return result_.Get(); }

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_MeshEdgeMapper; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;
    /// Has no figures to tell, but its line all the same.
    void PrintInfo() const override;

private:
    TYVDynHRESULT Compute() override;

    const VEQDynSkeletonTree& skeleton_;
    VEQDynMesh& mesh_;
    VEQDynRef<VEQDynBoundingTree> result_;
};
