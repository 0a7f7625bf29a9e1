#include "Shapes/Meshes/VEQDynSupportCubeMap.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>

namespace {

/// Some four cells for each vertex: then a list holds a few of them whatever the size of the mesh. A power of 2 puts
/// the coordinate axes, along which flat faces mostly look, on corners of cells, where no list takes a whole face.
int ChooseResolution(std::size_t nbVertices) {
    const auto resolution = static_cast<unsigned>(std::sqrt(4.0 * static_cast<double>(nbVertices) / 6.0));
    return static_cast<int>(std::clamp(std::bit_ceil(resolution), 2U, 128U));
}

}  // namespace

VEQDynSupportCubeMap::VEQDynSupportCubeMap(const VEQDynIPolySurface& surface, std::span<const int> vertices)
    : surface_(surface),
      resolution_(ChooseResolution(vertices.size())),
      cells_(surface.GetMemAllocator()),
      vertices_(surface.GetMemAllocator()) {
    cells_.resize(6 * static_cast<std::size_t>(resolution_) * resolution_);
    if (vertices.empty()) return;
    Work work{{vertices.begin(), vertices.end()}, {}};
    for (int face = 0; face < 6; ++face)
        Fill({face, 0, 0, resolution_}, 0, work);
    vertices_.shrink_to_fit();
}

/// From the candidates of the block around it, which begin at `first`.
void VEQDynSupportCubeMap::Fill(const Block& block, std::size_t first, Work& work) {
    const std::size_t begin = work.candidates.size();
    Select(block, first, work);
    if (block.size == 1) {
        const std::size_t cell = (block.face * resolution_ + block.i) * resolution_ + block.j;
        cells_[cell] = {static_cast<int>(vertices_.size()), static_cast<int>(work.candidates.size() - begin)};
        vertices_.insert(vertices_.end(), work.candidates.begin() + begin, work.candidates.end());
    } else {
        const int half = block.size / 2;
        for (const int i : {block.i, block.i + half}) {
            for (const int j : {block.j, block.j + half})
                Fill({block.face, i, j, half}, begin, work);
        }
    }
    work.candidates.resize(begin);
}

bool VEQDynSupportCubeMap::IsNowhereFarther(const Reach& a, const Reach& b) {
    return a[0] <= b[0] && a[1] <= b[1] && a[2] <= b[2] && a[3] <= b[3];
}

/// Adds the candidates from `first` on once more, without those that a single other one beats in all directions of the
/// block. How far a vertex lies along a direction is linear in the place on the cube's face, so one that is no better
/// at the four corners is no better anywhere between them. The farthest vertices at 3 x 3 places of the block do the
/// beating; they stay themselves.
void VEQDynSupportCubeMap::Select(const Block& block, std::size_t first, Work& work) const {
    const int axis = block.face / 2;
    const auto getDirection = [&](int i, int j) {
        VEQTYV3Vector direction;
        direction[axis] = block.face % 2 ? -1.0 : 1.0;
        direction[(axis + 1) % 3] = 2.0 * i / resolution_ - 1.0;
        direction[(axis + 2) % 3] = 2.0 * j / resolution_ - 1.0;
        return direction;
    };
    const int iEnd = block.i + block.size, jEnd = block.j + block.size;
    const VEQTYV3Vector corners[4] = {getDirection(block.i, block.j), getDirection(block.i, jEnd),
                                      getDirection(iEnd, block.j), getDirection(iEnd, jEnd)};

    struct Rival {
        double reach = -std::numeric_limits<double>::infinity();
        std::size_t index = 0;  // in the list of candidates
    };
    std::array<Rival, 9> rivals;
    const std::size_t nbCandidates = work.candidates.size() - first;
    std::vector<Reach>& reaches = work.reaches;
    reaches.resize(nbCandidates);
    for (std::size_t k = 0; k < nbCandidates; ++k) {
        const VEQTYV3Vector p = surface_.GetPosition(work.candidates[first + k]);
        const Reach r{Dot(p, corners[0]), Dot(p, corners[1]), Dot(p, corners[2]), Dot(p, corners[3])};
        const double atPlaces[9] = {r[0] + r[3], 2 * r[0],    2 * r[1],    2 * r[2],   2 * r[3],
                                    r[0] + r[1], r[0] + r[2], r[1] + r[3], r[2] + r[3]};
        for (std::size_t m = 0; m < rivals.size(); ++m) {
            if (atPlaces[m] > rivals[m].reach) rivals[m] = {atPlaces[m], k};
        }
        reaches[k] = r;
    }

    for (std::size_t k = 0; k < nbCandidates; ++k) {
        const bool isBeaten = std::any_of(rivals.begin(), rivals.end(), [&](const Rival& rival) {
            return IsNowhereFarther(reaches[k], reaches[rival.index]);
        });
        const auto isItself = [&](const Rival& rival) { return rival.index == k; };
        if (!isBeaten || std::any_of(rivals.begin(), rivals.end(), isItself))
            work.candidates.push_back(work.candidates[first + k]);
    }
}

int VEQDynSupportCubeMap::FindSupport(const VEQTYV3Vector& direction) const {
    const double x = std::abs(direction.x), y = std::abs(direction.y), z = std::abs(direction.z);
    const int axis = y > x ? (z > y ? 2 : 1) : (z > x ? 2 : 0);
    const double scale = std::abs(direction[axis]);
    if (!(scale > 0.0) || vertices_.empty()) return -1;
    const auto toCell = [&](double component) {  // the order of the arguments also catches a NaN
        const double place = (component / scale + 1.0) * 0.5 * resolution_;
        return static_cast<int>(std::min(resolution_ - 1.0, std::max(0.0, place)));
    };
    const int face = 2 * axis + (direction[axis] < 0.0 ? 1 : 0);
    const std::size_t cell =
        (face * resolution_ + toCell(direction[(axis + 1) % 3])) * resolution_ + toCell(direction[(axis + 2) % 3]);
    int best = -1;
    double farthest = -std::numeric_limits<double>::infinity();
    for (const int vertex : std::span(vertices_).subspan(cells_[cell].first, cells_[cell].nb)) {
        const double reach = Dot(surface_.GetPosition(vertex), direction);
        best = reach > farthest ? vertex : best;  // nobody can foresee which one it is: no branch
        farthest = std::max(farthest, reach);
    }
    return best;
}

double VEQDynSupportCubeMap::GetAverageEfficiency() const {
    return static_cast<double>(vertices_.size()) / static_cast<double>(cells_.size());
}
