#include "Model/Contacts/VEQDynCollision.h"

#include <algorithm>
#include <cmath>
#include <tuple>

#include "Model/Contacts/ContactMeasures.h"
#include "Model/Contacts/VEQDynCollisionRule.h"
#include "Model/Simulation.h"

namespace {

VEQTYV3Vector PointVelocity(const VEQDynPhysical* body, const VEQTYV3Point& point) {
    return body && !body->IsFixed() ? body->GetPointVelocity(point) : VEQTYV3Vector();
}

/// Bodies that are still apart, or have arrived so fast that they are deeper than any load brings them, go there by
/// their shares of the way: the lighter, the farther. What is at rest has sunk into the heavier one. So it does not
/// matter which of them is A.
VEQTYV3Point FindMeetingPoint(const VEQDynCollidable& a, const VEQDynCollidable& b, const VEQDynContactData& contact) {
    const VEQDynPhysical *movedA = MovableBody(&a), *movedB = MovableBody(&b);
    if (!movedA && !movedB) return contact.point;
    const double size =
        std::min(movedA ? movedA->GetHalfLength() : HUGE_VAL, movedB ? movedB->GetHalfLength() : HUGE_VAL);
    const double way = std::min(contact.depth, 0.0) + std::max(contact.depth - mostDeepDepth * size, 0.0);
    const double answerOfA = movedA ? movedA->GetState().inverseMass : 0.0,
                 answerOfB = movedB ? movedB->GetState().inverseMass : 0.0;
    if (!(answerOfA + answerOfB > 0.0)) return contact.point;
    const double fromA = (answerOfB * way + answerOfA * (contact.depth - way)) / (answerOfA + answerOfB);
    return contact.point + fromA * contact.normal;
}

}  // namespace

VEQDynCollision::VEQDynCollision(VEQMemAllocator& allocator, VEQDynCollidable& a, VEQDynCollidable& b,
                                 const VEQDynContactData& contact, const VEQDynContactLaw& law)
    : VEQDynConstraint(allocator, &a, &b), contact_(contact), law_(law), rule_(law.rule) {
    VEQDynCollision::UpdateContact();
}

VEQDynCollision::~VEQDynCollision() = default;

void VEQDynCollision::Renew(VEQDynCollidable& a, VEQDynCollidable& b, const VEQDynContactData& contact,
                            const VEQDynContactLaw& law) {
    ForgetSteps();
    a_ = &a;
    b_ = &b;
    contact_ = contact;
    law_ = law;
    if (rule_ != law.rule) rule_ = VEQDynRef<VEQDynCollisionRule>(law.rule);
    if (extras_) extras_.reset();
    friction1_ = sliding_ = {};
    isAtJoint = isPlacedSo = false;
    curvature = descent = 0.0;
    UpdateContact();
}

TYVDynCollisionModelType VEQDynCollision::GetCollisionModelType() const {
    const VEQDynCollisionModel* model = law_.rule     ? law_.rule->GetCollisionModel()
                                        : GetSolver() ? GetSolver()->GetDefaultCollisionModel()
                                                      : nullptr;
    return model ? model->GetType() : CollisionModelConstraint;
}

void VEQDynCollision::SetTriangle(const VEQTYV3Point* vertices) {
    GetExtras().hasTriangle = true;
    std::copy_n(vertices, 3, extras_->triangle);
}

VEQDynCollision::Extras& VEQDynCollision::GetExtras() {
    if (!extras_) extras_ = std::make_unique<Extras>();
    return *extras_;
}

void VEQDynCollision::SetAnisotropicFriction(const VEQTYV3Vector& direction, double bound1, double bound2,
                                             double softness2) {
    friction1_ = direction;
    Extras& extras = GetExtras();
    extras.isAnisotropic = true;
    extras.frictionBounds[0] = bound1;
    extras.frictionBounds[1] = bound2;
    extras.frictionSoftness = softness2;
}

// Frame and rows

void VEQDynCollision::UpdateContact() {
    motorsIgnored_ = false;
    rolling_ = 0.0;
    isOnRim_ = false;
    ComputeContactFrame();
    pushesApart_ = !(contact_.depth < 0.0);
    ForgetForces();
}

void VEQDynCollision::ForgetForces() {
    std::fill_n(multipliers_, 3, 0.0);
    wayToFriction_ = {};
    lastingPush = {};
}

void VEQDynCollision::ComputeContactFrame() {
    const VEQTYV3Vector& n = contact_.normal;
    meetingPoint_ = FindMeetingPoint(*a_, *b_, contact_);
    if (law_.mayRoll) FollowRoundSides();
    if (std::abs(1.0 - n.SquareNorm()) > 1e-3) return;
    if (!a_->AsPhysical() || !b_->AsPhysical()) return;

    MeasureSliding();
    if (!IsAnisotropic()) friction1_ = sliding_ - Dot(sliding_, n) * n;
    if (law_.hasMotors) SlideWithMotors();

    // At rest any direction will do; friction still has to hold the bodies.
    if (friction1_.SquareNorm() <= 1e-6) {
        friction1_ = std::abs(1.0 - n.x * n.x) > 0.1 ? VEQTYV3Vector(0, -n.z, n.y) : VEQTYV3Vector(n.z, 0, -n.x);
    }
    friction1_.Normalize();
}

void VEQDynCollision::SlideWithMotors() {
    const VEQTYV3Vector &n = contact_.normal, velocity = GetSurfaceVelocity(), along = velocity - Dot(velocity, n) * n;
    motorsIgnored_ = along.Norm() <= 1e-3;
    if (!motorsIgnored_ && !IsAnisotropic()) friction1_ = along;
}

void VEQDynCollision::MeasureSliding() {
    const VEQDynPhysical *a = a_->AsPhysical(), *b = b_->AsPhysical();
    if (a && b) sliding_ = PointVelocity(a, meetingPoint_) - PointVelocity(b, meetingPoint_);
}

VEQTYV3Vector VEQDynCollision::ComputeSlidingOfFriction() const {
    VEQTYV3Vector sliding = sliding_;
    if (wayToFriction_ != VEQTYV3Vector()) {
        for (const int side : {0, 1}) {
            const VEQDynPhysical* body = MovableBody(side == 0 ? a_ : b_);
            if (body) sliding += (side == 0 ? 1.0 : -1.0) * Cross(body->GetState().angularVelocity, wayToFriction_);
        }
    }
    return sliding - Dot(sliding, contact_.normal) * contact_.normal;
}

VEQTYV3x3Matrix VEQDynCollision::GetContactFrame() const {
    return VEQTYV3x3Matrix::FromColumns(friction1_, Cross(contact_.normal, friction1_), contact_.normal).Transpose();
}

VEQTYV3Vector VEQDynCollision::GetBodyPointVelocity(int body) const {
    return PointVelocity((body == 0 ? a_ : b_)->AsPhysical(), meetingPoint_);
}

VEQTYV3Point VEQDynCollision::GetBodyCenter(int body) const {
    const VEQDynCollidable& collidable = body == 0 ? *a_ : *b_;
    const VEQDynPhysical* physical = collidable.AsPhysical();
    return physical ? physical->GetState().comPosition : collidable.GetTransformationRef().GetVector();
}

void VEQDynCollision::SetReactionForces(const VEQTYV3Vector& onA, const VEQTYV3Vector& onB) {
    SetReactionForce(MovableBody(a_) ? onA : -onB, GetBodyCenter(0), GetBodyCenter(1));
}

VEQTYV3Vector VEQDynCollision::ComputePush(const Four& along) const {
    return along[0] * contact_.normal + along[1] * friction1_ + along[2] * Cross(friction1_, contact_.normal);
}

void VEQDynCollision::StoreForces(const Four& forces) {
    lastingPush = {};
    for (int k = 0; k < 3; ++k)
        multipliers_[k] = forces[k];
    SetReactionForce(ComputePush(forces), GetBodyCenter(0), GetBodyCenter(1));
}

int VEQDynCollision::Compare(const VEQDynCollision& a, const VEQDynCollision& b) {
    const auto key = [](const VEQDynContactData& c) { return std::tuple(c.indexA, c.indexB, c.featureA, c.featureB); };
    const auto ka = key(a.contact_), kb = key(b.contact_);
    return ka < kb ? -1 : ka > kb ? 1 : 0;
}
