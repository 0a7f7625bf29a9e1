#pragma once

#include <memory>

#include <TYVDynamics/TYVDynHRESULT.h>
#include <TYVDynamics/TYVDynToolsOp.h>

class TYVDynFactory;
class TYVDynMesh;
class TYVDynShape;

/// A status of `TYVDynApproxConvexDecompOp::Run`.
inline constexpr TYVDynHRESULT TYVDynVolumeNotKept = 1;

/// Takes a mesh apart into parts that are nearly convex: together their hulls are a body that collides fast.
///
/// The mesh is cut where it folds inward, the deepest fold first. A fold stays when the hull of its part reaches beyond
/// it by less than the minimum size, or by less than a fraction of what the deepest fold had at first. Places that
/// differ by a hundred thousandth of the mesh's size count as the same, so coordinates may be rounded to six digits.
class TYVDynApproxConvexDecompOp final : public TYVDynToolsOp {
public:
    TYVDynApproxConvexDecompOp(VEQMemAllocator& allocator, TYVDynFactory& factory, TYVDynMesh& mesh);
    ~TYVDynApproxConvexDecompOp() override;

    /// One minus that fraction: 0.9 at first. With 1 only the minimum size counts.
    virtual void SetThreshold(double threshold);
    /// Cuts may be uneven by it, too, so that they leave no thinner slices. 0 at first.
    virtual void SetMinimumSize(double size);
    /// What cuts follow: 0 the deepest fold, 1 several folds at once where that saves parts, as at first, 2 also the
    /// main directions of the part.
    virtual void SetMode(int mode);
    /// Fails for a mesh without usable triangles. `TYVDynVolumeNotKept` when there are parts, but together they have
    /// less than 0.99 or more than 1.3 times the volume of the mesh, so that they may fill its hollows.
    virtual TYVDynHRESULT Run();

    virtual int GetNbParts() const;
    /// A new convex mesh, the host's to release; null when there is no such part.
    virtual TYVDynMesh* GetPart(int i) const;
    /// A new shape of all parts with bounding spheres, the host's to release: one compound for each cut, one inside the
    /// other, or a single compound. Null without a result.
    virtual TYVDynShape* GetResultShape(bool byCuts) const;

private:
    struct Work;

    TYVDynFactory& factory_;
    std::unique_ptr<Work> work_;
};

extern "C" {
/// Null without memory.
TYVDynApproxConvexDecompOp* TYVDynCreateApproxConvexDecompOp(VEQMemAllocator& allocator, TYVDynFactory& factory,
                                                             TYVDynMesh& mesh);
}
