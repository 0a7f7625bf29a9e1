#pragma once

#include <cstdlib>
#include <new>

#include <TYVDynamics/VEQMemAllocator.h>
#include <gtest/gtest.h>

/// Allocator that counts the blocks it gives out and fails the test when not all of them have come back at its end.
class CountingAllocator {
public:
    CountingAllocator() {
        VEQCustomMemAllocatorDesc desc;
        desc.userData = this;
        desc.allocate = [](std::size_t size, void* self) {
            return static_cast<CountingAllocator*>(self)->Allocate(size);
        };
        desc.free = [](void* block, void* self) {
            if (block) ++static_cast<CountingAllocator*>(self)->nbFrees_;
            std::free(block);
        };
        desc.release = [](void* self) { static_cast<CountingAllocator*>(self)->released_ = true; };
        allocator_ = VEQMemAllocator::Create(TYVDynMemAllocatorType_Callbacks, &desc);
    }
    ~CountingAllocator() {
        allocator_->Release();
        EXPECT_TRUE(released_) << "somebody still uses the allocator";
        EXPECT_EQ(nbAllocations_, nbFrees_) << "memory blocks that were not given back";
    }
    CountingAllocator(const CountingAllocator&) = delete;
    CountingAllocator& operator=(const CountingAllocator&) = delete;

    operator VEQMemAllocator&() { return *allocator_; }
    VEQMemAllocator* Get() { return allocator_; }
    int GetNbAllocations() const { return nbAllocations_; }
    /// Of all allocations so far.
    std::size_t GetNbBytes() const { return nbBytes_; }
    int GetNbBlocksOut() const { return nbAllocations_ - nbFrees_; }
    /// The n-th allocation from now on, and every later one, gives null; a negative n ends that.
    void FailAfter(int n) { remaining_ = n; }

    bool throws = false;  // instead of giving null

private:
    void* Allocate(std::size_t size) {
        if (remaining_ == 0 && throws) throw std::bad_alloc();
        if (remaining_ == 0) return nullptr;
        if (remaining_ > 0) --remaining_;
        ++nbAllocations_;
        nbBytes_ += size;
        return std::malloc(size);
    }

    VEQMemAllocator* allocator_ = nullptr;
    int nbAllocations_ = 0;
    int nbFrees_ = 0;
    std::size_t nbBytes_ = 0;
    int remaining_ = -1;
    bool released_ = false;
};
