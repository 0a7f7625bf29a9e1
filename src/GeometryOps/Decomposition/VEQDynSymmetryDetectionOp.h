#pragma once

#include <vector>

#include "GeometryOps/VEQDynPolyMeshOp.h"
#include "Support/VEQTYV3Vector.h"

class VEQDynMesh;

/// Motion or reflection that brings a mesh onto itself.
struct VEQDynSymmetry {
    enum Kind : int {
        HalfTurn = 1,     ///< by 180° about an axis
        QuarterTurn = 2,  ///< by 90° about an axis
        Mirror = 3,       ///< at a plane
    };

    Kind kind;
    VEQTYV3Vector point;
    VEQTYV3Vector direction;  // unit length: of the axis, or normal to the mirror

    VEQTYV3Vector Apply(const VEQTYV3Vector& p) const;
};

/// Finds symmetries about the principal axes of inertia through the centre of mass. A symmetry holds when the image of
/// every vertex lies on the surface, within the tolerance. Bodies with equal principal moments, such as a cube, have
/// more symmetries than this can see.
class VEQDynSymmetryDetectionOp final : public VEQDynPolyMeshOp {
public:
    enum Tests : int { Mirrors = 1, HalfTurns = 2, QuarterTurns = 4 };

    VEQDynSymmetryDetectionOp(VEQMemAllocator& allocator, const VEQDynMesh& mesh)
        : VEQDynPolyMeshOp(allocator), mesh_(mesh) {}

    /// A sum of `Tests`, none at first.
    void SetTests(int tests) { tests_ = tests; }
    void SetTolerance(double tolerance) { tolerance_ = tolerance; }

    /// Axes come before mirrors, each in the order of their principal moments.
    const std::vector<VEQDynSymmetry>& GetSymmetries() const { return symmetries_; }
    /// That of the last run: at least 1e-5 of the mesh's diameter.
    double GetEffectiveTolerance() const { return effectiveTolerance_; }

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_SymmetryDetection; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;

private:
    /// Succeeds, with no symmetry, for a mesh without mass.
    TYVDynHRESULT Compute() override;
    double MeasureGap(const VEQTYV3Vector& point) const;
    bool Holds(const VEQDynSymmetry& symmetry) const;

    const VEQDynMesh& mesh_;
    int tests_ = 0;
    double tolerance_ = 0.0;
    double effectiveTolerance_ = 0.0;
    std::vector<VEQDynSymmetry> symmetries_;
};
