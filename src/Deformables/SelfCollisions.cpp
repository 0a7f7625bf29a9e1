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
#include "Shapes/Queries/VEQDynAABB.h"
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
template <std::size_t N, std::size_t M>
bool AreFar(const std::array<VEQTYV3Vector, N>& one, const std::array<VEQTYV3Vector, M>& other, double distance) {
    for (int axis = 0; axis < 3; ++axis) {
        double low = one[0][axis], high = low, otherLow = other[0][axis], otherHigh = otherLow;
        for (const VEQTYV3Vector& p : one) {
            low = std::min(low, p[axis]);
            high = std::max(high, p[axis]);
        }
        for (const VEQTYV3Vector& p : other) {
            otherLow = std::min(otherLow, p[axis]);
            otherHigh = std::max(otherHigh, p[axis]);
        }
        if (low > otherHigh + distance || otherLow > high + distance) return true;
    }
    return false;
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

void SelfCollisions::Prepare() {
    if (pieces_.empty()) FindPieces();
    if (usesCells) PrepareCells();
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

void SelfCollisions::UpdateHash(double reach, int stamp) {
    const int nbBuckets = static_cast<int>(std::min(10.0 * mesh_.GetNbVertices(), 1e9));
    mesh_.UpdateSpatialHash(vertexVertex, vertexTriangle, edgeEdge, reach, nbBuckets, stamp);
}

template <class Visit>
void SelfCollisions::ForEachPair(const VertexVectors& x, double reach, Visit visit) {
    const int firstTriangle = mesh_.GetFirstTriangleFeatureId(), firstEdge = firstTriangle - mesh_.GetNbEdges();
    const int end = mesh_.GetNbFeatures() + 1;
    isDone_.assign(end, 0);
    lastMet_.assign(end, 0);
    // Each neighbour of one of the kind between the two ids comes once.
    const auto forEachNeighbour = [&](int id, std::initializer_list<int> places, int first, int last, auto visitOne) {
        candidates_.RemoveAll();
        for (const int i : places)
            mesh_.GetSpatialHashNeighbors(x[i], candidates_);
        for (const int other : candidates_) {
            int v[3];
            if (other < first || other >= last || isDone_[other] || std::exchange(lastMet_[other], id) == id) continue;
            mesh_.GetVerticesById(other, v);
            visitOne(v);
        }
    };
    for (int i = 0; vertexVertex && i < std::ssize(x); ++i) {
        const int id = mesh_.GetVertexFeatureId(i);
        forEachNeighbour(id, {i}, 1, firstEdge, [&](const int(&v)[3]) {
            const int j = v[0];
            if (j == i || mesh_.AreNeighborVertices(i, j) || IsWithinOneSidedCell({i, j})) return;
            visit(Features{Features::eVertices, {i, i, j, j}});
        });
        isDone_[id] = 1;
    }
    for (int id = firstEdge; edgeEdge && id < firstTriangle; ++id) {
        int ends[3];
        mesh_.GetVerticesById(id, ends);
        const int a = ends[0], b = ends[1];
        forEachNeighbour(id, {a, b}, firstEdge, firstTriangle, [&](const int(&v)[3]) {
            if (Share(ends, 2, v, 2) || AreFar<2, 2>({x[a], x[b]}, {x[v[0]], x[v[1]]}, reach)) return;
            if (!IsWithinOneSidedCell({a, b, v[0], v[1]})) visit(Features{Features::eEdges, {a, b, v[0], v[1]}});
        });
        isDone_[id] = 1;
    }
    for (int i = 0; vertexTriangle && i < std::ssize(x); ++i) {
        forEachNeighbour(mesh_.GetVertexFeatureId(i), {i}, firstTriangle, end, [&](const int(&v)[3]) {
            if (Share(v, 3, &i, 1) || AreFar<1, 3>({x[i]}, {x[v[0]], x[v[1]], x[v[2]]}, reach)) return;
            if (IsWithinOneSidedCell({i, v[0], v[1], v[2]})) return;
            visit(Features{Features::eVertexAndTriangle, {i, v[0], v[1], v[2]}});
        });
    }
}

SelfCollisions::Pair SelfCollisions::Locate(const Features& features, const VertexVectors& x) {
    const auto [a, b, c, d] = features.vertices;
    if (features.kind == Features::eVertices)
        return {{{{a, 1.0}, {b, 0.0}, {c, -1.0}, {d, 0.0}}}, x[a], x[c], /*haveSides*/ false};
    if (features.kind == Features::eEdges) {
        const VEQTYV3Vector along = x[b] - x[a], alongOther = x[d] - x[c];
        const auto [s, t] = FindNearest(x[a], along, x[c], alongOther);
        return {{{{a, 1.0 - s}, {b, s}, {c, t - 1.0}, {d, -t}}},
                x[a] + s * along,
                x[c] + t * alongOther,
                s > 0.0 && s < 1.0 && t > 0.0 && t < 1.0};
    }
    const VEQTYV3Vector corners[] = {x[b], x[c], x[d]};
    ClosestPlace place(x[a]);
    place.Try(corners);
    const VEQTYV3Vector toC = x[c] - x[b], toD = x[d] - x[b], foot = place.GetPoint() - x[b], normal = Cross(toC, toD);
    const double square = normal.SquareNorm();
    const double ofC = square > 0.0 ? Dot(Cross(foot, toD), normal) / square : 0.0;
    const double ofD = square > 0.0 ? Dot(Cross(toC, foot), normal) / square : 0.0;
    return {{{{a, 1.0}, {b, ofC + ofD - 1.0}, {c, -ofC}, {d, -ofD}}},
            x[a],
            place.GetPoint(),
            ofC > 0.0 && ofD > 0.0 && ofC + ofD < 1.0};
}

std::array<int, 2> SelfCollisions::Name(const Features& features, const Pair& pair) const {
    if (features.kind == Features::eVertexAndTriangle) return {features.vertices[0], -1};
    const auto name = [&](const Near::End& first, const Near::End& second) {
        if (second.share == 0.0) return first.vertex;
        if (first.share == 0.0) return second.vertex;
        return mesh_.GetNbVertices() + mesh_.GetEdgeIdx(first.vertex, second.vertex);
    };
    return {name(pair.ends[0], pair.ends[1]), name(pair.ends[2], pair.ends[3])};
}

std::optional<SelfCollisions::Approach> SelfCollisions::Look(const Features& features, const Pair& pair,
                                                             const VertexVectors& start) const {
    const VEQTYV3Vector way = pair.first - pair.second;
    const double length = way.Norm();
    const Pair atStart = Locate(features, start);
    const VEQTYV3Vector before = atStart.first - atStart.second;
    // Who has passed through goes back.
    const bool hasPassed = pair.haveSides && atStart.haveSides && Dot(way, before) < 0.0;
    VEQTYV3Vector direction = length > 0.0 ? (hasPassed ? -way : way) : before;
    if (!(direction.Normalize() > 0.0)) return {};
    double wanted = distance;
    if (pieces_[pair.ends[0].vertex] == pieces_[pair.ends[2].vertex]) {
        const Pair atRest = Locate(features, atRest_);
        wanted = std::min(wanted, (atRest.first - atRest.second).Norm());
    }
    return Approach{direction, hasPassed ? -length : length, wanted, before.Norm()};
}

std::vector<SelfCollisions::Near> SelfCollisions::FindNear(const VertexVectors& start, const VertexVectors& now,
                                                           double slack, int stamp) {
    Prepare();
    const double reach = distance + slack;
    if (!(reach > 0.0)) return {};
    UpdateHash(reach, stamp);
    std::vector<std::pair<double, Near>> found;  // by how much they are farther apart than wanted
    ForEachPair(now, reach, [&](const Features& features) {
        const Pair pair = Locate(features, now);
        if (!((pair.first - pair.second).SquareNorm() < reach * reach)) return;
        const auto approach = Look(features, pair, start);
        if (!approach || !(approach->distance < approach->wanted + slack)) return;
        mostMissed_ = std::max(mostMissed_, approach->wanted - approach->before);
        // Where edges don't cross, a vertex and a triangle meet.
        if (features.kind == Features::eEdges && vertexTriangle && !pair.haveSides) return;
        Near near{pair.ends, Name(features, pair), approach->direction, approach->wanted};
        // Two have one name, whichever of them has been looked at first.
        if (near.names[1] >= 0 && near.names[0] > near.names[1]) near.TurnRound();
        found.push_back({approach->distance - approach->wanted, near});
    });
    std::ranges::stable_sort(found, {}, [](const auto& one) { return one.first; });
    std::vector<Near> all;
    for (const auto& [gap, near] : found)
        all.push_back(near);
    return all;
}

double SelfCollisions::SeparateAll(const Vertices& vertices, int stamp) {
    UpdateHash(distance, stamp);
    double total = 0.0;
    ForEachPair(vertices.now, distance, [&](const Features& features) {
        const double missing = Separate(vertices, features);
        total += missing;
        if (features.kind == Features::eVertices && missing > 0.0)
            KeepOrder(vertices, features.vertices[0], features.vertices[2]);
    });
    return total;
}

double SelfCollisions::Separate(const Vertices& vertices, const Features& features) {
    const Pair pair = Locate(features, vertices.now);
    if (!((pair.first - pair.second).SquareNorm() < distance * distance)) return 0.0;
    const auto approach = Look(features, pair, vertices.start);
    if (!approach) return 0.0;
    const double all = approach->wanted - approach->distance,
                 missed = std::min(approach->wanted - approach->before, all);
    const double missing = vertices.slack ? missed : all;
    if (!(missing > vertices.slack.value_or(0.0))) return 0.0;
    VEQTYV3Vector moves[4];
    double give = 0.0, freely = 0.0;  // freely: if they lay on nothing
    for (int i = 0; i < 4; ++i) {
        const auto [vertex, share] = pair.ends[i];
        const VEQTYV3Vector push = share * approach->direction, &normal = vertices.normals[vertex];
        moves[i] = vertices.inverseMasses[vertex] * (push - std::min(Dot(push, normal), 0.0) * normal);
        give += Dot(moves[i], push);
        freely += vertices.inverseMasses[vertex] * share * share;
    }
    if (!(freely > 0.0)) return 0.0;
    // What is squeezed could only get out of the way far aside, or by what rounding leaves. It goes no farther than
    // twice the way that is missing, and the rest stays missing.
    constexpr double least = 0.25;
    give = std::max(give, least * freely);
    const double way = pace_ * missing;
    VEQTYV3Vector sums[2];
    for (int i = 0; i < 4; ++i) {
        const auto [vertex, share] = pair.ends[i];
        const VEQTYV3Vector move = way / give * moves[i];
        vertices.now[vertex] += move;
        vertices.start[vertex] += std::max(missed, 0.0) / missing * move;
        sums[share < 0.0] += std::abs(share) * move;
    }
    AddRecord({pair.first, pair.second}, {pair.first + sums[0], pair.second + sums[1]});
    return missing;
}

/// Two vertices on the wrong sides of each other change them, the lighter one by more, and one that is held not at all.
void SelfCollisions::KeepOrder(const Vertices& vertices, int i, int j) const {
    VEQTYV3Vector &p = vertices.now[i], &q = vertices.now[j];
    const double side = Dot(q - p, direction_);
    if (!(IsGroupOrdered(j, i) && side < 0.0) && !(IsGroupOrdered(i, j) && side > 0.0)) return;
    const double a = vertices.inverseMasses[i], b = vertices.inverseMasses[j];
    const VEQTYV3Vector way = 2.0 / (a + b) * (q - p);
    p += a * way;
    q -= b * way;
    vertices.start[i] += a * way;
    vertices.start[j] -= b * way;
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
    struct Facet {
        int v[3];
        std::array<VEQTYV3Vector, 3> corners;
        VEQDynAABB box;
        int lastMet;  // number of the one that it has been held against
    };
    std::vector<Facet> facets(mesh_.GetLastTriangle() - mesh_.GetFirstTriangle() + 1);
    for (int t = 0; t < std::ssize(facets); ++t) {
        Facet& facet = facets[t];
        facet.lastMet = -1;
        if (mesh_.GetVerticesById(mesh_.GetFirstTriangleFeatureId() + t, facet.v) != 3) continue;
        for (std::size_t k = 0; k < 3; ++k) {
            mesh_.GetVertexPosition(facet.v[k], facet.corners[k]);
            facet.box.Add(facet.corners[k]);
        }
    }
    VEQTYVArray<int> candidates;
    for (int t = 0; t < std::ssize(facets); ++t) {
        const Facet& own = facets[t];
        candidates.RemoveAll();
        for (const VEQTYV3Vector& corner : own.corners)
            mesh_.GetSpatialHashNeighbors(corner, candidates);
        for (const int id : candidates) {
            const int number = id - mesh_.GetFirstTriangleFeatureId();
            if (number < 0 || std::exchange(facets[number].lastMet, t) == t) continue;
            const Facet& other = facets[number];
            const auto lieApart = [&](int axis) {
                return !(own.box.min[axis] <= other.box.max[axis] && other.box.min[axis] <= own.box.max[axis]);
            };
            if (lieApart(0) || lieApart(1) || lieApart(2) || Share(own.v, 3, other.v, 3)) continue;
            for (std::size_t k = 0; k < 3; ++k) {
                const std::size_t next = (k + 1) % 3;
                const auto &p = own.corners, &q = other.corners;
                if (Cuts(q[k], q[next], p) && !visit({other.v[k], other.v[next]}, own.v)) return;
                if (Cuts(p[k], p[next], q) && !visit({own.v[k], own.v[next]}, other.v)) return;
            }
        }
    }
}

/// Joins the vertices of what has got through each other in this step. Returns whether there is anything new.
bool SelfCollisions::FindZones(const VertexVectors& start, int stamp, DisjointSets& zones) {
    UpdateHash(distance, stamp);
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
