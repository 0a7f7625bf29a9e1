#pragma once

#include <cmath>
#include <vector>

class StateEvent;
class VEQDynSolver;

/// The events of the state that somebody waits for (`StateEvent`), and what their functions have done in the step under
/// way.
class StateEvents {
public:
    explicit StateEvents(VEQDynSolver& solver) : solver_(solver) {}

    void Add(StateEvent& event);
    void Remove(StateEvent& event);
    bool IsEmpty() const { return awaited_.empty(); }

    /// A step begins, with the model as it stands.
    void Await();
    /// Measures the functions at the end of a step that may still be taken back.
    void MeasureTrial();
    /// Whether one of them has risen through 0, and out of its tolerance.
    bool HavePassed() const;
    /// Once a step holds, lets those happen that have waited and are there, or within their tolerance of it.
    void MeetNear();
    /// The same where the step has been made to end just there. Some of what events read is known only when it holds,
    /// such as what an impact has carried.
    void MeetExactly();

    // To find the moment in which the first of them is at 0. Times are seconds into the step.

    struct Passing {
        bool isThere = false;
        bool isExact = true;     // the step ends just there
        double time = HUGE_VAL;  // by what is known at its end
    };
    /// Of those that were below 0 at a time of the step and no longer are.
    Passing FindPassing(double before) const;
    /// The step has been too long, or ends before anything happens.
    void NoteTooLong();
    void NoteTooShort();
    /// When the first of them passes 0 between such a short and such a long step, as if their functions were straight.
    double EstimateTime(double before, double after) const;

    /// Whether one of them has ended the host's step.
    bool HaveStopped() const { return haveStopped_; }
    void BeginRun() { haveStopped_ = false; }

private:
    void Measure();
    void Meet(double early);

    struct Awaited {
        StateEvent* event;
        double before, now, after;  // its function: where the step began, has got to, and has gone too far
    };

    VEQDynSolver& solver_;
    std::vector<Awaited> awaited_;
    bool haveStopped_ = false;
};
