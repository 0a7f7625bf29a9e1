#include "GeometryOps/Decomposition/Fold.h"

#include <algorithm>
#include <cmath>
#include <utility>

TriangleShape::TriangleShape(const VEQTYV3Vector& a, const VEQTYV3Vector& b, const VEQTYV3Vector& c)
    : normal(Cross(b - a, c - a)) {
    constexpr double slenderness = 1e-7;
    const double longest = std::max({(b - a).SquareNorm(), (c - b).SquareNorm(), (a - c).SquareNorm()});
    const double doubleArea = normal.Norm();
    const bool isSliver = !(doubleArea > slenderness * longest);
    normal = isSliver ? VEQTYV3Vector() : normal / doubleArea;
    height = isSliver ? 0.0 : doubleArea / std::sqrt(longest);
}

std::vector<FaceNormal> GetFaceNormals(const SurfacePiece& surface, double tolerance) {
    const auto& triangles = surface.GetTriangles();
    const auto& vertices = surface.GetVertices();
    std::vector<FaceNormal> normals(triangles.size());
    std::vector<int> slivers;
    for (int t = 0; t < std::ssize(triangles); ++t) {
        const auto& [a, b, c] = triangles[t];
        const TriangleShape shape(vertices[a], vertices[b], vertices[c]);
        if (shape.height > 2.0 * tolerance) {
            normals[t] = {shape.normal, 2.0 * tolerance / shape.height};
        } else {
            slivers.push_back(t);
        }
    }
    // A sliver takes the normal of the face beyond its longest edge, as if it were a part of it.
    const auto findBeyond = [&](int t, int last) {
        int beyond = -1;
        double longest = 0.0;  // squared
        for (int k = 0; k < 3; ++k) {
            const int next = surface.GetNeighbour(t, k);
            const double length = (vertices[triangles[t][(k + 1) % 3]] - vertices[triangles[t][k]]).SquareNorm();
            if (next != last && length > longest) longest = length, beyond = next;
        }
        return beyond;
    };
    for (const int sliver : slivers) {
        constexpr int mostSlivers = 10;  // in a row
        int last = -1;
        for (int t = sliver, step = 0; t >= 0 && step < mostSlivers; ++step) {
            if (normals[t].direction != VEQTYV3Vector()) {
                normals[sliver] = normals[t];
                break;
            }
            last = std::exchange(t, findBeyond(t, last));
        }
    }
    return normals;
}

Fold::Fold(const VEQTYV3Vector& a, const VEQTYV3Vector& b, const FaceNormal& face1, const FaceNormal& face2)
    : a_(a),
      b_(b),
      direction_(b - a),
      normal1_(face1.direction),
      normal2_(face2.direction),
      doubt_(face1.doubt + face2.doubt),
      isBorder_(false) {
    direction_.Normalize();
    sine_ = Dot(Cross(direction_, normal1_), normal2_);
}

Fold::Fold(const VEQTYV3Vector& a, const VEQTYV3Vector& b, const FaceNormal& face) : Fold(a, b, face, face) {
    normal2_ = Cross(direction_, normal1_);
    isBorder_ = true;
}

VEQTYV3Vector Fold::GetOutward() const {
    VEQTYV3Vector outward = isBorder_ ? normal2_ : normal1_ + normal2_;
    return outward.Normalize() > std::max(roundingAngle, doubt_) ? outward : VEQTYV3Vector();
}

bool Fold::IsResolvedBy(const VEQTYV3Vector& planeNormal) const {
    constexpr double mostAslant = 0.8;  // sine of the angle from the middle
    const VEQTYV3Vector along = Cross(direction_, planeNormal);
    return isBorder_ || (Dot(normal1_, along) * Dot(normal2_, along) >= -roundingAngle &&
                         std::abs(Dot(GetOutward(), planeNormal)) <= mostAslant);
}
