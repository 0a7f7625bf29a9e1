#include "Driver/Steps/StepInParts.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Driver/Steps/LoadsOfParts.h"
#include "Driver/VEQDynSolver.h"
#include "Joint/DriveForces.h"

namespace {

constexpr double rounding = 1e-9;

}  // namespace

/// Also after a step that has ended with an exception.
StepInParts::~StepInParts() {
    solver_.GetStepping().whole = 0.0;
    solver_.GetInnerSteps().Stop();
}

bool StepInParts::Take() {
    BeginPart(solver_.GetStepping().substep);
    const bool isSolved = TakeInParts(solver_.TryStep(false));
    solver_.CompleteSubstep();
    return isSolved;
}

void StepInParts::BeginPart(double left, double longest) {
    VEQDynStepping& stepping = solver_.GetStepping();
    longest = std::min(longest, solver_.GetMotionSolver().FindLongestPart());
    const double nbParts = std::ceil(left / longest - rounding);
    solver_.AimAt(solver_.GetTime() + std::max(solver_.GetTimeLeftInSubstep(), left));
    if (nbParts > 1.0) stepping.whole = std::max(stepping.whole, left);
    stepping.substep = left / std::max(nbParts, 1.0);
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
    double& part = solver_.GetStepping().substep;
    const double whole = std::max(solver_.GetStepping().whole, part), begin = solver_.GetTime();
    bool isSolved = true;
    solver_.GetStepping().whole = whole;
    LoadsOfParts loads;
    DriveForces ofDrives;
    Caution caution;
    while (true) {
        const int nbTakenBack = nbTakenBack_;
        step = EndWhereBodiesMeet(FollowLoads(std::move(step)), solver_.GetTime() - begin);
        isSolved &= step.HasArrived();
        Accept(std::move(step));
        if (part < whole) {
            const auto joints = solver_.GetMotionSolver().ListJointsAndGrips();
            loads.Add(part, joints, solver_.FindContacts());
            ofDrives.Add(part, joints);
        }
        const double left = begin + whole - (solver_.GetTime() + part);
        if (part == whole || !(left > rounding * whole)) break;
        solver_.SetTime(solver_.GetTime() + part);
        caution.Learn(part, nbTakenBack_ > nbTakenBack);
        BeginPart(left, caution.GetLongest());
        step = solver_.TryStep(false);
    }
    if (part < whole) {
        ofDrives.Tell(solver_.GetMotionSolver().ListJointsAndGrips());
        solver_.TellLoads(loads);
    }
    part = whole;
    solver_.GetStepping().whole = 0.0;
    solver_.SetTime(begin + whole);
    return isSolved;
}

/// Tries a step again, in parts, where loads that have come in it are too much for light links.
TakenStep StepInParts::FollowLoads(TakenStep step) {
    if (!step.MayGoBack() || solver_.CanShortenStep() || !step.WantsParts()) return step;
    std::move(step).TakeBack();
    BeginPart(solver_.GetStepping().substep);
    return solver_.TryStep(true);
}

TakenStep StepInParts::EndWhereBodiesMeet(TakenStep step, double done) {
    constexpr int mostOfPart = 8, mostOfStep = 32;  // trials: whoever is thrown on a heap meets one after the other
    constexpr double shortest = 1e-6;  // share of the step: a joint that closes takes bodies into others at no speed
    constexpr double little = 0.01;    // share of the step: who has met others so often in it will not get through
    double& part = solver_.GetStepping().substep;
    if (nbTakenBack_ >= mostOfPart && done < little * (done + part)) return step;
    for (int i = 0; i < mostOfPart && nbTakenBack_ < mostOfStep && step.MayGoBack(); ++i) {
        const double share = FindMeeting(step, i > 0);
        if (share == 1.0 || share * part < shortest * solver_.GetStepping().whole) break;
        std::move(step).TakeBack();
        ++nbTakenBack_;
        part *= share;
        step = solver_.TryStep(true);
    }
    return step;
}

double StepInParts::FindMeeting(const TakenStep& step, bool areSteady) const {
    return solver_.DetectsCollisions() ? solver_.FindMeeting(step.FindFarGone(), areSteady) : 1.0;
}

void StepInParts::Accept(TakenStep step) {
    solver_.Accept(std::move(step));
}
