#include "Collision/VEQDynCDOpGJK.h"

#include <algorithm>
#include <cstdio>
#include <limits>

#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/VEQDynVirtualShape.h"

bool VEQDynCDOpGJK::IsConvex(const VEQDynShape& shape) {
    switch (shape.GetKind()) {
        case eSphere:
        case eBox:
        case eCylinder:
        case eCapsule:
        case ePoint:
        case eTriangle:
            return true;
        case eMesh:
            return static_cast<const VEQDynMesh&>(shape).IsConvex();
        case eVirtualShape:
            return IsConvex(*static_cast<const VEQDynVirtualShape&>(shape).GetShape());
        default:
            return false;
    }
}

TYVDynHRESULT VEQDynCDOpGJK::Reset(const VEQDynShape& a, const VEQDynShape& b) {
    searchDirection_ = {};
    if (!IsConvex(a) || !IsConvex(b)) return TYVDynFailure;
    return VEQDynCollisionDetectionOp::Reset(a, b);
}

void VEQDynCDOpGJK::PrintInfo() const {
    std::printf("Info:\tNbContacts\t%d\tGJKIter\t%d\tEPAIter\t%d\n", static_cast<int>(contacts_.size()),
                pair_.GetNbIterations(), pair_.GetNbPolytopeIterations());
}

void VEQDynCDOpGJK::ComputeProximity() {
    const VEQTYVTransformation placementOfB = placementA_.Inverse() * placementB_;
    if (!pair_.Set(*a_, *b_, placementOfB)) return;
    double enough = std::numeric_limits<double>::infinity();
    if (proximityMode == eTouchOnly) enough = GetTolerance();
    if (proximityMode == eWithinReach) enough = std::max(GetTolerance(), proximityTolerance);
    const bool hasDirection = searchDirection_ != VEQTYV3Vector();
    gap_ = pair_.FindGap(hasDirection ? searchDirection_ : -placementOfB.GetVector(), enough);
    searchDirection_ = gap_.normal;

    if (gap_.distance <= GetTolerance()) {
        intersecting_ = inProximity_ = true;
        distance_ = 0.0;
    } else if (proximityMode != eTouchOnly) {
        distance_ = gap_.distance;
        inProximity_ = distance_ <= proximityTolerance;
        separationNormal_ = placementA_ * gap_.normal;
    }
}

TYVDynHRESULT VEQDynCDOpGJK::ComputeContacts() {
    const VEQDynCDContact deepest = pair_.FindDeepestContact(gap_);
    const VEQTYVTransformation placementOfB = placementA_.Inverse() * placementB_;
    for (VEQDynCDContact contact : clipper_.Run({*a_, *b_, placementOfB}, deepest, GetTolerance())) {
        contact.point = placementA_ * VEQTYV3Point(contact.point);
        contact.normal = placementA_ * contact.normal;
        contacts_.push_back(contact);
    }
    KeepWantedContacts();
    return TYVDynSuccess;
}
