/*
 * Finds when functions of the state rise through 0 in a step, and lets their events happen once it
 * holds. Await() notes the values at the start as `before`, and MeasureTrial() puts those at a
 * trial's end into `now`. HavePassed() and FindPassing() judge by the two, while EstimateTime()
 * works between the noted values of a trial too short and one too long. MeetNear() or
 * MeetExactly() ends the step; only an event with `before` below 0 can happen there.
 */
#include "Driver/Steps/StateEvents.h"

#include <algorithm>

#include "Driver/VEQDynSolver.h"
#include "Model/StateEvent.h"

// A `before` of HUGE_VAL is not below 0, so an event added during a step cannot happen until a
// value has been noted for it.
void StateEvents::Add(StateEvent& event) {
    awaited_.push_back({&event, HUGE_VAL, HUGE_VAL, HUGE_VAL});
}

void StateEvents::Remove(StateEvent& event) {
    std::erase_if(awaited_, [&](const Awaited& awaited) { return awaited.event == &event; });
}

void StateEvents::Await() {
    if (IsEmpty()) return;
    solver_.RefreshOutputs();
    Measure();
    NoteTooShort();
}

void StateEvents::Measure() {
    for (Awaited& awaited : awaited_)
        awaited.now = awaited.event->Measure();
}

void StateEvents::MeasureTrial() {
    const double start = solver_.GetTime();
    solver_.SetTime(start + solver_.GetStep());  // formulas may depend on it
    solver_.RefreshOutputs();
    Measure();
    solver_.SetTime(start);
}

// With a tolerance of 0.01 and a start at -0.2, an end at 0.005 is still good, one at 0.02 is not.
bool StateEvents::HavePassed() const {
    return std::ranges::any_of(awaited_, [](const Awaited& awaited) {
        return awaited.before < 0.0 && awaited.now > awaited.event->GetTolerance();
    });
}

StateEvents::Passing StateEvents::FindPassing(double before) const {
    constexpr double exact = 1e-6;  // share of the tolerance
    Passing first;
    for (const Awaited& awaited : awaited_) {
        const double near = exact * awaited.event->GetTolerance();
        if (!(awaited.before < 0.0) || !(awaited.now >= -near)) continue;
        first.isThere = true;
        first.isExact &= awaited.now <= near;
        // From -0.3 to 0.1 the share is 0.3 / 0.4 = 0.75 of the way from `before` to the end of
        // the step. A value just below 0 counts as 0, which gives the end itself and nothing
        // beyond it.
        first.time = std::min(first.time, std::lerp(before, solver_.GetStep(),
                                                    awaited.before / (awaited.before - std::max(awaited.now, 0.0))));
    }
    return first;
}

void StateEvents::NoteTooLong() {
    for (Awaited& awaited : awaited_)
        awaited.after = awaited.now;
}

void StateEvents::NoteTooShort() {
    for (Awaited& awaited : awaited_)
        awaited.before = awaited.now;
}

// HUGE_VAL if none passes 0 between the two. Both notes have to be taken first, by NoteTooShort()
// and NoteTooLong().
double StateEvents::EstimateTime(double before, double after) const {
    double first = HUGE_VAL;
    for (const Awaited& awaited : awaited_) {
        if (awaited.before < 0.0 && awaited.after >= 0.0)
            first = std::min(first, std::lerp(before, after, awaited.before / (awaited.before - awaited.after)));
    }
    return first;
}

void StateEvents::MeetNear() {
    if (IsEmpty()) return;
    Measure();
    Meet(1.0);
}

void StateEvents::MeetExactly() {
    if (IsEmpty()) return;
    solver_.RefreshOutputs();
    // The larger value counts: an event that the trial has found at 0 is not lost when it measures
    // slightly lower now.
    for (Awaited& awaited : awaited_)
        awaited.now = std::max(awaited.now, awaited.event->Measure());
    Meet(0.0);
}

/// Up to a share of their tolerance early. Others may wait for the change of state itself, and happen in turn; each of
/// them does so once.
void StateEvents::Meet(double early) {
    // Wider than the share of 1e-6 by which FindPassing() calls an end exact, so that what it has
    // found there does happen.
    constexpr double rounding = 1e-5;
    const auto isThere = [&](const Awaited& awaited) {
        return awaited.before < 0.0 && awaited.now >= -std::max(early, rounding) * awaited.event->GetTolerance();
    };
    while (true) {
        std::vector<StateEvent*> next;  // an event may add others
        for (Awaited& awaited : awaited_) {
            if (!isThere(awaited)) continue;
            next.push_back(awaited.event);
            // Marks it as done until the next note of a start, which also lets the loop come to an
            // end.
            awaited.before = HUGE_VAL;
        }
        for (StateEvent* event : next)
            haveStopped_ |= event->Happen() == StateEvent::eStop;
        for (const auto& controller : solver_.GetParamControllers())
            controller->BeginStep();  // what it drives may depend on the state
        if (next.empty()) break;
        solver_.RefreshOutputs();  // the host reads them after the step
        // What has just happened may have lifted other functions to 0; they get their turn in the
        // next round.
        Measure();
    }
    if (haveStopped_)
        solver_.SendMessage(TYVDynMessageLevel_INFO, TYVDynMessageID_SOLVER_STOP_EVENT, "Stop event", nullptr);
}
