#include "Collision/ConvexPair.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

constexpr double infinity = std::numeric_limits<double>::infinity();

/// Cores closer than this part of their size overlap: rounding leaves no direction between them.
constexpr double touchingRatio = 1e-9;

constexpr int maxIterations = 100;

}  // namespace

ConvexPair::Gap ConvexPair::FindGap(VEQTYV3Vector direction, double enough) {
    const double rounding = 1e-15 * cso_.GetSize(), touching = touchingRatio * cso_.GetSize();
    const double margin = GetMargin();
    if (!(direction.NormalizeRobustly() > 0.0)) direction = {1, 0, 0};
    double distance = std::numeric_limits<double>::max();  // of the cores
    simplex_.Reset();
    for (nbIterations_ = 1; nbIterations_ <= maxIterations; ++nbIterations_) {
        const VEQDynCSOVertex vertex = cso_.GetSupport(-direction);
        const double atLeast = Dot(vertex.w, direction);
        if (atLeast - margin > enough) return {atLeast - margin, direction};
        // Of curved shapes every step finds another point.
        if (distance - atLeast <= precision_ * distance + rounding) break;
        simplex_.AddVertex(vertex);
        const double nearer = simplex_.GetNearestPoint().Norm();
        if (simplex_.SurroundsOrigin() || nearer <= touching) return {-infinity, {}};
        if (nearer >= distance) break;  // as near as rounding allows
        distance = nearer;
        direction = simplex_.GetNearestPoint() / distance;
    }
    return {distance - margin, direction};
}

/// The polytope gives the normal of a curved surface only roughly. Moved apart along it, the shapes show theirs exactly
/// in the gap; a few such steps lead to the least depth nearby.
VEQDynExpandingPolytope::Penetration ConvexPair::FindPenetration() {
    auto best = polytope_.Compute(cso_, simplex_, 1e-6 * cso_.GetSmallerSize());
    if (best.isExact) return best;
    const VEQDynCSO overlapping = cso_;
    const double clearance = 1e-2 * cso_.GetSmallerSize(), precision = precision_ * cso_.GetSmallerSize();
    for (int i = 0; i < 10; ++i) {
        const VEQTYV3Vector way = (best.depth + clearance) * best.normal;
        cso_.MoveB(way);
        const Gap gap = FindGap(-best.normal, infinity);
        cso_ = overlapping;
        const double depth = -(gap.distance + GetMargin()) - Dot(way, gap.normal);
        if (!(depth < best.depth)) break;  // also when the cores still overlap
        const bool isLast = best.depth - depth < precision;
        best = {-gap.normal, depth, simplex_.GetWitness(), false};
        best.witness.pointB -= way;
        if (isLast) break;
    }
    return best;
}

VEQDynCDContact ConvexPair::FindDeepestContact(const Gap& gap) {
    VEQDynCSOVertex witness;
    VEQDynCDContact contact;
    if (gap.distance > -infinity) {
        witness = simplex_.GetWitness();
        contact.normal = gap.normal;
        contact.depth = -gap.distance;
    } else {
        const auto penetration = FindPenetration();
        witness = penetration.witness;
        contact.normal = -penetration.normal;
        contact.depth = GetMargin() + penetration.depth;
    }
    contact.depth = std::max(contact.depth, 0.0);
    contact.point = witness.pointB + cso_.GetMarginB() * contact.normal;
    return contact;
}

/// Gap when A has moved by a way; the witness is where the shapes stand.
ConvexPair::Gap ConvexPair::FindGapAfter(const VEQTYV3Vector& way, const VEQTYV3Vector& direction,
                                         VEQDynCSOVertex& witness) {
    const VEQDynCSO here = cso_;
    cso_.MoveB(-way);
    const Gap gap = FindGap(direction, infinity);
    witness = simplex_.GetWitness();
    witness.pointB += way;
    cso_ = here;
    return gap;
}

/// A way along a direction that surely parts the shapes.
double ConvexPair::GetWayOut(const VEQTYV3Vector& direction) const {
    return Dot(cso_.GetSupport(-direction).w, -direction) + GetMargin() + 1e-2 * cso_.GetSmallerSize();
}

/// Lets A come back from out of reach as far as the gap allows (conservative advancement).
VEQDynCDContact ConvexPair::FindContactAlong(const VEQTYV3Vector& direction, double precision) {
    double way = GetWayOut(direction);
    Gap gap{infinity, direction};
    VEQDynCSOVertex witness;
    for (int i = 0; i < maxIterations && gap.distance > precision; ++i) {
        VEQDynCSOVertex nextWitness;
        const Gap next = FindGapAfter(way * direction, gap.normal, nextWitness);
        const double along = Dot(next.normal, direction);
        if (!(along > 0.0)) break;  // they touch already, but for rounding
        gap = next;
        witness = nextWitness;
        way -= gap.distance / along;
    }
    VEQDynCDContact contact;
    contact.normal = direction;
    contact.depth = std::max(way, 0.0);
    contact.point = witness.pointB + cso_.GetMarginB() * gap.normal;
    return contact;
}

bool ConvexPair::FindStraightContact(const VEQTYV3Vector& direction, VEQDynCDContact& contact) {
    constexpr double straight = 1.0 - 1e-9;
    const double way = GetWayOut(direction);
    VEQDynCSOVertex witness;
    const Gap gap = FindGapAfter(way * direction, direction, witness);
    if (Dot(gap.normal, direction) < straight) return false;
    contact.normal = direction;
    contact.depth = std::max(way - gap.distance, 0.0);
    contact.point = witness.pointB + cso_.GetMarginB() * direction;
    return true;
}
