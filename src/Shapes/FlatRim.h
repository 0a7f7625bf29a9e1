#pragma once

#include "Shapes/VEQDynShape.h"

/// A round flat end that looks along the z axis of its frame, up or down, given by the corners of a polygon.
struct FlatRim {
    double radius, height;
    int id;  // of the rim

    /// The polygon begins at the point that lies farthest in the direction, so that a leaning solid tips over its true
    /// edge. One that hardly leans begins at the same place always: its corners lie as low as the rim but for what
    /// weight presses them in, and rounding would turn what it rests on from step to step.
    void AddTo(VEQDynSupportFace& face, const VEQTYV3Vector& direction) const;
};
