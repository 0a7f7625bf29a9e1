#pragma once

#include <optional>

#include "Support/VEQTYVTransformation.h"

class MeshWheel;
class VEQDynCollidable;
class VEQDynPhysical;
class VEQDynShape;

/// What others touch of a body: its shape, or the round wheel for which that stands while it rolls on. A fine mesh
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

    /// Where the axis stands about which all of it is round, as a roller or a wheel with its hub: along z. Nothing for
    /// others, balls and capsules among them.
    std::optional<VEQTYVTransformation> FindAxis() const;

    /// False for most of those that have no such axis, so that nobody looks for it.
    static bool MayHaveAxis(const VEQDynCollidable& collidable);

    /// What others touch of a part of a compound: likewise.
    struct Part {
        const VEQDynShape* shape;
        VEQTYVTransformation placement;
    };
    /// In a placement whose lengths are so many times those of the shape.
    static Part FindPart(const VEQDynCollidable& collidable, const VEQDynShape& part,
                         const VEQTYVTransformation& placement, double unit);

private:
    const VEQDynCollidable& collidable_;
    const VEQDynShape* shape_;
    const MeshWheel* wheel_ = nullptr;
};

/// What touches: a part of a compound, or the whole shape. None where the host has taken it away.
struct TouchingPart {
    TouchingPart(const VEQDynCollidable& collidable, unsigned feature);

    const VEQDynShape* shape;
    VEQTYVTransformation placement;
    bool isWhole = true;

private:
    explicit TouchingPart(const TouchedShape& whole) : shape(whole.Get()), placement(whole.GetPlacement()) {}
};

/// False for most of those that touch by no side about whose own middle they may turn: boxes, and balls and capsules
/// about their centre of mass. Their surfaces turn as they do.
bool MayHaveRoundSide(const VEQDynPhysical& body);

/// Where a jointed body touches with the round side of a part, or of a disc or ball whose centre of mass is elsewhere,
/// as cams do: the place of the body that the surface goes along with. It looks the same however that turns about its
/// own middle. Otherwise the place where they touch.
VEQTYV3Point FindPlaceOfRoundSide(const VEQDynPhysical& body, unsigned feature, const VEQTYV3Point& point,
                                  const VEQTYV3Vector& normal);
