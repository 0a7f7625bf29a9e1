/*
 * Gives counted objects a memory block that remembers its allocator. Operator new puts a header
 * before the object, and the last Release steps back to it to return the block. Messages pass the
 * level check first and then go to the receiver together with their sender.
 */
#include "Frame/VEQDynAddRefClass.h"

#include <TYVDynamics/TYVDynMessage.h>

#include <atomic>
#include <cstdlib>
#include <string>

#include "Frame/HostMessages.h"
#include "Support/PrintOut.h"
#include "Support/WaitingMessages.h"

namespace {

/// Atomic because objects of different factories may be made on different threads.
std::atomic<int> maxTag = 0;

/// Stands before every object, so that its memory finds the way home after the destructor has run.
struct alignas(16) BlockHeader {
    VEQMemAllocator* allocator;
};

BlockHeader* HeaderOf(void* object) {
    return static_cast<BlockHeader*>(object) - 1;
}

}  // namespace

// A null result makes the new expression skip the constructor, so callers must test the pointer.
void* VEQDynAddRefClass::operator new(std::size_t size, VEQMemAllocator& allocator) noexcept {
    void* block = allocator.TakeMemory(sizeof(BlockHeader) + size);
    return block ? ::new (block) BlockHeader{&allocator} + 1 : nullptr;
}

void VEQDynAddRefClass::operator delete(void* object, VEQMemAllocator& allocator) noexcept {
    if (object) allocator.FreeMemory(HeaderOf(object));
}

VEQDynAddRefClass::VEQDynAddRefClass(VEQMemAllocator& allocator) : allocator_(allocator), tag_(++maxTag) {}

VEQDynAddRefClass::VEQDynAddRefClass(const VEQDynAddRefClass& source)
    : VEQDynClass(source), allocator_(source.allocator_), tag_(++maxTag) {}

VEQDynAddRefClass::~VEQDynAddRefClass() {
    if (refCount_ > 1) {
        PrintOut("ERROR  object is destroy but somenone have ref on it\n");
        std::exit(100);
    }
}

void VEQDynAddRefClass::Release() {
    if (--refCount_ > 0) return;
    // The dynamic cast yields the start of the complete object, which is the address that operator
    // new returned. Header and allocator are fetched before the destructor ends the object.
    BlockHeader* header = HeaderOf(dynamic_cast<void*>(this));
    VEQMemAllocator* allocator = header->allocator;
    this->~VEQDynAddRefClass();
    allocator->FreeMemory(header);
}

bool VEQDynAddRefClass::IsMessageLevelActive(TYVDynMessageLevel level) const {
    return receiver_ && (WaitingMessages::AreOfPart() || receiver_->IsMessageLevelActive(level));
}

void VEQDynAddRefClass::SendMessage(TYVDynMessageLevel level, TYVDynMessageID id, const char* text,
                                    const void* sender) const {
    if (IsMessageLevelActive(level)) Tell(*receiver_, level, id, text, {std::shared_ptr<void>(), sender});
}

void TYVDynResetMaxTag() {
    // Tags are raised before use, so the next object gets 11.
    maxTag = 10;
}
