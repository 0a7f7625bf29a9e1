/*
 * Checks how links divide objects into groups. The fixture offers five objects and a partition;
 * the tests declare objects movable or static, link them, and compare the result of ComputeGroups
 * with a full list, so the order of groups and members counts too. A static object belongs to the
 * group of each movable one linked to it, but does not join these groups into one.
 */
#include "Solvers/VEQDynIslandPartition.h"

#include <gtest/gtest.h>

#include "Frame/VEQDynImplClass.h"
#include "Frame/VEQDynRef.h"
#include "tests/CountingAllocator.h"

namespace {

class Object final : public VEQDynImplClass {
public:
    explicit Object(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, false) {}
};

class IslandPartition : public ::testing::Test {
protected:
    using Groups = std::vector<std::vector<VEQDynImplClass*>>;

    VEQDynRef<Object> Make() { return VEQDynRef<Object>::Adopt(new (allocator) Object(allocator)); }

    // Stands before the objects so that it is destroyed after them, as their memory comes from it.
    CountingAllocator allocator;
    VEQDynIslandPartition partition;
    const VEQDynRef<Object> ground = Make(), a = Make(), b = Make(), c = Make(), d = Make();
};

TEST_F(IslandPartition, KeepsMechanismsOnOneGroundApart) {
    partition.AddMovableObject(a.Get());
    partition.AddMovableObject(b.Get());
    partition.AddStaticObject(ground.Get());
    partition.LinkObjects(ground.Get(), b.Get());
    partition.LinkObjects(a.Get(), ground.Get());
    // The repeated link must not put the ground into the group of a twice.
    partition.LinkObjects(a.Get(), ground.Get());
    EXPECT_EQ(partition.ComputeGroups(), (Groups{{a.Get(), ground.Get()}, {b.Get(), ground.Get()}}));
}

TEST_F(IslandPartition, FollowsLinksThroughMovableObjectsOnly) {
    partition.AddStaticObject(ground.Get());
    partition.AddMovableObject(d.Get());
    // c, b and a are named by links alone, and yet the group must run on through them as through
    // movable objects.
    partition.LinkObjects(ground.Get(), c.Get());
    partition.LinkObjects(b.Get(), c.Get());
    partition.LinkObjects(a.Get(), b.Get());
    // A link with null at one end connects nothing, so d stays a group of its own.
    partition.LinkObjects(nullptr, d.Get());
    partition.AddMovableObject(nullptr);
    EXPECT_EQ(partition.ComputeGroups(), (Groups{{ground.Get(), c.Get(), b.Get(), a.Get()}, {d.Get()}}));
}

TEST_F(IslandPartition, HasNoGroupWithoutMovableObjects) {
    EXPECT_TRUE(partition.ComputeGroups().empty());
    partition.AddStaticObject(ground.Get());
    partition.AddStaticObject(a.Get());
    partition.LinkObjects(ground.Get(), a.Get());
    EXPECT_TRUE(partition.ComputeGroups().empty());
}

}  // namespace
