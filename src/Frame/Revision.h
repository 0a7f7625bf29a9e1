#pragma once

#include <atomic>
#include <compare>
#include <cstdint>

/// When something has changed last, by a clock that ticks with every change of any model.
///
/// Whoever depends on many things looks at them only when the clock has gone on, and then compares their revisions with
/// the moment at which he looked last. So nobody who changes something has to know whom it concerns. Results never
/// depend on the clock itself.
class Revision {
public:
    /// Called with every change.
    void Count() { moment_ = clock_.fetch_add(1, std::memory_order_relaxed) + 1; }
    /// Of the latest change of all.
    static Revision GetLatest() {
        Revision latest;
        latest.moment_ = clock_.load(std::memory_order_relaxed);
        return latest;
    }
    friend auto operator<=>(const Revision&, const Revision&) = default;

private:
    static inline std::atomic<std::uint64_t> clock_ = 0;

    std::uint64_t moment_ = 0;  // 0: never
};

/// Changes a value and counts that; setting one that is already there changes nothing.
template <class Value>
void Change(Revision& revision, Value& stored, const Value& value) {
    if (stored == value) return;
    stored = value;
    revision.Count();
}

/// The same for a value of a joint, a spring or whatever else acts on bodies: they wake.
template <class Actor, class Value>
requires requires(Actor& actor) {
    actor.WakeBodies();
}
void Change(Actor& actor, Value& stored, const Value& value) {
    if (stored == value) return;
    stored = value;
    actor.WakeBodies();
}
