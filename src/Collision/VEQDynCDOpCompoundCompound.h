#pragma once

#include <vector>

#include "Collision/VEQDynNarrowPhase.h"
#include "GeometryOps/VEQDynPolyMeshOp.h"

class VEQDynCompound;

/// A part of one compound and one of another, neither of them a compound itself.
struct VEQDynCDLeafPair {
    struct Leaf {
        const VEQDynShape* shape;
        int part;                        // its index in the compound that holds it
        VEQTYVTransformation placement;  // world
    };
    Leaf a, b;
};

/// Lists the parts of two compounds that may touch, for a caller that tests them itself: all but those whose bounding
/// shapes, or those of the compounds around them, are apart.
class VEQDynCDOpCompoundCompound final : public VEQDynPolyMeshOp {
public:
    /// Does not hold the compounds.
    VEQDynCDOpCompoundCompound(VEQMemAllocator& allocator, const VEQDynCompound& a, const VEQDynCompound& b);

    void SetPlacements(const VEQTYVTransformation& a, const VEQTYVTransformation& b) {
        a_.placement = a;
        b_.placement = b;
    }
    /// Of the last run, in the order of the parts, those of A first.
    const std::vector<VEQDynCDLeafPair>& GetLeafPairs() const { return pairs_; }

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_CompoundCompound; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;

private:
    using Leaf = VEQDynCDLeafPair::Leaf;

    TYVDynHRESULT Compute() override;
    void Collect(const Leaf& a, const Leaf& b);

    Leaf a_, b_;
    VEQDynNarrowPhase narrowPhase_;
    std::vector<VEQDynCDLeafPair> pairs_;
};
