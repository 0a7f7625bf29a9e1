#include "Collision/VEQDynCDOpGJK.h"

#include <algorithm>
#include <limits>

#include "Shapes/Meshes/VEQDynMesh.h"
#include "Support/PrintOut.h"

TYVDynHRESULT VEQDynCDOpGJK::Reset(const VEQDynShape& a, const VEQDynShape& b) {
    if (!a.IsConvex() || !b.IsConvex()) return TYVDynFailure;
    return VEQDynCollisionDetectionOp::Reset(a, b);
}

void VEQDynCDOpGJK::PrintInfo() const {
    PrintOut("Info:\tNbContacts\t%d\tGJKIter\t%d\tEPAIter\t%d\n", static_cast<int>(contacts_.size()),
             pair_.GetNbIterations(), pair_.GetNbPolytopeIterations());
}

void VEQDynCDOpGJK::ComputeProximity() {
    placementOfB_ = placementA_.Inverse() * placementB_;
    if (!pair_.Set(*a_, *b_, placementOfB_)) return;
    pair_.SetPrecision(proximityMode == eTouchOnly ? ConvexPair::rough : ConvexPair::exact);
    FollowFormerNormal();
    if (deepest_) return;
    double enough = std::numeric_limits<double>::infinity();
    if (proximityMode == eTouchOnly) enough = GetTolerance();
    if (proximityMode == eWithinReach) enough = std::max(GetTolerance(), proximityTolerance);
    VEQTYV3Vector direction = placementA_.GetMatrix().MultTranspose(GetCustomDirection());
    if (direction == VEQTYV3Vector()) direction = GetFirstDirection();
    if (direction == VEQTYV3Vector()) direction = -placementOfB_.GetVector();
    gap_ = pair_.FindGap(direction, enough);
    SetSearchDirection(gap_.normal);

    if (gap_.distance <= GetTolerance()) {
        intersecting_ = inProximity_ = true;
        distance_ = 0.0;
    } else if (proximityMode != eTouchOnly) {
        distance_ = gap_.distance;
        inProximity_ = distance_ <= proximityTolerance;
        separationNormal_ = placementA_ * gap_.normal;
    }
}

/// Shapes that have sunk in may have a shorter way out elsewhere: not by more than those at rest are deep.
void VEQDynCDOpGJK::FollowFormerNormal() {
    deepest_.reset();
    const bool isKnown = GetFormerNormal() != VEQTYV3Vector() && GetCustomDirection() == VEQTYV3Vector();
    if (!isKnown || proximityMode != eTouchOnly) return;
    PairMemory::Features none;
    deepest_ = pair_.FindContactNear(placementA_.GetMatrix().MultTranspose(GetFormerNormal()), GetRestingDepth(),
                                     GetTolerance(), GetMemory() ? GetMemory()->features : none);
    if (!deepest_) return;
    SetSearchDirection(deepest_->normal);
    if (deepest_->depth < -GetTolerance()) return;
    deepest_->depth = std::max(deepest_->depth, 0.0);
    intersecting_ = inProximity_ = true;
    distance_ = 0.0;
}

VEQDynCDContact VEQDynCDOpGJK::FindDeepestContact() {
    if (deepest_) return *deepest_;
    if (GetCustomDirection() == VEQTYV3Vector()) return pair_.FindDeepestContact(gap_);
    return FindContactAlong(placementA_.GetMatrix().MultTranspose(GetCustomDirection()));
}

VEQDynCDContact VEQDynCDOpGJK::FindContactAlong(const VEQTYV3Vector& direction) {
    if (a_->GetKind() == ePoint && b_->GetKind() == eMesh) {
        const VEQDynCDContact nearest = pair_.FindDeepestContact(gap_);
        if (!(nearest.depth * Dot(nearest.normal, direction) >= GetTolerance())) return nearest;
    }
    return pair_.FindContactAlong(direction, 0.1 * GetTolerance());
}

TYVDynHRESULT VEQDynCDOpGJK::ComputeContacts() {
    const VEQDynCDContact deepest = FindDeepestContact();
    for (VEQDynCDContact contact : clipper_.Run({*a_, *b_, placementOfB_}, deepest, GetTolerance(), cornerReach)) {
        contact.point = placementA_ * VEQTYV3Point(contact.point);
        contact.normal = placementA_ * contact.normal;
        contacts_.push_back(contact);
    }
    KeepWantedContacts();
    return TYVDynSuccess;
}
