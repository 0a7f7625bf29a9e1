#include "Shapes/Meshes/MeshWheel.h"

#include <algorithm>
#include <cmath>

#include "Shapes/Meshes/VEQDynMesh.h"

namespace {

constexpr double longestSide = 0.3;  // radians
constexpr double precise = 1e-3;     // as a share of the radius
constexpr int fewestSides = 21;      // that are no longer

/// Normal of the largest triangle, and that of the one that stands most across it: with many sides, the axis of a prism
/// is one of them or at right angles to both.
struct Sides {
    explicit Sides(const VEQDynMesh& mesh) {
        const auto visit = [&](auto take) {
            for (int t = mesh.GetFirstTriangle(); t <= mesh.GetLastTriangle(); ++t) {
                VEQTYV3Vector area;
                if (mesh.GetTriangleNormal(t, area, false) == TYVDynSuccess) take(area);
            }
        };
        visit([&](const VEQTYV3Vector& area) {
            if (area.SquareNorm() > largest.SquareNorm()) largest = area;
        });
        largest.Normalize();
        double most = 0.0;
        visit([&](const VEQTYV3Vector& area) {
            const double size = Cross(area, largest).SquareNorm();
            if (size > most) most = size, across = area;
        });
        across.Normalize();
    }

    VEQTYV3Vector largest, across;
};

/// Tells most other forms apart before their faces are put together.
bool HasManyCornersAtEnds(const VEQDynMesh& mesh, const VEQTYV3Vector& axis) {
    const VEQDynInterval extent = mesh.GetExtent(axis, 0.0);
    const double near = precise * mesh.GetDiameter();
    int nbLow = 0, nbHigh = 0;
    mesh.ForEachVertex([&](int, const VEQTYV3Vector& p) {
        nbLow += Dot(axis, p) < extent.lower + near;
        nbHigh += Dot(axis, p) > extent.upper - near;
    });
    return std::min(nbLow, nbHigh) >= fewestSides;
}

/// Middle of the circle through three points.
VEQTYV3Vector FindMiddle(const VEQTYV3Vector& p, const VEQTYV3Vector& q, const VEQTYV3Vector& r) {
    const VEQTYV3Vector a = q - p, b = r - p, normal = Cross(a, b);
    return p + 0.5 / normal.SquareNorm() * Cross(a.SquareNorm() * b - b.SquareNorm() * a, normal);
}

}  // namespace

MeshWheel::MeshWheel(const VEQDynMesh& mesh) {
    const Sides sides(mesh);
    for (VEQTYV3Vector axis : {sides.largest, sides.across, Cross(sides.largest, sides.across)}) {
        if (axis.Normalize() > 0.0 && HasManyCornersAtEnds(mesh, axis) && FitTo(mesh, axis)) return;
    }
}

bool MeshWheel::FitTo(const VEQDynMesh& mesh, const VEQTYV3Vector& axis) {
    VEQDynSupportFace face;
    VEQTYV3Vector middles[2];
    double radius = 0.0, longest = 0.0;
    for (const int end : {0, 1}) {
        mesh.GetSupportFace(end == 0 ? -axis : axis, face);
        const std::size_t nb = face.corners.size();
        if (nb < fewestSides) return false;
        const auto getCorner = [&](std::size_t i) { return face.corners[i % nb].point; };
        middles[end] = FindMiddle(getCorner(0), getCorner(nb / 3), getCorner(2 * nb / 3));
        if (end == 0) radius = (getCorner(0) - middles[end]).Norm();
        for (std::size_t i = 0; i < nb; ++i) {
            if (!(std::abs((getCorner(i) - middles[end]).Norm() - radius) < precise * radius)) return false;
            longest = std::max(longest, (getCorner(i + 1) - getCorner(i)).Norm());
        }
    }
    const VEQTYV3Vector way = middles[1] - middles[0], middle = 0.5 * (middles[0] + middles[1]);
    if (longest > longestSide * radius || !(Cross(way, axis).Norm() < precise * radius)) return false;
    bool isRound = true;
    mesh.ForEachVertex(
        [&](int, const VEQTYV3Vector& p) { isRound &= Cross(p - middle, axis).Norm() < (1.0 + precise) * radius; });
    if (!isRound) return false;
    const double inner = std::sqrt(radius * radius - 0.25 * longest * longest);
    cylinder_.emplace(mesh.GetMemAllocator(), 0.5 * Dot(way, axis), inner);
    VEQTYV3Vector x = Cross(axis, std::abs(axis.x) < 0.8 ? VEQTYV3Vector(1, 0, 0) : VEQTYV3Vector(0, 1, 0));
    x.Normalize();
    placement_ = {middle, VEQTYV3x3Matrix::FromColumns(x, Cross(axis, x), axis)};
    heightOfCorners_ = radius - inner;
    return true;
}
