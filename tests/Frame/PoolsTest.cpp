#include <TYVDynamics/VEQMAVoidList.h>
#include <gtest/gtest.h>

#include <cstdint>
#include <random>
#include <set>

#include "Frame/Memory/VEQDynPooledArray.h"
#include "Frame/Memory/VEQDynPooledStack.h"
#include "Frame/VEQDynDebugGlobals.h"
#include "tests/CountingAllocator.h"

namespace {

struct Record {
    double number;
    void* pointer;
    int tail;
};

TEST(ElementPool, RecyclesSlotsAndKeepsElementsApart) {
    CountingAllocator allocator;
    VEQDynElementPool pool(allocator, sizeof(Record), 40);  // 32 at most
    std::mt19937 random(1);
    std::vector<Record*> records;
    std::set<void*> addresses;
    for (int step = 0; step < 5000; ++step) {
        if (records.empty() || random() % 5 < (step < 2500 ? 3u : 2u)) {
            auto* record = pool.New<Record>(step, nullptr, step);
            ASSERT_EQ(reinterpret_cast<std::uintptr_t>(record) % 16, 0u);
            record->pointer = record;
            records.push_back(record);
            EXPECT_TRUE(addresses.insert(record).second) << "an element was given out twice";
        } else {
            const std::size_t i = random() % records.size();
            ASSERT_EQ(records[i]->pointer, records[i]) << "somebody else wrote into the element";
            ASSERT_EQ(records[i]->number, records[i]->tail);
            addresses.erase(records[i]);
            pool.Delete(records[i]);
            records[i] = records.back();
            records.pop_back();
        }
    }
    EXPECT_LT(allocator.GetNbAllocations(), 30);
}

TEST(ElementPool, PrefersTheLastBlockAndTheLowestSlot) {
    CountingAllocator allocator;
    VEQDynElementPool pool(allocator, 8, 2);
    void* a = pool.Allocate();
    void* b = pool.Allocate();
    void* c = pool.Allocate();
    EXPECT_EQ(allocator.GetNbAllocations(), 2);
    pool.Free(b);
    pool.Free(a);
    pool.Allocate();  // fills the block of c
    EXPECT_EQ(pool.Allocate(), a);
    EXPECT_EQ(pool.Allocate(), b);
    pool.Free(c);
    EXPECT_EQ(pool.Allocate(), c);
    EXPECT_EQ(allocator.GetNbAllocations(), 2);
}

TEST(ElementPool, LeavesElementsToTheAllocatorWhenTheDebugPlugInWantsIt) {
    struct : VEQDynDebugGlobals {
        bool IsPoolEnabled() const override { return false; }
    } globals;
    gpDebugGlobals = &globals;
    CountingAllocator allocator;
    VEQDynElementPool pool(allocator, 8, 32);
    gpDebugGlobals = nullptr;
    void* a = pool.Allocate();
    void* b = pool.Allocate();
    EXPECT_EQ(allocator.GetNbBlocksOut(), 2);
    pool.Free(a);
    pool.Free(b);
    EXPECT_EQ(allocator.GetNbBlocksOut(), 0);
}

TEST(PooledStack, GivesBackInReverseAndReturnsItsBlocks) {
    CountingAllocator allocator;
    VEQDynElementPool pool(allocator, VEQDynIntStack::GetBlockSize(2), 1);
    VEQDynIntStack stack(&pool, 2);
    for (int round = 0; round < 3; ++round) {
        for (int i = 0; i < 5; ++i)
            EXPECT_TRUE(stack.Push(i));
        EXPECT_EQ(stack.GetCount(), 5);
        for (int i = 4; i >= 0; --i)
            EXPECT_EQ(stack.Pop(), i);
        EXPECT_TRUE(stack.IsEmpty());
    }
    EXPECT_EQ(allocator.GetNbAllocations(), 3);
    stack.Push(7);
    allocator.FailAfter(0);
    stack.Push(8);
    EXPECT_TRUE(stack.Push(9)) << "the pool still has blocks";
}

TEST(PooledArray, OverflowsIntoThePoolAndIsReusedFromTheStart) {
    CountingAllocator allocator;
    VEQDynPooledArray array(allocator, sizeof(Record), 2);
    void* first = array.AllocatePoolElement();
    array.AllocatePoolElement();
    void* third = array.AllocatePoolElement();
    array.FreePoolElement(first);
    array.FreePoolElement(third);
    EXPECT_EQ(array.AllocatePoolElement(), third);
    array.Reset();
    EXPECT_EQ(array.AllocatePoolElement(), first);
    EXPECT_EQ(allocator.GetNbAllocations(), 2);
}

class IntList : public VEQMAVoidList {
public:
    IntList(VEQMemAllocator& allocator, int capacity, void* buffer = nullptr)
        : VEQMAVoidList(allocator, capacity, sizeof(int), buffer) {}
    using VEQMAVoidList::AppendVoidBuffer;
    using VEQMAVoidList::AppendWithByte;
    using VEQMAVoidList::ControlBufferSizeBeforeAppend;
    using VEQMAVoidList::DecreaseSize;
    using VEQMAVoidList::GetCapacity;
    using VEQMAVoidList::SetBufferSize;
    using VEQMAVoidList::Swap;
    using VEQMAVoidList::SwapBuffer;
    using VEQMAVoidList::VoidQuickSort;
    std::vector<int> Get() const { return {static_cast<int*>(GetPtr()), static_cast<int*>(GetPtr()) + GetSize()}; }
};

TEST(VoidList, GrowsAndShrinksItsBufferAroundItsElements) {
    CountingAllocator allocator;
    const int numbers[] = {5, 3, 4, 1, 2};
    IntList list(allocator, 4);
    EXPECT_TRUE(list.AppendVoidBuffer(numbers, 5));
    EXPECT_EQ(list.GetCapacity(), 8);
    EXPECT_TRUE(list.SetBufferSize(2));
    EXPECT_EQ(list.GetCapacity(), 5);
    EXPECT_TRUE(list.ControlBufferSizeBeforeAppend(7, 0));
    EXPECT_EQ(list.GetCapacity(), 7);
    EXPECT_TRUE(list.AppendWithByte(1, 0xFF));
    list.VoidQuickSort(
        [](const void* a, const void* b) { return *static_cast<const int*>(a) - *static_cast<const int*>(b); });
    EXPECT_EQ(list.Get(), (std::vector<int>{-1, 1, 2, 3, 4, 5}));

    allocator.FailAfter(0);
    EXPECT_FALSE(list.AppendVoidBuffer(numbers, 5));
    EXPECT_EQ(list.Get().size(), 6u);
}

TEST(VoidList, FreesEveryBufferWhereItCameFrom) {
    CountingAllocator allocator, other;
    int callersBuffer[2];
    const int numbers[] = {1, 2, 3};
    IntList a(allocator, 2, callersBuffer), b(other, 2);
    EXPECT_TRUE(a.AppendVoidBuffer(numbers, 2));
    EXPECT_EQ(a.GetPtr(), callersBuffer);
    EXPECT_TRUE(b.AppendVoidBuffer(numbers, 3));
    a.Swap(b);
    EXPECT_EQ(a.Get(), (std::vector<int>{1, 2, 3}));
    EXPECT_TRUE(b.AppendVoidBuffer(numbers, 1));
    EXPECT_EQ(b.Get(), (std::vector<int>{1, 2, 1}));

    int tooSmall[1];
    EXPECT_FALSE(b.SwapBuffer(tooSmall, 1));
    EXPECT_TRUE(b.SwapBuffer(allocator.Get()->AllocateMemory(3 * sizeof(int)), 3));
    EXPECT_EQ(b.Get(), (std::vector<int>{1, 2, 1}));
}

}  // namespace
