#pragma once

#include "GeometryOps/VEQDynPolyMeshOp.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynMesh;
class VEQDynSubMesh;

/// Builds the bounding tree of a mesh and gives it to the mesh. Fails for a mesh without triangles; the
/// mesh then keeps the tree it had.
class VEQDynBoundingTreeOp final : public VEQDynPolyMeshOp {
public:
    enum TreeKind : int {
        AlignedBoxes = 0,   ///< along the axes of the frame into which the placement leads
        OrientedBoxes = 1,  ///< along the axes that suit the mesh
    };

    /// Bounds the triangles of the sub-mesh only, when there is one.
    VEQDynBoundingTreeOp(VEQMemAllocator& allocator, VEQDynMesh& mesh, const VEQDynSubMesh* subMesh = nullptr)
        : VEQDynPolyMeshOp(allocator), mesh_(mesh), subMesh_(subMesh) {}

    void SetTreeKind(TreeKind kind) { treeKind_ = kind; }
    void SetPlacement(const VEQTYVTransformation& placement) { placement_ = placement; }

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_BoundingTree; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;
    /// Depth, number of leaves and nodes, and the mean number of leaves that hold a triangle.
    void PrintInfo() const override;

private:
    TYVDynHRESULT Compute() override;

    VEQDynMesh& mesh_;
    const VEQDynSubMesh* subMesh_;
    TreeKind treeKind_ = OrientedBoxes;
    VEQTYVTransformation placement_;
};
