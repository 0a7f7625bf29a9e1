#include <TYVDynamics/ExternalCollisionDetector.h>
#include <TYVDynamics/TYVDynCollidable.h>
#include <TYVDynamics/TYVDynSolver.h>
#include <TYVDynamics/TYVDynTimeMeasure.h>

#include <algorithm>
#include <cmath>

#include "Driver/VEQDynSolver.h"
#include "Frame/LoadTimeSwitches.h"
#include "Frame/UnitScaling.h"
#include "Frame/VEQDynExpressionManager.h"
#include "Joint/Controllers/VEQDynKeyframedController.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Model/Controllers/VEQDynController.h"
#include "Model/Forces/VEQDynForceField.h"
#include "Shapes/VEQDynCompound.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"
#include "Solvers/MotionStep.h"
#include "Support/PrintOut.h"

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

/// Some feature of a part, which stands for it.
unsigned GetPartFeature(const VEQDynCollidable& collidable, int part) {
    const VEQDynShape* shape = collidable.GetShape();
    if (part < 0 || !shape || shape->GetKind() != eCompound) return 0;
    const auto& compound = static_cast<const VEQDynCompound&>(*shape);
    return part < compound.GetNbParts() ? static_cast<unsigned>(compound.GetFeatureOffset(part)) : 0;
}

}  // namespace

unsigned VEQDynSolver::Validate() const {
    if (!world_) return eNoWorld;
    constexpr double shortest = 1e-7;  // of the default mode
    const auto isSound = [&](double step) {
        return step > 0.0 && (mechanisms_ || step >= shortest) && step < HUGE_VAL;
    };
    if (!isSound(outputStep_) || !isSound(maximumStep_)) return eStepTooSmall;
    constexpr double mostSteps = 1e6;  // of one call; more of them would keep the host waiting for ever
    const double longest =
        IsVariableTimeStepEnabled() ? variableStep_.GetMaximum() : std::min(outputStep_, maximumStep_);
    if (SamplesMotion() && configuration_->samplingStep > mostSteps * longest) return eStepTooSmall;
    if (!IsVariableTimeStepEnabled() && outputStep_ > mostSteps * maximumStep_) return eStepTooSmall;
    return collidables_.empty() ? eNothingToSimulate : eDone;
}

unsigned VEQDynSolver::Simulate() {
    const unsigned outcome = SimulateOn();
    if (outcome == eDone || outcome == eMotionFailed) FinishKeyframedActions();
    return outcome;
}

unsigned VEQDynSolver::SimulateOn() {
    if (const unsigned reason = Validate()) return reason;
    ++counters_.runs;
    if (GetTimeLeftInRun() == 0.0) {
        const double time = GetTime();
        SendMessage(TYVDynMessageLevel_FATAL, TYVDynMessageID_SOLVER_FAILED,
                    "DAE solver cannot advance in time anymore. ", &time);
        return eMotionFailed;
    }
    timesBeforeRun_ = times_;
    TakeOverChanges();
    events_->ResetEvents();
    hasStopped_ = false;

    unsigned outcome = eDone;
    if (SamplesMotion()) {
        outcome = SimulateSample();
    } else {
        for (int n = PlanSubsteps(); n > 0 && !hasStopped_; --n) {
            PrepareControllers(mechanisms_ ? 1.0 : 1.0 / n);
            outcome = std::max(outcome, Substep());
        }
    }

    events_->AddCollisionEvents(detector_.GetCollisions());
    events_->MergePendingEvents();
    return outcome;
}

/// Before a substep; bodies on their way to a keyframe go this share of the rest.
void VEQDynSolver::PrepareControllers(double share) {
    motionSolver_->SetTimeStep(substep_);
    if (keyframedController_) keyframedController_->ApplyActions(substep_, share);
    for (Controllers& group : controllers_) {
        std::erase_if(group, [](const auto& controller) {
            const bool isObsolete = controller->IsObsolete();
            isObsolete ? controller->SetSolver(nullptr) : controller->BeginStep();
            return isObsolete;
        });
    }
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

/// Lets the bodies and the host's detectors know what the host has changed since the last step.
void VEQDynSolver::TakeOverChanges() {
    const Stopwatch watch(times_.preparation);
    ForgetContactsOfThoseWhoLeft();
    const Revision latest = Revision::GetLatest();
    if (std::exchange(seen_, latest) != latest) LookForChanges();
    for (std::size_t i = 0; i < modified_.size(); ++i) {  // those who wake may join them
        if (modified_[i]->hasMoved && modified_[i]->GetForceField()) WakeWhereItWas(*modified_[i]);
    }
    motionSolver_->FollowChanges(modified_);
    if (!modelChanged_) return;
    for (const auto& detector : externalDetectors_) {
        detector->SetSolverObject(static_cast<TYVDynSolver*>(GetPublicObject()));
        detector->Refresh();
    }
}

/// Whoever takes part looks at what he depends on; those for whom something is new queue up.
void VEQDynSolver::LookForChanges() {
    for (const auto& rule : rules_)
        rule->TakeOverModelChanges();
    if (worldRevision_ != world_->GetRevision()) {
        WakeAll();
        for (const auto& collidable : collidables_)
            collidable->hasOldBounds = true;  // planes end at the world's box
    }
    worldRevision_ = world_->GetRevision();
    for (const auto& collidable : collidables_)
        collidable->TakeOverChanges();
}

unsigned VEQDynSolver::Substep() {
    if (MeetsContacts()) return FollowSubstep();
    substepEnd_ = GetTime();  // these steps know only their own length
    AwaitStateEvents();
    const bool isNewModel = modelChanged_;
    TakenStep step = TryStep();
    if (mechanisms_) ReportPenetration(isNewModel);
    while (ShortenStep(step)) {
        ++counters_.rejectedRuns;
        step = TryStep();
    }
    const int status = step.GetStatus();
    {
        const Stopwatch watch(times_.motion);
        std::move(step).Accept();
    }
    if (mechanisms_) {
        ResetSpecialModeVelocities();
        ReportTolerances();
    }
    motionSolver_->SetTime(motionSolver_->GetTime() + substep_);
    CompleteSubstep();
    if (mechanisms_ && !stateEvents_.empty()) {
        MeasureStateEvents();
        MeetStateEvents(1.0);
    }
    return status == 0 ? eDone : eMotionFailed;
}

void VEQDynSolver::CompleteSubstep() {
    const Stopwatch watch(times_.advance);
    for (const auto& collidable : collidables_)
        collidable->Advance(substep_);
    areEnergiesOld_ = true;
    RefreshOutputs();
}

TakenStep VEQDynSolver::TryStep() {
    if (IsVariableTimeStepEnabled()) variableStep_.CountAcceptedStep();
    BegunStep step(*motionSolver_, substep_, CanShortenStep() || MeetsContacts());
    ResetSpecialModeVelocities();
    DetectCollisions();
    ApplyForceFields();

    const Stopwatch watch(times_.motion);
    motionSolver_->AddCollisionResponses(detector_.GetCollisions());
    motionSolver_->UpdateSleepingPhysicals(modified_);
    for (VEQDynCollidable* collidable : modified_)
        collidable->isQueued = false;
    modified_.clear();
    TakenStep taken = std::move(step).Solve();
    times_.response += motionSolver_->GetCollisionResponseTime();
    return taken;
}

/// In these modes a body moves only while something pushes it.
void VEQDynSolver::ResetSpecialModeVelocities() {
    if (!IsSpecialModeActive()) return;
    for (VEQDynPhysical* body : motionSolver_->GetPhysicals())
        body->SetVelocity({}, {});
}

void VEQDynSolver::DetectCollisions() {
    if (rules_.empty() && !detectionEnabled_) {
        detector_.ClearCollisions();
        return;
    }
    const Stopwatch watch(times_.collision);
    ++counters_.collisionPasses;
    detector_.ComputeCollisions(false);
    modelChanged_ = false;
    RunExternalDetectors();
}

void VEQDynSolver::RunExternalDetectors() {
    bool hasContacts = false;
    for (const auto& detector : externalDetectors_) {
        const bool isComplete = detector->ComputeCollisions(0.0) && detector->GetStatus() == 0;
        hasContacts |= detector->GetNbCollisionData() > 0;
        AddExternalContacts(*detector);
        if (!isComplete) break;
    }
    counters_.passesWithContacts += hasContacts;
}

void VEQDynSolver::AddExternalContacts(const ExternalCollisionDetector& detector) {
    for (int i = 0; i < detector.GetNbCollisionData(); ++i) {
        VEQTYVCollisionData data;
        detector.GetCollisionData(i, data);
        int a, b, partA, partB;
        data.GetIndices(a, b, partA, partB);
        VEQTYV3Vector point, normal;
        data.GetCollisionPoint(point.x, point.y, point.z);
        data.GetCollisionNormal(normal.x, normal.y, normal.z);
        if (Switches.dumpCollisions) {
            PrintOut(
                "ProcessCollisions Frame %u : collision %d : %d,%d,%d,%d,%1.4f,%1.4f,%1.4f,%1.4f,%1.4f,%1.4f,%1.4f\n",
                counters_.runs, i, a, b, partA, partB, point.x, point.y, point.z, normal.x, normal.y, normal.z,
                data.depth);
        }
        TYVDynCollidable *first = detector.GetCollidableObject(a), *second = detector.GetCollidableObject(b);
        if (!first || !second) continue;
        VEQDynCollidable &ca = first->GetTYVDynCollidableImpl(), &cb = second->GetTYVDynCollidableImpl();
        if (ca.GetObjectType() != eRigidBody || cb.GetObjectType() != eRigidBody) continue;

        VEQDynContactData contact;
        contact.indexA = ca.detectorPlace;
        contact.indexB = cb.detectorPlace;
        contact.featureA = GetPartFeature(ca, partA);
        contact.featureB = GetPartFeature(cb, partB);
        contact.point = ToImplPosition(factory_, point - data.depth * normal);  // on A
        contact.normal = normal;
        contact.depth = ToImplDistance(factory_, data.depth);
        contact.area = ToImplDistance(factory_, ToImplDistance(factory_, data.area));
        VEQTYV3Point triangle[3];
        const bool hasTriangle = data.isA(VEQTYVCollisionData::TriangleContact);
        if (hasTriangle) {
            double v[9];
            data.GetTriangleCoordinates(v);
            for (int k = 0; k < 3; ++k)
                triangle[k] = ToImplPosition(factory_, {v[3 * k], v[3 * k + 1], v[3 * k + 2]});
        }
        detector_.AddContact(ca, cb, contact, hasTriangle ? triangle : nullptr);
    }
}

/// A body gets a field's force once, where it is deepest in the collidable.
void VEQDynSolver::ApplyForceFields() {
    bool hasFields = false;
    for (const VEQDynRef<VEQDynCollision>& collision : detector_.GetCollisions()) {
        for (const VEQDynCollidable* collidable : {collision->GetCollidableA(), collision->GetCollidableB()}) {
            VEQDynForceField* field = collidable->GetForceField();
            if (!field) continue;
            field->ClearAppliedBodies();
            hasFields = true;
        }
    }
    if (!hasFields) return;
    const auto apply = [&](VEQDynCollidable& holder, VEQDynCollidable& other, int otherIndex,
                           const VEQDynFieldContact& contact) {
        VEQDynForceField* field = holder.GetForceField();
        if (!field || holder.GetObjectType() == eRigidBody || other.GetObjectType() != eRigidBody) return;
        if (field->HasAppliedBody(otherIndex)) return;
        field->AddAppliedBody(otherIndex);
        field->ApplyToPhysical(*other.AsPhysical(), contact, substep_);
        other.AsPhysical()->isForceVariable = true;
    };
    const auto& collisions = detector_.GetCollisions();
    for (std::size_t i = 0; i < collisions.size();) {  // the contacts of a pair follow each other
        VEQDynCollidable &a = *collisions[i]->GetCollidableA(), &b = *collisions[i]->GetCollidableB();
        const VEQDynContactData* deepest = nullptr;
        for (; i < collisions.size() && collisions[i]->GetCollidableA() == &a && collisions[i]->GetCollidableB() == &b;
             ++i) {
            if (collisions[i]->StandsForPair() || !collisions[i]->IsReaction()) continue;
            const VEQDynContactData& contact = collisions[i]->GetContactInfo();
            if (!deepest || contact.depth > deepest->depth) deepest = &contact;
        }
        if (!deepest) continue;
        const VEQDynContactData& c = *deepest;
        apply(a, b, c.indexB, {c.point, -c.normal, c.depth});
        apply(b, a, c.indexA, {c.point + c.depth * c.normal, c.normal, c.depth});
    }
}

const VEQDynSolver::Energies& VEQDynSolver::GetEnergies() const {
    if (!std::exchange(areEnergiesOld_, false)) return energies_;
    energies_ = {};
    for (const VEQDynPhysical* body : motionSolver_->GetPhysicals()) {
        energies_.kinetic += body->ComputeKineticEnergy();
        energies_.gravity += body->ComputeGravityPotentialEnergy();
    }
    for (const auto& spring : motionSolver_->GetSprings())
        energies_.springs += spring->ComputePotentialEnergy();
    return energies_;
}

void VEQDynSolver::RefreshOutputs() {
    VEQDynExpressionManager* manager = GetExpressionManager();
    if (!manager) return;
    manager->UpdateInputs(nullptr, VEQDynExpressionManager::BeforeForces);
    manager->UpdateInputs(nullptr, VEQDynExpressionManager::AfterForces);
}
