#include "GeometryOps/VEQDynCSOSimplex.h"

#include <algorithm>

namespace {

/// Finds the point nearest the origin of all that a new vertex has added to a simplex. It lies on the new vertex or on
/// an edge or a face from there to former ones: between these the former nearest point was, and it was farther.
class NearestPoint {
public:
    NearestPoint(const VEQDynCSOVertex* vertices, int nbFormer)
        : vertices_(vertices), apex_(vertices[nbFormer].w), point(apex_), square(apex_.SquareNorm()) {
        if (nbFormer == 1) TryEdge(0);
        if (nbFormer == 2) TryTriangle(0, 1, Cross(GetEdge(0), GetEdge(1)));
        if (nbFormer == 3) TryTetrahedron();
    }

private:
    VEQTYV3Vector GetEdge(int i) const { return vertices_[i].w - apex_; }

    bool Keep(const VEQTYV3Vector& other) {
        const double otherSquare = other.SquareNorm();
        if (!(otherSquare < square)) return false;
        point = other;
        square = otherSquare;
        std::fill_n(weights, VEQDynCSOSimplex::maxVertices - 1, 0.0);
        return true;
    }

    void TryEdge(int i) {
        const VEQTYV3Vector edge = GetEdge(i);
        const double along = -Dot(apex_, edge), length = edge.SquareNorm();
        if (!(along > 0.0 && along < length)) return;
        const double t = along / length;
        if (Keep(apex_ + t * edge)) weights[i] = t;
    }

    void TryTriangle(int i, int j, const VEQTYV3Vector& normal) {
        const VEQTYV3Vector ei = GetEdge(i), ej = GetEdge(j);
        const double area = normal.SquareNorm();
        const double ti = Dot(Cross(ej, apex_), normal) / area, tj = Dot(Cross(apex_, ei), normal) / area;
        if (!(ti > 0.0 && tj > 0.0 && ti + tj < 1.0)) {
            TryEdge(i);
            TryEdge(j);
            return;
        }
        // Near the origin the foot on the plane keeps its direction better than the mean of the vertices, which
        // rounding shifts; of a thin triangle far away the plane itself is uncertain.
        const double height = Dot(normal, apex_), longest = std::max(ei.SquareNorm(), ej.SquareNorm());
        const bool isNear = height * height * longest < area * area;
        if (Keep(isNear ? normal * (height / area) : apex_ + ti * ei + tj * ej)) {
            weights[i] = ti;
            weights[j] = tj;
        }
    }

    void TryTetrahedron() {
        constexpr int faces[3][3] = {{1, 2, 0}, {2, 0, 1}, {0, 1, 2}};  // the last is opposite
        double inside[3], sum = 0.0;
        bool isInside = true;
        VEQTYV3Vector normals[3];
        for (const auto& [i, j, opposite] : faces) {
            normals[opposite] = Cross(GetEdge(i), GetEdge(j));
            const double height = Dot(GetEdge(opposite), normals[opposite]);
            inside[opposite] = -Dot(apex_, normals[opposite]) / height;
            sum += inside[opposite];
            isInside &= inside[opposite] > 0.0;  // false for a flat one
        }
        if (isInside && sum < 1.0) {
            point = {};
            square = 0.0;
            std::copy_n(inside, 3, weights);
            return;
        }
        for (const auto& [i, j, opposite] : faces) {
            if (!(inside[opposite] > 0.0)) TryTriangle(i, j, normals[opposite]);
        }
    }

    const VEQDynCSOVertex* vertices_;
    VEQTYV3Vector apex_;

public:
    VEQTYV3Vector point;
    double square;
    double weights[VEQDynCSOSimplex::maxVertices - 1] = {};  // of the former vertices; the new one has the rest
};

}  // namespace

bool VEQDynCSOSimplex::AddVertex(const VEQDynCSOVertex& vertex) {
    vertices_[nbVertices_] = vertex;
    const NearestPoint nearest(vertices_, nbVertices_);
    if (nbVertices_ > 0 && !(nearest.square < nearest_.SquareNorm())) return false;
    nearest_ = nearest.point;
    double rest = 1.0;
    int nbKept = 0;
    for (int i = 0; i < nbVertices_; ++i) {
        if (nearest.weights[i] == 0.0) continue;
        rest -= weights_[nbKept] = nearest.weights[i];
        if (i != nbKept) vertices_[nbKept] = vertices_[i];
        ++nbKept;
    }
    if (nbKept != nbVertices_) vertices_[nbKept] = vertex;
    weights_[nbKept] = rest;
    nbVertices_ = nbKept + 1;
    return true;
}

void VEQDynCSOSimplex::Set(const Found& found) {
    nbVertices_ = found.nb;
    nearest_ = {};
    for (int i = 0; i < nbVertices_; ++i) {
        vertices_[i] = found.vertices[i];
        weights_[i] = found.weights[i];
        nearest_ += weights_[i] * vertices_[i].w;
    }
}

VEQDynCSOVertex VEQDynCSOSimplex::GetWitness() const {
    VEQDynCSOVertex witness;
    witness.w = nearest_;
    for (int i = 0; i < nbVertices_; ++i) {
        witness.pointA += weights_[i] * vertices_[i].pointA;
        witness.pointB += weights_[i] * vertices_[i].pointB;
    }
    return witness;
}
