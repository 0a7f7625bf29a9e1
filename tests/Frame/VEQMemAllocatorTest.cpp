#include <TYVDynamics/VEQMemAllocator.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <latch>
#include <string>
#include <thread>
#include <vector>

#include "Support/ThreadTeam.h"
#include "tests/CountingAllocator.h"

namespace {

using testing::HasSubstr;

TEST(VEQMemAllocator, LivesUntilItsLastBlockHasComeBack) {
    int nbReleases = 0;
    VEQCustomMemAllocatorDesc desc;
    desc.userData = &nbReleases;
    desc.allocate = [](std::size_t size, void*) { return std::malloc(size); };
    desc.free = [](void* block, void*) { std::free(block); };
    desc.release = [](void* count) { ++*static_cast<int*>(count); };
    VEQMemAllocator* allocator = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Callbacks, &desc);
    void* first = allocator->AllocateMemory(8);
    void* second = allocator->AllocateMemory(8);
    TYVDynRemoveMemAllocator(allocator);
    allocator->FreeMemory(nullptr);  // gives no use back
    allocator->FreeMemory(first);
    EXPECT_EQ(nbReleases, 0);
    allocator->FreeMemory(second);
    EXPECT_EQ(nbReleases, 1);
}

TEST(VEQMemAllocator, AFailedAllocationCountsAsAUse) {
    VEQMemAllocator* allocator = TYVDynCreateMemAllocator(static_cast<TYVDynMemAllocatorType>(0), nullptr);
    EXPECT_EQ(allocator->AllocateMemory(8), nullptr);
    TYVDynRemoveMemAllocator(allocator);
    EXPECT_EQ(allocator->GetDefaultAllocator()->AllocateMemory(8), nullptr);
    TYVDynForceRemoveMemAllocator(allocator);
}

/// Other threads of the library get memory from the process, and leave the host's blocks to his thread.
TEST(VEQMemAllocator, CallsTheHostInItsOwnThreadAlone) {
    struct Host {
        std::thread::id thread = std::this_thread::get_id();
        std::atomic<int> nbHere = 0, nbElsewhere = 0, nbFrees = 0;
        void Note() { ++(std::this_thread::get_id() == thread ? nbHere : nbElsewhere); }
    } host;
    VEQCustomMemAllocatorDesc desc;
    desc.userData = &host;
    desc.allocate = [](std::size_t size, void* self) {
        static_cast<Host*>(self)->Note();
        return std::malloc(size);
    };
    desc.free = [](void* block, void* self) {
        static_cast<Host*>(self)->Note();
        ++static_cast<Host*>(self)->nbFrees;
        std::free(block);
    };
    VEQMemAllocator* allocator = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Callbacks, &desc);
    ThreadTeam team(4);
    std::vector<void*> blocks(static_cast<std::size_t>(team.GetNbThreads()));
    for (void*& block : blocks)
        block = allocator->TakeMemory(8);
    std::latch haveAllBegun(team.GetNbThreads());
    team.Run(team.GetNbThreads(), 1, [&](int i, int) {
        haveAllBegun.arrive_and_wait();
        void*& block = blocks[static_cast<std::size_t>(i)];
        allocator->FreeMemory(block);
        block = allocator->TakeMemory(16);
    });
    for (void* block : blocks)
        allocator->FreeMemory(block);
    TYVDynRemoveMemAllocator(allocator);
    EXPECT_EQ(host.nbElsewhere, 0);
    EXPECT_EQ(host.nbFrees, host.nbHere / 2);  // all have come back
}

TEST(VEQMemAllocator, AlignsArraysOfNumbers) {
    CountingAllocator allocator;
    EXPECT_EQ(allocator.Get()->AllocAlignedNumberArray(0), nullptr);
    EXPECT_EQ(allocator.GetNbAllocations(), 0);
    for (int n = 1; n < 9; ++n) {
        double* numbers = allocator.Get()->AllocAlignedNumberArray(n);
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(numbers) % 16, 0u);
        std::fill_n(numbers, n, 1.0);  // all of it must lie in the block
        allocator.Get()->FreeAlignedNumberArray(numbers);
    }
}

TEST(VEQMemAllocator, CopiesText) {
    CountingAllocator allocator;
    EXPECT_EQ(allocator.Get()->CloneString(nullptr), nullptr);
    char* copy = allocator.Get()->CloneString("wheel");
    EXPECT_STREQ(copy, "wheel");
    allocator.Get()->FreeMemory(copy);
}

TEST(VEQMemAllocator, ReusesPooledBlocksOfExactlyTheSameSize) {
    CountingAllocator counting;
    VEQMemAllocator& pool = counting;
    void* a = pool.ReferencePoolMemory(64, 1);
    void* b = pool.ReferencePoolMemory(64, 1);
    EXPECT_NE(a, b);
    pool.ReleasePoolMemory(a);
    void* other = pool.ReferencePoolMemory(65, 1);
    EXPECT_NE(other, a);
    EXPECT_EQ(pool.ReferencePoolMemory(64, 1), a);
    for (void* block : {a, b, other})
        pool.ReleasePoolMemory(block);
}

TEST(VEQMemAllocator, FreesIdlePooledBlocksAfterTheirCountdown) {
    CountingAllocator counting;
    VEQMemAllocator& pool = counting;
    void* used = pool.ReferencePoolMemory(10, 1);
    void* idle[] = {pool.ReferencePoolMemory(11, 1), pool.ReferencePoolMemory(12, 1), pool.ReferencePoolMemory(13, 2)};
    for (void* block : idle)
        pool.ReleasePoolMemory(block);
    EXPECT_EQ(counting.GetNbBlocksOut(), 4);
    pool.GarbageCollectionPoolMemory();
    EXPECT_EQ(counting.GetNbBlocksOut(), 2);
    pool.GarbageCollectionPoolMemory();
    EXPECT_EQ(counting.GetNbBlocksOut(), 1);
    pool.ReleasePoolMemory(used);
    testing::internal::CaptureStdout();
    pool.ReleasePoolMemory(used);
    EXPECT_THAT(testing::internal::GetCapturedStdout(), HasSubstr("was not allocated by ReferencePoolMemory"));
    pool.GarbageCollectionPoolMemory();
    EXPECT_EQ(counting.GetNbBlocksOut(), 0);
}

TEST(VEQMemAllocator, AnIdlePoolKeepsNoAllocatorAlive) {
    CountingAllocator counting;  // checks at its end that the allocator has gone
    void* block = counting.Get()->ReferencePoolMemory(8, 5);
    counting.Get()->ReleasePoolMemory(block);
}

TEST(VEQMemAllocator, ReportsPooledBlocksThatAreInUseAtItsEnd) {
    VEQMemAllocator* allocator = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    allocator->ReferencePoolMemory(24, 1);
    allocator->ReleasePoolMemory(allocator->ReferencePoolMemory(25, 1));
    testing::internal::CaptureStdout();
    TYVDynForceRemoveMemAllocator(allocator);
    const std::string report = testing::internal::GetCapturedStdout();
    EXPECT_THAT(report, HasSubstr("size=24) used with ReferencePoolMemory are not Released\n"));
    EXPECT_EQ(std::count(report.begin(), report.end(), '\n'), 1);
}

TEST(VEQMemAllocator, PlacementAllocatorReturnsThePresetAddress) {
    double room[4];
    VEQPlacementMemAllocator placement;
    placement.address = room;
    VEQMemAllocator allocator(TYVDynMemAllocatorType_Callbacks, &placement.desc);
    EXPECT_EQ(allocator.AllocateMemory(sizeof room), room);
    allocator.FreeMemory(room);
}

}  // namespace
