#pragma once

#include <span>

#include "GeometryOps/VEQDynCSO.h"

/// Point, line, triangle or tetrahedron inside a difference of shapes: the smallest one that holds the point nearest
/// the origin among all the vertices seen so far. Growing and shrinking it is the method of Gilbert, Johnson and
/// Keerthi.
class VEQDynCSOSimplex {
public:
    static constexpr int maxVertices = 4;

    void Reset() { nbVertices_ = 0; }

    /// Vertices that somebody else has found, with their weights in the nearest point.
    struct Found {
        const VEQDynCSOVertex* vertices;
        const double* weights;
        int nb;
    };
    void Set(const Found& found);

    /// Adds a vertex to at most three, and drops those that the nearest point does not need. False, and nothing has
    /// changed, when the new one brings no nearer point: it lies ahead of the others only by rounding.
    bool AddVertex(const VEQDynCSOVertex& vertex);

    int GetNbVertices() const { return nbVertices_; }
    const VEQDynCSOVertex& GetVertex(int i) const { return vertices_[i]; }
    std::span<const VEQDynCSOVertex> GetVertices() const { return {vertices_, static_cast<std::size_t>(nbVertices_)}; }
    /// Zero when the simplex surrounds the origin.
    const VEQTYV3Vector& GetNearestPoint() const { return nearest_; }
    bool SurroundsOrigin() const { return nbVertices_ == maxVertices; }
    /// The nearest point with the points of A and B that make it.
    VEQDynCSOVertex GetWitness() const;

private:
    VEQDynCSOVertex vertices_[maxVertices];
    double weights_[maxVertices] = {};  // of the vertices in the nearest point
    int nbVertices_ = 0;
    VEQTYV3Vector nearest_;
};
