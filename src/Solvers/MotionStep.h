#pragma once

#include <functional>
#include <utility>

#include "Solvers/VEQDynMotionSolverImp.h"

// A step of all bodies, from its beginning until it holds. What must not be done in another order does not compile:
//
//     BegunStep begun(solver, h, mayGoBack, looksForContacts);  // tells the detector how far bodies may go
//     TakenStep taken = std::move(begun).Solve(contacts, contactsAhead, changed, pushByFields);
//     std::move(taken).Accept();  // or TakeBack(), and another one begins

/// A step that the bodies have taken, as a trial.
class [[nodiscard]] TakenStep {
public:
    double GetLength() const { return length_; }
    /// False: some bodies could not be moved.
    bool HasArrived() const { return hasArrived_; }
    /// Whether it has begun as a step that may be taken back.
    bool MayGoBack() const { return mayGoBack_; }
    /// Whether it may be taken back because joints break.
    bool MayBreakJoints() const { return mayBreak_; }
    /// Whether its forces ask for a much shorter one.
    bool WantsParts() const { return solver_.get().WantsParts(); }
    /// Who has gone so far that he may have passed others. Loose bodies only do so by loads here.
    const FarGone& FindFarGone() const { return solver_.get().FindFarGone(); }
    /// When it should have ended, as an end stop has held something that throws another body, or a joint has got past
    /// one; infinity: nothing of the kind.
    double FindEndAtStop() const { return solver_.get().FindEndAtStop(); }
    /// From now on it holds.
    void Accept() && { solver_.get().FinishStep(); }
    /// Everything is as it was when the step began.
    void TakeBack() && { solver_.get().TakeBackStep(); }

private:
    friend class BegunStep;
    TakenStep(VEQDynMotionSolverImp& solver, double length, bool hasArrived, bool mayGoBack, bool mayBreak)
        : solver_(solver), length_(length), hasArrived_(hasArrived), mayGoBack_(mayGoBack), mayBreak_(mayBreak) {}

    std::reference_wrapper<VEQDynMotionSolverImp> solver_;
    double length_;
    bool hasArrived_;
    bool mayGoBack_, mayBreak_;
};

class [[nodiscard]] BegunStep {
public:
    /// Whoever looks for contacts can go back where loads may take bodies through each other.
    BegunStep(VEQDynMotionSolverImp& solver, double h, bool mayGoBack, bool looksForContacts)
        : solver_(solver), mayGoBack_(mayGoBack), mayBreak_(solver.HasBreakableJoints()) {
        solver.SetTimeStep(h);
        mayGoBack_ |= looksForContacts && solver.ForeseeWays();
        if (mayGoBack_ || mayBreak_) solver.KeepMotion();
    }
    /// With the contacts that have been found for it, and those that bodies may have within it. Who has been changed
    /// since the last step is in a list, and may queue up for the next one. Fields push once it is known how bodies
    /// move.
    TakenStep Solve(const VEQDynCollisionList& contacts, const VEQDynCollisionList& contactsAhead,
                    std::vector<VEQDynCollidable*>& changed, const std::function<void()>& pushByFields) && {
        solver_.AddCollisionResponses(contacts);
        solver_.AddContactsAhead(contactsAhead);
        solver_.UpdateSleepingPhysicals(changed);
        for (VEQDynCollidable* collidable : changed)
            collidable->isQueued = false;
        changed.clear();
        const bool hasArrived = solver_.StepBodies(pushByFields);
        solver_.MeasureLongestPart();
        solver_.TellLoads();
        return {solver_, solver_.GetStep(), hasArrived, mayGoBack_, mayBreak_};
    }

private:
    VEQDynMotionSolverImp& solver_;
    bool mayGoBack_, mayBreak_;
};
