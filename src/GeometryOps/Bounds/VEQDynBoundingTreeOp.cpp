#include "GeometryOps/Bounds/VEQDynBoundingTreeOp.h"

#include <algorithm>

#include "GeometryOps/VEQDynOperatorRecorder.h"
#include "Shapes/Meshes/VEQDynSubMesh.h"
#include "Shapes/Queries/VEQDynBoxTree.h"
#include "Support/PrintOut.h"

TYVDynHRESULT VEQDynBoundingTreeOp::Compute() {
    std::vector<int> triangles;
    if (subMesh_) {
        triangles = subMesh_->GetTriangles();
    } else {
        for (VEQDynPolyMeshTriangleCursor t(mesh_.GetPolyMesh()); !t.IsEnd(); t.Next())
            triangles.push_back(t.index);
    }
    const VEQTYV3x3Matrix alignment = placement_.GetMatrix().Transpose();
    VEQDynBoxTree boxes(mesh_, triangles, treeKind_ == AlignedBoxes ? &alignment : nullptr);
    if (boxes.IsEmpty()) return TYVDynFailure;
    mesh_.SetBoxTree(std::move(boxes));
    return TYVDynSuccess;
}

void VEQDynBoundingTreeOp::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(static_cast<int>(treeKind_));
    writer.Write(VEQDynBoxTree::leafSize);
    writer.Write(&mesh_);
    double placement[12];
    std::copy_n(&placement_.GetVector().x, 3, placement);
    std::copy_n(placement_.GetMatrix().GetBuffer(), 9, placement + 3);
    writer.Write(placement);
}

void VEQDynBoundingTreeOp::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(&mesh_);
}

void VEQDynBoundingTreeOp::PrintInfo() const {
    if (!mesh_.GetBoxTree()) return;
    const VEQDynBoxTree& boxes = *mesh_.GetBoxTree();
    int nbLeaves = 0;
    for (std::size_t i = 0; i < boxes.GetNbNodes(); ++i)
        nbLeaves += boxes.IsLeaf(i);
    const double efficiency =
        mesh_.GetNbTriangles() > 0 ? static_cast<double>(boxes.GetTriangles().size()) / mesh_.GetNbTriangles() : -1.0;
    PrintOut("Info:\tDepth\t%d\tNbTNodes\t%d\tNbNodes\t%zu\tEfficiency\t%g\n", boxes.FindDepth(), nbLeaves,
             boxes.GetNbNodes(), efficiency);
}
