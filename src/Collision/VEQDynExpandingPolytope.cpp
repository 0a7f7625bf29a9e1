#include "Collision/VEQDynExpandingPolytope.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace {

constexpr double infinity = std::numeric_limits<double>::infinity();

/// A plane through points that lie closer together than this part of the shapes' size is mostly rounding.
constexpr double thinRatio = 1e-10;

/// How far a vertex must lie beyond a face to be seen, as a part of the shapes' size: more than rounding.
constexpr double visibleRatio = 1e-14;

/// A face that close to the surface of the difference, as a part of the shapes' size, is flat and lies on it.
constexpr double exactRatio = 1e-13;

}  // namespace

VEQDynExpandingPolytope::VEQDynExpandingPolytope() {
    vertices_.reserve(maxVertices);
    faces_.reserve(maxFaces);
    distances_.reserve(maxFaces);
    freeFaces_.reserve(maxFaces);
    visible_.reserve(maxFaces);
    horizon_.reserve(maxFaces);
    isVisible_.assign(maxFaces, false);
    fan_.assign(maxVertices, -1);
}

VEQDynExpandingPolytope::Penetration VEQDynExpandingPolytope::Compute(const VEQDynCSO& cso,
                                                                      const VEQDynCSOSimplex& simplex,
                                                                      double precision) {
    nbIterations_ = 0;
    thin_ = thinRatio * cso.GetSize();
    if (!Build(cso, simplex.GetVertices())) {  // a flat difference has the origin on its surface
        const VEQTYV3Vector normal = ChooseFlatNormal(cso.GetPlacementOfB().GetVector());
        return {normal, Dot(cso.GetSupport(normal).w, normal), simplex.GetWitness(), true};
    }

    VEQTYV3Vector bestNormal = FaceAt(0).normal;
    double leastDepth = Dot(cso.GetSupport(bestNormal).w, bestNormal);
    bool isExact = false;
    while (true) {
        ++nbIterations_;
        const int nearest = FindNearestFace();
        if (distances_[nearest] == infinity) break;
        const Face face = FaceAt(nearest);
        const VEQDynCSOVertex vertex = cso.GetSupport(face.normal);
        const double depth = Dot(vertex.w, face.normal);
        const bool isOnSurface = depth - face.distance <= precision;
        if (depth < leastDepth || isOnSurface) {
            leastDepth = depth;
            bestNormal = face.normal;
            isExact = depth - face.distance <= exactRatio * cso.GetSize();
        }
        if (isOnSurface || !AddVertex(vertex, nearest)) break;
    }
    return {bestNormal, leastDepth, FindWitness(cso, bestNormal, leastDepth, precision), isExact};
}

bool VEQDynExpandingPolytope::HoldsBall(const VEQDynCSO& cso, const VEQTYV3Vector& normal, double radius) {
    constexpr double lean = 0.1;  // from the normal: along so slight a slope the farthest places are those around it
    const VEQTYV3Vector ex = AnyPerpendicular(normal), ey = Cross(normal, ex);
    const auto findAround = [&](double x, double y) {
        VEQTYV3Vector direction = normal + lean * (x * ex + y * ey);
        direction.Normalize();
        return cso.GetSupport(direction);
    };
    constexpr double half = 0.5, height = 0.5 * std::numbers::sqrt3;
    const VEQDynCSOVertex known[] = {findAround(1.0, 0.0), findAround(-half, height), findAround(-half, -height),
                                     cso.GetSupport(-normal)};
    thin_ = thinRatio * cso.GetSize();
    if (!Build(cso, known)) return false;
    while (true) {
        const int nearest = FindNearestFace();
        if (distances_[nearest] >= radius) return distances_[nearest] < infinity;
        const VEQTYV3Vector outward = FaceAt(nearest).normal;
        const VEQDynCSOVertex vertex = cso.GetSupport(outward);
        if (Dot(vertex.w, outward) < radius || !AddVertex(vertex, nearest)) return false;
    }
}

/// Makes the first tetrahedron, from up to four known vertices as far as these reach. False when the difference is
/// flat; it then leaves as many vertices as tell its dimension.
bool VEQDynExpandingPolytope::Build(const VEQDynCSO& cso, std::span<const VEQDynCSOVertex> known) {
    vertices_.clear();
    faces_.clear();
    distances_.clear();
    freeFaces_.clear();

    // Each step takes the vertex farthest from the point, line or plane through those before it.
    bool isTaken[VEQDynCSOSimplex::maxVertices] = {};
    const auto takeKnown = [&](auto&& getDistance) {
        int farthest = -1;
        double largest = thin_;
        for (int i = 0; i < std::ssize(known); ++i) {
            const double distance = isTaken[i] ? 0.0 : getDistance(known[i].w);
            if (distance > largest) farthest = i, largest = distance;
        }
        if (farthest < 0) return false;
        isTaken[farthest] = true;
        vertices_.push_back(known[farthest]);
        return true;
    };

    vertices_.push_back(known[0]);
    isTaken[0] = true;
    const VEQTYV3Vector origin = PointAt(0);
    if (!takeKnown([&](const VEQTYV3Vector& p) { return (p - origin).Norm(); }) && !AddFarthest(cso, {1, 0, 0}) &&
        !AddFarthest(cso, {0, 1, 0}) && !AddFarthest(cso, {0, 0, 1}))
        return false;

    VEQTYV3Vector line = PointAt(1) - origin;
    line.Normalize();
    const VEQTYV3Vector across = AnyPerpendicular(line);
    if (!takeKnown([&](const VEQTYV3Vector& p) { return Cross(p - origin, line).Norm(); }) &&
        !AddFarthest(cso, across) && !AddFarthest(cso, Cross(line, across)))
        return false;

    const VEQTYV3Vector normal = GetNormal(0, 1, 2);
    if (!takeKnown([&](const VEQTYV3Vector& p) { return std::abs(Dot(p - origin, normal)); }) &&
        !AddFarthest(cso, normal))
        return false;

    if (Dot(PointAt(3) - origin, normal) > 0.0) std::swap(vertices_[1], vertices_[2]);
    AddFace(0, 1, 2, nullptr);
    AddFace(0, 3, 1, nullptr);
    AddFace(1, 3, 2, nullptr);
    AddFace(2, 3, 0, nullptr);
    constexpr int neighbours[4][3] = {{1, 2, 3}, {3, 2, 0}, {1, 3, 0}, {2, 1, 0}};
    for (int i = 0; i < 4; ++i)
        std::copy_n(neighbours[i], 3, FaceAt(i).neighbours);
    return true;
}

/// Adds the farther one of the two extreme vertices along a line through the first vertex.
bool VEQDynExpandingPolytope::AddFarthest(const VEQDynCSO& cso, const VEQTYV3Vector& direction) {
    const VEQDynCSOVertex ahead = cso.GetSupport(direction), behind = cso.GetSupport(-direction);
    const double reachAhead = Dot(ahead.w - PointAt(0), direction), reachBehind = Dot(PointAt(0) - behind.w, direction);
    if (!(std::max(reachAhead, reachBehind) > thin_)) return false;
    vertices_.push_back(reachAhead >= reachBehind ? ahead : behind);
    return true;
}

/// Normal of a difference that is a point, a line or flat; B leaves on its own side where there is a choice.
VEQTYV3Vector VEQDynExpandingPolytope::ChooseFlatNormal(const VEQTYV3Vector& towardsB) const {
    VEQTYV3Vector normal = towardsB;
    if (vertices_.size() == 3) {
        normal = GetNormal(0, 1, 2);
        return Dot(normal, towardsB) < 0.0 ? -normal : normal;
    }
    if (vertices_.size() == 2) {
        VEQTYV3Vector line = PointAt(1) - PointAt(0);
        line.Normalize();
        normal -= Dot(normal, line) * line;
        return normal.Normalize(thin_) > thin_ ? normal : AnyPerpendicular(line);
    }
    return normal.Normalize(thin_) > thin_ ? normal : VEQTYV3Vector(0, 0, -1);
}

VEQTYV3Vector VEQDynExpandingPolytope::GetNormal(int a, int b, int c) const {
    VEQTYV3Vector normal = Cross(PointAt(b) - PointAt(a), PointAt(c) - PointAt(a));
    normal.NormalizeRobustly();
    return normal;
}

/// A face without width takes the plane of the one beyond its first edge, on which its last vertex then lies too.
int VEQDynExpandingPolytope::AddFace(int a, int b, int c, const Face* beyondFirstEdge) {
    const VEQTYV3Vector p = PointAt(a), ab = PointAt(b) - p, ac = PointAt(c) - p;
    const VEQTYV3Vector normal = Cross(ab, ac);
    const double area = normal.Norm();
    const double longest = std::sqrt(std::max({ab.SquareNorm(), ac.SquareNorm(), (ac - ab).SquareNorm()}));
    const bool isThin = beyondFirstEdge && !(area > thin_ * longest);

    Face face{{}, 0.0, {a, b, c}, {}};
    face.normal = isThin ? beyondFirstEdge->normal : normal / area;
    face.distance = isThin ? beyondFirstEdge->distance : Dot(face.normal, p);
    const double distance = isThin ? infinity : face.distance;
    if (freeFaces_.empty()) {
        faces_.push_back(face);
        distances_.push_back(distance);
        return static_cast<int>(faces_.size()) - 1;
    }
    const int i = freeFaces_.back();
    freeFaces_.pop_back();
    FaceAt(i) = face;
    distances_[i] = distance;
    return i;
}

int VEQDynExpandingPolytope::FindNearestFace() const {
    return std::min_element(distances_.begin(), distances_.end()) - distances_.begin();
}

/// Replaces the faces that see the vertex by a fan around it. False when that can't be done: rounding has torn the
/// horizon, or the memory is full.
bool VEQDynExpandingPolytope::AddVertex(const VEQDynCSOVertex& vertex, int firstFace) {
    if (vertices_.size() == maxVertices) return false;
    FindHorizon(vertex.w, firstFace);

    bool isSimple = faces_.size() + horizon_.size() <= maxFaces;
    for (const HorizonEdge& edge : horizon_) {
        int& face = fan_[edge.from];
        isSimple &= face < 0;
        face = edge.face;
    }
    for (const HorizonEdge& edge : horizon_)
        fan_[edge.from] = -1;
    for (const int face : visible_)
        isVisible_[face] = false;
    if (!isSimple) return false;

    for (const int face : visible_)
        distances_[face] = infinity;
    freeFaces_.insert(freeFaces_.end(), visible_.begin(), visible_.end());

    const int apex = vertices_.size();
    vertices_.push_back(vertex);
    for (const HorizonEdge& edge : horizon_) {
        const Face beyond = FaceAt(edge.face);
        const int face = AddFace(edge.from, edge.to, apex, &beyond);
        FaceAt(face).neighbours[0] = edge.face;
        FaceAt(edge.face).neighbours[edge.side] = face;
        fan_[edge.from] = face;
    }
    for (const HorizonEdge& edge : horizon_) {
        const int face = fan_[edge.from], next = fan_[edge.to];
        FaceAt(face).neighbours[1] = next;
        FaceAt(next).neighbours[2] = face;
    }
    for (const HorizonEdge& edge : horizon_)
        fan_[edge.from] = -1;
    return true;
}

void VEQDynExpandingPolytope::FindHorizon(const VEQTYV3Vector& point, int firstFace) {
    visible_.assign(1, firstFace);
    isVisible_[firstFace] = true;
    horizon_.clear();
    const double least = visibleRatio / thinRatio * thin_;
    for (std::size_t i = 0; i < visible_.size(); ++i) {
        const Face& face = FaceAt(visible_[i]);
        for (int k = 0; k < 3; ++k) {
            const int other = face.neighbours[k];
            if (isVisible_[other]) continue;
            const Face& neighbour = FaceAt(other);
            if (Dot(neighbour.normal, point) - neighbour.distance > least) {
                isVisible_[other] = true;
                visible_.push_back(other);
                continue;
            }
            const int from = face.vertices[k], to = face.vertices[(k + 1) % 3];
            const int side = neighbour.vertices[0] == to ? 0 : neighbour.vertices[1] == to ? 1 : 2;
            horizon_.push_back({from, to, other, side});
        }
    }
}

/// Point of the surface under the origin. A flat side of the difference may consist of many faces; it lies in the one
/// that holds the foot of the origin.
VEQDynCSOVertex VEQDynExpandingPolytope::FindWitness(const VEQDynCSO& cso, const VEQTYV3Vector& normal, double depth,
                                                     double precision) const {
    constexpr double sameDirection = 1.0 - 1e-9;
    const VEQTYV3Vector foot = depth * normal;
    VEQDynCSOVertex witness = cso.GetSupport(normal);
    double best = -infinity;
    for (std::size_t i = 0; i < faces_.size(); ++i) {
        const Face& face = faces_[i];
        if (!(distances_[i] <= depth + precision) || Dot(face.normal, normal) < sameDirection) continue;
        const VEQDynCSOVertex* v[3];
        for (int k = 0; k < 3; ++k)
            v[k] = &vertices_[face.vertices[k]];
        double weights[3];
        const double area = Dot(Cross(v[1]->w - v[0]->w, v[2]->w - v[0]->w), face.normal);
        for (int k = 0; k < 3; ++k)
            weights[k] = Dot(Cross(v[(k + 1) % 3]->w - foot, v[(k + 2) % 3]->w - foot), face.normal) / area;
        const double least = std::min({weights[0], weights[1], weights[2]});
        if (!(least > best)) continue;
        best = least;
        double sum = 0.0;
        for (double& weight : weights)
            sum += weight = std::max(weight, 0.0);
        witness.pointA = witness.pointB = {};
        for (int k = 0; k < 3; ++k) {
            witness.pointA += weights[k] / sum * v[k]->pointA;
            witness.pointB += weights[k] / sum * v[k]->pointB;
        }
    }
    return witness;
}
