#include "Shapes/Meshes/MeshPlaces.h"

#include <numeric>

#include "Shapes/Meshes/VEQDynMesh.h"

MeshPlaces::MeshPlaces(const VEQDynMesh& mesh)
    : places_(mesh.GetMemAllocator()), offsets_(mesh.GetMemAllocator()), triangles_(mesh.GetMemAllocator()) {
    const int nbSlots = mesh.GetLastVertex() + 1;
    std::vector<int> order(nbSlots);
    std::iota(order.begin(), order.end(), 0);
    const auto getPosition = [&](int v) { return VEQTYV3Vector(mesh.GetPolyMesh().GetPosition(v)); };
    std::sort(order.begin(), order.end(), [&](int v, int w) { return Compare(getPosition(v), getPosition(w)) < 0; });

    places_.resize(order.size());
    int nbPlaces = 0;
    for (std::size_t i = 0; i < order.size(); ++i) {
        const bool isNew = i == 0 || Compare(getPosition(order[i - 1]), getPosition(order[i])) != 0;
        nbPlaces += isNew;
        places_[order[i]] = nbPlaces - 1;
    }

    const auto visitCorners = [&](auto visit) {
        for (int t = mesh.GetFirstTriangle(); t <= mesh.GetLastTriangle(); ++t) {
            int v[3];
            if (mesh.GetOrientedTriangle(t, v) != TYVDynSuccess || !HasCorners(v)) continue;
            const int p[3] = {GetPlace(v[0]), GetPlace(v[1]), GetPlace(v[2])};
            for (int k = 0; k < 3; ++k) {  // a triangle without area may have two corners in one place
                if (std::find(p, p + k, p[k]) == p + k) visit(p[k], t);
            }
        }
    };
    offsets_.assign(nbPlaces + 1, 0);
    visitCorners([&](std::size_t place, int) { ++offsets_[place + 1]; });
    std::partial_sum(offsets_.begin(), offsets_.end(), offsets_.begin());
    triangles_.resize(offsets_.back());
    std::vector<int> next(offsets_.begin(), offsets_.end() - 1);
    visitCorners([&](std::size_t place, int t) { triangles_[next[place]++] = t; });
}
