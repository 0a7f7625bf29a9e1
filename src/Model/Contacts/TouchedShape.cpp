#include "Model/Contacts/TouchedShape.h"

#include "Model/Contacts/ContactMaterials.h"
#include "Model/VEQDynPhysical.h"
#include "Model/VEQDynWorld.h"
#include "Shapes/Meshes/MeshWheel.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/RoundSolid.h"
#include "Shapes/VEQDynCompound.h"

namespace {

/// Whether a free body that turns so fast gets over its next corner; on an axle others turn it.
bool RollsOn(const VEQDynPhysical& body, const MeshWheel& wheel, double turn) {
    if (body.tree || !body.constraints.empty()) return true;
    const double unit = body.GetScaleDistance(), speed = unit * wheel.GetRadius() * turn,
                 weight = body.GetWorld() ? body.GetWorld()->GetGravity().Norm() : 0.0;
    return speed * speed > 2.0 * weight * unit * wheel.GetHeightOfCorners();
}

/// Null for all but round convex meshes.
const MeshWheel* GetWheel(const VEQDynShape& shape) {
    if (shape.GetKind() != eMesh || !shape.IsConvex()) return nullptr;
    if (shape.GetMetaData().GetNbRays() > 0) return nullptr;  // these touch instead
    const MeshWheel& wheel = static_cast<const VEQDynMesh&>(shape).GetWheel();
    return wheel.GetShape() ? &wheel : nullptr;
}

/// Null for all others.
const MeshWheel* FindWheel(const VEQDynCollidable& collidable, const VEQDynShape& shape) {
    const VEQDynPhysical* body = collidable.AsPhysical();
    const MeshWheel* wheel = body && !body->IsFixed() ? GetWheel(shape) : nullptr;
    if (!wheel) return nullptr;
    const VEQTYV3Vector& turn = body->GetVelocity().angular;
    const bool isWhole = &shape == body->GetShape();
    const VEQTYV3Vector axis = body->GetTransformationRef() * wheel->GetPlacement().GetMatrix().GetColumn(2);
    return RollsOn(*body, *wheel, isWhole ? Dot(turn, axis) : turn.Norm()) ? wheel : nullptr;
}

VEQTYVTransformation PlaceWheel(const MeshWheel& wheel, const VEQTYVTransformation& ofMesh, double unit) {
    const VEQTYVTransformation& own = wheel.GetPlacement();
    return ofMesh * VEQTYVTransformation(unit * own.GetVector(), own.GetMatrix());
}

}  // namespace

TouchedShape::TouchedShape(const VEQDynCollidable& collidable)
    : collidable_(collidable), shape_(collidable.GetShape()) {
    if (shape_) wheel_ = FindWheel(collidable, *shape_);
    if (wheel_) shape_ = wheel_->GetShape();
}

VEQTYVTransformation TouchedShape::GetPlacement() const {
    const VEQTYVTransformation& ofBody = collidable_.GetTransformationRef();
    return wheel_ ? PlaceWheel(*wheel_, ofBody, collidable_.GetScaleDistance()) : ofBody;
}

VEQTYVTransformation TouchedShape::GetPlacement(const VEQTYVTransformation& ofBody, double unit) const {
    return wheel_ ? PlaceWheel(*wheel_, ofBody, unit) : ofBody;
}

TouchedShape::Part TouchedShape::FindPart(const VEQDynCollidable& collidable, const VEQDynShape& part,
                                          const VEQTYVTransformation& placement, double unit) {
    const MeshWheel* wheel = FindWheel(collidable, part);
    return wheel ? Part{wheel->GetShape(), PlaceWheel(*wheel, placement, unit)} : Part{&part, placement};
}

bool TouchedShape::MayHaveAxis(const VEQDynCollidable& collidable) {
    return collidable.GetShape() && collidable.GetShape()->GetKind() != eBox;
}

std::optional<VEQTYVTransformation> TouchedShape::FindAxis() const {
    if (!shape_) return {};
    if (IsRoller(*shape_)) return GetPlacement();
    if (shape_->GetKind() != eCompound) return {};
    constexpr double precise = 1e-6;  // radians, share of the radius
    const double unit = collidable_.GetScaleDistance();
    std::optional<VEQTYVTransformation> common;
    for (const VEQDynCompound::Part& part : static_cast<const VEQDynCompound&>(*shape_).GetParts()) {
        if (!part.shape) continue;
        const VEQTYVTransformation own(unit * part.placement.GetVector(), part.placement.GetMatrix());
        const auto [shape, placement] = FindPart(collidable_, *part.shape, GetPlacement() * own, unit);
        if (!IsRoller(*shape)) return {};
        if (!common) common = placement;
        const VEQTYV3Vector axis = common->GetMatrix().GetColumn(2);
        if (Cross(placement.GetMatrix().GetColumn(2), axis).Norm() > precise ||
            Cross(placement.GetVector() - common->GetVector(), axis).Norm() > precise * collidable_.GetRadius())
            return {};
    }
    return common;
}

TouchingPart::TouchingPart(const VEQDynCollidable& collidable, unsigned feature)
    : TouchingPart(TouchedShape(collidable)) {
    const int index = shape ? GetContactPart(collidable, feature) : -1;
    if (index < 0) return;
    isWhole = false;
    const VEQDynCompound::Part* part = static_cast<const VEQDynCompound&>(*shape).GetPart(index);
    shape = part ? part->shape.Get() : nullptr;
    if (!shape) return;
    const double unit = collidable.GetScaleDistance();
    const VEQTYVTransformation own(unit * part->placement.GetVector(), part->placement.GetMatrix());
    const TouchedShape::Part touched = TouchedShape::FindPart(collidable, *shape, placement * own, unit);
    shape = touched.shape;
    placement = touched.placement;
}

static constexpr double centred = 1e-6;  // of the radius

/// Most are round about their centre of mass, or not at all.
static bool IsCentred(const VEQDynPhysical& body) {
    const TYVDynShapeEnum kind = body.GetShape() ? body.GetShape()->GetKind() : eBox;
    if (kind == eBox || kind == eCompound || kind == eMesh) return kind == eBox;
    const double leastArm = centred * body.GetRadius();
    return (body.GetState().comPosition - body.GetTransformationRef().GetVector()).SquareNorm() <= leastArm * leastArm;
}

bool MayHaveRoundSide(const VEQDynPhysical& body) {
    const VEQDynShape* shape = body.GetShape();
    if (!shape || shape->GetKind() == eBox) return false;
    if (shape->GetKind() == eMesh) return GetWheel(*shape);
    return !IsCentred(body) || IsRoller(*shape);
}

VEQTYV3Point FindPlaceOfRoundSide(const VEQDynPhysical& body, unsigned feature, const VEQTYV3Point& point,
                                  const VEQTYV3Vector& normal) {
    if (IsCentred(body)) return point;
    const double leastArm = centred * body.GetRadius();
    const auto [shape, placement, isWhole] = TouchingPart(body, feature);
    const TYVDynShapeEnum kind = shape ? shape->GetKind() : eCompound;
    const bool isRound = kind == eSphere || kind == eCapsule || (shape && IsRoller(*shape));
    const VEQTYV3Point middle(placement.GetVector());
    const VEQTYV3Vector axis = kind == eSphere ? VEQTYV3Vector() : placement.GetMatrix().GetColumn(2),
                        arm = VEQTYV3Point(body.GetState().comPosition) - middle;
    if (!isRound || std::abs(Dot(axis, normal)) > 0.5) return point;
    const bool isCentred = (arm - Dot(arm, axis) * axis).Norm() <= leastArm;
    return isWhole && isCentred ? point : middle + Dot(point - middle, axis) * axis;
}
