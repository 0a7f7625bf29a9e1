#pragma once

#include "GeometryOps/VEQDynPolyMeshOp.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynHeightField;
class VEQDynMesh;

/// Measures how much of a body lies under water with waves: submerged volume, its centroid and the wetted surface. The
/// body is the inside of a closed, outward mesh; the water lies below a height field and nowhere beside it or under its
/// holes.
class VEQDynWetBodyCvxHflOp final : public VEQDynPolyMeshOp {
public:
    /// Both must outlive every run.
    VEQDynWetBodyCvxHflOp(VEQMemAllocator& allocator, const VEQDynMesh& mesh, const VEQDynHeightField& water)
        : VEQDynPolyMeshOp(allocator), mesh_(mesh), water_(water) {}

    /// Of the height field in the frame of the mesh.
    void SetFieldPlacement(const VEQTYVTransformation& placement) { placement_ = placement; }
    /// Whether sections through the body count as wetted where the field ends. At first they do not.
    void SetIncludeBorderWalls(bool include) { includesBorderWalls_ = include; }

    double GetSubmergedVolume() const { return submergedVolume_; }
    /// Centroid of the submerged volume in the frame of the mesh; the origin when there is none.
    const VEQTYV3Vector& GetCenterOfBuoyancy() const { return centerOfBuoyancy_; }
    /// Surface of the body under water. Sections through it where the water ends do not count, but for those at the
    /// border of the field if they are asked for.
    double GetWettedArea() const { return wettedArea_; }

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_WetBody; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;

private:
    TYVDynHRESULT Compute() override;

    const VEQDynMesh& mesh_;
    const VEQDynHeightField& water_;
    VEQTYVTransformation placement_;
    bool includesBorderWalls_ = false;

    double submergedVolume_ = 0.0;
    VEQTYV3Vector centerOfBuoyancy_;
    double wettedArea_ = 0.0;
};
