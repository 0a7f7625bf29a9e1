/*
 * Keeps a growable array of raw elements whose size is known only at run time. Appending goes
 * through IncreaseSize, which makes room by Reallocate, and SwapBuffer then moves the contents
 * over. The buffer may start as the caller's own; the first successful reallocation replaces it
 * with one that the list owns. Elements are copied as bytes.
 */
#include <TYVDynamics/VEQMAVoidList.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

VEQMAVoidList::VEQMAVoidList(VEQMemAllocator& allocator, int capacity, int elementSize, void* externalBuffer)
    : buffer_(externalBuffer),
      capacity_(std::max(capacity, 0)),
      elementSize_(std::max(elementSize, 0)),
      external_(externalBuffer != nullptr),
      allocator_(&allocator) {
    if (!external_ && GetBufferSizeInBytes() > 0) buffer_ = allocator.TryAllocateMemory(GetBufferSizeInBytes());
    // Without a buffer the capacity must be 0, so that the first append allocates.
    if (!buffer_) capacity_ = 0;
}

VEQMAVoidList::~VEQMAVoidList() {
    if (!external_) allocator_->FreeMemory(buffer_);
}

bool VEQMAVoidList::Reallocate(int capacity) {
    void* buffer = allocator_->TryAllocateMemory(ToBytes(capacity));
    if (!SwapBuffer(buffer, capacity)) {
        allocator_->FreeMemory(buffer);
        return false;
    }
    return true;
}

// On false the list is unchanged and the new buffer still belongs to the caller, so Reallocate
// frees it.
bool VEQMAVoidList::SwapBuffer(void* buffer, int capacity) {
    if (!buffer || capacity < size_) return false;
    if (size_ > 0) std::memcpy(buffer, buffer_, ToBytes(size_));
    if (!external_) allocator_->FreeMemory(buffer_);
    buffer_ = buffer;
    capacity_ = capacity;
    external_ = false;
    return true;
}

bool VEQMAVoidList::IncreaseSize(int n) {
    constexpr int most = std::numeric_limits<int>::max();
    // Comparing with the remaining range avoids overflow in size_ + n.
    if (n < 0 || n > most - size_) return false;
    if (size_ + n > capacity_) {
        // With capacity and size 8, adding 3 gives room for 16, but adding 20 gives 28.
        const int doubled = capacity_ > most / 2 ? most : 2 * capacity_;
        if (!Reallocate(std::max(doubled, size_ + n))) return false;
    }
    size_ += n;
    return true;
}

bool VEQMAVoidList::AppendVoidBuffer(const void* data, int n) {
    const int oldSize = size_;
    if (!IncreaseSize(n)) return false;
    // The data must not lie in this list's own buffer, which IncreaseSize may just have freed.
    if (n > 0) std::memcpy(static_cast<char*>(buffer_) + ToBytes(oldSize), data, ToBytes(n));
    return true;
}

bool VEQMAVoidList::AppendWithByte(int n, unsigned char byte) {
    const int oldSize = size_;
    if (!IncreaseSize(n)) return false;
    if (n > 0) std::memset(static_cast<char*>(buffer_) + ToBytes(oldSize), byte, ToBytes(n));
    return true;
}

// Acts only on a full list. Capacity 100 with growth 50 and limit 120 becomes 120; growth 0 means
// doubling. True does not promise room: a list already at the limit stays as it is.
bool VEQMAVoidList::ControlBufferSizeBeforeAppend(int limit, int growth) {
    if (size_ < capacity_) return true;
    const long long wanted = growth != 0 ? static_cast<long long>(capacity_) + growth : 2LL * capacity_;
    return SetBufferSize(static_cast<int>(std::min<long long>(wanted, limit)));
}

bool VEQMAVoidList::SetBufferSize(int n) {
    // Never below the current size, so shrinking cuts off no elements.
    const int capacity = std::max(n, size_);
    return capacity == capacity_ || capacity < 1 || Reallocate(capacity);
}

void VEQMAVoidList::Swap(VEQMAVoidList& other) {
    std::swap(buffer_, other.buffer_);
    std::swap(capacity_, other.capacity_);
    std::swap(size_, other.size_);
    std::swap(elementSize_, other.elementSize_);
    std::swap(external_, other.external_);
    // The allocator goes along with its buffer, because each buffer must return to the one it came
    // from.
    std::swap(allocator_, other.allocator_);
}

// Equal elements may end up in either order, as qsort is not stable.
void VEQMAVoidList::VoidQuickSort(int (*compare)(const void*, const void*)) {
    if (size_ > 1) std::qsort(buffer_, size_, elementSize_, compare);
}
