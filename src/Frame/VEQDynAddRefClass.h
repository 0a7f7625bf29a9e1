#pragma once

#include <cstddef>

#include <TYVDynamics/TYVDynEnumerations.h>
#include <TYVDynamics/VEQMemAllocator.h>

#include "Frame/VEQDynClass.h"

class TYVDynMessageReceiverInterface;

/// Counted object made from an allocator: `new (allocator) T(...)`, which gives null when there is no memory.
/// It begins with count 1, the creator's; the `Release` that brings the count to 0 destroys it and gives its memory
/// back to the allocator it came from. Counts and tags are plain integers: one thread at a time.
class VEQDynAddRefClass : public VEQDynClass {
public:
    static void* operator new(std::size_t size, VEQMemAllocator& allocator) noexcept;
    /// Called when a constructor throws.
    static void operator delete(void* object, VEQMemAllocator& allocator) noexcept;
    /// Frees nothing: memory goes back through `Release` alone.
    static void operator delete(void*) noexcept {}

    virtual void AddRef() { ++refCount_; }
    virtual void Release();
    /// Number that tells objects apart in traces.
    virtual int GetTag() const { return tag_; }
    virtual void SetTYVDynMessageReceiver(TYVDynMessageReceiverInterface* receiver) { receiver_ = receiver; }

    VEQMemAllocator& GetMemAllocator() const { return allocator_; }
    TYVDynMessageReceiverInterface* GetTYVDynMessageReceiver() const { return receiver_; }
    int GetNbRef() const { return refCount_; }

    /// Whether a receiver wants messages of this level; ask before writing a text that takes time.
    bool IsMessageLevelActive(TYVDynMessageLevel level) const;
    /// Sends nothing when the level is not active.
    void SendMessage(TYVDynMessageLevel level, TYVDynMessageID id, const char* text) const {
        SendMessage(level, id, text, this);
    }
    void SendMessage(TYVDynMessageLevel level, TYVDynMessageID id, const char* text, const void* sender) const;

protected:
    explicit VEQDynAddRefClass(VEQMemAllocator& allocator);
    /// A new object with the source's allocator, a tag and a count of its own and no receiver.
    VEQDynAddRefClass(const VEQDynAddRefClass& source);
    VEQDynAddRefClass& operator=(const VEQDynAddRefClass&) { return *this; }
    ~VEQDynAddRefClass() override;

private:
    VEQMemAllocator& allocator_;
    TYVDynMessageReceiverInterface* receiver_ = nullptr;  // the host's
    int refCount_ = 1;
    int tag_;
};

/// Sets the counter from which new objects take their tags back to 10.
extern "C" void TYVDynResetMaxTag();
