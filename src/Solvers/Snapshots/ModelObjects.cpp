#include "Solvers/Snapshots/ModelObjects.h"

#include <algorithm>
#include <map>
#include <string>
#include <utility>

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

namespace {

/// Brings objects into the order of others that are the same by some mark. False: only some of them are.
template <class Object, class Mark, class GetMark>
bool ArrangeAs(const std::vector<Mark>& marks, std::vector<Object*>& objects, GetMark getMark) {
    std::map<Mark, Object*> byMark;
    for (Object* object : objects)
        byMark[getMark(object)] = object;
    const auto isKnown = [&](const Mark& mark) { return byMark.contains(mark); };
    if (std::ranges::none_of(marks, isKnown)) return true;  // the host has built the same model again
    std::vector<Object*> arranged;
    for (const Mark& mark : marks) {
        const auto found = byMark.extract(mark);
        if (!found) return false;
        arranged.push_back(found.mapped());
    }
    if (arranged.size() != objects.size()) return false;
    objects = std::move(arranged);
    return true;
}

}  // namespace

std::pair<const void*, int> ModelObjects::GetMark(const VEQDynImplClass* object) {
    return {object, object->GetTag()};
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
        ::ArrangeAs(model.jointMarks, ofHost, GetMark);  // hosts make joints anew
    } else {
        // Names that are not unique tell nothing.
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
