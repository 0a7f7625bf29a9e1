#pragma once

#include <new>
#include <utility>

// What happens where the host's allocator has no memory left.
//
// An operation that may take much memory is given up then: whoever does it by `DoOrGiveUp` gets the result that says
// so. All others need little, and never stop halfway: the process gives what the host does not have
// (`VEQMemAllocator::TakeMemory`). So no exception reaches a host, and nobody who changes a value has to think of it.

/// Tells whether this thread does something that can be given up.
class ShortageGuard {
public:
    ShortageGuard() : outer_(std::exchange(isActive_, true)) {}
    ~ShortageGuard() { isActive_ = outer_; }
    ShortageGuard(const ShortageGuard&) = delete;
    ShortageGuard& operator=(const ShortageGuard&) = delete;

    static bool IsActive() { return isActive_; }

private:
    static inline thread_local bool isActive_ = false;
    const bool outer_;
};

/// The result of the work; `failure` when memory runs out meanwhile.
template <class Result, class Work>
Result DoOrGiveUp(Result failure, const Work& work) {
    try {
        const ShortageGuard guard;
        return work();
    } catch (const std::bad_alloc&) {
        return failure;
    }
}
