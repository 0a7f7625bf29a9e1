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
    DisjointSets sets(objects_.size());
    for (const auto& [a, b] : links_) {
        if (!isStatic_[a] && !isStatic_[b]) sets.Join(a, b);
    }
    std::vector<std::vector<int>> members(objects_.size());  // at the first movable one
    for (int object = 0; object < std::ssize(objects_); ++object) {
        if (!isStatic_[object]) members[sets.Find(object)].push_back(object);
    }
    for (const auto& [a, b] : links_) {
        if (isStatic_[a] != isStatic_[b]) members[sets.Find(isStatic_[a] ? b : a)].push_back(isStatic_[a] ? a : b);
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
