/*
 * Finds how far from the middle of a flat contact friction acts, and adds a contact to a line of
 * two. The corners are projected along their common normal, wrapped in a convex outline and cut
 * into triangles round its centroid, over which the distance is integrated; a full cylinder rim
 * takes a shortcut. The arm then reaches the contacts as one shared factor, and an arm of 0 leaves
 * them unchanged.
 */
#include "Collision/FrictionLever.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "Shapes/VEQDynCylinder.h"

namespace {

struct Corner {
    double x, y;
};

double ComputeTwiceTheArea(const Corner& a, const Corner& b) {
    return a.x * b.y - a.y * b.x;
}

/// The convex polygon round all points, of which some may lie within, anticlockwise: Andrew's monotone chain. There has
/// to be room for twice as many corners. Returns how many there are.
int FindOutline(std::span<Corner> points, Corner* outline) {
    std::ranges::sort(points, {}, [](const Corner& p) { return std::pair(p.x, p.y); });
    int nb = 0;
    const auto add = [&](const Corner& p, int nbKept) {
        const auto turnsLeft = [&](const Corner& a, const Corner& b) {
            return ComputeTwiceTheArea({b.x - a.x, b.y - a.y}, {p.x - a.x, p.y - a.y}) > 0.0;
        };
        // A corner on the straight line to the next point, or one that repeats another, goes out
        // too. Points that all lie on one line therefore leave two corners and no area.
        while (nb > nbKept && !turnsLeft(outline[nb - 2], outline[nb - 1]))
            --nb;
        outline[nb++] = p;
    };
    for (const Corner& p : points)
        add(p, 1);
    // The way back may only remove corners that were added after these, or it would eat up the
    // lower chain.
    const int nbBelow = nb;
    for (auto p = points.rbegin() + 1; p != points.rend(); ++p)
        add(*p, nbBelow);
    return nb - 1;  // it ends where it has begun
}

/// Sum over the points of a triangle, of which one corner is the origin, of their distance from there.
double SumDistances(const Corner& a, const Corner& b) {
    const Corner edge{b.x - a.x, b.y - a.y};
    const auto measure = [](const Corner& v) { return std::sqrt(v.x * v.x + v.y * v.y); };
    // Twice the area over the edge is the height. It is 0 if the edge has no length or its line
    // passes through the origin: such a triangle adds nothing.
    const double length = measure(edge), height = length > 0.0 ? ComputeTwiceTheArea(a, b) / length : 0.0;
    if (height == 0.0) return 0.0;
    const double toA = measure(a), toB = measure(b), detour = toA + toB - length,
                 ofHeight = detour > 0.0 ? height * height * std::log((toA + toB + length) / detour) : 0.0;
    const auto getAlong = [&](const Corner& end) { return (end.x * edge.x + end.y * edge.y) / length; };
    return height / 6.0 * (getAlong(b) * toB - getAlong(a) * toA + ofHeight);
}

VEQTYV3Vector GetMiddle(std::span<const VEQDynCDContact> contacts) {
    const auto add = [](const VEQTYV3Vector& sum, const VEQDynCDContact& contact) {
        return sum + VEQTYV3Vector(contact.point);
    };
    return std::accumulate(contacts.begin(), contacts.end(), VEQTYV3Vector(), add) /
           static_cast<double>(contacts.size());
}

/// Whether they stand all round the rim of a cylinder.
bool AreRoundRim(const VEQDynShape& shape, std::span<const VEQDynCDContact> corners, const VEQTYV3Vector& middle) {
    constexpr double precise = 0.01;
    if (shape.GetKind() != eCylinder) return false;
    const double radius = static_cast<const VEQDynCylinder&>(shape).GetRadius();
    // The middle is the mean of the corners, so contacts round just one half of the rim shift it
    // and fail. With a radius of 2, each may be off by less than 0.02.
    return std::ranges::all_of(corners, [&](const VEQDynCDContact& corner) {
        return std::abs((VEQTYV3Vector(corner.point) - middle).Norm() - radius) < precise * radius;
    });
}

}  // namespace

double MeasureFrictionArm(std::span<const VEQDynCDContact> corners, const VEQDynShape& a, const VEQDynShape& b) {
    constexpr double flat = 1e-6;  // how much less than one the cosine between two normals is
    constexpr std::size_t most = 64;
    // Fewer than three corners span no face, and the arrays below have room for 64.
    if (corners.size() < 3 || corners.size() > most) return 0.0;
    const VEQTYV3Vector normal = corners.front().normal;
    if (std::ranges::any_of(corners, [&](const auto& c) { return Dot(c.normal, normal) < 1.0 - flat; })) return 0.0;
    const VEQTYV3Vector within = GetMiddle(corners);
    for (const VEQDynShape* shape : {&a, &b}) {
        if (AreRoundRim(*shape, corners, within))
            return 2.0 / 3.0 * static_cast<const VEQDynCylinder*>(shape)->GetRadius();
    }

    const VEQTYV3Vector ex = AnyPerpendicular(normal), ey = Cross(normal, ex);
    Corner points[most], outline[2 * most];
    std::ranges::transform(corners, points, [&](const VEQDynCDContact& corner) {
        const VEQTYV3Vector arm = VEQTYV3Vector(corner.point) - within;
        return Corner{Dot(arm, ex), Dot(arm, ey)};
    });
    const std::span round(outline, FindOutline({points, corners.size()}, outline));
    const auto sum = [&](const auto& measure) {
        double all = 0.0;
        for (std::size_t i = 0; i < round.size(); ++i)
            all += measure(round[i], round[i + 1 < round.size() ? i + 1 : 0]);
        return all;
    };
    const double area = sum(ComputeTwiceTheArea);
    if (!(area > 0.0)) return 0.0;
    // The triangle from the origin to p and q has its centroid at a third of p + q. The weights
    // are twice the areas, which cancels against `area`.
    const auto getMean = [&](double Corner::*along) {
        return sum([&](const Corner& p, const Corner& q) {
                   return ComputeTwiceTheArea(p, q) * (p.*along + q.*along) / 3.0;
               }) /
               area;
    };
    // The mean of the corners would not do here: several on one edge would pull it that way.
    const Corner middle{getMean(&Corner::x), getMean(&Corner::y)};
    for (Corner& corner : round)
        corner = {corner.x - middle.x, corner.y - middle.y};
    // `area` is twice the real one, hence the factor. A square of side 2 sums to 4 * 0.765 with an
    // `area` of 8, so its arm is about 0.765.
    return 2.0 * sum(SumDistances) / area;
}

void SetFrictionLevers(double arm, std::span<VEQDynCDContact> contacts) {
    if (!(arm > 0.0) || contacts.size() < 3) return;
    const VEQTYV3Vector middle = GetMiddle(contacts);
    double sum = 0.0;
    for (const VEQDynCDContact& contact : contacts)
        sum += (VEQTYV3Vector(contact.point) - middle).Norm();
    // One factor for all brings their mean distance down to the arm: 0.765 with four contacts at
    // 1.414 gives 0.54. The cap leaves contacts as they are that stand nearer already, and gives 1
    // where all coincide and the sum is 0.
    for (VEQDynCDContact& contact : contacts)
        contact.frictionLever = std::min(arm * static_cast<double>(contacts.size()) / sum, 1.0);
}

void AddMiddleOfLine(std::vector<VEQDynCDContact>& contacts) {
    constexpr double sameSide = 0.999;  // cosine: elsewhere the wheel stands in a groove
    // Allows about 2.6 degrees between unit normals. Afterwards there are three contacts, so a
    // second call adds nothing.
    if (contacts.size() != 2 || !(Dot(contacts[0].normal, contacts[1].normal) > sameSide)) return;
    VEQDynCDContact middle = contacts[0];
    middle.point += 0.5 * (contacts[1].point - contacts[0].point);
    middle.depth = 0.5 * (contacts[0].depth + contacts[1].depth);
    contacts.push_back(middle);
}
