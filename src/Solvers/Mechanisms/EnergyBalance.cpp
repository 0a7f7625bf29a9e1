#include "Solvers/Mechanisms/EnergyBalance.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <ranges>

#include "Joint/Springs/VEQDynElasticJoint.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Joint/Springs/VEQDynTorsionSpring.h"
#include "Model/Contacts/ContactForceLaw.h"
#include "Model/Forces/VEQDynForce.h"
#include "Model/LastWay.h"
#include "Model/VEQDynWorld.h"
#include "Solvers/BodyValues.h"
#include "Solvers/VEQDynMSSimuIsland.h"
#include "Support/DisjointSets.h"

namespace {

/// Beyond the world's box bodies go on with their mechanism only.
bool IsMoved(const VEQDynPhysical& body) {
    return body.IsActive() || (body.tree && body.IsOutsideWorld());
}

/// What an impulse about the centre of mass does in a step, or in a part of it, to a body that has begun with
/// `GetPreviousState`.
double MeasureWork(const VEQDynCollidable* collidable, const VEQDynWrench& impulse) {
    const VEQDynPhysical* body = collidable ? collidable->AsPhysical() : nullptr;
    if (!body || !IsMoved(*body)) return 0.0;
    const VEQTYV3Vector(&start)[2] = body->GetPreviousState().velocity;
    const VEQDynTwist end = body->GetVelocity();
    return 0.5 * (Dot(impulse.force, start[0] + end.linear) + Dot(impulse.torque, start[1] + end.angular));
}

/// The same by the way that its centre has gone in a time h. A rope that is drawn taut may throw the hand back at the
/// end of the step, although that has gone on.
double MeasureWorkOnWay(const VEQDynPhysical& body, const VEQDynWrench& impulse, double h) {
    const VEQTYV3Vector way = GetLastWay(body);
    return MeasureWork(&body, {{}, impulse.torque}) + Dot(impulse.force, way) / h;
}

/// Loads of the host along the joint do work that nobody tells of.
bool HasHostLoads(const VEQDynJoint& joint) {
    return joint.HasActiveForces() ||
           std::ranges::any_of(joint.GetElementaryJoints(), [](const auto& part) { return HasHostLoads(*part); });
}

/// Takes a body to a keyframe that others hold, too.
bool LeadsMechanism(const VEQDynJoint& joint) {
    return joint.GetConstraintKind() == VEQDynConstraint::eKeyframeKind &&
           std::ranges::any_of(joint.GetBodyA().constraints, [&](const VEQDynConstraint* other) {
               return other != &joint && other->GetConstraintKind() == VEQDynConstraint::eJointKind;
           });
}

/// Springs go on with the load of the last part of a step.
bool IsRigid(VEQDynJoint* joint) {
    return !joint->AsElastic();
}

/// A constant load of the host's, or by ground that he moves, which does work that the energy of the spring does not
/// tell.
bool HasActuator(VEQDynSpringBase& spring) {
    if (spring.GetDrag()) return true;
    return std::ranges::any_of(spring.GetParameters(), [](const VEQDynElementParameter& parameter) {
        const bool isActuator =
            parameter.id == P_Actuator || (parameter.id >= P_Actuator_TX && parameter.id <= P_Actuator_RZ);
        return isActuator && parameter.holder.GetValue() != 0.0;
    });
}

/// Whether the axis of a spring between two axes turns, too.
bool TurnsAside(const VEQDynSpringBase& spring) {
    constexpr double rounding = 1e-6;
    const auto& [ofA, ofB, isBetweenAxes] = static_cast<const VEQDynTorsionSpring&>(spring).GetGeometry();
    const VEQDynPhysical &a = spring.GetBodyA(), &b = spring.GetBodyB();
    const VEQTYV3Vector axis = Cross(a.GetAxes() * ofA.axis, b.GetAxes() * ofB.axis),
                        spin = b.GetVelocity().angular - a.GetVelocity().angular;
    return Cross(axis, spin).Norm() > rounding * spin.Norm();
}

double ComputeKineticEnergy(const VEQDynPhysical& body, const VEQDynPhysical::PreviousState& state) {
    const VEQTYV3Vector &v = state.velocity[0], &w = state.velocity[1];
    return 0.5 * (body.GetMass() * v.SquareNorm() + Dot(w, body.ComputeSpin(w, state.comOrientation.GetMatrix())));
}

}  // namespace

bool EnergyBalance::Keep(const VEQDynMSSimuIsland& island, const Others& others, double h,
                         const std::function<void(double)>& advance, const std::function<void()>& takeBack) {
    Begin(island, others, h);
    advance(h);
    MeasureGain(h);
    while (nbPartsAsked_ > 1 && Divide(nbParts_ * nbPartsAsked_))
        TakeParts(h, advance, takeBack);
    while (Divide(PlanParts()))
        TakeParts(h, advance, takeBack);
    const bool areSlowed = SlowDown(h), isOtherStep = !areSlowed && KeepSumOfSteps(h);
    if (nbParts_ > 1 || isOtherStep) End(h);
    isKnown_ = false;  // who tells his work later has moved others
    return areSlowed;
}

/// False: the step has as many parts already, or cannot have more.
bool EnergyBalance::Divide(int nbParts) {
    const int most = tumbling_.empty() && !swingsFreely_ ? mostParts / 2 : mostParts;
    if (!mayDivide_ || std::min(nbParts, most) <= nbParts_) return false;
    nbParts_ = std::min(nbParts, most);
    return true;
}

/// In how many parts the step should have been taken, by what it has gained. As many as it has: it holds, or more of
/// them would be no help.
int EnergyBalance::PlanParts() {
    if (nbParts_ < nbPartsForeseen_) return nbPartsForeseen_;
    const bool isHelping = isEnergyKnown_ || !(gain_ > 0.5 * formerGain_);
    if (!(gain_ > mostGain_) || !isHelping) return nbParts_;
    formerGain_ = gain_;
    return 2 * nbParts_;
}

/// Once more from its beginning.
void EnergyBalance::TakeParts(double h, const std::function<void(double)>& advance,
                              const std::function<void()>& takeBack) {
    BeginAgain(h);
    takeBack();
    for (int part = 0; part < nbParts_; ++part) {
        advance(h / nbParts_);
        EndPart(1.0 / nbParts_);
    }
    MeasureGain(h);
}

/// False: there is no need.
bool EnergyBalance::SlowDown(double h) {
    const bool isTooFast = HaveGivenTooMuch(h) || (gain_ > mostLeft_ && kinetic_ > allowed_);
    if (isTooFast) ScaleMotion();
    return isTooFast;
}

// Free swings

/// How hard joints pull the bodies of a free swing: half of F·M⁻¹F with their forces F, by accelerations in the step
/// before this one, or in this one.
double EnergyBalance::MeasurePulls(double h, bool isOver) const {
    double sum = 0.0;
    for (std::size_t i = 0; i < bodies_.size(); ++i) {
        const VEQDynPhysical& body = *bodies_[i];
        if (!body.GetInertia() || !body.GetWorld()) continue;
        VEQDynPhysical::PreviousState start = starts_[i].previous;
        const VEQDynTwist gained = 1.0 / h * (body.GetVelocity() - VEQDynTwist{start.velocity[0], start.velocity[1]});
        start.velocity[0] = (isOver ? gained.linear : starts_[i].acceleration[0]) - body.GetWorld()->GetGravity();
        start.velocity[1] = isOver ? gained.angular : starts_[i].acceleration[1];
        sum += ComputeKineticEnergy(body, start);
    }
    return sum;
}

/// The same of what hangs or stands still: as much carries a wagon along straight rails, where nothing swings.
double EnergyBalance::MeasurePullsAtRest() const {
    double sum = 0.0;
    for (const VEQDynPhysical* body : bodies_) {
        if (body->GetInertia() && body->GetWorld())
            sum += 0.5 * body->GetMass() * body->GetWorld()->GetGravity().SquareNorm();
    }
    return IsHeld() ? sum : 0.0;
}

/// What swings freely in steps of a length h keeps the sum of its energy and h²/24 F·M⁻¹F (E. Hairer, C. Lubich,
/// G. Wanner, 2006), so its energy comes and goes a little. Steps of another length would keep another sum from then
/// on, and whoever changes them in each swing would gain or lose some each time. So the difference is given back.
/// False: there is none.
bool EnergyBalance::KeepSumOfSteps(double h) {
    const double part = h / nbParts_;
    const auto isPushed = [](const VEQDynPhysical::Motion& start) {
        return start.appliedImpulse.force != VEQTYV3Vector() || start.appliedImpulse.torque != VEQTYV3Vector();
    };
    if (!KeepsSum() || bodies_.front()->lead.time == 0.0 || std::abs(part - formerPart_) <= rounding * part ||
        std::ranges::any_of(starts_, isPushed))
        return false;
    // Where something whips round, both may differ by a factor.
    const double pulls = std::sqrt(MeasurePulls(h, false) * MeasurePulls(h, true)) - MeasurePullsAtRest(),
                 missing = (formerPart_ * formerPart_ - part * part) / 12.0 * pulls;
    kinetic_ = MeasureBodies();
    if (!(std::abs(missing) < noticeable * kinetic_)) return false;
    allowed_ = kinetic_ + missing;
    ScaleMotion();
    return true;
}

/// Whether the bodies have the energy that longer parts would take from them, now and at the end of the step.
bool EnergyBalance::CanLengthen(double part, double h) const {
    constexpr double most = 0.1;  // share of it
    double atEnd = 0.0;
    for (std::size_t i = 0; i < bodies_.size(); ++i) {
        VEQDynPhysical::PreviousState state = starts_[i].previous;
        for (const int k : {0, 1})
            state.velocity[k] += h * starts_[i].acceleration[k];
        if (bodies_[i]->GetInertia()) atEnd += ComputeKineticEnergy(*bodies_[i], state);
    }
    return (part * part - formerPart_ * formerPart_) / 12.0 * MeasurePulls(h, false) <
           most * std::min(ofBodies_, atEnd);
}

/// Errors that have come with parts of one length do not all go with those of another one. So there are as many parts
/// as in the step before, unless far fewer would do. Where the sum of the steps is kept, clearly fewer are enough: what
/// goes round evenly must not change them in every step.
void EnergyBalance::NoteFreeSwing(double h, double longestPart, bool hasLoops) {
    constexpr double far = 8.0;    // with 2.0, one in ten fast slider-cranks gains or loses 5 % of its energy
    constexpr double clear = 4.0;  // twice what half as many parts need
    swingsFreely_ = true;
    if (starts_.empty()) return;
    formerPart_ = starts_.front().tautness.step;
    areLoops_ = hasLoops;
    const double nbFormer = formerPart_ > 0.0 ? std::round(h / formerPart_) : 1.0, need = h / longestPart,
                 nbWanted = std::exp2(std::ceil(std::log2(std::max(need, 1.0))));
    if (!(nbWanted < nbFormer) || IsRest(ofBodies_)) return AskForParts(nbWanted);
    const bool mayChange =
        KeepsSum() ? nbFormer > clear * need && CanLengthen(h / nbWanted, h) : nbFormer > far * nbWanted;
    AskForParts(mayChange ? nbWanted : nbFormer);
}

/// Without the springs whose energy is known and tells all that they do. Their loads have been summed up for how the
/// body stood before the step, or its last part.
VEQDynWrench EnergyBalance::GetOuterLoad(const VEQDynPhysical& body) const {
    VEQDynWrench load = body.GetAppliedForce(true);
    if (!knowsAllSprings_) return load;
    for (const auto& element : body.GetForceElements()) {
        if (!element->IsOfSpring()) continue;
        VEQDynWrench own{element->GetForce(), element->GetTorque()};
        const auto actuator = actuators_.find(element.Get());
        if (actuator != actuators_.end()) own = own - actuator->second;
        const VEQTYV3Vector arm =
            GetFormerPlace(body, element->GetApplicationPoint()) - VEQTYV3Point(body.GetPreviousState().comPosition);
        load = load - VEQDynWrench{own.force, own.torque + Cross(arm, own.force)};
    }
    return load;
}

void EnergyBalance::Begin(const VEQDynMSSimuIsland& island, const Others& others, double h) {
    island_ = &island;
    nbPartsAsked_ = 1;
    bodies_ = island.GetBodies();
    bodies_.insert(bodies_.end(), others.bodies.begin(), others.bodies.end());
    springs_.assign(others.springs.begin(), others.springs.end());
    knowsAllSprings_ = !others.springs.empty();
    actuators_.clear();
    for (VEQDynSpringBase* spring : others.springs) {
        if (!HasActuator(*spring)) continue;
        // The forces of one that is solved with the joints tell of nothing else.
        const auto own = spring->GetElasticJoint() ? std::array<VEQDynWrench, 2>() : spring->ComputeElasticLoads();
        for (const int side : {0, 1}) {
            const VEQDynForce& end = side == 0 ? spring->GetForceA() : spring->GetForceB();
            actuators_[&end] = VEQDynWrench{end.GetForce(), end.GetTorque()} - own[side];
        }
    }
    isKnown_ = std::ranges::none_of(bodies_, &VEQDynPhysical::IsInertiaIgnored);
    mayDivide_ = island.GetContacts().empty();  // they are known for the whole step
    starts_.resize(mayDivide_ || others.mayGoBack ? bodies_.size() : 0);
    for (std::size_t i = 0; i < starts_.size(); ++i) {
        // Written where it stays: to copy it there would take as long again.
        auto& start = *new (&starts_[i]) VEQDynPhysical::Motion(bodies_[i]->GetMotion());
        const VEQDynBodyState& state = bodies_[i]->GetState();
        start.previous = {
            start.turned, state.comPosition, {state.linearVelocity, state.angularVelocity}, state.comOrientation};
    }
    work_ = braked_ = 0.0;
    for (const VEQDynJoint* joint : island.GetJoints()) {
        // Only joints and springs tell all that they do to the bodies, and so does a hand that has to ask joints.
        const bool isJoint = joint->GetConstraintKind() == VEQDynConstraint::eJointKind;
        isKnown_ &= (isJoint || LeadsMechanism(*joint)) && !HasHostLoads(*joint);
        if (joint->motionIndex >= 0) continue;
        const VEQDynElasticJoint* spring = joint->AsElastic();
        if (spring && std::ranges::find(others.springs, &spring->GetElement()) == others.springs.end())
            springs_.push_back(&spring->GetElement());
    }
    // What tumbles on one of these comes by where its axis turns round at once, and would gain a little each time.
    const auto isKinked = [](const VEQDynSpringBase* spring) {
        return spring->GetSpringType() == eTorsionSpring &&
               static_cast<const VEQDynTorsionSpring*>(spring)->GetGeometry().isBetweenAxes;
    };
    constexpr double fastest = 3.0;  // radians of its swing in a step
    mostGain_ = std::ranges::any_of(springs_, isKinked) ? slight : noticeable;
    turns_.clear();
    tumbling_.clear();
    for (const VEQDynSpringBase* spring : springs_) {
        const bool isOnPart = spring->IsOnPartOfTurn();
        if (isOnPart) turns_.push_back({spring, spring->GetCountedTurn()});
        // Parts that cannot follow a spring would damp it less than a whole step does.
        const bool isTooFast = !knowsAllSprings_ && spring->MeasureLiveliness(h, HUGE_VAL).change > fastest;
        if (!isTooFast && (isOnPart || (!knowsAllSprings_ && isKinked(spring) && TurnsAside(*spring))))
            tumbling_.push_back(spring);
    }
    // Beams know what they store. Where some swing with the others, no error comes and goes.
    const auto knowsEnergy = [](const VEQDynSpringBase* spring) {
        const VEQDynElasticJoint* joint = spring->GetElasticJoint();
        return joint && joint->KnowsEnergy();
    };
    isEnergyKnown_ = std::ranges::any_of(springs_, knowsEnergy);
    if (isEnergyKnown_) mostGain_ = slight;
    // Equations follow springs so well that what is left is the work of a turn that has been lost count of, or of a
    // contact that has pushed throughout the step.
    mostLeft_ = isEnergyKnown_ ? slight : noticeable;
    if (knowsAllSprings_ && (!turns_.empty() || !mayDivide_)) mostGain_ = mostLeft_ = slight;
    BeginParts(h);
    ofBodies_ = MeasureBodies();
    FindTumbling();
    // Loads that follow a formula may grow within the step: steadily from nothing, by half of what they do at its
    // beginning, or from there on.
    growthOfLoads_ = others.hasFormulas ? 1.5 : 1.0;
    if (others.hasFormulas && ofBodies_ == 0.0) isKnown_ = false;
    // What springs set moving does not swing yet, so no error comes that would go again. What only turns back was fast
    // a step ago.
    if (std::max(ofBodies_, MeasureFormerMotion()) < slight * ofSprings_) mostGain_ = mostLeft_ = slight;
    hasRebounds_ = swingsFreely_ = false;
    mayGive_ = !island.GetContacts().empty() && springs_.empty();
    nbParts_ = 1;
    formerGain_ = HUGE_VAL;
    nbPartsForeseen_ = mayDivide_ ? CountParts(h) : 1;
    if (nbPartsForeseen_ > 1) mostGain_ = mostLeft_ = slight;
}

/// Two to some power, so that in each part nothing turns far on a spring whose axis turns, too. What matters is how
/// fast it may get, by the energy that it has: parts that grow and shrink with the speed would take a little each time.
int EnergyBalance::CountParts(double h) const {
    constexpr double negligible = 0.02;
    const double widestTurn = knowsAllSprings_ ? 0.1 : 0.025;  // equations follow it better
    double turn = 0.0;
    for (const VEQDynSpringBase* spring : tumbling_) {
        const VEQDynPhysical &a = spring->GetBodyA(), &b = spring->GetBodyB();
        if (!(h * (b.GetVelocity().angular - a.GetVelocity().angular).Norm() > negligible)) continue;
        double energy = spring->MeasureElasticEnergy(), response = 0.0;
        for (const VEQDynPhysical* body : {&a, &b}) {
            if (!IsMoved(*body) || !body->GetInertia()) continue;
            const VEQTYV3Vector inverse = body->GetInverseMoments();
            energy += 0.5 * Dot(body->GetVelocity().angular, body->ComputeSpin());
            response += (inverse.x + inverse.y + inverse.z) / 3.0;
        }
        turn = std::max(turn, h * std::sqrt(2.0 * energy * response));
    }
    return static_cast<int>(
        std::bit_ceil(static_cast<unsigned>(std::ceil(std::min<double>(mostParts, turn / widestTurn)))));
}

double EnergyBalance::MeasureBodies() const {
    double energy = 0.0;
    for (const VEQDynPhysical* body : bodies_)
        energy += body->ComputeKineticEnergy();
    return energy;
}

/// Before the last step.
double EnergyBalance::MeasureFormerMotion() const {
    double energy = 0.0;
    for (const VEQDynPhysical* body : bodies_)
        energy += body->GetInertia() ? ComputeKineticEnergy(*body, body->GetPreviousState()) : 0.0;
    return energy;
}

/// Of who moves with what tumbles on springs.
double EnergyBalance::MeasureTumbling() const {
    double energy = MeasureSprings();
    for (std::size_t i = 0; i < bodies_.size(); ++i)
        energy += tumbles_[i] ? bodies_[i]->ComputeKineticEnergy() : 0.0;
    return energy;
}

/// Each is so long. In the default mode bodies go by their speeds at the end of a part, so these belong to its middle.
/// There a spring has taken less, which matters where it is to tell a small gain from one that comes and goes, and
/// where steps cannot be taken in parts: a short swing would seem to gain in each, and lose its speed for that.
void EnergyBalance::BeginParts(double h) {
    length_ = h;
    const bool hasOnlySteps = !mayDivide_ && !isEnergyKnown_;
    lag_ = tumbling_.empty() && !hasOnlySteps ? 0.0 : lagOfSpeeds_ * h;
    ofSprings_ = MeasureSprings(false);
}

double EnergyBalance::MeasureSprings(bool isOver) const {
    double energy = 0.0;
    for (const VEQDynSpringBase* spring : springs_) {
        const VEQDynElasticJoint* joint = spring->GetElasticJoint();
        energy += joint ? joint->MeasureEnergy(isOver) : spring->MeasureElasticEnergy();
        if (lag_ > 0.0) energy -= lag_ * spring->MeasureElasticPower();
    }
    return energy;
}

/// Work from outside adds to what was there, so without it the gain only seems larger. Beside a fast wheel the sum does
/// not show what slower bodies gain.
bool EnergyBalance::HaveGained() const {
    if (!isKnown_) return false;
    if (nbParts_ > 1 || isEnergyKnown_ || hasRebounds_ || areOthersFaster_) return true;
    const double most = mayGive_ ? slight : std::min(mostGain_, mostLeft_);
    return !(MeasureBodies() + MeasureSprings() <= (1.0 + most) * (ofBodies_ + ofSprings_));
}

void EnergyBalance::AddWork(const VEQDynConstraint& joint, const VEQDynConstraintRow& row, double impulse) {
    using Role = VEQDynConstraintRow::Role;
    const bool isPassive =
        row.role == Role::eSprings || row.role == Role::eHolds || row.IsHardStop() || row.role == Role::eRubs;
    if (impulse == 0.0 || isPassive) return;
    const double work = joint.GetConstraintKind() == VEQDynConstraint::eKeyframeKind
                            ? MeasureWorkOnWay(*joint.GetCollidableA()->AsPhysical(), GetLoad(row, 0, impulse), length_)
                            : MeasureWork(joint.GetCollidableA(), GetLoad(row, 0, impulse)) +
                                  MeasureWork(joint.GetCollidableB(), GetLoad(row, 1, impulse));
    work_ += work;
    braked_ -= std::min(work, 0.0);
}

/// Surfaces with motors, wheels, what gives way like a spring and what throws back faster than it has been hit may push
/// the bodies. All other contacts can only take energy, although one that is solved with stiff springs may find too
/// large an impulse.
void EnergyBalance::AddWorkOfContacts(double h) {
    for (const VEQDynCollision* contact : island_->GetContacts()) {
        const bool mayPush = contact->HasReaction() || contact->GetRestitution() > 1.0 || FindContactForceLaw(*contact);
        if (!mayPush) continue;
        VEQDynWrench onA, onB;
        contact->GetReactionWrenches(onA, onB);
        const double work =
            MeasureWork(contact->GetCollidableA(), h * onA) + MeasureWork(contact->GetCollidableB(), h * onB);
        work_ += std::max(work, 0.0);
    }
}

/// As a share of what was there.
void EnergyBalance::MeasureGain(double h) {
    kinetic_ = allowed_ = inPlay_ = ofLoads_ = gain_ = 0.0;
    if (!HaveGained() || IsRest(MeasureBodies())) return;
    AddWorkOfContacts(h / nbParts_);
    const double ofSprings = MeasureSprings();
    double there = ofSprings_ + work_;
    const double lag = lagOfSpeeds_ * h / nbParts_,
                 lagAtBeginning = island_->formerPart > 0.0 ? lagOfSpeeds_ * island_->formerPart : lag;
    for (std::size_t i = 0; i < bodies_.size(); ++i) {
        const VEQDynPhysical& body = *bodies_[i];
        if (!body.GetInertia()) continue;
        VEQDynPhysical::PreviousState start = starts_.empty() ? body.GetPreviousState() : starts_[i].previous;
        const VEQDynTwist byKick = body.ComputeResponse(starts_.empty() ? body.GetKick() : starts_[i].kick);
        start.velocity[0] += byKick.linear;
        start.velocity[1] += byKick.angular;
        const VEQDynWrench load = growthOfLoads_ * (GetOuterLoad(body) - nbParts_ / h * body.GetKick());
        // A long step may take it from one end of a swing to the other, and it is slow at both.
        const double turn = std::max(h * std::max(start.velocity[1].Norm(), body.GetState().angularVelocity.Norm()),
                                     (body.GetTurned() - start.turned).Norm());
        const VEQTYV3Vector way = body.GetState().comPosition - start.comPosition;
        const bool isKnown = swingsFreely_ && (starts_[i].tautness.step > 0.0 || !body.tree);
        const double formerLag = isKnown ? lagOfSpeeds_ * starts_[i].tautness.step : lagAtBeginning;
        const double lagAtStart = !starts_.empty() && starts_[i].lead.time > 0.0 ? 0.0 : formerLag,
                     lagAtEnd = body.lead.time > 0.0 ? 0.0 : lag;
        double ofForce = Dot(load.force, way - lagAtEnd * body.GetVelocity().linear + lagAtStart * start.velocity[0]);
        if (!isEnergyKnown_ && !hasRebounds_) {
            const double most = std::abs(Dot(load.force, way));
            // Who is only put right, or carried along by what the host moves, has gone his way without any speed.
            ofLoads_ += 0.5 * h * Dot(load.force, start.velocity[0] + body.GetVelocity().linear) - most;
            ofForce = most;
        }
        there += ComputeKineticEnergy(body, start) + ofForce + load.torque.Norm() * turn;
        kinetic_ += body.ComputeKineticEnergy();
    }
    inPlay_ = there + braked_;
    allowed_ = std::max(there - ofSprings, 0.0);
    const double gained = kinetic_ + ofSprings - there;
    double most = inPlay_;
    if (gained > 0.0 && !tumbling_.empty()) {  // however fast all of them fall together
        const Momentum momentum = MeasureMomentum();
        if (momentum.mass > 0.0) most -= 0.5 / momentum.mass * momentum.linear.SquareNorm();
        if (areOthersFaster_) most = std::min(most, std::max(ofTumbling_, MeasureTumbling()));
    }
    if (most > 0.0) {
        gain_ = gained / most;
    } else if (hasRebounds_ && gained > 0.0) {
        gain_ = HUGE_VAL;
    }
}

/// Errors of joints come and go while something swings, but not with what it has given to others by then: a bridge
/// would throw its load higher than it has fallen. Nobody sees what throws it less far than it falls in a step, but a
/// rope that lies in its pulley would not set out if that were taken from it each time.
bool EnergyBalance::HaveGivenTooMuch(double h) {
    if (!mayGive_) return false;
    const double there = allowed_ + ofLoads_, gained = kinetic_ - there, most = slight * inPlay_;
    if (!(gained > most) || gained <= MeasureFall(h)) return false;
    const double given = std::min(MeasureGifts(h), gained);
    if (!(given > most)) return false;
    const double comesBack = std::min(gained - given, noticeable * inPlay_);
    allowed_ = std::min(allowed_, std::max(there, 0.0) + comesBack);
    return true;
}

/// Whether the bodies have no more energy than rounding errors give them. That comes and goes by any share in each
/// step.
bool EnergyBalance::IsRest(double kinetic) const {
    constexpr double slowest = 1e-10;  // metres a second: 3 mm a year
    double energy = 0.0;
    for (const VEQDynPhysical* body : bodies_) {
        const double speed = slowest * (body->GetWorld() ? body->GetWorld()->GetMetre() : 1.0);
        energy += 0.5 * body->GetMass() * speed * speed;
    }
    return kinetic <= energy;
}

/// The energy that all bodies get as they fall for a step.
double EnergyBalance::MeasureFall(double h) const {
    double energy = 0.0;
    for (const VEQDynPhysical* body : bodies_) {
        if (body->GetWorld()) energy += 0.5 * body->GetMass() * h * h * body->GetWorld()->GetGravity().SquareNorm();
    }
    return energy;
}

/// Work that moving bodies have done by contacts on all that have got faster by these. What joints tie together counts
/// as one.
double EnergyBalance::MeasureGifts(double h) const {
    for (std::size_t i = 0; i < bodies_.size(); ++i)
        bodies_[i]->solverIndex = static_cast<int>(i);
    const auto find = [&](const VEQDynCollidable* collidable) {
        const VEQDynPhysical* body = collidable->AsPhysical();
        const std::size_t i = body ? body->solverIndex : bodies_.size();
        return i < bodies_.size() && bodies_[i] == body ? body->solverIndex : -1;
    };
    DisjointSets groups(static_cast<int>(bodies_.size()));
    for (const VEQDynJoint* joint : island_->GetJoints()) {
        const int a = find(&joint->GetBodyA()), b = find(&joint->GetBodyB());
        if (a >= 0 && b >= 0) groups.Join(a, b);
    }
    std::vector<double> works(bodies_.size());
    for (const VEQDynCollision* contact : island_->GetContacts()) {
        const int a = find(contact->GetCollidableA()), b = find(contact->GetCollidableB());
        if (a < 0 || b < 0) continue;
        VEQDynWrench onA, onB;
        contact->GetReactionWrenches(onA, onB);
        works[groups.Find(a)] += MeasureWork(contact->GetCollidableA(), h * onA);
        works[groups.Find(b)] += MeasureWork(contact->GetCollidableB(), h * onB);
    }
    double sum = 0.0;
    for (const double work : works)
        sum += std::max(work, 0.0);
    return sum;
}

/// Of all bodies together; none where something holds them.
Momentum EnergyBalance::MeasureMomentum() const {
    Momentum sum;
    if (IsHeld()) return sum;
    for (const VEQDynPhysical* body : bodies_)
        sum += ::MeasureMomentum(*body);
    return sum;
}

/// Everything is as it was. Kicks belong to the first part, all other impulses are shared out among them.
void EnergyBalance::BeginAgain(double h) {
    work_ = braked_ = 0.0;
    nbPartsAsked_ = 1;
    for (std::size_t i = 0; i < bodies_.size(); ++i) {
        VEQDynPhysical& body = *bodies_[i];
        VEQDynPhysical::Motion start = starts_[i];
        start.appliedImpulse = 1.0 / nbParts_ * (start.appliedImpulse - start.kick);
        start.appliedImpulse += start.kick;
        body.SetMotion(start);
        body.ComputeDampingFactors(h / nbParts_);
    }
    loads_.Clear();
    for (VEQDynJoint* joint : island_->GetJoints()) {
        joint->Mend();
        if (VEQDynElasticJoint* spring = joint->AsElastic()) spring->GoBack();
    }
    for (const auto& [spring, start] : turns_)
        spring->SetCountedTurn(start);
    BeginParts(h / nbParts_);
}

void EnergyBalance::EndPart(double share) {
    for (VEQDynJoint* joint : island_->GetJoints()) {
        if (VEQDynElasticJoint* spring = joint->AsElastic()) spring->EndStep();
    }
    loads_.Add(share, island_->GetJoints() | std::views::filter(IsRigid));
    for (const Turn& turn : turns_)
        turn.spring->CountOn();
    for (VEQDynPhysical* body : bodies_)
        body->EndKick();
}

/// Visits all that pushes two bodies against each other: `visit(a, b, turnsOnly)`, with null for what does not move
/// with the island.
template <class Visit>
void EnergyBalance::ForEachTie(const Visit& visit) const {
    const auto getBody = [](const VEQDynCollidable* collidable) {
        const VEQDynPhysical* body = collidable ? collidable->AsPhysical() : nullptr;
        return body && IsMoved(*body) ? body : nullptr;
    };
    for (const VEQDynJoint* joint : island_->GetJoints()) {
        if (joint->isOff) continue;
        const VEQDynElasticJoint* spring = joint->AsElastic();
        visit(getBody(&joint->GetBodyA()), getBody(&joint->GetBodyB()),
              spring && spring->GetElement().GetSpringType() == eTorsionSpring);
    }
    for (const VEQDynSpringBase* spring : springs_)
        visit(getBody(&spring->GetBodyA()), getBody(&spring->GetBodyB()), spring->GetSpringType() == eTorsionSpring);
    for (VEQDynCollision* contact : island_->GetContacts()) {
        if (contact->GetRowMultipliers()[0] != 0.0)
            visit(getBody(contact->GetCollidableA()), getBody(contact->GetCollidableB()), false);
    }
}

/// By something that does not move with the island.
bool EnergyBalance::IsHeld() const {
    bool isHeld = false;
    ForEachTie([&](const VEQDynPhysical* a, const VEQDynPhysical* b, bool) { isHeld |= !a || !b; });
    return isHeld;
}

/// A body that stands still keeps others apart from what tumbles on springs, such as a fast wheel. Where nothing
/// tumbles, all of them count.
void EnergyBalance::FindTumbling() {
    tumbles_.assign(bodies_.size(), tumbling_.empty());
    areOthersFaster_ = false;
    if (tumbling_.empty()) return;
    constexpr double rounding = 1e-12;  // share of the energy
    const int n = static_cast<int>(bodies_.size());
    const auto find = [&](const VEQDynPhysical* body) {
        const bool stands = !body || (ofBodies_ > 0.0 && body->ComputeKineticEnergy() <= rounding * ofBodies_);
        return stands ? n : static_cast<int>(std::ranges::find(bodies_, body) - bodies_.begin());
    };
    DisjointSets groups(n + 1);
    ForEachTie([&](const VEQDynPhysical* a, const VEQDynPhysical* b, bool) {
        if (const int first = find(a), second = find(b); std::max(first, second) < n) groups.Join(first, second);
    });
    std::vector<char> tumble(n + 1);  // by group
    for (const VEQDynSpringBase* spring : tumbling_) {
        for (const VEQDynPhysical* body : {&spring->GetBodyA(), &spring->GetBodyB()})
            tumble[groups.Find(find(body))] = 1;
    }
    for (int i = 0; i < n; ++i)
        tumbles_[i] = tumble[groups.Find(i)];
    ofTumbling_ = MeasureTumbling();
    areOthersFaster_ = ofTumbling_ < noticeable * (ofBodies_ + ofSprings_);
}

/// Gives the bodies the energy that they are to have. Joints hold at any share of the speeds. What flies freely keeps
/// its momentum: only what its bodies do to each other changes. A torsion spring takes or gives none to where its
/// bodies fly.
void EnergyBalance::ScaleMotion() const {
    const int n = static_cast<int>(bodies_.size());  // also stands for what does not move
    const auto find = [&](const VEQDynPhysical* body) {
        return static_cast<int>(std::ranges::find(bodies_, body) - bodies_.begin());
    };
    DisjointSets groups;  // of bodies that push each other along
    groups.Reset(n + 1);
    ForEachTie([&](const VEQDynPhysical* a, const VEQDynPhysical* b, bool turnsOnly) {
        if (!turnsOnly) groups.Join(find(a), find(b));
    });
    const int held = groups.Find(n);
    std::vector<Momentum> momenta(n);
    double ofOthers = 0.0;
    for (int i = 0; i < n; ++i) {
        const int group = groups.Find(i);
        if (!tumbles_[i]) {
            ofOthers += bodies_[i]->ComputeKineticEnergy();
        } else if (group != held) {
            momenta[group] += ::MeasureMomentum(*bodies_[i]);
        }
    }
    Momentum turning;  // of all groups, each about its own centre
    for (const Momentum& momentum : momenta) {
        turning.angular += momentum.angular;
        turning.inertia += momentum.inertia;
    }
    VEQTYV3Vector turn = IsHeld() ? VEQTYV3Vector() : turning.GetTurn();
    if (!std::isfinite(turn.SquareNorm())) turn = {};  // they have no inertia about some axis
    double ofAll = ofOthers + 0.5 * Dot(turning.angular, turn);
    for (const Momentum& momentum : momenta) {
        if (momentum.mass > 0.0) ofAll += 0.5 / momentum.mass * momentum.linear.SquareNorm();
    }
    const double left = kinetic_ - ofAll;
    if (!(left > 0.0)) return;  // they move as one
    const double share = std::sqrt(std::max(allowed_ - ofAll, 0.0) / left);
    for (int i = 0; i < n; ++i) {
        if (!tumbles_[i]) continue;
        VEQDynPhysical& body = *bodies_[i];
        const VEQDynTwist velocity = body.GetVelocity();
        VEQTYV3Vector linear;
        if (const int group = groups.Find(i); group != held && momenta[group].mass > 0.0) {
            const Momentum& momentum = momenta[group];
            linear = 1.0 / momentum.mass * momentum.linear + Cross(turn, body.GetState().comPosition - momentum.center);
        }
        body.SetVelocity(linear + share * (velocity.linear - linear), turn + share * (velocity.angular - turn));
    }
}

/// The parts count as one step.
void EnergyBalance::End(double h) {
    if (nbParts_ > 1) loads_.Tell(island_->GetJoints() | std::views::filter(IsRigid));
    loads_.Clear();
    for (std::size_t i = 0; i < bodies_.size(); ++i) {
        VEQDynPhysical::Motion motion = bodies_[i]->GetMotion();
        motion.previous = starts_[i].previous;
        motion.acceleration[0] = 1.0 / h * (motion.state.linearVelocity - motion.previous.velocity[0]);
        motion.acceleration[1] = 1.0 / h * (motion.state.angularVelocity - motion.previous.velocity[1]);
        bodies_[i]->SetMotion(motion);
        bodies_[i]->ComputeDampingFactors(h);
    }
}
