#pragma once

#include "GeometryOps/VEQDynPolyMeshOp.h"

class VEQDynCompound;
class VEQDynShape;

/// Prepares a compound for collisions: gives each part that has none, also those of compounds inside, a bounding shape,
/// and then one to the compound itself. Fails when a part already has one that is neither sphere nor box; parts done
/// before keep theirs.
class VEQDynCompoundImprovementOp final : public VEQDynPolyMeshOp {
public:
    VEQDynCompoundImprovementOp(VEQMemAllocator& allocator, VEQDynCompound& compound)
        : VEQDynPolyMeshOp(allocator), compound_(compound) {}

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_CompoundImprovement; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;

private:
    TYVDynHRESULT Compute() override;
    bool ImproveParts(const VEQDynCompound& compound);
    bool SetBoundingShape(VEQDynShape& shape);

    VEQDynCompound& compound_;
};
