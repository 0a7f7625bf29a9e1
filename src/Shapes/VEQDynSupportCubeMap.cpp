/*
 * Finds the farthest vertex along a direction without looking at all vertices. The directions are
 * split into the cells of a grid on the six faces of a cube, and each cell has a list of the
 * vertices that may win there. The constructor halves each face down to single cells, and Select
 * thins out the candidates at every step. The lists lie one after another in vertices_, with a
 * start and a size per cell. FindSupport then picks the cell and scans its list. The lists reflect
 * the positions at construction, so moved vertices need a new map.
 */
#include "Shapes/VEQDynSupportCubeMap.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace {

constexpr int nbSamples = 3;  // along the edge of a block

/// As many cells as vertices, within limits: then a list holds a few of them whatever the size of the mesh.
int ChooseResolution(std::size_t nbVertices) {
    // For 600 vertices this is sqrt(100) = 10, and 6 * 10 * 10 cells are 600 again. Up to 24
    // vertices give 2, and 98304 or more give 128.
    return static_cast<int>(std::clamp(std::sqrt(static_cast<double>(nbVertices) / 6.0), 2.0, 128.0));
}

}  // namespace

VEQDynSupportCubeMap::VEQDynSupportCubeMap(const VEQDynIPolySurface& surface, std::vector<int> vertices)
    : surface_(surface), resolution_(ChooseResolution(vertices.size())) {
    // Select relies on this: with finite positions only, every sample finds a farthest vertex, and
    // no rival keeps the index -1.
    std::erase_if(vertices, [&](int i) { return !std::isfinite(surface_.GetPosition(i).SquareNorm()); });
    const std::size_t nbCells = 6 * static_cast<std::size_t>(resolution_) * static_cast<std::size_t>(resolution_);
    cellStarts_.resize(nbCells);
    cellSizes_.resize(nbCells);
    // All sizes are zero by now and vertices_ is empty, so FindSupport answers -1.
    if (vertices.empty()) return;
    for (int face = 0; face < 6; ++face)
        Fill({face, 0, resolution_, 0, resolution_}, vertices);
    vertices_.shrink_to_fit();
}

VEQTYV3Vector VEQDynSupportCubeMap::GetDirection(int face, double i, double j) const {
    const int axis = face / 2;
    VEQTYV3Vector direction;
    // Even faces look along the positive axis, odd ones along the negative. Face 3 is -y, with i
    // running along z and j along x. Both may be fractions of a cell; 0 maps to -1 and resolution_
    // to 1. The result is not of unit length, which does no harm where reaches along the same
    // direction are compared.
    direction[axis] = face % 2 ? -1.0 : 1.0;
    direction[(axis + 1) % 3] = 2.0 * i / resolution_ - 1.0;
    direction[(axis + 2) % 3] = 2.0 * j / resolution_ - 1.0;
    return direction;
}

void VEQDynSupportCubeMap::Fill(const Block& block, std::span<const int> parentCandidates) {
    // Halves of the block only see the survivors of the whole, so the lists shrink on the way
    // down. They never become empty, since Select keeps its rivals.
    const std::vector<int> candidates = Select(block, parentCandidates);
    const int height = block.iEnd - block.i, width = block.jEnd - block.j;
    if (height == 1 && width == 1) {
        // FindSupport computes the same index, so both must change together. With resolution 4,
        // face 1, i = 2 and j = 3 give (1 * 4 + 2) * 4 + 3 = 27.
        const auto cell = static_cast<std::size_t>((block.face * resolution_ + block.i) * resolution_ + block.j);
        cellStarts_[cell] = static_cast<int>(vertices_.size());
        cellSizes_[cell] = static_cast<int>(candidates.size());
        vertices_.insert(vertices_.end(), candidates.begin(), candidates.end());
        return;
    }
    Block first = block, second = block;
    // Splitting the longer side, which is at least 2 here, leaves neither half empty. A side of 5
    // becomes 2 and 3.
    if (height >= width)
        first.iEnd = second.i = block.i + height / 2;
    else
        first.jEnd = second.j = block.j + width / 2;
    Fill(first, candidates);
    Fill(second, candidates);
}

/// Drops the vertices that a single other one beats in all directions of the block. How far a vertex lies along a
/// direction is linear in the place on the cube's face, so one that is no better at the four corners is no better
/// anywhere between them. The farthest vertices along a grid of samples do the beating; they stay themselves.
std::vector<int> VEQDynSupportCubeMap::Select(const Block& block, std::span<const int> candidates) const {
    struct Rival {
        int vertex = -1;
        std::array<double, 4> atCorners;
    };
    std::array<VEQTYV3Vector, nbSamples * nbSamples> samples;
    std::array<double, nbSamples * nbSamples> farthest;
    std::array<Rival, nbSamples * nbSamples> rivals;
    for (int k = 0; k < nbSamples * nbSamples; ++k) {
        // The samples include the edges of the block: u and v take the values 0, 0.5 and 1, so k =
        // 5 has u = 0.5 and v = 1.
        const double u = (k / nbSamples) / (nbSamples - 1.0), v = (k % nbSamples) / (nbSamples - 1.0);
        samples[k] =
            GetDirection(block.face, block.i + u * (block.iEnd - block.i), block.j + v * (block.jEnd - block.j));
        farthest[k] = -std::numeric_limits<double>::infinity();
    }
    for (const int vertex : candidates) {
        const VEQTYV3Vector p = surface_.GetPosition(vertex);
        for (std::size_t k = 0; k < samples.size(); ++k) {
            if (const double reach = Dot(p, samples[k]); reach > farthest[k]) {
                farthest[k] = reach;
                rivals[k].vertex = vertex;
            }
        }
    }
    // These are samples 0, 2, 6 and 8.
    const std::array corners{samples[0], samples[nbSamples - 1], samples[nbSamples * (nbSamples - 1)], samples.back()};
    const auto reachAtCorners = [&](int vertex) {
        const VEQTYV3Vector p = surface_.GetPosition(vertex);
        return std::array{Dot(p, corners[0]), Dot(p, corners[1]), Dot(p, corners[2]), Dot(p, corners[3])};
    };
    for (Rival& rival : rivals)
        rival.atCorners = reachAtCorners(rival.vertex);

    std::vector<int> selected;
    for (const int vertex : candidates) {
        const std::array<double, 4> reach = reachAtCorners(vertex);
        const bool isBeaten = std::any_of(rivals.begin(), rivals.end(), [&](const Rival& rival) {
            return rival.atCorners[0] >= reach[0] && rival.atCorners[1] >= reach[1] && rival.atCorners[2] >= reach[2] &&
                   rival.atCorners[3] >= reach[3];
        });
        // A rival passes the test against itself, so without this exception none would survive.
        // Another vertex at the same place as a rival is dropped.
        if (!isBeaten || std::any_of(rivals.begin(), rivals.end(), [&](const Rival& r) { return r.vertex == vertex; }))
            selected.push_back(vertex);
    }
    return selected;
}

int VEQDynSupportCubeMap::FindSupport(const VEQTYV3Vector& direction) const {
    const double x = std::abs(direction.x), y = std::abs(direction.y), z = std::abs(direction.z);
    // The largest component selects the pair of faces; ties go to the earlier axis.
    const int axis = y > x ? (z > y ? 2 : 1) : (z > x ? 2 : 0);
    const double scale = std::abs(direction[axis]);
    if (!(scale > 0.0) || vertices_.empty()) return -1;
    const auto toCell = [&](double component) {  // the order of the arguments also catches a NaN
        // With resolution 4, the direction (2, 1, -2) has scale 2 on face 0. Its y gives (0.5 + 1)
        // * 0.5 * 4 = 3 and its z gives 0. A ratio of 1 would give 4, which the upper limit turns
        // into the last cell, 3.
        return static_cast<int>(
            std::min(resolution_ - 1.0, std::max(0.0, (component / scale + 1.0) * 0.5 * resolution_)));
    };
    const int face = 2 * axis + (direction[axis] < 0.0 ? 1 : 0);
    const auto cell = static_cast<std::size_t>((face * resolution_ + toCell(direction[(axis + 1) % 3])) * resolution_ +
                                               toCell(direction[(axis + 2) % 3]));
    int best = -1;
    double farthest = -std::numeric_limits<double>::infinity();
    for (int k = cellStarts_[cell]; k < cellStarts_[cell] + cellSizes_[cell]; ++k) {
        const int vertex = vertices_[static_cast<std::size_t>(k)];
        // The length of the direction scales all reaches alike, so it need not be 1. The first of
        // equal vertices wins.
        if (const double reach = Dot(surface_.GetPosition(vertex), direction); reach > farthest) {
            farthest = reach;
            best = vertex;
        }
    }
    return best;
}

double VEQDynSupportCubeMap::GetAverageEfficiency() const {
    // Mean length of a list, and so the mean number of vertices a query scans if all cells are
    // asked equally often.
    return static_cast<double>(vertices_.size()) / static_cast<double>(cellSizes_.size());
}
