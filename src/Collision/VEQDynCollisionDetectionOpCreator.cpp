/*
 * Chooses the operator class for an ordered pair of shapes. A table built at compile time holds
 * the special pairs, and `Get` falls back on more general operators where it has no entry. Each
 * class is represented by one `Creator`, whose address also serves to recognize the class.
 * Creating, resetting and the two queries all go through `Get`, so they agree on what suits a
 * pair.
 */
#include "Collision/VEQDynCollisionDetectionOpCreator.h"

#include <array>

#include "Collision/AnalyticPairs.h"
#include "Collision/VEQDynCDOpBoxBox2.h"
#include "Collision/VEQDynCDOpCanonicHeightField.h"
#include "Collision/VEQDynCDOpGJK.h"
#include "Collision/VEQDynCDOpMeshHeightField.h"
#include "Collision/VEQDynCDOpMeshPlane.h"
#include "Collision/VEQDynCDOpShapeMesh.h"

namespace {

using Operator = std::unique_ptr<VEQDynCollisionDetectionOp>;

/// Makes operators of one class, and knows them again.
struct Creator {
    Operator (*create)(VEQMemAllocator&, const VEQDynShape&, const VEQDynShape&);
    bool (*fits)(const VEQDynCollisionDetectionOp&);
};

template <class Op>
Operator Create(VEQMemAllocator& allocator, const VEQDynShape& a, const VEQDynShape& b) {
    return std::make_unique<Op>(allocator, a, b);
}

// An operator of a class derived from `Op` fits too.
template <class Op>
bool Fits(const VEQDynCollisionDetectionOp& op) {
    return dynamic_cast<const Op*>(&op) != nullptr;
}

// One object for each class, however many table entries point to it: `IsSearched` relies on that
// when it compares addresses.
template <class Op>
constexpr Creator creator{Create<Op>, Fits<Op>};

class CreatorTable {
public:
    constexpr CreatorTable() {
        Set(eSphere, eSphere, &creator<VEQDynCDOpSphereSphere>);
        Set(eSphere, ePlane, &creator<VEQDynCDOpSpherePlane>);
        Set(eSphere, eBox, &creator<VEQDynCDOpSphereBox>);
        Set(eSphere, eCapsule, &creator<VEQDynCDOpSphereCapsule>);
        Set(eSphere, eCylinder, &creator<VEQDynCDOpSphereCylinder>);
        Set(eBox, eBox, &creator<VEQDynCDOpBoxBox2>);
        Set(eBox, ePlane, &creator<VEQDynCDOpBoxPlane>);
        Set(eCapsule, ePlane, &creator<VEQDynCDOpCapsulePlane>);
        Set(eCylinder, ePlane, &creator<VEQDynCDOpCylinderPlane>);
        Set(eSphereSet, ePlane, &creator<VEQDynCDOpSpheresetPlane>);
        Set(eMesh, ePlane, &creator<VEQDynCDOpMeshPlane>);
        Set(eCapsule, eCapsule, &creator<VEQDynCDOpCapsuleCapsule>);
        Set(eSphere, eHeightField, &creator<VEQDynCDOpRoundHeightField>);
        Set(eCapsule, eHeightField, &creator<VEQDynCDOpRoundHeightField>);
        Set(eBox, eHeightField, &creator<VEQDynCDOpBoxHeightField>);
        Set(eMesh, eHeightField, &creator<VEQDynCDOpMeshHeightField>);
    }
    const Creator* Get(const VEQDynShape& a, const VEQDynShape& b) const {
        // The kinds index the table unchecked, so they must be below `eShapeThreshold`.
        if (const Creator* special = creators_[a.GetKind()][b.GetKind()]) return special;
        // Has to come before the general height field case below, which would otherwise take a
        // convex roller.
        if (b.GetKind() == eHeightField && IsRoller(a)) return &creator<VEQDynCDOpRollerHeightField>;
        if (VEQDynCDOpShapeMesh::CanTest(a, b)) return &creator<VEQDynCDOpShapeMesh>;
        // For a box and a sphere the slot [sphere][box] is filled, so the answer is null, although
        // both are convex and would otherwise go on to GJK. The caller has to swap them. Meshes
        // are asked about earlier, as this line turns away any A that is not convex.
        if (creators_[b.GetKind()][a.GetKind()] || !a.IsConvex()) return nullptr;
        if (b.GetKind() == ePlane) return &creator<VEQDynCDOpConvexPlane>;
        // A convex A without a widest radius gets no operator here; it does not go on to GJK.
        if (b.GetKind() == eHeightField) return a.GetWidestRadius() ? &creator<VEQDynCDOpConvexHeightField> : nullptr;
        return b.IsConvex() ? &creator<VEQDynCDOpGJK> : nullptr;
    }

private:
    constexpr void Set(TYVDynShapeEnum a, TYVDynShapeEnum b, const Creator* special) { creators_[a][b] = special; }

    std::array<std::array<const Creator*, eShapeThreshold>, eShapeThreshold> creators_{};
};

constexpr CreatorTable creators;

}  // namespace

bool VEQDynCollisionDetectionOpCreator::CanOperatorBeCreated(const VEQDynShape& a, const VEQDynShape& b) {
    return creators.Get(a, b) != nullptr;
}

bool VEQDynCollisionDetectionOpCreator::IsSearched(const VEQDynShape& a, const VEQDynShape& b) {
    const Creator* search = &creator<VEQDynCDOpGJK>;
    return creators.Get(a, b) == search || creators.Get(b, a) == search;
}

Operator VEQDynCollisionDetectionOpCreator::CreateOperator(VEQMemAllocator& allocator, const VEQDynShape& a,
                                                           const VEQDynShape& b) {
    const Creator* suitable = creators.Get(a, b);
    return suitable ? suitable->create(allocator, a, b) : nullptr;
}

TYVDynHRESULT VEQDynCollisionDetectionOpCreator::ResetOperator(VEQDynCollisionDetectionOp* op, const VEQDynShape& a,
                                                               const VEQDynShape& b) {
    // The class is checked before `Reset`, because the base `Reset` takes any two shapes without
    // looking at their kinds. A null operator fails as well.
    const Creator* suitable = creators.Get(a, b);
    return op && suitable && suitable->fits(*op) ? op->Reset(a, b) : TYVDynFailure;
}
