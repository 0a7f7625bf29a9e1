#include "Driver/Steps/FollowedStep.h"

#include <algorithm>
#include <cmath>

#include "Driver/Steps/StateEvents.h"
#include "Driver/VEQDynSolver.h"
#include "Joint/Controllers/VEQDynKeyframedController.h"
#include "Model/Contacts/ContactForceLaw.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"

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

/// How fast the bodies went towards each other, where they touch now, when the step began.
double GetFormerSpeed(const VEQDynCollision& contact) {
    const auto getVelocity = [&](const VEQDynCollidable* collidable) {
        const VEQDynPhysical* body = collidable->AsPhysical();
        if (!body || body->IsFixed()) return VEQTYV3Vector();
        const VEQDynPhysical::PreviousState& former = body->GetPreviousState();
        return former.velocity[0] +
               Cross(former.velocity[1], contact.GetContactInfo().point - body->GetState().comPosition);
    };
    return Dot(getVelocity(contact.GetCollidableB()) - getVelocity(contact.GetCollidableA()),
               contact.GetContactInfo().normal);
}

}  // namespace

/// What a trial step has run into.
struct FollowedStep::Happening {
    bool isContact = false, isStateEvent = false;
    bool isExact = true;     // it ends just there
    double time = HUGE_VAL;  // into the step, by what is known at its end

    bool Is() const { return isContact || isStateEvent; }
};

FollowedStep::FollowedStep(VEQDynSolver& solver, VEQDynMotionSolverImpSC& mechanisms)
    : MechanismStep(solver, mechanisms), isExact_(mechanisms.FollowsMotion()), part_(solver.GetStepping().substep) {}

bool FollowedStep::Take() {
    const double planned = part_, begin = solver_.GetTime();
    whole_ = std::min(planned, solver_.GetTimeLeftInRun());
    if (whole_ == 0.0) return true;
    const double end = begin + whole_, shortest = instant * (1.0 + std::abs(end));
    solver_.AimAt(end);
    bool isSolved = true;
    for (double left = whole_; left > shortest && !events_.HaveStopped(); left = end - solver_.GetTime()) {
        part_ = isExact_ ? GetLongestWay(left) : left;
        TakenStep step = Begin(true);
        const double longest = GetLongestStep();
        if (isExact_ && !mechanisms_.HasFollowedAll() && part_ > longest * (1.0 + 1e-9)) {
            std::move(step).TakeBack();
            part_ = Divide(left, longest);
            step = solver_.TryStep(true);
        }
        const Happening met = FindEvent(step);
        isSolved &= step.GetStatus() == 0;
        Accept(std::move(step));
        solver_.SetTime(part_ == left ? end : solver_.GetTime() + part_);
        if (met.isContact && isExact_) Rebound();
        if (met.Is() && end - solver_.GetTime() <= shortest) KeepContactForces();
        events_.MeetExactly();
    }
    part_ = solver_.GetTime() - begin;
    solver_.CompleteSubstep();
    part_ = planned;
    return isSolved;
}

double FollowedStep::GetLongestStep() const {
    const double wanted = configuration_ ? configuration_->GetLongestStep() : longestStep;
    return std::min(longestStep, std::max(wanted, whole_ / mostParts));
}

/// Contacts are looked for at the end of a step only. No body may go so far that it could pass another one.
double FollowedStep::GetLongestWay(double left) const {
    constexpr double shortest = 0.001;
    const double way = mechanisms_.HasFollowedAll() ? left : GetLongestStep();
    if (!solver_.DetectsCollisions()) return Divide(left, way);
    double wayOfShapes = HUGE_VAL;
    int nbShapes = 0;
    for (const auto& collidable : solver_.GetCollidables()) {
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

double FollowedStep::GetPositionTolerance() const {
    return configuration_ ? configuration_->translationPosition.absolute : 1e-5;
}

/// By which bodies may overlap where they have just met.
double FollowedStep::GetExactDepth() const {
    constexpr double exact = 1e-3;  // share of the tolerance
    return exact * GetPositionTolerance();
}

/// Bodies that meet more slowly would not leave each other by more than the tolerance: they stay together.
double FollowedStep::GetLeastReboundSpeed() const {
    constexpr double negligible = 1e-2;  // share of the tolerance
    return std::sqrt(2.0 * solver_.GetWorld()->GetGravity().Norm() * negligible * GetPositionTolerance());
}

/// Shortens a step until it ends where the first event takes place, if there is any.
FollowedStep::Happening FollowedStep::FindEvent(TakenStep& step) {
    if ((!solver_.DetectsCollisions() && events_.IsEmpty()) || solver_.MovesToKeyframes()) return {};
    touchingPairs_.clear();
    partingPairs_.clear();
    for (const auto& contact : detector_.GetCollisions()) {
        (contact->IsParting() ? partingPairs_ : touchingPairs_)
            .emplace_back(contact->GetCollidableA(), contact->GetCollidableB());
    }
    constexpr int maxRounds = 60;
    double before = 0.0, after = part_;
    Happening found;
    for (int round = 0; round < maxRounds; ++round) {
        LookForContacts();
        const Happening now = LookForEvents(before);
        const bool isClose = after - before <= instant * (1.0 + std::abs(solver_.GetTime()));
        if (now.Is()) {
            found = now;
            after = part_;
            if (now.isExact || isClose) return found;
            events_.NoteTooLong();
        } else if (round == 0) {
            RestoreContacts();
            return {};
        } else {
            before = part_;
            events_.NoteTooShort();
            if (found.isStateEvent) found.time = events_.EstimateTime(before, after);
        }
        double next = isClose ? after : found.time;
        if (!isClose && (!(next > before) || !(next < after) || round % 4 == 3)) next = 0.5 * (before + after);
        std::move(step).TakeBack();
        solver_.CountRejectedStep();
        part_ = next;
        step = solver_.TryStep(true);
    }
    return found;
}

FollowedStep::Happening FollowedStep::LookForEvents(double before) {
    Happening found;
    const double depth = GetExactDepth(), leastSpeed = GetLeastReboundSpeed();
    for (const auto& contact : detector_.GetCollisions()) {
        const double speed =
            Dot(contact->GetBodyPointVelocity(1) - contact->GetBodyPointVelocity(0), contact->GetContactInfo().normal);
        if (HaveMet(*contact, speed)) {
            found.isContact = true;
            found.isExact = false;  // nor is known when
            continue;
        }
        if (!AreMeeting(*contact, speed)) continue;
        found.isContact = true;
        if (speed <= leastSpeed) continue;
        found.isExact &= contact->GetContactInfo().depth <= depth;
        found.time = std::min(found.time, part_ - contact->GetContactInfo().depth / speed);
    }
    if (events_.IsEmpty()) return found;
    events_.MeasureTrial();
    const StateEvents::Passing passing = events_.FindPassing(before);
    found.isStateEvent = passing.isThere;
    found.isExact &= passing.isExact;
    found.time = std::min(found.time, passing.time);
    return found;
}

/// Whether the two have met in this part. Without exact integration only a force law needs to know, and when bodies
/// meet so slowly that they stay together does not matter: a pile settles into hundreds of contacts.
bool FollowedStep::AreMeeting(const VEQDynCollision& contact, double speed) const {
    const bool isWatched = isExact_ && !events_.IsEmpty() && contact.GetCollisionRule();  // somebody may wait for it
    if (!IsBetweenBodies(contact) && !isWatched) return false;
    if (!(speed > 0.0) || !(contact.GetContactInfo().depth > 0.0)) return false;
    const Pair pair(contact.GetCollidableA(), contact.GetCollidableB());
    if (std::ranges::find(touchingPairs_, pair) != touchingPairs_.end()) return false;
    return isExact_ || (speed > GetLeastReboundSpeed() && FindContactForceLaw(contact));
}

/// Whether the two have met in this part and been stopped since, as by an end stop behind the wall.
bool FollowedStep::HaveMet(const VEQDynCollision& contact, double speed) const {
    if (!isExact_ || speed > 0.0 || !IsBetweenBodies(contact)) return false;
    const Pair pair(contact.GetCollidableA(), contact.GetCollidableB());
    const auto knows = [&](const std::vector<Pair>& pairs) { return std::ranges::find(pairs, pair) != pairs.end(); };
    return contact.GetContactInfo().depth > GetExactDepth() && GetFormerSpeed(contact) > GetLeastReboundSpeed() &&
           !knows(touchingPairs_) && !knows(partingPairs_);
}

/// Lets bodies that have just met rebound.
void FollowedStep::Rebound() {
    mechanisms_.Rebound(detector_.GetCollisions(), GetLeastReboundSpeed());
    solver_.GetEventManager().AddCollisionEvents(detector_.GetCollisions());
}

/// Contacts have been looked for again since the step was solved: the host wants to know what they have carried.
void FollowedStep::KeepContactForces() {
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
