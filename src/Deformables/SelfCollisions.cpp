#include "Deformables/SelfCollisions.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "Deformables/VEQDynSoftBodyServices.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Support/Environment.h"

namespace {

template <class Array>
auto& At(Array& array, int i) {
    return array[static_cast<std::size_t>(i)];
}

bool KeepsRecords() {
    static const bool keeps = !VEQTYVGetEnv("VEQDynDebugSelfCollision").IsEmpty();
    return keeps;
}

bool Share(const int* a, int nbA, const int* b, int nbB) {
    return std::find_first_of(a, a + nbA, b, b + nbB) != a + nbA;
}

/// Shares of the way along two segments at which they are nearest to each other, parallel ones included (Ericson,
/// Real-Time Collision Detection, 2005).
std::pair<double, double> FindNearest(const VEQTYV3Vector& a, const VEQTYV3Vector& alongA, const VEQTYV3Vector& b,
                                      const VEQTYV3Vector& alongB) {
    const VEQTYV3Vector r = a - b;
    const double aa = alongA.SquareNorm(), bb = alongB.SquareNorm();
    const double ar = Dot(alongA, r), br = Dot(alongB, r), ab = Dot(alongA, alongB);
    const auto share = [](double part, double whole) { return whole > 0.0 ? std::clamp(part / whole, 0.0, 1.0) : 0.0; };
    const double denominator = aa * bb - ab * ab;
    double s = denominator > 1e-12 * aa * bb ? share(ab * br - ar * bb, denominator) : 0.0;
    const double t = share(ab * s + br, bb);
    s = share(ab * t - ar, aa);
    return {s, t};
}

}  // namespace

void SelfCollisions::ChooseDistance(bool renew) {
    if (distance <= 0.0 && vertexVertex) distance = mesh_.ComputeAverageEdgeLength();
    if ((distance <= 0.0 || renew) && (vertexTriangle || edgeEdge)) distance = mesh_.ComputeAverageEdgeLength() / 5.0;
}

// Groups

void SelfCollisions::SetNbGroups(int count) {
    if (count <= 0) return;
    nbGroups_ = count;
    order_.assign(static_cast<std::size_t>(count) * static_cast<std::size_t>(count), 0);
}

void SelfCollisions::SetGroupOrder(int upper, int lower) {
    if (upper < 0 || lower < 0 || upper >= nbGroups_ || lower >= nbGroups_) return;
    At(order_, upper * nbGroups_ + lower) = 1;
    At(order_, lower * nbGroups_ + upper) = 0;
}

void SelfCollisions::SetVertexGroup(int vertex, int group) {
    groups_.resize(static_cast<std::size_t>(mesh_.GetNbVertices()), -1);
    if (vertex >= 0 && vertex < mesh_.GetNbVertices()) At(groups_, vertex) = group;
}

void SelfCollisions::SetDirection(VEQTYV3Vector direction) {
    direction.Normalize();
    direction_ = direction;
}

bool SelfCollisions::IsGroupOrdered(int vertex, int other) const {
    const int count = static_cast<int>(groups_.size());
    if (vertex < 0 || other < 0 || vertex >= count || other >= count) return false;
    const int a = At(groups_, vertex), b = At(groups_, other);
    return a >= 0 && b >= 0 && a < nbGroups_ && b < nbGroups_ && At(order_, a * nbGroups_ + b);
}

// Cells

void SelfCollisions::PrepareCells() {
    cellMayFold_.clear();
    if (nbCells_ < 0 &&
        !VEQDynSoftBodyServices::ComputeCellIndices(&mesh_, nbDivisions, triangleCells_, vertexCells_, nbCells_)) {
        nbCells_ = 0;
    }
    cellMayFold_ = VEQDynSoftBodyServices::CheckOneSidedCells(mesh_, triangleCells_, nbCells_);
}

bool SelfCollisions::IsWithinOneSidedCell(std::initializer_list<int> vertices) const {
    if (!usesCells || cellMayFold_.empty()) return false;
    const int cell = At(vertexCells_, *vertices.begin());
    return !At(cellMayFold_, cell) &&
           std::all_of(vertices.begin(), vertices.end(), [&](int v) { return At(vertexCells_, v) == cell; });
}

// Sweeps

void SelfCollisions::AddRecord(const VEQTYV3Vector (&before)[2], const VEQTYV3Vector (&after)[2]) {
    if (KeepsRecords()) records_.push_back({{before[0], before[1]}, {after[0], after[1]}});
}

double SelfCollisions::SeparateAll(VertexVectors& x, const std::vector<char>& isHeld, int stamp) {
    const int nbBuckets = static_cast<int>(std::min(10.0 * static_cast<double>(x.size()), 1e9));
    mesh_.UpdateSpatialHash(vertexVertex, vertexTriangle, edgeEdge, distance, nbBuckets, stamp);
    const Sweep sweep{x, isHeld};
    double total = 0.0;
    if (vertexVertex) total += SeparateVertices(sweep);
    if (edgeEdge) total += SeparateEdges(sweep);
    if (vertexTriangle) total += SeparateVerticesFromTriangles(sweep);
    return total;
}

double SelfCollisions::SeparateVertices(const Sweep& sweep) {
    VertexVectors& x = sweep.x;
    isDone_.assign(x.size(), 0);
    double total = 0.0;
    for (int i = 0; i < static_cast<int>(x.size()); ++i) {
        if (sweep.IsHeld(i)) continue;
        const std::span<const int> neighbours = mesh_.GetVertexNeighborsOfVertex(i);
        candidates_.RemoveAll();
        mesh_.GetSpatialHashNeighbors(At(x, i), candidates_);
        for (const int id : candidates_) {
            int v[3];
            if (mesh_.GetVerticesById(id, v) != 1 || v[0] == i || At(isDone_, v[0])) continue;
            const int j = v[0];
            if (std::find(neighbours.begin(), neighbours.end(), j) != neighbours.end()) continue;
            if (IsWithinOneSidedCell({i, j})) continue;
            VEQTYV3Vector &p = At(x, i), &q = At(x, j);
            const VEQTYV3Vector way = q - p;
            const double length = way.Norm();
            if (!(length < distance) || length == 0.0) continue;
            const VEQTYV3Vector before[] = {p, q};
            const VEQTYV3Vector half = (distance - length) / (2.0 * length) * way;
            if (sweep.IsHeld(j)) {
                p -= 2.0 * half;
            } else {
                p -= half;
                q += half;
            }
            total += distance - length;
            AddRecord(before, {p, q});
            const double side = Dot(q - p, direction_);
            if ((IsGroupOrdered(j, i) && side < 0.0) || (IsGroupOrdered(i, j) && side > 0.0)) std::swap(p, q);
        }
        At(isDone_, i) = 1;
    }
    return total;
}

double SelfCollisions::SeparateEdges(const Sweep& sweep) {
    VertexVectors& x = sweep.x;
    isDone_.assign(static_cast<std::size_t>(mesh_.GetNbEdges()), 0);
    double total = 0.0;
    for (int e = 0; e < mesh_.GetNbEdges(); ++e) {
        int ends[2];
        mesh_.GetEdgeVertices(e, ends);
        const auto [a, b] = std::pair(ends[0], ends[1]);
        candidates_.RemoveAll();
        mesh_.GetSpatialHashNeighbors(At(x, a), candidates_);
        mesh_.GetSpatialHashNeighbors(At(x, b), candidates_);
        for (const int id : candidates_) {
            int v[3];
            if (mesh_.GetVerticesById(id, v) != 2 || Share(ends, 2, v, 2)) continue;
            if (At(isDone_, mesh_.GetEdgeIdx(v[0], v[1])) || IsWithinOneSidedCell({a, b, v[0], v[1]})) continue;
            const auto [c, d] = std::pair(v[0], v[1]);
            const int heldA = sweep.IsHeld(a) + sweep.IsHeld(b), heldB = sweep.IsHeld(c) + sweep.IsHeld(d);
            if (heldA == 1 || heldB == 1 || heldA + heldB == 4) continue;
            const VEQTYV3Vector alongA = At(x, b) - At(x, a), alongB = At(x, d) - At(x, c);
            const auto [s, t] = FindNearest(At(x, a), alongA, At(x, c), alongB);
            const VEQTYV3Vector before[] = {At(x, a) + s * alongA, At(x, c) + t * alongB};
            const VEQTYV3Vector way = before[0] - before[1];
            const double length = way.Norm();
            if (!(length < distance) || length == 0.0) continue;
            const double weights = s * s + (1 - s) * (1 - s) + t * t + (1 - t) * (1 - t);
            const VEQTYV3Vector move = (distance - length) / (weights * length) * way;
            const double shareA = heldA ? 0.0 : heldB ? 2.0 : 1.0, shareB = heldB ? 0.0 : heldA ? 2.0 : 1.0;
            At(x, a) += shareA * (1 - s) * move;
            At(x, b) += shareA * s * move;
            At(x, c) -= shareB * (1 - t) * move;
            At(x, d) -= shareB * t * move;
            total += distance - length;
            AddRecord(before, {before[0] + 0.5 * move, before[1] - 0.5 * move});
        }
        At(isDone_, e) = 1;
    }
    return total;
}

double SelfCollisions::SeparateVerticesFromTriangles(const Sweep& sweep) {
    VertexVectors& x = sweep.x;
    double total = 0.0;
    for (int i = 0; i < static_cast<int>(x.size()); ++i) {
        candidates_.RemoveAll();
        mesh_.GetSpatialHashNeighbors(At(x, i), candidates_);
        for (const int id : candidates_) {
            int v[3];
            if (mesh_.GetVerticesById(id, v) != 3 || Share(v, 3, &i, 1)) continue;
            if (IsWithinOneSidedCell({i, v[0], v[1], v[2]})) continue;
            VEQTYV3Vector &p = At(x, i), &a = At(x, v[0]), &b = At(x, v[1]), &c = At(x, v[2]);
            const VEQTYV3Vector normal = Cross(b - a, c - a);
            const double square = normal.SquareNorm();
            if (!(square > 0.0)) continue;
            const double side = Dot(p - a, normal) / std::sqrt(square), height = std::abs(side);
            if (!(height < distance) || height == 0.0) continue;
            // Barycentric coordinates of the foot, which may lie a little outside.
            const double beta = Dot(Cross(p - a, c - a), normal) / square;
            const double gamma = Dot(Cross(b - a, p - a), normal) / square;
            const std::array<double, 3> shares{1.0 - beta - gamma, beta, gamma};
            const double margin = distance / std::sqrt(std::sqrt(square) / 2.0);
            if (!std::all_of(shares.begin(), shares.end(),
                             [&](double share) { return share > -margin && share < 1.0 + margin; }))
                continue;
            const VEQTYV3Vector before[] = {p, (a + b + c) / 3.0};
            const double weights = shares[0] * shares[0] + beta * beta + gamma * gamma + 1.0;
            const VEQTYV3Vector move =
                (distance - height) / weights * (side > 0.0 ? -1.0 : 1.0) / std::sqrt(square) * normal;
            a += shares[0] * move;
            b += beta * move;
            c += gamma * move;
            p -= move;
            total += distance - height;
            AddRecord(before, {p, before[1] + move});
        }
    }
    return total;
}

// Question

namespace {

/// Whether a segment passes through a triangle.
bool Cuts(const VEQTYV3Vector& from, const VEQTYV3Vector& to, const VEQTYV3Vector (&p)[3]) {
    const VEQTYV3Vector e1 = p[1] - p[0], e2 = p[2] - p[0], along = to - from;
    const VEQTYV3Vector across = Cross(along, e2);
    const double determinant = Dot(e1, across);
    if (std::abs(determinant) <= 1e-12 * e1.Norm() * across.Norm()) return false;
    const VEQTYV3Vector arm = from - p[0], turned = Cross(arm, e1);
    const double u = Dot(arm, across) / determinant, v = Dot(along, turned) / determinant;
    const double way = Dot(e2, turned) / determinant;
    return u >= 0.0 && v >= 0.0 && u + v <= 1.0 && way >= 0.0 && way < 1.0;
}

}  // namespace

bool SelfCollisions::Detect(int& stamp) {
    const int nbBuckets = static_cast<int>(std::min(10.0 * mesh_.GetNbVertices(), 1e9));
    mesh_.UpdateSpatialHash(false, true, false, std::max(distance, 0.0), nbBuckets, ++stamp);
    VEQTYVArray<int> candidates;
    for (int t = 0; t < mesh_.GetNbTriangles(); ++t) {
        int own[3];
        VEQTYV3Vector p[3];
        if (mesh_.GetOrientedTriangle(t, own) != TYVDynSuccess || mesh_.GetTriangleCorners(t, p) != TYVDynSuccess)
            continue;
        candidates.RemoveAll();
        for (const VEQTYV3Vector& corner : p)
            mesh_.GetSpatialHashNeighbors(corner, candidates);
        for (const int id : candidates) {
            int v[3];
            if (mesh_.GetVerticesById(id, v) != 3 || Share(own, 3, v, 3)) continue;
            VEQTYV3Vector q[3];
            for (int k = 0; k < 3; ++k)
                mesh_.GetVertexPosition(v[k], q[k]);
            for (int k = 0; k < 3; ++k) {
                if (Cuts(q[k], q[(k + 1) % 3], p) || Cuts(p[k], p[(k + 1) % 3], q)) return true;
            }
        }
    }
    return false;
}
