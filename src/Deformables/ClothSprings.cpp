/*
 * Builds the springs of a cloth from a triangle or quad mesh, and decides for given positions
 * which of them act. Building sets only ends and kinds; the lengths at rest must be measured
 * afterwards, since a spring of length 0 stays inactive. Forces and Jacobians read what the last
 * update stored, so it has to come first.
 */
#include "Deformables/ClothSprings.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

#include "Deformables/VEQDynSoftBodyServices.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/Meshes/VEQDynQuadMesh.h"

namespace {

constexpr double lineBegins = 0.95f;

}  // namespace

double VEQDynClothSpring::ComputeBuckling(double r) {
    if (r >= lineBegins) return (r - 1.0) * slopeAtRest;
    // At a ratio of 0.95 this gives about −3.109, as the line does with −0.05 · 62.184, so the
    // force does not jump where they meet.
    return (((34.19300079345703 - 11.541000366210938 * r) * r - 39.08300018310547) * r + 23.115999221801758) * r -
           9.713000297546387;
}

void VEQDynClothSpring::Update(const VertexVectors& x, const VertexVectors& v, bool isFree, bool touches,
                               const Behaviour& behaviour) {
    // Set first, so that every early return leaves a spring without force, whatever its other
    // fields still hold.
    state = eInactive;
    if (!isFree || !(length > 0.0)) return;
    way = x[b] - x[a];
    now = way.Norm();
    if (!(now > 0.0)) return;
    inverse = 1.0 / now;
    if (behaviour.isUnilateral && !touches) {
        if (kind == eBending ? now >= length : kind != eSelfCollision && now < length) return;
    }
    speed = v[b] - v[a];
    state = kind == eBending && behaviour.buckles ? eBuckling : eLinear;
}

void ClothSprings::Build(const VEQDynMesh& mesh) {
    for (int e = 0; e < mesh.GetNbEdges(); ++e) {
        int v[2], c, d;
        mesh.GetEdgeVertices(e, v);
        structural.push_back({.a = v[0], .b = v[1], .kind = eStructural});
        if (VEQDynSoftBodyServices::GetOppositeVertices(&mesh, v[0], v[1], c, d, 0, nullptr)) {
            bending.push_back({.a = c, .b = d, .kind = eBending});
        }
    }
}

void ClothSprings::Build(const VEQDynQuadMesh& mesh) {
    std::set<std::pair<int, int>> edges, diagonals, bends;
    // The smaller index comes first, so an edge that two quads run through as (7, 3) and (3, 7) is
    // kept once.
    const auto join = [](int a, int b) { return std::pair(std::min(a, b), std::max(a, b)); };
    for (const VEQDynQuadMesh::Quad& quad : mesh.GetQuads()) {
        for (std::size_t i = 0; i < 4; ++i)
            edges.insert(join(quad[i], quad[(i + 1) % 4]));
        diagonals.insert(join(quad[0], quad[2]));
        diagonals.insert(join(quad[1], quad[3]));
    }
    // Over a vertex, between the far corners of two quads there.
    const auto findFarCorner = [&](int quad, int vertex) {
        const VEQDynQuadMesh::Quad& q = mesh.GetQuads()[quad];
        const std::size_t found = std::find(q.begin(), q.end(), vertex) - q.begin();
        // Two corners on is the opposite one: from index 3 it is 1. The vertex must belong to the
        // quad.
        return q[(found + 2) % 4];
    };
    for (int v = 0; v < mesh.GetNbVertices(); ++v) {
        const std::span<const int> quads = mesh.GetQuadsOfVertex(v);
        for (std::size_t i = 0; i < quads.size(); ++i) {
            for (std::size_t j = 0; j < i; ++j) {
                const auto pair = join(findFarCorner(quads[i], v), findFarCorner(quads[j], v));
                // Quads that share their far corner would give a spring without length, and a
                // diagonal already has its shear spring. The set drops pairs found over several
                // vertices.
                if (pair.first != pair.second && !diagonals.contains(pair)) bends.insert(pair);
            }
        }
    }
    for (const auto& [a, b] : edges)
        structural.push_back({.a = a, .b = b, .kind = eStructural});
    for (const auto& [a, b] : diagonals)
        shear.push_back({.a = a, .b = b, .kind = eShear});
    for (const auto& [a, b] : bends)
        bending.push_back({.a = a, .b = b, .kind = eBending});
}

void ClothSprings::Measure(const VertexVectors& x) {
    ForEach([&](VEQDynClothSpring& spring) { spring.length = (x[spring.b] - x[spring.a]).Norm(); });
}
