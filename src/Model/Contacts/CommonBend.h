#pragma once

#include "Support/VEQTYV3Vector.h"

/// What turns as one with the ground that it lies on goes round in a step, and not straight on. With ω the turn, r the
/// way from the axis and h the length of the step, it goes by (exp(h ω) − 1) r: at a speed of
///
///     ω × r + h/2 ω × (ω × r) + h²/6 ω × (ω × (ω × r)) + h³/24 …
///
/// Contacts ask for the first two terms, by the bend ω × v. These are the next two, or else it would creep out or
/// ahead. Late is who has the speed v of his last way, which has turned since: then v is (1 − exp(−h ω)) r / h.
inline VEQTYV3Vector ComputeFurtherBend(const VEQTYV3Vector& turn, const VEQTYV3Vector& bend, double h, bool isLate) {
    const VEQTYV3Vector next = h * h * Cross(turn, bend), last = h * Cross(turn, next);
    return isLate ? 5.0 / 12.0 * next + 1.0 / 6.0 * last : 1.0 / 6.0 * next + 1.0 / 24.0 * last;
}
