#include "Driver/Steps/StepInParts.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Driver/Steps/LoadsOfParts.h"
#include "Driver/VEQDynSolver.h"
#include "Joint/JointLoads.h"

namespace {

constexpr double rounding = 1e-9;

}  // namespace

/// Also after a step that has ended with an exception.
StepInParts::~StepInParts() {
    solver_.TakePartsOf(0.0);
    solver_.GetInnerSteps().Stop();
}

bool StepInParts::Take() {
    Begin(solver_.GetSubstep());
    const bool isSolved = TakeInParts(solver_.TryStep(PlanPart(whole_), false));
    solver_.CompleteSubstep(whole_);
    return isSolved;
}

void StepInParts::Begin(double whole) {
    whole_ = whole;
    solver_.TakePartsOf(whole);
}

double StepInParts::PlanPart(double left, double longest) {
    longest = std::min(longest, solver_.GetMotionSolver().FindLongestPart());
    const double nbParts = std::ceil(left / longest - rounding);
    solver_.AimAt(solver_.GetTime() + std::max(solver_.GetTimeLeftInSubstep(), left));
    return left / std::max(nbParts, 1.0);
}

/// Who is pressed on all the time, as washing that is spun, meets others in one part after the other. Then the next one
/// is first tried little longer than the last one, and ever more so while it holds.
class StepInParts::Caution {
public:
    void Learn(double part, bool haveMet) {
        constexpr double little = 1.2;
        if (haveMet && (hadMet_ || longest_ < HUGE_VAL)) growth_ = little;
        longest_ = growth_ * part;
        growth_ *= growth_;
        hadMet_ = haveMet;
    }
    double GetLongest() const { return longest_; }

private:
    double longest_ = HUGE_VAL, growth_ = HUGE_VAL;  // of the next part
    bool hadMet_ = false;
};

bool StepInParts::TakeInParts(TakenStep step) {
    const double begin = solver_.GetTime();
    bool isSolved = true;
    LoadsOfParts loads;
    Caution caution;
    while (true) {
        const int nbTakenBack = nbTakenBack_;
        const double done = solver_.GetTime() - begin;
        step = LetJointsBreak(EndInTime(std::move(step), done), done, loads);
        const double part = step.GetLength();
        isSolved &= step.HasArrived();
        Keep(std::move(step));
        if (part < whole_) loads.Add(part, solver_.GetMotionSolver().ListJointsAndGrips(), solver_.FindContacts());
        const double left = begin + whole_ - (solver_.GetTime() + part);
        if (part == whole_ || !(left > rounding * whole_)) break;
        solver_.SetTime(solver_.GetTime() + part);
        solver_.GoOnAfterPart();
        caution.Learn(part, nbTakenBack_ > nbTakenBack);
        step = solver_.TryStep(PlanPart(left, caution.GetLongest()), false);
    }
    if (!loads.IsEmpty()) solver_.TellLoads(loads);
    solver_.TakePartsOf(0.0);
    solver_.SetTime(begin + whole_);
    return isSolved;
}

TakenStep StepInParts::EndInTime(TakenStep step, double done) {
    return EndWhereBodiesMeet(EndAtStops(FollowLoads(std::move(step))), done);
}

/// Whoever breaks a joint by a blow goes on with his speed: it holds nothing in that step, or in the last part of one,
/// which is tried again. What joints tell, and break by, is what has been asked of them before.
TakenStep StepInParts::LetJointsBreak(TakenStep step, double done, const LoadsOfParts& loads) {
    const double h = step.GetLength();
    if (!step.MayBreakJoints() || done + h < (1.0 - rounding) * whole_ || !BreaksAnyJoint(h, loads)) return step;
    VEQDynMotionSolverImp& motion = solver_.GetMotionSolver();
    JointLoads asked;
    asked.Add(h, motion.ListJointsAndGrips());
    const bool mayGoBack = step.MayGoBack();
    std::move(step).TakeBack();
    motion.RemoveBrokenJoints();
    step = EndInTime(solver_.TryStep(h, mayGoBack), done);
    asked.TellReactions();
    return step;
}

/// By what they have carried in all parts, of which this is the last one.
bool StepInParts::BreaksAnyJoint(double part, const LoadsOfParts& loads) {
    VEQDynMotionSolverImp& motion = solver_.GetMotionSolver();
    if (loads.IsEmpty()) return motion.BreakJoints();
    const auto joints = motion.ListJointsAndGrips();
    JointLoads ofPart, ofAll = loads.GetJointLoads();
    ofPart.Add(part, joints);
    ofAll.Add(part, joints);
    ofAll.TellReactions();
    const bool breaksAny = motion.BreakJoints();
    ofPart.TellReactions();
    return breaksAny;
}

/// Tries a step again, in parts, where loads that have come in it are too much for light links.
TakenStep StepInParts::FollowLoads(TakenStep step) {
    const double h = step.GetLength();
    if (!step.MayGoBack() || solver_.CanShorten(h) || !step.WantsParts()) return step;
    std::move(step).TakeBack();
    return solver_.TryStep(PlanPart(h), true);
}

/// Ends a step where an end stop holds what throws something, or before joints get past one. The speeds of a part are
/// those in its middle, so the last one before the stop has to be short.
TakenStep StepInParts::EndAtStops(TakenStep step) {
    constexpr int mostTrials = 8;
    constexpr double brief = 0.1, mostOfWay = 0.7;  // shares of the step and of the time until then
    while (step.MayGoBack() && nbStopped_ < mostTrials) {
        const double time = step.FindEndAtStop();
        if (time == HUGE_VAL) break;
        ++nbStopped_;
        std::move(step).TakeBack();
        step = solver_.TryStep(time > brief * whole_ ? mostOfWay * time : time, true);
    }
    return step;
}

TakenStep StepInParts::EndWhereBodiesMeet(TakenStep step, double done) {
    constexpr int mostOfPart = 8, mostOfStep = 32;  // trials: whoever is thrown on a heap meets one after the other
    constexpr double shortest = 1e-6;  // share of the step: a joint that closes takes bodies into others at no speed
    constexpr double little = 0.01;    // share of the step: who has met others so often in it will not get through
    if (nbTakenBack_ >= mostOfPart && done < little * (done + step.GetLength())) return step;
    for (int i = 0; i < mostOfPart && nbTakenBack_ < mostOfStep && step.MayGoBack(); ++i) {
        const double share = FindMeeting(step, i > 0), part = share * step.GetLength();
        if (share == 1.0 || part < shortest * whole_) break;
        std::move(step).TakeBack();
        ++nbTakenBack_;
        step = solver_.TryStep(part, true);
    }
    return step;
}

double StepInParts::FindMeeting(const TakenStep& step, bool areSteady) const {
    return solver_.DetectsCollisions() ? solver_.FindMeeting(step.FindFarGone(), areSteady) : 1.0;
}

void StepInParts::Keep(TakenStep step) {
    solver_.Accept(std::move(step));
}
