#pragma once

#include "Collision/CollisionOperators.h"
#include "Collision/VEQDynHashRecordCollisionDescription.h"
#include "Frame/Memory/VEQDynElementPool.h"

/// Keys from the addresses of the two shapes.
void VEQDynHashKeyCallBack_Default(VEQDynShape* const shapes[2], int keys[2]);

/// Tests many pairs of shapes, step after step, and remembers what it found for each. A pair that is still apart along
/// the old direction, or that has hardly moved, gets its answer from there.
///
/// For every pair and step: `SetShapes`, `SetPlacements`, `Run`, and read the description. Results are remembered for
/// as long as the proxy lives; the shapes must keep their form meanwhile, but may go. One thread at a time.
class VEQDynCollisionDetectionOpProxy final : public VEQDynPolyMeshOp {
public:
    using CollisionDescription = VEQDynHashRecordCollisionDescription::CollisionDescription;

    /// The callback, which may be null, spreads the pairs over the table of results.
    VEQDynCollisionDetectionOpProxy(VEQMemAllocator& allocator, int expectedPairs, VEQDynHashKeyCallBack callback,
                                    VEQDynCollisionDetectionOp::CollisionMode collisionMode,
                                    VEQDynCollisionDetectionOp::ProximityMode proximityMode);

    /// Fails for null and for a pair that no operator knows; there is nothing to run then.
    TYVDynHRESULT SetShapes(VEQDynShape* a, VEQDynShape* b);
    void SetPlacements(const VEQTYVTransformation& a, const VEQTYVTransformation& b) {
        placementA_ = a;
        placementB_ = b;
    }
    // For the pair in hand; negative for the usual values.
    double manifoldDepthRange = -1.0;  // contacts that lie this much less deep than the deepest one are left out
    double proximityTolerance = -1.0;

    /// Of the last run that succeeded.
    const CollisionDescription& GetDescription() const { return description_; }
    int GetNbRecords() const { return records_.GetCount(); }
    /// Takes over a result that was found elsewhere, in place of the one that the proxy has.
    TYVDynHRESULT AddCollisionDescription(const VEQDynHashRecordCollisionDescription& record);

    int GetOperatorType() const override { return VEQDynPolyMeshOpType_CollisionDetectionProxy; }
    void RecordInputs(VEQDynOperatorRecordWriter& writer) const override;
    void RecordOutputs(VEQDynOperatorRecordWriter& writer) const override;
    void PrintInfo() const override;

private:
    using Record = VEQDynHashRecordCollisionDescription;

    TYVDynHRESULT Compute() override;
    TYVDynHRESULT RunOperator(CollisionDescription& result);
    bool IsSameQuestion(const CollisionDescription& last) const;
    bool AreStillApart(const CollisionDescription& last);
    bool HaveHardlyMoved(const CollisionDescription& last, bool& hasBMovedMore) const;
    void CarryContactsAlong(const CollisionDescription& last, bool hasBMovedMore);

    const VEQDynShape& A() const { return *pair_.GetShapeA(); }
    const VEQDynShape& B() const { return *pair_.GetShapeB(); }

    int expectedPairs_;
    VEQDynHashKeyCallBack callback_;
    VEQDynCollisionDetectionOp::CollisionMode collisionMode_;
    VEQDynCollisionDetectionOp::ProximityMode proximityMode_;

    CollisionOperators operators_;
    VEQDynElementPool recordPool_;
    mutable VEQDynHashTable records_;  // walking through it moves its cursor

    VEQDynCollisionDetectionOp* operator_ = nullptr;  // null when there is no pair in hand
    Record pair_{nullptr, nullptr, nullptr};          // in hand, without a result
    VEQTYVTransformation placementA_;
    VEQTYVTransformation placementB_;
    CollisionDescription description_;
};
