#pragma once

#include <optional>

#include "Frame/VEQDynPublicRef.h"
#include "Frame/VEQDynRef.h"
#include "GeometryOps/VEQDynPolyMeshOp.h"
#include "Shapes/VEQDynShape.h"

/// Puts a simple shape around another one.
class VEQDynBoundingShapeOp : public VEQDynPolyMeshOp {
public:
    enum BoundingKind : int { sphere = 0, box = 1, volume = 2 };
    virtual BoundingKind GetBoundingKind() const = 0;

    /// Margin that boxes get on every side, a hundred thousandth of the shape's diameter unless it is set.
    double GetTolerance() const { return tolerance_; }
    void SetTolerance(double tolerance) { tolerance_ = tolerance; }

    /// Null until a run succeeds. A run that fails leaves the former result.
    VEQDynShape* GetResultShape() const { return resultShape_.Get(); }
    /// In the frame of the bounded shape.
    const VEQTYVTransformation& GetResultPlacement() const { return resultPlacement_; }

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_BoundingShape; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;

protected:
    VEQDynBoundingShapeOp(VEQMemAllocator& allocator, const VEQDynShape& shape)
        : VEQDynPolyMeshOp(allocator), shape_(shape), tolerance_(1e-5 * shape.GetDiameter()) {}

    /// Fails for null.
    TYVDynHRESULT SetResult(const VEQDynRef<VEQDynShape>& newShape, const VEQTYVTransformation& placement);

    const VEQDynShape& shape_;
    double tolerance_;

private:
    VEQDynPublicRef<VEQDynShape> resultShape_;
    VEQTYVTransformation resultPlacement_;
};

/// Box along the shape's principal axes of inertia, or along given ones. Fails for unbounded shapes.
class VEQDynBoundingBoxOp final : public VEQDynBoundingShapeOp {
public:
    VEQDynBoundingBoxOp(VEQMemAllocator& allocator, const VEQDynShape& shape)
        : VEQDynBoundingShapeOp(allocator, shape) {}

    /// The columns are the axes of the box.
    void SetFrame(const VEQTYV3x3Matrix& frame) { frame_ = frame; }

    BoundingKind GetBoundingKind() const override { return box; }

private:
    TYVDynHRESULT Compute() override;
    VEQTYV3x3Matrix FindPrincipalFrame() const;

    std::optional<VEQTYV3x3Matrix> frame_;
};

/// Sphere around a mesh or a sphere set, small but not the smallest.
class VEQDynBoundingSphereOp final : public VEQDynBoundingShapeOp {
public:
    VEQDynBoundingSphereOp(VEQMemAllocator& allocator, const VEQDynShape& shape)
        : VEQDynBoundingShapeOp(allocator, shape) {}

    BoundingKind GetBoundingKind() const override { return sphere; }

private:
    TYVDynHRESULT Compute() override;
};

/// Sphere or box, whichever suits the shape: for a mesh the one of less volume.
class VEQDynBoundingVolumeOp final : public VEQDynBoundingShapeOp {
public:
    VEQDynBoundingVolumeOp(VEQMemAllocator& allocator, const VEQDynShape& shape)
        : VEQDynBoundingShapeOp(allocator, shape) {}

    BoundingKind GetBoundingKind() const override { return volume; }

private:
    TYVDynHRESULT Compute() override;
};
