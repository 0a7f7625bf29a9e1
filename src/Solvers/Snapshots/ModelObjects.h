#pragma once

#include <unordered_map>
#include <vector>

#include "Frame/VEQDynPublicRef.h"

class VEQDynCollidable;
class VEQDynImplClass;
class VEQDynJoint;
class VEQDynPhysical;
class MotionOwner;
struct VEQDynGraphDataModel;

/// Bodies and joints of a simulation by numbers: in the order in which the host has added them, or in that of a
/// snapshot.
struct ModelObjects {
    ModelObjects(const MotionOwner& solver, const std::vector<VEQDynPublicRef<VEQDynJoint>>& hostJoints);

    /// Brings them into the order in which a snapshot knows them: hosts take things out and in again. Where the
    /// snapshot is of the same objects, they are told by themselves, otherwise by the names that the host has given
    /// them. False: some bodies have been exchanged.
    bool ArrangeAs(const VEQDynGraphDataModel& model);
    static std::pair<const void*, int> GetMark(const VEQDynImplClass* object);

    /// −1: a stranger.
    int Find(const VEQDynImplClass* object) const;

    std::vector<VEQDynPhysical*> bodies;
    std::vector<VEQDynJoint*> ofHost;  // joints
    std::vector<VEQDynJoint*> joints;  // after each of these those that it is made of

private:
    void NumberAll();
    void AddJoint(VEQDynJoint& joint);

    std::unordered_map<const VEQDynImplClass*, int> numbers_;
};
