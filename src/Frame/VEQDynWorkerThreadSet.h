#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

/// Up to 32 threads that run one routine on different arguments. One controlling thread fills free slots, waits, and
/// harvests finished ones; a slot stays busy until it is closed.
class VEQDynWorkerThreadSet {
public:
    using Routine = unsigned (*)(void* argument);

    VEQDynWorkerThreadSet(Routine routine, int count);
    ~VEQDynWorkerThreadSet() { CloseAll(); }
    VEQDynWorkerThreadSet(const VEQDynWorkerThreadSet&) = delete;
    VEQDynWorkerThreadSet& operator=(const VEQDynWorkerThreadSet&) = delete;

    int GetNbSlots() const { return slots_.size(); }
    /// Number of busy slots.
    int GetThreadCount() const;

    /// False when the slot is busy, the set is closed or no thread can be made. The argument must live until the slot
    /// is closed.
    bool StartThread(int slot, void* argument);

    /// These move the cursor on to the next slot of their kind; false when there is none. Begin with cursor −1.
    bool FindFreeSlot(int& cursor) const;
    bool FindFinishedThread(int& cursor) const;

    /// Waits until all busy slots have finished, or any of them. False when no slot is busy.
    bool WaitForThreads(bool waitAll);

    /// Waits for the slot's thread and frees the slot.
    void CloseThread(int slot);
    /// Closes every slot; no thread can start any more.
    void CloseAll();

private:
    struct Slot {
        std::thread thread;
        bool finished = false;  // guarded by mutex_
        bool IsBusy() const { return thread.joinable(); }
    };

    template <class Condition>
    bool Find(int& cursor, Condition condition) const;

    Routine routine_;
    std::vector<Slot> slots_;
    mutable std::mutex mutex_;
    std::condition_variable threadFinished_;
};
