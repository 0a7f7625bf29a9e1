#pragma once

#include <atomic>
#include <cstddef>
#include <mutex>
#include <new>
#include <unordered_set>
#include <utility>
#include <vector>

/// Where an allocator takes its memory from. With any other value it hands out none.
enum TYVDynMemAllocatorType : int {
    TYVDynMemAllocatorType_Heap = 1,      // malloc and free
    TYVDynMemAllocatorType_Callbacks = 2  // the host's callbacks
};

/// Callbacks of a host that manages the memory itself. Where it has none, it gives null or throws `std::bad_alloc`.
struct VEQCustomMemAllocatorDesc {
    void* userData = nullptr;  // handed back to every callback
    void* (*allocate)(std::size_t size, void* userData) = nullptr;
    void (*free)(void* block, void* userData) = nullptr;
    void (*release)(void* userData) = nullptr;  // called once when the allocator is destroyed; may be null
};

/// Gives out and takes back all the memory of a model.
///
/// It counts its uses: one for whoever created it and one for each block that is out. It destroys itself when the last
/// use goes, so an allocator that the host has removed stays alive until the last object made from it is gone.
/// The library's own threads never call the host's callbacks: the process gives them memory, and blocks of the
/// callbacks that they give back wait for the host's thread. The pool serves one thread at a time.
///
/// Where the callbacks have no memory left, operations that may take much of it fail. To all others, which need little,
/// and to steps, the process gives what they are short of: a host who changes a value never gets half a change, nor an
/// exception.
class VEQMemAllocator final {
public:
    explicit VEQMemAllocator(TYVDynMemAllocatorType type = TYVDynMemAllocatorType_Heap,
                             const VEQCustomMemAllocatorDesc* desc = nullptr);
    ~VEQMemAllocator();
    VEQMemAllocator(const VEQMemAllocator&) = delete;
    VEQMemAllocator& operator=(const VEQMemAllocator&) = delete;

    /// Null when there is no memory for it.
    static VEQMemAllocator* Create(TYVDynMemAllocatorType type, const VEQCustomMemAllocatorDesc* desc);

    virtual void AddRef();
    virtual void Release();
    /// Aligned to 16 bytes by the heap. Null when there is no memory; the use counts all the same.
    virtual void* AllocateMemory(std::size_t size);
    virtual void FreeMemory(void* block);
    /// An allocator that hands out no memory.
    virtual VEQMemAllocator* GetDefaultAllocator();
    /// The same as `AllocateMemory`, but without memory no use remains that nobody could give back.
    void* TryAllocateMemory(std::size_t size);
    /// For the library's own work: where the callbacks have nothing left, the block comes from the process, unless the
    /// work can be given up. It goes back by `FreeMemory` like any other.
    void* TakeMemory(std::size_t size);

    /// Array aligned to 16 bytes, to be freed with `FreeAlignedNumberArray`; null for n < 1.
    double* AllocAlignedNumberArray(int n);
    void FreeAlignedNumberArray(double* numbers);

    /// Copy to be freed with `FreeMemory`; null for null.
    char* CloneString(const char* text);

    /// Block from the pool, reused when an idle one has exactly this size. Once released it survives countdown − 1
    /// garbage collections.
    void* ReferencePoolMemory(std::size_t size, int countdown);
    void ReleasePoolMemory(void* block);
    void GarbageCollectionPoolMemory();

    /// Makes an object that carries no count of its own; null when there is no memory.
    template <class T, class... Arguments>
    static T* NewObject(VEQMemAllocator& allocator, Arguments&&... arguments);
    /// Destroys such an object and gives its memory back; null is ignored.
    template <class T>
    static void DeleteObject(VEQMemAllocator& allocator, T* object);

private:
    struct PoolEntry;

    void* TakeBlock(std::size_t size);
    void GiveBlock(void* block);
    void* TakeSubstitute(std::size_t size);
    bool GiveSubstitute(void* block);
    /// Whether this thread is not the host's, and must not call him.
    bool HasToLeaveHost() const;
    void GiveLeftBlocks();

    TYVDynMemAllocatorType type_;
    std::atomic<int> useCount_ = 1;
    VEQCustomMemAllocatorDesc desc_;
    PoolEntry* pool_ = nullptr;  // oldest first
    // Blocks of the process that are out, in place of such as the callbacks had no memory for
    std::atomic<int> nbSubstitutes_ = 0;
    std::mutex substitutesAccess_;
    std::unordered_set<void*> substitutes_;
    // Blocks of the callbacks that other threads have given back
    std::atomic<bool> isAnyLeft_ = false;
    std::vector<void*> left_;
};

/// Descriptor of an allocator whose every allocation returns one preset address.
/// Not copyable: the embedded descriptor points at this record.
struct VEQPlacementMemAllocator {
    VEQPlacementMemAllocator();
    VEQPlacementMemAllocator(const VEQPlacementMemAllocator&) = delete;
    VEQPlacementMemAllocator& operator=(const VEQPlacementMemAllocator&) = delete;

    void* address = nullptr;
    VEQCustomMemAllocatorDesc desc;
};

extern "C" {
VEQMemAllocator* TYVDynCreateMemAllocator(TYVDynMemAllocatorType type, VEQCustomMemAllocatorDesc* desc);
/// Gives up the creator's use; null is ignored.
void TYVDynRemoveMemAllocator(VEQMemAllocator* allocator);
/// Destroys the allocator at once, whatever is still in use; null is ignored.
void TYVDynForceRemoveMemAllocator(VEQMemAllocator* allocator);
}

template <class T, class... Arguments>
T* VEQMemAllocator::NewObject(VEQMemAllocator& allocator, Arguments&&... arguments) {
    void* block = allocator.TryAllocateMemory(sizeof(T));
    if (!block) return nullptr;
    try {
        return ::new (block) T(std::forward<Arguments>(arguments)...);
    } catch (...) {
        allocator.FreeMemory(block);
        throw;
    }
}

template <class T>
void VEQMemAllocator::DeleteObject(VEQMemAllocator& allocator, T* object) {
    static_assert(
        !requires { object->GetNbRef(); }, "counted objects are given back with Release()");
    if (!object) return;
    void* block = object;
    if constexpr (requires { dynamic_cast<void*>(object); }) block = dynamic_cast<void*>(object);
    object->~T();
    allocator.FreeMemory(block);
}
