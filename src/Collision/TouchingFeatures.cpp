#include "Collision/TouchingFeatures.h"

#include <cmath>

TouchingFeatures::TouchingFeatures(const VEQDynCSO& cso, const VEQDynCSOSimplex& simplex, const VEQTYV3Vector& way)
    : cso_(cso), nbVertices_(simplex.GetNbVertices()) {
    for (int i = 0; i < nbVertices_; ++i) {
        vertices_[i] = simplex.GetVertex(i);
        vertices_[i].pointB -= way;
        vertices_[i].w += way;
    }
}

TouchingFeatures::TouchingFeatures(const VEQDynCSO& cso, const PairMemory::Features& known)
    : cso_(cso), nbVertices_(known.nb) {
    for (int i = 0; i < nbVertices_; ++i) {
        const VEQTYV3Vector a = known.points[i].a, b = cso.GetPlacementOfB() * VEQTYV3Point(known.points[i].b);
        vertices_[i] = {a - b, a, b, known.normal};
    }
}

PairMemory::Features TouchingFeatures::Remember() const {
    PairMemory::Features features;
    if (cso_.HasRoundRims()) return features;  // they would have to be led on from that direction, in each frame
    features.nb = nbVertices_;
    features.normal = normal_;
    const VEQTYVTransformation& placementOfB = cso_.GetPlacementOfB();
    for (int i = 0; i < nbVertices_; ++i) {
        features.points[i] = {vertices_[i].pointA,
                              placementOfB.GetMatrix().MultTranspose(vertices_[i].pointB - placementOfB.GetVector())};
    }
    return features;
}

std::optional<TouchingFeatures::Place> TouchingFeatures::FindPlace(const VEQTYV3Vector& normal, double precision) {
    if (IsFlat(normal, precision)) return GetPlace();
    constexpr int maxSteps = 6;
    constexpr double little = 1e-4;  // radians: the next step would be as small as its square
    Follow(normal);
    for (int i = 0; i < maxSteps; ++i) {
        FindWeights();
        const std::optional<Flat> turn = FindTurn();
        if (!turn || !(Dot(*turn, *turn) < 1.0)) return {};
        VEQTYV3Vector next = normal_ + turn->x * ex_ + turn->y * ey_;
        next.Normalize();
        Follow(next);
        const bool isBetween = FindWeights();
        if (Dot(*turn, *turn) > little * little || !IsAhead()) continue;
        if (!isBetween) return {};
        if (IsOutermost(precision)) return GetPlace();
        if (nbVertices_ == 3) return {};
        vertices_[nbVertices_++] = cso_.GetSupport(normal_);
        See(normal_);
    }
    return {};
}

/// Between flat faces and straight edges the vertices say all: the normal is that of the plane through them.
bool TouchingFeatures::IsFlat(const VEQTYV3Vector& roughNormal, double precision) {
    if (nbVertices_ != 3) return false;
    See(roughNormal);
    const std::optional<Flat> turn = FindTurn();
    if (!turn || !(Dot(*turn, *turn) < 1.0)) return false;
    VEQTYV3Vector normal = normal_ + turn->x * ex_ + turn->y * ey_;
    normal.Normalize();
    See(normal);
    return FindWeights() && IsOutermost(precision);
}

/// Whether the mean of the vertices lies straight ahead.
bool TouchingFeatures::IsAhead() const {
    const double near = 1e-7 * cso_.GetSmallerSize();
    Flat mean;
    for (int i = 0; i < nbVertices_; ++i) {
        mean.x += weights_[i] * places_[i].x;
        mean.y += weights_[i] * places_[i].y;
    }
    return Dot(mean, mean) <= near * near;
}

bool TouchingFeatures::IsOutermost(double precision) const {
    return std::abs(::Dot(cso_.GetSupport(normal_).w, normal_) - heights_[0]) <= precision;
}

void TouchingFeatures::See(const VEQTYV3Vector& normal) {
    normal_ = normal;
    // After Duff and others, "Building an orthonormal basis, revisited".
    const double sign = std::copysign(1.0, normal.z), a = -1.0 / (sign + normal.z), b = normal.x * normal.y * a;
    ex_ = {1.0 + sign * normal.x * normal.x * a, sign * b, -sign * normal.x};
    ey_ = {b, sign + normal.y * normal.y * a, -normal.y};
    for (int i = 0; i < nbVertices_; ++i) {
        const VEQTYV3Vector& w = vertices_[i].w;
        places_[i] = {::Dot(w, ex_), ::Dot(w, ey_)};
        heights_[i] = ::Dot(w, normal);
    }
}

/// Turns the normal. Vertices that have come from one feature become one.
void TouchingFeatures::Follow(const VEQTYV3Vector& normal) {
    if (!cso_.HasRims()) return See(normal);
    const double same = 1e-12 * cso_.GetSize();
    int nbKept = 0;
    for (int i = 0; i < nbVertices_; ++i) {
        const VEQDynCSOVertex vertex = cso_.Follow(vertices_[i], normal);
        bool isKnown = false;
        for (int k = 0; k < nbKept; ++k)
            isKnown |= (vertices_[k].w - vertex.w).SquareNorm() <= same * same;
        if (!isKnown) vertices_[nbKept++] = vertex;
    }
    nbVertices_ = nbKept;
    See(normal);
}

/// How the place moves when the normal turns.
TouchingFeatures::Flat TouchingFeatures::GetBend(const Flat& turn) const {
    if (!cso_.HasRims()) return {};
    constexpr double little = 1e-5;
    const VEQTYV3Vector normal = normal_ + little * (turn.x * ex_ + turn.y * ey_);
    VEQTYV3Vector way;
    for (int i = 0; i < nbVertices_; ++i)
        way += weights_[i] / little * (cso_.Follow(vertices_[i], normal).w - vertices_[i].w);
    return {::Dot(way, ex_), ::Dot(way, ey_)};
}

/// Vertices of which one reaches farther than another ask for a turn towards this one. Across these turns, the place
/// has to come to lie straight ahead.
std::optional<TouchingFeatures::Flat> TouchingFeatures::FindTurn() const {
    const Flat& place = places_[0];
    const double depth = heights_[0];
    const auto getArm = [&](int i) { return Flat{places_[i].x - place.x, places_[i].y - place.y}; };
    if (nbVertices_ == 3) {
        const Flat a = getArm(1), b = getArm(2);
        const double area = a.x * b.y - a.y * b.x, riseA = heights_[1] - depth, riseB = heights_[2] - depth;
        if (area == 0.0) return {};
        return Flat{(a.y * riseB - b.y * riseA) / area, (b.x * riseA - a.x * riseB) / area};
    }
    if (nbVertices_ == 2) {
        const Flat arm = getArm(1);
        const double square = Dot(arm, arm), length = std::sqrt(square), along = (depth - heights_[1]) / square;
        if (!(length > 0.0)) return {};
        const Flat across{-arm.y / length, arm.x / length};
        const Flat bend = GetBend(across);
        const double answer = Dot(bend, across) - depth;
        if (!(answer > 0.0)) return {};
        const double turn = -(Dot(place, across) + along * Dot(bend, arm)) / answer;
        return Flat{along * arm.x + turn * across.x, along * arm.y + turn * across.y};
    }
    const Flat x = GetBend({1, 0}), y = GetBend({0, 1});
    const double xx = x.x - depth, yy = y.y - depth, xy = 0.5 * (x.y + y.x), det = xx * yy - xy * xy;
    if (!(xx > 0.0 && det > 0.0)) return {};
    return Flat{(xy * place.y - yy * place.x) / det, (xy * place.x - xx * place.y) / det};
}

/// False when the place lies beside the vertices.
bool TouchingFeatures::FindWeights() {
    constexpr double rounding = 1e-9;
    const Flat& place = places_[0];
    weights_[0] = 1.0;
    if (nbVertices_ == 2) {
        const Flat arm{places_[1].x - place.x, places_[1].y - place.y};
        weights_[1] = -Dot(place, arm) / Dot(arm, arm);
    } else if (nbVertices_ == 3) {
        const Flat a{places_[1].x - place.x, places_[1].y - place.y}, b{places_[2].x - place.x, places_[2].y - place.y};
        const double area = a.x * b.y - a.y * b.x;
        weights_[1] = (b.x * place.y - b.y * place.x) / area;
        weights_[2] = (a.y * place.x - a.x * place.y) / area;
    }
    for (int i = 1; i < nbVertices_; ++i)
        weights_[0] -= weights_[i];
    for (int i = 0; i < nbVertices_; ++i) {
        if (!(weights_[i] >= -rounding)) return false;
    }
    return true;
}

TouchingFeatures::Place TouchingFeatures::GetPlace() const {
    Place place{normal_, heights_[0], {}};
    for (int i = 0; i < nbVertices_; ++i) {
        place.witness.w += weights_[i] * vertices_[i].w;
        place.witness.pointA += weights_[i] * vertices_[i].pointA;
        place.witness.pointB += weights_[i] * vertices_[i].pointB;
    }
    return place;
}
