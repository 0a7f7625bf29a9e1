/*
 * Finds a small ball around points by trying many starts and keeping the best result. From each
 * start the ball grows point by point; then only its centre is kept and the radius is measured
 * anew, so every candidate reaches its farthest point.
 */
#include "GeometryOps/Bounds/BoundingBall.h"

#include <algorithm>

namespace {

/// Smallest growth of a ball that takes a point in (J. Ritter, An efficient bounding sphere, 1990).
void Grow(BoundingBall& ball, const VEQTYV3Point& point) {
    const double distance = (point - ball.centre).Norm();
    if (!(distance > ball.radius)) return;
    // The radius must change first, as the shift uses the new one. With radius 1 and distance 3
    // the radius becomes 2 and the centre moves by 1, so the far side of the old ball stays on the
    // border.
    ball.radius = (ball.radius + distance) / 2.0;
    ball.centre = ball.centre + (point - ball.centre) * ((distance - ball.radius) / distance);
}

BoundingBall Fit(const VEQTYV3Point& centre, std::span<const VEQTYV3Point> points) {
    double square = 0.0;
    for (const VEQTYV3Point& point : points)
        square = std::max(square, (point - centre).SquareNorm());
    return {centre, std::sqrt(square)};
}

BoundingBall GrowAndFit(BoundingBall ball, std::span<const VEQTYV3Point> points) {
    for (const VEQTYV3Point& point : points)
        Grow(ball, point);
    // Growing can leave a radius larger than the final centre needs.
    return Fit(ball.centre, points);
}

}  // namespace

std::optional<BoundingBall> FindBoundingBall(std::span<const VEQTYV3Point> points) {
    // Tries the centroid, the middle of the farthest pair of extreme points, and the corners, edges, faces and middle
    // of the box.
    if (points.empty()) return {};
    VEQTYV3Point centroid;
    for (const VEQTYV3Point& point : points)
        centroid = centroid + point / static_cast<double>(points.size());
    BoundingBall best = Fit(centroid, points);
    const auto keepSmaller = [&](const BoundingBall& ball) {
        if (ball.radius < best.radius) best = ball;
    };

    VEQTYV3Point min = points.front(), max = points.front();
    BoundingBall start;
    for (int axis = 0; axis < 3; ++axis) {
        const auto [lowest, highest] =
            std::minmax_element(points.begin(), points.end(),
                                [&](const VEQTYV3Point& a, const VEQTYV3Point& b) { return a[axis] < b[axis]; });
        min[axis] = (*lowest)[axis], max[axis] = (*highest)[axis];
        const double radius = (*highest - *lowest).Norm() / 2.0;
        // When all points coincide, start keeps its default centre, and growing still takes the
        // points in.
        if (radius > start.radius) start = {(*lowest + *highest) / 2.0, radius};
    }
    keepSmaller(GrowAndFit(start, points));
    const VEQTYV3Point levels[] = {min, max, (min + max) / 2.0};
    // The digits of i in base 3 choose the level on each axis: 14 is 1, 1, 2, which means max x,
    // max y and middle z.
    for (int i = 0; i < 27; ++i)
        keepSmaller(GrowAndFit({{levels[i / 9].x, levels[i / 3 % 3].y, levels[i % 3].z}, 0.0}, points));
    return best;
}
