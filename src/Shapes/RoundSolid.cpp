/*
 * Answers geometric queries about a solid of revolution by reducing them to two coordinates, the
 * distance from the z axis and the height. Extents and support points need the rings alone,
 * because a linear function over their hull peaks on one of them. Support faces and clearances
 * also use the lines between neighbouring rings and the flat ends. With n rings, feature ids 1 to
 * n are the rings, n + 1 to 2n − 1 the side lines, 2n the bottom and 2n + 1 the top.
 */
#include "Shapes/RoundSolid.h"

#include <algorithm>
#include <cmath>

#include "Shapes/FlatRim.h"

VEQDynInterval RoundSolid::GetExtent(const VEQTYV3Vector& axis, double) const {
    const double across = std::hypot(axis.x, axis.y);
    VEQDynInterval extent{HUGE_VAL, -HUGE_VAL};
    for (const Ring& ring : rings_) {
        // A ring spans its centre's projection plus or minus its radius times the axis's part
        // across z. For the axis (0.6, 0, 0.8), a ring of height 1 and radius 2 covers 0.8 ± 1.2,
        // that is −0.4 to 2.
        extent.lower = std::min(extent.lower, axis.z * ring.height - across * ring.radius);
        extent.upper = std::max(extent.upper, axis.z * ring.height + across * ring.radius);
    }
    return extent;
}

VEQTYV3Vector RoundSolid::GetPoint(int ring, const VEQTYV3Vector& direction) const {
    constexpr double rounding = 1e-14;
    const auto& [height, radius] = rings_[ring];
    const double across = std::hypot(direction.x, direction.y);
    if (!(across > rounding)) return {0, radius, height};
    return {radius / across * direction.x, radius / across * direction.y, height};
}

TYVDynHRESULT RoundSolid::GetSupportPoint(const VEQTYV3Vector& direction, VEQDynSupportMappingData& record) const {
    const double across = std::hypot(direction.x, direction.y);
    // Of equally far rings the first wins, so a cylinder seen straight from the side yields its
    // lower ring.
    const auto farthest = std::ranges::max_element(
        rings_, {}, [&](const Ring& ring) { return direction.z * ring.height + across * ring.radius; });
    const int number = static_cast<int>(farthest - rings_.begin());
    record.featureId = 1 + number;
    record.point = GetPoint(number, direction);
    return TYVDynSuccess;
}

VEQTYV3Vector RoundSolid::FollowSupportPoint(const VEQTYV3Vector& point, const VEQTYV3Vector&,
                                             const VEQTYV3Vector& newDirection) const {
    // Exact comparison works for points from GetPoint, which copies the height unchanged. A height
    // that matches no ring leaves the point as it is.
    const auto ring = std::ranges::find(rings_, point.z, &Ring::height);
    return ring == rings_.end() ? point : GetPoint(static_cast<int>(ring - rings_.begin()), newDirection);
}

/// The line of the side, or the disk at an end, whose normal comes nearest.
void RoundSolid::GetSupportFace(const VEQTYV3Vector& direction, VEQDynSupportFace& face) const {
    const double across = std::hypot(direction.x, direction.y);
    // An end disk scores |z| and a line the dot product of the direction with its outward normal
    // (rise, −growth) / length. On a cylinder, a direction with 0.8 across and 0.6 along z selects
    // the side; a tie goes to the disk.
    double nearest = std::abs(direction.z);
    int first = -1;
    for (int i = 0; i + 1 < GetNbRings(); ++i) {
        const double rise = rings_[i + 1].height - rings_[i].height, growth = rings_[i + 1].radius - rings_[i].radius,
                     along = (across * rise - direction.z * growth) / std::hypot(rise, growth);
        if (along > nearest) nearest = along, first = i;
    }
    face.corners.clear();
    if (first >= 0) {
        face.id = GetNbRings() + 1 + first;
        for (const int i : {first, first + 1})
            face.corners.push_back({GetPoint(i, direction), -1, 1 + i, face.id});
        return;
    }
    const bool isBottom = direction.z < 0.0;
    const int end = isBottom ? 0 : GetNbRings() - 1;
    FlatRim{rings_[end].radius, rings_[end].height, 1 + end}.AddTo(face, direction);
    face.id = isBottom ? 2 * GetNbRings() : 2 * GetNbRings() + 1;
}

/// Seen in the half plane through the axis and the point, the surface is a chain of lines.
std::optional<VEQDynClearance> RoundSolid::GetClearance(const VEQTYV3Vector& point, bool outside) const {
    const double radius = std::hypot(point.x, point.y);
    double beyond = -HUGE_VAL, nearest = HUGE_VAL;  // of a line, of the surface
    double alongRadius = 0.0, alongAxis = 0.0, normalRadius = 0.0, normalAxis = 0.0;
    const auto look = [&](const Ring& from, const Ring& to) {
        const double growth = to.radius - from.radius, rise = to.height - from.height,
                     length = std::hypot(growth, rise);
        // An end ring of radius 0 makes its cap a single point, which has no normal and would
        // divide by zero.
        if (!(length > 0.0)) return;
        const double r = radius - from.radius, z = point.z - from.height, past = (rise * r - growth * z) / length;
        if (past > beyond) beyond = past, normalRadius = rise / length, normalAxis = -growth / length;
        const double share = std::clamp((growth * r + rise * z) / (length * length), 0.0, 1.0),
                     wayRadius = r - share * growth, wayAxis = z - share * rise, way = std::hypot(wayRadius, wayAxis);
        // A point on the line makes this 0 / 0, but the result stays unused because isBeyond
        // requires a positive distance.
        if (way < nearest) nearest = way, alongRadius = wayRadius / way, alongAxis = wayAxis / way;
    };
    // The chain runs from the axis along the bottom, up the side and back to the axis, so that
    // (rise, −growth) points outwards on each line.
    look({rings_.front().height, 0.0}, rings_.front());
    for (std::size_t i = 0; i + 1 < rings_.size(); ++i)
        look(rings_[i], rings_[i + 1]);
    look(rings_.back(), {rings_.back().height, 0.0});
    // The largest line distance is exact inside, but too short past a rim. For a cylinder of
    // radius 1 and heights ±1, the point (2, 0, 2) is 1 beyond both side and top, yet √2 from the
    // rim.
    const bool isBeyond = outside && beyond > 0.0 && nearest > 0.0;
    const double x = isBeyond ? alongRadius : normalRadius, z = isBeyond ? alongAxis : normalAxis;
    const VEQTYV3Vector out =
        radius > 0.0 ? VEQTYV3Vector(point.x / radius, point.y / radius, 0) : VEQTYV3Vector(1, 0, 0);
    const VEQDynClearance clearance{isBeyond ? nearest : beyond, x * out + VEQTYV3Vector(0, 0, z)};
    return outside ? clearance : -clearance;
}
