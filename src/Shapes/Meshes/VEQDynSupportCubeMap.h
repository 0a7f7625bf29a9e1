#pragma once

#include <array>
#include <span>
#include <vector>

#include "Shapes/Meshes/VEQDynIPolySurface.h"

/// Short lists of the vertices that can lie farthest along a direction, one list for each cell of a grid on the faces
/// of a cube around all directions. Serves any cloud of vertices; a query compares a handful of them.
class VEQDynSupportCubeMap {
public:
    /// Serves the given vertices of a surface, which must outlive the map. Their coordinates are finite.
    VEQDynSupportCubeMap(const VEQDynIPolySurface& surface, std::span<const int> vertices);

    /// Farthest vertex along a direction of any length; −1 for the zero direction and for a map without vertices.
    int FindSupport(const VEQTYV3Vector& direction) const;

    /// Mean length of the lists.
    double GetAverageEfficiency() const;

private:
    /// Square of size x size cells of a face.
    struct Block {
        int face, i, j, size;
    };
    /// How far a vertex lies along the directions through the corners of a block: (0, 0), (0, 1), (1, 0), (1, 1).
    using Reach = std::array<double, 4>;
    /// Vertices that a block may need, after those of the blocks around it, and their reaches.
    struct Work {
        std::vector<int> candidates;
        std::vector<Reach> reaches;
    };
    void Fill(const Block& block, std::size_t first, Work& work);
    void Select(const Block& block, std::size_t first, Work& work) const;
    static bool IsNowhereFarther(const Reach& a, const Reach& b);

    /// Its part of the vertices.
    struct Cell {
        int first, nb;
    };

    const VEQDynIPolySurface& surface_;
    int resolution_;          // cells along the edge of a face
    ModelArray<Cell> cells_;  // by face, i, j
    ModelArray<int> vertices_;
};
