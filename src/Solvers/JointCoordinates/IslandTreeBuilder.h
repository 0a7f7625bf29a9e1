#pragma once

#include <vector>

#include "Equations/TreeParts.h"

/// Makes a tree of bodies and joints. It grows from the ground along the joints of highest priority (the smallest
/// number), among these along those that leave the least freedom, so that branches are short, or so that loops are, where
/// these would be far longer otherwise. A body that nothing holds to the ground moves freely and starts a branch of its
/// own. Flexible bodies get their modes, for what holds them there.
TreeParts BuildIslandTree(const std::vector<VEQDynPhysical*>& bodies, const std::vector<VEQDynJoint*>& joints);

/// Adds what a joint, and those that it is made of, tie together. The relations name elementary joints.
void CollectRelations(VEQDynJoint& joint, std::vector<DofRelation>& relations);

/// Whether joints cannot move the body: soft ones move by themselves.
bool StandsFast(const VEQDynPhysical& body);
/// What all mechanisms may hang on. A fixed body that bends is a mechanism by itself.
bool IsGround(const VEQDynPhysical& body);
