#pragma once

#include "Collision/VEQDynCDContact.h"
#include "Shapes/VEQDynShape.h"

/// How a body has moved a little from one placement to another, and how its surface bends.
class SurfaceWay {
public:
    /// Not those of all round shapes, nor of meshes with seams.
    static bool Knows(const VEQDynShape& shape);
    SurfaceWay(const VEQDynShape& shape, const VEQTYVTransformation& from, const VEQTYVTransformation& to);

    /// Of the point of the body that was there.
    VEQTYV3Vector Get(const VEQTYV3Point& point) const { return way_ + Cross(turn_, point - from_); }
    const VEQTYV3Vector& GetTurn() const { return turn_; }
    /// How the outward normal turns as one goes along the surface, from where it looks so. Edges of boxes and meshes
    /// count as flat.
    VEQTYV3x3Matrix MeasureCurvature(const VEQTYV3Vector& outward) const;

private:
    VEQTYV3Point from_;
    VEQTYV3Vector way_, turn_;
    VEQTYV3Vector axis_;
    double radius_ = 0.0;  // about the axis; 0: all is flat
    bool hasRims_ = false;
};

/// Lets a contact go on with two surfaces that may roll on each other, to where their normals are opposite now. Left
/// behind, it would push on who rolls; carried too far, it would hold him back.
void RollOn(const SurfaceWay& wayOfA, const SurfaceWay& wayOfB, VEQDynCDContact& contact);
