/*
 * Splits a mesh into convex parts and hands the result back part by part or as one shape. Settings
 * go to the operation held in Work, Run does the decomposition, and the getters then copy results
 * out through the factory, so Run has to come first.
 */
#include <TYVDynamics/TYVDynApproxConvexDecompOp.h>

#include <TYVDynamics/TYVDynMesh.h>

#include "Facades/HostValues.h"
#include "Facades/Shapes/CopyShape.h"
#include "Facades/Tools/ToolMemory.h"
#include "GeometryOps/Decomposition/VEQDynConvexDecompositionOp.h"

struct TYVDynApproxConvexDecompOp::Work {
    Work(VEQMemAllocator& allocator, VEQDynMesh& mesh) : op(allocator, {&allocator}, mesh) {}

    VEQDynConvexDecompositionOp op;
};

TYVDynApproxConvexDecompOp* TYVDynCreateApproxConvexDecompOp(VEQMemAllocator& allocator, TYVDynFactory& factory,
                                                             TYVDynMesh& mesh) {
    return MakeTool<TYVDynApproxConvexDecompOp>(allocator, factory, mesh);
}

TYVDynApproxConvexDecompOp::TYVDynApproxConvexDecompOp(VEQMemAllocator& allocator, TYVDynFactory& factory,
                                                       TYVDynMesh& mesh)
    : TYVDynToolsOp(allocator), factory_(factory), work_(std::make_unique<Work>(allocator, mesh.GetTYVDynMeshImpl())) {}

// Defined here, where Work is complete, because unique_ptr cannot delete an incomplete type.
TYVDynApproxConvexDecompOp::~TYVDynApproxConvexDecompOp() = default;

void TYVDynApproxConvexDecompOp::SetThreshold(double threshold) {
    if (!RefuseBadNumbers(factory_, threshold)) work_->op.SetThreshold(threshold);
}

void TYVDynApproxConvexDecompOp::SetMinimumSize(double size) {
    // The size ends up as the operation's concavity tolerance.
    if (!RefuseBadNumbers(factory_, OrInfinite{size})) work_->op.SetConcavityTolerance(size);
}

void TYVDynApproxConvexDecompOp::SetMode(int mode) {
    work_->op.SetMode(mode);
}

TYVDynHRESULT TYVDynApproxConvexDecompOp::Run() {
    return RunTool(work_->op);
}

int TYVDynApproxConvexDecompOp::GetNbParts() const {
    return work_->op.GetNbParts();
}

TYVDynMesh* TYVDynApproxConvexDecompOp::GetPart(int i) const {
    // Valid indices run from 0 to GetNbParts() - 1; with 4 parts, index 4 gives null.
    if (i < 0 || i >= GetNbParts()) return nullptr;
    return CopyMesh(factory_, *work_->op.GetParts()[i]);
}

TYVDynShape* TYVDynApproxConvexDecompOp::GetResultShape(bool byCuts) const {
    const VEQDynShape* result = work_->op.GetFlatResult();
    // The tree result replaces the flat one even when it is null, so there is no falling back.
    if (byCuts) result = work_->op.GetTreeResult();
    return result ? CopyShape(factory_, *result) : nullptr;
}
