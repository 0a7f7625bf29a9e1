#include "Shapes/Meshes/VEQDynSubMesh.h"

VEQTYV3Vector VEQDynSubMesh::GetAnyPoint() const {
    const VEQDynIPolyMesh& polyMesh = mesh_.GetPolyMesh();
    int corners[3];
    if (polyMesh.GetTriangle(GetTriangleIndex(0), corners) != TYVDynSuccess) return {};
    return polyMesh.GetPosition(corners[0]);
}
