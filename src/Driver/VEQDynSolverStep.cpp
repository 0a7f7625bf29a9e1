#include <algorithm>
#include <cmath>

#include <TYVDynamics/TYVDynTimeMeasure.h>

#include "Driver/VEQDynSolver.h"

// The step of the default mode.

namespace {

/// Adds the time from its making to its end to a sum.
class Stopwatch {
public:
    explicit Stopwatch(double& sum) : sum_(sum) { timer_.Start(); }
    ~Stopwatch() {
        timer_.Stop();
        sum_ += timer_.GetWallTime();
    }
    Stopwatch(const Stopwatch&) = delete;
    Stopwatch& operator=(const Stopwatch&) = delete;

private:
    double& sum_;
    TYVDynTimeMeasure timer_;
};

}  // namespace

unsigned VEQDynSolver::Validate() const {
    if (!world_) return eNoWorld;
    if (!(outputStep_ >= 1e-7) || !(maximumStep_ >= 1e-7)) return eStepTooSmall;
    return collidables_.empty() ? eNothingToSimulate : eDone;
}

unsigned VEQDynSolver::Simulate() {
    if (const unsigned reason = Validate()) return reason;
    TakeOverChanges();
    FlushPendingCollidables();

    events_->ResetEvents();
    unsigned outcome = eDone;
    double elapsed = 0.0;
    for (int n = PlanSubsteps(); n > 0; --n)
        outcome = std::max(outcome, Substep(elapsed));
    events_->AddCollisionEvents(detector_.GetCollisions());
    events_->MergePendingEvents();
    return outcome;
}

/// A multiple of the maximum step still gets one substep more than it needs.
int VEQDynSolver::PlanSubsteps() {
    if (IsVariableTimeStepEnabled()) {
        variableStep_.TryGrowStep();
        substep_ = outputStep_ = variableStep_.GetCurrent();
        return 1;
    }
    const int n = outputStep_ > maximumStep_ ? static_cast<int>(outputStep_ / maximumStep_) + 1 : 1;
    substep_ = outputStep_ / n;
    return n;
}

/// Lets the bodies know what the host has changed in the world and in their inertias since the last step.
void VEQDynSolver::TakeOverChanges() {
    for (VEQDynCollidable* collidable : modified_) {
        if (VEQDynPhysical* body = collidable->AsPhysical()) motionSolver_->ResetBodyImpulses(*body);
    }
    if (world_->HasChanged()) {
        for (const auto& collidable : collidables_)
            collidable->WakeUp();
        world_->ClearChanged();
    }
    std::vector<VEQDynInertia*> changed;
    for (const auto& collidable : collidables_) {
        VEQDynPhysical* body = collidable->AsPhysical();
        if (!body || !body->GetInertia() || !body->GetInertia()->HasChanged()) continue;
        body->RefreshCenterOfMassPlacement();
        changed.push_back(body->GetInertia());
    }
    for (VEQDynInertia* inertia : changed)
        inertia->SetChanged(false);
}

void VEQDynSolver::FlushPendingCollidables() {
    if (!modelChanged_) return;
    detector_.UpdateCollidables(pendingAdded_, pendingRemoved_);
    pendingAdded_.clear();
    pendingRemoved_.clear();
}

unsigned VEQDynSolver::Substep(double& elapsed) {
    const double start = motionSolver_->GetTime();
    motionSolver_->SetTimeStep(substep_);
    DetectCollisions();
    ComputeEnergies();
    motionSolver_->SetTime(start + substep_);
    elapsed += substep_;

    int status;
    {
        const Stopwatch watch(times_.motion);
        HandOverResponses();
        motionSolver_->UpdateSleepingPhysicals(modified_);
        modified_.clear();
        status = motionSolver_->UpdateFrozenIslands();
    }
    const Stopwatch watch(times_.advance);
    for (const auto& collidable : collidables_)
        collidable->Advance(substep_);
    return status == 0 ? eDone : eMotionFailed;
}

void VEQDynSolver::DetectCollisions() {
    const Stopwatch watch(times_.collision);
    detector_.ComputeCollisions(modelChanged_);
    modelChanged_ = false;
    penetrationRatio_ = detector_.GetMaxPenetrationRatio(configuration_ ? configuration_->maxPenetrationDepth : 0.0);
}

/// Gives the contacts between bodies that react to each other to the motion solver and to their rules.
void VEQDynSolver::HandOverResponses() {
    responses_.clear();
    for (const VEQDynRef<VEQDynCollision>& contact : detector_.GetCollisions()) {
        const VEQDynCollidable &a = *contact->GetCollidableA(), &b = *contact->GetCollidableB();
        if (a.GetObjectType() != eRigidBody || b.GetObjectType() != eRigidBody) continue;
        const TYVDynCollisionRuleType type = VEQDynCollidable::FilterPair(a, b);
        if (type == CollisionNoReaction || type == NoCollisionNoReaction) continue;
        responses_.push_back(contact);
    }
    motionSolver_->AddCollisionResponses(responses_);
}

void VEQDynSolver::ComputeEnergies() {
    kineticEnergy_ = gravityEnergy_ = 0.0;
    for (const VEQDynPhysical* body : motionSolver_->GetPhysicals()) {
        kineticEnergy_ += body->ComputeKineticEnergy();
        gravityEnergy_ += body->ComputeGravityPotentialEnergy();
    }
}
