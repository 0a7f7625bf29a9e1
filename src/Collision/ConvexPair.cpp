#include "Collision/ConvexPair.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "Collision/TouchingFeatures.h"

namespace {

constexpr double infinity = std::numeric_limits<double>::infinity();

/// Cores closer than this part of their size overlap: rounding leaves no direction between them.
constexpr double touchingRatio = 1e-9;

constexpr int maxIterations = 100;

/// Cosine between a direction and a normal that are the same.
constexpr double straight = 1.0 - 1e-9;

}  // namespace

ConvexPair::Gap ConvexPair::FindGap(VEQTYV3Vector direction, double enough, double precision) {
    const double rounding = 1e-15 * cso_.GetSize(), touching = touchingRatio * cso_.GetSize();
    const double margin = GetMargin();
    if (!(direction.NormalizeRobustly() > 0.0)) direction = {1, 0, 0};
    double distance = std::numeric_limits<double>::max();  // of the cores
    simplex_.Reset();
    for (nbIterations_ = 1; nbIterations_ <= maxIterations; ++nbIterations_) {
        const VEQDynCSOVertex vertex = cso_.GetSupport(-direction);
        const double atLeast = Dot(vertex.w, direction);
        if (atLeast - margin > enough) return {atLeast - margin, direction, true};
        // Of curved shapes every step finds another point.
        if (distance - atLeast <= precision * distance + rounding) break;
        if (!simplex_.AddVertex(vertex)) break;
        distance = simplex_.GetNearestPoint().Norm();
        if (simplex_.SurroundsOrigin() || distance <= touching) return {-infinity, {}};
        direction = simplex_.GetNearestPoint() / distance;
    }
    return {distance - margin, direction};
}

/// Of curved shapes the search finds one point after the other, each a little nearer. Between which features they are
/// nearest is known much sooner, and then the place there.
ConvexPair::Gap ConvexPair::FindGap(const VEQTYV3Vector& direction, double enough) {
    if (!cso_.HasRims()) return FindGap(direction, enough, precision_);
    constexpr double promising = 1e-2;
    Gap gap = FindGap(direction, enough, promising);
    if (gap.isWider || gap.distance == -infinity || RefineByFeatures(gap)) return gap;
    return FindGap(gap.normal, enough, precision_);
}

bool ConvexPair::RefineByFeatures(Gap& gap) {
    TouchingFeatures features(cso_, simplex_, {});
    const double distance = gap.distance + GetMargin();  // of the cores
    const auto place = features.FindPlace(-gap.normal, precision_ * distance);
    if (!place || !(place->depth < -touchingRatio * cso_.GetSize())) return false;
    gap = {-place->depth - GetMargin(), -place->normal};
    features.CopyTo(simplex_);
    return true;
}

VEQDynExpandingPolytope::Penetration ConvexPair::FindPenetration() {
    auto found = polytope_.Compute(cso_, simplex_, std::sqrt(precision_) * cso_.GetSmallerSize());
    if (!found.isExact) Improve(found);
    return found;
}

/// The polytope gives the normal of a curved surface only roughly. Moved apart along it, the shapes show theirs exactly
/// in the gap; a few such steps lead to the least depth nearby. False: they have not led there.
bool ConvexPair::Improve(VEQDynExpandingPolytope::Penetration& found) {
    const VEQDynCSO overlapping = cso_;
    features_.nb = 0;
    // In a gap that is narrow for how the surfaces are curved the search would take many times as long.
    const double clearance = cso_.GetSmallerSize();
    constexpr int maxSteps = 10;
    for (int i = 0; i < maxSteps; ++i) {
        const double precision = i == 0 ? std::sqrt(precision_) : precision_;
        const VEQTYV3Vector way = (found.depth + clearance) * found.normal;
        cso_.MoveB(way);
        const Gap gap = FindGap(-found.normal, infinity, precision);
        cso_ = overlapping;
        if (gap.distance == -infinity) return i > 0;
        const double depth = GetDepth(-gap.normal);
        if (!(depth < found.depth + precision * cso_.GetSmallerSize())) return i > 0;
        TouchingFeatures features(cso_, simplex_, way);
        const double rounding = precision_ * cso_.GetSmallerSize();
        const auto place = features.FindPlace(-gap.normal, rounding);
        if (place &&
            place->depth <= depth + rounding) {  // the features may also lead to a place that is deepest nearby
            found = {place->normal, place->depth, place->witness, false};
            features_ = features.Remember();
            return true;
        }
        const bool isLast = precision == precision_ && found.depth - depth < precision * cso_.GetSmallerSize();
        found = {-gap.normal, depth, simplex_.GetWitness(), false};
        found.witness.pointB -= way;
        if (isLast) return true;
    }
    return false;
}

/// Whether no other way is shorter by more than the slack.
bool ConvexPair::IsShortestWay(const VEQDynExpandingPolytope::Penetration& found, double slack) {
    return found.depth <= slack || polytope_.HoldsBall(cso_, found.normal, found.depth - slack);
}

/// Tries the features between which the shapes touched before.
bool ConvexPair::FollowFeatures(const PairMemory::Features& known, VEQDynExpandingPolytope::Penetration& found) {
    if (known.nb == 0) return false;
    const auto place = TouchingFeatures(cso_, known).FindPlace(found.normal, precision_ * cso_.GetSmallerSize());
    if (place) found = {place->normal, place->depth, place->witness, false};
    return place.has_value();
}

std::optional<VEQDynCDContact> ConvexPair::FindContactNear(const VEQTYV3Vector& normal, double slack, double enough,
                                                           PairMemory::Features& known) {
    VEQDynExpandingPolytope::Penetration found{-normal, 0.0, {}, false};
    bool areApart = false;
    if (!FollowFeatures(known, found)) {
        known.nb = 0;
        found.depth = GetDepth(found.normal);
        areApart = found.depth + GetMargin() < -enough;
        if (!areApart && !Improve(found)) return {};
        // From the beginning as the next pass will go, lest the same place gives other digits then.
        VEQDynExpandingPolytope::Penetration next{-normal, 0.0, {}, false};
        if (!areApart && FollowFeatures(features_, next)) known = features_, found = next;
    }
    if (!areApart && !IsShortestWay(found, slack)) return {};
    VEQDynCDContact contact;
    contact.normal = -found.normal;
    contact.depth = GetMargin() + found.depth;
    contact.point = found.witness.pointB + cso_.GetMarginB() * contact.normal;
    return contact;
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
        if (along > straight) break;  // nothing is in the way until then
    }
    VEQDynCDContact contact;
    contact.normal = direction;
    contact.depth = std::max(way, 0.0);
    contact.point = witness.pointB + cso_.GetMarginB() * gap.normal;
    return contact;
}

bool ConvexPair::FindStraightContact(const VEQTYV3Vector& direction, VEQDynCDContact& contact) {
    const double way = GetWayOut(direction);
    VEQDynCSOVertex witness;
    const Gap gap = FindGapAfter(way * direction, direction, witness);
    if (Dot(gap.normal, direction) < straight) return false;
    contact.normal = direction;
    contact.depth = std::max(way - gap.distance, 0.0);
    contact.point = witness.pointB + cso_.GetMarginB() * direction;
    return true;
}

/// A polygon grows within the shadow that B − A throws along the way, at the side that is nearest to the origin.
VEQTYV3Vector ConvexPair::FindWayPast(const VEQTYV3Vector& way) const {
    constexpr int mostCorners = 24;
    const VEQTYV3Vector along = way / way.Norm(), ex = AnyPerpendicular(along), ey = Cross(along, ex);
    struct Corner {
        double x, y;
    };
    std::array<Corner, mostCorners> corners;
    const auto findCorner = [&](double x, double y) {
        const VEQTYV3Vector w = cso_.GetSupport(x * ex + y * ey).w;
        return Corner{Dot(w, ex), Dot(w, ey)};
    };
    corners[0] = findCorner(1, 0);
    corners[1] = findCorner(0, 1);
    corners[2] = findCorner(-1, 0);
    corners[3] = findCorner(0, -1);
    const double precision = 1e-4 * cso_.GetSmallerSize();
    for (int n = 4;; ++n) {
        double nearest = infinity, x = 0.0, y = 0.0;
        int edge = 0;
        for (int i = 0; i < n; ++i) {
            const Corner &from = corners[i], &to = corners[i + 1 < n ? i + 1 : 0];
            const double dx = to.x - from.x, dy = to.y - from.y, length = std::sqrt(dx * dx + dy * dy);
            if (!(length > precision)) continue;
            const double distance = (from.x * dy - from.y * dx) / length;
            if (distance < nearest) nearest = distance, x = dy / length, y = -dx / length, edge = i;
        }
        const Corner next = findCorner(x, y);
        if (n == mostCorners || next.x * x + next.y * y < nearest + precision) return -x * ex - y * ey;
        std::copy_backward(corners.begin() + edge + 1, corners.begin() + n, corners.begin() + n + 1);
        corners[edge + 1] = next;
    }
}
