/*
 * Serves elements from one buffer first and then from the pool, telling the two apart by address
 * when an element is freed.
 */
#include "Frame/Memory/VEQDynPooledArray.h"

#include <functional>

VEQDynPooledArray::VEQDynPooledArray(VEQMemAllocator& allocator, std::size_t elementSize, int capacity)
    : allocator_(allocator),
      pool_(allocator, elementSize, 32),
      stride_((elementSize + 15) / 16 * 16),
      capacity_(capacity),
      buffer_(static_cast<std::byte*>(allocator.TryAllocateMemory(stride_ * capacity))) {
    // With no capacity, every request goes to the pool.
    if (!buffer_) capacity_ = 0;
}

// std::less orders even pointers into unrelated memory, which the built-in operator does not
// promise.
bool VEQDynPooledArray::IsInBuffer(const void* element) const {
    const std::byte* end = buffer_ + stride_ * capacity_;
    return !std::less<const void*>()(element, buffer_) && std::less<const void*>()(element, end);
}
