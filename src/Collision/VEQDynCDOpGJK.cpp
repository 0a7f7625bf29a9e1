#include "Collision/VEQDynCDOpGJK.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <limits>

#include "Shapes/VEQDynMesh.h"
#include "Shapes/VEQDynVirtualShape.h"

namespace {

/// Cores closer than this part of their size overlap: rounding leaves no direction between them.
constexpr double touchingRatio = 1e-9;

/// Of curved shapes every step finds another point; those that bring less than this part of the distance are left out.
constexpr double convergedRatio = 1e-11;

constexpr int maxIterations = 100;

}  // namespace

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
    std::printf("Info:\tNbContacts\t%d\tGJKIter\t%d\tEPAIter\t%d\n", static_cast<int>(contacts_.size()), nbIterations_,
                polytope_.GetNbIterations());
}

void VEQDynCDOpGJK::ComputeProximity() {
    if (!cso_.Set(*a_, *b_, placementA_.Inverse() * placementB_)) return;
    const double margin = cso_.GetMarginA() + cso_.GetMarginB(), reach = margin + GetTolerance();
    double enough = std::numeric_limits<double>::infinity();
    if (proximityMode == eTouchOnly) enough = reach;
    if (proximityMode == eWithinReach) enough = std::max(reach, margin + proximityTolerance);
    const bool hasDirection = searchDirection_ != VEQTYV3Vector();
    nbIterations_ = 0;
    gap_ = FindGap(hasDirection ? searchDirection_ : -cso_.GetPlacementOfB().GetVector(), enough);
    if (gap_.distance > 0.0) searchDirection_ = gap_.normal;

    if (gap_.distance <= reach) {
        intersecting_ = inProximity_ = true;
        distance_ = 0.0;
    } else if (proximityMode != eTouchOnly) {
        distance_ = gap_.distance - margin;
        inProximity_ = distance_ <= proximityTolerance;
        separationNormal_ = placementA_ * gap_.normal;
    }
}

/// Begins with a guess of the normal. Stops early when the cores are further apart than `enough`; the distance is then
/// one that they have at least.
VEQDynCDOpGJK::Gap VEQDynCDOpGJK::FindGap(VEQTYV3Vector direction, double enough) {
    const double rounding = 1e-15 * cso_.GetSize(), touching = touchingRatio * cso_.GetSize();
    if (!(direction.NormalizeRobustly() > 0.0)) direction = {1, 0, 0};
    double distance = std::numeric_limits<double>::max();
    simplex_.Reset();
    for (int i = 0; i < maxIterations; ++i) {
        ++nbIterations_;
        const VEQDynCSOVertex vertex = cso_.GetSupport(-direction);
        const double atLeast = Dot(vertex.w, direction);
        if (atLeast > enough) return {atLeast, direction};
        if (distance - atLeast <= convergedRatio * distance + rounding) break;
        simplex_.AddVertex(vertex);
        const double nearer = simplex_.GetNearestPoint().Norm();
        if (simplex_.SurroundsOrigin() || nearer <= touching) return {};
        if (nearer >= distance) break;  // as near as rounding allows
        distance = nearer;
        direction = simplex_.GetNearestPoint() / distance;
    }
    return {distance, direction};
}

/// The polytope gives the normal of a curved surface only roughly. Moved apart along it, the shapes show theirs exactly
/// in the gap; a few such steps lead to the least depth nearby.
VEQDynExpandingPolytope::Penetration VEQDynCDOpGJK::FindPenetration() {
    auto best = polytope_.Compute(cso_, simplex_, 1e-6 * cso_.GetSize());
    if (best.isExact) return best;
    const VEQDynCSO overlapping = cso_;
    const double clearance = 1e-2 * cso_.GetSize();
    for (int i = 0; i < 10; ++i) {
        const VEQTYV3Vector way = (best.depth + clearance) * best.normal;
        cso_.MoveB(way);
        const Gap gap = FindGap(-best.normal, std::numeric_limits<double>::infinity());
        cso_ = overlapping;
        const double depth = -gap.distance - Dot(way, gap.normal);
        if (!(gap.distance > 0.0) || !(depth < best.depth)) break;
        const bool isLast = best.depth - depth < 1e-11 * cso_.GetSize();
        best = {-gap.normal, depth, simplex_.GetWitness(), false};
        best.witness.pointB -= way;
        if (isLast) break;
    }
    return best;
}

VEQDynCDContact VEQDynCDOpGJK::FindDeepestContact() {
    VEQDynCSOVertex witness;
    VEQDynCDContact contact;
    const double margin = cso_.GetMarginA() + cso_.GetMarginB();
    if (gap_.distance > 0.0) {
        witness = simplex_.GetWitness();
        contact.normal = gap_.normal;
        contact.depth = std::max(margin - gap_.distance, 0.0);
    } else {
        const auto penetration = FindPenetration();
        witness = penetration.witness;
        contact.normal = -penetration.normal;
        contact.depth = std::max(margin + penetration.depth, 0.0);
    }
    contact.point = witness.pointB + cso_.GetMarginB() * contact.normal;
    return contact;
}

TYVDynHRESULT VEQDynCDOpGJK::ComputeContacts() {
    const VEQDynCDContact deepest = FindDeepestContact();
    for (VEQDynCDContact contact : clipper_.Run({*a_, *b_, cso_.GetPlacementOfB()}, deepest, GetTolerance())) {
        contact.point = placementA_ * contact.point;
        contact.normal = placementA_ * contact.normal;
        contacts_.push_back(contact);
    }
    return TYVDynSuccess;
}
