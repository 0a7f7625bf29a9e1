#pragma once

#include <initializer_list>

#include "Collision/VEQDynCDOpShapeHeightField.h"

class VEQDynCylinder;

/// A sphere, capsule or cylinder on a height field. A sphere does not fall into holes.
class VEQDynCDOpCanonicHeightField final : public VEQDynCDOpShapeHeightField {
public:
    using VEQDynCDOpShapeHeightField::VEQDynCDOpShapeHeightField;

private:
    void CollideGround() override;
    bool TouchesNearestGround() const override { return true; }
    bool IgnoresHoles() const override { return a_->GetKind() == eSphere; }

    /// Goes down to the cells that the shape touches, by halves.
    void CollideCells(const Range& range);
    void CollideCell(int i, int j);
    bool MayTouch(const Range& range, double highest) const;
    void CollideTriangle(int i, int j, bool upper);
    struct Corner {
        VEQTYV3Point node;
        VEQDynClearance clearance;
    };
    bool IsFar(std::initializer_list<const Corner*> corners) const;
    void CollidePeak(int i, int j, const Corner& peak);
    void CollideCrest(int i, int j, Direction direction);
    /// A crest through the curved side.
    void CollideSide(const Crest& crest);
    /// A crest through the rims of a cylinder.
    void CollideRims(int i, int j, Direction direction, const Crest& crest);

    /// Points of the shape that may lie lowest over ground with this normal.
    void FindLowPoints(const VEQTYV3Vector& normal);
    /// Free room between a point of the field's frame and the shape.
    VEQDynClearance GetClearance(const VEQTYV3Point& point) const;
    /// The same for the curved side alone, which for a cylinder goes on beyond the rims.
    VEQDynClearance GetSideClearance(const VEQTYV3Point& point) const;
    /// Whether the place on the side is one of the shape.
    bool IsBetweenRims(const VEQTYV3Point& point) const;

    VEQDynSupportFace low_;    // frame of the shape
    VEQTYV3Vector lowNormal_;  // that they were found for
    // Of a cylinder, else null.
    const VEQDynCylinder* cylinder_ = nullptr;
    VEQTYV3Vector axis_;  // up
};
