#pragma once

#include <memory>
#include <new>
#include <type_traits>
#include <vector>

#include <TYVDynamics/VEQMemAllocator.h>

#include "Support/HelperThread.h"

/// Where a container of the standard library takes its memory from: the allocator of a model, which thus knows of all
/// that the model needs, or the process. Without memory the container throws `std::bad_alloc`.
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
        static_assert(alignof(T) <= 16);
        void* block =
            n <= static_cast<std::size_t>(-1) / sizeof(T) ? allocator_->TryAllocateMemory(n * sizeof(T)) : nullptr;
        if (!block) throw std::bad_alloc();
        return static_cast<T*>(block);
    }
    void deallocate(T* block, std::size_t n) {
        if (allocator_) {
            allocator_->FreeMemory(block);
        } else {
            std::allocator<T>().deallocate(block, n);
        }
    }

    /// Null for the process.
    VEQMemAllocator* GetAllocator() const { return allocator_; }
    template <class U>
    bool operator==(const ModelMemory<U>& other) const {
        return allocator_ == other.GetAllocator();
    }

private:
    static VEQMemAllocator* ForThisThread(VEQMemAllocator* allocator) {
        return allocator && IsHelperThread() ? nullptr : allocator;
    }

    VEQMemAllocator* allocator_ = nullptr;  // in use while there is a block, so it outlives the container's memory
};

/// Array of a model: made from its allocator.
template <class T>
using ModelArray = std::vector<T, ModelMemory<T>>;
