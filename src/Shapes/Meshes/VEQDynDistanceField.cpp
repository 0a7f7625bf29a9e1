#include "Shapes/Meshes/VEQDynDistanceField.h"

#include <omp.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "Shapes/Meshes/VEQDynMesh.h"
#include "Support/EnvironmentVariables.h"
#include "Support/PrintOut.h"
#include "Support/ReplaceFile.h"
#include "Support/ThreadTeam.h"

static_assert(std::endian::native == std::endian::little, "distance fields are stored in little-endian order");

namespace {

/// Covers an interval and a margin around it. Returns how many grid points that takes.
double Cover(double min, double max, double cellSize, double& gridMin, double& gridMax) {
    constexpr double relativeMargin = 0.1F;
    constexpr double smallestRest = 1e-6;  // part of a cell that may stay uncovered at the end
    const double margin = max > min ? (max - min) * relativeMargin : cellSize;
    gridMin = min - margin;
    gridMax = max + margin;
    return std::floor((gridMax - gridMin) / cellSize - smallestRest) + 2.0;
}

}  // namespace

TYVDynHRESULT VEQDynDistanceField::Compute(const VEQDynMesh& mesh, double cellSize) {
    VEQTYV3Vector min, max;
    mesh.GetLocalAABB(min, max);
    if (!(cellSize > 0.0) || mesh.GetNbTriangles() == 0 || !std::isfinite((max - min).SquareNorm()) || max.x < min.x)
        return TYVDynFailure;

    VEQDynDistanceField field(values_.get_allocator());
    field.cellSize_ = cellSize;
    double nbPoints[3], nbValues = 1.0;
    for (int i = 0; i < 3; ++i) {
        nbPoints[i] = Cover(min[i], max[i], cellSize, field.axes_[i].min, field.axes_[i].max);
        if (!(nbPoints[i] <= INT32_MAX)) return TYVDynFailure;
        nbValues *= nbPoints[i];
    }
    if (nbValues > static_cast<double>(field.values_.max_size())) return TYVDynFailure;
    // The values first: where cells are far too small, there is no memory for them, and nothing has been written yet.
    const std::size_t slabSize = static_cast<std::size_t>(nbPoints[1]) * static_cast<std::size_t>(nbPoints[2]);
    field.values_.resize(static_cast<std::size_t>(nbPoints[0]) * slabSize);
    for (int i = 0; i < 3; ++i) {
        for (int k = 0; k < nbPoints[i]; ++k)
            field.axes_[i].coordinates.push_back(field.axes_[i].min + k * cellSize);
    }

    mesh.PrepareSearches();
    PrintOut("\n = DF Computation = \n");
    const auto& [x, y, z] = field.axes_;
    ThreadTeam(omp_get_max_threads()).Run(std::ssize(x.coordinates), 1, [&](int i, int) {
        double* value = field.values_.data() + i * slabSize;
        for (const double py : y.coordinates) {
            for (const double pz : z.coordinates)
                *value++ = mesh.ComputeClosestPoint({x.coordinates[i], py, pz});
        }
    });
    PrintOut("Done !\n");
    *this = std::move(field);

    if (const char* path = std::getenv(Listed("VEQDynSaveDistanceField"))) {
        PrintOut("Saving in %s...\n", path);
        Save(path);
    }
    return TYVDynSuccess;
}

bool VEQDynDistanceField::FindCell(const VEQTYV3Vector& p, Cell& cell) const {
    if (values_.empty()) return false;
    for (int i = 0; i < 3; ++i) {
        const std::vector<double>& x = axes_[i].coordinates;
        if (!(p[i] >= x.front() && p[i] < x.back())) return false;  // also when it is not a number
        const double place = (p[i] - x.front()) / cellSize_;
        const std::size_t lastCell = x.size() - 2;
        cell.index[i] = std::min(static_cast<std::size_t>(std::min(place, static_cast<double>(lastCell))), lastCell);
        cell.fraction[i] = (p[i] - x[cell.index[i]]) / cellSize_;
    }
    return true;
}

double VEQDynDistanceField::GetDistance(const VEQTYV3Vector& p) const {
    Cell cell;
    if (!FindCell(p, cell)) return farAway;
    const auto [i, j, k] = cell.index;
    const auto [u, v, w] = cell.fraction;
    const auto blend = [](double a, double b, double t) { return (1.0 - t) * a + t * b; };
    const auto alongZ = [&](std::size_t a, std::size_t b) {
        return blend(GetValue(a, b, k), GetValue(a, b, k + 1), w);
    };
    const auto alongY = [&](std::size_t a) { return blend(alongZ(a, j), alongZ(a, j + 1), v); };
    return blend(alongY(i), alongY(i + 1), u);
}

VEQTYV3Vector VEQDynDistanceField::GetGradient(const VEQTYV3Vector& p) const {
    Cell cell;
    if (!FindCell(p, cell)) return {0, 0, 1};
    VEQTYV3Vector gradient;
    for (int axis = 0; axis < 3; ++axis) {
        // Difference between opposite faces of the cell, each face interpolated at the point.
        for (int corner = 0; corner < 8; ++corner) {
            double weight = 1.0;
            std::size_t index[3];
            for (int i = 0; i < 3; ++i) {
                const bool isUpper = corner >> i & 1;
                index[i] = cell.index[i] + (isUpper ? 1 : 0);
                if (i == axis)
                    weight *= isUpper ? 1.0 : -1.0;
                else
                    weight *= isUpper ? cell.fraction[i] : 1.0 - cell.fraction[i];
            }
            gradient[axis] += weight * GetValue(index[0], index[1], index[2]);
        }
    }
    gradient.Normalize();
    return gradient;
}

// The file: size of a number in bytes (1 byte), spacing, least and greatest x, y and z of the box, numbers of grid
// points (32 bits each), their coordinates along x, y and z, and the values.

TYVDynHRESULT VEQDynDistanceField::Save(const char* path) const {
    PrintOut("\n\nSave in %s\n", path);
    std::string content;
    const auto write = [&](const auto* data, std::size_t count) {
        content.append(reinterpret_cast<const char*>(data), count * sizeof *data);
    };
    const std::uint8_t numberSize = sizeof(double);
    write(&numberSize, 1);
    write(&cellSize_, 1);
    for (const Axis& axis : axes_) {
        write(&axis.min, 1);
        write(&axis.max, 1);
    }
    for (const Axis& axis : axes_) {
        const auto count = static_cast<std::int32_t>(axis.coordinates.size());
        write(&count, 1);
    }
    for (const Axis& axis : axes_)
        write(axis.coordinates.data(), axis.coordinates.size());
    write(values_.data(), values_.size());
    return ReplaceFile(path, content) ? TYVDynSuccess : TYVDynFailure;
}

bool VEQDynDistanceField::IsRegular() const {
    const double rounding = 1e-3 * cellSize_;
    const auto isEven = [&](const Axis& axis) {
        for (std::size_t i = 0; i < axis.coordinates.size(); ++i) {
            const double place = axis.coordinates.front() + static_cast<double>(i) * cellSize_;
            if (!(std::abs(axis.coordinates[i] - place) <= rounding)) return false;
        }
        return true;
    };
    return std::all_of(axes_, axes_ + 3, isEven) &&
           std::ranges::all_of(values_, [](double value) { return std::isfinite(value); });
}

/// Distances of neighbours differ by no more than the way between them, but for open surfaces and such as meet others,
/// where the nearest side may change: there the mesh tells.
bool VEQDynDistanceField::IsSteady(const VEQDynMesh& mesh) const {
    constexpr double rounding = 1e-3;
    const int n[] = {static_cast<int>(axes_[0].coordinates.size()), static_cast<int>(axes_[1].coordinates.size()),
                     static_cast<int>(axes_[2].coordinates.size())};
    const auto isRight = [&](const std::array<int, 3>& at) {
        const VEQTYV3Vector point(axes_[0].coordinates[at[0]], axes_[1].coordinates[at[1]],
                                  axes_[2].coordinates[at[2]]);
        return std::abs(mesh.ComputeClosestPoint(point) - GetValue(at[0], at[1], at[2])) <= 0.5 * cellSize_;
    };
    for (std::array<int, 3> at{}; at[0] < n[0]; ++at[0]) {
        for (at[1] = 0; at[1] < n[1]; ++at[1]) {
            for (at[2] = 0; at[2] < n[2]; ++at[2]) {
                for (int axis = 0; axis < 3; ++axis) {
                    std::array<int, 3> next = at;
                    if (++next[axis] == n[axis]) continue;
                    const double change = GetValue(next[0], next[1], next[2]) - GetValue(at[0], at[1], at[2]);
                    if (std::abs(change) <= (1.0 + rounding) * cellSize_) continue;
                    if (!isRight(at) || !isRight(next)) return false;
                }
            }
        }
    }
    return true;
}

/// At some grid points: where the distance is the same to within a part of a cell, so is the surface.
bool VEQDynDistanceField::BelongsTo(const VEQDynMesh& mesh) const {
    constexpr std::size_t nbLooks = 5;  // along each axis
    const auto& [x, y, z] = axes_;
    const auto choose = [](const Axis& axis, std::size_t look) {
        return look * (axis.coordinates.size() - 1) / (nbLooks - 1);
    };
    for (std::size_t look = 0; look < nbLooks * nbLooks * nbLooks; ++look) {
        const std::size_t i = choose(x, look / (nbLooks * nbLooks)), j = choose(y, look / nbLooks % nbLooks),
                          k = choose(z, look % nbLooks);
        const double distance = mesh.ComputeClosestPoint({x.coordinates[i], y.coordinates[j], z.coordinates[k]});
        if (!(std::abs(std::abs(distance) - std::abs(GetValue(i, j, k))) <= 0.5 * cellSize_)) return false;
    }
    return true;
}

TYVDynHRESULT VEQDynDistanceField::Load(const char* path, const VEQDynMesh& mesh) {
    PrintOut("\n\nLoad from %s\n", path);
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    const auto fileSize = static_cast<double>(file.tellg());
    file.seekg(0);
    const auto read = [&](auto* data, std::size_t count) {
        file.read(reinterpret_cast<char*>(data), static_cast<std::streamsize>(count * sizeof *data));
    };
    std::uint8_t numberSize = 0;
    read(&numberSize, 1);
    if (file && numberSize != sizeof(double)) {
        PrintOut("Error loading %s file : floating point format invalid.\n", path);
        return TYVDynFailure;
    }

    VEQDynDistanceField field(values_.get_allocator());
    std::int32_t counts[3];
    read(&field.cellSize_, 1);
    for (Axis& axis : field.axes_) {
        read(&axis.min, 1);
        read(&axis.max, 1);
    }
    read(counts, 3);
    if (!file || !(field.cellSize_ > 0.0) || std::any_of(counts, counts + 3, [](int n) { return n < 1; }))
        return TYVDynFailure;
    const double nbNumbers =
        double{1} * counts[0] * counts[1] * counts[2] + double{1} * counts[0] + counts[1] + counts[2];
    if (static_cast<double>(file.tellg()) + 8.0 * nbNumbers > fileSize) return TYVDynFailure;

    for (int i = 0; i < 3; ++i) {
        std::vector<double>& coordinates = field.axes_[i].coordinates;
        coordinates.resize(counts[i]);
        read(coordinates.data(), coordinates.size());
    }
    field.values_.resize(static_cast<std::size_t>(counts[0]) * counts[1] * counts[2]);
    read(field.values_.data(), field.values_.size());
    if (!file || !field.IsRegular() || !field.BelongsTo(mesh) || !field.IsSteady(mesh)) return TYVDynFailure;
    *this = std::move(field);
    return TYVDynSuccess;
}
