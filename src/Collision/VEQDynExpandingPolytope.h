#pragma once

#include <span>
#include <vector>

#include "GeometryOps/VEQDynCSOSimplex.h"

/// Finds the shortest way that parts two overlapping shapes: the point of the difference's surface nearest the origin.
///
/// A polytope inside the difference grows by support points where its surface is nearest the origin, until that face
/// lies on the difference's own surface (van den Bergen's expanding polytope). Works in memory of its own.
class VEQDynExpandingPolytope {
public:
    VEQDynExpandingPolytope();

    struct Penetration {
        VEQTYV3Vector normal;  // unit, out of the difference: B has to move that way, or A the other way
        double depth;          // that far
        VEQDynCSOVertex witness;
        bool isExact;  // but for rounding, as it is for flat shapes
    };
    /// The simplex holds the origin, but for rounding. Moving by the depth parts the shapes whatever their form; for
    /// curved shapes it is longer than the shortest way by up to the precision.
    Penetration Compute(const VEQDynCSO& cso, const VEQDynCSOSimplex& simplex, double precision);

    /// Whether the difference holds a ball around the origin: no way out is shorter than its radius. Soon known where
    /// the shortest way out that has been found, along a unit normal, is longer than that by a good part.
    bool HoldsBall(const VEQDynCSO& cso, const VEQTYV3Vector& normal, double radius);

    int GetNbIterations() const { return nbIterations_; }

private:
    static constexpr int maxVertices = 160, maxFaces = 2 * maxVertices;

    struct Face {
        VEQTYV3Vector normal;  // unit, outward
        double distance;       // of the plane from the origin
        int vertices[3];       // counter-clockwise seen from outside
        int neighbours[3];     // across the edge from each vertex to the next
    };
    /// Edge between a face that sees a new vertex and one that does not.
    struct HorizonEdge {
        int from, to;
        int face;  // that stays
        int side;  // the edge in it
    };

    bool Build(const VEQDynCSO& cso, std::span<const VEQDynCSOVertex> known);
    bool AddFarthest(const VEQDynCSO& cso, const VEQTYV3Vector& direction);
    VEQTYV3Vector ChooseFlatNormal(const VEQTYV3Vector& towardsB) const;
    VEQTYV3Vector GetNormal(int a, int b, int c) const;
    int AddFace(int a, int b, int c, const Face* beyondFirstEdge);
    bool AddVertex(const VEQDynCSOVertex& vertex, int firstFace);
    void FindHorizon(const VEQTYV3Vector& point, int firstFace);
    int FindNearestFace() const;
    VEQDynCSOVertex FindWitness(const VEQDynCSO& cso, const VEQTYV3Vector& normal, double depth,
                                double precision) const;

    Face& FaceAt(int i) { return faces_[i]; }
    const VEQTYV3Vector& PointAt(int i) const { return vertices_[i].w; }

    std::vector<VEQDynCSOVertex> vertices_;
    std::vector<Face> faces_;
    std::vector<double> distances_;  // of the faces; infinite for those that are gone or too thin to be the nearest
    std::vector<int> freeFaces_;
    std::vector<int> visible_;
    std::vector<char> isVisible_;
    std::vector<HorizonEdge> horizon_;
    std::vector<int> fan_;  // new face by the vertex where its horizon edge begins
    double thin_ = 0.0;     // lengths below this have no direction
    int nbIterations_ = 0;
};
