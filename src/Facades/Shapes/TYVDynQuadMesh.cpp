#include <TYVDynamics/TYVDynQuadMesh.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Shapes/Meshes/VEQDynQuadMesh.h"

TYVDynQuadMesh* TYVDynFactory::CreateQuadMesh(int nbVertices, int nbQuads, const double* vertices, const int* quads,
                                              int* error) {
    TYVDynCreateError reason = TYVDynCreateError_None;
    if (nbVertices <= 0 || nbQuads <= 0 || nbVertices > std::numeric_limits<int>::max() / 3) {
        reason = TYVDynCreateError_BadCount;
    } else if (!vertices || !quads) {
        reason = TYVDynCreateError_Missing;
    } else if (!AreSound(HostArray{vertices, 3 * nbVertices})) {
        reason = TYVDynCreateError_NotBuilt;
    }
    if (Refuse(error, reason)) return nullptr;
    TYVDynQuadMesh* mesh = Create<TYVDynQuadMesh>(allocator_, nbVertices, nbQuads, vertices, quads);
    if (!mesh || mesh->GetTYVDynQuadMeshImpl()->IsValid()) return mesh;
    Release(mesh);
    Refuse(error, TYVDynCreateError_NotBuilt);
    return nullptr;
}

namespace {

TYVDynQuadMesh* MakeSquare(TYVDynFactory& factory, double size, int nbHalvings, int* error) {
    const int nbCells = 1 << nbHalvings;  // along a side
    const int nbNodes = nbCells + 1;
    const double spacing = size / nbCells;
    std::vector<double> vertices;
    for (int row = 0; row < nbNodes; ++row) {
        for (int column = 0; column < nbNodes; ++column)
            vertices.insert(vertices.end(), {column * spacing, row * spacing, 0.0});
    }
    std::vector<int> quads;
    for (int row = 0; row < nbCells; ++row) {
        for (int column = 0; column < nbCells; ++column) {
            const int corner = row * nbNodes + column;
            quads.insert(quads.end(), {corner, corner + 1, corner + nbNodes + 1, corner + nbNodes});
        }
    }
    return factory.CreateQuadMesh(nbNodes * nbNodes, nbCells * nbCells, vertices.data(), quads.data(), error);
}

}  // namespace

TYVDynQuadMesh* TYVDynFactory::CreateSquareQuadMesh(double size, int nbHalvings, int* error) {
    constexpr int mostHalvings = 14;  // or the vertex coordinates are too many to count
    const bool isBuildable = size > 0.0 && std::isfinite(size) && nbHalvings >= 0 && nbHalvings <= mostHalvings;
    if (Refuse(error, isBuildable ? TYVDynCreateError_None : TYVDynCreateError_BadCount)) return nullptr;
    return NullWithoutMemory([&] { return MakeSquare(*this, size, nbHalvings, error); });
}

TYVDynQuadMesh::TYVDynQuadMesh(VEQDynQuadMesh& implementation, TYVDynFactory& factory)
    : TYVDynShape(implementation, factory) {}

int TYVDynQuadMesh::GetNbVertices() const {
    return GetTYVDynQuadMeshImpl()->GetNbVertices();
}

int TYVDynQuadMesh::GetNbQuads() const {
    return GetTYVDynQuadMeshImpl()->GetNbQuads();
}

void TYVDynQuadMesh::GetVertexPosition(int i, double position[3]) const {
    std::copy_n(&GetTYVDynQuadMeshImpl()->GetPositions()[i].x, 3, position);
}

void TYVDynQuadMesh::GetQuad(int i, int vertices[4]) const {
    std::ranges::copy(GetTYVDynQuadMeshImpl()->GetQuads()[i], vertices);
}

void TYVDynQuadMesh::ComputeNormals() {
    GetTYVDynQuadMeshImpl()->ComputeNormals();
}

void TYVDynQuadMesh::GetVertexNormal(int i, double normal[3]) const {
    std::copy_n(&GetTYVDynQuadMeshImpl()->GetNormals()[i].x, 3, normal);
}

void TYVDynQuadMesh::GetTriangulation(int& nbVertices, int& nbTriangles, double** positions, double** normals,
                                      int** triangles) const {
    GetTYVDynQuadMeshImpl()->GetTriangulation(nbVertices, nbTriangles, positions, normals, triangles);
}

VEQDynQuadMesh* TYVDynQuadMesh::GetTYVDynQuadMeshImpl() const {
    return static_cast<VEQDynQuadMesh*>(GetImplementation());
}
