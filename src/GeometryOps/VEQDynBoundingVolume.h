#pragma once

#include "Frame/VEQDynPublicRef.h"
#include "Shapes/VEQDynBox.h"

/// Shape in its place around the triangles of a bounding-tree node.
class VEQDynBoundingVolume {
public:
    enum Type : int { shape = 0, alignedBox = 1 };

    virtual ~VEQDynBoundingVolume() = default;
    virtual Type GetVolumeType() const = 0;
    virtual const VEQDynShape& GetShape() const = 0;
    /// In the frame of the tree.
    const VEQTYVTransformation& GetPlacement() const { return placement_; }

protected:
    explicit VEQDynBoundingVolume(const VEQTYVTransformation& placement) : placement_(placement) {}

private:
    VEQTYVTransformation placement_;
};

/// Box along the axes of the tree.
class VEQDynBVAABB final : public VEQDynBoundingVolume {
public:
    VEQDynBVAABB(VEQMemAllocator& allocator, const VEQDynAABB& corners)
        : VEQDynBoundingVolume({(corners.min + corners.max) / 2.0, {}}), corners_(corners), box_(allocator, 1, 1, 1) {
        box_.SetHalfExtents((corners.max - corners.min) / 2.0);
    }

    Type GetVolumeType() const override { return alignedBox; }
    const VEQDynBox& GetShape() const override { return box_; }
    const VEQDynAABB& GetCorners() const { return corners_; }

private:
    VEQDynAABB corners_;
    VEQDynBox box_;
};

/// Any shape; an oriented box in the trees of meshes.
class VEQDynBVShape final : public VEQDynBoundingVolume {
public:
    VEQDynBVShape(VEQDynShape& shape, const VEQTYVTransformation& placement)
        : VEQDynBoundingVolume(placement), shape_(&shape) {}

    Type GetVolumeType() const override { return Type::shape; }
    const VEQDynShape& GetShape() const override { return *shape_; }

private:
    VEQDynPublicRef<VEQDynShape> shape_;
};
