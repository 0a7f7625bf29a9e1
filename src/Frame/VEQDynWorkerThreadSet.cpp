#include "Frame/VEQDynWorkerThreadSet.h"

#include <algorithm>
#include <system_error>

VEQDynWorkerThreadSet::VEQDynWorkerThreadSet(Routine routine, int count)
    : routine_(routine), slots_(std::clamp(count, 1, 32)) {}

int VEQDynWorkerThreadSet::GetThreadCount() const {
    return static_cast<int>(
        std::count_if(slots_.begin(), slots_.end(), [](const Slot& slot) { return slot.IsBusy(); }));
}

bool VEQDynWorkerThreadSet::StartThread(int slot, void* argument) {
    if (!routine_ || slot < 0 || slot >= GetNbSlots()) return false;
    Slot& chosen = slots_[slot];
    if (chosen.IsBusy()) return false;
    chosen.finished = false;
    try {
        chosen.thread = std::thread([this, &chosen, routine = routine_, argument] {
            routine(argument);
            const std::lock_guard lock(mutex_);
            chosen.finished = true;
            threadFinished_.notify_one();
        });
    } catch (const std::system_error&) {
        return false;
    }
    return true;
}

template <class Condition>
bool VEQDynWorkerThreadSet::Find(int& cursor, Condition condition) const {
    while (cursor + 1 < GetNbSlots()) {
        if (condition(slots_[++cursor])) return true;
    }
    return false;
}

bool VEQDynWorkerThreadSet::FindFreeSlot(int& cursor) const {
    return Find(cursor, [](const Slot& slot) { return !slot.IsBusy(); });
}

bool VEQDynWorkerThreadSet::FindFinishedThread(int& cursor) const {
    const std::lock_guard lock(mutex_);
    return Find(cursor, [](const Slot& slot) { return slot.IsBusy() && slot.finished; });
}

bool VEQDynWorkerThreadSet::WaitForThreads(bool waitAll) {
    const int nbBusy = GetThreadCount();
    if (nbBusy == 0) return false;
    const int nbAwaited = waitAll ? nbBusy : 1;
    std::unique_lock lock(mutex_);
    threadFinished_.wait(lock, [&] {
        return std::count_if(slots_.begin(), slots_.end(),
                             [](const Slot& slot) { return slot.IsBusy() && slot.finished; }) >= nbAwaited;
    });
    return true;
}

void VEQDynWorkerThreadSet::CloseThread(int slot) {
    if (slot < 0 || slot >= GetNbSlots()) return;
    Slot& chosen = slots_[slot];
    if (chosen.IsBusy()) chosen.thread.join();
}

void VEQDynWorkerThreadSet::CloseAll() {
    for (int slot = 0; slot < GetNbSlots(); ++slot)
        CloseThread(slot);
    routine_ = nullptr;
}
