#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

#include "Frame/VEQDynImplClass.h"
#include "Frame/VEQDynPublicRef.h"

class VEQDynCollidable;
class VEQDynJoint;
class VEQDynPhysical;
class MotionOwner;
struct SimulationSnapshot;

/// Tells an object of a snapshot by itself.
inline std::pair<const void*, int> GetMark(const VEQDynImplClass* object) {
    return {object, object->GetTag()};
}

template <class Objects>
std::vector<std::pair<const void*, int>> GetMarks(const Objects& objects) {
    std::vector<std::pair<const void*, int>> marks;
    for (const auto& object : objects)
        marks.push_back(GetMark(&*object));
    return marks;
}

/// Brings objects into the order of others that are the same by some mark. Strangers, such as those that the host has
/// made anew, take the places that are left. False: only some are strangers.
template <class Object, class Mark, class GetObjectMark>
bool ArrangeAs(const std::vector<Mark>& marks, std::vector<Object>& objects, GetObjectMark getMark) {
    if (marks.size() != objects.size()) return false;
    std::multimap<Mark, std::size_t> places;
    for (std::size_t i = 0; i < marks.size(); ++i)
        places.emplace(marks[i], i);
    std::vector<std::size_t> order(objects.size(), objects.size()), strangers;  // of who stands at each place
    for (std::size_t i = 0; i < objects.size(); ++i) {
        const auto place = places.lower_bound(getMark(objects[i]));
        if (place == places.end() || place->first != getMark(objects[i])) {
            strangers.push_back(i);
            continue;
        }
        order[place->second] = i;
        places.erase(place);
    }
    std::vector<Object> arranged;
    auto stranger = strangers.begin();
    for (const std::size_t i : order)
        arranged.push_back(objects[i < objects.size() ? i : *stranger++]);
    objects = std::move(arranged);
    return strangers.empty() || strangers.size() == objects.size();
}

/// `eShape`: it has none.
TYVDynShapeEnum GetShapeKind(const VEQDynPhysical& body);

/// Bodies and joints of a simulation by numbers: in the order in which the host has added them, or in that of a
/// snapshot.
struct ModelObjects {
    ModelObjects(const MotionOwner& solver, const std::vector<VEQDynPublicRef<VEQDynJoint>>& hostJoints);

    /// Brings them into the order in which a snapshot knows them: hosts take things out and in again. Where the
    /// snapshot is of the same objects, they are told by themselves, otherwise by the names that the host has given
    /// them. False: some bodies have been exchanged, or it is another model.
    bool ArrangeAs(const SimulationSnapshot& model);

    /// −1: a stranger.
    int Find(const VEQDynImplClass* object) const;

    std::vector<VEQDynPhysical*> bodies;
    std::vector<VEQDynJoint*> ofHost;  // joints
    std::vector<VEQDynJoint*> joints;  // after each of these those that it is made of

private:
    bool ArrangeByNames(const SimulationSnapshot& model);
    void NumberAll();
    void AddJoint(VEQDynJoint& joint);

    std::unordered_map<const VEQDynImplClass*, int> numbers_;
};
