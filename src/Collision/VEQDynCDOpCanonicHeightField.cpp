#include "Collision/VEQDynCDOpCanonicHeightField.h"

#include <algorithm>
#include <cmath>

#include "GeometryOps/CastRay.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCylinder.h"

namespace {

/// Where a growing function on [0, 1] passes a level that lies between its ends: false position, and bisection by turns
/// so that steps of the function do not hold it up.
template <class Function>
double FindPassage(Function f, double atStart, double atEnd, double level) {
    double before = 0.0, after = 1.0, under = atStart - level, over = atEnd - level;
    for (int step = 0; step < 40 && after - before > 1e-9; ++step) {
        const double place = step % 2 ? (before + after) / 2 : before + (after - before) * under / (under - over);
        const double height = f(place) - level;
        if (height < 0.0) {
            before = place, under = height;
        } else {
            after = place, over = height;
        }
    }
    return after;
}

}  // namespace

void VEQDynCDOpCanonicHeightField::CollideGround() {
    lowNormal_ = {};
    cylinder_ = a_->GetKind() == eCylinder ? static_cast<const VEQDynCylinder*>(a_) : nullptr;
    axis_ = relative_.GetMatrix().GetColumn(2);
    if (axis_.z < 0.0) axis_ = -axis_;
    CollideCells(range_);
    // A shape that has sunk in deeply may lie behind no face and on no crest.
    const bool isDeep = std::any_of(contacts_.begin(), contacts_.end(),
                                    [&](const VEQDynCDContact& contact) { return contact.depth > GetTolerance(); });
    if (isDeep || IsSettled()) return;
    FindLowPoints({0, 0, 1});
    for (const VEQDynSupportFace::Corner& corner : low_.corners) {
        const VEQTYV3Point low = relative_ * VEQTYV3Point(corner.point);
        if (Field().InterpolateHeight(low.x, low.y, 0.0) > low.z + 2 * GetTolerance()) TouchCorner(low, corner.id);
    }
}

/// Whether the shape may touch ground of this height, which is solid below.
bool VEQDynCDOpCanonicHeightField::MayTouch(const Range& range, double highest) const {
    const double lowest = std::min(bounds_.min.z, highest);
    const VEQDynHeightField& field = Field();
    const double dx = field.GetCellSizeX(), dy = field.GetCellSizeY();
    const VEQTYV3Vector half((range.i1 - range.i0) * dx / 2, (range.j1 - range.j0) * dy / 2, (highest - lowest) / 2);
    const VEQTYV3Point centre((range.i0 + range.i1) * dx / 2 - field.GetHalfSizeX(),
                              (range.j0 + range.j1) * dy / 2 - field.GetHalfSizeY(), (lowest + highest) / 2);
    // The distance from a convex shape is a convex function, which runs above its tangent at the centre.
    const auto [distance, normal] = GetClearance(centre);
    const double fall = std::abs(normal.x) * half.x + std::abs(normal.y) * half.y + std::abs(normal.z) * half.z;
    return distance - fall <= GetTolerance();
}

void VEQDynCDOpCanonicHeightField::CollideCells(const Range& range) {
    const auto& [i0, i1, j0, j1] = range;
    if (IsSettled()) return;
    if (i1 - i0 == 1 && j1 - j0 == 1) return CollideCell(i0, j0);
    if (!MayTouch(range, highest_)) return;
    if (i1 - i0 > j1 - j0) {
        const int middle = (i0 + i1) / 2;
        CollideCells({i0, middle, j0, j1});
        CollideCells({middle, i1, j0, j1});
    } else {
        const int middle = (j0 + j1) / 2;
        CollideCells({i0, i1, j0, middle});
        CollideCells({i0, i1, middle, j1});
    }
}

/// Whether the solid ground below a triangle or an edge keeps away from the shape, by the tangents at its corners.
bool VEQDynCDOpCanonicHeightField::IsFar(std::initializer_list<const Corner*> corners) const {
    return std::any_of(corners.begin(), corners.end(), [&](const Corner* tangent) {
        const auto& [distance, normal] = tangent->clearance;
        return std::all_of(corners.begin(), corners.end(), [&](const Corner* corner) {
            const double below = std::max(normal.z, 0.0) * std::max(corner->node.z - bounds_.min.z, 0.0);
            return distance + Dot(normal, corner->node - tangent->node) - below > GetTolerance();
        });
    });
}

void VEQDynCDOpCanonicHeightField::CollideCell(int i, int j) {
    const VEQDynHeightField& field = Field();
    const double highest = std::max(
        {field.GetHeight(i, j), field.GetHeight(i + 1, j), field.GetHeight(i, j + 1), field.GetHeight(i + 1, j + 1)});
    if (highest < bounds_.min.z - GetTolerance() || !MayTouch({i, i + 1, j, j + 1}, highest)) return;

    const auto getCorner = [&](int cornerI, int cornerJ) {
        const VEQTYV3Point node = field.GetNode(cornerI, cornerJ);
        return Corner{node, GetClearance(node)};
    };
    const Corner first = getCorner(i, j), x = getCorner(i + 1, j), y = getCorner(i, j + 1),
                 xy = getCorner(i + 1, j + 1);
    if (HasGround(i, j)) {
        if (!IsFar({&first, &xy, &y})) CollideTriangle(i, j, true);
        if (!IsFar({&first, &x, &xy})) CollideTriangle(i, j, false);
    }
    // Each cell stands for its first node and the edges from there; the last ones have to see to the border.
    const bool isLastX = i + 2 == field.GetNbNodesX(), isLastY = j + 2 == field.GetNbNodesY();
    CollidePeak(i, j, first);
    if (!IsFar({&first, &x})) CollideCrest(i, j, eAlongX);
    if (!IsFar({&first, &y})) CollideCrest(i, j, eAlongY);
    if (!IsFar({&first, &xy})) CollideCrest(i, j, eDiagonal);
    if (isLastX) CollidePeak(i + 1, j, x), CollideCrest(i + 1, j, eAlongY);
    if (isLastY) CollidePeak(i, j + 1, y), CollideCrest(i, j + 1, eAlongX);
    if (isLastX && isLastY) CollidePeak(i + 1, j + 1, xy);
}

void VEQDynCDOpCanonicHeightField::CollideTriangle(int i, int j, bool upper) {
    const VEQDynHeightField& field = Field();
    const Triangle triangle = GetTriangle(i, j, upper);
    const auto isOnTriangle = [&](const VEQTYV3Point& p) {
        const double x = p.x - triangle.corner.x, y = p.y - triangle.corner.y;
        if (std::abs(x) > 1.1 * field.GetCellSizeX() || std::abs(y) > 1.1 * field.GetCellSizeY()) return false;
        int cellI, cellJ;
        bool isUpper;
        return field.GetCellIndex(p.x, p.y, cellI, cellJ, isUpper, 0.0) && cellI == i && cellJ == j && isUpper == upper;
    };
    const auto isBelowGround = [&](const VEQTYV3Point& p, double depth) {
        return field.InterpolateHeight(p.x, p.y, 0.0) - p.z > depth;
    };
    // The low point of a ball touches the triangle that its nearest place lies on, unless it has come out again beyond
    // a crest. At the bottom of a valley that place may lie within the opposite slope. The rim of a cylinder is sharp
    // and touches what lies above it.
    const auto isNearestGround = [&](const VEQTYV3Point& low, const VEQTYV3Point& foot, double depth) {
        if (!isOnTriangle(foot)) return isOnTriangle(low) && isBelowGround(foot, 1e-6 * depth);
        return !field.IsPointOverField(low.x, low.y, 0.0) || isBelowGround(low, depth - GetTolerance());
    };
    FindLowPoints(triangle.normal);
    for (const VEQDynSupportFace::Corner& corner : low_.corners) {
        const VEQTYV3Point low = relative_ * VEQTYV3Point(corner.point);
        const double depth = Dot(triangle.corner - low, triangle.normal);
        if (depth < -GetTolerance()) continue;
        const VEQTYV3Point foot = low + depth * triangle.normal;
        if (cylinder_ ? isOnTriangle(low) : isNearestGround(low, foot, depth)) {
            Touch(foot, triangle.normal, depth, corner.id, triangle.element);
        }
    }
}

void VEQDynCDOpCanonicHeightField::CollidePeak(int i, int j, const Corner& peak) {
    const auto& [node, clearance] = peak;
    const bool isInside = clearance.distance <= GetTolerance();
    const bool isOverShape = node.z > bounds_.min.z && node.x >= bounds_.min.x && node.x <= bounds_.max.x &&
                             node.y >= bounds_.min.y && node.y <= bounds_.max.y;
    if (!(isInside || isOverShape) || !IsPeak(i, j)) return;

    if (isInside && CanRestOnPeak(i, j, -clearance.normal)) {
        return Touch(node, -clearance.normal, -clearance.distance, 0, GetNodeElement(i, j));
    }
    // Next to a rim, or right through the shape, it leaves by the underside.
    const VEQTYV3Vector below(0, 0, bounds_.min.z - node.z - GetTolerance());
    const VEQDynUnitRay up{relative_.GetMatrix().MultTranspose(node + below - relative_.GetVector()),
                           relative_.GetMatrix().GetRow(2)};
    std::optional<VEQDynRayHit> hit;
    if (!isOverShape || CastRay(*a_, up, 0.0, hit) != TYVDynSuccess || !hit) return;
    const VEQTYV3Vector normal = -(relative_ * hit->normal);
    const double depth = (-below.z - hit->distance) * normal.z;
    if (depth >= 0.0 && CanRestOnPeak(i, j, normal)) Touch(node, normal, depth, 0, GetNodeElement(i, j));
}

void VEQDynCDOpCanonicHeightField::CollideCrest(int i, int j, Direction direction) {
    Crest crest;
    if (!FindCrest(i, j, direction, crest)) return;
    CollideSide(crest);
    if (cylinder_) CollideRims(i, j, direction, crest);
}

void VEQDynCDOpCanonicHeightField::CollideSide(const Crest& crest) {
    // The distance from a convex shape is a convex function along the edge. Along a straight side it may stay least for
    // a while; there the shape rests on both ends.
    const double level = 1e-9 * crest.along.Norm();
    const VEQDynClearance start = GetSideClearance(crest.start), end = GetSideClearance(crest.start + crest.along);
    const double firstSlope = Dot(start.normal, crest.along), lastSlope = Dot(end.normal, crest.along);
    if (firstSlope > level || lastSlope < -level) return;
    // It runs above its tangents at both ends.
    if (lastSlope - firstSlope > level) {
        const double crossing = (end.distance - lastSlope - start.distance) / (firstSlope - lastSlope);
        if (start.distance + firstSlope * crossing > GetTolerance()) return;
    } else if (start.distance > GetTolerance()) {
        return;
    }
    const auto getSlope = [&](double place) {
        return Dot(GetSideClearance(crest.start + place * crest.along).normal, crest.along);
    };
    const auto touch = [&](double place) {
        const VEQTYV3Point point = crest.start + place * crest.along;
        const auto [distance, outward] = GetSideClearance(point);
        if (distance > GetTolerance() || outward.z >= 0.0 || !IsBetweenRims(point)) return;
        if (crest.Supports(-outward)) Touch(point, -outward, -distance, 0, crest.element);
    };
    double first = 0.0;
    if (firstSlope < -level) {
        first = FindPassage(getSlope, firstSlope, std::max(lastSlope, level), -level);
        touch(first);
        if (getSlope(std::min(first + 1e-6, 1.0)) > level) return;
    }
    if (lastSlope > level) touch(FindPassage(getSlope, std::min(firstSlope, -level), lastSlope, level));
}

void VEQDynCDOpCanonicHeightField::CollideRims(int i, int j, Direction direction, const Crest& crest) {
    const double radius = cylinder_->GetRadius(), halfHeight = cylinder_->GetHalfHeight();
    const bool isUpsideDown = relative_.GetMatrix()(2, 2) < 0.0;
    const VEQTYV3Vector u = AnyPerpendicular(axis_), v = Cross(axis_, u);
    const VEQTYV3Vector across(crest.along.y, -crest.along.x, 0);  // of the upright plane through the crest
    for (const double end : {-halfHeight, halfHeight}) {
        // The rim centre + radius·(cos φ·u + sin φ·v) meets the plane at two angles or none.
        const VEQTYV3Point centre = relative_.GetVector() + end * axis_;
        const double lowest = centre.z - radius * std::sqrt(std::max(1.0 - axis_.z * axis_.z, 0.0));
        if (lowest > std::max(crest.start.z, crest.start.z + crest.along.z) + GetTolerance()) continue;
        const double a = Dot(across, u), b = Dot(across, v), reach = std::hypot(a, b);
        const double offset = Dot(across, crest.start - centre) / radius;
        if (!(std::abs(offset) < reach)) continue;
        const double middle = std::atan2(b, a), half = std::acos(offset / reach);
        for (const double angle : {middle - half, middle + half}) {
            const VEQTYV3Vector outward = std::cos(angle) * u + std::sin(angle) * v;
            const VEQTYV3Point point = centre + radius * outward;
            const double place = (direction == eAlongY ? (point.y - crest.start.y) / crest.along.y
                                                       : (point.x - crest.start.x) / crest.along.x);
            if (place < 0.0 || place > 1.0) continue;
            const VEQTYV3Vector sides[] = {-outward, -end * axis_};
            TouchCrest(point, Cross(axis_, outward), sides, i, j, direction, place,
                       (end < 0.0) != isUpsideDown ? VEQDynCylinder::bottomRim : VEQDynCylinder::topRim);
        }
    }
}

void VEQDynCDOpCanonicHeightField::FindLowPoints(const VEQTYV3Vector& normal) {
    if (normal == lowNormal_) return;
    lowNormal_ = normal;
    const VEQTYV3Vector down = -relative_.GetMatrix().MultTranspose(normal);
    if (a_->GetKind() != eCapsule) return a_->GetSupportFace(down, low_);
    const auto& capsule = static_cast<const VEQDynCapsule&>(*a_);
    const VEQTYV3Vector end(0, 0, capsule.GetHalfLength());
    low_.corners.clear();
    low_.corners.push_back({capsule.GetRadius1() * down - end, -1, VEQDynCapsule::bottomEnd, VEQDynCapsule::side});
    low_.corners.push_back({capsule.GetRadius2() * down + end, -1, VEQDynCapsule::topEnd, VEQDynCapsule::side});
}

VEQDynClearance VEQDynCDOpCanonicHeightField::GetClearance(const VEQTYV3Point& point) const {
    const VEQTYV3Vector own = relative_.GetMatrix().MultTranspose(point - relative_.GetVector());
    const VEQDynClearance clearance = *a_->GetClearance(own, /*outside*/ true);
    return {clearance.distance, relative_ * clearance.normal};
}

VEQDynClearance VEQDynCDOpCanonicHeightField::GetSideClearance(const VEQTYV3Point& point) const {
    if (!cylinder_) return GetClearance(point);
    const VEQTYV3Vector arm = point - relative_.GetVector();
    VEQTYV3Vector radial = arm - Dot(arm, axis_) * axis_;
    const double distance = radial.Normalize();
    return {distance - cylinder_->GetRadius(), distance > 0.0 ? radial : AnyPerpendicular(axis_)};
}

bool VEQDynCDOpCanonicHeightField::IsBetweenRims(const VEQTYV3Point& point) const {
    return !cylinder_ || std::abs(Dot(point - relative_.GetVector(), axis_)) <= cylinder_->GetHalfHeight();
}
