#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "GeometryOps/CastRay.h"
#include "GeometryOps/VEQDynPolyMeshOp.h"
#include "Shapes/Queries/VEQDynRay.h"
#include "Support/VEQTYVArray.h"

class VEQDynShape;

/// Finds the first hit of a ray with a shape; both are given in the frame of the shape and must outlive every run. The
/// length of the ray plays no part: compare it with the distance of the hit. `CastRay` tells what counts as a hit.
///
/// Points, lines, curves, triangles, sphere sets and the host's own shapes cannot be hit: the run fails, also when a
/// compound has such a part, and for a ray without direction.
class VEQDynRayCastingOp final : public VEQDynPolyMeshOp {
public:
    VEQDynRayCastingOp(VEQMemAllocator& allocator, const VEQDynRay& ray, const VEQDynShape& shape);
    /// Makes the operator ready for another ray and shape, as if it were new.
    void Reset(const VEQDynRay& ray, const VEQDynShape& shape);
    /// Null for a shape that cannot be hit.
    static std::unique_ptr<VEQDynRayCastingOp> CreateOperator(VEQMemAllocator& allocator, const VEQDynRay& ray,
                                                              const VEQDynShape& shape);
    /// `Reset`, which fails without an operator and for a shape that cannot be hit.
    static TYVDynHRESULT ResetOperator(VEQDynRayCastingOp* op, const VEQDynRay& ray, const VEQDynShape& shape);

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_RayCasting; }

    /// At first 1e-5 of the shape's diameter and of the distance between the ray's origin and the shape's; it can only
    /// be raised.
    double GetRequestedTolerance() const { return tolerance_; }
    void SetTolerance(double tolerance) { tolerance_ = coarsest_ = std::max(tolerance_, tolerance); }
    /// The same, and after a run the largest one that a part of a compound was tested with.
    double GetTolerance() const { return coarsest_; }

    bool HasHit() const { return hit_.has_value(); }
    // These fail without a hit and leave their argument as it is.
    TYVDynHRESULT GetHitPoint(VEQTYV3Vector& point) const;
    TYVDynHRESULT GetHitNormal(VEQTYV3Vector& normal) const;
    TYVDynHRESULT GetHitElement(int& featureId) const;

    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;

private:
    TYVDynHRESULT Compute() override;

    const VEQDynRay* ray_;
    const VEQDynShape* shape_;
    double tolerance_, coarsest_;
    std::optional<VEQDynRayHit> hit_;
};

// What clients call it for shapes of their own choice.
using VEQDynRCOpSphere = VEQDynRayCastingOp;
using VEQDynRCOpBox = VEQDynRayCastingOp;
using VEQDynRCOpCylinder = VEQDynRayCastingOp;
using VEQDynRCOpCapsule = VEQDynRayCastingOp;
using VEQDynRCOpConvex = VEQDynRayCastingOp;
using VEQDynRCOpMesh = VEQDynRayCastingOp;
using VEQDynRCOpPlane = VEQDynRayCastingOp;
using VEQDynRCOpHeightField = VEQDynRayCastingOp;
using VEQDynRCOpCompound = VEQDynRayCastingOp;

/// Finds the first hit of a ray with several placed shapes. Ray and placements are given in a common frame.
class VEQDynRayCastingShapeSetOp final : public VEQDynPolyMeshOp {
public:
    VEQDynRayCastingShapeSetOp(VEQMemAllocator& allocator, const VEQDynRay& ray,
                               const VEQTYVArray<VEQDynShape*>& shapes,
                               const VEQTYVArray<VEQTYVTransformation*>& placements);

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_RayCastingShapeSet; }

    bool HasHit() const { return hitShape_ >= 0; }
    /// Index of the shape; −1 without a hit. Of two at the same distance the first one counts.
    int GetHitShape() const { return hitShape_; }
    const VEQTYV3Vector& GetHitPoint() const { return hitPoint_; }
    const VEQTYV3Vector& GetHitNormal() const { return hitNormal_; }
    /// Suits the shape that is largest and farthest from the ray's origin; all are tested with it.
    double GetTolerance() const { return tolerance_; }

    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;

private:
    TYVDynHRESULT Compute() override;
    /// Fails for lists that do not fit each other.
    TYVDynHRESULT PlaceRays();

    const VEQDynRay& ray_;
    const VEQTYVArray<VEQDynShape*>& shapes_;
    const VEQTYVArray<VEQTYVTransformation*>& placements_;
    std::vector<VEQDynUnitRay> rays_;  // in the frames of the shapes
    double tolerance_ = 0.0;
    int hitShape_ = -1;
    VEQTYV3Vector hitPoint_;
    VEQTYV3Vector hitNormal_;
};
