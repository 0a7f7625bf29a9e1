/*
 * Hands out equal slots from blocks and tracks their use in one bit mask per block. Allocate
 * writes the block's index in front of each element, and Free reads it back to find the mask, so
 * freeing needs no search. When the debug globals turn pooling off, both go straight to the
 * allocator and no header exists.
 */
#include "Frame/Memory/VEQDynElementPool.h"

#include "Frame/VEQDynDebugGlobals.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace {

// A slot begins with the number of its block; the header's size keeps the element after it aligned.
constexpr std::size_t headerSize = 16;

// Next multiple of 16: 20 becomes 32, while 16 stays 16.
std::size_t RoundUp(std::size_t size) {
    return (size + headerSize - 1) / headerSize * headerSize;
}

}  // namespace

// Clamping to 1..32 keeps the shift for the full mask between 0 and 31, as a shift by 32 would be
// undefined. Four elements per block give the mask 0xF.
VEQDynElementPool::VEQDynElementPool(VEQMemAllocator& allocator, std::size_t elementSize, int elementsPerBlock)
    : allocator_(allocator),
      enabled_(!gpDebugGlobals || gpDebugGlobals->IsPoolEnabled()),
      elementSize_(elementSize),
      slotSize_(headerSize + RoundUp(elementSize)),
      elementsPerBlock_(std::clamp(elementsPerBlock, 1, 32)),
      fullMask_(~std::uint32_t{0} >> (32 - elementsPerBlock_)) {}

VEQDynElementPool::~VEQDynElementPool() {
    for (const Block& block : blocks_)
        allocator_.FreeMemory(block.memory);
}

VEQDynElementPool::Block* VEQDynElementPool::FindBlockWithRoom() {
    // The last block's memory was used most recently, so it is tried first.
    if (!blocks_.empty() && !IsFull(blocks_.back())) return &blocks_.back();
    // The index moves forward over full blocks only, and Free pulls it back, so no free slot is
    // left behind it.
    while (firstWithRoom_ < blocks_.size() && IsFull(blocks_[firstWithRoom_]))
        ++firstWithRoom_;
    if (firstWithRoom_ < blocks_.size()) return &blocks_[firstWithRoom_];

    void* memory = allocator_.TakeMemory(slotSize_ * elementsPerBlock_);
    if (!memory) return nullptr;
    // Growing the vector moves the Block records but not the memory they point to, so elements
    // keep their addresses. A pointer to a record would not last, which is why slots store an
    // index.
    return &blocks_.emplace_back(Block{0, static_cast<std::byte*>(memory)});
}

void* VEQDynElementPool::Allocate() {
    if (!enabled_) return allocator_.TakeMemory(elementSize_);
    Block* block = FindBlockWithRoom();
    if (!block) return nullptr;
    // The number of trailing ones is the lowest free slot: mask 1011 gives slot 2. The block is
    // not full, so the slot lies inside it.
    const int slot = std::countr_one(block->usedSlots);
    block->usedSlots |= std::uint32_t{1} << slot;
    std::byte* address = block->memory + slotSize_ * slot;
    const std::size_t index = block - blocks_.data();
    std::memcpy(address, &index, sizeof index);
    return address + headerSize;
}

void VEQDynElementPool::Free(void* element) {
    if (!element) return;
    if (!enabled_) return allocator_.FreeMemory(element);
    const std::byte* address = static_cast<std::byte*>(element) - headerSize;
    std::size_t index;
    std::memcpy(&index, address, sizeof index);
    Block& block = blocks_[index];
    const std::size_t slot = static_cast<std::size_t>(address - block.memory) / slotSize_;
    block.usedSlots &= ~(std::uint32_t{1} << slot);
    firstWithRoom_ = std::min(firstWithRoom_, index);
}
