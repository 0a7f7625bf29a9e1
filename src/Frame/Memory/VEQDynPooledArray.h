#pragma once

#include "Frame/Memory/VEQDynElementPool.h"

/// Raw memory for elements of one size: the first ones come from one buffer without any bookkeeping, later ones from a
/// pool. `Reset` makes the buffer free again at once.
class VEQDynPooledArray {
public:
    VEQDynPooledArray(VEQMemAllocator& allocator, std::size_t elementSize, int capacity);
    ~VEQDynPooledArray() { allocator_.FreeMemory(buffer_); }
    VEQDynPooledArray(const VEQDynPooledArray&) = delete;
    VEQDynPooledArray& operator=(const VEQDynPooledArray&) = delete;

    /// Aligned to 16 bytes; null when there is no memory.
    void* AllocatePoolElement() { return count_ < capacity_ ? buffer_ + stride_ * count_++ : pool_.Allocate(); }
    /// An element of the buffer stays taken until `Reset`.
    void FreePoolElement(void* element) {
        if (!IsInBuffer(element)) pool_.Free(element);
    }
    /// Takes all elements of the buffer back; those from the pool must be freed one by one.
    void Reset() { count_ = 0; }

private:
    bool IsInBuffer(const void* element) const;

    VEQMemAllocator& allocator_;
    VEQDynElementPool pool_;
    std::size_t stride_;
    int count_ = 0;
    int capacity_;
    std::byte* buffer_;
};
