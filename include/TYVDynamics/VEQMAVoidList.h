#pragma once

#include <TYVDynamics/VEQMemAllocator.h>

/// Growable list of elements whose type only its derived class knows; they are copied byte for byte. Its buffer comes
/// from an allocator, or at first from the caller.
class VEQMAVoidList {
public:
    VEQMAVoidList(const VEQMAVoidList&) = delete;
    VEQMAVoidList& operator=(const VEQMAVoidList&) = delete;

    void* GetPtr() const { return buffer_; }
    int GetSizeOfElements() const { return elementSize_; }
    std::size_t GetBufferSizeInBytes() const { return ToBytes(capacity_); }

protected:
    /// A buffer given by the caller must have room for `capacity` elements; it stays the caller's.
    VEQMAVoidList(VEQMemAllocator& allocator, int capacity, int elementSize, void* externalBuffer = nullptr);
    ~VEQMAVoidList();

    int GetSize() const { return size_; }
    int GetCapacity() const { return capacity_; }

    // Where these need memory and get none, they return false and the list stays as it was.

    /// Makes room for n more elements and counts them; their bytes are left as they are.
    bool IncreaseSize(int n);
    void DecreaseSize() { --size_; }
    bool AppendVoidBuffer(const void* data, int n);
    /// Appends n elements all of whose bytes have one value.
    bool AppendWithByte(int n, unsigned char byte);
    /// Makes a full list larger: by `growth` elements, or to twice its capacity when that is 0, at most to the limit.
    bool ControlBufferSizeBeforeAppend(int limit, int growth);
    /// Sets the capacity, which never falls below the size.
    bool SetBufferSize(int n);
    /// Moves the elements into a buffer that was taken from the list's allocator; from now on the list frees it. False
    /// for null and for one that is too small: it then stays the caller's.
    bool SwapBuffer(void* buffer, int capacity);
    void Swap(VEQMAVoidList& other);
    void VoidQuickSort(int (*compare)(const void*, const void*));

private:
    std::size_t ToBytes(int n) const { return static_cast<std::size_t>(n) * static_cast<std::size_t>(elementSize_); }
    bool Reallocate(int capacity);

    void* buffer_;
    int capacity_;
    int size_ = 0;
    int elementSize_;
    bool external_;
    VEQMemAllocator* allocator_;
};
