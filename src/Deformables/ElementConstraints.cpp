#include "Deformables/ElementConstraints.h"

#include <algorithm>
#include <cmath>
#include <utility>

// Edges

void EdgeConstraints::Add(const VertexVectors& x, int a, int b, double weight) {
    const double length = (x[b] - x[a]).Norm();
    AddElement({a, b}, weight, length, lengths_);
    lengths_.push_back(length);
}

void EdgeConstraints::AddTo(ProjectiveSystem& system) const {
    for (std::size_t i = 0; i < vertices_.size(); ++i) {
        const auto [a, b] = vertices_[i];
        system.Add(a, a, weights_[i]);
        system.Add(b, b, weights_[i]);
        if (a != b) system.Add(a, b, -weights_[i]);
    }
}

void EdgeConstraints::Sort() {
    springs_.clear();
    for (std::size_t i = 0; i < vertices_.size(); ++i)
        springs_.push_back({vertices_[i][0], vertices_[i][1], weights_[i], lengths_[i]});
    std::ranges::sort(springs_, {}, [](const Spring& spring) { return std::pair(spring.a, spring.b); });
}

void EdgeConstraints::AddForces(const VertexVectors& x, VertexVectors& forces) {
    if (springs_.size() != vertices_.size()) Sort();
    const auto end = springs_.end();
    for (auto spring = springs_.begin(); spring != end;) {
        const int a = spring->a;
        const VEQTYV3Vector from = x[a];
        VEQTYV3Vector sum;
        for (; spring != end && spring->a == a; ++spring) {
            VEQTYV3Vector pull = x[spring->b] - from;
            const double length = pull.Norm();
            if (!(length > 0.0)) continue;
            pull *= spring->weight - spring->weight * spring->length / length;
            sum += pull;
            forces[spring->b] -= pull;
        }
        forces[a] += sum;
    }
}

void EdgeConstraints::AddStatistics(const VertexVectors& x, double* values, double* weights) const {
    for (std::size_t i = 0; i < vertices_.size(); ++i) {
        const double length = (x[vertices_[i][1]] - x[vertices_[i][0]]).Norm();
        for (const int v : vertices_[i]) {
            if (lengths_[i] > 0.0) values[v] += length * length / lengths_[i];
            weights[v] += length;
        }
    }
}

double EdgeConstraints::GetLargestStretch(const VertexVectors& x) const {
    double largest = 1.0;
    for (std::size_t i = 0; i < vertices_.size(); ++i) {
        const double length = (x[vertices_[i][1]] - x[vertices_[i][0]]).Norm();
        if (lengths_[i] > 0.0) largest = std::max(largest, length / lengths_[i]);
    }
    return largest;
}

// Distances

void DistanceConstraints::Add(const VertexVectors& x, int moved, int reference, bool isReferenceHeld, double weight) {
    const double length = (x[moved] - x[reference]).Norm();
    AddElement({moved}, weight, length, references_, lengths_);
    references_.push_back({reference, isReferenceHeld});
    lengths_.push_back(length);
}

void DistanceConstraints::AddTo(ProjectiveSystem& system) const {
    for (std::size_t i = 0; i < vertices_.size(); ++i) {
        const int moved = vertices_[i][0];
        const auto [reference, isHeld] = references_[i];
        if (!isHeld) {
            system.AddPull(moved, weights_[i]);
            continue;
        }
        system.Add(moved, moved, weights_[i]);
        system.Add(reference, reference, weights_[i]);
        system.Add(moved, reference, -weights_[i]);
    }
}

void DistanceConstraints::AddForces(const VertexVectors& x, VertexVectors& forces) const {
    for (std::size_t i = 0; i < vertices_.size(); ++i) {
        const int moved = vertices_[i][0];
        const auto [reference, isHeld] = references_[i];
        const VEQTYV3Vector way = x[moved] - x[reference];
        const double length = way.Norm();
        if (!(length > 0.0)) continue;
        const VEQTYV3Vector push = weights_[i] * (lengths_[i] / length - 1.0) * way;
        forces[moved] += push;
        if (isHeld) forces[reference] -= push;
    }
}

void CoincidenceConstraints::AddTo(ProjectiveSystem& system) const {
    for (std::size_t i = 0; i < vertices_.size(); ++i) {
        const auto [a, b] = vertices_[i];
        if (a == b) continue;
        system.Add(a, a, weights_[i]);
        system.Add(b, b, weights_[i]);
        system.Add(a, b, -weights_[i]);
    }
}

void CoincidenceConstraints::AddForces(const VertexVectors& x, VertexVectors& forces) const {
    for (std::size_t i = 0; i < vertices_.size(); ++i) {
        const auto [a, b] = vertices_[i];
        const VEQTYV3Vector pull = weights_[i] * (x[b] - x[a]);
        forces[a] += pull;
        forces[b] -= pull;
    }
}

// Triangles

namespace {

/// The edges from the first vertex of a triangle, in its own plane: the first one along u.
struct PlaneTriangle {
    PlaneTriangle(const VEQTYV3Vector& a, const VEQTYV3Vector& b, const VEQTYV3Vector& c) {
        const VEQTYV3Vector e1 = b - a, e2 = c - a;
        u = e1;
        if (!(u.Normalize() > 0.0)) u = e2.SquareNorm() > 0.0 ? AnyPerpendicular(e2) : VEQTYV3Vector(1, 0, 0);
        v = e2 - Dot(u, e2) * u;
        if (!(v.Normalize(1e-12 * e2.Norm()) > 1e-12 * e2.Norm())) v = AnyPerpendicular(u);
        edges[0][0] = Dot(u, e1);
        edges[0][1] = Dot(u, e2);
        edges[1][0] = 0.0;
        edges[1][1] = Dot(v, e2);
    }
    double GetArea() const { return std::abs(edges[0][0] * edges[1][1]) / 2.0; }

    VEQTYV3Vector u, v;
    double edges[2][2];  // as columns
};

}  // namespace

void TriangleConstraints::Add(const VertexVectors& x, int a, int b, int c, double weight) {
    const PlaneTriangle rest(x[a], x[b], x[c]);
    const double(&e)[2][2] = rest.edges;
    Shape shape = {};
    shape.area = rest.GetArea();
    if (shape.area > 0.0) {
        const double determinant = e[0][0] * e[1][1];
        const double inverse[2][2] = {{1.0 / e[0][0], -e[0][1] / determinant}, {0.0, e[0][0] / determinant}};
        std::copy_n(&inverse[0][0], 4, &shape.inverse[0][0]);
        for (int i = 0; i < 2; ++i) {
            shape.g[1][i] = inverse[0][i];
            shape.g[2][i] = inverse[1][i];
            shape.g[0][i] = -(inverse[0][i] + inverse[1][i]);
        }
    }
    AddElement({a, b, c}, weight, shape.area, shapes_);
    shapes_.push_back(shape);
}

void TriangleConstraints::AddTo(ProjectiveSystem& system) const {
    for (std::size_t i = 0; i < vertices_.size(); ++i) {
        const auto& g = shapes_[i].g;
        for (std::size_t k = 0; k < 3; ++k) {
            for (std::size_t l = k; l < 3; ++l)
                system.Add(vertices_[i][k], vertices_[i][l], weights_[i] * (g[k][0] * g[l][0] + g[k][1] * g[l][1]));
        }
    }
}

void TriangleConstraints::AddForces(const VertexVectors& x, VertexVectors& forces) const {
    for (std::size_t i = 0; i < vertices_.size(); ++i) {
        const auto& v = vertices_[i];
        const auto& inverse = shapes_[i].inverse;
        const PlaneTriangle now(x[v[0]], x[v[1]], x[v[2]]);
        double f[2][2];
        for (int r = 0; r < 2; ++r) {
            for (int c = 0; c < 2; ++c)
                f[r][c] = now.edges[r][0] * inverse[0][c] + now.edges[r][1] * inverse[1][c];
        }
        // The nearest rotation in the plane.
        double cosine = f[0][0] + f[1][1], sine = f[1][0] - f[0][1];
        const double length = std::hypot(cosine, sine);
        cosine = length > 0.0 ? cosine / length : 1.0;
        sine = length > 0.0 ? sine / length : 0.0;
        const VEQTYV3Vector t1 = weights_[i] * ((cosine - f[0][0]) * now.u + (sine - f[1][0]) * now.v);
        const VEQTYV3Vector t2 = weights_[i] * ((cosine - f[1][1]) * now.v - (sine + f[0][1]) * now.u);
        for (std::size_t k = 0; k < 3; ++k)
            forces[v[k]] += shapes_[i].g[k][0] * t1 + shapes_[i].g[k][1] * t2;
    }
}

void TriangleConstraints::AddStatistics(const VertexVectors& x, double* values, double* weights) const {
    for (std::size_t i = 0; i < vertices_.size(); ++i) {
        const auto& v = vertices_[i];
        const double area = PlaneTriangle(x[v[0]], x[v[1]], x[v[2]]).GetArea();
        for (const int vertex : v) {
            if (shapes_[i].area > 0.0) values[vertex] += area * area / shapes_[i].area;
            weights[vertex] += area;
        }
    }
}

// Tetrahedra

void TetrahedronConstraints::Add(const VertexVectors& x, int a, int b, int c, int d, double weight) {
    const VEQTYV3x3Matrix edges = VEQTYV3x3Matrix::FromColumns(x[b] - x[a], x[c] - x[a], x[d] - x[a]);
    const double determinant = edges.Determinant();
    const std::size_t lane = vertices_.size() % nbLanes;
    AddElement({a, b, c, d}, weight, std::abs(determinant) / 6.0, blocks_);
    if (lane == 0) {
        Block& block = blocks_.emplace_back();
        for (int k = 0; k < 4; ++k)
            std::fill_n(block.rotation[k], nbLanes, k == 0 ? 1.0 : 0.0);
    }
    Block& block = blocks_.back();
    block.weight[lane] = weights_.back();
    if (determinant == 0.0) return;
    const VEQTYV3x3Matrix inverse = edges.Inverse();
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j)
            block.inverse[i][j][lane] = inverse(i, j);
    }
}

VEQTYV3Vector TetrahedronConstraints::GetRow(std::size_t i, int row) const {
    const auto& values = blocks_[i / nbLanes].inverse[row];
    const std::size_t lane = i % nbLanes;
    return {values[0][lane], values[1][lane], values[2][lane]};
}

void TetrahedronConstraints::AddTo(ProjectiveSystem& system) const {
    for (std::size_t i = 0; i < vertices_.size(); ++i) {
        VEQTYV3Vector g[4] = {{}, GetRow(i, 0), GetRow(i, 1), GetRow(i, 2)};
        g[0] = -(g[1] + g[2] + g[3]);
        for (std::size_t k = 0; k < 4; ++k) {
            for (std::size_t l = k; l < 4; ++l)
                system.Add(vertices_[i][k], vertices_[i][l], weights_[i] * Dot(g[k], g[l]));
        }
    }
}

void TetrahedronConstraints::ExportRotation(const Block& block, double (&r)[3][3][nbLanes]) {
    for (int l = 0; l < nbLanes; ++l) {
        const double w = block.rotation[0][l], x = block.rotation[1][l], y = block.rotation[2][l],
                     z = block.rotation[3][l];
        r[0][0][l] = 1.0 - 2.0 * (y * y + z * z);
        r[0][1][l] = 2.0 * (x * y - w * z);
        r[0][2][l] = 2.0 * (x * z + w * y);
        r[1][0][l] = 2.0 * (x * y + w * z);
        r[1][1][l] = 1.0 - 2.0 * (x * x + z * z);
        r[1][2][l] = 2.0 * (y * z - w * x);
        r[2][0][l] = 2.0 * (x * z - w * y);
        r[2][1][l] = 2.0 * (y * z + w * x);
        r[2][2][l] = 1.0 - 2.0 * (x * x + y * y);
    }
}

/// One step of `ExtractRotation` for all lanes; the turn is written as (1, ω/2) instead of with sine and cosine, which
/// leads to the same place.
void TetrahedronConstraints::Turn(const double (&a)[3][3][nbLanes], Block& block) {
    double r[3][3][nbLanes];
    ExportRotation(block, r);
    for (int l = 0; l < nbLanes; ++l) {
        double x = 0.0, y = 0.0, z = 0.0, agreement = 0.0;
        for (int c = 0; c < 3; ++c) {
            x += r[1][c][l] * a[2][c][l] - r[2][c][l] * a[1][c][l];
            y += r[2][c][l] * a[0][c][l] - r[0][c][l] * a[2][c][l];
            z += r[0][c][l] * a[1][c][l] - r[1][c][l] * a[0][c][l];
            agreement += r[0][c][l] * a[0][c][l] + r[1][c][l] * a[1][c][l] + r[2][c][l] * a[2][c][l];
        }
        const double determinant = a[0][0][l] * (a[1][1][l] * a[2][2][l] - a[1][2][l] * a[2][1][l]) -
                                   a[0][1][l] * (a[1][0][l] * a[2][2][l] - a[1][2][l] * a[2][0][l]) +
                                   a[0][2][l] * (a[1][0][l] * a[2][1][l] - a[1][1][l] * a[2][0][l]);
        const double half = (determinant < 0.0 ? 0.5 : 0.75) / (std::abs(agreement) + 1e-9);
        x *= half;
        y *= half;
        z *= half;
        double(&q)[4][nbLanes] = block.rotation;
        const double qw = q[0][l], qx = q[1][l], qy = q[2][l], qz = q[3][l];
        const double nw = qw - x * qx - y * qy - z * qz;
        const double nx = qx + x * qw + y * qz - z * qy;
        const double ny = qy - x * qz + y * qw + z * qx;
        const double nz = qz + x * qy - y * qx + z * qw;
        const double scale = 1.0 / std::sqrt(nw * nw + nx * nx + ny * ny + nz * nz);
        q[0][l] = scale * nw;
        q[1][l] = scale * nx;
        q[2][l] = scale * ny;
        q[3][l] = scale * nz;
    }
}

void TetrahedronConstraints::AddForces(const VertexVectors& x, VertexVectors& forces) {
    constexpr int nbTurns = 3;
    for (std::size_t b = 0; b < blocks_.size(); ++b) {
        Block& block = blocks_[b];
        const std::size_t first = b * nbLanes, count = std::min<std::size_t>(nbLanes, vertices_.size() - first);
        double edges[3][3][nbLanes] = {};  // row, edge
        for (std::size_t l = 0; l < count; ++l) {
            const auto& v = vertices_[first + l];
            const VEQTYV3Vector& origin = x[v[0]];
            for (std::size_t e = 0; e < 3; ++e) {
                const VEQTYV3Vector& end = x[v[e + 1]];
                edges[0][e][l] = end.x - origin.x;
                edges[1][e][l] = end.y - origin.y;
                edges[2][e][l] = end.z - origin.z;
            }
        }
        double deformation[3][3][nbLanes];
        for (int i = 0; i < 3; ++i) {
            for (int j = 0; j < 3; ++j) {
                for (int l = 0; l < nbLanes; ++l) {
                    deformation[i][j][l] = edges[i][0][l] * block.inverse[0][j][l] +
                                           edges[i][1][l] * block.inverse[1][j][l] +
                                           edges[i][2][l] * block.inverse[2][j][l];
                }
            }
        }
        for (int turn = 0; turn < nbTurns; ++turn)
            Turn(deformation, block);
        double r[3][3][nbLanes], pull[3][3][nbLanes];  // pull: vertex after the first, row
        ExportRotation(block, r);
        for (int i = 0; i < 3; ++i) {
            for (int j = 0; j < 3; ++j) {
                for (int l = 0; l < nbLanes; ++l)
                    r[i][j][l] -= deformation[i][j][l];
            }
        }
        for (int e = 0; e < 3; ++e) {
            for (int i = 0; i < 3; ++i) {
                for (int l = 0; l < nbLanes; ++l) {
                    pull[e][i][l] =
                        block.weight[l] * (r[i][0][l] * block.inverse[e][0][l] + r[i][1][l] * block.inverse[e][1][l] +
                                           r[i][2][l] * block.inverse[e][2][l]);
                }
            }
        }
        for (std::size_t l = 0; l < count; ++l) {
            const auto& v = vertices_[first + l];
            for (std::size_t e = 0; e < 3; ++e) {
                const VEQTYV3Vector p(pull[e][0][l], pull[e][1][l], pull[e][2][l]);
                forces[v[e + 1]] += p;
                forces[v[0]] -= p;
            }
        }
    }
}

// Bending

void BendingConstraints::Add(const VertexVectors& x, int x0, int x1, int x2, int x3, double weight) {
    Stencil stencil = {};
    double area = 0.0;
    bool isFlawed = false;
    for (const int tip : {x2, x3}) {
        const VEQTYV3Vector edge = x[x1] - x[x0], toTip = x[tip] - x[x0];
        const double twice = Cross(edge, toTip).Norm();
        isFlawed |= !(twice > 0.0);
        if (isFlawed) break;
        area += twice / 2.0;
        const double cotAt0 = Dot(edge, toTip) / twice;
        const double cotAt1 = Dot(-edge, x[tip] - x[x1]) / twice;
        stencil.c[0] += cotAt1;
        stencil.c[1] += cotAt0;
        stencil.c[tip == x2 ? 2 : 3] = -(cotAt0 + cotAt1);
    }
    if (isFlawed) stencil = {};
    AddElement({x0, x1, x2, x3}, weight, isFlawed ? 0.0 : area / 3.0, stencils_);
    stencils_.push_back(stencil);
    stencils_.back().curvature = ComputeCurvature(x, stencils_.size() - 1).Norm();
}

VEQTYV3Vector BendingConstraints::ComputeCurvature(const VertexVectors& x, std::size_t i) const {
    VEQTYV3Vector sum;
    for (std::size_t k = 0; k < 4; ++k)
        sum += stencils_[i].c[k] * x[vertices_[i][k]];
    return sum;
}

void BendingConstraints::AddTo(ProjectiveSystem& system) const {
    for (std::size_t i = 0; i < vertices_.size(); ++i) {
        const double(&c)[4] = stencils_[i].c;
        for (std::size_t k = 0; k < 4; ++k) {
            for (std::size_t l = k; l < 4; ++l)
                system.Add(vertices_[i][k], vertices_[i][l], weights_[i] * c[k] * c[l]);
        }
    }
}

void BendingConstraints::AddForces(const VertexVectors& x, VertexVectors& forces) const {
    constexpr double flat = 1e-6f;
    for (std::size_t i = 0; i < vertices_.size(); ++i) {
        const VEQTYV3Vector now = ComputeCurvature(x, i);
        const double length = now.Norm();
        if (!(length > 0.0)) continue;
        const double target = stencils_[i].curvature < flat ? 0.0 : stencils_[i].curvature;
        const VEQTYV3Vector change = weights_[i] * (target / length - 1.0) * now;
        for (std::size_t k = 0; k < 4; ++k)
            forces[vertices_[i][k]] += stencils_[i].c[k] * change;
    }
}

void BendingConstraints::AddStatistics(const VertexVectors& x, double* values, double* weights) const {
    for (std::size_t i = 0; i < vertices_.size(); ++i) {
        const double rest = stencils_[i].curvature, now = ComputeCurvature(x, i).Norm();
        for (const int v : {vertices_[i][0], vertices_[i][1]}) {
            if (now > 0.0) values[v] *= std::pow(rest / now, rest);
            weights[v] += rest;
        }
    }
}
