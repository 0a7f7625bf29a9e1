#pragma once

#include <TYVDynamics/VEQMemAllocator.h>

#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

/// Raw memory for many small short-lived records of one size. Slots are recycled inside blocks of up to 32 elements;
/// the allocator gets the blocks back when the pool ends.
class VEQDynElementPool {
public:
    VEQDynElementPool(VEQMemAllocator& allocator, std::size_t elementSize, int elementsPerBlock);
    ~VEQDynElementPool();
    VEQDynElementPool(const VEQDynElementPool&) = delete;
    VEQDynElementPool& operator=(const VEQDynElementPool&) = delete;

    /// Memory for one element, aligned to 16 bytes; null when there is none.
    void* Allocate();
    /// Takes an element of this pool back; null is ignored.
    void Free(void* element);

    /// Makes a record in the pool; null when there is no memory.
    template <class T, class... Arguments>
    T* New(Arguments&&... arguments) {
        static_assert(alignof(T) <= 16);
        void* element = Allocate();
        return element ? ::new (element) T(std::forward<Arguments>(arguments)...) : nullptr;
    }
    template <class T>
    void Delete(T* record) {
        if (!record) return;
        void* element = record;
        if constexpr (requires { dynamic_cast<void*>(record); }) element = dynamic_cast<void*>(record);
        record->~T();
        Free(element);
    }

private:
    struct Block {
        std::uint32_t usedSlots;  // bit s: slot s is in use
        std::byte* memory;
    };

    bool IsFull(const Block& block) const { return block.usedSlots == fullMask_; }
    Block* FindBlockWithRoom();

    VEQMemAllocator& allocator_;
    bool enabled_;
    std::size_t elementSize_;
    std::size_t slotSize_;
    int elementsPerBlock_;
    std::uint32_t fullMask_;
    std::size_t firstWithRoom_ = 0;  // no block before it has a free slot
    std::vector<Block> blocks_;
};
