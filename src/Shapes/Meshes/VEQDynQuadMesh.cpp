/*
 * Keeps a surface of quads with the quads around each vertex and a normal for each vertex. The
 * constructor checks the input, copies it, lists the quads by vertex and computes the normals.
 * Positions can be changed from outside afterwards; the normals follow only when ComputeNormals is
 * called again, while the other queries read the positions as they are.
 */
#include "Shapes/Meshes/VEQDynQuadMesh.h"

#include <algorithm>
#include <numeric>

#include "Shapes/Meshes/MeshClosestPoint.h"

VEQDynQuadMesh::VEQDynQuadMesh(VEQMemAllocator& allocator, int nbVertices, int nbQuads, const double* positions,
                               const int* quads)
    : VEQDynShape(allocator, eQuadMesh),
      positions_(allocator),
      normals_(allocator),
      quads_(allocator),
      quadsOfVertices_(allocator),
      firstOfVertex_(1, 0, allocator) {
    // An early return leaves no vertices and a single 0 in `firstOfVertex_`, which fits an empty
    // mesh.
    if (nbVertices < 0 || nbQuads < 0) return;
    const std::ptrdiff_t nbCorners = 4 * static_cast<std::ptrdiff_t>(nbQuads);
    if (!std::all_of(quads, quads + nbCorners, [&](int vertex) { return vertex >= 0 && vertex < nbVertices; })) return;
    isValid_ = true;

    for (std::ptrdiff_t i = 0; i < nbVertices; ++i)
        positions_.emplace_back(positions[3 * i], positions[3 * i + 1], positions[3 * i + 2]);
    for (std::ptrdiff_t i = 0; i < nbCorners; i += 4)
        quads_.push_back({quads[i], quads[i + 1], quads[i + 2], quads[i + 3]});

    firstOfVertex_.assign(positions_.size() + 1, 0);
    for (std::ptrdiff_t i = 0; i < nbCorners; ++i)
        ++firstOfVertex_[quads[i] + 1];
    // Quads (0, 1, 2, 3) and (1, 4, 5, 2) give 0, 1, 3, 5, 6, 7, 8: the list of vertex 1 takes
    // entries 1 and 2.
    std::partial_sum(firstOfVertex_.begin(), firstOfVertex_.end(), firstOfVertex_.begin());
    quadsOfVertices_.resize(nbCorners);
    // The copy moves on while the lists fill, so `firstOfVertex_` keeps the beginnings.
    std::vector<int> next(firstOfVertex_.begin(), firstOfVertex_.end() - 1);
    for (std::ptrdiff_t i = 0; i < nbCorners; ++i)
        quadsOfVertices_[next[quads[i]]++] = static_cast<int>(i / 4);

    ComputeNormals();
}

std::span<const int> VEQDynQuadMesh::GetQuadsOfVertex(int vertex) const {
    // The vertex is not checked and must exist; the extra last entry ends the list of the last
    // one.
    const int* first = quadsOfVertices_.data();
    return {first + firstOfVertex_[vertex], first + firstOfVertex_[vertex + 1]};
}

void VEQDynQuadMesh::ComputeNormals() {
    // Starts from zero, so that repeated calls do not add up.
    normals_.assign(positions_.size(), {});
    const auto position = [&](int vertex) { return positions_[vertex]; };
    for (const auto& [a, b, c, d] : quads_) {
        // The cross product of the diagonals is twice the area long. A unit square gives 2,
        // doubled 4. Larger quads thus weigh more in the sum.
        const VEQTYV3Vector normal = 2.0 * Cross(position(c) - position(a), position(d) - position(b));
        for (const int vertex : {a, b, c, d})
            normals_[vertex] += normal;
    }
}

void VEQDynQuadMesh::GetTriangulation(int& nbVertices, int& nbTriangles, double** positions, double** normals,
                                      int** triangles) const {
    if (!positions || !normals || !triangles) return;
    nbVertices = GetNbVertices();
    nbTriangles = 2 * GetNbQuads();
    *positions = new double[3 * positions_.size()];
    *normals = new double[3 * normals_.size()];
    *triangles = new int[6 * quads_.size()];
    // Relies on a vector being exactly three doubles without padding.
    std::copy_n(reinterpret_cast<const double*>(positions_.data()), 3 * positions_.size(), *positions);
    std::copy_n(reinterpret_cast<const double*>(normals_.data()), 3 * normals_.size(), *normals);

    const auto distance = [&](int i, int j) { return (positions_[i] - positions_[j]).SquareNorm(); };
    int* corner = *triangles;
    for (const auto& [a, b, c, d] : quads_) {
        // On a tie the cut runs from a to c. Both ways keep the sense of the quad: corners 0 to 3
        // cut from 1 to 3 give 0, 3, 9, 3, 6, 9.
        const bool isLongerFromB = distance(b, d) > distance(a, c);
        for (const int vertex : isLongerFromB ? std::array{a, b, d, b, c, d} : std::array{a, b, c, a, c, d})
            *corner++ = 3 * vertex;
    }
}

std::optional<SurfacePlace> VEQDynQuadMesh::FindNearestPlace(const VEQTYV3Vector& p, double reach) const {
    // The leading colons pick the free function instead of this method. It is offered every quad
    // as two triangles that meet along a–c, whichever diagonal is longer.
    return ::FindNearestPlace(p, reach, 1e-9 * reach, [this](const VEQTYV3Vector&, double, auto visit) {
        for (const Quad& quad : quads_) {
            visit({positions_[quad[0]], positions_[quad[1]], positions_[quad[2]]});
            visit({positions_[quad[0]], positions_[quad[2]], positions_[quad[3]]});
        }
    });
}

VEQDynInterval VEQDynQuadMesh::GetExtent(const VEQTYV3Vector& axis, double) const {
    VEQDynInterval extent;
    for (const VEQTYV3Vector& position : positions_) {
        // The axis is not normalized, so the extent scales with its length.
        const double projection = Dot(axis, position);
        extent.Add({projection, projection});
    }
    return extent;
}
