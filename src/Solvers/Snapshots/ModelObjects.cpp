#include "Solvers/Snapshots/ModelObjects.h"

#include <algorithm>
#include <string>

#include "Frame/HostMessages.h"
#include "Joint/VEQDynJoint.h"
#include "Solvers/MotionOwner.h"
#include "Solvers/Snapshots/VEQDynGraphDataModel.h"

ModelObjects::ModelObjects(const MotionOwner& solver, const std::vector<VEQDynPublicRef<VEQDynJoint>>& hostJoints) {
    for (const auto& collidable : solver.GetCollidables()) {
        if (VEQDynPhysical* body = collidable->AsPhysical()) bodies.push_back(body);
    }
    for (const auto& joint : hostJoints)
        ofHost.push_back(joint.Get());
    NumberAll();
}

bool ModelObjects::ArrangeAs(const VEQDynGraphDataModel& model) {
    // Objects without a name of the host's are called by their address.
    const auto tell = [](const std::string& name) { return name.starts_with(ownNamePrefix) ? std::string() : name; };
    const auto getName = [&](const VEQDynImplClass* object) { return tell(object->GetUniqueStringId().GetText()); };
    const auto getNames = [&](const auto& records) {
        std::vector<std::string> names;
        for (const auto& record : records)
            names.push_back(tell(record.name.GetText()));
        return names;
    };
    const auto isKnown = [&](const VEQDynPhysical* body) {
        return std::ranges::find(model.bodyMarks, GetMark(body)) != model.bodyMarks.end();
    };
    bool isSame = true;
    if (std::ranges::any_of(bodies, isKnown)) {
        isSame = ::ArrangeAs(model.bodyMarks, bodies, GetMark);
        ::ArrangeAs(model.jointMarks, ofHost, GetMark);
    } else {
        ::ArrangeAs(getNames(model.nodes), bodies, getName);
        ::ArrangeAs(getNames(model.joints), ofHost, getName);
    }
    NumberAll();
    return isSame;
}

void ModelObjects::NumberAll() {
    numbers_.clear();
    joints.clear();
    for (int i = 0; i < std::ssize(bodies); ++i)
        numbers_[bodies[i]] = i;
    for (VEQDynJoint* joint : ofHost)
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
