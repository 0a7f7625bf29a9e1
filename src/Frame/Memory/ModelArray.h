#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <limits>
#include <memory>
#include <new>
#include <type_traits>
#include <vector>

#include <TYVDynamics/VEQMemAllocator.h>

#include "Support/HelperThread.h"

/// Where a container of the standard library takes its memory from: the allocator of a model, which thus knows of all
/// that the model needs, or the process. Where memory runs out, `Frame/Memory/Shortage.h` tells what happens; work that
/// can be given up ends by `std::bad_alloc`.
///
/// A model's allocator serves one thread at a time: containers that a helper of a `ThreadTeam` makes live on the
/// process. A container keeps its memory when it is assigned to.
template <class T>
class ModelMemory {
public:
    using value_type = T;
    using propagate_on_container_swap = std::true_type;

    /// The process.
    ModelMemory() = default;
    ModelMemory(VEQMemAllocator& allocator) : allocator_(ForThisThread(&allocator)) {}
    template <class U>
    ModelMemory(const ModelMemory<U>& other) : allocator_(other.GetAllocator()) {}
    ModelMemory select_on_container_copy_construction() const {
        ModelMemory memory;
        memory.allocator_ = ForThisThread(allocator_);
        return memory;
    }

    T* allocate(std::size_t n) {
        if (!allocator_) return std::allocator<T>().allocate(n);
        constexpr std::size_t most = std::numeric_limits<std::size_t>::max() / sizeof(T) - 1;
        void* block = n < most ? allocator_->TakeMemory(n * sizeof(T) + room) : nullptr;
        if (!block) throw std::bad_alloc();
        if constexpr (room == 0) {
            return static_cast<T*>(block);
        } else {  // the block's own address goes before the first element
            char* first = static_cast<char*>(block) + room - reinterpret_cast<std::uintptr_t>(block) % room;
            std::memcpy(first - sizeof block, &block, sizeof block);
            return reinterpret_cast<T*>(first);
        }
    }
    void deallocate(T* first, std::size_t n) {
        if (!allocator_) return std::allocator<T>().deallocate(first, n);
        void* block = first;
        if constexpr (room > 0) std::memcpy(&block, reinterpret_cast<char*>(first) - sizeof block, sizeof block);
        allocator_->FreeMemory(block);
    }

    /// Null for the process.
    VEQMemAllocator* GetAllocator() const { return allocator_; }
    template <class U>
    bool operator==(const ModelMemory<U>& other) const {
        return allocator_ == other.GetAllocator();
    }

private:
    static constexpr std::size_t cacheLine = 64;
    /// For elements that need a stricter alignment than blocks have. They begin with a cache line, so that fewer of
    /// them lie across two.
    static constexpr std::size_t room = alignof(T) > 16 ? std::max(alignof(T), cacheLine) : 0;

    static VEQMemAllocator* ForThisThread(VEQMemAllocator* allocator) {
        return allocator && IsHelperThread() ? nullptr : allocator;
    }

    VEQMemAllocator* allocator_ = nullptr;  // in use while there is a block, so it outlives the container's memory
};

/// Array of a model: made from its allocator.
template <class T>
using ModelArray = std::vector<T, ModelMemory<T>>;
