#include "GeometryOps/VEQDynWetBodyCvxHflOp.h"

#include <cmath>

#include "GeometryOps/CutPolygon.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/VEQDynHeightField.h"

// With w(x, y) the height of the water, the vertical field z − w has the divergence 1 and is zero on the water's
// surface. So its flux through the wet surface of the body is the submerged volume, and what closes that surface, the
// waterline's section and the vertical ones where the water ends, is never built (divergence theorem). The fields
// x (z − w), y (z − w) and (z² − w²)/2 give the first moments in the same way. In the same manner the section where the
// field ends has an area that its outline on the body tells: there z − w is the height of a strip between that and the
// water (Green's theorem).

namespace {

/// Adds up the fluxes through pieces of the surface. Moments are taken about a point near the body.
class Fluxes {
public:
    Fluxes(const VEQTYV3Vector& reference, const VEQDynHeightField& water) : reference_(reference), water_(water) {}

    /// For a piece under water of the height z = level + slope · p.
    void Add(const CutPolygon& piece, double level, const VEQTYV3Vector& slope) {
        for (int i = 2; i < piece.size; ++i) {
            const VEQTYV3Vector &a = piece.corners[0], &b = piece.corners[i - 1], &c = piece.corners[i];
            const VEQTYV3Vector normal = Cross(b - a, c - a) / 2.0;
            area += normal.Norm();
            for (const VEQTYV3Vector& middle : {(a + b) / 2.0, (b + c) / 2.0, (c + a) / 2.0}) {  // exact to degree 2
                const VEQTYV3Vector p = middle - reference_;
                const double w = level + Dot(slope, middle) - reference_.z, flux = (p.z - w) * normal.z / 3.0;
                volume += flux;
                moment += flux * VEQTYV3Vector(p.x, p.y, (p.z + w) / 2.0);
            }
        }
        for (int i = 0; i < piece.size; ++i) {
            const VEQTYV3Vector &from = piece.corners[i], &to = piece.corners[i + 1 < piece.size ? i + 1 : 0],
                                middle = (from + to) / 2.0;
            const double height = middle.z - level - Dot(slope, middle);
            borderArea += height * (GetSide(from.x, to.x, water_.GetHalfSizeX()) * (to.y - from.y) -
                                    GetSide(from.y, to.y, water_.GetHalfSizeY()) * (to.x - from.x));
        }
    }

    double area = 0.0, volume = 0.0, borderArea = 0.0;
    VEQTYV3Vector moment;

private:
    /// Of the field, on whose border an edge lies: −1 or 1; 0 for an edge within.
    static double GetSide(double from, double to, double border) {
        constexpr double rounding = 1e-12;
        const auto isOn = [&](double side) {
            return std::abs(from - side) <= rounding * border && std::abs(to - side) <= rounding * border;
        };
        return isOn(border) ? 1.0 : isOn(-border) ? -1.0 : 0.0;
    }

    VEQTYV3Vector reference_;
    const VEQDynHeightField& water_;
};

/// Cuts a piece of surface, given in the frame of the field, along the cells and at the water.
void AddWetParts(const VEQDynHeightField& water, CutPolygon piece, Fluxes& fluxes) {
    VEQDynAABB box;
    for (int i = 0; i < piece.size; ++i)
        box.Add(piece.corners[i]);
    if (box.IsEmpty() || box.min.z > water.GetMaxHeight()) return;
    int i0, i1, j0, j1;
    water.GetIndexRange(box.min.x, box.max.x, box.min.y, box.max.y, i0, i1, j0, j1);
    const double dx = water.GetCellSizeX(), dy = water.GetCellSizeY();

    CutPolygon beside, column, cell, half, wet;
    SplitPolygon(
        piece, [&](const VEQTYV3Vector& p) { return p.x + water.GetHalfSizeX(); }, beside, piece);
    SplitPolygon(
        piece, [&](const VEQTYV3Vector& p) { return p.y + water.GetHalfSizeY(); }, beside, piece);
    for (int i = i0; i < i1; ++i) {
        SplitPolygon(
            piece, [&](const VEQTYV3Vector& p) { return p.x - water.GetNode(i + 1, 0).x; }, column, piece);
        for (int j = j0; j < j1; ++j) {
            SplitPolygon(
                column, [&](const VEQTYV3Vector& p) { return p.y - water.GetNode(0, j + 1).y; }, cell, column);
            if (!water.IsCellDefined(i, j)) continue;
            const VEQTYV3Point corner = water.GetNode(i, j), opposite = water.GetNode(i + 1, j + 1);
            for (const bool isUpper : {true, false}) {
                if (isUpper) {
                    const auto getSide = [&](const VEQTYV3Vector& p) {
                        return (p.x - corner.x) * dy - (p.y - corner.y) * dx;
                    };
                    SplitPolygon(cell, getSide, half, cell);
                }
                const double third = isUpper ? water.GetHeight(i, j + 1) : water.GetHeight(i + 1, j);
                const VEQTYV3Vector slope((isUpper ? opposite.z - third : third - corner.z) / dx,
                                          (isUpper ? third - corner.z : opposite.z - third) / dy, 0.0);
                const double level = corner.z - Dot(slope, corner);
                const auto getHeight = [&](const VEQTYV3Vector& p) { return p.z - level - Dot(slope, p); };
                SplitPolygon(isUpper ? half : cell, getHeight, wet, beside);
                fluxes.Add(wet, level, slope);
            }
        }
    }
}

}  // namespace

TYVDynHRESULT VEQDynWetBodyCvxHflOp::Compute() {
    constexpr double volumeRounding = 1e-14;  // part of the cube around the mesh
    submergedVolume_ = wettedArea_ = 0.0;
    centerOfBuoyancy_ = {};
    if (mesh_.GetNbTriangles() == 0) return TYVDynFailure;

    const VEQTYVTransformation toField = placement_.Inverse();
    const VEQTYV3Point reference = toField * VEQTYV3Point(mesh_.GetBoxCentre());
    Fluxes fluxes(reference, water_);
    for (int t = mesh_.GetFirstTriangle(); t <= mesh_.GetLastTriangle(); ++t) {
        VEQTYV3Vector corners[3];
        if (mesh_.GetTriangleCorners(t, corners) != TYVDynSuccess) continue;
        CutPolygon triangle;
        for (const VEQTYV3Vector& corner : corners)
            triangle.Add(toField * VEQTYV3Point(corner));
        AddWetParts(water_, triangle, fluxes);
    }
    if (!std::isfinite(fluxes.volume + fluxes.area)) return TYVDynFailure;
    wettedArea_ = fluxes.area + (includesBorderWalls_ ? fluxes.borderArea : 0.0);
    if (std::abs(fluxes.volume) <= volumeRounding * std::pow(mesh_.GetDiameter(), 3)) return TYVDynSuccess;
    submergedVolume_ = fluxes.volume;
    centerOfBuoyancy_ = placement_ * VEQTYV3Point(reference + fluxes.moment / fluxes.volume);
    return TYVDynSuccess;
}

void VEQDynWetBodyCvxHflOp::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(&mesh_);
    writer.Write(&water_);
}

void VEQDynWetBodyCvxHflOp::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(wettedArea_);
    writer.Write(submergedVolume_);
    writer.Write({&centerOfBuoyancy_.x, 3});
}
