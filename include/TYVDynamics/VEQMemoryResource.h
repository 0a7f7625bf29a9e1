#pragma once

#include <TYVDynamics/VEQMemAllocator.h>

#include <memory_resource>

/// Gives containers of the standard library (`std::pmr`) the memory of an allocator, or without one that of the
/// process.
class VEQMemoryResource final : public std::pmr::memory_resource {
public:
    explicit VEQMemoryResource(VEQMemAllocator* allocator) : allocator_(allocator) {}

private:
    void* do_allocate(std::size_t size, std::size_t /*alignment*/) override;
    void do_deallocate(void* block, std::size_t size, std::size_t alignment) override;
    bool do_is_equal(const std::pmr::memory_resource& other) const noexcept override { return this == &other; }

    VEQMemAllocator* allocator_;
};
