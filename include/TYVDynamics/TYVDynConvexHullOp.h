#pragma once

#include <memory>

#include <TYVDynamics/TYVDynHRESULT.h>
#include <TYVDynamics/TYVDynToolsOp.h>

class TYVDynFactory;
class TYVDynMesh;

enum TYVDynConvexHullMode : int {
    TYVDynConvexHullMode_Approximated = 0,  ///< few faces, a little outside
    TYVDynConvexHullMode_Exact = 1,         ///< the outermost vertices of the mesh, unchanged
};

/// Finds the convex hull of the vertices of a mesh. A flat mesh gets a hull with a little thickness.
class TYVDynConvexHullOp final : public TYVDynToolsOp {
public:
    TYVDynConvexHullOp(VEQMemAllocator& allocator, TYVDynFactory& factory, TYVDynMesh& mesh, TYVDynConvexHullMode mode);
    ~TYVDynConvexHullOp() override;

    /// Fails for a mesh without vertices whose coordinates are numbers.
    virtual TYVDynHRESULT Run();
    /// A new mesh, the host's to release; null without a result.
    virtual TYVDynMesh* GetResultMesh() const;
    /// Makes an approximated hull coarser or finer, up to 200; an exact one has no use for it.
    virtual void SetTargetVertexCount(int count);

private:
    struct Work;

    TYVDynFactory& factory_;
    std::unique_ptr<Work> work_;
};

extern "C" {
/// Null without memory.
TYVDynConvexHullOp* TYVDynCreateConvexHullOp(VEQMemAllocator& allocator, TYVDynFactory& factory, TYVDynMesh& mesh,
                                             TYVDynConvexHullMode mode);
}
