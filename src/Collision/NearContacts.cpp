#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "Collision/DetectorWorker.h"
#include "Collision/FrictionLever.h"
#include "Collision/SurfaceWay.h"
#include "Collision/VEQDynCollisionReduction.h"
#include "Frame/UnitScaling.h"
#include "Model/Contacts/TouchedShape.h"
#include "Model/Contacts/VEQDynCollisionRule.h"
#include "Model/Controllers/LedBody.h"
#include "Model/LastWay.h"
#include "Model/Simulation.h"
#include "Model/VEQDynWorld.h"

// The contacts of a pair that may touch: those that do, and by which rules others count that are near.

namespace {

/// A pair may have this many contacts before some are left out.
constexpr std::size_t manyContacts = 4;

/// Order of the touching elements, A's first. Contacts are few, so insertion sort; equal ones keep their order.
void SortByElements(std::vector<VEQDynCDContact>& contacts) {
    const auto key = [](const VEQDynCDContact& contact) { return std::tie(contact.elementA, contact.elementB); };
    for (std::size_t i = 1; i < contacts.size(); ++i) {
        for (std::size_t k = i; k > 0 && key(contacts[k]) < key(contacts[k - 1]); --k)
            std::swap(contacts[k], contacts[k - 1]);
    }
}

/// A ball touches smooth ground in one place, though its faces meet there. Held by those beside it as well, as by a pit
/// that it has pressed into the ground, it would be braked all the way, the more the longer the step. Only where it is
/// so slow that its weight turns it back from one face to the next within a step, it lies on both.
void LeaveFacesBeside(const VEQDynCollidable& a, const VEQDynCollidable& b, double h,
                      std::vector<VEQDynCDContact>& contacts) {
    constexpr double smooth = 0.99;  // cosine between the normals
    const auto isBall = [](const VEQDynCollidable& one) { return one.GetShape()->GetNbRestingContacts() == 1; };
    const VEQDynPhysical *ball = (isBall(a) ? a : b).AsPhysical(), *ground = (isBall(a) ? b : a).AsPhysical();
    if (contacts.size() < 2 || isBall(a) == isBall(b) || !ball || !ground || !ball->GetWorld()) return;
    const VEQDynCDContact below = *std::ranges::max_element(contacts, {}, &VEQDynCDContact::depth);
    if (below.isAhead) return;
    const VEQTYV3Vector rolling =
        ball->GetVelocity().linear -
        (ground->IsFixed() ? VEQTYV3Vector() : ground->GetPointVelocity(ball->GetState().comPosition));
    const double speed = rolling.Norm(), fall = h * ball->GetWorld()->GetGravity().Norm();
    std::erase_if(contacts, [&](const VEQDynCDContact& beside) {
        const double bend = (beside.normal - below.normal).Norm();
        return bend > 0.0 && Dot(beside.normal, below.normal) > smooth && (beside.isAhead || speed > bend * fall);
    });
}

/// Where a body gets to in a step if nothing changes its velocity.
struct Drift {
    Drift(const VEQDynPhysical& body, double h) : start(body.GetTransformationRef()), placement(start) {
        if (body.IsFixed() || IsLed(body)) return;
        const VEQTYV3Vector centre = body.GetState().comPosition, turn = body.GetTurnOfSurface();
        VEQTYV3x3Matrix rotation;
        rotation.SetRotation(turn, h * turn.Norm());
        placement = {centre + h * body.GetVelocity().linear + rotation * (start.GetVector() - centre),
                     rotation * start.GetMatrix()};
    }
    /// Of a point of the body that gets there.
    VEQTYV3Vector GetWay(const VEQTYV3Point& point) const { return point - start * (placement.Inverse() * point); }

    VEQTYVTransformation start, placement;
};

/// Two that slide along each other until they meet have the place of it elsewhere now. Returns how much that of A
/// counts. The faster one turns on its axle, the more: beside its own place, the surface of a roller would seem to come
/// up.
double GetShareOfPlace(const VEQDynPhysical& a, const VEQDynPhysical& b, double h) {
    constexpr double slight = 0.01;  // radians in a step
    const auto measure = [&](const VEQDynPhysical& body) {
        if (body.IsFixed()) return 0.0;
        const bool isLoose = body.constraints.empty() && !body.tree;
        const VEQTYV3Vector onAxle = body.GetVelocity().angular - body.GetTurnOfSurface();
        return (isLoose ? 0.0 : h * h * onAxle.SquareNorm()) + slight * slight;
    };
    const double ofA = measure(a), ofB = measure(b);
    return ofA / (ofA + ofB);
}

/// Whether contacts have held two bodies apart in the last step. Those that came together faster than loads bring them
/// have met by a blow.
bool WerePressed(const VEQDynPhysical& a, const VEQDynPhysical& b, double speedByLoads) {
    const auto hasPushed = [&](const VEQDynRef<VEQDynCollision>& contact) {
        const VEQDynContactData& info = contact->GetContactInfo();
        return !info.isAhead && contact->GetRowMultipliers()[0] > 0.0 &&
               -Dot(contact->GetSliding(), info.normal) <= speedByLoads;
    };
    return std::ranges::any_of(GetLastContacts(a, b), hasPushed);
}

/// Whether two bodies have touched in the last step on a side that looks this way, from B towards A. What hooks into
/// the other one, as rings of a chain do, touches it on several.
bool HaveTouchedOnSide(const VEQDynPhysical& a, const VEQDynPhysical& b, const VEQTYV3Vector& normal) {
    constexpr double sameSide = 0.7;  // cosine
    const auto isOnSide = [&](const VEQDynRef<VEQDynCollision>& contact) {
        const VEQDynContactData& info = contact->GetContactInfo();
        return !info.isAhead && (contact->GetCollidableA() == &a ? 1.0 : -1.0) * Dot(info.normal, normal) > sameSide;
    };
    return std::ranges::any_of(GetLastContacts(a, b), isOnSide);
}

bool IsAnyBall(const VEQDynShape& a, const VEQDynShape& b) {
    return a.GetKind() == eSphere || b.GetKind() == eSphere;
}

/// Whether somebody who lies on these contacts alone may turn about a line through them.
bool AreInLine(std::span<const VEQDynCDContact> contacts) {
    constexpr double straight = 1e-3;  // sine
    if (contacts.size() < 3) return true;
    const auto getWay = [&](const VEQDynCDContact& contact) { return contact.point - contacts.front().point; };
    const auto measure = [&](const VEQDynCDContact& contact) { return getWay(contact).SquareNorm(); };
    const VEQTYV3Vector longest = getWay(*std::ranges::max_element(contacts, {}, measure));
    return std::ranges::all_of(contacts, [&](const VEQDynCDContact& contact) {
        return Cross(getWay(contact), longest).Norm() <= straight * longest.SquareNorm();
    });
}

bool IsWheel(const VEQDynCollidable& one) {
    const VEQDynPhysical* body = one.AsPhysical();
    return body && (body->tree || !body->constraints.empty()) && TouchedShape(one).FindAxis();
}

}  // namespace

/// Of two bodies that loads may bring together in the step; in the host's units.
double VEQDynCollisionDetection::GetReach(const VEQDynCollidable& a, const VEQDynCollidable& b) const {
    const bool areBodies = a.GetObjectType() == eRigidBody && b.GetObjectType() == eRigidBody;
    return areBodies ? FromImplDistance(solver_.GetFactory(), a.reach + b.reach) : 0.0;
}

/// Finds the contacts that the shapes tell, or goes on with those of the last pass.
void VEQDynCollisionDetection::SearchPair(Pair& pair, int thread) {
    if (!pair.isSearched) return;
    Worker& worker = *workers_[thread];
    const VEQDynCollidable &a = *collidables_[pair.i], &b = *collidables_[pair.j];
    const Placed &placedA = placed_[pair.i], &placedB = placed_[pair.j];
    const bool areConvex = placedA.isConvex && placedB.isConvex;
    const bool areKept = pair.number >= 0 && placedA.isPlain && placedB.isPlain && !warmStart_;
    PairMemory* memory = areKept ? &memories_[pair.number] : nullptr;
    if (pair.number >= 0 && (haveChanged_[pair.i] || haveChanged_[pair.j]))
        memories_[pair.number].Forget();  // may be of another shape

    const auto isLed = [](const VEQDynCollidable& one) {
        const VEQDynPhysical* body = one.AsPhysical();
        return body && (IsLed(*body) || body->GetMotionNotes().isPushedOn);
    };
    pair.isAnyLed = isLed(a) || isLed(b);
    pair.wayOfCorners = GetWayOfCorners(pair);
    const bool isAnyField = a.GetForceField() || b.GetForceField();  // water that came late would push a raft on
    pair.mayLast = memory && !pair.isAnyLed && !isAnyField && pair.wayOfCorners == 0.0 &&
                   placedA.reach + placedB.reach == 0.0 &&
                   (placedA.stride - placedB.stride).Norm() < GetSlightWay(pair);
    std::vector<VEQDynCDContact>& contacts = worker.searched;
    pair.worker = thread;
    pair.first = contacts.size();
    if (pair.mayLast && CarryContactsAlong(pair, contacts)) {
        pair.areComplete = true;
    } else {
        if (memory && memory->contacts >= PairMemory::eComplete) memory->contacts = PairMemory::eNone;
        if (areConvex || !TakeOverSearch(pair, contacts)) {
            worker.narrowPhase.SetBodies(a, b, solver_.GetStep());
            Search(pair, memory, worker);
            pair.areCornersKnown = worker.narrowPhase.TellsNearCorners();
            pair.areComplete = areConvex && worker.narrowPhase.OnlyGraze();
        }
        if (pair.areComplete && memory) KeepContacts(pair, {});
    }
    pair.nb = contacts.size() - pair.first;
}

/// Lets the worker have the contacts that count: some of those that the shapes tell, and others that are near.
void VEQDynCollisionDetection::CompleteContacts(Pair& pair, Worker& worker) {
    std::vector<VEQDynCDContact>& contacts = worker.found;
    const auto searched = workers_[pair.worker]->searched.begin() + pair.first;
    contacts.assign(searched, searched + pair.nb);
    if (pair.areComplete) return;
    const VEQDynCollidable &a = *collidables_[pair.i], &b = *collidables_[pair.j];
    const Placed &placedA = placed_[pair.i], &placedB = placed_[pair.j];
    const bool areConvex = placedA.isConvex && placedB.isConvex;
    if (areConvex && contacts.size() == 1 && IsAnyBall(*placedA.shape, *placedB.shape)) return;  // there are no others
    worker.narrowPhase.SetBodies(a, b, solver_.GetStep());
    if (contacts.empty()) KeepTouch(pair, worker);
    if (contacts.empty()) MeetAtOnce(pair, worker);
    // Who is led over an edge tips over whichever corner is left out. Two rectangles overlap in up to eight.
    const std::size_t most = pair.isAnyLed ? 2 * manyContacts : manyContacts;
    const auto reduce = [&](std::size_t first) {
        if (contacts.size() > first + most && a.IsContactReductionAllowed() && b.IsContactReductionAllowed()) {
            VEQDynCollisionReduction::Run(contacts, first);
        }
    };
    if (pair.wayOfCorners > 0.0) {
        const auto isAhead = [](const VEQDynCDContact& contact) { return contact.isAhead; };
        worker.corners.clear();
        std::ranges::copy_if(contacts, std::back_inserter(worker.corners), isAhead);
        std::erase_if(contacts, isAhead);
    }
    const auto isOnePiece = [](const Placed& one) { return one.isConvex || one.shape->GetKind() == ePlane; };
    const double frictionArm =
        isOnePiece(placedA) && isOnePiece(placedB) ? MeasureFrictionArm(contacts, *placedA.shape, *placedB.shape) : 0.0;
    reduce(0);
    SetFrictionLevers(frictionArm, contacts);
    if (IsWheel(a) || IsWheel(b)) AddMiddleOfLine(contacts);
    const std::size_t nbTouching = contacts.size();
    bool areKnown = !pair.isKept && pair.areCornersKnown;
    if (GetReach(a, b) > 0.0 && (contacts.empty() || !areConvex)) {
        FindContactsAhead(*a.AsPhysical(), *b.AsPhysical(), areConvex ? 0.0 : pair.wayOfCorners, worker);
        areKnown &= worker.narrowPhase.TellsNearCorners();
    }
    if (pair.wayOfCorners > 0.0 && (nbTouching > 0 || (pair.isAnyLed && !contacts.empty()))) {
        areKnown &= !areConvex || nbTouching > 0;
        AddCornersAhead(pair, areKnown ? 0.0 : pair.wayOfCorners, worker);
    } else if (areConvex && GetWayOfPressed(pair) > 0.0 && HaveTouchedMore(pair, contacts)) {
        AddCornersAhead(pair, GetSlightWay(pair), worker);
    }
    reduce(nbTouching);
    if (areConvex && !pair.isAnyLed && nbTouching > 0 && contacts.size() > nbTouching)
        KeepCorners(pair, nbTouching, contacts);
    if (!areConvex && !IsCompound(a) && !IsCompound(b)) LeaveFacesBeside(a, b, solver_.GetStep(), contacts);
    SortByElements(contacts);
    if (!pair.mayLast || contacts.empty() || pair.isKept) return;
    const bool mayRoll = (placedA.isRound || placedB.isRound) && AreInLine(contacts);
    if (mayRoll && !(SurfaceWay::Knows(*placedA.shape) && SurfaceWay::Knows(*placedB.shape))) return;
    KeepContacts(pair, contacts);
    if (mayRoll) memories_[pair.number].contacts = PairMemory::eRolling;
}

/// So far loads may bring two bodies together in the step, if they have pressed each other in the last one; else 0.
double VEQDynCollisionDetection::GetWayOfPressed(const Pair& pair) const {
    const VEQDynPhysical *a = collidables_[pair.i]->AsPhysical(), *b = collidables_[pair.j]->AsPhysical();
    if (!a || !b) return 0.0;
    const auto measureWay = [](const VEQDynPhysical& body) {
        return body.IsFixed() ? 0.0 : body.GetMotionNotes().wayByLoads.Norm();
    };
    const double way = measureWay(*a) + measureWay(*b);
    const bool arePressed = way > 0.0 && WerePressed(*a, *b, way / solver_.GetStep());
    return arePressed ? FromImplDistance(solver_.GetFactory(), way) : 0.0;
}

/// Who goes along a curved way does so straight on in each step, and by its end may be a hair away from what loads
/// press him to. They still touch where these close the gap within a step, though the two part. So do those whom a blow
/// has left that near.
void VEQDynCollisionDetection::KeepTouch(Pair& pair, Worker& worker) {
    if (!collidables_[pair.i]->AsPhysical() || !collidables_[pair.j]->AsPhysical()) return;
    const VEQDynPhysical &a = *collidables_[pair.i]->AsPhysical(), &b = *collidables_[pair.j]->AsPhysical();
    if (GetLastContacts(a, b).empty()) return;
    const double afterBlow = FromImplDistance(solver_.GetFactory(), MeasureGapAfterBlow(a, b, solver_.GetStep())),
                 reach = std::max(GetWayOfPressed(pair), afterBlow);
    if (!(reach > 0.0)) return;
    const Placed &placedA = placed_[pair.i], &placedB = placed_[pair.j];
    worker.narrowPhase.BeginPair(nullptr, 0, 0, {}, nullptr);
    worker.narrowPhase.LookAhead({}, reach);
    if (!pair.isAnyLed) worker.narrowPhase.LookForCorners(reach);
    worker.narrowPhase.ComputePair(placedA.GetOperand(), placedB.GetOperand(), &worker.found);
    pair.areCornersKnown = worker.narrowPhase.TellsNearCorners();
    std::erase_if(worker.found, [&](const auto& contact) { return !HaveTouchedOnSide(a, b, contact.normal); });
    for (VEQDynCDContact& contact : worker.found)
        contact.isAhead = false;
    pair.isKept = !worker.found.empty();
}

/// Who has gone back to where he has met somebody may be a hair away from him there, or from others whom he would have
/// met next. They touch, or the blow would never come: he would go back again in each step, and press others aside.
/// Mechanisms hand on a blow one by one, as a cradle does.
void VEQDynCollisionDetection::MeetAtOnce(Pair& pair, Worker& worker) {
    const VEQDynPhysical *a = collidables_[pair.i]->AsPhysical(), *b = collidables_[pair.j]->AsPhysical();
    const auto waits = [](const VEQDynPhysical* body) { return body->delay.time > 0.0; };
    if (!a || !b || (!waits(a) && !waits(b)) || (IsLedByJoints(*a) && IsLedByJoints(*b))) return;
    TYVDynFactory& factory = solver_.GetFactory();
    const double h = solver_.GetStep();
    const Drift ofA(*a, h), ofB(*b, h);
    const auto measureWay = [h](const VEQDynPhysical& body) {
        return h * (body.GetVelocity().linear.Norm() + body.GetRadius() * body.GetVelocity().angular.Norm());
    };
    worker.narrowPhase.BeginPair(nullptr, 0, 0, {}, nullptr);
    worker.narrowPhase.LookAhead({}, FromImplDistance(factory, atOnce * (measureWay(*a) + measureWay(*b))));
    worker.narrowPhase.ComputePair(placed_[pair.i].GetOperand(), placed_[pair.j].GetOperand(), &worker.found);
    pair.areCornersKnown = worker.narrowPhase.TellsNearCorners();
    std::erase_if(worker.found, [&](const VEQDynCDContact& contact) {
        const VEQTYV3Point point = ToImplDistanceVector(factory, contact.point);
        const double approach = -Dot(ofA.GetWay(point) - ofB.GetWay(point), contact.normal);
        return !(-contact.depth < atOnce * FromImplDistance(factory, approach));
    });
    for (VEQDynCDContact& contact : worker.found) {
        contact.isAhead = false;
        contact.depth = std::max(contact.depth, 0.0);  // or they would not rebound in full
    }
    pair.isKept = !worker.found.empty();
}

/// Whether two bodies touch, but have done so in more places in the last step, or in places farther apart: of a round
/// one, a piece of its rim may be all that touches now.
bool VEQDynCollisionDetection::HaveTouchedMore(const Pair& pair, std::span<const VEQDynCDContact> touching) const {
    constexpr double asFar = 0.98;  // share; with less than that, a disc may tip over what is left
    const bool isAnyRound = placed_[pair.i].isRound || placed_[pair.j].isRound;
    if (touching.empty() || (touching.size() >= manyContacts && !isAnyRound)) return false;
    const VEQDynPhysical *a = collidables_[pair.i]->AsPhysical(), *b = collidables_[pair.j]->AsPhysical();
    if (!a || !b) return false;
    const std::span former = GetLastContacts(*a, *b);
    const auto touched = [](const auto& contact) { return !contact->GetContactInfo().isAhead; };
    if (former.size() > touching.size() && std::ranges::count_if(former, touched) > std::ssize(touching)) return true;
    if (touching.size() < manyContacts) return false;
    const auto measureSpan = [](const auto& contacts, const auto& getPoint) {
        double square = 0.0;
        for (const auto& one : contacts) {
            for (const auto& other : contacts)
                square = std::max(square, (getPoint(one) - getPoint(other)).SquareNorm());
        }
        return std::sqrt(square);
    };
    const double now = measureSpan(touching, [](const VEQDynCDContact&contact) { return contact.point; }),
                 before = measureSpan(former, [](const auto&contact) { return contact->GetContactInfo().point; });
    return now < asFar * FromImplDistance(solver_.GetFactory(), before);
}

/// What is pressed to a face lies on all corners there, though some have lifted by a hair, as those of a tin do on a
/// tray that goes along an arc: it would tip over the others. A hand does not press evenly: it may turn a body over
/// them.
void VEQDynCollisionDetection::KeepCorners(Pair& pair, std::size_t nbTouching, std::span<VEQDynCDContact> contacts) {
    const double reach = GetWayOfPressed(pair);
    for (VEQDynCDContact& corner : contacts.subspan(nbTouching)) {
        if (!(-corner.depth < reach)) continue;
        corner.isAhead = false;
        pair.isKept = true;
    }
}

/// Of two of whom one can move; in the host's units.
double VEQDynCollisionDetection::GetRadiusOfSmaller(const VEQDynCollidable& a, const VEQDynCollidable& b) const {
    const double radius = a.IsFixed()   ? b.GetRadius()
                          : b.IsFixed() ? a.GetRadius()
                                        : std::min(a.GetRadius(), b.GetRadius());
    return FromImplDistance(solver_.GetFactory(), radius);
}

/// How near the corners of two bodies in touch may be to count as well; 0: the others alone do.
double VEQDynCollisionDetection::GetWayOfCorners(const Pair& pair) const {
    const VEQDynCollidable &a = *collidables_[pair.i], &b = *collidables_[pair.j];
    const Placed &placedA = placed_[pair.i], &placedB = placed_[pair.j];
    const bool areConvex = placedA.isConvex && placedB.isConvex;
    if (areConvex && IsAnyBall(*placedA.shape, *placedB.shape)) return 0.0;  // it touches in one place
    const double radius = GetRadiusOfSmaller(a, b);
    if (pair.isAnyLed)
        return radius;  // who is led or pushed to where he cannot go may turn over, and has to know where
    // Bodies that a load would take farther in the step than they are large, as between the jaws of a vice, seldom
    // touch all over: they lean on an edge or a corner, and would turn about it through each other. So do those on whom
    // a blow has just come down, which goes on to others now, and those who land so fast that all their corners come
    // down within the step, though one is first. Others only tilt as far as they fall in the step; where they have just
    // come to lie, as from slab to slab, no contact of the last step holds them.
    constexpr double leaning = 0.1;  // as a share of the radius, and so about the angle at which they may lean
    const double reach = placedA.reach + placedB.reach;
    const double leap = std::max({placedA.leap, placedB.leap, (placedA.stride - placedB.stride).Norm()});
    const bool mayLean = reach > radius || leap > leaning * radius;
    double way = 0.0;
    if (areConvex && a.GetObjectType() == eRigidBody && b.GetObjectType() == eRigidBody)
        way = mayLean ? leaning * radius : std::min(reach, leaning * radius);
    // A corner that sinks in while nothing pushes it would get back energy that it has never given.
    constexpr double farthest = 0.5;  // as a share of the radius
    const VEQDynCollisionRule* rule =
        solver_.IsInJointCoordinates() ? VEQDynCollidable::FindCollisionRule(a, b).rule : nullptr;
    if (rule && rule->GetCollisionModel() && rule->GetCollisionModel()->GetType() == CollisionModelImpact) {
        double speed = 0.0;
        for (const VEQDynCollidable* collidable : {&a, &b}) {
            const VEQDynPhysical* body = collidable->AsPhysical();
            if (!body || body->IsFixed()) continue;
            const VEQDynTwist velocity = body->GetVelocity();
            speed += velocity.linear.Norm() + body->GetRadius() * velocity.angular.Norm();
        }
        way = std::max(way,
                       std::min(FromImplDistance(solver_.GetFactory(), solver_.GetStep() * speed), farthest * radius));
    }
    return way;
}

/// For operators that do not tell them. Convex shapes show there which faces they turn to each other. Others are moved
/// together, but not so far that they would be nearer to the other side of each other.
void VEQDynCollisionDetection::FindCornersAhead(const Pair& pair, VEQDynCDContact met, double way, Worker& worker) {
    constexpr double farthest = 0.4;  // as a share of what both measure along the normal
    const Placed &a = placed_[pair.i], &b = placed_[pair.j];
    const VEQTYV3Vector normal = met.normal;
    worker.corners.clear();
    if (a.isConvex && b.isConvex) {
        const VEQTYVTransformation toA = a.placement.Inverse();
        met.point = toA * met.point;
        met.normal = toA * normal;
        for (VEQDynCDContact corner :
             worker.clipper.Run({*a.shape, *b.shape, toA * b.placement}, met, GetSlightWay(pair), way)) {
            corner.point = a.placement * corner.point;
            corner.normal = normal;
            corner.isAhead = true;
            worker.corners.push_back(corner);
        }
        return;
    }
    double height = 0.0;
    for (const Placed* one : {&a, &b}) {
        const auto extent = one->shape->GetExtent(one->placement.GetMatrix().MultTranspose(normal), way);
        height += extent.upper - extent.lower;
    }
    way = std::min(way, farthest * height);
    worker.narrowPhase.BeginPair(nullptr, 0, 0, normal, nullptr);
    worker.narrowPhase.ComputePair(
        {a.shape, VEQTYVTransformation(a.placement.GetVector() - way * normal, a.placement.GetMatrix()), 0, 0,
         a.carrier},
        b.GetOperand(), &worker.corners);
    for (VEQDynCDContact& corner : worker.corners) {
        corner.depth -= way * Dot(corner.normal, normal);
        corner.isAhead = true;
    }
}

/// Adds the corners and edges that are near besides those that touch, for each side that does. A way of 0 tells that
/// the worker knows them.
void VEQDynCollisionDetection::AddCornersAhead(const Pair& pair, double way, Worker& worker) {
    constexpr double same = 0.02,  // distance of contacts across the normal that are one, as a share of the radius
        sameSide = 0.7;            // cosine
    const double apart = same * GetRadiusOfSmaller(*collidables_[pair.i], *collidables_[pair.j]);
    const std::size_t nbMet = worker.found.size();
    for (std::size_t i = 0; i < nbMet; ++i) {
        const VEQTYV3Vector normal = worker.found[i].normal;
        const auto isOnSide = [&](const VEQDynCDContact& other) { return Dot(other.normal, normal) > sameSide; };
        const auto begin = worker.found.begin();
        if (std::any_of(begin, begin + static_cast<std::ptrdiff_t>(i), isOnSide)) continue;
        if (way > 0.0) FindCornersAhead(pair, worker.found[i], way, worker);
        for (const VEQDynCDContact& corner : worker.corners) {
            const bool isTouching = std::any_of(
                worker.found.begin(), worker.found.begin() + static_cast<std::ptrdiff_t>(nbMet),
                [&](const auto& other) {
                    return isOnSide(other) && Cross(corner.point - other.point, normal).SquareNorm() < apart * apart;
                });
            if (corner.depth <= 0.0 && !isTouching && isOnSide(corner)) worker.found.push_back(corner);
        }
    }
}

/// Bodies that pass each other do not meet, however near they are now. So we look where their speeds take them, and let
/// loads bring them together from there; the contacts are told for where they stand now.
void VEQDynCollisionDetection::FindContactsAhead(const VEQDynPhysical& a, const VEQDynPhysical& b, double wayOfCorners,
                                                 Worker& worker) {
    TYVDynFactory& factory = solver_.GetFactory();
    const double h = solver_.GetStep();
    const Drift ofA(a, h), ofB(b, h);
    const MotionNotes &notesOfA = a.GetMotionNotes(), &notesOfB = b.GetMotionNotes();
    const VEQTYV3Vector byLoads = notesOfA.wayByLoads - notesOfB.wayByLoads;

    const std::size_t nbTouching = worker.found.size();
    worker.narrowPhase.BeginPair(nullptr, 0, 0, {}, nullptr);
    worker.narrowPhase.LookAhead(
        FromImplDistanceVector(factory, byLoads),
        FromImplDistance(factory, byLoads.Norm() + notesOfA.wayByOthers + notesOfB.wayByOthers));
    worker.narrowPhase.LookForCorners(wayOfCorners);
    worker.narrowPhase.ComputePair(VEQDynNarrowPhase::Place(a, FromImplTransformation(factory, ofA.placement)),
                                   VEQDynNarrowPhase::Place(b, FromImplTransformation(factory, ofB.placement)),
                                   &worker.found);
    const auto areTouching = [&](const VEQDynCDContact& ahead) {
        return std::any_of(worker.found.begin(), worker.found.begin() + static_cast<std::ptrdiff_t>(nbTouching),
                           [&](const VEQDynCDContact& contact) {
                               return contact.elementA == ahead.elementA && contact.elementB == ahead.elementB;
                           });
    };
    const auto isOnTouchingSide = [&](const VEQDynCDContact& ahead) {
        constexpr double sameSide = 0.9;  // cosine
        return std::any_of(worker.found.begin(), worker.found.begin() + static_cast<std::ptrdiff_t>(nbTouching),
                           [&](const auto& contact) { return Dot(contact.normal, ahead.normal) > sameSide; });
    };
    const double deepest = FromImplDistance(factory, VEQDynCollision::MeasureDeepest(a, b, h));
    std::size_t nbKept = nbTouching;
    for (std::size_t i = nbTouching; i < worker.found.size(); ++i) {
        VEQDynCDContact contact = worker.found[i];
        const VEQTYV3Point point = ToImplDistanceVector(factory, contact.point);
        const VEQTYV3Vector wayOfB = ofB.GetWay(point), apart = ofA.GetWay(point) - wayOfB,
                            slide = apart - Dot(apart, contact.normal) * contact.normal;
        const double approach = -FromImplDistance(factory, Dot(apart, contact.normal));
        contact.depth -= approach;
        // A ring that lands in another one touches it on four sides, and would slip past if only the first one held.
        // Corners of one side come down one after the other.
        contact.isAhead = nbTouching == 0 || isOnTouchingSide(contact) || !(-contact.depth < atOnce * approach);
        contact.point -= FromImplDistanceVector(factory, wayOfB + GetShareOfPlace(a, b, h) * slide);
        // Who comes over the edge of the next slab is as deep there as he is already.
        if (contact.depth < deepest) contact.depth = std::min(contact.depth, 0.0);
        if (contact.depth <= 0.0 && !areTouching(contact)) worker.found[nbKept++] = contact;
    }
    worker.found.resize(nbKept);
    if (nbKept > 0) return;

    // Who is fast may have left the other behind by then. What a hand pushes on may come back to it as fast.
    double back = 0.0;
    const auto getDrift = [&](const VEQDynPhysical& body) {
        if (body.IsFixed() || IsLed(body)) return VEQTYV3Vector();
        const VEQTYV3Vector drift = h * body.GetVelocity().linear;
        if (!body.GetMotionNotes().isPushedOn) return drift;
        back += drift.Norm();
        return VEQTYV3Vector();
    };
    VEQTYV3Vector way = getDrift(a) - getDrift(b) + byLoads;
    if (back > 0.0 && way != VEQTYV3Vector()) way += back / way.Norm() * way;
    worker.narrowPhase.BeginPair(nullptr, 0, 0, {}, nullptr);
    worker.narrowPhase.LookAhead(FromImplDistanceVector(factory, way), FromImplDistance(factory, way.Norm()));
    worker.narrowPhase.LookForCorners(wayOfCorners);
    const Placed &placedA = placed_[a.detectorIndex], &placedB = placed_[b.detectorIndex];
    worker.narrowPhase.ComputePair(placedA.GetOperand(), placedB.GetOperand(), &worker.found);
}
