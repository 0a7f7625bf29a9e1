#pragma once

#include <optional>

#include "Collision/PairMemory.h"
#include "GeometryOps/VEQDynCSOSimplex.h"

/// The corners, edges, rims and faces of two shapes that touch each other: up to three vertices of their difference,
/// and the normal that belongs to them.
///
/// On a curved surface every step of a search brings another point, each a little nearer. But the simplex soon knows
/// between which features the shapes touch, and Newton's method then finds the place in a few steps: the normal along
/// which all these vertices reach equally far, with a mean of them straight ahead of the origin.
class TouchingFeatures {
public:
    /// The simplex is that of shapes of which B has been moved by a way.
    TouchingFeatures(const VEQDynCSO& cso, const VEQDynCSOSimplex& simplex, const VEQTYV3Vector& way);

    /// Those of an earlier step, where the shapes stand now. They may belong to others: a place that is found from them
    /// is one that the shapes have all the same.
    TouchingFeatures(const VEQDynCSO& cso, const PairMemory::Features& known);
    PairMemory::Features Remember() const;

    struct Place {
        VEQTYV3Vector normal;  // unit, out of the difference
        double depth;          // that far the difference reaches along the normal
        VEQDynCSOVertex witness;
    };
    /// From a rough normal to the one nearby along which the shapes are least deep, or apart: null when they touch
    /// between other features there. The depth has at most this error.
    std::optional<Place> FindPlace(const VEQTYV3Vector& normal, double precision);
    /// The vertices of the place that has been found last, and their shares in it.
    void CopyTo(VEQDynCSOSimplex& simplex) const { simplex.Set({vertices_, weights_, nbVertices_}); }

private:
    struct Flat {
        double x = 0.0, y = 0.0;
    };
    static double Dot(const Flat& a, const Flat& b) { return a.x * b.x + a.y * b.y; }

    void See(const VEQTYV3Vector& normal);
    void Follow(const VEQTYV3Vector& normal);
    Flat GetBend(const Flat& turn) const;
    std::optional<Flat> FindTurn() const;
    bool FindWeights();
    bool IsFlat(const VEQTYV3Vector& roughNormal, double precision);
    bool IsAhead() const;
    bool IsOutermost(double precision) const;
    Place GetPlace() const;

    const VEQDynCSO& cso_;
    int nbVertices_;
    VEQDynCSOVertex vertices_[VEQDynCSOSimplex::maxVertices];
    double weights_[VEQDynCSOSimplex::maxVertices];
    // Seen along the normal: places across it and heights.
    VEQTYV3Vector normal_, ex_, ey_;
    Flat places_[VEQDynCSOSimplex::maxVertices];
    double heights_[VEQDynCSOSimplex::maxVertices];
};
