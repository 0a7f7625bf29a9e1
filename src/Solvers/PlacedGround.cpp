#include "Solvers/PlacedGround.h"

#include <algorithm>
#include <cmath>

#include "Numerics/Integrators/FreeRotation.h"
#include "Shapes/VEQDynShape.h"
#include "Solvers/BodyValues.h"

namespace {

/// Cosine between the vertical and the direction in which a contact pushes: what is steeper bears nobody.
constexpr double steepest = 0.5;

/// By which its turns are measured: they count as much as the ways of its ends. A point does not turn.
double GetArm(const VEQDynPhysical& body) {
    return body.GetRadius() > 0.0 ? body.GetRadius() : HUGE_VAL;
}

VEQTYV3Vector GetTurn(const VEQTYVQuaternion& from, const VEQTYVQuaternion& to) {
    double angle = 0.0;
    VEQTYV3Vector axis;
    (to * from.Conjugate()).GetAngleAxis(angle, axis, 1e-12);
    return angle * axis;
}

}  // namespace

VEQTYV3Vector PlacedGround::Way::At(const VEQTYV3Point& point) const {
    const VEQTYV3Vector arm = point - center;
    return linear + (turn == VEQTYV3Vector() ? VEQTYV3Vector() : MakeTurn(turn).GetMatrix() * arm - arm);
}

void PlacedGround::TakeLoadsAlong(std::span<const VEQDynCollidable* const> placed,
                                  std::span<VEQDynPhysical* const> bodies, std::span<const VEQDynJoint* const> joints,
                                  const VEQTYV3Vector& gravity, double time) {
    FindWays(placed);
    const double share = time_ > 0.0 ? time / time_ : 0.0;
    for (Way& former : formerWays_) {  // as far as it would have gone in this time
        former.linear *= share;
        former.turn *= share;
    }
    time_ = time;
    if (ways_.empty() && std::ranges::none_of(formerWays_, &Way::goesOn)) return;
    bodies_ = bodies;
    up_ = -gravity;
    const double fall = time * time * up_.Normalize();
    FindGroups(joints);
    FindTouches();
    FindLifts(fall);
    FindLeaps(fall);
    const double aside = MakeWay();
    for (VEQDynPhysical* body : bodies) {
        const int i = body->motionIndex;
        if (!IsLoose(*body)) continue;
        const Way& lift = GetLift(i);
        const Four &linear = impulses_.GetChange(2 * i), &angular = impulses_.GetChange(2 * i + 1);
        const VEQDynTwist way{
            lift.At(body->GetState().comPosition) + aside * VEQTYV3Vector(linear[0], linear[1], linear[2]),
            lift.turn + aside / GetArm(*body) * VEQTYV3Vector(angular[0], angular[1], angular[2])};
        if (way.linear != VEQTYV3Vector() || way.angular != VEQTYV3Vector()) body->Displace(way, time);
        const double leap = leaps_[groups_.Find(i)];
        if (leap > 0.0) body->SetVelocity(body->GetVelocity().linear + leap * up_, body->GetVelocity().angular);
    }
}

void PlacedGround::FindWays(std::span<const VEQDynCollidable* const> placed) {
    std::swap(ways_, formerWays_);
    ways_.clear();
    for (const VEQDynCollidable* ground : placed) {
        const VEQDynPhysical& body = *ground->AsPhysical();
        const VEQDynPhysical::PreviousState& former = body.GetPreviousState();
        const VEQTYV3Vector way = body.GetState().comPosition - former.comPosition,
                            turn = GetTurn(former.comOrientation, body.GetState().comOrientation);
        if (way != VEQTYV3Vector() || turn != VEQTYV3Vector())
            ways_.push_back({ground, former.comPosition, way, turn, FindWay(formerWays_, ground) != nullptr});
    }
}

std::optional<std::array<VEQDynTwist, 2>> PlacedGround::FindVelocities(const VEQDynPhysical& a,
                                                                       const VEQDynPhysical& b) const {
    std::optional<std::array<VEQDynTwist, 2>> velocities;
    for (const int side : {0, 1}) {
        const VEQDynPhysical* ground = side == 0 ? &a : &b;
        const Way* way = FindWay(ways_, ground);
        if (!way || !FindWay(formerWays_, ground)) continue;
        if (!velocities) velocities.emplace();
        (*velocities)[side] = {1.0 / time_ * way->linear, 1.0 / time_ * way->turn};
    }
    return velocities;
}

const PlacedGround::Way* PlacedGround::FindWay(const std::vector<Way>& ways, const VEQDynCollidable* ground) {
    const auto found = std::ranges::find(ways, ground, &Way::ground);
    return found == ways.end() ? nullptr : &*found;
}

/// Whether the ground has gone from below a point, by more than what a tilt makes of its length.
bool PlacedGround::HasLeft(const Way& way, const VEQTYV3Point& point) const {
    constexpr double slight = 0.05;  // share of its size
    const VEQDynCollidable& ground = *way.ground;
    if (!ground.GetShape()) return true;
    const VEQTYV3Vector there = ground.GetTransformationRef().Inverse() * (point + Dot(way.At(point), up_) * up_);
    const double scale = ground.GetScaleDistance(), reach = 2.0 * there.Norm() / scale;
    VEQTYV3Vector lower, upper;
    for (int i = 0; i < 3; ++i) {
        VEQTYV3Vector axis;
        axis[i] = 1.0;
        const VEQDynInterval extent = ground.GetShape()->GetExtent(axis, reach);
        lower[i] = scale * extent.lower;
        upper[i] = scale * extent.upper;
    }
    const VEQTYV3Vector size = upper - lower;
    const double margin = slight * std::max({size.x, size.y, size.z});
    for (int i = 0; i < 3; ++i) {
        if (there[i] < lower[i] - margin || there[i] > upper[i] + margin) return true;
    }
    return false;
}

bool PlacedGround::IsLoose(const VEQDynPhysical& body) const {
    return body.IsActive() && body.motionIndex >= 0 && !areHeld_[body.motionIndex];
}

/// Joins who hangs together, and finds out who hangs on ground: that leads him by his joints.
void PlacedGround::FindGroups(std::span<const VEQDynJoint* const> joints) {
    const int nbBodies = static_cast<int>(bodies_.size());
    groups_.Reset(nbBodies);
    std::vector<int> held;
    // Who comes back into the world takes part from the next step on.
    const auto isMoved = [](const VEQDynPhysical& body) { return body.IsActive() && body.motionIndex >= 0; };
    for (const VEQDynJoint* joint : joints) {
        const VEQDynPhysical &a = joint->GetBodyA(), &b = joint->GetBodyB();
        if (isMoved(a) && isMoved(b)) {
            groups_.Join(a.motionIndex, b.motionIndex);
        } else if (isMoved(a) || isMoved(b)) {
            held.push_back(isMoved(a) ? a.motionIndex : b.motionIndex);
        }
    }
    areHeld_.assign(nbBodies, 0);
    for (const int body : held)
        areHeld_[groups_.Find(body)] = 1;
    for (int i = 0; i < nbBodies; ++i)
        areHeld_[i] = areHeld_[groups_.Find(i)];
}

/// All contacts of groups that touch what has been placed.
void PlacedGround::FindTouches() {
    touches_.clear();
    const auto getIndex = [this](const VEQDynCollidable* one) {
        const VEQDynPhysical* body = one->AsPhysical();
        return body && IsLoose(*body) ? body->motionIndex : -1;
    };
    for (const VEQDynPhysical* body : bodies_) {
        for (const VEQDynCollisionMapItem& item : body->GetCollisionMap()) {
            if (item.GetAge() != -1 || !body->IsActive()) continue;
            const Way *way = FindWay(ways_, item.GetOther()), *before = FindWay(formerWays_, item.GetOther());
            if (before && !before->goesOn) before = nullptr;
            for (const auto& contact : item.GetCollisions()) {
                if (way && HasLeft(*way, contact->GetContactInfo().point)) continue;
                const int a = getIndex(contact->GetCollidableA()), b = getIndex(contact->GetCollidableB());
                if (a >= 0 && b >= 0) groups_.Join(a, b);
                if (a >= 0 || b >= 0) touches_.push_back({contact.Get(), {a, b}, way, before});
            }
        }
    }
    std::vector<char> areMoved(bodies_.size());
    const auto isMoved = [&](const Touch& touch) -> char& {
        return areMoved[groups_.Find(std::max(touch.bodies[0], touch.bodies[1]))];
    };
    for (const Touch& touch : touches_)
        isMoved(touch) |= touch.ofGround || touch.before;
    std::erase_if(touches_, [&](const Touch& touch) { return !isMoved(touch); });
}

/// A group goes the way of that ground below it which rises least. It follows ground that goes down as long as that
/// does so more slowly than it would fall, in a step by this height.
void PlacedGround::FindLifts(double fall) {
    lifts_.assign(bodies_.size(), Way());
    std::vector<double> rises(bodies_.size(), HUGE_VAL);
    for (const auto& [contact, bodies, way, before] : touches_) {
        const VEQDynContactData& info = contact->GetContactInfo();
        const int load = std::max(bodies[0], bodies[1]);
        const VEQTYV3Vector normal = way ? MakeTurn(way->turn).GetMatrix() * info.normal : info.normal;
        const double cosine = (bodies[0] < 0 ? -1.0 : 1.0) * Dot(normal, up_);
        if (std::min(bodies[0], bodies[1]) >= 0 || cosine < steepest) continue;
        const double rise = way ? Dot(way->At(info.point), up_) : 0.0;
        const int group = groups_.Find(load);
        if (!(rise < rises[group])) continue;
        rises[group] = rise;
        lifts_[group] = {};
        if (!way) continue;
        Way& lift = lifts_[group] = {way->ground, info.point, rise * up_, way->turn - Dot(way->turn, up_) * up_};
        const Way* former = FindWay(formerWays_, way->ground);
        const VEQTYV3Point& at = bodies_[load]->GetState().comPosition;
        const double least = std::min(former ? Dot(former->At(at), up_) : 0.0, 0.0) - fall;
        lift.linear += std::max(least - Dot(lift.At(at), up_), 0.0) * up_;
    }
}

/// Who has been lifted step by step goes up as fast as his ground did, and leaves it where it rises more slowly than
/// his weight allows.
void PlacedGround::FindLeaps(double fall) {
    std::vector<double> rises(bodies_.size(), HUGE_VAL);
    for (const auto& [contact, bodies, way, before] : touches_) {
        const VEQDynContactData& info = contact->GetContactInfo();
        const double cosine = (bodies[0] < 0 ? -1.0 : 1.0) * Dot(info.normal, up_);
        if (std::min(bodies[0], bodies[1]) >= 0 || cosine < steepest) continue;
        double& rise = rises[groups_.Find(std::max(bodies[0], bodies[1]))];
        rise = std::min(rise, before ? Dot(before->At(info.point), up_) : 0.0);
    }
    leaps_.assign(bodies_.size(), 0.0);
    for (std::size_t i = 0; i < rises.size(); ++i) {
        if (rises[i] == HUGE_VAL || !(rises[i] > std::max(Dot(lifts_[i].linear, up_), 0.0) + fall)) continue;
        leaps_[i] = rises[i] / time_;
        lifts_[i] = {};
    }
}

/// Who would get into others on this way is pushed aside by them, unless he has nowhere to go. All weigh alike there:
/// nobody is squeezed out because he is light. The impulses tell how far he gets besides, in units of the answer.
double PlacedGround::MakeWay() {
    constexpr MotionSettings::Exactness wanted{1e-3, 400};  // reaches through high stacks
    constexpr double rounding = 1e-9, little = 0.1;         // shares of the way
    impulses_.Begin(2 * bodies_.size());
    double widest = 0.0, farthest = 0.0;
    for (const Touch& touch : touches_) {
        if (touch.ofGround) widest = std::max(widest, touch.ofGround->At(touch.contact->GetContactInfo().point).Norm());
        farthest = std::max(farthest, AddTouch(touch));
    }
    if (!(farthest > rounding * widest)) return 0.0;
    for (Impulses::Contact& contact : impulses_.GetContacts())
        contact.speed[0] /= farthest;
    impulses_.Solve(wanted, 0.0);
    const bool isPossible = std::ranges::all_of(impulses_.GetContacts(), [&](const Impulses::Contact& contact) {
        return impulses_.MeasureNormalSpeed(contact) > -little;
    });
    return isPossible ? farthest : 0.0;
}

/// Returns how far its bodies would get into each other.
double PlacedGround::AddTouch(const Touch& touch) {
    const VEQDynContactData& info = touch.contact->GetContactInfo();
    const VEQDynCollision::Directions directions = touch.contact->GetDirections();
    VEQTYV3Vector apart;
    for (const int side : {0, 1}) {
        const double sign = side == 0 ? 1.0 : -1.0;
        const int index = touch.bodies[side];
        if (index < 0) {
            if (touch.ofGround) apart += sign * touch.ofGround->At(info.point);
            continue;
        }
        const VEQDynPhysical& body = *bodies_[index];
        const VEQTYV3Vector arm = 1.0 / GetArm(body) * (info.point - VEQTYV3Point(body.GetState().comPosition));
        apart += sign * GetLift(index).At(info.point);
        Four(&linear)[3] = impulses_.AddBlock(2 * index);
        for (int k = 0; k < 3; ++k)
            Set(linear[k], sign * directions.along[k]);
        Four(&angular)[3] = impulses_.AddBlock(2 * index + 1);
        for (int k = 0; k < 3; ++k)
            Set(angular[k], Cross(arm, sign * directions.along[k]));
    }
    const ContactResponse response = impulses_.MeasureResponse();
    Impulses::Contact& added = impulses_.AddContact({{.leastSpeed = 0.0}, 0.0, response}, response);
    added.speed[0] = Dot(apart, info.normal) + std::max(-info.depth, 0.0);
    return -added.speed[0];
}
