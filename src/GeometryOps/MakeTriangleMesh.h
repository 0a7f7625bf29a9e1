/*
 * Builds a mesh from vertex positions and index triples by filling a poly mesh from the creator
 * and wrapping it. An empty triangle list returns before anything is allocated.
 */
#pragma once

#include <array>
#include <vector>

#include "Frame/VEQDynRef.h"
#include "Shapes/Meshes/VEQDynMesh.h"

/// Mesh with adjacency from plain arrays. Null without triangles and without memory.
inline VEQDynRef<VEQDynMesh> MakeTriangleMesh(VEQMemAllocator& allocator, const VEQIPolyMeshCreator& creator,
                                              const std::vector<VEQTYV3Vector>& vertices,
                                              const std::vector<std::array<int, 3>>& triangles) {
    if (triangles.empty()) return {};
    const auto polyMesh =
        VEQDynRef<VEQDynIPolyMesh>::Adopt(creator.CreatePolyMesh(vertices.size(), static_cast<int>(triangles.size())));
    if (!polyMesh) return {};
    // Vertices are added in their given order, unused ones too, so that the indices in the
    // triangles keep their meaning.
    for (const VEQTYV3Vector& vertex : vertices)
        polyMesh->AddVertex(vertex);
    for (const auto& [a, b, c] : triangles)
        polyMesh->AddTriangle(a, b, c);
    return VEQDynRef<VEQDynMesh>::Adopt(new (allocator) VEQDynMesh(allocator, *polyMesh, true));
}
