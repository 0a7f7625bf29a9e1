#include <algorithm>
#include <atomic>
#include <cmath>
#include <utility>

#include "Joint/Controllers/VEQDynKeyframeConstraint.h"
#include "Joint/Springs/VEQDynSpringBase.h"
#include "Joint/VEQDynJoint.h"
#include "Model/Controllers/LedBody.h"
#include "Model/Forces/VEQDynForce.h"
#include "Model/LastWay.h"
#include "Model/VEQDynEventManager.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/BodyValues.h"
#include "Solvers/MotionOwner.h"
#include "Solvers/VEQDynMotionSolverImp.h"

// How far bodies go in a step: before it, so that contacts are found ahead; after it, so that nobody passes others. A
// step in which somebody has done so is taken back.

namespace {

/// Share of a body's radius that it hardly sinks in at rest. Loads that take it farther in a step may take it through
/// others.
constexpr double farShare = 0.01;

double MeasureWay(const VEQDynPhysical& body) {
    const MotionNotes& notes = body.GetMotionNotes();
    return notes.wayByLoads.Norm() + notes.wayByOthers;
}

bool GoesFar(const VEQDynPhysical& body) {
    return MeasureWay(body) > farShare * body.GetRadius();
}

/// Whether its speed takes it so far that it may pass who comes to meet it.
bool IsFast(const VEQDynPhysical& body, double h) {
    const double thickness = body.GetHalfThickness();
    const VEQDynTwist velocity = body.GetVelocity();
    return h * (velocity.linear.Norm() + (body.GetRadius() - thickness) * velocity.angular.Norm()) >
           farToMeet * thickness;
}

/// What may press a body to others and lasts: its weight, and forces of the host. Springs let go of what they throw.
double MeasureLoad(const VEQDynPhysical& body) {
    double load = body.GetWorld() ? body.GetMass() * body.GetWorld()->GetGravity().Norm() : 0.0;
    for (const auto& force : body.GetForceElements())
        load += force->IsOfSpring() ? 0.0 : force->GetForce().Norm();
    return load;
}

/// Part of a way that its speed does not explain.
double MeasureRest(const VEQTYV3Vector& way, const VEQTYV3Vector& speed, double h) {
    const double square = speed.SquareNorm();
    return (way - (square > 0.0 ? std::clamp(Dot(way, speed) / square, 0.0, h) : 0.0) * speed).Norm();
}

}  // namespace

std::span<VEQDynPhysical* const> VEQDynMotionSolverImp::GetThoseWithWays() {
    return haveSleepersWays_ ? GetLively() : awake_;
}

/// Farther than any body falls in a step, and than it may sink in at rest.
double VEQDynMotionSolverImp::GetFarWay(const VEQDynPhysical& body) const {
    return farShare * body.GetRadius() + (world_ ? step_ * step_ * world_->GetGravity().Norm() : 0.0);
}

bool VEQDynMotionSolverImp::IsPartOfStep() const {
    return step_ < solver_.GetWholeStep();
}

bool VEQDynMotionSolverImp::WantsParts() const {
    constexpr double slightlyLonger = 1.5;
    return step_ > slightlyLonger * wantedPart_;
}

/// A light link between a heavy load and what it touches, as of a rope on a pulley or of a bridge, stands where the two
/// balance, and swings about that place. A step that is too long for this would throw the load, or let it through. Who
/// loses touch for a moment has the load on him again in the next one: so parts only grow little by little.
void VEQDynMotionSolverImp::MeasureLongestPart() {
    constexpr double mostParts = 20.0;
    wantedPart_ = FindLongestPartOfModes();
    if (joints_.empty() && springs_.empty()) return;
    const double whole = solver_.GetOutputTimeStep();
    wantedPart_ = std::min(wantedPart_, std::max(FindLongestPartOfThrows(), whole / mostParts));
    if (joints_.empty()) return;
    double shortest = whole * whole;  // its square
    bool areWeighed = false;
    const auto weigh = [&](const VEQDynPhysical* body) { return IsMoved(*body) ? ofGroups_[*body] : 0.0; };
    for (const TouchingPair& pair : pairs_) {
        double force = 0.0;
        for (const VEQDynRef<VEQDynCollision>& contact : GetContacts(pair))
            force += contact->GetRowMultipliers()[0];
        for (const VEQDynPhysical* link : {pair.a, pair.b}) {
            const bool isLink = IsMoved(*link) && !link->constraints.empty();
            if (!isLink || !(MeasureSwing(*link, force) < shortest)) continue;
            if (!std::exchange(areWeighed, true)) WeighGroups();
            // One of the two carries the other; what is more was a blow.
            const double lasting = std::min(force, std::max(weigh(pair.a), weigh(pair.b)));
            shortest = std::min(shortest, MeasureSwing(*link, lasting));
        }
    }
    if (shortest < whole * whole) wantedPart_ = std::min(wantedPart_, std::max(std::sqrt(shortest), whole / mostParts));
}

/// What lies on a body that a spring throws flies on as fast as it is where an end stop holds that, or springs draw it
/// back. A long step would miss the rest of the throw, so loads are to take such a body no farther in one than half its
/// thickness. Others may drive it by joints, as limbs do the string of a bow: then the step has told how far. What
/// falls does so with all that lies on it, and a hand leads its body evenly.
double VEQDynMotionSolverImp::FindLongestPartOfThrows() const {
    const VEQTYV3Vector fall = world_ ? step_ * step_ * world_->GetGravity() : VEQTYV3Vector();
    const auto mayGoFar = [](const VEQDynPhysical* body) { return body->GetMotionNotes().mayGoFar; };
    const auto mayOthersTakeIt = [&](const VEQDynPhysical& body) {
        const VEQDynMSSimuIsland* island = FindIsland(body);
        return island && std::ranges::any_of(island->GetBodies(), mayGoFar);
    };
    double square = HUGE_VAL;
    for (const TouchingPair& pair : pairs_) {
        for (const bool isOther : {false, true}) {
            const VEQDynPhysical &thrower = isOther ? *pair.b : *pair.a, &load = isOther ? *pair.a : *pair.b;
            const MotionNotes& notes = thrower.GetMotionNotes();
            const bool mayThrow = !notes.isPushedOn && !thrower.constraints.empty();
            if (!mayThrow || !load.constraints.empty() || !IsMoved(thrower) || !IsMoved(load)) continue;
            const VEQTYV3Vector faster = thrower.GetState().linearVelocity - thrower.GetPreviousState().velocity[0];
            const double far = thrower.GetHalfThickness(),
                         way = ((notes.mayGoFar ? notes.wayByLoads : step_ * faster) - fall).Norm();
            if (way > far && IsFast(thrower, step_) && mayOthersTakeIt(thrower))
                square = std::min(square, step_ * step_ * far / way);
        }
    }
    return std::sqrt(square);
}

/// Square of the longest step that follows how a link swings where this force presses it. What cannot turn against
/// another body, such as a finger that slides in a hand, only swings with that.
double VEQDynMotionSolverImp::MeasureSwing(const VEQDynPhysical& link, double force) const {
    // Radians. Who hangs on a single joint only turns about that; others are pushed out of a taut line as well.
    constexpr double widestOfLink = 0.5, widestOfEnd = 0.75;
    const double widestSwing = link.constraints.size() == 1 ? widestOfEnd : widestOfLink;
    double mass = link.GetMass();
    for (const VEQDynConstraint* constraint : link.constraints) {
        if (!constraint->IsJoint()) continue;
        const auto& joint = static_cast<const VEQDynJoint&>(*constraint);
        if (!joint.GetFreedom().IsKnown() || !joint.GetFreedom().GetTurns().empty()) continue;
        const VEQDynPhysical& other = &joint.GetBodyA() == &link ? joint.GetBodyB() : joint.GetBodyA();
        if (!IsMoved(other)) return HUGE_VAL;
        mass += other.GetMass();
    }
    return force > 0.0 && mass > 0.0 ? widestSwing * widestSwing * mass * link.GetHalfLength() / force
                                     : HUGE_VAL;  // a host may give negative masses
}

/// Mechanisms with all that lies loose on them. Where several lie in a heap, each mostly rests on others as well.
void VEQDynMotionSolverImp::WeighGroups() {
    ofGroups_.Begin(physicals_.size());
    for (const VEQDynJoint* joint : actingJoints_)
        JoinTied(*joint, ofGroups_.groups);
    for (const TouchingPair& pair : pairs_) {
        const bool isAnyLoose = pair.a->constraints.empty() || pair.b->constraints.empty();
        if (isAnyLoose && IsMoved(*pair.a) && IsMoved(*pair.b))
            ofGroups_.groups.Join(pair.a->motionIndex, pair.b->motionIndex);
    }
    for (const VEQDynPhysical* body : awake_) {
        if (IsMoved(*body) && world_) ofGroups_[*body] += MeasureLoad(*body);
    }
}

/// Whether some body might press a jointed one so hard, once they touch, that the step has to be taken in parts.
bool VEQDynMotionSolverImp::MayWantParts() {
    if (HasModes()) return true;
    if (joints_.empty() || !world_) return false;
    double force = 0.0, shortest = HUGE_VAL;
    for (const VEQDynPhysical* body : GetLively()) {
        if (IsMoved(*body)) force = std::max(force, MeasureLoad(*body));
    }
    for (const auto& joint : joints_) {
        for (const VEQDynPhysical* link : {&joint->GetBodyA(), &joint->GetBodyB()}) {
            if (!joint->isOff && IsMoved(*link)) shortest = std::min(shortest, MeasureSwing(*link, force));
        }
    }
    return shortest < step_ * step_;
}

/// Loads take small bodies far in a step, and light ones that are pressed hard: through each other, if nobody looks who
/// is on their way. What joints tie together goes about as far as the fastest of them.
bool VEQDynMotionSolverImp::ForeseeWays() {
    FindAwake();
    const bool meetsWhereTheyTouch = GetIntegratorType() == TYVDyn_DASSL;
    const auto mayTouch = [](const auto* body) { return body->GetShape() || body->GetObjectType() != eRigidBody; };
    const bool mayAnyTouch = std::ranges::any_of(GetLively(), mayTouch);
    const VEQTYV3Vector fall = world_ ? step_ * step_ * world_->GetGravity() : VEQTYV3Vector();
    BeginWays(fall, mayAnyTouch && !meetsWhereTheyTouch);
    if (meetsWhereTheyTouch) return false;
    if (!mayAnyTouch) return IsPartOfStep() || HasModes();
    const auto areAnyFar = [this] {
        return std::ranges::any_of(GetThoseWithWays(), [](const auto* b) { return GoesFar(*b); });
    };
    if (!joints_.empty() && areAnyFar()) LeadByJoints(fall);
    for (const auto& joint : joints_) {
        if (joint->isOff) continue;
        joint->ForEachBody([&](VEQDynPhysical& body) { Note(body).mayGoFar |= joint->IsDriven(); });
    }
    if (areAnyFar()) SetReaches(fall);
    // Loose bodies that are only fast are stopped afterwards.
    const auto mayPass = [&](const VEQDynPhysical* body) {
        return (body->GetMotionNotes().mayGoFar && IsMoved(*body)) ||
               (body->IsActive() && (HasTies() || body->tree) && IsFast(*body, step_));
    };
    // Motors between bodies may give them any speed within the step.
    const auto drives = [](const auto& grip) { return grip->IsDriving(); };
    return IsPartOfStep() || MayWantParts() || std::ranges::any_of(awake_, mayPass) ||
           std::ranges::any_of(grips_, drives) || MayEndThrow();
}

/// Whether an end stop may be met in the step, while something loose lies on what a joint moves.
bool VEQDynMotionSolverImp::MayEndThrow() {
    const auto mayMeetStop = [&](const auto& joint) {
        if (joint->isOff) return false;
        VEQDynConstraintRow rows[VEQDynJoint::maxRows];
        const std::span stops(rows, joint->BuildRows(step_, rows, false));
        return std::ranges::any_of(stops, [&](const VEQDynConstraintRow& row) {
            const double room = -row.side * row.room,
                         speed = -row.side * (ComputePower(GetLoad(row, 0), joint->GetBodyA().GetVelocity()) +
                                              ComputePower(GetLoad(row, 1), joint->GetBodyB().GetVelocity()));
            return row.IsHardStop() && room > 0.0 && room < 2.0 * step_ * speed;
        });
    };
    const auto carries = [&](const VEQDynPhysical& a, const VEQDynPhysical& b) {
        return IsMoved(a) && IsMoved(b) && IsJointed(a) && !IsJointed(b);
    };
    // By what bodies remember, which snapshots hold, too.
    const auto isThrown = [&](const VEQDynPhysical* body) {
        return std::ranges::any_of(body->GetCollisionMap(), [&](const VEQDynCollisionMapItem& item) {
            const VEQDynPhysical& other = *item.GetOther()->AsPhysical();
            return item.GetAge() == -1 && !item.GetCollisions().empty() &&
                   (carries(*body, other) || carries(other, *body));
        });
    };
    return !joints_.empty() && std::ranges::any_of(GetLively(), isThrown) && std::ranges::any_of(joints_, mayMeetStop);
}

/// A cloth meets bodies on their ways through the step, so it has to hear of all that may come to it.
void VEQDynMotionSolverImp::LetClothsLookAround() {
    const auto isCloth = [](const VEQDynPhysical* body) { return body->GetObjectType() == eCloth; };
    double fastest = 0.0;
    for (const VEQDynPhysical* body : GetLively()) {
        if (!body->IsActive() || isCloth(body)) continue;
        const VEQDynTwist velocity = body->GetVelocity();
        fastest = std::max(fastest, velocity.linear.Norm() + body->GetRadius() * velocity.angular.Norm());
    }
    for (VEQDynPhysical* body : GetLively()) {
        if (isCloth(body)) body->reach = step_ * fastest;
    }
}

/// Forgets the ways of the last step, and finds those by loads if somebody asks for them.
void VEQDynMotionSolverImp::BeginWays(const VEQTYV3Vector& fall, bool areWanted) {
    const std::size_t nbSprings = areWanted ? springs_.size() : 0;
    for (std::size_t i = 0; i < nbSprings; ++i) {  // whose loads of the last step are over
        if (IsMoved(springs_[i]->GetBodyA()) || IsMoved(springs_[i]->GetBodyB()))
            springs_[i]->ComputeWholeForces(HUGE_VAL);
    }
    std::atomic<bool> areAnyCloths = false;
    VisitSideBySide(GetThoseWithWays(), [&](VEQDynPhysical& body) {
        MotionNotes& notes = Note(body);
        notes.wayByLoads = notes.turnByLoads = {};
        notes.wayByOthers = 0.0;
        notes.mayGoFar &= IsPartOfStep();
        notes.isPushedOn = false;
        body.reach = 0.0;
        body.drift = {};
        if (body.GetObjectType() == eCloth) areAnyCloths = true;
        if (areWanted && body.IsActive()) SetWayByLoads(body, fall);
    });
    haveSleepersWays_ = areAnyCloths || IsPartOfStep();
    if (areAnyCloths) LetClothsLookAround();
    if (areWanted) SetWaysByOthers();
}

void VEQDynMotionSolverImp::SetWayByLoads(VEQDynPhysical& body, const VEQTYV3Vector& fall) {
    const double h = step_;
    MotionNotes& notes = Note(body);
    notes.springForces = 0.0;
    body.ComputeResultantForce(h);
    VEQDynTwist change = body.ComputeAcceleration(true);
    // A loose one that is kicked is as fast from the beginning as if the host had set its speed.
    if (body.HasLoads() && !IsJointed(body)) change = change - 1.0 / h * body.ComputeResponse(body.GetKick());
    notes.wayByLoads = h * h * change.linear;
    notes.turnByLoads = h * h * change.angular;
    if (!body.HasLoads()) return;
    const double way = (notes.wayByLoads - fall).Norm() + h * body.GetRadius() * h * change.angular.Norm();
    notes.mayGoFar |= way > GetFarWay(body);
}

void VEQDynMotionSolverImp::SetWaysByOthers() {
    for (const auto& grip : grips_) {
        VEQDynPhysical& body = grip->GetBodyA();
        if (grip->GetConstraintKind() != VEQDynConstraint::eKeyframeKind || !body.IsActive()) continue;
        const VEQDynTwist way =
            static_cast<const VEQDynKeyframeConstraint&>(*grip).ForeseeWay(step_, solver_.GetTimeLeftInSubstep());
        Note(body).wayByLoads = way.linear;
        Note(body).turnByLoads = {};
        Note(body).wayByOthers = body.GetRadius() * way.angular.Norm();
        PushOn(body, way);
    }
    for (const auto& spring : springs_) {
        for (const VEQDynForce* end : {&spring->GetForceA(), &spring->GetForceB()})
            if (IsMoved(*end->GetPhysical())) Note(*end->GetPhysical()).springForces += end->GetForce().Norm();
    }
}

/// A hand pushes the bodies that are in its way, and those in theirs, as far as it goes itself. They meet within
/// the step, and if only the next one noticed, it would press them into each other.
void VEQDynMotionSolverImp::PushOn(VEQDynPhysical& led, const VEQDynTwist& way) {
    const double length = way.linear.Norm(), ofEnds = led.GetRadius() * way.angular.Norm(), far = length + ofEnds;
    Note(led).isPushedOn = true;
    if (!(far > GetFarWay(led))) return;
    std::vector<VEQDynPhysical*> others;
    std::ranges::copy_if(GetLively(), std::back_inserter(others), [&](const VEQDynPhysical* body) {
        return body != &led && (body->IsActive() || body->proximityIsland);
    });
    std::vector<const VEQDynPhysical*> pushed{&led};
    const auto isInWay = [&](const VEQDynPhysical& one, const VEQDynPhysical& other) {
        const VEQTYV3Vector apart = other.GetState().comPosition - one.GetState().comPosition;
        const double along = length > 0.0 ? std::clamp(Dot(apart, way.linear) / length, 0.0, length) / length : 0.0,
                     nearest = (apart - along * way.linear).Norm(),
                     own = step_ * other.GetVelocity().linear.Norm();  // which may bring it here
        return nearest < one.GetRadius() + other.GetRadius() + ofEnds + own && nearest < apart.Norm() + ofEnds;
    };
    for (std::size_t i = 0; i < pushed.size(); ++i) {
        const auto met =
            std::ranges::partition(others, [&](const auto* other) { return !isInWay(*pushed[i], *other); });
        for (VEQDynPhysical* other : met) {
            if (!other->IsActive() && IsJointed(*other)) continue;  // it wakes once it is pressed
            MotionNotes& notes = Note(*other);
            notes.isPushedOn = true;
            notes.wayByOthers = std::max(notes.wayByOthers, far);
            haveSleepersWays_ |= !other->IsActive();
            if (other->IsActive()) pushed.push_back(other);  // sleepers only wake once they are hit
        }
        others.erase(met.begin(), met.end());
    }
}

void VEQDynMotionSolverImp::GroupByJoints() {
    ofGroups_.Begin(physicals_.size());
    for (const auto& joint : joints_) {
        const VEQDynPhysical &a = joint->GetBodyA(), &b = joint->GetBodyB();
        if (!joint->isOff && IsMoved(a) && IsMoved(b)) ofGroups_.groups.Join(a.motionIndex, b.motionIndex);
    }
}

/// Mechanisms without any shape pass through nobody, wherever they are led.
void VEQDynMotionSolverImp::LeadByJoints(const VEQTYV3Vector& fall) {
    GroupByJoints();
    for (const VEQDynPhysical* body : GetLively()) {
        if (IsMoved(*body) && body->GetShape()) ofGroups_[*body] = 1.0;
    }
    const auto hasShapes = [&](const VEQDynPhysical& body) { return IsMoved(body) && ofGroups_[body] > 0.0; };
    for (const auto& joint : joints_) {
        if (!joint->isOff && (hasShapes(joint->GetBodyA()) || hasShapes(joint->GetBodyB()))) LeadByJoint(*joint, fall);
    }
}

/// Joints lead their bodies elsewhere than loads push them. What hangs on something that stands fast does not fall
/// along with others.
void VEQDynMotionSolverImp::LeadByJoint(const VEQDynJoint& joint, const VEQTYV3Vector& fall) const {
    VEQDynPhysical* const bodies[] = {&joint.GetBodyA(), &joint.GetBodyB()};
    if (std::ranges::all_of(bodies, [&](const auto* body) { return IsMoved(*body) && !GoesFar(*body); })) return;
    VEQDynConstraintRow rows[VEQDynJoint::maxRows];
    const int nbRows = joint.BuildRows(step_, rows);
    VEQDynTwist ways[2];
    for (const int side : {0, 1}) {
        const MotionNotes notes = IsMoved(*bodies[side]) ? bodies[side]->GetMotionNotes() : MotionNotes();
        ways[side] = {notes.wayByLoads - fall, notes.turnByLoads};
    }
    constexpr int nbRounds = 5;
    for (int i = 0; i < nbRounds * nbRows; ++i) {
        const VEQDynConstraintRow& row = rows[i % nbRows];
        if (row.role != VEQDynConstraintRow::Role::eHolds) continue;
        VEQDynTwist answers[2];
        double way = 0.0, response = 0.0;
        for (const int side : {0, 1}) {
            const VEQDynWrench push = GetLoad(row, side);
            way += ComputePower(push, ways[side]);
            if (!IsMoved(*bodies[side])) continue;
            answers[side] = bodies[side]->ComputeResponse(push);
            response += ComputePower(push, answers[side]);
        }
        for (const int side : {0, 1})
            ways[side] += (response > 0.0 ? -way / response : 0.0) * answers[side];
    }
    for (const int side : {0, 1}) {
        if (!IsMoved(*bodies[side])) continue;
        MotionNotes& notes = Note(*bodies[side]);
        notes.wayByLoads = fall + ways[side].linear;
        notes.wayByOthers += bodies[side]->GetRadius() * (ways[side].angular - notes.turnByLoads).Norm();
    }
}

/// Of all that loads take far, and of those that joints tie to them.
void VEQDynMotionSolverImp::SetReaches(const VEQTYV3Vector& fall) {
    const auto measureDriven = [&](const VEQDynPhysical& body) {
        const MotionNotes& notes = body.GetMotionNotes();
        return notes.wayByOthers + (notes.wayByLoads - fall).Norm();
    };
    GroupByJoints();
    for (const VEQDynPhysical* body : GetLively()) {
        const double way = measureDriven(*body);
        double& farthest = ofGroups_[*body];
        if (GoesFar(*body) && std::isfinite(way)) farthest = std::max(farthest, way);
    }
    for (VEQDynPhysical* body : GetLively()) {
        Note(*body).wayByOthers += std::max(ofGroups_[*body] - measureDriven(*body), 0.0);
        if (!GoesFar(*body)) continue;
        body->reach = MeasureWay(*body);
        const VEQDynTwist velocity = body->GetVelocity();
        body->reach += step_ * body->GetRadius() * velocity.angular.Norm();
        if (measureDriven(*body) > farShare * body->GetRadius()) {
            body->reach += step_ * velocity.linear.Norm();
        } else {  // beside others that fall as fast
            body->drift = step_ * velocity.linear;
        }
    }
}

/// Who has only been stopped has not gone far, and who is taken to a keyframe has met others on his way already. Loose
/// ones stop where they have met others once the step holds, unless they are followed: then it has to end there.
const FarGone& VEQDynMotionSolverImp::FindFarGone() {
    constexpr double fast = 0.1;  // way in a step, as a share of the radius: thinner things may be passed
    farGone_.byLoads.clear();
    farGone_.bySpeed.clear();
    if (TakesTooLong()) return farGone_;
    const bool areFollowed = solver_.MeetsContacts() && GetIntegratorType() == TYVDyn_DASSL;
    // Those whom the driven ones have met go on in another part of the step.
    const auto mayGoFar = [](const VEQDynPhysical* body) { return body->GetMotionNotes().mayGoFar; };
    const bool areHit = IsPartOfStep() && std::ranges::any_of(GetLively(), mayGoFar);
    for (const auto& island : islands_)
        island->mayGoFar = areHit;
    for (const VEQDynPhysical* body : GetLively()) {
        if (VEQDynMSSimuIsland* island = mayGoFar(body) ? FindIsland(*body) : nullptr) island->mayGoFar = true;
    }
    for (VEQDynPhysical* body : GetLively()) {
        const VEQDynMSSimuIsland* island = FindIsland(*body);
        if (!IsMoved(*body) || (island && !island->hasSolution) || IsLed(*body)) continue;
        const VEQDynPhysical::PreviousState& former = body->GetPreviousState();
        const VEQTYV3Vector way = GetLastWay(*body), turn = GetLastTurn(*body);
        const double radius = body->GetRadius(), rest = MeasureRest(way, former.velocity[0], step_) +
                                                        radius * MeasureRest(turn, former.velocity[1], step_);
        const bool isFast = areHit || way.Norm() + radius * turn.Norm() > fast * radius,
                   mayHaveGoneFar = island ? island->mayGoFar : mayGoFar(body) || areHit;
        if (mayHaveGoneFar && (rest > GetFarWay(*body) || (mayGoFar(body) && isFast))) {
            farGone_.byLoads.push_back(body);
        } else if ((areFollowed || IsJointed(*body)) && MayHavePassed(*body)) {
            farGone_.bySpeed.push_back(body);
        }
    }
    return farGone_;
}

double VEQDynMotionSolverImp::FindEndAtStop() const {
    double soonest = HUGE_VAL;
    for (const auto& island : islands_)
        soonest = std::min(soonest, island->endAtStop);
    return soonest;
}

// Going back

void VEQDynMotionSolverImp::KeepMotion() {
    keptMotions_.clear();
    for (VEQDynPhysical* body : GetLively()) {
        keptMotions_.emplace_back(body, body->GetMotion());
        body->KeepParts();
    }
    for (const bool upper : {false, true})
        nbKeptEvents_[upper] = solver_.GetEventManager().GetLimitEvents(upper).size();
}

void VEQDynMotionSolverImp::TakeBackStep() {
    longestPart_ = std::min(longestPart_, wantedPart_);
    for (const auto& [body, motion] : keptMotions_) {
        body->SetMotion(motion);
        body->TakeBackParts();
    }
    for (const auto& joint : joints_)
        joint->Mend();
    for (const bool upper : {false, true})
        solver_.GetEventManager().TakeBackLimitEvents(upper, nbKeptEvents_[upper]);
    ForgetContacts();
}

void VEQDynMotionSolverImp::GoBack(const std::vector<WayBack>& ways) {
    std::vector<WayBack> ofIslands = ways;
    const auto getIsland = [](const WayBack& way) { return way.body->GetMotionNotes().islandIndex; };
    std::ranges::stable_sort(ofIslands, {}, getIsland);
    for (auto first = ofIslands.begin(); first != ofIslands.end();) {
        const auto end = std::ranges::upper_bound(first, ofIslands.end(), getIsland(*first), {}, getIsland);
        if (getIsland(*first) >= 0) simulator_->GoBack(*islands_[getIsland(*first)], {first, end}, step_);
        first = end;
    }
}

void VEQDynMotionSolverImp::GetApart(const std::vector<SunkPlace>& places, const LookAgain& lookAgain) {
    if (places.empty()) return;
    std::vector<SunkPlace> ofIslands = places;
    const auto getIsland = [](const SunkPlace& place) { return place.body->GetMotionNotes().islandIndex; };
    std::ranges::stable_sort(ofIslands, {}, getIsland);
    for (auto first = ofIslands.begin(); first != ofIslands.end();) {
        const auto end = std::ranges::upper_bound(first, ofIslands.end(), getIsland(*first), {}, getIsland);
        const auto isIn = [](const SunkPlace& place) { return place.way > 0.0; };
        if (getIsland(*first) >= 0 && std::any_of(first, end, isIn))
            simulator_->GetApart(*islands_[getIsland(*first)], {first, end}, lookAgain, step_);
        first = end;
    }
}
