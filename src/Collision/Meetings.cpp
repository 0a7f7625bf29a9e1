#include "Collision/Meetings.h"

#include <algorithm>
#include <cmath>
#include <functional>

#include "Collision/HeldPlaces.h"
#include "Collision/VEQDynNarrowPhase.h"
#include "Frame/UnitScaling.h"
#include "Frame/VEQDynDebugGlobals.h"
#include "Joint/Controllers/VEQDynKeyframeConstraint.h"
#include "Joint/JointPose.h"
#include "Joint/PairJoints.h"
#include "Joint/VEQDynJoint.h"
#include "Model/Contacts/ContactForceLaw.h"
#include "Model/Contacts/ContactMaterials.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Model/Controllers/LedBody.h"
#include "Model/LastWay.h"
#include "Model/Simulation.h"
#include "Model/VEQDynPhysical.h"
#include "Model/VEQDynWorld.h"
#include "Numerics/Integrators/FreeRotation.h"
#include "Support/Fetch.h"

namespace {

/// Rays, those of wheels, reach beyond their shape.
bool MayMeetOthers(const VEQDynCollidable& collidable) {
    return collidable.detectorIndex >= 0 && collidable.GetObjectType() == eRigidBody && collidable.GetShape() &&
           !collidable.IsOutsideWorld() && collidable.GetShape()->GetMetaData().GetNbRays() == 0;
}

/// What joints hold goes where they lead it. The hand that takes a loose body to a keyframe waits where that is
/// stopped.
bool IsLedByJoints(const VEQDynPhysical& body) {
    return body.tree || !std::ranges::all_of(body.constraints, IsHand);
}

/// Whether a motor or a hand leads it.
bool IsTakenAlong(const VEQDynPhysical& body) {
    const auto drives = [](const VEQDynConstraint* constraint) {  // motors between bodies, too
        return constraint->IsJoint() && static_cast<const VEQDynJoint*>(constraint)->IsDriving();
    };
    return body.GetMotionNotes().isDriven || IsLed(body) || std::ranges::any_of(body.constraints, drives);
}

bool IsLoose(const VEQDynPhysical& body) {
    return body.IsActive() && body.GetInertia() && !IsLedByJoints(body);
}

/// Half thicknesses that one may sink into another one before anybody sees it.
constexpr double farToSee = 0.02;
/// The same for what joints hold: it costs more to get it out.
constexpr double farToSeeOfJointed = 0.05;
/// The same for whoever lies on one of his sides.
constexpr double shallowOnSide = 0.01;
/// So many bodies that touch each other get apart in less than a millisecond. Of larger heaps hosts see less, and pay
/// for every step: there only those do who have gone so many half thicknesses, and others are left to their contacts.
constexpr int mostInHeap = 250;
constexpr double farInLargeHeap = 0.1;
/// Times as deep as before: too little to do anything about it.
constexpr double slightlyDeeper = 1.5;

/// Half thickness of a body that may pass another one. Nobody knows how thick the walls of a mesh are that is not
/// convex: the other one may not pass them, either. What is fixed does not tell how thick it is.
double GetHalfWall(const VEQDynCollidable& body, const VEQDynCollidable& other) {
    const bool mayBeHollow = !other.IsFixed() && body.GetShape()->GetKind() == eMesh && !body.GetShape()->IsConvex();
    return mayBeHollow ? std::min(body.GetHalfThickness(), other.GetHalfThickness()) : body.GetHalfThickness();
}

/// Of the thinner one of two that can move.
double GetThinner(const VEQDynCollidable& a, const VEQDynCollidable& b) {
    return b.IsFixed() ? GetHalfWall(a, b) : std::min(a.GetHalfThickness(), b.GetHalfThickness());
}

/// So far two thrown ones may go beside each other, and neither has passed the other one: rain falls together.
double GetFarToPass(const VEQDynPhysical& a, const VEQDynPhysical& b) {
    const bool isAnyFar = HasGoneFar(a) || HasGoneFar(b);
    return isAnyFar ? GetThinner(a, b) : std::max(GetHalfWall(a, b), GetHalfWall(b, a));
}

/// Half the shortest side of all of a body: one sees less of how deep it is in others than of the thickness of its
/// parts. Nobody passes them meanwhile.
double GetHalfSide(const VEQDynCollidable& body) {
    const double thickness = body.GetHalfThickness();
    if (!body.GetShape() || body.GetShape()->GetKind() != eCompound) return thickness;
    const VEQDynAABB& whole = static_cast<const VEQDynCompound&>(*body.GetShape()).GetPartBoxes().GetWhole();
    const VEQTYV3Vector size = body.GetScaleDistance() * (whole.max - whole.min);
    return std::clamp(0.5 * std::min({size.x, size.y, size.z}), thickness, farToMeet / farToSee * thickness);
}

/// Of the one with the shorter side of two that can move.
double GetShorterSide(const VEQDynCollidable& a, const VEQDynCollidable& b) {
    return b.IsFixed() ? GetHalfSide(a) : std::min(GetHalfSide(a), GetHalfSide(b));
}

/// The same as for those that pass, where nobody sees that they have got into each other.
double GetFarToSee(const VEQDynPhysical& a, const VEQDynPhysical& b, double share) {
    const bool isAnyFar = HasGoneFar(a) || HasGoneFar(b);
    return share * (isAnyFar ? GetShorterSide(a, b) : std::max(GetHalfSide(a), GetHalfSide(b)));
}

bool HaveStayedBeside(const VEQDynPhysical& a, const VEQDynPhysical& b, double far) {
    const VEQTYV3Vector way = GetLastWay(a) - (b.IsActive() ? GetLastWay(b) : VEQTYV3Vector());
    const double ofEnds = MeasureLastWayOfEnds(a) + (b.IsActive() ? MeasureLastWayOfEnds(b) : 0.0);
    return way.Norm() + ofEnds < far;
}

/// Whether one of two bodies presses the other one, of a small part of its mass, far harder than that lies on it.
bool PressesFarLighter(const VEQDynCollision& contact) {
    constexpr double many = 10.0;
    const VEQDynPhysical &a = *contact.GetCollidableA()->AsPhysical(), &b = *contact.GetCollidableB()->AsPhysical();
    const auto [heavy, light] = std::minmax(a.GetState().inverseMass, b.GetState().inverseMass);
    const double gravity = a.GetWorld() ? a.GetWorld()->GetGravity().Norm() : 0.0;
    return light > many * heavy && light * contact.GetRowMultipliers()[0] > many * gravity;
}

/// Diagonal of a box around the shape, also of one that is not convex; 0 for an unbounded one. In the host's units.
double MeasureSize(const VEQDynShape& shape) {
    VEQDynAABB box;
    shape.ComputeAABB(VEQTYVTransformation(), box);
    const double diagonal = (box.max - box.min).Norm();
    return box.IsEmpty() || !std::isfinite(diagonal) ? 0.0 : diagonal;
}

/// Whoever is deep in a surface may leave it on the wrong side.
bool IsSolid(const VEQDynShape& shape) {
    return shape.IsConvex() || shape.GetKind() == ePlane;
}

/// Likewise of all that a compound is made of.
bool HasSolidParts(const VEQDynShape& shape) {
    if (shape.GetKind() != eCompound) return IsSolid(shape);
    const auto& compound = static_cast<const VEQDynCompound&>(shape);
    for (int i = 0; i < compound.GetNbParts(); ++i) {
        const VEQDynShape* part = compound.GetPart(i)->shape.Get();
        if (part && !HasSolidParts(*part)) return false;
    }
    return true;
}

/// Whether a body has gone straight on over a side of the ground, and not turned.
bool GlidesAlong(const VEQDynPhysical& body, const VEQTYV3Vector& normal) {
    constexpr double little = 0.01;  // of its way
    const VEQTYV3Vector way = GetLastWay(body);
    return std::abs(Dot(way, normal)) + MeasureLastWayOfEnds(body) < little * way.Norm();
}

/// As much of a change as a load has made, and contacts have not taken up again.
VEQTYV3Vector FindPart(const VEQTYV3Vector& change, const VEQTYV3Vector& byLoad) {
    const double square = byLoad.SquareNorm();
    return square > 0.0 ? std::clamp(Dot(change, byLoad) / square, 0.0, 1.0) * byLoad : VEQTYV3Vector();
}

/// What springs have given to one body they have taken from another.
VEQDynWrench GetLoadOfFlight(const VEQDynPhysical& body) {
    return body.GetMotionNotes().springForces == 0.0 ? body.GetStepForce()
                                                     : body.GetAppliedForce(true) - body.GetAppliedForce(false);
}

/// Of a body on such a way, for small ones.
struct AlongWay {
    AlongWay(const VEQDynPhysical& body, const VEQDynTwist& way) {
        const VEQTYV3Vector spin = body.ComputeSpin(way.angular, body.GetState().principalAxes);
        square = body.GetMass() * way.linear.SquareNorm() + Dot(spin, way.angular);
        speed = body.GetMass() * Dot(way.linear, body.GetVelocity().linear) + Dot(spin, body.GetVelocity().angular);
    }
    double square;  // of the way, times the mass
    double speed;   // along it, likewise
};

/// Also the power of a load at such a speed.
double ComputeWork(const VEQDynWrench& load, const VEQDynTwist& way) {
    return Dot(load.force, way.linear) + Dot(load.torque, way.angular);
}

/// How loads have made bodies faster. Whoever gets higher again, but not back in time, was slower by as much as that
/// takes.
struct Fall {
    /// In which the loads have given such an energy; at most since the bodies have begun to fall.
    double FindTime(double energy) const {
        if (!(energy > 0.0) || !(power > 0.0)) return 0.0;
        return (power - std::sqrt(std::max(power * power - 2.0 * square * energy, 0.0))) / square;
    }
    double power = 0.0, square = 0.0;
};

/// Of a single body. Ground that stands fast leaves it only the way that it goes, and takes the other momentum. What
/// moves does not take any by itself: then only what loads have given the body is taken from it.
struct OwnFall : Fall {
    OwnFall(const VEQDynPhysical& body, const VEQDynWrench& load, const VEQDynTwist& way, bool isOnFixed)
        : acceleration(body.ComputeResponse(load)) {
        if (isOnFixed) {
            const double along = AlongWay(body, way).square;
            acceleration = along > 0.0 ? ComputeWork(load, way) / along * way : VEQDynTwist();
        }
        const AlongWay fall(body, acceleration);
        power = fall.speed;
        square = fall.square;
    }
    VEQDynTwist acceleration;
};

/// Puts a body back to where it was at that share of the last step, as fast as it was there. Who has been hit had his
/// new speed at once, and what springs have given to one body they have taken from another. All other loads take time:
/// whoever is stopped again and again would gain the speed of whole steps while he hardly falls. What gets higher
/// against loads that contacts have taken up has that from its speed.
void GoBack(VEQDynPhysical& body, const VEQTYVTransformation& placement, double time, double h, bool isOnFixed) {
    const VEQDynPhysical::PreviousState& former = body.GetPreviousState();
    const VEQDynWrench load = GetLoadOfFlight(body);
    const VEQTYV3Vector velocity = body.GetState().linearVelocity, spin = body.ComputeSpin(),
                        formerSpin = body.ComputeSpin(former.velocity[1], former.comOrientation.GetMatrix()),
                        later = FindPart(velocity - former.velocity[0], h * body.GetState().inverseMass * load.force),
                        laterSpin = FindPart(spin - formerSpin, h * load.torque),
                        taken = load.force - body.GetMass() / h * later, end = body.GetState().comPosition;
    body.CountTurn((time - 1.0) * (body.GetTurned() - former.turned));
    body.TakeOverMotion(placement, {}, 0.0);
    body.SetVelocity(velocity - (1.0 - time) * later,
                     body.GetState().worldInverseInertia * (spin - (1.0 - time) * laterSpin));
    const OwnFall fall(body, {taken, {}}, body.GetVelocity(), isOnFixed);
    const VEQDynTwist slower =
        body.GetVelocity() - fall.FindTime(-Dot(taken, body.GetState().comPosition - end)) * fall.acceleration;
    body.SetVelocity(slower.linear, slower.angular);
}

/// Who takes a body to a keyframe has to know why it has not got there.
void TellHand(VEQDynPhysical& body, const VEQTYV3Vector& back) {
    for (VEQDynConstraint* constraint : body.constraints) {
        if (IsHand(constraint)) static_cast<VEQDynKeyframeConstraint&>(*constraint).WaitForBlow(back);
    }
}

}  // namespace

/// Two bodies on their ways. Lengths are those of the host, times shares of the step.
class VEQDynCollisionDetection::Meetings::Encounter {
public:
    Encounter(VEQDynCollisionDetection& detector, VEQDynNarrowPhase& narrowPhase, const Traveller& a,
              const Traveller& b, bool areThrown, Notes& notes)
        : detector_(detector),
          factory_(detector.solver_.GetFactory()),
          narrowPhase_(narrowPhase),
          a_(*a.collidable->AsPhysical()),
          b_(*b.collidable),
          wayOfA_(*a.way),
          wayOfB_(*b.way),
          areThrown_(areThrown),
          areDriven_(a.isDriven || b.isDriven),
          arePressed_(!a.IsFree() && !b.IsFree()),
          found_(notes.found),
          onSide_(notes.onSide),
          gaps_(notes.gaps),
          formerDepths_(notes.formerDepths) {
        size_ = a.size > 0.0 && b.size > 0.0 ? std::min(a.size, b.size) : std::max(a.size, b.size);
        thickness_ = FromImplDistance(factory_, GetThinner(a_, b_));
        narrowPhase_.BeginPair(nullptr, 0, 0, {}, nullptr);
        narrowPhase_.SetBodies(a_, b_, detector.solver_.GetStep());
    }

    /// When the two have met, if one has then gone on into the other; else the latest time.
    double FindTime(double latest) {
        fastest_ = FromImplDistance(factory_, BodyWay::GetFastest(wayOfA_, wayOfB_));
        if (!(size_ > 0.0) || !(fastest_ > 0.0) || !std::isfinite(fastest_) || AreHarmless()) return latest;
        if (AreOutOfReach() || AreStillBeside()) return latest;
        slack_ = GetSlack();
        const double touch = FindTouch(latest);
        if (touch == latest) return latest;
        areHeld_ = touch == 0.0 && wayOfA_.GetEnd() == 1.0 && wayOfB_.GetEnd() == 1.0;
        const double atTouch = MeasureDepth(touch);
        if (!areDriven_ && SlideOn(touch)) return latest;
        if (!areThrown_ && areHeld_ && std::isfinite(atTouch) && GetDeepest() > 0.0) slack_ = GetDeepest();
        // Who turns about a place that a contact holds would hang in the air if he were stopped there at once.
        if (areThrown_ && areHeld_ && AreSolid()) slack_ = std::max(slack_, 0.5 * GetPassable());
        const double most = std::max(atTouch, 0.0) + 2.0 * slack_;
        const double met = FindDeeper(touch, latest, most);
        return met < latest && (!areThrown_ || arePressed_) && StayInEachOther(met) ? latest : met;
    }

    /// In implementation units.
    struct Overlap {
        VEQTYV3Vector normal;  // towards A
        VEQTYV3Point point;
        double depth;  // more than the next step may find
    };
    /// Where one is deeper in the other one in the end than the next step may find it.
    std::optional<Overlap> FindOverlap(bool isAny = false) {
        if (!(size_ > 0.0) || AreHarmless() || AreClearlyApart(1.0, 0.0) || !(MeasureDepth(1.0, !isAny) > 0.0))
            return {};
        const VEQDynCDContact& last = found_[deepestThatPushes_];
        const double depth = ToImplDistance(factory_, last.depth - GetKept());
        if (!(depth > 0.0)) return {};
        return Overlap{last.normal, ToImplDistanceVector(factory_, last.point), depth};
    }

    /// So deep they may stay. Who lands on a side goes on to touch with all of it, although the blow leaves him turning
    /// a little: so piles stand on which boxes are dropped. Balls hand on a blow the better, the less deep they are.
    double GetKept() const {
        constexpr double ofBall = 1e-5;
        const bool isAnyBall = a_.GetShape()->GetKind() == eSphere || b_.GetShape()->GetKind() == eSphere;
        return isAnyBall ? ofBall * size_ : std::max(GetSlack(), GetShallowOnSide());
    }

    /// Where the two are nearest to each other at some time: from B towards A. Zero where they are not that near.
    struct Side {
        VEQTYV3Vector normal;
        double depth = 0.0;
    };
    Side FindSide(double time, double reach) {
        return FindSide(Place(a_, wayOfA_, time), Place(b_, wayOfB_, time), reach);
    }
    Side FindSide(const VEQDynNarrowPhase::Operand& a, const VEQDynNarrowPhase::Operand& b, double reach) {
        onSide_.clear();
        narrowPhase_.ComputePair(a, b, &onSide_);
        if (!onSide_.empty()) {
            const VEQDynCDContact& deepest = FindDeepest(onSide_);
            return {deepest.normal, deepest.depth};
        }
        const VEQDynNarrowPhase::Gap gap = narrowPhase_.MeasureGap(a, b, reach);
        return gap.distance < reach ? Side{gap.normal, -gap.distance} : Side{};
    }

    /// When two that joints hold have met, if they have come deeper into each other than the next step may find them,
    /// or through; else 1. Those whom the step has missed, although they were that near when it began, or had gone back
    /// for a blow, get a little deeper: they would meet there again and again. Where joints link several bodies, these
    /// have stood a little beside the ways on which we look back.
    double FindMeetingOfMechanisms(bool mayHavePassed, bool haveTouched, bool haveLinks, bool haveMissed) {
        fastest_ = FromImplDistance(factory_, BodyWay::GetFastest(wayOfA_, wayOfB_));
        if (!(size_ > 0.0) || !(fastest_ > 0.0) || !std::isfinite(fastest_) || AreOutOfReach()) return 1.0;
        constexpr double slight = 0.01;  // of what may stay, or those who come behind take them for pressed together
        slack_ = slight * GetKept();
        if (!mayHavePassed && !AreDeeper(1.0, 2.0 * slack_)) return 1.0;
        double touch = FindTouch(1.0);
        if (haveTouched) {  // their contacts hold those who go on together, until one is stopped
            const double deepest = std::max(GetDeepest(), slightlyDeeper * MeasureDepth(0.0));
            if (FindDeeper(touch, 1.0, deepest) == 1.0) return 1.0;
            const double stopped = std::min(wayOfA_.GetEnd(), wayOfB_.GetEnd());
            if (stopped < 1.0) touch = std::max(touch, stopped);
        }
        if (touch == 1.0) return 1.0;
        const double missed = std::max(0.5 * GetKept(), haveLinks ? GetSlack() : 0.0);
        if (!haveTouched && (haveMissed || AreNearer(0.0, missed))) slack_ = missed;
        return FindDeeper(touch, 1.0, std::max(MeasureDepth(touch), 0.0) + 2.0 * slack_);
    }

    /// All places where they are in each other on that side, or nearly, as if they had come so much nearer: to turn out
    /// of one must not lead into the next one.
    template <class Visit>
    void VisitPlaces(const VEQTYV3Vector& normal, double nearer, const Visit& visit) {
        constexpr double sameSide = 0.7;  // cosine
        VEQDynNarrowPhase::Operand a = Place(a_, wayOfA_, 1.0);
        const VEQDynNarrowPhase::Operand b = Place(b_, wayOfB_, 1.0);
        const auto counts = [&](const VEQDynCDContact& contact) {
            return Dot(contact.normal, normal) > sameSide && Pushes(contact);
        };
        const auto find = [&](double way) {  // returns how deep they are there
            found_.clear();
            a.placement = {a.placement.GetVector() - way * normal, a.placement.GetMatrix()};
            narrowPhase_.ComputePair(a, b, &found_);
            a.placement = {a.placement.GetVector() + way * normal, a.placement.GetMatrix()};
            std::erase_if(found_, [&](const VEQDynCDContact& contact) { return !counts(contact); });
            for (VEQDynCDContact& contact : found_)
                contact.depth -= way * Dot(contact.normal, normal);
            return found_.empty() ? -HUGE_VAL : FindDeepest().depth;
        };
        constexpr double nearly = 0.9;
        const double deepest = find(0.0);
        if (find(nearer) < nearly * deepest) find(0.0);  // so much nearer, it may be through a thin thing
        for (const VEQDynCDContact& contact : found_)
            visit(contact);
    }

    /// Finds the places where they touch, as they stand now. If they have come in nowhere deeper than the next step may
    /// find them, only those are held whom others push there. Whom loads press together may be as deep as that takes
    /// them: they would come back in each step, and be thrown apart by that.
    void FindHold(const HeldPlaces& places, int a, int b, bool arePushed, Meetings::Hold& hold) {
        if (!(size_ > 0.0)) return;
        VEQDynNarrowPhase::Operand now[] = {
            VEQDynNarrowPhase::Place(a_, FromImplTransformation(factory_, places.GetPlacement(a))),
            VEQDynNarrowPhase::Place(b_, FromImplTransformation(factory_, places.GetPlacement(b)))};
        VEQTYV3Vector push = places.FindPush(a, b);  // there they have to stay in touch
        double nearer = GetShallowOnSide();
        if (push != VEQTYV3Vector()) {  // round ones may have gone too far, since their sides turn on the way
            const VEQDynNarrowPhase::Gap gap = narrowPhase_.MeasureGap(now[0], now[1], size_);
            if (gap.normal != VEQTYV3Vector()) push = gap.normal, nearer += gap.distance;
        } else if (MayBeClearlyApart() &&
                   AreApartAlong(places.GetCentre(a) - places.GetCentre(b), now[0], now[1], 0.0)) {
            return;
        }
        const double kept = hold.areLoaded ? std::max(GetKept(), GetDeepest()) : GetKept();
        now[0].placement = {now[0].placement.GetVector() - nearer * push, now[0].placement.GetMatrix()};
        FindContacts(now[0], now[1]);
        if (push == VEQTYV3Vector()) detector_.KeepSearch(a_, b_, now[0].placement, now[1].placement, found_);
        now[0].placement = {now[0].placement.GetVector() + nearer * push, now[0].placement.GetMatrix()};
        for (VEQDynCDContact& contact : found_)
            contact.depth -= nearer * Dot(contact.normal, push);
        const auto isWrong = [&](const VEQDynCDContact& contact) {
            return (push == VEQTYV3Vector() && !(contact.depth > 0.0)) || !Pushes(contact);
        };
        std::erase_if(found_, isWrong);
        FindFormerDepths(now[0], now[1]);
        bool areDeep = false, areApart = push != VEQTYV3Vector();
        for (std::size_t i = 0; i < found_.size(); ++i) {
            formerDepths_[i] = std::max(kept, formerDepths_[i]);
            areDeep |= found_[i].depth > slightlyDeeper * formerDepths_[i];
            areApart &= !(found_[i].depth > 0.0);
        }
        if (!areDeep && !arePushed) return;
        for (std::size_t i = 0; i < found_.size(); ++i) {
            const VEQDynCDContact& contact = found_[i];
            // Who goes along with the other one stays as deep as he has come by himself: a blow goes on between them.
            const double former = MeasureDepth(contact, now[0], now[1], 0.0),
                         byItself = MeasureDepth(contact, now[0], now[1], 1.0);
            const bool goAlong = former > -kept && byItself > -kept && byItself < kept;
            hold.places.push_back({ToImplDistanceVector(factory_, contact.point - contact.depth * contact.normal),
                                   ToImplDistanceVector(factory_, contact.point), contact.normal,
                                   ToImplDistance(factory_, goAlong ? std::max(byItself, 0.0) : formerDepths_[i])});
        }
        hold.isNew = true;
        hold.goesOn = areDeep || areApart || places.HaveParted(a, b);
    }

private:
    /// Of a compound; of others, the whole.
    struct Part {
        const VEQDynShape* shape;
        VEQTYVTransformation placement{};  // in the body
    };
    /// Depth of those who have just met, as a share of the smaller diameter, and at most as one of a sheet's half
    /// thickness.
    static constexpr double meeting = 0.001, shallow = 0.1;
    double GetSlack() const {
        const double slack = meeting * size_;
        return thickness_ > 0.0 ? std::min(slack, shallow * thickness_)
                                : slack;  // a point sinks in as deep as it wants
    }
    double GetShallowOnSide() const { return shallowOnSide * FromImplDistance(factory_, GetShorterSide(a_, b_)); }
    /// The contacts of the step hold those who have touched before, and let nobody deeper.
    double GetDeepest() const {
        return FromImplDistance(factory_, VEQDynCollision::MeasureDeepest(a_, b_, detector_.solver_.GetStep()));
    }

    /// Of the thicker one. Who gets no deeper into the other one is found by the next step: the middle of neither has
    /// gone through.
    double GetHalfThickness() const {
        return FromImplDistance(factory_, std::max(a_.GetHalfThickness(), b_.GetHalfThickness()));
    }

    VEQDynNarrowPhase::Operand Place(const VEQDynCollidable& collidable, const BodyWay& way, double time) const {
        return VEQDynNarrowPhase::Place(collidable, FromImplTransformation(factory_, way.GetPlacement(time)));
    }

    static Part GetPart(const VEQDynCollidable& collidable, int part) {
        if (part < 0) {
            const VEQDynNarrowPhase::Operand whole = VEQDynNarrowPhase::Place(collidable, {});
            return {whole.shape, whole.placement};
        }
        const auto& compound = static_cast<const VEQDynCompound&>(*collidable.GetShape());
        return {compound.GetPart(part)->shape.Get(), compound.GetPart(part)->placement};
    }
    VEQDynNarrowPhase::Operand Place(const Part& part, const BodyWay& way, double time) const {
        return {part.shape, FromImplTransformation(factory_, way.GetPlacement(time)) * part.placement};
    }

    bool AreSolid() const { return HasSolidParts(*a_.GetShape()) && HasSolidParts(*b_.GetShape()); }

    /// Whether thrown ones never come near each other.
    bool AreHarmless() const {
        if (!areThrown_ || wayOfA_.GetEnd() != wayOfB_.GetEnd()) return false;
        const VEQTYV3Vector start = wayOfA_.GetCentre(0.0) - wayOfB_.GetCentre(0.0),
                            way = wayOfA_.GetCentre(1.0) - wayOfB_.GetCentre(1.0) - start;
        const double reachOfA = wayOfA_.GetReach(), reachOfB = wayOfB_.GetReach();
        const double nearest = std::clamp(-Dot(start, way) / way.SquareNorm(), 0.0, 1.0);
        return reachOfA > 0.0 && reachOfB > 0.0 && (start + nearest * way).Norm() > reachOfA + reachOfB;
    }

    /// Whether the way is too short to bring them together from where they have begun.
    bool AreOutOfReach() const {
        const double reachOfA = wayOfA_.GetReach(), reachOfB = wayOfB_.GetReach();
        return reachOfA > 0.0 && reachOfB > 0.0 &&
               (wayOfA_.GetCentre(0.0) - wayOfB_.GetCentre(0.0)).Norm() >
                   reachOfA + reachOfB + ToImplDistance(factory_, fastest_);
    }

    /// Whether one is never through the other, nor deeper than the next step may find them. Between two looks nobody
    /// gets from one side to the other one.
    bool AreStillBeside() {
        if (areThrown_) return false;
        const double deepest = areDriven_ ? GetShallow() : 0.5 * thickness_;
        if (!(deepest > 0.0)) return false;
        if (fastest_ <= deepest) return true;
        constexpr double mostLooks = 6.0;  // more cost as much as to find out when they touch
        const double nbLooks = fastest_ > thickness_ ? std::ceil(fastest_ / (thickness_ - deepest)) : 1.0;
        if (nbLooks > mostLooks) return false;
        for (double look = nbLooks; look > 0.0; --look) {
            if (AreDeeper(look / nbLooks, deepest)) return false;
        }
        return true;
    }
    bool AreNearer(double time, double distance) {
        return narrowPhase_.MeasureGap(Place(a_, wayOfA_, time), Place(b_, wayOfB_, time), distance).distance <
               distance;
    }
    bool AreDeeper(double time, double depth) { return !AreClearlyApart(time, -depth) && MeasureDepth(time) > depth; }

    static const VEQDynCDContact& FindDeepest(const std::vector<VEQDynCDContact>& contacts) {
        return *std::ranges::max_element(contacts, {}, &VEQDynCDContact::depth);
    }
    const VEQDynCDContact& FindDeepest() const { return FindDeepest(found_); }

    /// Whether a plane across the line between their centres has such a gap on both sides; negative: so much of them
    /// may reach across it.
    bool AreClearlyApart(double time, double gap) const {
        return MayBeClearlyApart() && AreApartAlong(wayOfA_.GetCentre(time) - wayOfB_.GetCentre(time),
                                                    Place(a_, wayOfA_, time), Place(b_, wayOfB_, time), gap);
    }
    bool MayBeClearlyApart() const {
        return a_.GetShape()->IsConvex() && b_.GetShape()->IsConvex() && wayOfB_.GetReach() > 0.0;
    }
    static bool AreApartAlong(const VEQTYV3Vector& line, const VEQDynNarrowPhase::Operand& a,
                              const VEQDynNarrowPhase::Operand& b, double gap) {
        const double length = line.Norm();
        return length > 0.0 && MeasureGapAlong(line / length, a, b) >= gap;
    }

    /// When they first touch. While a plane lies between them, only what goes across it brings them together.
    double FindTouch(double latest) { return FindTouch(latest, GetPart(a_, -1), GetPart(b_, -1)); }
    double FindTouch(double latest, const Part& a, const Part& b) {
        constexpr int mostLooks = 200;
        constexpr double precision = 0.01;
        double time = 0.0;
        for (int i = 0; i < mostLooks && time < latest; ++i) {
            gaps_.clear();
            const double reach = (latest - time) * fastest_ + slack_;
            const VEQDynNarrowPhase::Gap nearest =
                narrowPhase_.MeasureGap(Place(a, wayOfA_, time), Place(b, wayOfB_, time), reach, &gaps_);
            if (nearest.distance <= precision * slack_) return time;
            double free = latest - time;
            for (const VEQDynNarrowPhase::Gap& gap : gaps_) {
                if (gap.distance < free * fastest_) free = std::min(free, FindFreeTime(gap, time));
            }
            time += free;
        }
        return std::min(time, latest);
    }

    /// How long they surely need from there to close a gap.
    double FindFreeTime(const VEQDynNarrowPhase::Gap& gap, double from) const {
        const double left = 1.0 - from;
        const auto measureApproach = [&](double time) {
            if (!gap.isBetween) return time * fastest_;
            return time * FromImplDistance(factory_, wayOfA_.GetFastest(-gap.normal, from, from + time) +
                                                         wayOfB_.GetFastest(gap.normal, from, from + time));
        };
        const double approach = measureApproach(left);
        if (approach <= gap.distance) return left;
        constexpr double precise = 1.5;
        double free = left * gap.distance / approach, tooLong = left;  // speeds are lower at first
        while (free > 0.0 && tooLong > precise * free) {
            const double between = std::sqrt(tooLong * free);
            (measureApproach(between) > gap.distance ? tooLong : free) = between;
        }
        return free;
    }

    /// When they are nearly that deep in each other, if they get deeper; else the latest time.
    double FindDeeper(double touch, double latest, double most) {
        constexpr double mostLooks = 200.0;
        const double longest =
            std::max(0.5 * FromImplDistance(factory_, GetHalfWall(a_, b_)) / fastest_, 1.0 / mostLooks);
        double step = slack_ / fastest_;
        for (double before = touch; before < latest; step = std::min(2.0 * step, longest)) {
            const double after = std::min(before + step, latest);
            if (MayBeDeeper(after, most) && MeasureDepth(after) > most) return Divide(before, after, most - slack_);
            before = after;
        }
        return latest;
    }

    /// The time between two others when they are about that deep in each other.
    double Divide(double before, double after, double depth) {
        constexpr int nbHalves = 8;
        constexpr double near = 0.1;
        for (int i = 0; i < nbHalves; ++i) {
            const double between = 0.5 * (before + after), depthThere = MeasureDepth(between);
            (depthThere > depth ? after : before) = between;
            if (depthThere > depth && depthThere < depth + near * slack_) break;
        }
        return after;
    }

    /// By how much farther the places that touch at one time are from each other at another one.
    double MeasureParting(const VEQDynCDContact& contact, double time, double otherTime) const {
        const VEQTYV3Point point = ToImplDistanceVector(factory_, contact.point);
        double apart = 0.0;
        for (const auto& [way, side] : {std::pair(&wayOfA_, 1.0), std::pair(&wayOfB_, -1.0)}) {
            // A ball looks the same however it turns.
            const bool isBall = (way == &wayOfA_ ? a_.GetShape() : b_.GetShape())->GetKind() == eSphere;
            const VEQTYV3Vector moved =
                isBall ? way->GetPlacement(otherTime).GetVector() - way->GetPlacement(time).GetVector()
                       : way->GetPlacement(otherTime) * (way->GetPlacement(time).Inverse() * point) - point;
            apart += side * Dot(moved, contact.normal);
        }
        return apart;
    }

    /// How deep two places that touch now have been in each other at some time.
    double MeasureDepth(const VEQDynCDContact& contact, const VEQDynNarrowPhase::Operand& a,
                        const VEQDynNarrowPhase::Operand& b, double time) const {
        const VEQTYV3Point onA = contact.point - contact.depth * contact.normal, onB = contact.point;
        const VEQTYV3Point formerOnA = Place(a_, wayOfA_, time).placement * (a.placement.Inverse() * onA),
                           formerOnB = Place(b_, wayOfB_, time).placement * (b.placement.Inverse() * onB);
        return Dot(formerOnB - formerOnA, contact.normal);
    }

    /// Of all places where they touch now. Who has gone far may be nearer to another side than to the one by which he
    /// has come in: he gets out by that.
    void FindFormerDepths(const VEQDynNarrowPhase::Operand& a, const VEQDynNarrowPhase::Operand& b) {
        const auto getParts = [this](const VEQDynCDContact& contact) {
            return std::pair(GetContactPart(a_, contact.elementA), GetContactPart(b_, contact.elementB));
        };
        formerDepths_.clear();
        for (std::size_t first = 0, last = 0; first < found_.size(); first = last) {
            const auto parts = getParts(found_[first]);
            bool isClear = true;
            for (; last < found_.size() && getParts(found_[last]) == parts; ++last) {
                formerDepths_.push_back(MeasureDepth(found_[last], a, b, 0.0));
                isClear &= formerDepths_.back() <= std::max(GetKept(), 0.5 * found_[last].depth);
            }
            if (isClear) continue;
            const VEQDynCDContact any = found_[first];
            const double former =
                FindOnSideOfMeeting(GetPart(a_, parts.first), GetPart(b_, parts.second), a, b, any.normal);
            if (!onSide_.empty()) {
                for (VEQDynCDContact& contact : onSide_) {
                    contact.elementA = any.elementA;
                    contact.elementB = any.elementB;
                }
                found_.erase(found_.begin() + first, found_.begin() + last);
                found_.insert(found_.begin() + first, onSide_.begin(), onSide_.end());
                last = first + onSide_.size();
                formerDepths_.resize(first);
                formerDepths_.resize(last, former);
            }
            for (std::size_t i = first; i < last; ++i)
                formerDepths_[i] = std::min(formerDepths_[i], former);
        }
    }

    /// Finds the places of two parts on the side on which they have met; none if the shortest way out leads there, too,
    /// or nobody knows. Returns how deep they were in each other when the step began.
    double FindOnSideOfMeeting(const Part& partA, const Part& partB, const VEQDynNarrowPhase::Operand& a,
                               const VEQDynNarrowPhase::Operand& b, const VEQTYV3Vector& shortest) {
        constexpr double sameSide = 0.7;  // cosine
        onSide_.clear();
        if (!partA.shape || !partB.shape || !partA.shape->IsConvex() || !partB.shape->IsConvex()) return HUGE_VAL;
        fastest_ = FromImplDistance(factory_, BodyWay::GetFastest(wayOfA_, wayOfB_));
        slack_ = GetSlack();
        if (!(fastest_ > 0.0) || !std::isfinite(fastest_)) return HUGE_VAL;
        const double met = FindTouch(1.0, partA, partB);
        const VEQDynNarrowPhase::Operand thenA = Place(partA, wayOfA_, met), thenB = Place(partB, wayOfB_, met);
        const Side meeting = FindSide(thenA, thenB, slack_);
        const double former = met == 0.0 ? meeting.depth : 0.0;
        VEQDynNarrowPhase::Operand nowA{partA.shape, a.placement * partA.placement},
            nowB{partB.shape, b.placement * partB.placement};
        VEQTYV3Vector side;
        double out = HUGE_VAL;
        for (const auto& [then, now] :
             {std::pair(&thenA, &nowA), std::pair(&thenB, &nowB)}) {  // it has turned with one
            const VEQTYV3Vector turned =
                now->placement.GetMatrix() * then->placement.GetMatrix().MultTranspose(meeting.normal);
            const double overlap = -MeasureGapAlong(turned, nowA, nowB);
            if (overlap < out) side = turned, out = overlap;
        }
        onSide_.clear();
        if (side == VEQTYV3Vector() || Dot(side, shortest) > sameSide) return former;
        out = std::max(out - slack_, 0.0);
        nowA.placement = {nowA.placement.GetVector() + out * side, nowA.placement.GetMatrix()};
        narrowPhase_.ComputePair(nowA, nowB, &onSide_);
        std::erase_if(onSide_, [&](const auto& contact) { return Dot(contact.normal, side) < sameSide; });
        for (VEQDynCDContact& contact : onSide_)
            contact.depth += out * Dot(contact.normal, side);
        return former;
    }

    /// Whether the shortest way out of each other is mostly the one that they have come since: the next step takes them
    /// back there, as it takes slower ones. Others have gone through each other, or to a middle.
    bool StayInEachOther(double met) {
        const double first = MeasureDepth(met);
        if (!(MeasureDepth(1.0) > 0.0)) return false;
        const VEQDynCDContact& last = FindDeepest();
        if (areDriven_ && last.depth > GetShallow()) return false;
        const double come = FromImplDistance(factory_, MeasureParting(last, 1.0, met));
        return last.depth - first - come < 0.5 * last.depth;
    }

    /// Loads may press bodies so deep into each other where one of them yields in the next step: as whoever falls to
    /// the ground sinks in.
    double GetShallow() const {
        const auto yields = [](const VEQDynPhysical* body) {
            return body && body->IsActive() && !body->GetMotionNotes().isDriven;
        };
        const VEQDynWorld* world = a_.GetWorld();
        if (!world || !(yields(&a_) || yields(b_.AsPhysical()))) return 0.0;
        const double h = detector_.solver_.GetWholeStep(), deepest = 2.0 * h * h * world->GetGravity().Norm();
        return std::min(FromImplDistance(factory_, deepest), 0.5 * thickness_);
    }

    /// Thrown ones may be so deep in each other at the end of the step: the next one finds them, as it finds slower
    /// ones. The ends of what tips over fall up to twice as far as its weight takes it.
    double GetPassable() const {
        const VEQDynPhysical* other = b_.AsPhysical();
        const auto measureFall = [](const VEQDynPhysical* body) {
            return body && body->IsActive() && !IsLed(*body) ? body->GetMotionNotes().wayByLoads.Norm() : 0.0;
        };
        const double fall = measureFall(&a_) + measureFall(other);
        const double deepest = std::max(areHeld_ ? 0.5 * a_.GetHalfThickness() : 0.0, 2.0 * fall);
        return std::min(FromImplDistance(factory_, deepest), thickness_);
    }

    /// Whether two convex ones that have just touched go on along each other.
    bool SlideOn(double touch) const {
        if (found_.empty() || !a_.GetShape()->IsConvex() || !b_.GetShape()->IsConvex()) return false;
        const VEQDynCDContact& deepest = FindDeepest();
        const double room = (areThrown_ ? GetPassable() : GetHalfThickness()) - deepest.depth;
        return room > 0.0 && FindFreeTime({room, deepest.normal, true}, touch) == 1.0 - touch;
    }

    /// Whether the rest of the step takes them through each other where they touch: as a whole, or by a turn. The
    /// contacts of the step have held the places of those who have touched before.
    bool GoThrough(const VEQDynCDContact& contact, double time) const {
        constexpr double moment = 1e-3;
        double apart = areHeld_ ? 0.0 : MeasureParting(contact, time, time + moment);
        const VEQTYV3Vector wayOfA = wayOfA_.GetCentre(time + moment) - wayOfA_.GetCentre(time),
                            wayOfB = wayOfB_.GetCentre(time + moment) - wayOfB_.GetCentre(time);
        apart = std::min(apart, Dot(wayOfA - wayOfB, contact.normal));
        const double nearer = std::max(0.0, -apart) / moment;
        return contact.depth + FromImplDistance(factory_, (1.0 - time) * nearer) > GetPassable();
    }

    /// False where a way out like the shortest one that was found last is no longer: that is soon known of convex ones.
    /// It may have turned with one of them.
    bool MayBeDeeper(double time, double depth) const {
        if (wayOut_ == VEQTYV3Vector()) return true;
        const VEQDynNarrowPhase::Operand a = Place(a_, wayOfA_, time), b = Place(b_, wayOfB_, time);
        const VEQTYV3Vector ways[] = {a.placement * wayOutFromA_, b.placement * wayOutFromB_, wayOut_};
        return std::ranges::all_of(ways, [&](const auto& way) { return -MeasureGapAlong(way, a, b) > depth; });
    }

    void FindContacts(const VEQDynNarrowPhase::Operand& a, const VEQDynNarrowPhase::Operand& b) {
        found_.clear();
        narrowPhase_.ComputePair(a, b, &found_);
        if (a.shape->IsConvex() && b.shape->IsConvex()) {
            wayOut_ = found_.empty() ? narrowPhase_.GetGapDirection() : FindDeepest().normal;
            wayOutFromA_ = a.placement.GetMatrix().MultTranspose(wayOut_);
            wayOutFromB_ = b.placement.GetMatrix().MultTranspose(wayOut_);
        }
    }

    /// Of the deepest contact that would push; −infinity without any.
    double MeasureDepth(double time) { return MeasureDepth(time, areThrown_); }
    double MeasureDepth(double time, bool goThrough) {
        FindContacts(Place(a_, wayOfA_, time), Place(b_, wayOfB_, time));
        double deepest = -HUGE_VAL;
        for (std::size_t i = 0; i < found_.size(); ++i) {
            const VEQDynCDContact& contact = found_[i];
            if (!(contact.depth > deepest) || (goThrough && !GoThrough(contact, time)) || !Pushes(contact)) continue;
            deepest = contact.depth;
            deepestThatPushes_ = i;
        }
        return deepest;
    }

    bool Pushes(const VEQDynCDContact& contact) {
        const VEQDynContactLaw law = VEQDynContactLaw::Find(a_, contact.elementA, b_, contact.elementB);
        if (detector_.IsIgnored(law.type) || law.type == CollisionNoReaction) return false;
        if (!joints_) joints_.emplace(a_, *b_.AsPhysical());
        if (joints_->IsEmpty()) return true;
        VEQDynContactData data;
        detector_.Convert(contact, data);
        const VEQDynRef<VEQDynCollision> response = detector_.MakeResponse(a_, b_, data);
        return response && !joints_->Prevent(*response);
    }

    VEQDynCollisionDetection& detector_;
    TYVDynFactory& factory_;
    VEQDynNarrowPhase& narrowPhase_;
    VEQDynPhysical& a_;
    VEQDynCollidable& b_;
    const BodyWay &wayOfA_, &wayOfB_;
    double fastest_ = 0.0;  // once `FindTime` has asked
    double size_;           // of the smaller one
    double thickness_;      // half of it, of the thinner one that can move
    double slack_ = 0.0;
    VEQTYV3Vector wayOut_, wayOutFromA_, wayOutFromB_;  // of A, in the world's and either one's axes; 0: none is known
    bool areHeld_ = false;  // by contacts: they touched when the step began, and neither has been stopped since
    const bool areThrown_, areDriven_, arePressed_;
    std::optional<PairJoints> joints_;   // once somebody asks
    std::size_t deepestThatPushes_ = 0;  // of those found last
    std::vector<VEQDynCDContact>&found_, &onSide_;
    std::vector<VEQDynNarrowPhase::Gap>& gaps_;
    std::vector<double>& formerDepths_;
};

void VEQDynCollisionDetection::Meetings::Begin(bool areThrown, bool areSteady) {
    step_ = detector_.solver_.GetStep();
    areThrown_ = areThrown;
    areSteady_ = areSteady;
    directions_ = {};
    if (detector_.broadPhase_) directions_ = detector_.broadPhase_->GetDirections();
    travellers_.clear();
    sweep_.Clear();
    places_.assign(detector_.collidables_.size(), -1);
    notes_.resize(detector_.threads_->GetNbThreads());
}

void VEQDynCollisionDetection::Meetings::LookBack(VEQDynPhysical& body, bool isStray, bool isDriven) {
    if (!MayMeetOthers(body)) return;
    places_[body.detectorIndex] = travellers_.size();
    const bool isPressed = areThrown_ && IsPressed(body);
    travellers_.push_back({&body, true, isStray, isDriven, isPressed, isPressed && !MayHavePassed(body)});
    sweep_.Add({body, step_, directions_});
}

/// Those who fly together, as rain does, only meet each other where one of them has been stopped.
void VEQDynCollisionDetection::Meetings::LookBack(std::span<VEQDynPhysical* const> fast) {
    VEQTYV3Vector common;
    for (const VEQDynPhysical* body : fast)
        common += GetLastWay(*body) / static_cast<double>(fast.size());
    for (VEQDynPhysical* body : fast) {
        const double apart = (GetLastWay(*body) - common).Norm() + MeasureLastWayOfEnds(*body);
        LookBack(*body, apart > 0.5 * farToSee * GetHalfSide(*body), false);
    }
}

/// Those who look back are put in order along the direction in which they are spread out most.
void VEQDynCollisionDetection::Meetings::FindPairs() {
    neighbours_.clear();
    if (sweep_.IsEmpty()) return;
    axis_ = sweep_.GetWhole().FindWidestAxis();
    sweep_.Sort(axis_);
    const std::span<const WayBounds> ways = sweep_.Get();
    int rank = 0;
    for (const WayBounds& bounds : ways)
        travellers_[places_[bounds.collidable->detectorIndex]].rank = rank++;

    const bool areTogether = std::ranges::none_of(travellers_, &Traveller::isStray);
    for (auto one = ways.begin(); one != ways.end() && !areTogether; ++one) {
        for (auto next = one + 1; next != ways.end() && next->lower[axis_] <= one->upper[axis_]; ++next) {
            if (!next->Overlap(*one) || detector_.IsIgnored(*next->collidable, *one->collidable)) continue;
            const int a = places_[one->collidable->detectorIndex], b = places_[next->collidable->detectorIndex];
            if (travellers_[a].isStray || travellers_[b].isStray) neighbours_.emplace_back(a, b);
        }
    }
}

/// Among themselves, and with others who count.
void VEQDynCollisionDetection::Meetings::FindNeighbours(bool (*counts)(const VEQDynCollidable& other)) {
    FindPairs();
    if (sweep_.IsEmpty()) return;
    const WayBounds all = sweep_.GetWhole();
    others_.clear();
    for (const auto& collidable : detector_.collidables_) {
        if (!collidable || places_[collidable->detectorIndex] >= 0 || !MayMeetOthers(*collidable)) continue;
        if (!counts(*collidable)) continue;
        const WayBounds bounds(*collidable, step_, directions_);
        if (bounds.Overlap(all)) others_.push_back(bounds);
    }
    for (const WayBounds& bounds : others_)
        VisitNear(bounds, [&](int one) { neighbours_.emplace_back(one, FindPlace(*bounds.collidable)); });
}

/// Its place among the travellers; it becomes one.
int VEQDynCollisionDetection::Meetings::FindPlace(VEQDynCollidable& collidable) {
    int& place = places_[collidable.detectorIndex];
    if (place < 0) {
        place = travellers_.size();
        travellers_.push_back({&collidable, false, false, false, false, false});
        travellers_.back().rank = place;
    }
    return place;
}

/// Calls `visit` with those who look back, and may have been there.
template <class Visit>
void VEQDynCollisionDetection::Meetings::VisitNear(const WayBounds& bounds, Visit visit) {
    sweep_.VisitNear(bounds, [&](const WayBounds& one) {
        if (!detector_.IsIgnored(*one.collidable, *bounds.collidable)) visit(places_[one.collidable->detectorIndex]);
    });
}

/// Calls `visit` with those who have been displaced, and those who do not look back near them.
template <class Visit>
void VEQDynCollisionDetection::Meetings::VisitOthersNearPushed(Visit visit) {
    if (pushed_.IsEmpty()) return;
    pushed_.Sort(axis_);
    const WayBounds all = pushed_.GetWhole();
    for (const WayBounds& other : others_) {
        if (!other.Overlap(all)) continue;
        pushed_.VisitNear(other, [&](const WayBounds& one) {
            if (!detector_.IsIgnored(*one.collidable, *other.collidable))
                visit(places_[one.collidable->detectorIndex], FindPlace(*other.collidable));
        });
    }
}

VEQDynCollisionDetection::Meetings::Traveller& VEQDynCollisionDetection::Meetings::Ask(int traveller) {
    Traveller& one = travellers_[traveller];
    if (!one.way) {
        one.way.emplace(*one.collidable, one.left * step_, areSteady_);
        if (areThrown_ && GoesBack(*one.collidable)) one.way->EndAt(GetEndOfMechanism(*one.collidable));
        one.size = MeasureSize(*one.collidable->GetShape());
    }
    return one;
}

/// When a body stops that joints hold, as `FindMet` has found out; until the others have stopped, too.
double VEQDynCollisionDetection::Meetings::GetEndOfMechanism(const VEQDynCollidable& collidable) {
    const VEQDynPhysical* body = collidable.AsPhysical();
    const bool mayGoBack = !waysBack_.empty() && body && body->IsActive() && IsLedByJoints(*body);
    return mayGoBack ? mechanisms_[together_.Find(body->detectorIndex)].end : 1.0;
}

VEQDynCollisionDetection::Meetings::Encounter VEQDynCollisionDetection::Meetings::Meet(int a, int b, int thread) {
    return {detector_, detector_.GetNarrowPhase(thread), Ask(a), Ask(b), areThrown_, notes_[thread]};
}

double VEQDynCollisionDetection::Meetings::FindFirst(const FarGone& bodies, bool areSteady) {
    Begin(false, areSteady);
    for (VEQDynPhysical* body : bodies.byLoads)
        LookBack(*body, true, true);
    LookBack(bodies.bySpeed);
    FindNeighbours([](const VEQDynCollidable&) { return true; });
    double earliest = 1.0;
    for (const auto& [a, b] : neighbours_)
        earliest = Meet(a, b).FindTime(earliest);
    return earliest;
}

void VEQDynCollisionDetection::Meetings::StopThrown(std::span<VEQDynPhysical* const> moved) {
    thrown_.clear();
    std::ranges::copy_if(moved, std::back_inserter(thrown_), [](const auto* body) {
        const double way = GetLastWay(*body).Norm() + MeasureLastWayOfEnds(*body);
        return std::isfinite(way) && way > farToSee * GetHalfSide(*body) && IsLoose(*body);
    });
    if (thrown_.empty() && runInto_.empty() && metLoose_.empty()) return;
    FindTouching();
    std::erase_if(thrown_, [this](const auto* body) {
        return IsPressed(*body) && GetHeap(*body).nbBodies > mostInHeap && MeasureLastWay(*body) <= farInLargeHeap;
    });
    Begin(true, true);
    LookBack(thrown_);
    const auto lookBack = [this](VEQDynPhysical* body) {
        if (places_[body->detectorIndex] < 0) LookBack(*body, true, false);
    };
    std::ranges::for_each(runInto_, lookBack, &RunInto::body);
    std::ranges::for_each(metLoose_, lookBack, &MetLoose::body);
    FindNeighbours([](const VEQDynCollidable&) { return true; });
    expected_.clear();
    stopped_.clear();
    inEachOther_.clear();
    for (const auto& [a, b] : neighbours_)
        Expect(a, b);
    for (const auto& [body, mechanism, time] : metLoose_) {
        const int a = places_[body->detectorIndex], b = FindPlace(*mechanism);
        travellers_[a].goesOn = travellers_[a].isPressed = false;
        ExpectAt(time, a, b);
    }
    while (!expected_.empty()) {
        const Meeting next = TakeFirst();
        if (!MayStop(next.a) && !MayStop(next.b)) continue;
        if (!IsStillExpected(next)) {
            Expect(next.a, next.b);  // one of them has met somebody else before
        } else {
            StopAt(next.time, next.a, next.b);
            StopAt(next.time, next.b, next.a);
        }
    }
    if (!stopped_.empty()) FindCarriers();
    for (const int traveller : stopped_)
        PutBack(travellers_[traveller]);
    for (const int traveller : stopped_) {
        travellers_[traveller].left = travellers_[traveller].way->GetEnd();
        travellers_[traveller].way.reset();
    }
    // Others have gone on, and about the place of a contact they may have turned on a little themselves.
    for (const int traveller : stopped_) {
        VisitNear(WayBounds(*travellers_[traveller].collidable, step_, directions_), [&](int other) {
            if (other != traveller) LetGetApart(traveller, other);
        });
    }
    pushed_.Clear();
    for (const int traveller : stopped_)
        pushed_.Add({*travellers_[traveller].collidable, step_, directions_});
    VisitOthersNearPushed([this](int one, int other) { LetGetApart(one, other); });
    GetApart();
}

/// In the step that has been taken.
void VEQDynCollisionDetection::Meetings::FindTouching() {
    touching_.clear();
    areHeldOnGround_.clear();
    arePressed_.assign(detector_.collidables_.size(), false);
    doGlide_.assign(detector_.collidables_.size(), false);
    heaps_.assign(detector_.collidables_.size(), {});
    inHeap_.Reset(detector_.collidables_.size());
    loaded_.clear();
    // Places that the host only watches have no body.
    const auto isMoved = [](const VEQDynCollidable& collidable) {
        return collidable.AsPhysical() && collidable.IsActive();
    };
    const std::vector<VEQDynRef<VEQDynCollision>>& contacts = detector_.collisions_;
    for (std::size_t i = 0; i < contacts.size(); ++i) {
        constexpr std::size_t ahead = 4;
        if (i + ahead < contacts.size()) Fetch(contacts[i + ahead]->GetContactInfo());
        const VEQDynRef<VEQDynCollision>& contact = contacts[i];
        if (!contact->IsReaction()) continue;  // hosts only hear of it
        const VEQDynContactData& found = contact->GetContactInfo();
        const std::pair<int, int> pair(std::minmax(found.indexA, found.indexB));  // hosts tell them in any order
        const bool pushes = contact->GetRowMultipliers()[0] > 0.0;
        const bool canBothMove = isMoved(*contact->GetCollidableA()) && isMoved(*contact->GetCollidableB());
        if (canBothMove && PressesFarLighter(*contact)) loaded_.push_back(pair.first);
        for (const VEQDynCollidable* one : {contact->GetCollidableA(), contact->GetCollidableB()}) {
            if (!canBothMove && isMoved(*one) && !doGlide_[one->detectorIndex])
                doGlide_[one->detectorIndex] = GlidesAlong(*one->AsPhysical(), found.normal);
        }
        if (!touching_.empty() && touching_.back().pair == pair) {
            touching_.back().depth = std::max(touching_.back().depth, found.depth);
            touching_.back().hasPushed |= pushes;
            continue;
        }
        const bool isSpring = detector_.solver_.IsInJointCoordinates() && FindContactForceLaw(*contact);
        touching_.push_back({pair, found.indexA == pair.first ? found.normal : -found.normal, found.point, found.depth,
                             isSpring, pushes});
        if (isSpring || canBothMove) arePressed_[pair.first] = arePressed_[pair.second] = true;
        if (canBothMove) inHeap_.Join(pair.first, pair.second);
    }
    for (const int body : loaded_)
        heaps_[inHeap_.Find(body)].isPushedHard = true;
    for (std::size_t i = 0; i < arePressed_.size(); ++i) {
        if (!detector_.collidables_[i] || !isMoved(*detector_.collidables_[i])) continue;
        const VEQDynPhysical& body = *detector_.collidables_[i]->AsPhysical();
        Heap& heap = heaps_[inHeap_.Find(i)];
        heap.isPushedHard |= body.IsPushedHard();
        if (!arePressed_[i]) continue;
        ++heap.nbBodies;
        heap.hasMachine |= MeasureLastWay(body) > farToSee && IsLedByJoints(body) && !IsHeldOnGround(body);
    }
    if (!std::ranges::is_sorted(touching_, {}, &Touching::pair)) std::ranges::sort(touching_, {}, &Touching::pair);
}

/// Bodies that joints tie together, and whether something fixed holds them, however they may move.
void VEQDynCollisionDetection::Meetings::FindTied() {
    tied_.Reset(detector_.collidables_.size());
    areHeldOnGround_.assign(detector_.collidables_.size(), false);
    const auto visitJoints = [this](const auto& visit) {
        for (const auto& collidable : detector_.collidables_) {
            if (!collidable || !collidable->AsPhysical() || !collidable->IsActive()) continue;
            for (const VEQDynConstraint* constraint : collidable->AsPhysical()->constraints) {
                const VEQDynCollidable* other = constraint->GetCollidableA() == collidable.Get()
                                                    ? constraint->GetCollidableB()
                                                    : constraint->GetCollidableA();
                if (constraint->IsJoint() && !IsHand(constraint) && other) visit(collidable->detectorIndex, *other);
            }
        }
    };
    visitJoints([this](int body, const VEQDynCollidable& other) {
        if (!other.IsFixed() && other.detectorIndex >= 0) tied_.Join(body, other.detectorIndex);
    });
    visitJoints([this](int body, const VEQDynCollidable& other) {
        if (other.IsFixed()) areHeldOnGround_[tied_.Find(body)] = true;
    });
}

bool VEQDynCollisionDetection::Meetings::IsHeldOnGround(const VEQDynCollidable& body) {
    if (areHeldOnGround_.empty()) FindTied();  // nobody else asks
    return areHeldOnGround_[tied_.Find(body.detectorIndex)];
}

/// Null if the two have not touched.
const VEQDynCollisionDetection::Meetings::Touching* VEQDynCollisionDetection::Meetings::FindTouching(
    const VEQDynCollidable& a, const VEQDynCollidable& b) const {
    const std::pair<int, int> pair(std::minmax(a.detectorIndex, b.detectorIndex));
    const auto touching = std::ranges::lower_bound(touching_, pair, {}, &Touching::pair);
    return touching != touching_.end() && touching->pair == pair ? &*touching : nullptr;
}

const VEQDynCollisionDetection::Meetings::Heap& VEQDynCollisionDetection::Meetings::GetHeap(
    const VEQDynCollidable& collidable) {
    return heaps_[inHeap_.Find(collidable.detectorIndex)];
}

/// Whether loads have pressed two to each other that have touched, maybe by others.
bool VEQDynCollisionDetection::Meetings::ArePressedTogether(const VEQDynCollidable& a, const VEQDynCollidable& b) {
    return (GetHeap(a).isPushedHard || GetHeap(b).isPushedHard) && FindTouching(a, b);
}

/// Whether two are hardly deeper in each other now than they were, or not at all: that is soon known of what rolls,
/// slides or lies on something, and of what flies beside each other. A room has walls besides the floor.
bool VEQDynCollisionDetection::Meetings::HaveStayedOutside(const VEQDynPhysical& a, const VEQDynCollidable& b) const {
    const Touching* touching = FindTouching(a, b);
    if (!a.GetShape()->IsConvex() || !(touching ? IsSolid(*b.GetShape()) : b.GetShape()->IsConvex())) return false;
    const auto findFarthest = [](const VEQDynCollidable& of, const VEQTYV3Vector& direction) {
        const VEQTYVTransformation& placement = of.GetTransformationRef();
        VEQDynSupportMappingData farthest;
        of.GetShape()->SupportMapping(placement.GetMatrix(), direction, farthest);
        return placement.GetVector() + placement.GetMatrix() * (of.GetScaleDistance() * VEQTYV3Vector(farthest.point));
    };
    if (!touching) {
        const VEQTYV3Vector line = a.GetTransformationRef().GetVector() - b.GetTransformationRef().GetVector();
        const double length = line.Norm();
        if (!(length > 0.0)) return false;
        const VEQTYV3Vector towardsA = line / length;
        return Dot(findFarthest(b, towardsA) - findFarthest(a, -towardsA), towardsA) < 0.0;
    }
    const VEQTYV3Vector normal = a.detectorIndex == touching->pair.first ? touching->normal : -touching->normal;
    const VEQTYV3Vector onB = b.IsActive() ? findFarthest(b, normal) : VEQTYV3Vector(touching->place);
    return Dot(onB - findFarthest(a, -normal), normal) <=
           std::max(shallowOnSide * GetHalfSide(a), slightlyDeeper * touching->depth);
}

/// Who stopped there would have others press on into him: he rather sinks in a little.
bool VEQDynCollisionDetection::Meetings::IsPressed(const VEQDynPhysical& body) const {
    return !body.IsFixed() && body.detectorIndex >= 0 && arePressed_[body.detectorIndex];
}

bool VEQDynCollisionDetection::Meetings::AreTied(const VEQDynCollidable& a, const VEQDynCollidable& b) {
    if (areHeldOnGround_.empty()) FindTied();  // nobody else asks
    return tied_.Find(a.detectorIndex) == tied_.Find(b.detectorIndex);
}

/// Whether others have touched the body on the side to which it would go. What a joint ties to it comes along. If
/// somebody pushes it there, fixed ones count, too.
bool VEQDynCollisionDetection::Meetings::HasOthersBehind(const VEQDynPhysical& body, const VEQTYV3Vector& way,
                                                         const VEQDynPhysical* by) {
    constexpr double ahead = 0.5;  // cosine
    const auto isBehind = [&](const VEQDynCollidable& other) {
        if (!other.AsPhysical()) return false;
        if (!other.IsActive()) return by != nullptr;
        const auto tiesIt = [&](const VEQDynConstraint* constraint) {
            return constraint->GetCollidableA() == &other || constraint->GetCollidableB() == &other;
        };
        return by ? !AreTied(*by, other) : std::ranges::none_of(body.constraints, tiesIt);
    };
    return std::ranges::any_of(detector_.collisions_, [&](const auto& contact) {
        const bool isA = contact->GetCollidableA() == &body, isB = contact->GetCollidableB() == &body;
        return (isA || isB) && contact->IsReaction() &&
               (isA ? -1.0 : 1.0) * Dot(contact->GetContactInfo().normal, way) > ahead &&
               isBehind(*(isA ? contact->GetCollidableB() : contact->GetCollidableA()));
    });
}

void VEQDynCollisionDetection::Meetings::Expect(int a, int b) {
    const VEQDynPhysical &one = *travellers_[a].collidable->AsPhysical(),
                         &other = *travellers_[b].collidable->AsPhysical();
    const auto letGetApart = [&] {
        if (!HaveStayedBeside(one, other, GetFarToSee(one, other, farToSee))) LetGetApart(a, b);
    };
    // Fast mechanisms go on: who stopped at one and was taken along would change the angular momentum of both. The step
    // has ended where they meet others, but not for what a hand leads.
    const bool isFastMechanism =
        other.IsActive() && IsLedByJoints(other) && HasGoneFar(other) && !IsLed(other) && !GoesBack(other);
    if (isFastMechanism) return letGetApart();
    const bool areBeside =
        travellers_[a].met < 0 && travellers_[b].met < 0 && HaveStayedBeside(one, other, GetFarToPass(one, other));
    const bool mayStop = MayStop(a) || MayStop(b);
    const double time = areBeside || !mayStop ? 1.0 : Meet(a, b).FindTime(1.0);
    if (!(time < 1.0)) return letGetApart();
    ExpectAt(time, a, b);
}

void VEQDynCollisionDetection::Meetings::ExpectAt(double time, int a, int b) {
    expected_.push_back({time, a, b, {Ask(a).way->GetEnd(), Ask(b).way->GetEnd()}});
    std::ranges::push_heap(expected_, std::greater(), &Meeting::time);
}

VEQDynCollisionDetection::Meetings::Meeting VEQDynCollisionDetection::Meetings::TakeFirst() {
    std::ranges::pop_heap(expected_, std::greater(), &Meeting::time);
    const Meeting first = expected_.back();
    expected_.pop_back();
    return first;
}

/// Once all have arrived. What touches already only gets in elsewhere by turning; in a hand it is left to its
/// contacts.
void VEQDynCollisionDetection::Meetings::LetGetApart(int a, int b) {
    const VEQDynPhysical &one = *travellers_[a].collidable->AsPhysical(),
                         &other = *travellers_[b].collidable->AsPhysical();
    const Touching* touching = FindTouching(one, other);
    if ((touching && (touching->isSpring || IsLed(one))) || HaveStayedOutside(one, other)) return;
    // What hangs on nothing but loose bodies goes on, and its contacts hold what it takes along, unless somebody else
    // has stopped that before it. What joints hold on the ground is as good a floor as that.
    const bool isMachine = touching && other.IsActive() && IsLedByJoints(other) && !IsHeldOnGround(other) &&
                           MeasureLastWay(other) > farToSee,
               isInHand = touching && (GetHeap(one).hasMachine || GetHeap(other).hasMachine);
    const int met = travellers_[a].isBack ? travellers_[a].met : -1;
    const bool isInWay = met >= 0 && !IsLedByJoints(*travellers_[met].collidable->AsPhysical());
    if ((isMachine || isInHand) && !isInWay) return;
    NoteInEachOther(a, b);
}

/// From now on he is in the way of those who have flown with him.
void VEQDynCollisionDetection::Meetings::StopAt(double time, int traveller, int met) {
    if (!MayStop(traveller) || (travellers_[traveller].isPressed && travellers_[met].IsFree())) return;
    travellers_[traveller].way->EndAt(time);
    travellers_[traveller].met = met;
    stopped_.push_back(traveller);
    VisitNear(WayBounds(*travellers_[traveller].collidable, step_, directions_), [&](int other) {
        if (other != met && MayStop(other)) Expect(other, traveller);
    });
}

/// Mechanisms go on: a wall that comes to whom somebody else has stopped takes him along from there, or it would go
/// through him.
void VEQDynCollisionDetection::Meetings::FindCarriers() {
    for (const WayBounds& bounds : others_) {
        const VEQDynPhysical* mechanism = bounds.collidable->AsPhysical();
        if (!mechanism || !mechanism->IsActive() || !IsLedByJoints(*mechanism) || GoesBack(*mechanism)) continue;
        const double way = GetLastWay(*mechanism).Norm() + MeasureLastWayOfEnds(*mechanism);
        VisitNear(bounds, [&](int stopped) {
            if (travellers_[stopped].met < 0) return;
            const double end = travellers_[stopped].way->GetEnd();
            if ((1.0 - end) * way < GetThinner(*travellers_[stopped].collidable, *mechanism)) return;
            const int carrier = FindPlace(*bounds.collidable);
            if (travellers_[stopped].met == carrier) return;
            const double time = std::max(Meet(stopped, carrier).FindTime(1.0), end);
            if (time < travellers_[stopped].carried) {
                travellers_[stopped].carrier = carrier;
                travellers_[stopped].carried = time;
            }
        });
    }
}

void VEQDynCollisionDetection::Meetings::PutBack(Traveller& one) {
    const bool isCarried = one.carrier >= 0;
    const double end = one.way->GetEnd(), since = isCarried ? one.carried : end;
    VEQTYVTransformation placement = one.way->GetPlacement(end);
    const Traveller& other = travellers_[isCarried ? one.carrier : one.met];
    const bool takesAlong = other.isBack || (other.met < 0 && !GoesBack(*other.collidable));  // who has gone on
    if (takesAlong && other.collidable->IsActive()) {
        const VEQDynPhysical& body = *other.collidable->AsPhysical();
        const VEQTYV3Point middle = body.GetState().comPosition,
                           former = other.way->GetPlacement(since) * (body.GetTransformationRef().Inverse() * middle);
        const double rest = other.isBack ? 0.0 : (1.0 - since) * step_;
        const VEQTYV3x3Matrix turn = MakeTurn(rest * body.GetTurnOfSurface()).GetMatrix();
        placement = {middle + turn * (VEQTYV3Point(placement.GetVector()) - former), turn * placement.GetMatrix()};
    }
    VEQDynPhysical& body = *one.collidable->AsPhysical();
    const VEQTYV3Vector from = body.GetState().comPosition;
    GoBack(body, placement, end, step_, !other.collidable->IsActive() && !IsPressed(body));
    if (!other.collidable->IsActive()) body.delay = {(1.0 - end) * step_, {}};
    TellHand(body, body.GetState().comPosition - from);
    one.isBack = true;
}

/// Those who cannot have passed each other get out of each other where they have come in, and take along whoever is in
/// their way. They lose no time by that, so nobody hangs in the air, and go on as fast as they have come: the next step
/// begins with the blow.
void VEQDynCollisionDetection::Meetings::GetApart() {
    constexpr int mostRounds = 8;  // who gets out of one may get into another one
    held_.Clear();
    areHeld_.clear();
    for (int round = 0; round < mostRounds; ++round) {
        std::ranges::sort(inEachOther_, {}, &InEachOther::ranks);
        const auto again = std::ranges::unique(inEachOther_, {}, &InEachOther::ranks);
        inEachOther_.erase(again.begin(), again.end());
        FindHolds(round > 0);
        std::size_t nbLeft = 0;
        for (std::size_t i = 0; i < inEachOther_.size(); ++i) {
            const InEachOther pair = inEachOther_[i];
            if (holds_[i].isNew) held_.Hold(travellers_[pair.a].held, travellers_[pair.b].held, holds_[i].places);
            if (holds_[i].goesOn) inEachOther_[nbLeft++] = pair;
        }
        inEachOther_.erase(inEachOther_.begin() + nbLeft, inEachOther_.end());
        if (inEachOther_.empty()) break;
        held_.Push();
        FindPushed();
    }
    GoOut();
}

/// Several threads look for them, as nobody is displaced meanwhile. Whoever is in a hand is left to the caller: joints
/// ask for contacts, which come from the host's memory.
void VEQDynCollisionDetection::Meetings::FindHolds(bool arePushed) {
    constexpr int pairsPerHelper = 8;  // take longer than it takes to wake one
    const int nbPairs = inEachOther_.size();
    if (std::ssize(holds_) < nbPairs) holds_.resize(nbPairs);
    const auto find = [&](int i, int thread) {
        const int a = inEachOther_[i].a, b = inEachOther_[i].b;
        Meet(a, b, thread).FindHold(held_, travellers_[a].held, travellers_[b].held, arePushed, holds_[i]);
    };
    const auto isInHand = [this](int i) {
        return !travellers_[inEachOther_[i].a].collidable->AsPhysical()->constraints.empty();
    };
    for (int i = 0; i < nbPairs; ++i) {
        const int a = inEachOther_[i].a, b = inEachOther_[i].b;
        holds_[i].areLoaded = ArePressedTogether(*travellers_[a].collidable, *travellers_[b].collidable);
        holds_[i].isNew = holds_[i].goesOn = false;
        holds_[i].places.clear();
        for (const int one : {b, a}) {
            Ask(one);
            AddHeld(one, one == a ? b : a);
        }
        if (isInHand(i)) find(i, 0);
    }
    const int mostHelpers =
        gpDebugGlobals ? 0 : nbPairs / pairsPerHelper;  // the plug-in watches one operator at a time
    const auto findLoose = [&](int i, int thread) {
        if (!isInHand(i)) find(i, thread);
    };
    detector_.threads_->Run(nbPairs, 1, findLoose, mostHelpers);
}

/// Displaces them. Their loads have made them faster for as long as they have taken to come: so long that those who
/// push each other out gain no energy.
void VEQDynCollisionDetection::Meetings::GoOut() {
    struct Group {
        double raised = 0.0;  // energy, against the loads
        Fall fall;
    };
    DisjointSets groups = held_.FindGroups();
    const std::vector<char> areHeldByMoved = held_.FindHeldByMoved();
    std::vector<Group> sums(held_.GetNbBodies());
    const auto visit = [&](const auto& go) {
        for (const Traveller& one : travellers_) {
            if (one.held < 0 || held_.GetWay(one.held) == VEQDynTwist()) continue;
            VEQDynPhysical& body = *one.collidable->AsPhysical();
            const VEQDynTwist& out = held_.GetWay(one.held);
            const OwnFall fall(body, GetLoadOfFlight(body), out, !areHeldByMoved[one.held]);
            go(body, one.held, out, fall, sums[groups.Find(one.held)]);
        }
    };
    visit([](const VEQDynPhysical& body, int, const VEQDynTwist& out, const OwnFall& fall, Group& group) {
        group.raised -= ComputeWork(GetLoadOfFlight(body), out);
        group.fall.power += fall.power;
        group.fall.square += fall.square;
    });
    visit([this](VEQDynPhysical& body, int held, const VEQDynTwist& out, const OwnFall& fall, const Group& group) {
        // Nobody turns back by that.
        const double since = std::min({group.fall.FindTime(group.raised), fall.FindTime(HUGE_VAL), step_});
        const VEQDynTwist velocity = body.GetVelocity() - since * fall.acceleration;
        const AlongWay way(body, out);
        if (way.speed < 0.0 && body.delay.time == 0.0)
            body.delay = {std::min(-way.square / way.speed, step_), velocity - way.speed / way.square * out};
        body.CountTurn(out.angular);
        body.TakeOverMotion(held_.GetPlacement(held), {}, 0.0);
        body.SetVelocity(velocity.linear, velocity.angular);
        TellHand(body, out.linear);
    });
}

/// In an order that does not depend on who has been added first. Who looks back comes before others. A mechanism that
/// is to go back is not there yet.
void VEQDynCollisionDetection::Meetings::NoteInEachOther(int a, int b) {
    if (GoesBack(*travellers_[a].collidable) || GoesBack(*travellers_[b].collidable)) return;
    if (travellers_[b].rank < travellers_[a].rank) std::swap(a, b);
    inEachOther_.push_back({{travellers_[a].rank, travellers_[b].rank}, a, b});
}

/// His number among the held ones. Who glides over the ground leaves a lighter one straight: to turn would lift him,
/// and cost him speed, however light the other one is. So does who has just come down on something that yields, as a
/// seesaw: turned, he would hit that with another edge. The first one into whom he has got tells.
int VEQDynCollisionDetection::Meetings::AddHeld(int traveller, int met) {
    Traveller& one = travellers_[traveller];
    if (one.held < 0) {
        const VEQDynPhysical &body = *one.collidable->AsPhysical(), &other = *travellers_[met].collidable->AsPhysical();
        const bool glides = doGlide_[body.detectorIndex] && !other.IsFixed() && other.GetMass() < body.GetMass(),
                   hasLanded = other.IsActive() && IsLedByJoints(other) && !FindTouching(body, other);
        one.held = held_.Add(body, one.looksBack, !glides && !hasLanded);
        areHeld_.push_back({traveller});
    }
    return one.held;
}

/// Whether balls around two of them touch where they have got to, as far as such balls are known.
bool VEQDynCollisionDetection::Meetings::MayReach(int a, int b) const {
    const Traveller &one = travellers_[a], &other = travellers_[b];
    if (!one.way || !other.way || one.held < 0 || other.held < 0) return true;
    const double reachOfOne = one.way->GetReach(), reachOfOther = other.way->GetReach();
    return !(reachOfOne > 0.0) || !(reachOfOther > 0.0) ||
           (held_.GetCentre(one.held) - held_.GetCentre(other.held)).Norm() <= reachOfOne + reachOfOther;
}

/// Whoever has moved since that was asked last may be in all who are near him.
void VEQDynCollisionDetection::Meetings::FindPushed() {
    pushed_.Clear();
    for (std::size_t held = 0; held < areHeld_.size(); ++held) {
        auto& [traveller, seen] = areHeld_[held];
        const VEQDynTwist &way = held_.GetWay(held), since = way - seen;
        if (since == VEQDynTwist()) continue;
        VEQDynCollidable& body = *travellers_[traveller].collidable;
        const double gone = since.linear.Norm() + body.GetRadius() * since.angular.Norm();
        if (!(gone > shallowOnSide * GetHalfSide(body))) continue;
        seen = way;
        WayBounds bounds(body, step_, directions_, false);
        bounds.Widen(way.linear.Norm() + 2.0 * body.GetRadius() * way.angular.Norm());
        VisitNear(bounds, [&](int other) {
            if (other != traveller && MayReach(traveller, other)) NoteInEachOther(traveller, other);
        });
        pushed_.Add(bounds);
    }
    VisitOthersNearPushed([this](int one, int other) { NoteInEachOther(one, other); });
}

/// False if none of them has gone far enough for anybody to see.
bool VEQDynCollisionDetection::Meetings::GatherJointed(std::span<VEQDynPhysical* const> moved) {
    thrown_.clear();
    std::ranges::copy_if(moved, std::back_inserter(thrown_), [](const auto* body) {
        return body->IsActive() && body->GetInertia() && IsLedByJoints(*body);
    });
    const auto isFast = [](const VEQDynPhysical* body) { return MeasureLastWay(*body) > farToSeeOfJointed; };
    return std::ranges::any_of(thrown_, isFast);
}

const std::vector<WayBack>& VEQDynCollisionDetection::Meetings::FindMet(std::span<VEQDynPhysical* const> moved) {
    waysBack_.clear();
    runInto_.clear();
    metLoose_.clear();
    if (GatherJointed(moved)) FindWaysBack(moved);
    auto next = waysBack_.begin();
    for (VEQDynPhysical* body : moved) {
        if (next != waysBack_.end() && next->body == body) {
            body->delay.time += (1.0 - next++->time) * step_;
        } else {
            body->delay = {};
        }
    }
    return waysBack_;
}

void VEQDynCollisionDetection::Meetings::FindWaysBack(std::span<VEQDynPhysical* const> moved) {
    Begin(false, true);
    for (VEQDynPhysical* body : thrown_)
        LookBack(*body, true, false);
    FindNeighbours([](const VEQDynCollidable& other) { return !other.IsFixed() && other.AsPhysical(); });
    if (neighbours_.empty()) return;
    FindTouching();
    FindTied();
    if (FindParties()) {
        Begin(false, true);
        for (VEQDynPhysical* body : thrown_)
            LookBack(*body, true, false);
        FindNeighbours([](const VEQDynCollidable& other) { return !other.IsFixed() && other.AsPhysical(); });
    }
    std::erase_if(neighbours_, [this](const std::pair<int, int>& pair) {
        const auto& [a, b] = pair;
        const bool isAnyLoose =
            IsLoose(*travellers_[a].collidable->AsPhysical()) || IsLoose(*travellers_[b].collidable->AsPhysical());
        return isAnyLoose ? GetParty(a) == GetParty(b) : GetMechanism(a) == GetMechanism(b);
    });
    if (neighbours_.empty()) return;
    FindMechanisms(moved);
    FindWhoGoesOn();
    expected_.clear();
    for (const auto& [a, b] : neighbours_)
        ExpectOfMechanisms(a, b);
    while (!expected_.empty()) {
        const Meeting next = TakeFirst();
        if (!IsStillExpected(next)) continue;
        VEQDynPhysical &one = *travellers_[next.a].collidable->AsPhysical(),
                       &other = *travellers_[next.b].collidable->AsPhysical();
        if (other.IsActive() && !IsLedByJoints(other)) metLoose_.push_back({&other, &one, next.time});
        for (const int body : {next.a, next.b})
            StopParty(GetParty(body), next.time);
    }
    FindLooseToGoBack();
    FindRunInto();
    for (VEQDynPhysical* body : moved) {
        if (!body->IsActive() || !IsLedByJoints(*body) || body->detectorIndex < 0) continue;
        const double end = mechanisms_[together_.Find(body->detectorIndex)].end;
        if (end == 1.0) continue;
        waysBack_.push_back({body, BodyWay(*body, step_, true).GetWayBack(end), end});
    }
}

void VEQDynCollisionDetection::Meetings::FindMechanisms(std::span<VEQDynPhysical* const> moved) {
    mechanisms_.assign(detector_.collidables_.size(), {});
    for (std::size_t i = 0; i < mechanisms_.size(); ++i)
        mechanisms_[tied_.Find(i)].hasLinks |= tied_.Find(i) != static_cast<int>(i);
    const auto notePush = [this](const VEQDynCollidable& body, const VEQDynCollidable& other) {
        if (body.detectorIndex < 0 || other.detectorIndex < 0) return;
        const int own = tied_.Find(body.detectorIndex), by = tied_.Find(other.detectorIndex);
        if (own == by) return;
        int& pushedBy = mechanisms_[own].pushedBy;
        pushedBy = pushedBy == Mechanism::nobody || pushedBy == by ? by : Mechanism::several;
    };
    const auto pushes = [](const auto& contact) { return contact->GetRowMultipliers()[0] > 0.0; };
    for (const VEQDynPhysical* body : moved) {  // either of two may know of their contacts
        for (const VEQDynCollisionMapItem& item : body->GetCollisionMap()) {
            if (item.GetAge() != -1 || std::ranges::none_of(item.GetCollisions(), pushes)) continue;
            notePush(*body, *item.GetOther());
            notePush(*item.GetOther(), *body);
        }
    }
    for (VEQDynPhysical* body : thrown_) {  // the blow for which it has waited has come
        if (body->detectorIndex >= 0 && mechanisms_[tied_.Find(body->detectorIndex)].pushedBy != Mechanism::nobody)
            body->delay = {};
    }
    pairsOfParties_.clear();
    for (std::size_t i = 0; i < neighbours_.size(); ++i) {
        const int a = GetParty(neighbours_[i].first), b = GetParty(neighbours_[i].second);
        pairsOfParties_.emplace_back(a, i);
        if (b != a) pairsOfParties_.emplace_back(b, i);
    }
    std::ranges::sort(pairsOfParties_);
}

/// Loose ones who have rested where a mechanism goes on make way for it: they wake.
void VEQDynCollisionDetection::Meetings::FindRunInto() {
    for (const auto& [a, b] : neighbours_) {
        const VEQDynPhysical& mechanism = *travellers_[a].collidable->AsPhysical();
        VEQDynPhysical& other = *travellers_[b].collidable->AsPhysical();
        if (!other.GetInertia() || !other.constraints.empty() || Ask(a).way->GetEnd() < 1.0) continue;
        if (HaveStayedBeside(mechanism, other, GetFarToSee(mechanism, other, farToSee))) continue;
        if (!mechanisms_[GetMechanism(a)].isDriven && other.GetMass() > mechanism.GetMass()) continue;
        if (HaveStayedOutside(mechanism, other) || !Meet(a, b).FindOverlap()) continue;
        other.WakeUp();
        runInto_.push_back({&other, GetLastWay(mechanism) - GetLastWay(other)});
    }
    for (const auto& [a, b] : neighbours_) {  // who is pushed along may come to others, too
        VEQDynPhysical& other = *travellers_[b].collidable->AsPhysical();
        if (!IsLoose(other) || !HaveMechanismsPushed(a, b) || !(MeasureLastWay(other) > farToSee)) continue;
        if (!std::ranges::count(runInto_, &other, &RunInto::body)) runInto_.push_back({&other, GetLastWay(other)});
    }
    if (!runInto_.empty()) FindNextInRow();
}

/// Who makes way may do so into others, and these into the next ones.
void VEQDynCollisionDetection::Meetings::FindNextInRow() {
    std::vector<WayBounds> left;
    for (const auto& collidable : detector_.collidables_) {
        if (!collidable || !MayMeetOthers(*collidable) || collidable->IsFixed()) continue;
        VEQDynPhysical* const body = collidable->AsPhysical();
        if (!body || !body->GetInertia() || !body->constraints.empty()) continue;
        if (!std::ranges::count(runInto_, body, &RunInto::body)) left.emplace_back(*body, step_, directions_, false);
    }
    for (std::size_t i = 0; i < runInto_.size(); ++i) {
        const auto [body, way] = runInto_[i];
        WayBounds bounds(*body, step_, directions_, false);
        bounds.Stretch(way, directions_);
        std::erase_if(left, [&](const WayBounds& next) {
            if (!next.Overlap(bounds) || detector_.IsIgnored(*next.collidable, *body)) return false;
            next.collidable->WakeUp();
            runInto_.push_back({next.collidable->AsPhysical(), way});
            return true;
        });
    }
}

/// Loose ones that a mechanism pushes go along with it, and so do those that they push: they go back together. Adds
/// them to those who look back; false if none of them has moved.
bool VEQDynCollisionDetection::Meetings::FindParties() {
    together_ = tied_;
    const auto getMoving = [this](int index) {
        VEQDynPhysical* const body = detector_.collidables_[index]->AsPhysical();
        return body && body->IsActive() ? body : nullptr;
    };
    std::vector<int> loose;
    for (const Touching& touching : touching_) {
        const auto& [a, b] = touching.pair;
        const VEQDynPhysical *one = getMoving(a), *other = getMoving(b);
        if (!touching.hasPushed || !one || !other || (!IsLoose(*one) && !IsLoose(*other))) continue;
        together_.Join(a, b);
        if (IsLoose(*one)) loose.push_back(a);
        if (IsLoose(*other)) loose.push_back(b);
    }
    if (loose.empty()) return false;
    std::vector<char> haveMechanism(detector_.collidables_.size());
    for (const VEQDynPhysical* body : thrown_) {
        if (body->detectorIndex >= 0) haveMechanism[together_.Find(body->detectorIndex)] = true;
    }
    std::ranges::sort(loose);
    const auto again = std::ranges::unique(loose);
    loose.erase(again.begin(), again.end());
    const std::size_t nbJointed = thrown_.size();
    for (const int index : loose) {
        VEQDynPhysical* const body = getMoving(index);
        if (haveMechanism[together_.Find(index)] && MeasureLastWay(*body) > farToSee) thrown_.push_back(body);
    }
    return thrown_.size() > nbJointed;
}

/// Loose ones of a party that has met somebody.
void VEQDynCollisionDetection::Meetings::FindLooseToGoBack() {
    for (const Touching& touching : touching_) {
        const auto& [a, b] = touching.pair;
        const double end = mechanisms_[together_.Find(a)].end;
        if (!touching.hasPushed || together_.Find(a) != together_.Find(b) || end == 1.0) continue;
        VEQDynPhysical *one = detector_.collidables_[a]->AsPhysical(), *other = detector_.collidables_[b]->AsPhysical();
        if (IsLoose(*one) && MayMeetOthers(*one)) metLoose_.push_back({one, other, end});
        if (IsLoose(*other) && MayMeetOthers(*other)) metLoose_.push_back({other, one, end});
    }
}

/// What a motor or a hand leads would come late, and what lies in a large heap would come to rest late, as it meets
/// others again and again. Nobody is kept for more than two steps on end.
void VEQDynCollisionDetection::Meetings::FindWhoGoesOn() {
    pushing_.clear();
    const auto goesOn = [this](int body) { mechanisms_[together_.Find(body)].goesOn = true; };
    for (const VEQDynPhysical* body : thrown_) {
        if (body->detectorIndex < 0) continue;
        double& heaviest = mechanisms_[together_.Find(body->detectorIndex)].heaviest;
        heaviest = std::max(heaviest, body->GetMass());
        if (body->delay.time > 2.0 * step_) goesOn(body->detectorIndex);  // it hangs in the air
        if (!IsTakenAlong(*body)) continue;
        goesOn(body->detectorIndex);
        mechanisms_[tied_.Find(body->detectorIndex)].isDriven = true;
    }
    for (const Touching& touching : touching_) {
        const auto& [a, b] = touching.pair;
        if (!touching.hasPushed) continue;
        pushing_.emplace_back(std::minmax(tied_.Find(a), tied_.Find(b)));
        const bool goAlong = tied_.Find(a) != tied_.Find(b) && together_.Find(a) == together_.Find(b);
        if (goAlong && heaps_[inHeap_.Find(a)].nbBodies > mostInHeap) goesOn(a);
    }
    std::ranges::sort(pushing_);
}

bool VEQDynCollisionDetection::Meetings::HaveMechanismsPushed(int a, int b) {
    const std::pair<int, int> pair(std::minmax(GetMechanism(a), GetMechanism(b)));
    return std::ranges::binary_search(pushing_, pair);
}

/// Those who push each other already go on together, or apart, unless one of them has been stopped.
void VEQDynCollisionDetection::Meetings::ExpectOfMechanisms(int a, int b) {
    const bool isAnyStopped = Ask(a).way->GetEnd() < 1.0 || Ask(b).way->GetEnd() < 1.0;
    const VEQDynPhysical &one = *travellers_[a].collidable->AsPhysical(),
                         &other = *travellers_[b].collidable->AsPhysical();
    const Touching* touching = FindTouching(one, other);
    const bool mayHavePassed = !HaveStayedBeside(one, other, GetFarToPass(one, other));
    const bool havePushed =
        IsLedByJoints(one) && IsLedByJoints(other) ? HaveMechanismsPushed(a, b) : touching && touching->hasPushed;
    if (!isAnyStopped && (havePushed || (!mayHavePassed && HaveStayedOutside(one, other)))) return;
    // From where they touched when it began, without a push by others, the next step would be the same one again.
    const Mechanism &ofOne = mechanisms_[GetMechanism(a)], &ofOther = mechanisms_[GetMechanism(b)];
    const bool areAlone = !ofOne.IsPushedByOthers(GetMechanism(b)) && !ofOther.IsPushedByOthers(GetMechanism(a));
    if (!isAnyStopped && touching && areAlone) return;
    const auto passesOn = [this](int traveller, const VEQDynPhysical& body) {
        return mechanisms_[GetParty(traveller)].goesOn && MeasureLastWay(body) > shallowOnSide;
    };
    if (passesOn(a, one) || (IsLedByJoints(other) ? passesOn(b, other) : !MayStopAt(one, other))) return;
    const auto hasWaited = [](const VEQDynPhysical& body) { return IsLedByJoints(body) && body.delay.time > 0.0; };
    const double time = Meet(a, b).FindMeetingOfMechanisms(mayHavePassed, touching, ofOne.hasLinks || ofOther.hasLinks,
                                                           hasWaited(one) || hasWaited(other));
    if (time < 1.0) ExpectAt(time, a, b);
}

/// Whether a mechanism stops where it has met a loose one. A lighter one makes way, and `StopThrown` sees to that,
/// unless others are behind it, or the mechanism goes back anyway. Whoever sleeps lies on something.
bool VEQDynCollisionDetection::Meetings::MayStopAt(const VEQDynPhysical& mechanism, const VEQDynPhysical& loose) {
    const auto hasMoved = [](const VEQDynPhysical& body) { return MeasureLastWay(body) > shallowOnSide; };
    const int party = together_.Find(mechanism.detectorIndex), ofLoose = together_.Find(loose.detectorIndex);
    if (!hasMoved(mechanism) || IsLed(loose) || (IsPressed(loose) && hasMoved(loose) && mechanisms_[ofLoose].goesOn))
        return false;
    // What is carried along may meet others without end: that must not hold up whoever carries it.
    if (IsLoose(mechanism)) return loose.GetMass() >= mechanisms_[party].heaviest;
    if (loose.GetMass() >= mechanism.GetMass() || party == ofLoose || mechanisms_[party].end < 1.0) return true;
    VEQTYV3Vector way = GetLastWay(mechanism);
    const bool hasGone = way.Normalize() > 0.0;  // it may only have turned
    return !IsHeldOnGround(mechanism) && (!loose.IsAwake() || (hasGone && HasOthersBehind(loose, way, &mechanism)));
}

void VEQDynCollisionDetection::Meetings::StopParty(int party, double time) {
    double& end = mechanisms_[party].end;
    if (end <= time || mechanisms_[party].goesOn) return;
    end = time;
    const auto pairs = std::ranges::equal_range(pairsOfParties_, party, {}, &std::pair<int, int>::first);
    for (const auto& [own, pair] : pairs) {
        for (const int one : {neighbours_[pair].first, neighbours_[pair].second}) {
            if (GetParty(one) == party) Ask(one).way->EndAt(time);
        }
    }
    for (const auto& [own, pair] : pairs)
        ExpectOfMechanisms(neighbours_[pair].first, neighbours_[pair].second);
}

const std::vector<SunkPlace>& VEQDynCollisionDetection::Meetings::FindSunk(std::span<VEQDynPhysical* const> moved) {
    waysBack_.clear();  // they have gone back
    sunk_.clear();
    sunkPairs_.clear();
    if (!GatherJointed(moved)) return sunk_;
    FindTouching();
    Begin(true, true);
    for (VEQDynPhysical* body : thrown_)
        LookBack(*body, true, false);
    FindNeighbours([](const VEQDynCollidable& other) { return other.IsFixed() || other.IsActive(); });
    double deepest = 0.0;
    std::erase_if(neighbours_, [&](const std::pair<int, int>& pair) {
        const auto& [a, b] = pair;
        const auto getIsland = [this](int traveller) {
            return travellers_[traveller].collidable->AsPhysical()->GetMotionNotes().islandIndex;
        };
        const bool canBothMove = travellers_[b].collidable->IsActive();
        if (canBothMove && getIsland(a) != getIsland(b)) return true;
        const double come = NoteSunk(a, b);
        deepest = std::max(deepest, come);
        return come > 0.0 || canBothMove;
    });
    if (deepest == 0.0) return sunk_;
    // What gets one limb out must not lead the next one in.
    for (const auto& [a, b] : neighbours_) {
        Encounter encounter = Meet(a, b);
        const auto [normal, depth] = encounter.FindSide(1.0, FromImplDistance(detector_.solver_.GetFactory(), deepest));
        if (normal != VEQTYV3Vector())
            sunkPairs_.push_back({a, b, normal, deepest, std::max(depth, encounter.GetKept()), true});
    }
    for (std::size_t i = 0; i < sunkPairs_.size(); ++i)
        MeasurePlaces(i, sunk_);
    return sunk_;
}

/// Whether two that a joint ties touch no farther from it than one is thick: there parts are often drawn into each
/// other, or have only bent about their pin.
bool VEQDynCollisionDetection::Meetings::TouchAtJoint(VEQDynPhysical& a, VEQDynPhysical& b, const VEQTYV3Point& point,
                                                      const VEQTYV3Vector& normal) {
    if (!PairJoints(a, b).MeetAtJoint()) return false;
    double lever = HUGE_VAL;
    for (const VEQDynConstraint* constraint : a.constraints) {
        if (!constraint->IsJoint() || (constraint->GetCollidableA() != &b && constraint->GetCollidableB() != &b))
            continue;
        const VEQTYV3Vector arm = point - JointPose(static_cast<const VEQDynJoint&>(*constraint)).anchorA;
        lever = std::min(lever, Cross(arm, normal).Norm());
    }
    const double thinner = b.IsActive() ? std::min(a.GetHalfThickness(), b.GetHalfThickness()) : a.GetHalfThickness();
    return lever == HUGE_VAL || lever <= 2.0 * thinner;
}

/// Notes a pair where a body has got in, and tells how deep. Who has been in the other one before may stay so.
double VEQDynCollisionDetection::Meetings::NoteSunk(int a, int b) {
    VEQDynPhysical& body = *travellers_[a].collidable->AsPhysical();
    VEQDynCollidable& other = *travellers_[b].collidable;
    const double far = GetFarToSee(body, *other.AsPhysical(), farToSeeOfJointed);
    if (HaveStayedBeside(body, *other.AsPhysical(), far) || HaveStayedOutside(body, other)) return 0.0;
    // Loose ones are knocked away by the next step, or carry on what lies on them. Who has turned far into one by the
    // blow gets out at once.
    const bool isLoose = other.IsActive() && !travellers_[b].looksBack;
    Encounter encounter = Meet(a, b);
    const auto overlap = encounter.FindOverlap(isLoose && !IsHeldOnGround(body));
    if (!overlap || TouchAtJoint(body, *other.AsPhysical(), overlap->point, overlap->normal)) return 0.0;
    if (isLoose && overlap->depth < far) return 0.0;
    TYVDynFactory& factory = detector_.solver_.GetFactory();
    double kept = encounter.GetKept();
    const double depth = FromImplDistance(factory, overlap->depth) + kept;
    kept = std::max(kept, encounter.FindSide(0.0, kept).depth);
    const bool staysIn = IsPressed(body) && !MayHavePassed(body) && HasOthersBehind(body, overlap->normal, nullptr);
    if (!(depth > kept) || staysIn) return 0.0;
    const double come = ToImplDistance(factory, depth - kept);
    const bool yields = isLoose && !HasOthersBehind(*other.AsPhysical(), -overlap->normal, &body);
    sunkPairs_.push_back({a, b, overlap->normal, come, kept, yields || (other.IsActive() && !isLoose)});
    return come;
}

void VEQDynCollisionDetection::Meetings::MeasurePlaces(int pair, std::vector<SunkPlace>& places) {
    const auto& [a, b, normal, nearer, kept, yields] = sunkPairs_[pair];
    TYVDynFactory& factory = detector_.solver_.GetFactory();
    travellers_[a].way.reset();
    if (travellers_[b].collidable->IsActive()) travellers_[b].way.reset();
    VEQDynPhysical* const body = travellers_[a].collidable->AsPhysical();
    VEQDynPhysical* const other = travellers_[b].collidable->AsPhysical();
    Meet(a, b).VisitPlaces(normal, FromImplDistance(factory, nearer), [&](const VEQDynCDContact& contact) {
        const VEQTYV3Point point = ToImplDistanceVector(factory, contact.point);
        if (TouchAtJoint(*body, *other, point, contact.normal)) return;
        places.push_back({pair, body, other->IsActive() && yields ? other : nullptr, point, contact.normal,
                          ToImplDistance(factory, contact.depth - kept), ToImplDistance(factory, kept)});
    });
}
