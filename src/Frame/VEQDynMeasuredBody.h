#pragma once

#include "Support/VEQTYV3Vector.h"

/// What the choice of units needs to know about a rigid body; all in the units that hold so far.
struct VEQDynMeasuredBody {
    double mass = 0.0;
    VEQTYV3Vector principalMoments;
    VEQTYV3Vector centerOfGravity;  // world
    bool isFixed = false;           // itself or through joints that leave it no freedom
};
