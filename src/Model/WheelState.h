#pragma once

#include "Support/VEQTYV3Vector.h"

/// How a wheel of a vehicle hangs and rolls: what a step leaves for the next one.
struct WheelState {
    double suspensionPosition = 0.0, suspensionVelocity = 0.0;  // how far and how fast the spring is pressed in
    double angularSpeed = 0.0, spinAngle = 0.0;
    bool isInContact = false;
    bool isSliding = false;
    bool isForceLimited = false;  // since the last look at sliding
    VEQTYV3Vector worldSuspensionDirection;
};
