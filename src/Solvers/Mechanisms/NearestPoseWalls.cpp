#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "Model/Contacts/VEQDynCollision.h"
#include "Shapes/Queries/PlacesOfShapes.h"
#include "Solvers/Mechanisms/NearestPose.h"

// Walls: what contacts keep a body from that is led with its mechanism.

namespace {

constexpr double slightGap = 0.01;  // of the led body's radius

double GetGap(const VEQDynCollision& contact) {
    return std::max(-contact.GetContactInfo().depth, 0.0);
}

/// Direction in which a contact pushes one of its two.
VEQTYV3Vector GetPushOn(const VEQDynCollision& contact, int side) {
    return side == 0 ? contact.GetContactInfo().normal : -contact.GetContactInfo().normal;
}

/// Where a round side touches a wall once its direction outward is another one. All is in the body's frame.
VEQTYV3Point Roll(const VEQDynPhysical& body, const VEQTYV3Point& point, const VEQTYV3Vector& outward,
                  const VEQTYV3Vector& newOutward) {
    const double scale = body.GetScaleDistance();
    return scale * body.GetShape()->FollowSupportPoint(1.0 / scale * VEQTYV3Vector(point), outward, newOutward);
}

/// Whether a flat face of a body, and none of its corners, touches there. All is in its frame.
bool HasFaceAt(const VEQDynPhysical& body, const VEQTYV3Point& point, const VEQTYV3Vector& outward) {
    constexpr double same = 0.01,  // of the body's radius
        sameSide = 0.999;          // cosine
    if (!body.GetShape()) return false;
    VEQDynSupportFace face;
    body.GetShape()->GetSupportFace(outward, face);
    if (face.corners.size() < 3 || Dot(face.normal, outward) < sameSide) return false;
    return std::ranges::none_of(face.corners, [&](const VEQDynSupportFace::Corner& corner) {
        return (VEQTYV3Point(body.GetScaleDistance() * corner.point) - point).Norm() < same * body.GetRadius();
    });
}

}  // namespace

bool NearestPose::IsLoose(const VEQDynCollidable* one) const {
    return GetIndex(one) < 0 && one->AsPhysical() && !one->IsFixed();
}

/// Loose things can be pushed away, as far as nothing holds them from behind, and there may be a way round those that
/// the bodies do not touch yet.
void NearestPose::FindWalls(const VEQDynMSSimuIsland& island) {
    constexpr double sameSide = 0.999;  // cosine
    walls_.clear();
    const auto isOfOthers = [](const VEQDynCollision* a, const VEQDynCollision* b) {
        return a->GetCollidableA() != b->GetCollidableA() || a->GetCollidableB() != b->GetCollidableB();
    };
    const auto touches = [gap = slightGap * bodies_[led_].body->GetRadius()](const VEQDynCollision* contact) {
        return contact->GetContactInfo().depth >= -gap ||  // a hand that yields leaves one
               contact->GetRowMultipliers()[0] > 0.0;
    };
    const std::vector<VEQDynCollision*>& contacts = island.GetContacts();
    for (auto first = contacts.begin(), end = first; first != contacts.end(); first = end) {
        end = std::find_if(first, contacts.end(), [&](const auto* other) { return isOfOthers(*first, other); });
        const VEQDynCollidable *a = (*first)->GetCollidableA(), *b = (*first)->GetCollidableB();
        const bool isLoose = IsLoose(a) || IsLoose(b);
        if ((isLoose && GetIndex(a) != led_ && GetIndex(b) != led_) || std::none_of(first, end, touches)) continue;
        double room = 0.0;
        VEQTYV3Vector push;  // for which that holds
        for (const VEQDynCollision* contact : std::ranges::subrange(first, end)) {
            if (isLoose && Dot(push, GetPushOn(*contact, 0)) < sameSide) {
                push = GetPushOn(*contact, 0);
                room = FindRoomBehind(*contact, contacts);
            }
            if (std::isfinite(room)) AddWall(*contact, room);
        }
    }
}

void NearestPose::AddWall(const VEQDynCollision& contact, double room) {
    const VEQDynContactData& info = contact.GetContactInfo();
    Wall& wall = walls_.emplace_back(&contact);
    wall.face = GetIndex(contact.GetCollidableA()) < 0 ? 0 : 1;
    for (const int side : {0, 1}) {
        const VEQTYV3Point place = side == 0 ? info.point : info.point + info.depth * info.normal;
        wall.bodies[side] = GetIndex(side == 0 ? contact.GetCollidableA() : contact.GetCollidableB());
        wall.points[side] = place;
        if (wall.bodies[side] < 0) continue;
        const VEQDynPhysical& body = *bodies_[wall.bodies[side]].body;
        const VEQTYVTransformation& placement = body.GetTransformationRef();
        wall.points[side] = placement.Inverse() * place;
        const VEQTYV3Vector outward = placement.GetMatrix().MultTranspose(-GetPushOn(contact, side));
        const VEQDynShape* shape = body.GetShape();
        const bool isRound = shape && (shape->GetRounding() > 0.0 || shape->HasRims()) &&
                             (Roll(body, wall.points[side], outward, outward) - wall.points[side]).Norm() < slightWay_;
        if (isRound) wall.outward[side] = outward;
        if (!isRound && HasFaceAt(body, wall.points[side], outward)) wall.face = side;
    }
    wall.deepest = std::max(info.depth, 0.0);
    wall.room = room;
    const int carrier = wall.bodies[wall.face];
    wall.normal = carrier < 0 ? info.normal
                              : bodies_[carrier].body->GetTransformationRef().GetMatrix().MultTranspose(info.normal);
}

/// How far the led body can push a loose thing until that, or others that it pushes on, come to what gives no way;
/// infinite: farther than the hand leads it.
double NearestPose::FindRoomBehind(const VEQDynCollision& contact,
                                   const std::vector<VEQDynCollision*>& contacts) const {
    constexpr double opposite = 0.9;  // cosine
    const VEQDynTwist lag = keyframe_->MeasureLag();
    const double farthest = lag.linear.Norm() + bodies_[led_].body->GetRadius() * lag.angular.Norm();
    const int loose = GetIndex(contact.GetCollidableA()) == led_ ? 1 : 0;
    const VEQTYV3Vector push = GetPushOn(contact, loose);
    struct Support {
        const VEQDynCollidable *pushed, *next;  // which is behind it
        double gap;
    };
    std::vector<Support> supports;
    for (const VEQDynCollision* behind : contacts) {
        const double along = Dot(GetPushOn(*behind, 0), push);
        const VEQDynCollidable *a = behind->GetCollidableA(), *b = behind->GetCollidableB();
        const Support support = along < 0.0 ? Support{a, b, GetGap(*behind)} : Support{b, a, GetGap(*behind)};
        if (std::abs(along) < opposite || support.gap >= farthest || GetIndex(support.next) >= 0) continue;
        const bool isKnown =
            !supports.empty() && supports.back().pushed == support.pushed && supports.back().next == support.next;
        if (!isKnown) supports.push_back(support);
        supports.back().gap = std::min(supports.back().gap, support.gap);
    }
    struct Pushed {
        const VEQDynCollidable* body;
        double room;  // before the hand gets to it
    };
    std::vector<Pushed> pushed{{loose == 0 ? contact.GetCollidableA() : contact.GetCollidableB(), 0.0}};
    double least = std::numeric_limits<double>::infinity();
    for (std::size_t i = 0; i < pushed.size(); ++i) {
        const Pushed one = pushed[i];
        for (const Support& support : supports) {
            const double room = one.room + support.gap;
            if (support.pushed != one.body || room >= std::min(farthest, least)) continue;
            const auto isSooner = [&](const Pushed& other) { return other.body == support.next && other.room <= room; };
            if (!IsLoose(support.next)) {
                least = room;
            } else if (std::ranges::none_of(pushed, isSooner)) {
                pushed.push_back({support.next, room});
            }
        }
    }
    return least;
}

/// What tips over puts others of its corners down than those that touch the wall already: adds the one that is deepest.
void NearestPose::AddCorner(int number) {
    constexpr double sameSide = 0.9;  // cosine
    const Wall& wall = walls_[number];
    const int side = 1 - wall.face, index = wall.bodies[side];
    if (index < 0) return;
    const VEQDynCollidable& other = *(side == 0 ? wall.contact->GetCollidableB() : wall.contact->GetCollidableA());
    const VEQDynPhysical& body = *bodies_[index].body;
    if (wall.outward[side] != VEQTYV3Vector() || !body.GetShape() || !other.GetShape()) return;
    const VEQTYVTransformation& placement = body.GetTransformationRef();
    const VEQTYV3Vector push = GetPushOf(wall, side);
    const auto farthest = FindFarthestPoint(*body.GetShape(), placement.GetMatrix().MultTranspose(-push));
    if (!farthest) return;
    const VEQTYV3Point corner = body.GetScaleDistance() * *farthest;
    const double slight = slightGap * bodies_[led_].body->GetRadius();
    const auto isThis = [&](const Wall& known) {
        return known.bodies[side] == index && known.contact->GetCollidableA() == wall.contact->GetCollidableA() &&
               known.contact->GetCollidableB() == wall.contact->GetCollidableB() &&
               Dot(GetPushOf(known, side), push) > sameSide && (known.points[side] - corner).Norm() < slight;
    };
    if (std::ranges::any_of(walls_, isThis)) return;
    const VEQTYV3Point place = placement * corner;
    const VEQTYV3Point onWall = place - Dot(place - GetPlace(wall, 1 - side), push) * push;
    const double scale = other.GetScaleDistance();
    if (!IsNear(*other.GetShape(), 1.0 / scale * (other.GetTransformationRef().Inverse() * onWall), slight / scale))
        return;
    Wall ahead = wall;
    ahead.points[side] = corner;
    if (MeasureDepthAtStart(ahead) < wall.deepest + slight) walls_.push_back(ahead);  // others have passed beside it
}

VEQTYV3Point NearestPose::GetPlace(const Wall& wall, int side) const {
    if (wall.bodies[side] < 0) return wall.points[side];
    const VEQDynPhysical& body = *bodies_[wall.bodies[side]].body;
    const VEQTYVTransformation& placement = body.GetTransformationRef();
    if (wall.outward[side] == VEQTYV3Vector()) return placement * wall.points[side];
    return placement * Roll(body, wall.points[side], wall.outward[side],
                            placement.GetMatrix().MultTranspose(-GetPushOf(wall, side)));
}

VEQTYV3Vector NearestPose::GetNormal(const Wall& wall) const {
    const int carrier = wall.bodies[wall.face];
    return carrier < 0 ? wall.normal : bodies_[carrier].body->GetTransformationRef().GetMatrix() * wall.normal;
}

double NearestPose::MeasureDepth(const Wall& wall) const {
    return Dot(GetPlace(wall, 1) - GetPlace(wall, 0), GetNormal(wall));
}

/// The same as the step begins, for sides that are not round.
double NearestPose::MeasureDepthAtStart(const Wall& wall) const {
    const auto place = [&](int side) {
        const int body = wall.bodies[side];
        return body < 0 ? wall.points[side] : placementsAtStart_[body] * wall.points[side];
    };
    const int carrier = wall.bodies[wall.face];
    const VEQTYV3Vector normal = carrier < 0 ? wall.normal : placementsAtStart_[carrier].GetMatrix() * wall.normal;
    return Dot(place(1) - place(0), normal);
}
