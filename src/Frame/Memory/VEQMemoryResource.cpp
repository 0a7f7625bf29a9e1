/*
 * Serves standard memory requests from a model's allocator, or from the global operators without
 * one, and turns null into std::bad_alloc. Blocks must go back under the same allocator setting.
 */
#include <TYVDynamics/VEQMemoryResource.h>

#include <new>

void* VEQMemoryResource::do_allocate(std::size_t size, std::size_t /*alignment*/) {
    if (!allocator_) return ::operator new(size);
    void* block = allocator_->TakeMemory(size);
    if (!block) throw std::bad_alloc();
    return block;
}

void VEQMemoryResource::do_deallocate(void* block, std::size_t /*size*/, std::size_t /*alignment*/) {
    if (!allocator_) return ::operator delete(block);
    allocator_->FreeMemory(block);
}
