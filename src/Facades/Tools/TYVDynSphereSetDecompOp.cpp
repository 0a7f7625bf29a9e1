/*
 * Decomposes a mesh into a set of spheres and returns them as a shape. Settings, Run and results
 * all go through Work, which exists only if the mesh has triangles, so the methods test for it
 * before use.
 */
#include <TYVDynamics/TYVDynSphereSetDecompOp.h>

#include <TYVDynamics/TYVDynMesh.h>

#include "Facades/Shapes/CopyShape.h"
#include "Facades/Tools/ToolMemory.h"
#include "GeometryOps/Decomposition/VEQDynSphereSetDecompositionOp.h"
#include "Shapes/Meshes/VEQDynMesh.h"

struct TYVDynSphereSetDecompOp::Work {
    Work(VEQMemAllocator& allocator, VEQDynMesh& decomposed) : mesh(&decomposed), op(allocator, decomposed) {}

    // Declared before op so that the mesh is still held when the operation is destroyed.
    VEQDynPublicRef<VEQDynMesh> mesh;
    VEQDynSphereSetDecompositionOp op;
};

TYVDynSphereSetDecompOp* TYVDynCreateSphereSetDecompOp(VEQMemAllocator& allocator, TYVDynFactory& factory,
                                                       TYVDynMesh& mesh) {
    return MakeTool<TYVDynSphereSetDecompOp>(allocator, factory, mesh);
}

TYVDynSphereSetDecompOp::TYVDynSphereSetDecompOp(VEQMemAllocator& allocator, TYVDynFactory& factory, TYVDynMesh& mesh)
    : TYVDynToolsOp(allocator), factory_(factory) {
    // A mesh without triangles leaves work_ null: the setters then do nothing, Run fails, the
    // count is 0 and the result shape is null.
    if (mesh.GetNbTriangles() > 0) work_ = std::make_unique<Work>(allocator, mesh.GetTYVDynMeshImpl());
}

TYVDynSphereSetDecompOp::~TYVDynSphereSetDecompOp() = default;

void TYVDynSphereSetDecompOp::SetDepth(int depth) {
    if (work_) work_->op.SetDepth(depth);
}

void TYVDynSphereSetDecompOp::SetNbSpheres(int count) {
    if (work_) work_->op.SetNbSpheres(count);
}

TYVDynHRESULT TYVDynSphereSetDecompOp::Run() {
    return work_ ? RunTool(work_->op) : TYVDynFailure;
}

int TYVDynSphereSetDecompOp::GetNbSpheres() const {
    return work_ ? work_->op.GetNbSpheres() : 0;
}

TYVDynShape* TYVDynSphereSetDecompOp::GetResultShape() const {
    return work_ && work_->op.GetResult() ? CopyShape(factory_, *work_->op.GetResult()) : nullptr;
}
