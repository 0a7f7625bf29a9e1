#include "Shapes/Meshes/MeshCrests.h"

#include <cmath>

#include "Shapes/Meshes/MeshPlaces.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Support/DisjointSets.h"

MeshCrests::MeshCrests(const VEQDynMesh& mesh) {
    constexpr double hardly = 0.1;     // slope that nobody feels
    constexpr double rounding = 1e-5;  // the same for a flat surface, by its coordinates
    const int nbTriangles = mesh.GetLastTriangle() + 1;
    isOnCrest_.assign(nbTriangles, 0);
    const MeshPlaces& places = mesh.GetPlaces();
    DisjointSets pieces(nbTriangles);
    int piece = -1;
    for (int t = mesh.GetFirstTriangle(); t < nbTriangles; ++t) {
        int v[3];
        VEQTYV3Vector corners[3], normal;
        if (mesh.GetOrientedTriangle(t, v) != TYVDynSuccess || !places.HasCorners(v)) continue;
        mesh.GetTriangleCorners(t, corners);
        mesh.GetTriangleNormal(t, normal);
        for (int k = 0; k < 3; ++k) {
            const VEQTYV3Vector &from = corners[k], along = corners[(k + 1) % 3] - from;
            int nbNeighbours = 0;
            places.VisitTriangles(places.GetPlace(v[k]), places.GetPlace(v[(k + 1) % 3]), [&](int other) {
                if (other == t) return;
                ++nbNeighbours;
                pieces.Join(t, other);
                VEQTYV3Vector otherNormal;
                mesh.GetTriangleNormal(other, otherNormal);
                const double fall = Dot(Cross(normal, otherNormal), along) / along.Norm();  // sine
                if (fall > hardly || (fall > -hardly && Dot(normal, otherNormal) < 0.0)) isOnCrest_[t] = 1;
                if (!(fall > -rounding)) isMeshConvex_ = false;
            });
            if (nbNeighbours == 0) isOnCrest_[t] = 1;
            if (nbNeighbours != 1) isMeshConvex_ = false;
        }
        if (piece < 0) piece = t;
    }
    for (int t = mesh.GetFirstTriangle(); t < nbTriangles; ++t) {
        int v[3];
        if (mesh.GetOrientedTriangle(t, v) == TYVDynSuccess && pieces.Find(t) != pieces.Find(piece))
            isMeshConvex_ = false;
    }
}
