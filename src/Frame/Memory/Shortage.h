#pragma once

#include <algorithm>
#include <new>
#include <utility>

// What happens where the host's allocator has no memory left.
//
// An operation that may take much memory is given up then: whoever does it by `DoOrGiveUp` gets the result that says
// so. All others need little, or never stop halfway, as a step: the process gives what the host does not have
// (`VEQMemAllocator::TakeMemory`). So no exception reaches a host, and nobody who changes a value has to think of it.

/// Tells what a shortage means for the work of this thread.
class ShortageGuard {
public:
    /// Of work within other work the stronger rule holds: a step goes on with all its parts, also with such as could be
    /// given up by themselves.
    enum Rule { eNone, eGiveUp, eGoOn };

    explicit ShortageGuard(Rule rule = eGiveUp) : outer_(rule_) { rule_ = std::max(rule, outer_); }
    ~ShortageGuard() { rule_ = outer_; }
    ShortageGuard(const ShortageGuard&) = delete;
    ShortageGuard& operator=(const ShortageGuard&) = delete;

    static bool CanGiveUp() { return rule_ == eGiveUp; }

private:
    static inline thread_local Rule rule_ = eNone;
    const Rule outer_;
};

/// The result of the work; `failure` when memory runs out meanwhile.
template <class Result, class Work>
Result DoOrGiveUp(Result failure, const Work& work, ShortageGuard::Rule rule = ShortageGuard::eGiveUp) {
    try {
        const ShortageGuard guard(rule);
        return work();
    } catch (const std::bad_alloc&) {
        return failure;
    }
}

/// The same for work that would leave half a change behind: it fails only where the process has no memory either.
template <class Result, class Work>
Result DoToTheEnd(Result failure, const Work& work) {
    return DoOrGiveUp(std::move(failure), work, ShortageGuard::eGoOn);
}
