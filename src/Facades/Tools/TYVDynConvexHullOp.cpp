/*
 * Builds the convex hull of a mesh, exactly or approximately. Work holds both operations on the
 * same mesh, and the mode given at construction fixes which of them Run and GetResultMesh reach
 * through the chosen pointer.
 */
#include <TYVDynamics/TYVDynConvexHullOp.h>

#include <TYVDynamics/TYVDynMesh.h>

#include <algorithm>

#include "Facades/Shapes/CopyShape.h"
#include "Facades/Tools/ToolMemory.h"
#include "GeometryOps/Bounds/VEQDynConvexHullOp.h"

struct TYVDynConvexHullOp::Work {
    Work(VEQMemAllocator& allocator, VEQDynMesh& input)
        : mesh(&input), exact(allocator, {&allocator}, input), approximated(allocator, {&allocator}, input) {}

    // Declared before the operations so that it is destroyed after them and holds the mesh while
    // they exist.
    VEQDynPublicRef<VEQDynMesh> mesh;
    VEQDynCHOpQuick exact;
    VEQDynCHOpApproximated approximated;
    VEQDynConvexHullOp* chosen = nullptr;
};

TYVDynConvexHullOp* TYVDynCreateConvexHullOp(VEQMemAllocator& allocator, TYVDynFactory& factory, TYVDynMesh& mesh,
                                             TYVDynConvexHullMode mode) {
    return MakeTool<TYVDynConvexHullOp>(allocator, factory, mesh, mode);
}

TYVDynConvexHullOp::TYVDynConvexHullOp(VEQMemAllocator& allocator, TYVDynFactory& factory, TYVDynMesh& mesh,
                                       TYVDynConvexHullMode mode)
    : TYVDynToolsOp(allocator), factory_(factory), work_(std::make_unique<Work>(allocator, mesh.GetTYVDynMeshImpl())) {
    work_->chosen = &work_->exact;
    if (mode == TYVDynConvexHullMode_Approximated) work_->chosen = &work_->approximated;
}

TYVDynConvexHullOp::~TYVDynConvexHullOp() = default;

TYVDynHRESULT TYVDynConvexHullOp::Run() {
    return RunTool(*work_->chosen);
}

TYVDynMesh* TYVDynConvexHullOp::GetResultMesh() const {
    const VEQDynMesh* result = work_->chosen->GetResultMesh();
    return result ? CopyMesh(factory_, *result) : nullptr;
}

void TYVDynConvexHullOp::SetTargetVertexCount(int count) {
    // Reaches only the approximated operation, so an exact hull is unaffected. The count serves as
    // a limit on planes, at most two per direction: with 10 directions, 50 becomes 20. Negative
    // counts are ignored.
    if (count >= 0) work_->approximated.SetMaxPlanes(std::min(count, 2 * work_->approximated.GetNbDirections()));
}
