#pragma once

#include <span>
#include <vector>

#include "Frame/Memory/ModelArray.h"
#include "Shapes/VEQDynShape.h"

class MeshPlaces;

/// Flat faces of a convex mesh, each the polygon around the triangles that lie in one plane.
class MeshFaces {
public:
    explicit MeshFaces(const VEQDynMesh& mesh);

    /// Of the faces around a vertex the one that looks most along a direction. Leaves `face` alone when there is none.
    void FindFace(int vertex, const VEQTYV3Vector& direction, VEQDynSupportFace& face) const;

private:
    struct Face {
        VEQTYV3Vector normal;
        int id;  // of its largest triangle
        std::size_t firstCorner, nbCorners;
    };
    struct Outline;
    void ListFacesOfPlaces(int nbPlaces, const Outline& outline);
    void AddFace(const VEQDynMesh& mesh, int triangle, const VEQTYV3Vector& normal, Outline& outline);

    ModelArray<Face> faces_;
    ModelArray<VEQDynSupportFace::Corner> corners_;
    const MeshPlaces& places_;       // of the mesh, which keeps both
    ModelArray<int> firstFaces_;     // of each place in the list that follows
    ModelArray<int> facesOfPlaces_;  // place by place
};
