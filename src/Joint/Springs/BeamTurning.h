#pragma once

#include <array>

class VEQDynBeam;

/// How hard the load of a beam holds A and B where they are, besides what the stiffness of its law tells: above all, it
/// turns with them. Twelve rows of twelve values: for A and then for B, along the axes of the world and then about
/// them, at the centre of mass. Symmetric, as for bodies whose loads balance.
std::array<double, 144> ComputeTurning(const VEQDynBeam& beam);
