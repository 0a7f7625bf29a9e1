#include "Collision/VEQDynCollisionDetectionOp.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

VEQDynCollisionDetectionOp::VEQDynCollisionDetectionOp(VEQMemAllocator& allocator, const VEQDynShape& a,
                                                       const VEQDynShape& b)
    : VEQDynPolyMeshOp(allocator), a_(&a), b_(&b) {
    contacts_.reserve(30);
}

TYVDynHRESULT VEQDynCollisionDetectionOp::Reset(const VEQDynShape& a, const VEQDynShape& b) {
    a_ = &a;
    b_ = &b;
    collisionMode = eAllContacts;
    proximityMode = eTouchOnly;
    proximityTolerance = 1e-35;
    return TYVDynSuccess;
}

void VEQDynCollisionDetectionOp::PrintInfo() const {
    std::printf("Info:\tNbContacts\t%d\n", static_cast<int>(contacts_.size()));
}

TYVDynHRESULT VEQDynCollisionDetectionOp::Compute() {
    intersecting_ = inProximity_ = false;
    distance_ = -1.0;
    separationNormal_ = {};
    contacts_.clear();
    tolerance_ = ComputeTolerance();
    if (PreTest()) return TYVDynSuccess;
    ComputeProximity();
    return intersecting_ && collisionMode != eFlagsOnly ? ComputeContacts() : TYVDynSuccess;
}

double VEQDynCollisionDetectionOp::ComputeTolerance() const {
    double deviation = 0.0;  // from orthonormal rotations
    for (const VEQTYVTransformation* placement : {&placementA_, &placementB_}) {
        const VEQTYV3x3Matrix& r = placement->GetMatrix();
        const VEQTYV3Vector ones(1, 1, 1), difference = r * r.MultTranspose(ones) - ones;
        deviation = std::max({deviation, std::abs(difference.x), std::abs(difference.y), std::abs(difference.z)});
    }
    // A small part on a large floor is measured by its own size: it must not hover over the floor. Unbounded shapes
    // have no diameter.
    const auto [smaller, larger] = std::minmax({a_->GetDiameter(), b_->GetDiameter()});
    return 1e-5f * (smaller > 0.0 ? smaller : larger) + deviation * larger;
}

void VEQDynCollisionDetectionOp::KeepWantedContacts() {
    if (collisionMode != eDeepestContacts) return;
    double deepest = 0.0;
    for (const VEQDynCDContact& contact : contacts_)
        deepest = std::max(deepest, contact.depth);
    std::erase_if(contacts_, [&](const VEQDynCDContact& contact) { return contact.depth < deepest - tolerance_; });
}

VEQDynCDContact* VEQDynCollisionDetectionOp::AddContact(const VEQTYV3Point& point, const VEQTYV3Vector& normal,
                                                        double depth, int elementA, int elementB) {
    if (collisionMode == eDeepestContacts && !contacts_.empty()) {
        const double first = contacts_.front().depth;
        if (first > depth + tolerance_) return nullptr;
        if (depth > first + tolerance_) contacts_.clear();
    }
    VEQDynCDContact& contact = contacts_.emplace_back();
    contact.elementA = static_cast<unsigned>(elementA);
    contact.elementB = static_cast<unsigned>(elementB);
    contact.point = point;
    contact.normal = normal;
    contact.depth = depth;
    return &contact;
}
