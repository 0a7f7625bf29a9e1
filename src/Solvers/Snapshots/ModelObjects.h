#pragma once

#include <unordered_map>
#include <vector>

#include "Frame/VEQDynPublicRef.h"

class VEQDynCollidable;
class VEQDynImplClass;
class VEQDynJoint;
class VEQDynPhysical;
class MotionOwner;

/// Bodies and joints of a simulation by numbers that depend only on the order in which the host has added them.
struct ModelObjects {
    ModelObjects(const MotionOwner& solver, const std::vector<VEQDynPublicRef<VEQDynJoint>>& hostJoints);

    /// −1: a stranger.
    int Find(const VEQDynImplClass* object) const;

    std::vector<VEQDynPhysical*> bodies;
    std::vector<VEQDynJoint*> joints;  // after each joint those that it is made of

private:
    void AddJoint(VEQDynJoint& joint);

    std::unordered_map<const VEQDynImplClass*, int> numbers_;
};
