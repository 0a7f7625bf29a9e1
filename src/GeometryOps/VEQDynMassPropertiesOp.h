#pragma once

#include "GeometryOps/VEQDynPolyMeshOp.h"
#include "Support/VEQTYVQuaternion.h"

class VEQDynShape;
class VEQDynSubMesh;

/// Mass, centre of mass and principal moments of inertia of a solid of uniform density.
///
/// Works for spheres, boxes, cylinders, capsules, sphere sets (overlaps count twice), meshes and compounds of these.
/// Open meshes are something between a thin plate and a full bowl.
class VEQDynMassPropertiesOp final : public VEQDynPolyMeshOp {
public:
    VEQDynMassPropertiesOp(VEQMemAllocator& allocator, const VEQDynShape* shape, double density)
        : VEQDynPolyMeshOp(allocator), shape_(shape), density_(density) {}

    const VEQDynShape* GetShape() const { return shape_; }
    void SetShape(const VEQDynShape* shape) { shape_ = shape; }
    double GetDensity() const { return density_; }
    void SetDensity(double density) { density_ = density; }
    /// Measures only a part of the mesh: the solid between its triangles and the centre of the mesh's box. False, and
    /// the whole is measured, for anything but a sub-mesh of the operator's shape.
    bool SetVirtualShape(const VEQDynShape* subMesh);

    double GetVolume() const { return volume_; }
    double GetMass() const { return density_ * volume_; }
    /// In the shape's frame.
    const VEQTYV3Point& GetCenterOfMass() const { return centre_; }
    /// Moments about the principal axes through the centre of mass, and the rotation of these axes.
    void GetInertia(VEQTYV3Vector& moments, VEQTYVQuaternion& axes) const {
        moments = moments_ * density_;
        axes = axes_;
    }

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_MassProperties; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;

private:
    TYVDynHRESULT Compute() override;

    const VEQDynShape* shape_;
    const VEQDynSubMesh* restriction_ = nullptr;
    double density_;

    // Results for density 1.
    double volume_ = 0.0;
    VEQTYV3Point centre_;
    VEQTYV3Vector moments_;
    VEQTYVQuaternion axes_;
};
