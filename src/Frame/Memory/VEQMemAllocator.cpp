/*
 * Hands out memory from the process heap or from a host's callbacks, and counts the blocks in use
 * as references to the allocator, so that it outlives them unless it is removed by force. The
 * public operations do the counting; beneath them TakeBlock and GiveBlock only move memory. Helper
 * threads do not reach the host's functions through TakeMemory and FreeMemory: they get
 * substitutes from the process, and host blocks that they free wait in a list for another thread.
 * A separate pool keeps released blocks for reuse until garbage collection has passed over them
 * often enough.
 */
#include <TYVDynamics/VEQMemAllocator.h>

#include <sys/mman.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "Frame/Memory/Shortage.h"
#include "Support/HelperThread.h"
#include "Support/PrintOut.h"

namespace {

/// Large arrays come in large pages: the step in which one has grown would wait for thousands of small ones.
void* TakeFromProcess(std::size_t size) {
    // Only whole large pages inside the block are advised, so the start is rounded up and the end
    // down. With a block at 3 MB of 4 MB in length, first is 4 MB and end is 6 MB: one page. A
    // block of 2 MB at 3 MB contains none, and first equals end.
    constexpr std::uintptr_t largePage = 1 << 21;
    void* block = std::malloc(size);
    if (!block || size < largePage) return block;
    const std::uintptr_t begin = reinterpret_cast<std::uintptr_t>(block), first = (begin + largePage - 1) & -largePage,
                         end = (begin + size) & -largePage;
    if (first < end) madvise(reinterpret_cast<void*>(first), end - first, MADV_HUGEPAGE);  // a wish, no more
    return block;
}

}  // namespace

/// One pooled block. Entries come from the process heap and count as no use; a referenced block counts as one.
struct VEQMemAllocator::PoolEntry {
    void* block;
    std::size_t size;
    bool inUse;
    int countdown;
    PoolEntry* next;
};

VEQMemAllocator::VEQMemAllocator(TYVDynMemAllocatorType type, const VEQCustomMemAllocatorDesc* desc)
    : type_(type), desc_(desc ? *desc : VEQCustomMemAllocatorDesc()) {}

VEQMemAllocator::~VEQMemAllocator() {
    // A referenced entry holds a use of the allocator, so after balanced calls one is met here
    // only when the allocator is deleted directly. Its block goes back all the same.
    while (PoolEntry* entry = pool_) {
        if (entry->inUse) {
            PrintOut(
                "VEQMemAllocator::~VEQMemAllocator() some of the memoryblock (%p, size=%d) used with "
                "ReferencePoolMemory are not Released\n",
                entry->block, static_cast<int>(entry->size));
        }
        pool_ = entry->next;
        GiveBlock(entry->block);
        delete entry;
    }
    // These went through FreeMemory on a helper thread and still belong to the host.
    for (void* block : left_)
        GiveBlock(block);
    for (void* block : substitutes_)
        std::free(block);
    // Comes last, because the host's free function gets the same userData for the blocks above.
    if (desc_.release) desc_.release(desc_.userData);
}

VEQMemAllocator* VEQMemAllocator::Create(TYVDynMemAllocatorType type, const VEQCustomMemAllocatorDesc* desc) {
    return new (std::nothrow) VEQMemAllocator(type, desc);
}

void VEQMemAllocator::AddRef() {
    // Relaxed order suffices: whoever adds a reference already has access to a living allocator.
    useCount_.fetch_add(1, std::memory_order_relaxed);
}

void VEQMemAllocator::Release() {
    // The value before the subtraction is compared, so 1 means the last reference. Acquire and
    // release order makes the work of other threads visible before the destructor runs.
    if (useCount_.fetch_sub(1, std::memory_order_acq_rel) == 1) delete this;
}

void* VEQMemAllocator::AllocateMemory(std::size_t size) {
    AddRef();
    return TakeBlock(size);
}

// Counts a use only when there is a block, so a failed attempt needs no Release.
void* VEQMemAllocator::TryAllocateMemory(std::size_t size) {
    void* block = TakeBlock(size);
    if (block) AddRef();
    return block;
}

// Asks the usual source first, unless this is a helper thread and the source is the host. A
// substitute is made only in the callbacks mode and only when ShortageGuard does not allow giving
// up; otherwise the caller gets null.
void* VEQMemAllocator::TakeMemory(std::size_t size) {
    void* block = HasToLeaveHost() ? nullptr : TryAllocateMemory(size);
    const bool hasSubstitute = !block && type_ == TYVDynMemAllocatorType_Callbacks && !ShortageGuard::CanGiveUp();
    return hasSubstitute ? TakeSubstitute(size) : block;
}

// Substitutes are sorted out first, since the host must not receive a block that it never gave.
// Null gives back no reference.
void VEQMemAllocator::FreeMemory(void* block) {
    const bool isSubstitute = GiveSubstitute(block);
    if (block && !isSubstitute && HasToLeaveHost()) {
        // The block keeps its reference while it waits, so the allocator cannot go before the host
        // has it back.
        const std::lock_guard lock(substitutesAccess_);
        left_.push_back(block);
        isAnyLeft_ = true;
        return;
    }
    if (block && isAnyLeft_ && !HasToLeaveHost()) GiveLeftBlocks();
    if (!isSubstitute) GiveBlock(block);
    // Must stay the last step: it may destroy the allocator.
    if (block) Release();
}

bool VEQMemAllocator::HasToLeaveHost() const {
    return type_ == TYVDynMemAllocatorType_Callbacks && IsHelperThread();
}

// Empties the list under the lock but calls the host without it, so a host function that comes
// back to this allocator does not block itself.
void VEQMemAllocator::GiveLeftBlocks() {
    std::vector<void*> blocks;
    {
        const std::lock_guard lock(substitutesAccess_);
        blocks.swap(left_);
        isAnyLeft_ = false;
    }
    for (void* block : blocks) {
        GiveBlock(block);
        Release();  // not the last one: the caller still has his block
    }
}

// Remembers the address, by which FreeMemory later tells the block from one of the host. If it
// cannot be remembered it is freed at once, as it would otherwise end up with the host.
void* VEQMemAllocator::TakeSubstitute(std::size_t size) {
    void* block = std::malloc(size);
    if (!block) return nullptr;
    const std::lock_guard lock(substitutesAccess_);
    try {
        substitutes_.insert(block);
    } catch (const std::bad_alloc&) {
        std::free(block);
        return nullptr;
    }
    ++nbSubstitutes_;
    AddRef();
    return block;
}

// Frees the block if it is a substitute. The reference is left to FreeMemory, which releases it
// for both kinds. The count of substitutes spares the lock when there are none.
bool VEQMemAllocator::GiveSubstitute(void* block) {
    if (nbSubstitutes_ == 0) return false;
    const std::lock_guard lock(substitutesAccess_);
    if (substitutes_.erase(block) == 0) return false;
    --nbSubstitutes_;
    std::free(block);
    return true;
}

// Takes a block without counting it. A type other than heap or callbacks has no memory, and
// neither have callbacks without an allocate function. Exceptions other than bad_alloc pass
// through to the caller.
void* VEQMemAllocator::TakeBlock(std::size_t size) {
    if (type_ == TYVDynMemAllocatorType_Heap) return TakeFromProcess(size);
    if (type_ != TYVDynMemAllocatorType_Callbacks || !desc_.allocate) return nullptr;
    try {
        return desc_.allocate(size, desc_.userData);
    } catch (const std::bad_alloc&) {  // as `operator new` does
        return nullptr;
    }
}

void VEQMemAllocator::GiveBlock(void* block) {
    if (type_ == TYVDynMemAllocatorType_Heap) std::free(block);
    if (type_ == TYVDynMemAllocatorType_Callbacks && desc_.free) desc_.free(block, desc_.userData);
}

// A single static object serves all callers, so it must not be given to
// TYVDynForceRemoveMemAllocator, which would delete it.
VEQMemAllocator* VEQMemAllocator::GetDefaultAllocator() {
    static VEQMemAllocator noMemory(static_cast<TYVDynMemAllocatorType>(0));
    return &noMemory;
}

// Gives doubles on a 16-byte boundary, with the raw address in the 8 bytes before them. A raw
// address of 4096 gives 4120, rounded down to 4112, with the address kept at 4104. The shift lies
// between 9 and 24 bytes, so there is room for the address in front and the numbers still fit
// behind.
double* VEQMemAllocator::AllocAlignedNumberArray(int n) {
    if (n < 1) return nullptr;
    constexpr std::size_t room = 24;  // for the raw address and up to 15 bytes of padding
    void* raw = AllocateMemory(sizeof(double) * n + room);
    if (!raw) return nullptr;
    const std::uintptr_t aligned = (reinterpret_cast<std::uintptr_t>(raw) + room) & ~std::uintptr_t{15};
    double* numbers = reinterpret_cast<double*>(aligned);
    std::memcpy(numbers - 1, &raw, sizeof raw);
    return numbers;
}

// Takes only arrays from AllocAlignedNumberArray, as it reads the raw address stored in front of
// the first number.
void VEQMemAllocator::FreeAlignedNumberArray(double* numbers) {
    if (!numbers) return;
    void* raw;
    std::memcpy(&raw, numbers - 1, sizeof raw);
    FreeMemory(raw);
}

// The copy includes the closing zero and goes back through FreeMemory.
char* VEQMemAllocator::CloneString(const char* text) {
    if (!text) return nullptr;
    const std::size_t size = std::strlen(text) + 1;
    void* copy = AllocateMemory(size);
    return copy ? static_cast<char*>(std::memcpy(copy, text, size)) : nullptr;
}

// Reuses a free entry of exactly this size; a free block of 128 bytes does not serve a request for
// 100. Otherwise link has reached the end of the list, where the new entry is hung in. The
// countdown is set anew at every reference.
void* VEQMemAllocator::ReferencePoolMemory(std::size_t size, int countdown) {
    PoolEntry** link = &pool_;
    while (*link && ((*link)->inUse || (*link)->size != size))
        link = &(*link)->next;
    if (!*link) {
        void* block = TakeBlock(size);
        if (!block) return nullptr;
        *link = new (std::nothrow) PoolEntry{block, size, false, 0, nullptr};
        if (!*link) {
            GiveBlock(block);
            return nullptr;
        }
    }
    (*link)->inUse = true;
    (*link)->countdown = countdown;
    AddRef();
    return (*link)->block;
}

// The block stays in the pool for the next request of its size; only the reference goes back. An
// unknown or already released block is reported and nothing changes.
void VEQMemAllocator::ReleasePoolMemory(void* block) {
    for (PoolEntry* entry = pool_; entry; entry = entry->next) {
        if (entry->block == block && entry->inUse) {
            entry->inUse = false;
            Release();  // may destroy this allocator
            return;
        }
    }
    PrintOut("VEQMemAllocator::ReleasePoolMemory (void * %p) the ptr was not allocated by ReferencePoolMemory \n",
             block);
}

// Each pass lowers the countdown of the free entries and drops those that reach zero: with a
// countdown of 2 a block survives the first pass and goes in the second. After a removal link
// stays where it is, since it already points to the following entry.
void VEQMemAllocator::GarbageCollectionPoolMemory() {
    for (PoolEntry** link = &pool_; PoolEntry* entry = *link;) {
        if (entry->inUse || --entry->countdown > 0) {
            link = &entry->next;
            continue;
        }
        *link = entry->next;
        GiveBlock(entry->block);
        delete entry;
    }
}

// Every request yields the address stored in this object, whatever the size, so the caller must
// provide enough room there. An allocator copies the description but still points to this address
// field, so this object must outlive its use.
VEQPlacementMemAllocator::VEQPlacementMemAllocator() {
    desc.userData = &address;
    desc.allocate = [](std::size_t, void* userData) { return userData ? *static_cast<void**>(userData) : nullptr; };
    desc.free = [](void*, void*) {};
}

VEQMemAllocator* TYVDynCreateMemAllocator(TYVDynMemAllocatorType type, VEQCustomMemAllocatorDesc* desc) {
    return VEQMemAllocator::Create(type, desc);
}

// Gives up one reference; the allocator lives on while blocks are out.
void TYVDynRemoveMemAllocator(VEQMemAllocator* allocator) {
    if (allocator) allocator->Release();
}

// Destroys the allocator whatever its count, so blocks still out can no longer be given back
// through it.
void TYVDynForceRemoveMemAllocator(VEQMemAllocator* allocator) {
    delete allocator;
}
