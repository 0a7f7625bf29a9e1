#pragma once

#include <vector>

#include <TYVDynamics/TYVDynHRESULT.h>

#include "Frame/Memory/ModelArray.h"
#include "Support/VEQTYV3Vector.h"

class VEQDynMesh;

/// Signed distance from a mesh, sampled on a regular grid around it and interpolated between the grid points.
/// Points are in the mesh frame. May take much memory: make and load it within `DoOrGiveUp`.
class VEQDynDistanceField {
public:
    explicit VEQDynDistanceField(ModelMemory<double> memory = {}) : values_(memory) {}

    /// Samples the distance at every grid point, on as many threads as the OpenMP runtime allows. Fails, and leaves the
    /// field as it was, when the spacing is not positive, and for a mesh without triangles.
    TYVDynHRESULT Compute(const VEQDynMesh& mesh, double cellSize);

    /// Outside the grid, where nothing is known.
    static constexpr double farAway = 1e9;
    double GetDistance(const VEQTYV3Vector& p) const;
    /// Unit direction in which the distance grows; z outside the grid.
    VEQTYV3Vector GetGradient(const VEQTYV3Vector& p) const;

    TYVDynHRESULT Save(const char* path) const;
    /// Fails, and leaves the field as it was, for a file that can't be read, is damaged or belongs to another mesh.
    TYVDynHRESULT Load(const char* path, const VEQDynMesh& mesh);

private:
    struct Axis {
        double min = 0.0, max = 0.0;
        std::vector<double> coordinates;
    };
    /// Grid cell that holds a point and the place of the point in it, 0 to 1 along each axis.
    struct Cell {
        std::size_t index[3];
        double fraction[3];
    };
    bool IsRegular() const;
    bool BelongsTo(const VEQDynMesh& mesh) const;
    bool IsSteady(const VEQDynMesh& mesh) const;
    bool FindCell(const VEQTYV3Vector& p, Cell& cell) const;
    double GetValue(std::size_t i, std::size_t j, std::size_t k) const {
        return values_[(i * axes_[1].coordinates.size() + j) * axes_[2].coordinates.size() + k];
    }

    double cellSize_ = 0.0;
    Axis axes_[3];
    ModelArray<double> values_;  // x outermost, z innermost
};
