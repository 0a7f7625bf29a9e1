#pragma once

#include <span>

#include "Shapes/VEQDynShape.h"

/// Smallest feature of a convex mesh that holds all the given vertices, between which a contact point lies. When they
/// don't make up a feature themselves, it is the one under the contact point in the flat face that they span.
VEQDynSupportFeature FindMeshSupportFeature(const VEQDynMesh& mesh, const VEQTYV3Vector& point,
                                            std::span<const int> vertices, double tolerance);
