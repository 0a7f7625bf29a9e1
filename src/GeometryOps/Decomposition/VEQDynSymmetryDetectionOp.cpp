/*
 * Tests whether half turns, quarter turns and reflections about the principal axes of inertia
 * bring a mesh onto itself. `Compute` takes centre and axes from the mass properties, and `Holds`
 * moves the vertices with `VEQDynSymmetry::Apply` and compares their distance from the surface,
 * found by `MeasureGap`, with the effective tolerance. That tolerance therefore has to be set
 * before the first test.
 */
#include "GeometryOps/Decomposition/VEQDynSymmetryDetectionOp.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "GeometryOps/VEQDynMassPropertiesOp.h"
#include "GeometryOps/VEQDynOperatorRecorder.h"
#include "Shapes/Meshes/MeshClosestPoint.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/Queries/VEQDynBoxTree.h"

VEQTYV3Vector VEQDynSymmetry::Apply(const VEQTYV3Vector& p) const {
    // Splits the arm into a part along the direction and the rest, which needs a direction of unit
    // length. About the z axis through the origin, (1, 0, 2) goes to (−1, 0, 2) by a half turn and
    // to (0, 1, 2) by a quarter turn; the mirror gives (1, 0, −2).
    const VEQTYV3Vector arm = p - point, along = direction * Dot(arm, direction);
    switch (kind) {
        case HalfTurn:
            return point + 2.0 * along - arm;
        case QuarterTurn:
            return point + along + Cross(direction, arm);
        case Mirror:
            return p - 2.0 * along;
    }
    return p;
}

TYVDynHRESULT VEQDynSymmetryDetectionOp::Compute() {
    symmetries_.clear();
    // A diameter of 200 gives at least 0.002, however small the tolerance that was set.
    effectiveTolerance_ = std::max(1e-5 * mesh_.GetDiameter(), tolerance_);
    VEQDynMassPropertiesOp mass(allocator_, &mesh_, 1.0);
    if (mass.Run() != TYVDynSuccess) return TYVDynSuccess;
    VEQTYV3Vector moments;
    VEQTYVQuaternion frame;
    mass.GetInertia(moments, frame);
    const VEQTYV3Vector centre = mass.GetCenterOfMass();
    const VEQTYV3x3Matrix axes = frame.GetMatrix();
    int order[3] = {0, 1, 2};
    std::sort(order, order + 3, [&](int i, int j) { return moments[i] < moments[j]; });

    for (const int i : order) {
        if ((tests_ & (HalfTurns | QuarterTurns)) == 0) break;
        const VEQDynSymmetry halfTurn{VEQDynSymmetry::HalfTurn, centre, axes.GetColumn(i)};
        const VEQDynSymmetry quarterTurn{VEQDynSymmetry::QuarterTurn, centre, axes.GetColumn(i)};
        // Two quarter turns make a half turn, so an axis that fails here needs no second test. An
        // axis is listed once, as a quarter turn if that was asked for and holds.
        if (!Holds(halfTurn)) continue;
        if ((tests_ & QuarterTurns) != 0 && Holds(quarterTurn)) {
            symmetries_.push_back(quarterTurn);
        } else if ((tests_ & HalfTurns) != 0) {
            symmetries_.push_back(halfTurn);
        }
    }
    for (const int i : order) {
        const VEQDynSymmetry mirror{VEQDynSymmetry::Mirror, centre, axes.GetColumn(i)};
        if ((tests_ & Mirrors) != 0 && Holds(mirror)) symmetries_.push_back(mirror);
    }
    return TYVDynSuccess;
}

/// Distance from the surface, which a point in another shell has as well.
double VEQDynSymmetryDetectionOp::MeasureGap(const VEQTYV3Vector& point) const {
    const VEQDynBoxTree* tree = mesh_.GetBoxTree();
    if (!tree) return std::abs(mesh_.ComputeClosestPoint(point));
    ClosestPlace place(point);
    tree->VisitNear(point, std::numeric_limits<double>::infinity(),
                    [&](const VEQDynBoxTree::Triangle& triangle) { return place.Try(triangle.corners); });
    return std::sqrt(place.GetSquareDistance());
}

bool VEQDynSymmetryDetectionOp::Holds(const VEQDynSymmetry& symmetry) const {
    for (VEQDynPolySurfaceVertexCursor v(mesh_.GetPolyMesh()); !v.IsEnd(); v.Next()) {
        // Loose vertices belong to no triangle, so their images may lie off the surface and would
        // spoil a true symmetry.
        if (mesh_.HasAdjacency() && mesh_.GetTriangleNeighborsOfVertex(v.index).empty()) continue;
        const VEQTYV3Vector image = symmetry.Apply(mesh_.GetPolyMesh().GetPosition(v.index));
        // Negated so that a NaN counts as a miss.
        if (!(MeasureGap(image) <= effectiveTolerance_)) return false;
    }
    return true;
}

void VEQDynSymmetryDetectionOp::RecordInputs(VEQDynOperatorRecordWriter& writer) const {
    writer.Write(tests_);
    writer.Write(tolerance_);
    writer.Write(&mesh_);
}

void VEQDynSymmetryDetectionOp::RecordOutputs(VEQDynOperatorRecordWriter& writer) const {
    for (int i = 0; i < std::ssize(symmetries_); ++i) {
        const VEQDynSymmetry& symmetry = symmetries_[i];
        writer.Write(i);
        writer.Write(static_cast<int>(symmetry.kind));
        writer.Write(std::span(&symmetry.point.x, 3));
        writer.Write(std::span(&symmetry.direction.x, 3));
    }
    writer.Write(static_cast<int>(symmetries_.size()));
}
