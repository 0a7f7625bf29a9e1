#include "Solvers/Snapshots/ModelObjects.h"

#include "Joint/VEQDynJoint.h"
#include "Solvers/MotionOwner.h"

ModelObjects::ModelObjects(const MotionOwner& solver, const std::vector<VEQDynPublicRef<VEQDynJoint>>& hostJoints) {
    for (const auto& collidable : solver.GetCollidables()) {
        VEQDynPhysical* body = collidable->AsPhysical();
        if (!body) continue;
        numbers_[body] = bodies.size();
        bodies.push_back(body);
    }
    for (const auto& joint : hostJoints)
        AddJoint(*joint);
}

void ModelObjects::AddJoint(VEQDynJoint& joint) {
    numbers_[&joint] = joints.size();
    joints.push_back(&joint);
    for (const auto& part : joint.GetElementaryJoints())
        AddJoint(*part);
}

int ModelObjects::Find(const VEQDynImplClass* object) const {
    const auto found = numbers_.find(object);
    return found == numbers_.end() ? -1 : found->second;
}
