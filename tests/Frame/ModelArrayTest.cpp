#include "Frame/Memory/ModelArray.h"
#include "Frame/Memory/Shortage.h"

#include <gtest/gtest.h>

#include "Support/ThreadTeam.h"
#include "tests/CountingAllocator.h"

namespace {

struct alignas(64) Lane {
    double values[8] = {};
};

TEST(ModelArray, LivesInTheMemoryOfTheModel) {
    CountingAllocator allocator;  // wants every block back
    ModelArray<Lane> lanes(*allocator.Get());
    for (int i = 0; i < 100; ++i) {
        lanes.push_back({{double(i)}});
        ASSERT_EQ(reinterpret_cast<std::uintptr_t>(lanes.data()) % alignof(Lane), 0u);
    }
    for (int i = 0; i < 100; ++i)
        EXPECT_EQ(lanes[static_cast<std::size_t>(i)].values[0], i);
    lanes = ModelArray<Lane>(7);
    EXPECT_EQ(lanes.size(), 7u);
    EXPECT_EQ(lanes.get_allocator().GetAllocator(), allocator.Get()) << "assigned from the process's memory";

    allocator.FailAfter(0);
    EXPECT_FALSE(DoOrGiveUp(false, [&] { return lanes.resize(1000), true; }));
    EXPECT_EQ(lanes.size(), 7u);
}

TEST(ModelArray, GetsLittleFromTheProcessWhereTheModelHasNothingLeft) {
    CountingAllocator allocator;
    ModelArray<int> numbers(3, 1, *allocator.Get());
    allocator.FailAfter(0);
    numbers.resize(10, 1);
    EXPECT_FALSE(DoOrGiveUp(false, [&] { return numbers.resize(20), true; }));
    EXPECT_EQ(numbers, ModelArray<int>(10, 1));
    EXPECT_EQ(allocator.GetNbBlocksOut(), 0) << "the first block has gone back";
}

TEST(ModelArray, LeavesTheModelsMemoryToItsThread) {
    CountingAllocator allocator;
    ThreadTeam team(3);
    team.Run(300, 1, [&](int, int thread) {
        const ModelArray<int> numbers(1000, 1, *allocator.Get()), copy(numbers);
        EXPECT_EQ(copy.get_allocator().GetAllocator(), thread == 0 ? allocator.Get() : nullptr);
    });
}

}  // namespace
