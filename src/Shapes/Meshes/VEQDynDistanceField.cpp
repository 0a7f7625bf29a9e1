#include "Shapes/Meshes/VEQDynDistanceField.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <new>
#include <string>

#include "Shapes/Meshes/VEQDynMesh.h"
#include "Support/EnvironmentVariables.h"
#include "Support/PrintOut.h"
#include "Support/ReplaceFile.h"

static_assert(std::endian::native == std::endian::little, "distance fields are stored in little-endian order");

namespace {

/// Grid coordinates that cover an interval and a margin around it.
std::vector<double> MakeCoordinates(double min, double max, double cellSize, double& gridMin, double& gridMax) {
    constexpr double relativeMargin = 0.1F;
    constexpr double smallestRest = 1e-6;  // part of a cell that may stay uncovered at the end
    const double margin = max > min ? (max - min) * relativeMargin : cellSize;
    gridMin = min - margin;
    gridMax = max + margin;
    const double nbCells = (gridMax - gridMin) / cellSize;
    if (!(nbCells < INT32_MAX)) throw std::bad_alloc();
    std::vector<double> coordinates(static_cast<std::size_t>(nbCells - smallestRest) + 2);  // cut off, then counted on
    for (std::size_t i = 0; i < coordinates.size(); ++i)
        coordinates[i] = gridMin + static_cast<double>(i) * cellSize;
    return coordinates;
}

}  // namespace

TYVDynHRESULT VEQDynDistanceField::Compute(const VEQDynMesh& mesh, double cellSize) {
    VEQTYV3Vector min, max;
    mesh.GetLocalAABB(min, max);
    if (!(cellSize > 0.0) || mesh.GetNbTriangles() == 0 || !std::isfinite((max - min).SquareNorm()) || max.x < min.x)
        return TYVDynFailure;

    VEQDynDistanceField field(values_.get_allocator());
    field.cellSize_ = cellSize;
    double nbValues = 1.0;
    for (int i = 0; i < 3; ++i) {
        Axis& axis = field.axes_[i];
        axis.coordinates = MakeCoordinates(min[i], max[i], cellSize, axis.min, axis.max);
        nbValues *= static_cast<double>(axis.coordinates.size());
    }
    if (nbValues > static_cast<double>(field.values_.max_size())) return TYVDynFailure;
    const auto& [x, y, z] = field.axes_;
    const std::size_t slabSize = y.coordinates.size() * z.coordinates.size();
    field.values_.resize(x.coordinates.size() * slabSize);

    mesh.PrepareSearches();
    PrintOut("\n = DF Computation = \n");
    const int nbSlabs = x.coordinates.size();
#pragma omp parallel for schedule(static, 1)
    for (int i = 0; i < nbSlabs; ++i) {
        double* value = field.values_.data() + static_cast<std::size_t>(i) * slabSize;
        for (const double py : y.coordinates) {
            for (const double pz : z.coordinates)
                *value++ = mesh.ComputeClosestPoint({x.coordinates[i], py, pz});
        }
    }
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
    if (!file || !field.IsRegular() || !field.BelongsTo(mesh)) return TYVDynFailure;
    *this = std::move(field);
    return TYVDynSuccess;
}
