#include "Driver/Steps/FollowedStep.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "Driver/Steps/StateEvents.h"
#include "Driver/VEQDynSolver.h"
#include "Frame/UnitScaling.h"
#include "Joint/Controllers/VEQDynKeyframedController.h"
#include "Model/Contacts/ContactForceLaw.h"
#include "Solvers/BodyValues.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"

namespace {

/// Shorter than this, as a share of the time, nothing happens.
constexpr double instant = 1e-14;

/// Of what cannot be followed throughout a step, unless the host wants shorter ones: but no more than so many parts.
constexpr double longestStep = 0.01;
constexpr double mostParts = 1000.0;

bool IsLonger(const TakenStep& step, double longest) {
    constexpr double rounding = 1e-9;
    return step.GetLength() > longest * (1.0 + rounding);
}

bool IsBetweenBodies(const VEQDynCollision& contact) {
    return contact.GetCollidableA()->GetObjectType() == eRigidBody &&
           contact.GetCollidableB()->GetObjectType() == eRigidBody && contact.IsReaction();
}

/// How fast the bodies go towards each other.
double GetSpeed(const VEQDynCollision& contact) {
    return Dot(contact.GetBodyPointVelocity(1) - contact.GetBodyPointVelocity(0), contact.GetContactInfo().normal);
}

/// How fast they did, where they touch now, when the step began.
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

/// What bodies do that push each other by a force, where they have touched when the step began.
struct Blow {
    double speed = 0.0;     // towards each other then, or away from each other now
    double response = 0.0;  // to an impulse of one, by what they weigh alone
};

Blow MeasureBlow(const VEQDynCollision& contact) {
    const VEQDynContactData& info = contact.GetContactInfo();
    double former = 0.0, now = 0.0, response = 0.0;
    for (const VEQDynCollidable* collidable : {contact.GetCollidableA(), contact.GetCollidableB()}) {
        const VEQDynPhysical& body = *collidable->AsPhysical();
        if (body.IsFixed()) continue;
        const VEQDynPhysical::PreviousState& start = body.GetPreviousState();
        const VEQTYV3Vector push = collidable == contact.GetCollidableA() ? -info.normal : info.normal;
        const VEQDynWrench along{push, Cross(info.point - start.comPosition, push)};
        former += ComputePower(along, {start.velocity[0], start.velocity[1]});
        now += ComputePower(along, body.GetVelocity());
        response += ComputePower(along, body.ComputeResponse(along));
    }
    return {std::max(std::abs(former), std::abs(now)), response};
}

/// How long it takes: half a swing. So it depends on how deep the bodies are, or will be at that speed.
double EstimateDuration(const Blow& blow, const ContactForceLaw& law, double depth) {
    const double power = law.exponent + 1.0,
                 deepest =
                     std::pow(0.5 * power * blow.speed * blow.speed / (law.stiffness * blow.response), 1.0 / power);
    depth = std::max(depth, deepest);
    return std::numbers::pi * std::sqrt(depth / (power * law.ComputeMeanForce(0.0, depth) * blow.response));
}

/// Of a contact, from the middle of a body that moves, as it was when the step began or is now.
VEQTYV3Vector GetPlace(const VEQDynCollision& contact, bool wasBefore) {
    const VEQDynCollidable *a = contact.GetCollidableA(), *b = contact.GetCollidableB();
    const bool isOnA = b->IsFixed() || (!a->IsFixed() && a->GetRadius() <= b->GetRadius());
    const VEQDynPhysical& body = *(isOnA ? a : b)->AsPhysical();
    return contact.GetContactInfo().point -
           (wasBefore ? body.GetPreviousState().comPosition : body.GetState().comPosition);
}

/// Of something that has turned back within a step: how far beyond its end it may have been, if it went there and back
/// as fast as it was at the beginning and is at the end, and when it turned. Places and speeds, or turns and spins.
struct Excursion {
    double reach = 0.0, speed = 0.0;
    double time = HUGE_VAL;
};

Excursion MeasureExcursion(const VEQTYV3Vector& before, const VEQTYV3Vector& after, const VEQTYV3Vector& way,
                           double h) {
    if (!(Dot(before, after) < 0.0)) return {};
    VEQTYV3Vector direction = before - after;
    direction.Normalize();
    const double there = Dot(before, direction), back = -Dot(after, direction);
    const double time = std::clamp((Dot(way, direction) + back * h) / (there + back), 0.0, h);
    return {back * (h - time), back, time};
}

/// Of its farthest point.
Excursion MeasureExcursion(const VEQDynPhysical& body, double h) {
    const VEQDynPhysical::PreviousState& former = body.GetPreviousState();
    const VEQDynBodyState& state = body.GetState();
    const Excursion shift =
        MeasureExcursion(former.velocity[0], state.linearVelocity, state.comPosition - former.comPosition, h);
    double angle = 0.0;
    VEQTYV3Vector axis;
    (state.comOrientation * former.comOrientation.Conjugate()).GetAngleAxis(angle, axis);
    const Excursion turn = MeasureExcursion(former.velocity[1], state.angularVelocity,
                                            std::remainder(angle, 2.0 * std::numbers::pi) * axis, h);
    const double radius = body.GetRadius();
    return {shift.reach + radius * turn.reach, shift.speed + radius * turn.speed, std::min(shift.time, turn.time)};
}

bool AreNear(const VEQDynKDOP& a, const VEQDynKDOP& b, double distance) {
    for (int i = 0; i < std::min(a.GetNbAxes(), b.GetNbAxes()); ++i) {
        if (!(a[i].lower <= b[i].upper + distance && b[i].lower <= a[i].upper + distance)) return false;
    }
    return true;
}

}  // namespace

/// What a trial step has run into.
struct FollowedStep::Happening {
    bool isContact = false, isStateEvent = false;
    bool isReturn = false;   // a body turns back, and may touch another one there
    bool isExact = true;     // it ends just there
    double time = HUGE_VAL;  // into the step, by what is known at its end

    bool Is() const { return isContact || isStateEvent || isReturn; }
};

FollowedStep::FollowedStep(VEQDynSolver& solver, VEQDynMotionSolverImpSC& mechanisms)
    : MechanismStep(solver, mechanisms), isExact_(mechanisms.FollowsMotion()) {}

bool FollowedStep::Take() {
    const double begin = solver_.GetTime();
    whole_ = std::min(solver_.GetSubstep(), solver_.GetTimeLeftInRun());
    if (whole_ == 0.0) return true;
    const double end = begin + whole_, shortest = instant * (1.0 + std::abs(end));
    solver_.AimAt(end);
    bool isSolved = true;
    int nbParts = 0;
    double ofBlows = HUGE_VAL;  // longest part that follows them, as the last one has shown it
    for (double left = whole_; left > shortest && !events_.HaveStopped(); left = end - solver_.GetTime()) {
        if (nbParts > 0) solver_.GoOnAfterPart();
        TakenStep step = TryFirst(std::min(isExact_ ? GetLongestWay(left) : left, Divide(left, ofBlows)), true);
        const double longest = GetLongestStep();
        if (isExact_ && !mechanisms_.HasFollowedAll() && (IsLonger(step, longest) || step.WantsParts())) {
            std::move(step).TakeBack();  // from then on it is known how long parts may be
            step = solver_.TryStep(Divide(left, std::min(longest, mechanisms_.FindLongestPart())), true);
        }
        ofBlows = ++nbParts < mostParts ? GetLongestPartOfBlows(step.GetLength()) : HUGE_VAL;
        if (IsLonger(step, ofBlows)) {
            std::move(step).TakeBack();
            step = solver_.TryStep(Divide(left, ofBlows), true);
        }
        if (isExact_ && solver_.CanShorten(step.GetLength()) && solver_.GetJointErrors().AreTooLarge()) {
            constexpr double share = 0.6;  // once: loops that do not quite fit stay as they are in any step
            Warn("CheckOnJoints");
            const double part = share * step.GetLength();
            std::move(step).TakeBack();
            solver_.CountRejectedStep();
            step = solver_.TryStep(part, true);
        }
        if (isExact_) AllowTrialsAnew();  // each part ends at an event, or is short
        step = EndWhereBodiesMeet(std::move(step), solver_.GetTime() - begin);
        const Happening met = FindEvent(step);
        const bool isWatched = isExact_ && solver_.GetInnerSteps().AreWatched();
        if (isWatched) step = Show(std::move(step), met);
        const double part = step.GetLength();
        isSolved &= step.HasArrived();
        Keep(std::move(step));
        if (part < whole_) ofDrives_.Add(part, solver_.GetMotionSolver().ListJointsAndGrips());
        solver_.SetTime(part == left ? end : solver_.GetTime() + part);
        if (met.isContact && isExact_) Rebound();
        const bool isLast = end - solver_.GetTime() <= shortest;
        if (met.Is() && isLast) KeepContactForces();
        if (isWatched) ShowEnd(met.Is() && !isLast);
        events_.MeetExactly();
    }
    if (!ofDrives_.IsEmpty()) ofDrives_.Tell(solver_.GetMotionSolver().ListJointsAndGrips());
    solver_.CompleteSubstep(solver_.GetTime() - begin);
    return isSolved;
}

/// Tells why a part is taken back.
void FollowedStep::Warn(const char* reason) const {
    solver_.SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_INTEGRATOR, reason);
}

/// Now that it holds, bodies take it again before the eyes of the host.
TakenStep FollowedStep::Show(TakenStep step, const Happening& met) {
    const VEQDynCollisionList contacts = met.Is() ? formerContacts_ : solver_.FindContacts();
    const double h = step.GetLength();
    std::move(step).TakeBack();
    solver_.GetInnerSteps().Begin(contacts);
    step = solver_.TryStep(h, true);
    if (met.Is()) LookForContacts();
    return step;
}

/// `areNew`: contacts know of blows alone, and go on so for whoever sums them up.
void FollowedStep::ShowEnd(bool areNew) {
    const VEQDynCollisionList contacts = solver_.FindContacts();
    std::vector<std::array<VEQDynWrench, 2>> blows(contacts.size());
    for (std::size_t i = 0; i < contacts.size(); ++i)
        contacts[i]->GetReactionWrenches(blows[i][0], blows[i][1]);
    if (areNew) KeepContactForces();
    solver_.GetInnerSteps().End(solver_.GetTime(), contacts);
    for (std::size_t i = 0; i < contacts.size(); ++i)
        contacts[i]->SetReactionWrenches(blows[i][0], blows[i][1]);
}

/// One of the equal parts of a time that are not longer than a step.
double FollowedStep::Divide(double time, double step) const {
    step = std::max(step, whole_ / mostParts);
    return time > step ? time / std::ceil(time / step) : time;
}

double FollowedStep::GetLongestStep() const {
    const double wanted = configuration_ ? configuration_->GetLongestStep() : longestStep;
    return std::max(std::min(longestStep, wanted), whole_ / mostParts);
}

/// Bodies that may meet look back on their ways at the end of a part: these must not be too winding.
double FollowedStep::GetLongestWay(double left) const {
    const double way = mechanisms_.HasFollowedAll() ? left : std::min(GetLongestStep(), mechanisms_.FindLongestPart());
    const auto hasShape = [](const auto& collidable) { return collidable->GetShape() != nullptr; };
    const bool mayMeet = solver_.DetectsCollisions() && std::ranges::count_if(solver_.GetCollidables(), hasShape) >= 2;
    return Divide(left, mayMeet ? std::min(way, longestStep) : way);
}

/// Corners that push by a force come and go within a blow, and what its damper takes depends on how it goes on.
double FollowedStep::GetLongestPartOfBlows(double part) const {
    constexpr double share = 0.05;  // of a blow: then the energy that it leaves is right to a few per cent
    double longest = HUGE_VAL;
    for (const auto& contact : detector_.GetCollisions()) {
        const std::optional<ContactForceLaw> law = FindContactForceLaw(*contact);
        if (!law || !IsBetweenBodies(*contact)) continue;
        const double approach = std::max(GetFormerSpeed(*contact), GetSpeed(*contact));  // the part may have stopped it
        if (!(law->GetPart(-approach).stiffness > 0.0)) continue;
        const Blow blow = MeasureBlow(*contact);
        const bool isOver = blow.speed <= GetLeastReboundSpeed() || blow.speed * part <= GetExactDepth();
        if (!isOver) longest = std::min(longest, share * EstimateDuration(blow, *law, contact->GetContactInfo().depth));
    }
    return longest;
}

double FollowedStep::GetPositionTolerance() const {
    constexpr double usual = 1e-5;  // metres
    return configuration_ ? configuration_->translationPosition.absolute : usual * solver_.GetWorld()->GetMetre();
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
    springyPlaces_.clear();
    for (const auto& contact : detector_.GetCollisions()) {
        const Pair pair(contact->GetCollidableA(), contact->GetCollidableB());
        (contact->IsParting() ? partingPairs_ : touchingPairs_).push_back(pair);
        if (IsBetweenBodies(*contact) && FindContactForceLaw(*contact))
            springyPlaces_.emplace_back(pair, GetPlace(*contact, true));
    }
    std::erase_if(pressedPairs_,
                  [&](const Pair& pair) { return !Knows(touchingPairs_, pair) && !Knows(partingPairs_, pair); });
    touchingPairs_.insert(touchingPairs_.end(), pressedPairs_.begin(), pressedPairs_.end());
    constexpr int maxRounds = 60;
    double before = 0.0, after = step.GetLength();
    Happening found;
    for (int round = 0; round < maxRounds; ++round) {
        LookForContacts();
        const double part = step.GetLength();
        const Happening now = LookForEvents(before, part, round == 0);
        const bool isClose = after - before <= instant * (1.0 + std::abs(solver_.GetTime()));
        if (now.Is()) {
            found = now;
            after = part;
            if (now.isExact || isClose) {
                if (isExact_ && now.isContact) NotePressed(part);
                return found;
            }
            events_.NoteTooLong();
        } else if (round == 0) {
            RestoreContacts();
            return {};
        } else {
            before = part;
            events_.NoteTooShort();
            if (found.isStateEvent) found.time = events_.EstimateTime(before, after);
        }
        double next = isClose ? after : found.time;
        if (!isClose && (!(next > before) || !(next < after) || round % 4 == 3)) next = 0.5 * (before + after);
        if (round == 0 && isExact_ && found.isContact) Warn("CheckOnCollisions");
        std::move(step).TakeBack();
        solver_.CountRejectedStep();
        step = solver_.TryStep(next, true);
    }
    return found;
}

/// Those that have just rebounded, and are back after a hop that the tolerance does not see, are pressed together, as
/// by a motor: they would do so without end. From now on they touch.
void FollowedStep::NotePressed(double part) {
    for (const auto& contact : detector_.GetCollisions()) {
        const Pair pair(contact->GetCollidableA(), contact->GetCollidableB());
        const double speed = GetSpeed(*contact), hop = 0.25 * speed * part;  // there and back, evenly accelerated
        if (speed > 0.0 && hop <= GetPositionTolerance() && Knows(partingPairs_, pair)) pressedPairs_.push_back(pair);
    }
}

FollowedStep::Happening FollowedStep::LookForEvents(double before, double part, bool isWhole) {
    Happening found;
    const double depth = GetExactDepth(), leastSpeed = GetLeastReboundSpeed();
    for (const auto& contact : detector_.GetCollisions()) {
        const double speed = GetSpeed(*contact);
        if (HaveMet(*contact, speed)) {
            found.isContact = true;
            found.isExact = false;  // nor is known when
            continue;
        }
        if (!AreMeeting(*contact, speed)) continue;
        if (speed <= leastSpeed) continue;  // left to the next part
        found.isContact = true;
        found.isExact &= contact->GetContactInfo().depth <= depth;
        found.time = std::min(found.time, part - contact->GetContactInfo().depth / speed);
    }
    if (isExact_ && !found.isContact && solver_.DetectsCollisions()) LookForReturns(before, part, isWhole, found);
    if (events_.IsEmpty()) return found;
    events_.MeasureTrial();
    const StateEvents::Passing passing = events_.FindPassing(before);
    found.isStateEvent = passing.isThere;
    found.isExact &= passing.isExact;
    found.time = std::min(found.time, passing.time);
    return found;
}

/// What a stop or a spring throws back may have been through a wall meanwhile. The part ends where it turns, unless
/// nothing is near or it goes no farther than the tolerance. Bodies in touch take ordinary steps.
void FollowedStep::LookForReturns(double before, double part, bool isWhole, Happening& found) const {
    const double depth = GetExactDepth();
    const auto isTouching = [&](const VEQDynCollidable* collidable) {
        const auto isOfPair = [&](const Pair& pair) { return pair.first == collidable || pair.second == collidable; };
        return std::ranges::any_of(touchingPairs_, isOfPair) || std::ranges::any_of(partingPairs_, isOfPair);
    };
    for (const auto& collidable : solver_.GetCollidables()) {
        const VEQDynPhysical* body = collidable->AsPhysical();
        if (!body || !body->IsActive() || !body->GetShape()) continue;
        const Excursion excursion = MeasureExcursion(*body, part);
        const double reach = std::min(excursion.reach, excursion.speed * (part - before));
        const bool isThere = reach <= depth;
        if (reach == 0.0 || (isWhole && reach <= GetPositionTolerance()) || isTouching(body)) continue;
        const double distance = FromImplDistance(solver_.GetFactory(), std::max(reach, depth));
        const bool isNear = std::ranges::any_of(solver_.GetCollidables(), [&](const auto& other) {
            return other.Get() != body && other->GetShape() && AreNear(body->GetKDOP(), other->GetKDOP(), distance) &&
                   VEQDynCollidable::FilterPair(*body, *other) != NoCollisionNoReaction;
        });
        if (!isNear) continue;
        found.isReturn = true;
        found.isExact &= isThere;
        found.time = std::min(found.time, excursion.time + 0.5 * depth / excursion.speed);
    }
}

/// Whether the two have met in this part. Without exact integration only a force law needs to know, and when bodies
/// meet so slowly that they stay together does not matter: a pile settles into hundreds of contacts.
bool FollowedStep::AreMeeting(const VEQDynCollision& contact, double speed) const {
    const bool isWatched = isExact_ && !events_.IsEmpty() && contact.GetCollisionRule();  // somebody may wait for it
    if (!IsBetweenBodies(contact) && !isWatched) return false;
    if (!(speed > 0.0) || !(contact.GetContactInfo().depth > 0.0)) return false;
    const Pair pair(contact.GetCollidableA(), contact.GetCollidableB());
    if (Knows(touchingPairs_, pair)) return HasCornerMet(contact, speed);
    return isExact_ || (speed > GetLeastReboundSpeed() && FindContactForceLaw(contact));
}

/// Bodies that push each other by a force may rock from corner to corner. A corner that has sunk in without a force
/// would give back what it has never taken. Where a body spins, it may be on its way out already.
bool FollowedStep::HasCornerMet(const VEQDynCollision& contact, double speed) const {
    constexpr double near = 0.25, noticeable = 1e-3;  // shares of the radius, and of the energy of the blow
    const std::optional<ContactForceLaw> law = FindContactForceLaw(contact);
    if (!law || !IsBetweenBodies(contact)) return false;
    double radius = HUGE_VAL, lightest = 0.0;
    for (const VEQDynCollidable* collidable : {contact.GetCollidableA(), contact.GetCollidableB()}) {
        if (collidable->IsFixed()) continue;
        radius = std::min(radius, collidable->GetRadius());
        lightest = std::max(lightest, collidable->AsPhysical()->GetState().inverseMass);
    }
    const double depth = contact.GetContactInfo().depth, least = GetLeastReboundSpeed(),
                 ofBlow = std::max(noticeable * speed * speed, least * least);
    const double force = law->GetPart(-GetSpeed(contact)).ComputeMeanForce(0.0, depth);
    if (!(force * depth * lightest > ofBlow)) return false;
    const Pair pair(contact.GetCollidableA(), contact.GetCollidableB());
    const VEQTYV3Vector place = GetPlace(contact, false);
    return std::ranges::none_of(springyPlaces_, [&](const auto& known) {
        return known.first == pair && (known.second - place).Norm() < near * radius;
    });
}

/// Whether the two have met in this part and turned back since, as an end stop behind the wall makes them.
bool FollowedStep::HaveMet(const VEQDynCollision& contact, double speed) const {
    if (!IsBetweenBodies(contact)) return false;
    if (FindContactForceLaw(contact)) return speed <= GetLeastReboundSpeed() && HasCornerMet(contact, 0.0);
    if (!isExact_ || speed > 0.0) return false;
    const Pair pair(contact.GetCollidableA(), contact.GetCollidableB());
    return contact.GetContactInfo().depth > GetExactDepth() && GetFormerSpeed(contact) > GetLeastReboundSpeed() &&
           !Knows(touchingPairs_, pair) && !Knows(partingPairs_, pair);
}

/// Lets bodies that have just met rebound.
void FollowedStep::Rebound() {
    mechanisms_.Rebound(detector_.GetCollisions(), GetLeastReboundSpeed());
    solver_.GetEventManager().AddCollisionEvents(detector_.GetCollisions(), solver_.GetOutputTimeStep());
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
