#include <TYVDynamics/TYVDynMessage.h>
#include <TYVDynamics/TYVDynTimeMeasure.h>

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "Driver/Steps/FollowedStep.h"
#include "Driver/Steps/LoadsOfParts.h"
#include "Driver/Steps/ShortenedStep.h"
#include "Driver/VEQDynSolver.h"
#include "Equations/FlexibleBody.h"
#include "Frame/HostMessages.h"
#include "Frame/VEQDynExpressionManager.h"
#include "Joint/Controllers/VEQDynKeyframedController.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Model/Forces/VEQDynForceField.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"
#include "Solvers/Meetings/Meetings.h"
#include "Solvers/MotionStep.h"

// How time advances, from the host's call down to one step of all bodies.

namespace {

/// In joint coordinates. In a shorter one, what numbers can hold is not enough for the forces that impulses stand for.
constexpr double shortestStep = 1e-30;

/// Adds the time from its making to its end to one of the sums, but for what others have added to theirs meanwhile.
class Stopwatch {
public:
    Stopwatch(VEQDynSolver::Times& times, double VEQDynSolver::Times::*sum)
        : times_(times), sum_(sum), before_(times.GetSum()) {
        timer_.Start();
    }
    ~Stopwatch() {
        timer_.Stop();
        times_.*sum_ += timer_.GetWallTime() - (times_.GetSum() - before_);
    }
    Stopwatch(const Stopwatch&) = delete;
    Stopwatch& operator=(const Stopwatch&) = delete;

private:
    VEQDynSolver::Times& times_;
    double VEQDynSolver::Times::*const sum_;
    const double before_;
    TYVDynTimeMeasure timer_;
};

/// A body gets a field's force once, where it is deepest in the collidable.
void ApplyForceFields(const std::vector<VEQDynRef<VEQDynCollision>>& collisions, const VEQDynMotionSolverImp& motion,
                      double h) {
    bool hasFields = false;
    for (const VEQDynRef<VEQDynCollision>& collision : collisions) {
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
        VEQDynPhysical& body = *other.AsPhysical();
        field->ApplyToPhysical(body, contact, h, motion.GetLeadOfForces(body) * h);
    };
    for (std::size_t i = 0; i < collisions.size();) {  // the contacts of a pair follow each other
        VEQDynCollidable &a = *collisions[i]->GetCollidableA(), &b = *collisions[i]->GetCollidableB();
        const VEQDynContactData* deepest = nullptr;
        for (; i < collisions.size() && collisions[i]->GetCollidableA() == &a && collisions[i]->GetCollidableB() == &b;
             ++i) {
            if (!collisions[i]->IsReaction()) continue;
            const VEQDynContactData& contact = collisions[i]->GetContactInfo();
            if (!deepest || contact.depth > deepest->depth) deepest = &contact;
        }
        if (!deepest) continue;
        const VEQDynContactData& c = *deepest;
        apply(a, b, c.indexB, {c.point, -c.normal, c.depth});
        apply(b, a, c.indexA, {c.point + c.depth * c.normal, c.normal, c.depth});
    }
}

}  // namespace

// The host's call

unsigned VEQDynSolver::Validate() const {
    if (!world_) return eNoWorld;
    const double shortest = mechanisms_ ? shortestStep : 1e-7;
    const auto isSound = [&](double step) { return step >= shortest && step < HUGE_VAL; };
    const auto& [outputStep, maximumStep, substep, variableStep] = stepping_;
    if (!isSound(outputStep) || !isSound(maximumStep)) return eStepTooSmall;
    if (SamplesMotion() && IsTooLong(configuration_->samplingStep)) return eStepTooSmall;
    if (!IsVariableTimeStepEnabled() && IsTooLong(outputStep)) return eStepTooSmall;
    return collidables_.empty() ? eNothingToSimulate : eDone;
}

bool VEQDynSolver::IsTooLong(double duration) const {
    constexpr double mostSteps = 1e6;
    const double longest = IsVariableTimeStepEnabled() ? stepping_.variableStep.GetMaximum()
                                                       : std::min(stepping_.outputStep, stepping_.maximumStep);
    return duration > mostSteps * longest;
}

unsigned VEQDynSolver::Simulate() {
    const unsigned outcome = SimulateOn();
    if (outcome == eDone || outcome == eMotionFailed) FinishKeyframedActions();
    return outcome;
}

void VEQDynSolver::TellWhyIdle(unsigned reason) {
    if (std::exchange(toldReason_, reason) == reason || reason == eDone) return;
    const char* why = reason == eNoWorld             ? "the solver has no world (`SetWorld`)"
                      : reason == eNothingToSimulate ? "the solver has no bodies"
                                                     : "a step is too short, or one call takes more than a million";
    Complain(*this, TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_FAILED,
             std::string("TYVDynSolver::Simulate: ") + why + "; time stands still");
}

unsigned VEQDynSolver::SimulateOn() {
    if (const unsigned reason = Validate()) return reason;
    ++counters_.runs;
    if (GetTimeLeftInRun() == 0.0) {
        SendData(*this, TYVDynMessageLevel_FATAL, TYVDynMessageID_SOLVER_FAILED,
                 "DAE solver cannot advance in time anymore. ", std::make_shared<double>(GetTime()));
        return eMotionFailed;
    }
    timesBeforeRun_ = times_;
    const Stopwatch watch(times_, &Times::preparation);
    loadsOfRun_.Begin();
    drivesOfRun_.Clear();
    TakeOverChanges();
    if (keyframedController_) keyframedController_->NoteThrows();
    events_->ResetEvents();
    stateEvents_.BeginRun();

    const double begin = GetTime();
    bool isSolved = true;
    if (SamplesMotion()) {
        isSolved = SimulateSample();
    } else {
        const int nbSubsteps = PlanSubsteps();
        callEnd_ = GetTime() + stepping_.outputStep;
        for (int n = nbSubsteps; n > 0 && !stateEvents_.HaveStopped(); --n) {
            PrepareControllers(1.0 / n);
            isSolved &= Substep();
            if (nbSubsteps > 1) KeepLoads();
        }
    }
    if (!loadsOfRun_.IsEmpty()) parted_ = loadsOfRun_.Tell(motionSolver_->ListJointsAndGrips());
    if (!drivesOfRun_.IsEmpty()) drivesOfRun_.Tell(motionSolver_->ListJointsAndGrips());

    const double duration = GetTime() - begin;
    events_->AddCollisionEvents(parted_, duration);
    events_->AddCollisionEvents(detector_.GetCollisions(), duration, motionSolver_->GetContactsAcrossGaps());
    events_->MergePendingEvents();
    return isSolved ? eDone : eMotionFailed;
}

double VEQDynSolver::GetTimeLeftInRun() const {
    const bool hasEnd = SamplesMotion() && mechanisms_->FollowsMotion() && configuration_->duration > 0.0;
    if (!hasEnd) return HUGE_VAL;
    constexpr double rounding = 1e-12;
    const double left = configuration_->duration - GetTime();
    return left > rounding * configuration_->duration ? left : 0.0;
}

/// Whether a call goes on until the host's sampling step is over.
bool VEQDynSolver::SamplesMotion() const {
    return mechanisms_ && configuration_ && configuration_->samplingStep > 0.0;
}

/// In as many steps as it takes. The last two share the rest, so that none is far shorter than the others.
bool VEQDynSolver::SimulateSample() {
    constexpr double rounding = 1e-9;  // of a step
    const double end = GetTime() + std::min(configuration_->samplingStep, GetTimeLeftInRun());
    callEnd_ = end;
    bool isSolved = true;
    for (double left = end - GetTime(); left > 0.0 && !stateEvents_.HaveStopped(); left = end - GetTime()) {
        PlanSubsteps();
        double& substep = stepping_.substep;
        const double nbSteps = left / substep;
        if (nbSteps < 2.0 - rounding) substep = nbSteps > 1.0 + rounding ? 0.5 * left : left;
        PrepareControllers(substep / left);
        isSolved &= Substep();
        KeepLoads();
        if (substep == left && !stateEvents_.HaveStopped()) SetTime(end);
    }
    return isSolved;
}

/// Gives their number. A multiple of the maximum step still gets one substep more than it needs.
int VEQDynSolver::PlanSubsteps() {
    auto& [outputStep, maximumStep, substep, variableStep] = stepping_;
    if (IsVariableTimeStepEnabled()) {
        variableStep.TryGrowStep();
        substep = outputStep = variableStep.GetCurrent();
        return 1;
    }
    const int n = outputStep > maximumStep ? static_cast<int>(outputStep / maximumStep) + 1 : 1;
    substep = outputStep / n;
    return n;
}

bool VEQDynSolver::PreSolve(bool settle, bool velocities) {
    constexpr double settled = 0.001;
    if (settle && mechanisms_) {
        double power = mechanisms_->MeasureMissingPower();
        for (double former = HUGE_VAL; power > settled && power < former;) {
            if (Simulate() != eDone) return false;
            former = std::exchange(power, mechanisms_->MeasureMissingPower());
        }
        if (power > settled) return false;
    }
    return !velocities || (mechanisms_ && mechanisms_->PreSolveVelocities() == 0);
}

// Before a step

/// Lets the bodies and the host's detectors know what the host has changed since the last step.
void VEQDynSolver::TakeOverChanges() {
    const Stopwatch watch(times_, &Times::preparation);
    ForgetContactsOfThoseWhoLeft();
    const Revision latest = Revision::GetLatest();
    if (std::exchange(seen_, latest) != latest) LookForChanges();
    for (std::size_t i = 0; i < modified_.size(); ++i) {  // those who wake may join them
        if (modified_[i]->hasMoved && modified_[i]->GetForceField()) WakeWhereItWas(*modified_[i]);
    }
    motionSolver_->FollowChanges(modified_);
    if (modelChanged_ || motionSolver_->IsModified()) hostDetectors_.FollowChangedModel(*this);
}

/// Says once why something hangs in the air.
void VEQDynSolver::TellOfBorder() {
    for (const VEQDynCollidable* collidable : modified_) {
        const VEQDynPhysical* body = collidable->AsPhysical();
        if (!body || !body->IsOutsideWorld() || body->IsFixed() || body->tree) continue;
        Complain(*this, TYVDynMessageLevel_WARNING, TYVDynMessageID_UNDEFINE,
                 AddName("A body outside the world's box stands still; `TYVDynWorld::SetBoxSize` gives it more room",
                         *body));
        hasToldOfBorder_ = true;
        return;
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
    if (!IsInertiaIgnored()) TellOfInertias();
}

/// Says once what is wrong with a body's mass or moments: it moves as nobody expects.
void VEQDynSolver::TellOfInertias() {
    for (const auto& collidable : collidables_) {
        VEQDynPhysical* body = collidable->AsPhysical();
        if (!body || body->IsFixed() || !std::exchange(body->isInertiaNew, false)) continue;
        if (body->GetObjectType() != eRigidBody || FlexibleBody::IsFlexible(*body)) continue;
        const char* fault = body->GetInertia() ? body->GetInertia()->FindFault() : "Inertia null or less than 0";
        if (fault)
            SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_BAD_INPUT_INERTIA, AddName(fault, *body).c_str(),
                        nullptr);
    }
}

void VEQDynSolver::PrepareModel() {
    if (mechanisms_) mechanisms_->Prepare();
}

/// Before a substep; the targets of bodies on their way to a keyframe go this share of the rest.
void VEQDynSolver::PrepareControllers(double share) {
    motionSolver_->SetTimeStep(stepping_.substep);
    if (keyframedController_) keyframedController_->ApplyActions(stepping_.substep, share);
    for (Controllers& group : controllers_) {
        std::erase_if(group, [](const auto& controller) {
            const bool isObsolete = controller->IsObsolete();
            isObsolete ? controller->SetSolver(nullptr) : controller->BeginStep();
            return isObsolete;
        });
    }
}

bool VEQDynSolver::MovesToKeyframes() const {
    return keyframedController_ && keyframedController_->GetNbActions() > 0;
}

// A step

/// In the way that suits what the host has set. False when something could not be moved.
bool VEQDynSolver::Substep() {
    const Stopwatch watch(times_, &Times::motion);
    substepEnd_ = GetTime();  // most steps know only their own length
    parted_.clear();
    motionSolver_->BeginWholeStep();
    FindFirstReactions();
    if (MeetsContacts()) return FollowedStep(*this, *mechanisms_).Take();
    return mechanisms_ ? ShortenedStep(*this, *mechanisms_).Take() : StepInParts(*this).Take();
}

/// Formulas read what joints have carried in the last step, as friction does, which would not brake in the first one. A
/// trial tells them.
void VEQDynSolver::FindFirstReactions() {
    if (controllers_[eParamControllers].empty()) return;
    bool areMissing = false;
    for (const auto& joint : motionSolver_->GetJoints())
        areMissing |= joint->MissesReactions();
    if (!areMissing) return;
    const bool isNewModel = modelChanged_;
    TryStep(stepping_.substep, true).TakeBack();
    modelChanged_ = isNewModel;
    RefreshOutputs();
    for (const auto& controller : controllers_[eParamControllers])
        controller->BeginStep();
}

/// Whoever meets contacts makes events of blows by himself.
void VEQDynSolver::KeepLoads() {
    const auto joints = motionSolver_->ListJointsAndGrips();
    drivesOfRun_.Add(stepping_.substep, joints);  // a run may have substeps of both kinds
    if (!MeetsContacts()) loadsOfRun_.Add(stepping_.substep, joints, FindContacts(), parted_);
}

bool VEQDynSolver::MeetsContacts() const {
    if (!mechanisms_) return false;
    return mechanisms_->FollowsMotion() ||
           (!CanShorten(stepping_.substep) && std::ranges::any_of(rules_, [](const auto& rule) {
               const VEQDynCollisionModel* model = rule->GetCollisionModel();
               return model && (model->GetType() == CollisionModelImpact || model->GetType() == CollisionModelArea);
           }));
}

/// What changes at once, as the depth that a host's detector tells, does so in the shortest step, too. It would hold up
/// a call that goes on until its sampling step is over.
bool VEQDynSolver::CanShorten(double step) const {
    constexpr double rounding = 1e-9, useless = 1e-6;
    if (!mechanisms_ || !IsVariableTimeStepEnabled() || !configuration_) return false;
    const double shortest =
        std::max({stepping_.variableStep.GetMinimum(), useless * configuration_->samplingStep, shortestStep});
    return step > shortest * (1.0 + rounding);
}

void VEQDynSolver::ShortenStep(double share) {
    auto& [outputStep, maximumStep, substep, variableStep] = stepping_;
    variableStep.SetTimeStep(share * substep);
    substep = outputStep = variableStep.GetCurrent();
    CountRejectedStep();
    motionSolver_->SetTimeStep(substep);
    for (const Controllers& group : controllers_) {
        for (const auto& controller : group)
            controller->ShortenStep();
    }
}

TakenStep VEQDynSolver::TryStep(double h, bool mayGoBack) {
    const Stopwatch watch(times_, &Times::motion);  // outputs tell it before the substep is over
    if (IsVariableTimeStepEnabled()) stepping_.variableStep.CountAcceptedStep();
    BegunStep step(*motionSolver_, h, mayGoBack, DetectsCollisions());
    ResetSpecialModeVelocities();
    DetectCollisions();
    TakenStep taken = std::move(step).Solve(detector_.GetCollisions(), detector_.GetContactsAhead(), modified_,
                                            [&] { ApplyForceFields(detector_.GetCollisions(), *motionSolver_, h); });
    times_.response += motionSolver_->GetCollisionResponseTime();
    return taken;
}

void VEQDynSolver::TellLoads(LoadsOfParts& loads) {
    parted_ = loads.Tell(motionSolver_->ListJointsAndGrips());
    motionSolver_->BreakJoints();
    motionSolver_->RemoveBrokenJoints();
}

VEQDynCollisionList VEQDynSolver::FindContacts() const {
    VEQDynCollisionList contacts = detector_.GetCollisions();
    std::ranges::copy(motionSolver_->GetContactsAcrossGaps(), std::back_inserter(contacts));
    return contacts;
}

void VEQDynSolver::DetectCollisions() {
    if (!DetectsCollisions()) {
        for (VEQDynPhysical* body : motionSolver_->GetPhysicals()) {
            if (body->IsActive()) body->LeaveWorldIfOutside();
            body->ClearCollisionMap();
        }
        detector_.ForgetPairs();
        detector_.ClearCollisions();
    } else {
        const Stopwatch watch(times_, &Times::collision);
        ++counters_.collisionPasses;
        detector_.ComputeCollisions(false);
        modelChanged_ = false;
        counters_.passesWithContacts += hostDetectors_.AddContacts(*this);
        if (!left_.empty()) detector_.ForgetContactsOfThoseWhoLeft();  // in one of these
    }
    if (!hasToldOfBorder_) TellOfBorder();
}

void VEQDynSolver::ResetSpecialModeVelocities() {
    if (!IsSpecialModeActive()) return;
    for (VEQDynPhysical* body : motionSolver_->GetPhysicals())
        body->SetVelocity({}, {});
}

double VEQDynSolver::FindMeeting(const FarGone& bodies, bool areSteady) {
    if (bodies.IsEmpty()) return 1.0;
    const Stopwatch watch(times_, &Times::collision);
    return meetings_->FindFirst(bodies, areSteady);
}

void VEQDynSolver::Accept(TakenStep step) {
    std::move(step).Accept();
    if (DetectsCollisions()) {
        const Stopwatch watch(times_, &Times::collision);
        meetings_->Settle(*motionSolver_, !MeetsContacts());
    }
    // What joints carry in a short part may be far more than in the whole.
    if (!motionSolver_->IsPartOfStep()) {
        motionSolver_->BreakJoints();
        motionSolver_->RemoveBrokenJoints();
    }
    ResetSpecialModeVelocities();
}

void VEQDynSolver::GoOnAfterPart() {
    for (const auto& collidable : collidables_) {
        if (collidable->HasOwnMotion()) collidable->FollowPart();
    }
}

void VEQDynSolver::CompleteSubstep(double duration) {
    const Stopwatch watch(times_, &Times::advance);
    for (const auto& collidable : collidables_) {
        if (collidable->HasOwnMotion()) collidable->Advance(duration);
    }
    areEnergiesOld_ = true;
    const double planned = std::exchange(stepping_.substep, duration);  // outputs tell how long it has been
    RefreshOutputs();
    stepping_.substep = planned;
}

// Results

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
