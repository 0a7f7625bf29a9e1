#include <TYVDynamics/VEQDynXYZWAutoSwap.h>

#include <atomic>

namespace {

std::atomic<bool> autoSwap = true;

}  // namespace

bool VEQDynXYZWAutoSwapActive() {
    return autoSwap.load(std::memory_order_relaxed);
}

void DisableVEQDynXYZWAutoSwap() {
    autoSwap.store(false, std::memory_order_relaxed);
}
