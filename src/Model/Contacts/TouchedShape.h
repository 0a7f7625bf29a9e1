#pragma once

#include "Support/VEQTYVTransformation.h"

class MeshWheel;
class VEQDynCollidable;
class VEQDynShape;

/// What others touch of a body: its shape, or the round wheel for which that stands while it rolls on. A fine prism
/// that is too slow to get over its next corner comes to rest on a side.
class TouchedShape {
public:
    explicit TouchedShape(const VEQDynCollidable& collidable);

    /// Null where the collidable has none.
    const VEQDynShape* Get() const { return shape_; }
    bool IsWheel() const { return wheel_; }
    /// Where the body is.
    VEQTYVTransformation GetPlacement() const;
    /// In another placement of the body, whose lengths are so many times those of the shape.
    VEQTYVTransformation GetPlacement(const VEQTYVTransformation& ofBody, double unit) const;

private:
    const VEQDynCollidable& collidable_;
    const VEQDynShape* shape_;
    const MeshWheel* wheel_ = nullptr;
};
