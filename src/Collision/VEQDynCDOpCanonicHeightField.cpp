#include "Collision/VEQDynCDOpCanonicHeightField.h"

#include <algorithm>
#include <cmath>

#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCylinder.h"

void VEQDynCDOpCanonicHeightField::CollideGround() {
    lowNormal_ = {};
    cylinder_ = a_->GetKind() == eCylinder ? static_cast<const VEQDynCylinder*>(a_) : nullptr;
    axis_ = relative_.GetMatrix().GetColumn(2);
    if (axis_.z < 0.0) axis_ = -axis_;
    CollideCells(range_);
    if (intersecting_) return;
    // A shape that has sunk in deeply may lie behind no face and on no crest.
    FindLowPoints({0, 0, 1});
    for (const VEQDynSupportFace::Corner& corner : low_.corners)
        TouchCorner(relative_ * VEQTYV3Point(corner.point), corner.id);
}

void VEQDynCDOpCanonicHeightField::CollideCells(const Range& range) {
    if (IsSettled()) return;
    const VEQDynHeightField& field = Field();
    const auto& [i0, i1, j0, j1] = range;
    const VEQTYV3Vector half((i1 - i0) * field.GetCellSizeX() / 2, (j1 - j0) * field.GetCellSizeY() / 2,
                             std::max(highest_ - bounds_.min.z, 0.0) / 2);
    const VEQTYV3Point centre((i0 + i1) * field.GetCellSizeX() / 2 - field.GetHalfSizeX(),
                              (j0 + j1) * field.GetCellSizeY() / 2 - field.GetHalfSizeY(), highest_ - half.z);
    if (GetClearance(centre).distance > half.Norm() + GetTolerance()) return;
    if (i1 - i0 == 1 && j1 - j0 == 1) {
        CollideCell(i0, j0);
    } else if (i1 - i0 > j1 - j0) {
        const int middle = (i0 + i1) / 2;
        CollideCells({i0, middle, j0, j1});
        CollideCells({middle, i1, j0, j1});
    } else {
        const int middle = (j0 + j1) / 2;
        CollideCells({i0, i1, j0, middle});
        CollideCells({i0, i1, middle, j1});
    }
}

void VEQDynCDOpCanonicHeightField::CollideCell(int i, int j) {
    const VEQDynHeightField& field = Field();
    if (field.GetMaxHeight(i, i + 1, j, j + 1) < bounds_.min.z - GetTolerance()) return;
    if (HasGround(i, j)) {
        CollideTriangle(i, j, true);
        CollideTriangle(i, j, false);
    }
    // Each cell stands for its first node and the edges from there; the last ones have to see to the border.
    const bool isLastX = i + 2 == field.GetNbNodesX(), isLastY = j + 2 == field.GetNbNodesY();
    CollidePeak(i, j);
    for (const Direction direction : {eAlongX, eAlongY, eDiagonal})
        CollideCrest(i, j, direction);
    if (isLastX) CollidePeak(i + 1, j), CollideCrest(i + 1, j, eAlongY);
    if (isLastY) CollidePeak(i, j + 1), CollideCrest(i, j + 1, eAlongX);
    if (isLastX && isLastY) CollidePeak(i + 1, j + 1);
}

void VEQDynCDOpCanonicHeightField::CollideTriangle(int i, int j, bool upper) {
    const VEQDynHeightField& field = Field();
    const Triangle triangle = GetTriangle(i, j, upper);
    FindLowPoints(triangle.normal);
    for (const VEQDynSupportFace::Corner& corner : low_.corners) {
        const VEQTYV3Point low = relative_ * VEQTYV3Point(corner.point);
        const double depth = Dot(triangle.corner - low, triangle.normal);
        if (depth < -GetTolerance()) continue;
        const VEQTYV3Point foot = low + depth * triangle.normal;
        int footI, footJ;
        bool isUpper;
        if (!field.GetCellIndex(foot.x, foot.y, footI, footJ, isUpper, 0.0)) continue;
        if (footI != i || footJ != j || isUpper != upper) continue;
        // Beyond a crest, or the far side of a wall, the ground lies lower than the triangle says.
        if (depth > GetTolerance() && field.IsPointOverField(low.x, low.y, 0.0) &&
            field.InterpolateHeight(low.x, low.y, 0.0) - low.z < depth - GetTolerance()) {
            continue;
        }
        Touch(foot, triangle.normal, depth, corner.id, triangle.element);
    }
}

void VEQDynCDOpCanonicHeightField::CollidePeak(int i, int j) {
    const VEQTYV3Point node = Field().GetNode(i, j);
    if (GetClearance(node).distance > GetTolerance() || !IsPeak(i, j)) return;

    // The nearest way out on which the peak does not stand in its own way.
    VEQDynClearance ways[] = {GetSideClearance(node), {}};
    int nbWays = 1;
    if (cylinder_) {
        const double height = Dot(node - relative_.GetVector(), axis_);
        ways[nbWays++] = {-height - cylinder_->GetHalfHeight(), -axis_};
        if (ways[1].distance > ways[0].distance) std::swap(ways[0], ways[1]);
    }
    const auto isFree = [&](const VEQTYV3Vector& normal) {
        if (normal.z <= 0.0) return false;
        for (const Direction direction : {eAlongX, eAlongY, eDiagonal}) {
            const int di = direction != eAlongY, dj = direction != eAlongX;
            for (const int sign : {1, -1}) {
                if (!HasEdge(sign > 0 ? i : i - di, sign > 0 ? j : j - dj, direction)) continue;
                if (!IsFlatOrFalling(Field().GetNode(i + sign * di, j + sign * dj) - node, normal)) return false;
            }
        }
        return true;
    };
    for (int way = 0; way < nbWays; ++way) {
        const auto& [distance, outward] = ways[way];
        if (isFree(-outward)) return Touch(node, -outward, -distance, 0, GetNodeElement(i, j));
    }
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
    const double length = crest.along.Norm(), level = 1e-9 * length;
    if (GetClearance(crest.start).distance > length + GetTolerance()) return;
    const auto getSlope = [&](double place) {
        return Dot(GetSideClearance(crest.start + place * crest.along).normal, crest.along);
    };
    const double firstSlope = getSlope(0.0), lastSlope = getSlope(1.0);
    if (firstSlope > level || lastSlope < -level) return;
    const auto findTurn = [&](double threshold) {
        double before = 0.0, after = 1.0;
        for (int step = 0; step < 40; ++step) {
            const double middle = (before + after) / 2;
            (getSlope(middle) < threshold ? before : after) = middle;
        }
        return (before + after) / 2;
    };
    const auto touch = [&](double place) {
        const VEQTYV3Point point = crest.start + place * crest.along;
        const auto [distance, outward] = GetSideClearance(point);
        if (distance > GetTolerance() || outward.z >= 0.0 || !IsBetweenRims(point)) return;
        if (crest.Supports(-outward)) Touch(point, -outward, -distance, 0, crest.element);
    };
    const double first = firstSlope < -level ? findTurn(-level) : -1.0;
    const double last = lastSlope > level ? findTurn(level) : -1.0;
    if (first >= 0.0) touch(first);
    if (last >= 0.0 && (last - first) * length > GetTolerance()) touch(last);
}

void VEQDynCDOpCanonicHeightField::CollideRims(int i, int j, Direction direction, const Crest& crest) {
    const double radius = cylinder_->GetRadius(), halfHeight = cylinder_->GetHalfHeight();
    const VEQTYV3Vector u = AnyPerpendicular(axis_), v = Cross(axis_, u);
    const VEQTYV3Vector across(crest.along.y, -crest.along.x, 0);  // of the upright plane through the crest
    for (const double end : {-halfHeight, halfHeight}) {
        // The rim centre + radius·(cos φ·u + sin φ·v) meets the plane at two angles or none.
        const VEQTYV3Point centre = relative_.GetVector() + end * axis_;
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
                       end < 0.0 ? VEQDynCylinder::bottomRim : VEQDynCylinder::topRim);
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
