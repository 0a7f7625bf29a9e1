#pragma once

#include <span>
#include <vector>

#include "Collision/VEQDynCDContact.h"
#include "Shapes/VEQDynShape.h"

/// Flat faces that lie on each other press each other all over, but their contacts stand at the corners of where they
/// touch. Friction would hold a face too strongly there against turning on the spot, so it acts nearer to the middle.

/// Arm by which friction holds them against that under an even pressure: the mean distance of the points of the common
/// face from its middle. 0: they do not touch in a flat face.
double MeasureFrictionArm(std::span<const VEQDynCDContact> corners, const VEQDynShape& a, const VEQDynShape& b);

/// Tells that to the contacts that are left of the corners.
void SetFrictionLevers(double arm, std::span<VEQDynCDContact> contacts);

/// A wheel touches the ground along a line, but its contacts stand at the ends of that. In a bend each end slides its
/// own way, and both pull as hard, wherever between them the wheel rolls. It rolls about the middle, so that has a
/// contact, too.
void AddMiddleOfLine(std::vector<VEQDynCDContact>& contacts);
