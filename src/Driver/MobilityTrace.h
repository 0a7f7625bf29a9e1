#pragma once

#include "Support/VEQTYVMatrix.h"

class VEQDynPhysical;

/// Prints, for VEQDynZOR4RigidificationDebug, how dependent the equations of closed loops are that leave two bodies
/// these motions relative to each other. Six rows, a column for each: three turns, then three slides.
void TraceMobility(const VEQDynPhysical& a, const VEQDynPhysical& b, const VEQTYV3Point& point,
                   const VEQTYVMatrix& motions, int nbMotions);
