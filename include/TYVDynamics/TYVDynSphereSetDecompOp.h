#pragma once

#include <memory>

#include <TYVDynamics/TYVDynHRESULT.h>
#include <TYVDynamics/TYVDynToolsOp.h>

class TYVDynFactory;
class TYVDynMesh;
class TYVDynShape;

/// Replaces the solid inside a closed mesh by balls, which collide fast. They hold all of it and stick out a little.
class TYVDynSphereSetDecompOp final : public TYVDynToolsOp {
public:
    TYVDynSphereSetDecompOp(VEQMemAllocator& allocator, TYVDynFactory& factory, TYVDynMesh& mesh);
    ~TYVDynSphereSetDecompOp() override;

    /// The balls fit twice as closely with every step, and there are more of them; from 2 to 9, 7 at first.
    virtual void SetDepth(int depth);
    /// Uses no more balls than these, at least 1.
    virtual void SetNbSpheres(int count);
    /// Fails for a mesh without triangles.
    virtual TYVDynHRESULT Run();
    /// −1 before a run has succeeded; 0 for a mesh without triangles.
    virtual int GetNbSpheres() const;
    /// A new compound of sphere sets with bounding boxes, the host's to release; null without a result.
    virtual TYVDynShape* GetResultShape() const;

private:
    struct Work;

    TYVDynFactory& factory_;
    std::unique_ptr<Work> work_;  // null for a mesh without triangles
};

extern "C" {
/// Null without memory.
TYVDynSphereSetDecompOp* TYVDynCreateSphereSetDecompOp(VEQMemAllocator& allocator, TYVDynFactory& factory,
                                                       TYVDynMesh& mesh);
}
