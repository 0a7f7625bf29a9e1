#include "Deformables/SelfCollisions.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <initializer_list>
#include <utility>

#include "Deformables/VEQDynSoftBodyServices.h"
#include "Numerics/Integrators/FreeRotation.h"
#include "Shapes/Meshes/MeshClosestPoint.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Support/Environment.h"
#include "Support/EnvironmentVariables.h"

namespace {

bool KeepsRecords() {
    static const bool keeps = !VEQTYVGetEnv(Listed("VEQDynDebugSelfCollision")).IsEmpty();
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

/// Whether their boxes are farther apart than a distance.
bool AreFar(std::initializer_list<VEQTYV3Vector> one, std::initializer_list<VEQTYV3Vector> other, double distance) {
    const auto lieApart = [&](int axis) {
        const auto get = [axis](const VEQTYV3Vector& x) { return x[axis]; };
        const auto [low, high] = std::ranges::minmax(one, {}, get);
        const auto [otherLow, otherHigh] = std::ranges::minmax(other, {}, get);
        return low[axis] > otherHigh[axis] + distance || otherLow[axis] > high[axis] + distance;
    };
    return lieApart(0) || lieApart(1) || lieApart(2);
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
    order_.clear();
}

void SelfCollisions::SetGroupOrder(int upper, int lower) {
    if (upper < 0 || lower < 0 || upper >= nbGroups_ || lower >= nbGroups_) return;
    order_.emplace(upper, lower);
    order_.erase({lower, upper});
}

void SelfCollisions::SetVertexGroup(int vertex, int group) {
    groups_.resize(mesh_.GetNbVertices(), -1);
    if (vertex >= 0 && vertex < mesh_.GetNbVertices()) groups_[vertex] = group;
}

void SelfCollisions::SetDirection(VEQTYV3Vector direction) {
    direction.Normalize();
    direction_ = direction;
}

bool SelfCollisions::IsGroupOrdered(int vertex, int other) const {
    const int count = groups_.size();
    if (vertex < 0 || other < 0 || vertex >= count || other >= count) return false;
    const int a = groups_[vertex], b = groups_[other];
    return order_.contains({a, b});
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
    const int cell = vertexCells_[*vertices.begin()];
    return !cellMayFold_[cell] &&
           std::all_of(vertices.begin(), vertices.end(), [&](int v) { return vertexCells_[v] == cell; });
}

void SelfCollisions::FindPieces() {
    DisjointSets sets;
    sets.Reset(mesh_.GetNbVertices());
    for (int e = 0; e < mesh_.GetNbEdges(); ++e) {
        int v[2];
        mesh_.GetEdgeVertices(e, v);
        sets.Join(v[0], v[1]);
    }
    for (int i = 0; i < mesh_.GetNbVertices(); ++i)
        pieces_.push_back(sets.Find(i));
}

// Sweeps

void SelfCollisions::AddRecord(const VEQTYV3Vector (&before)[2], const VEQTYV3Vector (&after)[2]) {
    if (KeepsRecords()) records_.push_back({{before[0], before[1]}, {after[0], after[1]}});
}

double SelfCollisions::SeparateAll(const Vertices& vertices, int stamp) {
    const int nbBuckets = static_cast<int>(std::min(10.0 * static_cast<double>(vertices.now.size()), 1e9));
    mesh_.UpdateSpatialHash(vertexVertex, vertexTriangle, edgeEdge, distance, nbBuckets, stamp);
    double total = 0.0;
    if (vertexVertex) total += SeparateVertices(vertices);
    if (edgeEdge) total += SeparateEdges(vertices);
    if (vertexTriangle) total += SeparateVerticesFromTriangles(vertices);
    return total;
}

template <class FindPair>
double SelfCollisions::Separate(const Vertices& vertices, const FindPair& findPair) {
    const Pair pair = findPair(vertices.now);
    const VEQTYV3Vector way = pair.first - pair.second;
    const double length = way.Norm();
    if (!(length < distance)) return 0.0;
    const Pair atStart = findPair(vertices.start);
    const VEQTYV3Vector before = atStart.first - atStart.second;
    // Who has passed through goes back.
    const bool hasPassed = pair.haveSides && atStart.haveSides && Dot(way, before) < 0.0;
    VEQTYV3Vector direction = length > 0.0 ? (hasPassed ? -way : way) : before;
    if (!(direction.Normalize() > 0.0)) return 0.0;
    double wanted = distance;
    if (pieces_[pair.ends[0].vertex] == pieces_[pair.ends[2].vertex]) {
        const Pair atRest = findPair(atRest_);
        wanted = std::min(wanted, (atRest.first - atRest.second).Norm());
    }
    const double missing = wanted - (hasPassed ? -length : length);
    if (!(missing > 0.0)) return 0.0;
    VEQTYV3Vector moves[4];
    double give = 0.0, freely = 0.0;  // freely: if they lay on nothing
    for (int i = 0; i < 4; ++i) {
        const auto [vertex, share] = pair.ends[i];
        const VEQTYV3Vector push = share * direction, &normal = vertices.normals[vertex];
        moves[i] = vertices.inverseMasses[vertex] * (push - std::min(Dot(push, normal), 0.0) * normal);
        give += Dot(moves[i], push);
        freely += vertices.inverseMasses[vertex] * share * share;
    }
    if (!(freely > 0.0)) return 0.0;
    // What is squeezed could only get out of the way far aside, or by what rounding leaves. It goes no farther than
    // twice the way that is missing, and the rest stays missing.
    constexpr double least = 0.25;
    give = std::max(give, least * freely);
    const double missed = std::clamp(wanted - before.Norm(), 0.0, missing);  // before the step
    VEQTYV3Vector sums[2];
    for (int i = 0; i < 4; ++i) {
        const auto [vertex, share] = pair.ends[i];
        const VEQTYV3Vector move = missing / give * moves[i];
        vertices.now[vertex] += move;
        vertices.start[vertex] += missed / missing * move;
        sums[share < 0.0] += std::abs(share) * move;
    }
    AddRecord({pair.first, pair.second}, {pair.first + sums[0], pair.second + sums[1]});
    return missing;
}

double SelfCollisions::SeparateVertices(const Vertices& vertices) {
    VertexVectors& x = vertices.now;
    isDone_.assign(x.size(), 0);
    double total = 0.0;
    for (int i = 0; i < std::ssize(x); ++i) {
        candidates_.RemoveAll();
        mesh_.GetSpatialHashNeighbors(x[i], candidates_);
        for (const int id : candidates_) {
            int v[3];
            if (mesh_.GetVerticesById(id, v) != 1 || v[0] == i || isDone_[v[0]]) continue;
            const int j = v[0];
            if (mesh_.AreNeighborVertices(i, j)) continue;
            if (IsWithinOneSidedCell({i, j})) continue;
            const double missing = Separate(vertices, [&](const VertexVectors& places) {
                return Pair{{{{i, 1.0}, {i, 0.0}, {j, -1.0}, {j, 0.0}}}, places[i], places[j], /*haveSides*/ false};
            });
            if (missing == 0.0) continue;
            total += missing;
            VEQTYV3Vector &p = x[i], &q = x[j];
            const double side = Dot(q - p, direction_);
            if (!(IsGroupOrdered(j, i) && side < 0.0) && !(IsGroupOrdered(i, j) && side > 0.0)) continue;
            // They change sides, the lighter one by more, and one that is held not at all.
            const double a = vertices.inverseMasses[i], b = vertices.inverseMasses[j];
            const VEQTYV3Vector way = 2.0 / (a + b) * (q - p);
            p += a * way;
            q -= b * way;
            vertices.start[i] += a * way;
            vertices.start[j] -= b * way;
        }
        isDone_[i] = 1;
    }
    return total;
}

double SelfCollisions::SeparateEdges(const Vertices& vertices) {
    const VertexVectors& x = vertices.now;
    isDone_.assign(mesh_.GetNbEdges(), 0);
    double total = 0.0;
    for (int e = 0; e < mesh_.GetNbEdges(); ++e) {
        int ends[2];
        mesh_.GetEdgeVertices(e, ends);
        const int a = ends[0], b = ends[1];
        candidates_.RemoveAll();
        mesh_.GetSpatialHashNeighbors(x[a], candidates_);
        mesh_.GetSpatialHashNeighbors(x[b], candidates_);
        for (const int id : candidates_) {
            int v[3];
            if (mesh_.GetVerticesById(id, v) != 2 || Share(ends, 2, v, 2)) continue;
            if (AreFar({x[a], x[b]}, {x[v[0]], x[v[1]]}, distance)) continue;
            if (isDone_[mesh_.GetEdgeIdx(v[0], v[1])] || IsWithinOneSidedCell({a, b, v[0], v[1]})) continue;
            total += Separate(vertices, [&](const VertexVectors& places) {
                const VEQTYV3Vector alongA = places[b] - places[a], alongB = places[v[1]] - places[v[0]];
                const auto [s, t] = FindNearest(places[a], alongA, places[v[0]], alongB);
                return Pair{{{{a, 1.0 - s}, {b, s}, {v[0], t - 1.0}, {v[1], -t}}},
                            places[a] + s * alongA,
                            places[v[0]] + t * alongB,
                            s > 0.0 && s < 1.0 && t > 0.0 && t < 1.0};
            });
        }
        isDone_[e] = 1;
    }
    return total;
}

double SelfCollisions::SeparateVerticesFromTriangles(const Vertices& vertices) {
    const VertexVectors& x = vertices.now;
    double total = 0.0;
    for (int i = 0; i < std::ssize(x); ++i) {
        candidates_.RemoveAll();
        mesh_.GetSpatialHashNeighbors(x[i], candidates_);
        for (const int id : candidates_) {
            int v[3];
            if (mesh_.GetVerticesById(id, v) != 3 || Share(v, 3, &i, 1)) continue;
            if (AreFar({x[i]}, {x[v[0]], x[v[1]], x[v[2]]}, distance)) continue;
            if (IsWithinOneSidedCell({i, v[0], v[1], v[2]})) continue;
            total += Separate(vertices, [&](const VertexVectors& places) {
                const VEQTYV3Vector corners[] = {places[v[0]], places[v[1]], places[v[2]]};
                ClosestPlace place(places[i]);
                place.Try(corners);
                const VEQTYV3Vector ab = corners[1] - corners[0], ac = corners[2] - corners[0],
                                    foot = place.GetPoint() - corners[0], normal = Cross(ab, ac);
                const double square = normal.SquareNorm();
                const double beta = square > 0.0 ? Dot(Cross(foot, ac), normal) / square : 0.0;
                const double gamma = square > 0.0 ? Dot(Cross(ab, foot), normal) / square : 0.0;
                return Pair{{{{i, 1.0}, {v[0], beta + gamma - 1.0}, {v[1], -beta}, {v[2], -gamma}}},
                            places[i],
                            place.GetPoint(),
                            beta > 0.0 && gamma > 0.0 && beta + gamma < 1.0};
            });
        }
    }
    return total;
}

// Cuts

namespace {

/// Whether a segment passes through a triangle.
bool Cuts(const VEQTYV3Vector& from, const VEQTYV3Vector& to, const std::array<VEQTYV3Vector, 3>& p) {
    const VEQTYV3Vector e1 = p[1] - p[0], e2 = p[2] - p[0], along = to - from;
    const VEQTYV3Vector across = Cross(along, e2);
    const double determinant = Dot(e1, across);
    if (std::abs(determinant) <= 1e-12 * e1.Norm() * e2.Norm() * along.Norm()) return false;
    const VEQTYV3Vector arm = from - p[0], turned = Cross(arm, e1);
    const double u = Dot(arm, across) / determinant, v = Dot(along, turned) / determinant;
    const double way = Dot(e2, turned) / determinant;
    return u >= 0.0 && v >= 0.0 && u + v <= 1.0 && way >= 0.0 && way < 1.0;
}

}  // namespace

/// Calls `visit(ends, corners)` for edges that pass through triangles where the mesh stands now, as far as its hash
/// knows them, until that returns false.
template <class Visit>
void SelfCollisions::ForEachCut(const Visit& visit) const {
    VEQTYVArray<int> candidates;
    const auto locate = [&](const int(&v)[3]) {
        std::array<VEQTYV3Vector, 3> places;
        for (std::size_t k = 0; k < 3; ++k)
            mesh_.GetVertexPosition(v[k], places[k]);
        return places;
    };
    for (int t = 0; t < mesh_.GetNbTriangles(); ++t) {
        int own[3];
        if (mesh_.GetOrientedTriangle(t, own) != TYVDynSuccess) continue;
        const auto p = locate(own);
        candidates.RemoveAll();
        for (const VEQTYV3Vector& corner : p)
            mesh_.GetSpatialHashNeighbors(corner, candidates);
        for (const int id : candidates) {
            int other[3];
            if (mesh_.GetVerticesById(id, other) != 3 || Share(own, 3, other, 3)) continue;
            const auto q = locate(other);
            if (AreFar({p[0], p[1], p[2]}, {q[0], q[1], q[2]}, 0.0)) continue;
            for (std::size_t k = 0; k < 3; ++k) {
                const std::size_t next = (k + 1) % 3;
                if (Cuts(q[k], q[next], p) && !visit({other[k], other[next]}, own)) return;
                if (Cuts(p[k], p[next], q) && !visit({own[k], own[next]}, other)) return;
            }
        }
    }
}

/// Joins the vertices of what has got through each other in this step. Returns whether there is anything new.
bool SelfCollisions::FindZones(const VertexVectors& start, int stamp, DisjointSets& zones) {
    const int nbBuckets = static_cast<int>(std::min(10.0 * static_cast<double>(start.size()), 1e9));
    mesh_.UpdateSpatialHash(vertexVertex, vertexTriangle, edgeEdge, distance, nbBuckets, stamp);
    bool isNew = false;
    ForEachCut([&](const std::array<int, 2>& ends, const int(&corners)[3]) {
        if (Cuts(start[ends[0]], start[ends[1]], {start[corners[0]], start[corners[1]], start[corners[2]]}))
            return true;
        for (const int vertex : {ends[1], corners[0], corners[1], corners[2]}) {
            isNew |= zones.Find(vertex) != zones.Find(ends[0]);
            zones.Join(vertex, ends[0]);
        }
        return true;
    });
    return isNew;
}

/// Each goes on from where it was when the step began as if it were rigid, with its momentum: so nothing in it gets
/// through anything else (Bridson, Fedkiw and Anderson, Robust treatment of collisions, contact and friction for cloth
/// animation, 2002).
void SelfCollisions::MoveZones(const Vertices& vertices, const VertexVectors& start, DisjointSets& zones) {
    VertexVectors& now = vertices.now;
    std::vector<std::vector<int>> members(now.size());
    for (int i = 0; i < std::ssize(now); ++i)
        members[zones.Find(i)].push_back(i);
    for (const std::vector<int>& zone : members) {
        if (zone.size() < 2) continue;
        // Where some are held, the others go along with these.
        const auto isHeld = [&](int i) { return vertices.inverseMasses[i] == 0.0; };
        const bool areAnyHeld = std::ranges::any_of(zone, isHeld);
        const auto getMass = [&](int i) {
            return areAnyHeld ? (isHeld(i) ? 1.0 : 0.0) : 1.0 / vertices.inverseMasses[i];
        };
        double mass = 0.0;
        VEQTYV3Vector centre, way;
        for (const int i : zone) {
            mass += getMass(i);
            centre += getMass(i) * start[i];
            way += getMass(i) * (now[i] - start[i]);
        }
        centre /= mass;
        way /= mass;
        VEQTYV3Vector momentum;
        VEQTYV3x3Matrix inertia(0.0);
        for (const int i : zone) {
            const VEQTYV3Vector arm = start[i] - centre;
            const double square = arm.SquareNorm();
            momentum += getMass(i) * Cross(arm, now[i] - start[i]);
            inertia += VEQTYV3x3Matrix::Diagonal(square, square, square) * getMass(i);
            inertia -= VEQTYV3x3Matrix::OuterProduct(getMass(i) * arm, arm);
        }
        const double size = inertia(0, 0) + inertia(1, 1) + inertia(2, 2);
        const bool turns = inertia.Determinant() > 1e-9 * size * size * size;
        const VEQTYV3x3Matrix turn = MakeTurn(turns ? inertia.Inverse() * momentum : VEQTYV3Vector()).GetMatrix();
        for (const int i : zone) {
            if (isHeld(i)) continue;
            now[i] = centre + way + turn * (start[i] - centre);
            vertices.start[i] = start[i];
        }
    }
}

bool SelfCollisions::Detect(int& stamp) {
    const int nbBuckets = static_cast<int>(std::min(10.0 * mesh_.GetNbVertices(), 1e9));
    mesh_.UpdateSpatialHash(false, true, false, std::max(distance, 0.0), nbBuckets, ++stamp);
    bool isCut = false;
    ForEachCut([&](const std::array<int, 2>&, const int(&)[3]) {
        isCut = true;
        return false;
    });
    return isCut;
}
