#pragma once

#include <cmath>

#include "Solvers/MotionStep.h"

class LoadsOfParts;
class VEQDynSolver;

/// A substep, which is tried until it holds, in as many parts as it takes. That is all that the default mode needs;
/// joint coordinates add to it (`MechanismStep`).
class StepInParts {
public:
    explicit StepInParts(VEQDynSolver& solver) : solver_(solver) {}
    virtual ~StepInParts();
    StepInParts(const StepInParts&) = delete;
    StepInParts& operator=(const StepInParts&) = delete;

    /// False when something could not be moved.
    virtual bool Take();

protected:
    /// What is tried from now on is so long, or a part of that.
    void Begin(double whole);
    /// How long the next part is, where so much is left: all of that, unless it is longer than a part may be, or loads
    /// would throw light bodies about by then.
    double PlanPart(double left, double longest = HUGE_VAL);
    /// Accepts a step that has been tried, or the part of it after which bodies meet that loads would take through each
    /// other; then the rest in the same way. False when something could not be moved.
    bool TakeInParts(TakenStep step);
    /// Loads may have taken bodies through each other in a step that has been tried. Then it is tried again, until they
    /// meet. What has been tried is the rest of a step of which so much time is done.
    TakenStep EndWhereBodiesMeet(TakenStep step, double done);
    /// Otherwise so many trials have to do for the whole step.
    void AllowTrialsAnew() { nbTakenBack_ = 0; }
    /// After which share of a step that has been tried two such bodies meet; 1 for none. In later trials of the same
    /// step it is known that they go more steadily than loads alone would take them.
    double FindMeeting(const TakenStep& step, bool areSteady) const;
    /// From now on the step holds.
    virtual void Keep(TakenStep step);

    VEQDynSolver& solver_;
    double whole_ = 0.0;  // length of the step

private:
    class Caution;
    TakenStep EndInTime(TakenStep step, double done);
    TakenStep LetJointsBreak(TakenStep step, double done, const LoadsOfParts& loads);
    bool BreaksAnyJoint(double part, const LoadsOfParts& loads);
    TakenStep FollowLoads(TakenStep step);
    TakenStep EndAtStops(TakenStep step);

    int nbTakenBack_ = 0;  // trials, because bodies have met
    int nbStopped_ = 0;    // trials, because joints have got to end stops
};
