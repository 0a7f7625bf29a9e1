#include "Solvers/VEQDynIslandPartition.h"

#include <algorithm>

#include "Support/DisjointSets.h"

int VEQDynIslandPartition::FindOrAdd(VEQDynImplClass* object) {
    const auto [entry, isNew] = indices_.emplace(object, static_cast<int>(objects_.size()));
    if (isNew) {
        objects_.push_back(object);
        isStatic_.push_back(false);
    }
    return entry->second;
}

void VEQDynIslandPartition::AddMovableObject(VEQDynImplClass* object) {
    if (object) FindOrAdd(object);
}

void VEQDynIslandPartition::AddStaticObject(VEQDynImplClass* object) {
    if (object) isStatic_[FindOrAdd(object)] = true;
}

void VEQDynIslandPartition::LinkObjects(VEQDynImplClass* a, VEQDynImplClass* b) {
    if (!a || !b) return;
    const int first = FindOrAdd(a);
    links_.emplace_back(first, FindOrAdd(b));
}

std::vector<std::vector<VEQDynImplClass*>> VEQDynIslandPartition::ComputeGroups() const {
    const auto isStatic = [&](int object) { return isStatic_[object]; };
    const int nbObjects = objects_.size();
    DisjointSets sets;
    sets.Reset(nbObjects);
    for (const auto& [a, b] : links_) {
        if (!isStatic(a) && !isStatic(b)) sets.Join(a, b);
    }

    std::vector<std::vector<int>> members(objects_.size());  // at the first movable one
    const auto add = [&](int object, int partner) { members[sets.Find(partner)].push_back(object); };
    for (int object = 0; object < nbObjects; ++object) {
        if (!isStatic(object)) add(object, object);
    }
    for (const auto& [a, b] : links_) {
        if (isStatic(a) && !isStatic(b)) add(a, b);
        if (isStatic(b) && !isStatic(a)) add(b, a);
    }
    std::erase_if(members, [](const std::vector<int>& group) { return group.empty(); });
    for (std::vector<int>& group : members) {
        std::ranges::sort(group);
        group.erase(std::ranges::unique(group).begin(), group.end());
    }
    std::ranges::sort(members);

    std::vector<std::vector<VEQDynImplClass*>> groups;
    for (const std::vector<int>& group : members) {
        std::vector<VEQDynImplClass*>& objects = groups.emplace_back();
        for (int object : group)
            objects.push_back(objects_[object]);
    }
    return groups;
}
