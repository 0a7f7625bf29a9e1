#include "Model/Contacts/VEQDynCollisionByForce.h"

#include <algorithm>

#include "Model/VEQDynCollidable.h"

VEQDynCollisionByForce::VEQDynCollisionByForce(VEQMemAllocator& allocator, VEQDynCollidable& a, VEQDynCollidable& b,
                                               const VEQDynContactData& contact, const VEQDynContactLaw& law)
    : VEQDynCollision(allocator, a, b, contact, law) {
    const VEQTYVTransformation toA = a.GetTransformationRef().Inverse();
    pointOnA_ = toA * contact.point;
    pointOnB_ = b.GetTransformationRef().Inverse() * (contact.point + contact.depth * contact.normal);
    normal_ = toA * contact.normal;
    pushesApart_ = false;
    SetReactionForceComputed(true);
}

void VEQDynCollisionByForce::ComputeContactForce() {
    contact_.point = a_->GetTransformationRef() * pointOnA_;
    contact_.normal = a_->GetTransformationRef() * normal_;
    contact_.depth = std::max(Dot(b_->GetTransformationRef() * pointOnB_ - contact_.point, contact_.normal), 0.0);
}
