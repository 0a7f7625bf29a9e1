#pragma once

#include "Support/VEQTYV3Vector.h"

/// What the motion solver finds out about a body for the step under way. It alone writes this, and all others read it.
/// It stands in the body, since an array beside it takes steps of large models 3 to 10 % longer.
struct MotionNotes {
    int islandIndex = -1;
    int nbContacts = 0;            // and joints
    int nbTouched = 0;             // bodies that may push it
    bool isForceVariable = false;  // a spring pushes the body, by a force that depends on its motion
    bool mayGoFar = false;         // loads may take it far
    bool isPushedOn = false;       // by the hand that takes it, or others that it meets, to a keyframe
    /// Sum of the forces by which springs push it at the beginning, whatever their directions.
    double springForces = 0.0;
    /// How far its joints may take it besides, in any direction, or a hand by turning it or pushing it on.
    double wayByOthers = 0.0;
    /// Way of its centre of mass by its own loads and springs, as joints let it go, or by the hand that leads it; and
    /// the turn that loads and springs alone would give it.
    VEQTYV3Vector wayByLoads, turnByLoads;
};
