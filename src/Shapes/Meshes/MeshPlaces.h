#pragma once

#include <algorithm>
#include <span>

#include "Frame/Memory/ModelArray.h"

class VEQDynMesh;

/// Triangles around each place of a mesh. Vertices at the same place count as one, so a surface whose triangles have
/// vertices of their own, as many exports give them, holds together too.
class MeshPlaces {
public:
    explicit MeshPlaces(const VEQDynMesh& mesh);

    /// False for corners that the mesh does not have, or not yet had when the places were counted.
    bool HasCorners(const int (&v)[3]) const {
        return std::ranges::all_of(v, [&](int i) { return i >= 0 && i < std::ssize(places_); });
    }
    /// Number of the place where a vertex lies.
    int GetPlace(int vertex) const { return places_[vertex]; }
    std::span<const int> GetTriangles(int place) const {
        const std::size_t i = place;
        return {triangles_.data() + offsets_[i], triangles_.data() + offsets_[i + 1]};
    }
    /// Calls `visit(triangle)` for the triangles between two places.
    template <class Visit>
    void VisitTriangles(int place, int other, Visit visit) const {
        for (const int triangle : GetTriangles(place)) {
            const auto around = GetTriangles(other);
            if (std::binary_search(around.begin(), around.end(), triangle)) visit(triangle);
        }
    }

private:
    ModelArray<int> places_;     // by vertex slot
    ModelArray<int> offsets_;    // by place
    ModelArray<int> triangles_;  // of each place in increasing order
};
