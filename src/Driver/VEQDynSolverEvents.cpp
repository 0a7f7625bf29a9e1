#include <algorithm>
#include <cmath>
#include <cstdio>

#include "Driver/VEQDynSolver.h"
#include "Joint/Controllers/VEQDynKeyframedController.h"
#include "Model/Contacts/ContactForceLaw.h"
#include "Model/StateEvent.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"
#include "Solvers/MotionStep.h"

// Events: what ends a smooth motion. Where mechanisms are followed to a tolerance, so are they.

namespace {

/// Shorter than this, as a share of the time, nothing happens.
constexpr double instant = 1e-14;

/// Of what cannot be followed throughout a step, unless the host wants shorter ones: but no more than so many parts.
constexpr double longestStep = 0.01;
constexpr double mostParts = 1000.0;

/// One of the equal parts of a time that are not longer than a step.
double Divide(double time, double step) {
    return time > step ? time / std::ceil(time / step) : time;
}

bool IsBetweenBodies(const VEQDynCollision& contact) {
    return contact.GetCollidableA()->GetObjectType() == eRigidBody &&
           contact.GetCollidableB()->GetObjectType() == eRigidBody && contact.IsReaction() && !contact.StandsForPair();
}

}  // namespace

void VEQDynSolver::AddStateEvent(StateEvent& event) {
    stateEvents_.push_back({&event, HUGE_VAL, HUGE_VAL, HUGE_VAL});
}

void VEQDynSolver::RemoveStateEvent(StateEvent& event) {
    std::erase_if(stateEvents_, [&](const AwaitedEvent& awaited) { return awaited.event == &event; });
}

/// What a trial step has run into.
struct VEQDynSolver::Happening {
    bool isContact = false, isStateEvent = false;
    bool isExact = true;     // it ends just there
    double time = HUGE_VAL;  // into the step, by what is known at its end

    bool Is() const { return isContact || isStateEvent; }
};

/// Motions that are followed go on until the end of the run that the host has configured; the others know of none.
double VEQDynSolver::GetTimeLeftInRun() const {
    const bool hasEnd = mechanisms_ && mechanisms_->FollowsMotion() && configuration_ &&
                        configuration_->samplingStep > 0.0 && configuration_->duration > 0.0;
    if (!hasEnd) return HUGE_VAL;
    constexpr double rounding = 1e-12;
    const double left = configuration_->duration - GetTime();
    return left > rounding * configuration_->duration ? left : 0.0;
}

bool VEQDynSolver::MeetsContacts() const {
    if (!mechanisms_) return false;
    return mechanisms_->FollowsMotion() || (!CanShortenStep() && std::ranges::any_of(rules_, [](const auto& rule) {
               const VEQDynCollisionModel* model = rule->GetCollisionModel();
               return model && (model->GetType() == CollisionModelImpact || model->GetType() == CollisionModelArea);
           }));
}

/// In as many parts as there are events on the way.
unsigned VEQDynSolver::FollowSubstep() {
    const double planned = substep_, whole = std::min(planned, GetTimeLeftInRun()), end = GetTime() + whole;
    if (whole == 0.0) return eDone;
    substepEnd_ = end;
    const double shortest = instant * (1.0 + std::abs(end));
    const bool isFollowed = mechanisms_->FollowsMotion();
    unsigned outcome = eDone;
    for (double left = whole; left > shortest && !hasStopped_; left = end - GetTime()) {
        substep_ = isFollowed ? GetLongestWay(left, whole) : left;
        AwaitStateEvents();
        const bool isNewModel = modelChanged_;
        TakenStep step = TryStep();
        ReportPenetration(isNewModel);
        const double longest = GetLongestStep(whole);
        if (isFollowed && !mechanisms_->HasFollowedAll() && substep_ > longest * (1.0 + 1e-9)) {
            std::move(step).TakeBack();
            substep_ = Divide(left, longest);
            step = TryStep();
        }
        const Happening met = FindEvent(step);
        if (step.GetStatus() != 0) outcome = eMotionFailed;
        std::move(step).Accept();
        ResetSpecialModeVelocities();
        ReportTolerances();
        SetTime(substep_ == left ? end : GetTime() + substep_);
        if (met.isContact && isFollowed) Strike();
        if (met.Is() && end - GetTime() <= shortest) KeepContactForces();
        if (!stateEvents_.empty()) NoteStateEvents();
    }
    substep_ = GetTime() - (end - whole);
    CompleteSubstep();
    substep_ = planned;
    return outcome;
}

double VEQDynSolver::GetLongestStep(double whole) const {
    const double wanted = configuration_ ? configuration_->GetLongestStep() : longestStep;
    return std::min(longestStep, std::max(wanted, whole / mostParts));
}

/// Contacts are looked for at the end of a step only. No body may go so far that it could pass another one.
double VEQDynSolver::GetLongestWay(double left, double whole) const {
    constexpr double shortest = 0.001;
    const double way = mechanisms_->HasFollowedAll() ? left : GetLongestStep(whole);
    if (rules_.empty() && !detectionEnabled_) return Divide(left, way);
    double wayOfShapes = HUGE_VAL;
    int nbShapes = 0;
    for (const auto& collidable : collidables_) {
        const VEQDynPhysical* body = collidable->AsPhysical();
        if (!collidable->GetShape()) continue;
        ++nbShapes;
        if (!body || body->IsFixed()) continue;
        const double speed = body->GetState().linearVelocity.Norm();
        const double ownWay = speed > 0.0 ? 0.5 * body->GetRadius() / speed : longestStep;
        wayOfShapes = std::min(wayOfShapes, std::clamp(ownWay, shortest, longestStep));
    }
    return Divide(left, nbShapes < 2 ? way : std::min(way, wayOfShapes));
}

double VEQDynSolver::GetPositionTolerance() const {
    return configuration_ ? configuration_->translationPosition.absolute : 1e-5;
}

/// Shortens a step until it ends where the first event takes place, if there is any.
VEQDynSolver::Happening VEQDynSolver::FindEvent(TakenStep& step) {
    const bool detects = detectionEnabled_ || !rules_.empty();
    const bool isKeyframed = keyframedController_ && keyframedController_->GetNbActions() > 0;
    if ((!detects && stateEvents_.empty()) || isKeyframed) return {};
    touchingPairs_.clear();
    for (const auto& contact : detector_.GetCollisions()) {
        if (!contact->IsParting()) touchingPairs_.emplace_back(contact->GetCollidableA(), contact->GetCollidableB());
    }
    constexpr int maxRounds = 60;
    double before = 0.0, after = substep_;
    Happening found;
    for (int round = 0; round < maxRounds; ++round) {
        formerContacts_.clear();
        detector_.SwapCollisions(formerContacts_);
        const Happening now = LookForEvents(before);
        const bool isClose = after - before <= instant * (1.0 + std::abs(GetTime()));
        if (now.Is()) {
            found = now;
            after = substep_;
            if (now.isExact || isClose) return found;
            for (AwaitedEvent& awaited : stateEvents_)
                awaited.after = awaited.now;
        } else if (round == 0) {
            detector_.SwapCollisions(formerContacts_);  // the host wants to know what they have carried
            return {};
        } else {
            before = substep_;
            for (AwaitedEvent& awaited : stateEvents_)
                awaited.before = awaited.now;
            if (found.isStateEvent) found.time = EstimateStateEvent(before, after);
        }
        double next = isClose ? after : found.time;
        if (!isClose && (!(next > before) || !(next < after) || round % 4 == 3)) next = 0.5 * (before + after);
        std::move(step).TakeBack();
        ++counters_.rejectedRuns;
        substep_ = next;
        step = TryStep();
    }
    return found;
}

/// Where the first of the functions that have passed 0 did so, as if they were straight.
double VEQDynSolver::EstimateStateEvent(double before, double after) const {
    double first = HUGE_VAL;
    for (const AwaitedEvent& awaited : stateEvents_) {
        if (awaited.before < 0.0 && awaited.after >= 0.0)
            first = std::min(first, std::lerp(before, after, awaited.before / (awaited.before - awaited.after)));
    }
    return first;
}

/// Bodies that meet more slowly would not leave each other by more than the tolerance: they stay together.
double VEQDynSolver::GetLeastReboundSpeed() const {
    constexpr double negligible = 1e-2;  // share of the tolerance
    return std::sqrt(2.0 * world_->GetGravity().Norm() * negligible * GetPositionTolerance());
}

/// When bodies meet so slowly that they stay together does not matter: a pile settles into hundreds of contacts.
VEQDynSolver::Happening VEQDynSolver::LookForEvents(double before) {
    constexpr double exact = 1e-3;  // share of the tolerance
    DetectCollisions();
    Happening found;
    const double depth = exact * GetPositionTolerance(), leastSpeed = GetLeastReboundSpeed();
    const bool isWatched = mechanisms_->FollowsMotion() && !stateEvents_.empty();  // somebody may wait for an arrival
    for (const auto& contact : detector_.GetCollisions()) {
        const bool counts = IsBetweenBodies(*contact) || (isWatched && contact->GetCollisionRule());
        const double speed =
            Dot(contact->GetBodyPointVelocity(1) - contact->GetBodyPointVelocity(0), contact->GetContactInfo().normal);
        if (!counts || !(speed > 0.0) || !(contact->GetContactInfo().depth > 0.0)) continue;
        const std::pair<const VEQDynCollidable*, const VEQDynCollidable*> pair(contact->GetCollidableA(),
                                                                               contact->GetCollidableB());
        if (std::ranges::find(touchingPairs_, pair) != touchingPairs_.end()) continue;
        if (!mechanisms_->FollowsMotion() && !FindContactForceLaw(*contact)) continue;
        if (speed <= leastSpeed && !mechanisms_->FollowsMotion()) continue;
        found.isContact = true;
        if (speed <= leastSpeed) continue;
        found.isExact &= contact->GetContactInfo().depth <= depth;
        found.time = std::min(found.time, substep_ - contact->GetContactInfo().depth / speed);
    }
    if (stateEvents_.empty()) return found;
    MeasureStateEventsAtEnd();
    for (const AwaitedEvent& awaited : stateEvents_) {
        const double near = 1e-3 * exact * awaited.event->GetTolerance();
        if (!(awaited.before < 0.0) || !(awaited.now >= -near)) continue;
        found.isStateEvent = true;
        found.isExact &= awaited.now <= near;
        found.time = std::min(
            found.time, std::lerp(before, substep_, awaited.before / (awaited.before - std::max(awaited.now, 0.0))));
    }
    return found;
}

/// Lets bodies that have just met rebound.
void VEQDynSolver::Strike() {
    mechanisms_->Strike(detector_.GetCollisions(), GetLeastReboundSpeed());
    events_->AddCollisionEvents(detector_.GetCollisions());
}

/// Contacts have been looked for again since the step was solved: the host wants to know what they have carried.
void VEQDynSolver::KeepContactForces() {
    for (const auto& former : formerContacts_) {
        VEQDynWrench onA, onB;
        former->GetReactionWrenches(onA, onB);
        if (onA.force == VEQTYV3Vector()) continue;
        VEQDynCollision* nearest = nullptr;
        double least = HUGE_VAL;
        for (const auto& contact : detector_.GetCollisions()) {
            if (contact->GetCollidableA() != former->GetCollidableA() ||
                contact->GetCollidableB() != former->GetCollidableB())
                continue;
            const double distance = (contact->GetContactInfo().point - former->GetContactInfo().point).SquareNorm();
            if (!(distance < least)) continue;
            least = distance;
            nearest = contact.Get();
        }
        if (!nearest) continue;
        VEQDynWrench blowOnA, blowOnB;
        nearest->GetReactionWrenches(blowOnA, blowOnB);
        nearest->SetReactionWrenches(onA += blowOnA, onB += blowOnB);
    }
}

// Events of the state

void VEQDynSolver::AwaitStateEvents() {
    if (stateEvents_.empty() || !mechanisms_) return;
    RefreshOutputs();
    MeasureStateEvents();
    for (AwaitedEvent& awaited : stateEvents_)
        awaited.before = awaited.now;
}

void VEQDynSolver::MeasureStateEvents() {
    for (AwaitedEvent& awaited : stateEvents_)
        awaited.now = awaited.event->Measure();
}

/// Of a step that may still be taken back.
void VEQDynSolver::MeasureStateEventsAtEnd() {
    const double start = GetTime();
    SetTime(start + substep_);  // formulas may depend on it
    RefreshOutputs();
    MeasureStateEvents();
    SetTime(start);
}

/// Some of what events read is known only when a step holds, such as what a blow has carried.
void VEQDynSolver::NoteStateEvents() {
    RefreshOutputs();
    for (AwaitedEvent& awaited : stateEvents_)
        awaited.now = std::max(awaited.now, awaited.event->Measure());
    MeetStateEvents(0.0);
}

bool VEQDynSolver::HasPassedStateEvent() const {
    return std::ranges::any_of(stateEvents_, [](const AwaitedEvent& awaited) {
        return awaited.before < 0.0 && awaited.now > awaited.event->GetTolerance();
    });
}

/// Lets those happen that have waited and are there, up to a share of their tolerance early.
void VEQDynSolver::MeetStateEvents(double early) {
    constexpr double rounding = 1e-5;
    const std::vector<AwaitedEvent> awaited = stateEvents_;  // an event may add others
    bool hasHappened = false;
    for (const AwaitedEvent& event : awaited) {
        const double nearest = -std::max(early, rounding) * event.event->GetTolerance();
        if (!(event.before < 0.0) || !(event.now >= nearest)) continue;
        hasHappened = true;
        if (event.event->Happen() == StateEvent::eStop) hasStopped_ = true;
    }
    for (const auto& controller : controllers_[eParamControllers])
        controller->BeginStep();        // what it drives may depend on the state
    if (hasHappened) RefreshOutputs();  // the host reads them after the step
    if (hasStopped_) SendMessage(TYVDynMessageLevel_INFO, TYVDynMessageID_SOLVER_STOP_EVENT, "Stop event", nullptr);
}
