#pragma once

#include <unordered_map>
#include <utility>
#include <vector>

class VEQDynImplClass;

/// Finds the simulation islands of a model: groups of objects that act on each other. Static objects (fixed bodies, the
/// solver, the time) belong to every group that they touch, but join none: two mechanisms on one ground stay two.
class VEQDynIslandPartition {
public:
    /// Objects that are null or known already change nothing.
    void AddMovableObject(VEQDynImplClass* object);
    void AddStaticObject(VEQDynImplClass* object);
    /// Objects that are only linked are movable.
    void LinkObjects(VEQDynImplClass* a, VEQDynImplClass* b);

    /// Objects stand in the order in which they came here, and groups in that of their first object that differs.
    std::vector<std::vector<VEQDynImplClass*>> ComputeGroups() const;

private:
    int FindOrAdd(VEQDynImplClass* object);

    std::unordered_map<VEQDynImplClass*, int> indices_;
    std::vector<VEQDynImplClass*> objects_;
    std::vector<bool> isStatic_;
    std::vector<std::pair<int, int>> links_;
};
