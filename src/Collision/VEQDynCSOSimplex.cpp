#include "Collision/VEQDynCSOSimplex.h"

#include <algorithm>
#include <limits>

namespace {

/// Point of a simplex nearest the origin, as a mean of those of its vertices that it needs.
struct Nearest {
    double square = std::numeric_limits<double>::infinity();
    VEQTYV3Vector point;
    int nbVertices = 0;
    int vertices[4];  // in their order
    double weights[4];
};

using Vertices = VEQDynCSOVertex[4];

void KeepNearer(Nearest& best, const Nearest& other) {
    if (other.square < best.square) best = other;
}

Nearest OnVertex(const Vertices& v, int a) {
    return {v[a].w.SquareNorm(), v[a].w, 1, {a}, {1.0}};
}

Nearest OnEdge(const Vertices& v, int a, int b) {
    const VEQTYV3Vector &start = v[a].w, edge = v[b].w - start;
    const double along = -Dot(start, edge), square = edge.SquareNorm();
    if (!(along > 0.0)) return OnVertex(v, a);
    if (!(along < square)) return OnVertex(v, b);
    const double t = along / square;
    const VEQTYV3Vector point = start + t * edge;
    return {point.SquareNorm(), point, 2, {a, b}, {1.0 - t, t}};
}

Nearest OnTriangle(const Vertices& v, int a, int b, int c) {
    const VEQTYV3Vector &start = v[a].w, e1 = v[b].w - start, e2 = v[c].w - start;
    const VEQTYV3Vector normal = Cross(e1, e2);
    const double square = normal.SquareNorm();
    const double t1 = Dot(Cross(e2, start), normal) / square, t2 = Dot(Cross(start, e1), normal) / square;
    if (t1 > 0.0 && t2 > 0.0 && t1 + t2 < 1.0) {
        // Near the origin the foot on the plane keeps its direction better than the mean of the vertices, which
        // rounding shifts; of a thin triangle far away the plane itself is uncertain.
        const double height = Dot(normal, start), longest = std::max(e1.SquareNorm(), e2.SquareNorm());
        const bool isNear = height * height * longest < square * square;
        const VEQTYV3Vector point = isNear ? normal * (height / square) : start + t1 * e1 + t2 * e2;
        return {point.SquareNorm(), point, 3, {a, b, c}, {1.0 - t1 - t2, t1, t2}};
    }
    Nearest best = OnEdge(v, a, b);
    KeepNearer(best, OnEdge(v, b, c));
    KeepNearer(best, OnEdge(v, a, c));
    return best;
}

Nearest OnTetrahedron(const Vertices& v) {
    constexpr int faces[4][4] = {{1, 2, 3, 0}, {0, 2, 3, 1}, {0, 1, 3, 2}, {0, 1, 2, 3}};  // the last is opposite
    Nearest best;
    Nearest inside{0.0, {}, 4, {0, 1, 2, 3}, {}};
    bool isOutside = false;
    for (const auto& [a, b, c, opposite] : faces) {
        const VEQTYV3Vector normal = Cross(v[b].w - v[a].w, v[c].w - v[a].w);
        const double height = Dot(v[opposite].w - v[a].w, normal), ofOrigin = -Dot(v[a].w, normal);
        inside.weights[opposite] = ofOrigin / height;
        if (inside.weights[opposite] > 0.0 && inside.weights[opposite] < 2.0) continue;  // false for a flat one
        isOutside = true;
        KeepNearer(best, OnTriangle(v, a, b, c));
    }
    return isOutside ? best : inside;
}

}  // namespace

void VEQDynCSOSimplex::AddVertex(const VEQDynCSOVertex& vertex) {
    vertices_[nbVertices_++] = vertex;
    const Nearest nearest = nbVertices_ == 1   ? OnVertex(vertices_, 0)
                            : nbVertices_ == 2 ? OnEdge(vertices_, 0, 1)
                            : nbVertices_ == 3 ? OnTriangle(vertices_, 0, 1, 2)
                                               : OnTetrahedron(vertices_);
    nearest_ = nearest.point;
    nbVertices_ = nearest.nbVertices;
    for (int i = 0; i < nbVertices_; ++i) {
        if (nearest.vertices[i] != i) vertices_[i] = vertices_[nearest.vertices[i]];
        weights_[i] = nearest.weights[i];
    }
}

VEQDynCSOVertex VEQDynCSOSimplex::GetWitness() const {
    VEQDynCSOVertex witness{nearest_, {}, {}};
    for (int i = 0; i < nbVertices_; ++i) {
        witness.pointA += weights_[i] * vertices_[i].pointA;
        witness.pointB += weights_[i] * vertices_[i].pointB;
    }
    return witness;
}
