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
using Creator = Operator (*)(VEQMemAllocator&, const VEQDynShape&, const VEQDynShape&);

template <class Op>
Operator Create(VEQMemAllocator& allocator, const VEQDynShape& a, const VEQDynShape& b) {
    return std::make_unique<Op>(allocator, a, b);
}

class CreatorTable {
public:
    constexpr CreatorTable() {
        Set(eSphere, eSphere, Create<VEQDynCDOpSphereSphere>);
        Set(eSphere, ePlane, Create<VEQDynCDOpSpherePlane>);
        Set(eSphere, eBox, Create<VEQDynCDOpSphereBox>);
        Set(eSphere, eCapsule, Create<VEQDynCDOpSphereCapsule>);
        Set(eSphere, eCylinder, Create<VEQDynCDOpSphereCylinder>);
        Set(eBox, eBox, Create<VEQDynCDOpBoxBox2>);
        Set(eBox, ePlane, Create<VEQDynCDOpBoxPlane>);
        Set(eCapsule, ePlane, Create<VEQDynCDOpCapsulePlane>);
        Set(eCylinder, ePlane, Create<VEQDynCDOpCylinderPlane>);
        Set(eSphereSet, ePlane, Create<VEQDynCDOpSpheresetPlane>);
        Set(eMesh, ePlane, Create<VEQDynCDOpMeshPlane>);
        Set(eCapsule, eCapsule, Create<VEQDynCDOpCapsuleCapsule>);
        Set(eSphere, eHeightField, Create<VEQDynCDOpRoundHeightField>);
        Set(eCapsule, eHeightField, Create<VEQDynCDOpRoundHeightField>);
        Set(eBox, eHeightField, Create<VEQDynCDOpBoxHeightField>);
        Set(eMesh, eHeightField, Create<VEQDynCDOpMeshHeightField>);
    }
    Creator Get(const VEQDynShape& a, const VEQDynShape& b) const {
        if (const Creator creator = creators_[a.GetKind()][b.GetKind()]) return creator;
        if (b.GetKind() == eHeightField && IsRoller(a)) return Create<VEQDynCDOpRollerHeightField>;
        if (VEQDynCDOpShapeMesh::CanTest(a, b)) return Create<VEQDynCDOpShapeMesh>;
        if (creators_[b.GetKind()][a.GetKind()] || !a.IsConvex()) return nullptr;
        if (b.GetKind() == ePlane) return Create<VEQDynCDOpConvexPlane>;
        if (b.GetKind() == eHeightField) return a.GetWidestRadius() ? Create<VEQDynCDOpConvexHeightField> : nullptr;
        return b.IsConvex() ? Create<VEQDynCDOpGJK> : nullptr;
    }

private:
    constexpr void Set(TYVDynShapeEnum a, TYVDynShapeEnum b, Creator creator) { creators_[a][b] = creator; }

    std::array<std::array<Creator, eShapeThreshold>, eShapeThreshold> creators_{};
};

constexpr CreatorTable creators;

}  // namespace

bool VEQDynCollisionDetectionOpCreator::CanOperatorBeCreated(const VEQDynShape& a, const VEQDynShape& b) {
    return creators.Get(a, b) != nullptr;
}

bool VEQDynCollisionDetectionOpCreator::IsSearched(const VEQDynShape& a, const VEQDynShape& b) {
    const Creator search = Create<VEQDynCDOpGJK>;
    return creators.Get(a, b) == search || creators.Get(b, a) == search;
}

Operator VEQDynCollisionDetectionOpCreator::CreateOperator(VEQMemAllocator& allocator, const VEQDynShape& a,
                                                           const VEQDynShape& b) {
    const Creator creator = creators.Get(a, b);
    return creator ? creator(allocator, a, b) : nullptr;
}
