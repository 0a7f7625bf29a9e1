#include "Collision/VEQDynCollisionReduction.h"

#include <algorithm>
#include <cmath>

namespace {

/// Turns the axes a little, so that of a regular grid of contacts only the corners are extreme.
constexpr double smallTurn = 0.001f;

// The contacts of a body at rest waver a little. What is kept of them must not, else the body never lies still.

/// Normals that differ by less than this (radians) are the same.
constexpr double equalNormals = 1e-3;

/// Contacts that spread about as far in every direction have no principal one. Those of two discs that lie a little
/// aside on each other would seem to have one, which turns as they slip.
constexpr double roundSpread = 0.03;

/// The deepest contact is left out when, by this part of the extent of all, it is hardly deeper than an outer one.
constexpr double hardlyDeeper = 1e-3;

/// Sum of (p − mean)(p − mean)ᵀ over the contact points.
VEQTYV3x3Matrix ComputeSpread(const VEQDynCDContact* contacts, std::size_t count) {
    VEQTYV3Vector mean;
    for (std::size_t i = 0; i < count; ++i)
        mean += contacts[i].point;
    mean /= static_cast<double>(count);
    VEQTYV3x3Matrix spread(0.0);
    for (std::size_t i = 0; i < count; ++i) {
        const VEQTYV3Vector d = contacts[i].point - VEQTYV3Point(mean);
        spread += VEQTYV3x3Matrix::OuterProduct(d, d);
    }
    return spread;
}

/// Normal of the plane that fits the points best; the zero vector when they lie on a line.
VEQTYV3Vector FindPlaneNormal(const VEQTYV3x3Matrix& spread) {
    // The smallest eigenvalue, from below by Newton's method on the characteristic polynomial, which is convex there.
    const double trace = spread(0, 0) + spread(1, 1) + spread(2, 2);
    const double minors = spread(0, 0) * spread(1, 1) + spread(1, 1) * spread(2, 2) + spread(2, 2) * spread(0, 0) -
                          spread(0, 1) * spread(0, 1) - spread(1, 2) * spread(1, 2) - spread(0, 2) * spread(0, 2);
    const double determinant = spread.Determinant();
    double x = 0.0;
    for (int i = 0; i < 100; ++i) {
        const double slope = 3 * x * x - 2 * trace * x + minors;
        if (slope == 0.0) break;
        const double step = (((x - trace) * x + minors) * x - determinant) / slope;
        x -= step;
        if (std::abs(step) <= 1e-12 * trace) break;
    }
    const VEQTYV3x3Matrix m = spread - VEQTYV3x3Matrix::Diagonal(x, x, x);
    VEQTYV3Vector normal;
    for (int i = 0; i < 3; ++i) {
        const VEQTYV3Vector candidate = Cross(m.GetRow(i), m.GetRow((i + 1) % 3));
        if (candidate.SquareNorm() > normal.SquareNorm()) normal = candidate;
    }
    return normal.Norm() > 1e-12 * trace * trace ? normal / normal.Norm() : VEQTYV3Vector();
}

/// Moves the contacts to keep to the front, in their order, and returns their number.
std::size_t ReduceGroup(VEQDynCDContact* range, std::size_t count, double tolerance) {
    if (count < 2) return count;
    const VEQTYV3x3Matrix spread = ComputeSpread(range, count);
    const bool sameNormal = std::all_of(range, range + count, [&](const VEQDynCDContact& c) {
        return (c.normal - range->normal).SquareNorm() < equalNormals * equalNormals;
    });
    const VEQTYV3Vector normal = sameNormal ? range->normal : FindPlaneNormal(spread);
    if (normal == VEQTYV3Vector()) return count;

    // Principal direction of the spread in the contact plane.
    VEQTYV3Vector t = Cross(normal, std::abs(normal.x) < 0.8 ? VEQTYV3Vector(1, 0, 0) : VEQTYV3Vector(0, 1, 0));
    t.Normalize();
    const VEQTYV3Vector s = Cross(t, normal);
    const double ss = Dot(s, spread * s), st = Dot(s, spread * t), tt = Dot(t, spread * t);
    const bool isRound = std::hypot(2 * st, ss - tt) < roundSpread * (ss + tt);
    const double angle = (isRound ? 0.0 : 0.5 * std::atan2(2 * st, ss - tt)) + smallTurn;
    const VEQTYV3Vector e = std::cos(angle) * s + std::sin(angle) * t, f = Cross(normal, e);

    std::size_t kept[5] = {};  // lowest and highest along e and f, deepest
    const auto along = [&](const VEQTYV3Vector& axis, std::size_t i) { return Dot(axis, range[i].point); };
    for (std::size_t i = 1; i < count; ++i) {
        if (along(e, i) < along(e, kept[0])) kept[0] = i;
        if (along(e, i) > along(e, kept[1])) kept[1] = i;
        if (along(f, i) < along(f, kept[2])) kept[2] = i;
        if (along(f, i) > along(f, kept[3])) kept[3] = i;
        if (range[i].depth > range[kept[4]].depth) kept[4] = i;
    }
    const double extent = along(e, kept[1]) - along(e, kept[0]);
    for (int k = 0; k < 4; ++k) {
        if (range[kept[k]].depth > range[kept[4]].depth - hardlyDeeper * extent) kept[4] = kept[k];
    }
    if (extent < tolerance) kept[0] = kept[1] = kept[4];
    if (along(f, kept[3]) - along(f, kept[2]) < tolerance) kept[2] = kept[3] = kept[4];
    std::sort(kept, kept + 5);
    const std::size_t* lastKept = std::unique(kept, kept + 5);
    for (const std::size_t* k = kept; k != lastKept; ++k)
        range[k - kept] = range[*k];
    return lastKept - kept;
}

}  // namespace

void VEQDynCollisionReduction::Run(std::vector<VEQDynCDContact>& contacts, std::size_t first, double tolerance) {
    constexpr double sameSide = 0.9;  // cosine
    while (first < contacts.size()) {
        const auto begin = contacts.begin() + static_cast<std::ptrdiff_t>(first);
        const VEQTYV3Vector normal = begin->normal;
        // The first contact belongs to its own group, also when its normal is not a number.
        const auto end = std::partition(begin + 1, contacts.end(), [&](const VEQDynCDContact& contact) {
            return Dot(contact.normal, normal) >= sameSide;
        });
        const std::size_t nbKept = ReduceGroup(&*begin, end - begin, tolerance);
        contacts.erase(begin + static_cast<std::ptrdiff_t>(nbKept), end);
        first += nbKept;
    }
}
