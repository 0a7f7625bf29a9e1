/*
 * Turns an entry of the triangle list into a number counted from the parent mesh's first triangle,
 * and takes a point from the first entry.
 */
#include "Shapes/Meshes/VEQDynSubMesh.h"

int VEQDynSubMesh::GetMeshTriangle(int i) const {
    const VEQDynPolyMeshTriangleCursor first(mesh_.GetPolyMesh());
    return GetTriangleIndex(i) - (first.IsEnd() ? 0 : first.index);
}

VEQTYV3Vector VEQDynSubMesh::GetAnyPoint() const {
    const VEQDynIPolyMesh& polyMesh = mesh_.GetPolyMesh();
    int corners[3];
    if (polyMesh.GetTriangle(GetTriangleIndex(0), corners) != TYVDynSuccess) return {};
    return polyMesh.GetPosition(corners[0]);
}
