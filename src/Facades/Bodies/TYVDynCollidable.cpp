#include <TYVDynamics/TYVDynCollidable.h>

#include <TYVDynamics/TYVDynCollisionLayer.h>
#include <TYVDynamics/TYVDynCollisionRule.h>
#include <TYVDynamics/TYVDynForceField.h>
#include <TYVDynamics/TYVDynShape.h>

#include "Facades/HostValues.h"
#include "Frame/HostMessages.h"
#include "Frame/PublishObject.h"
#include "Model/Contacts/VEQDynCollisionRule.h"
#include "Model/Forces/VEQDynForceField.h"
#include "Model/VEQDynCollidable.h"
#include "Shapes/VEQDynShape.h"

TYVDynCollidable* TYVDynFactory::CreateCollidable(TYVDynShape* shape, int* error) {
    Refuse(error, TYVDynCreateError_None);
    return Create<TYVDynCollidable>(allocator_, shape ? shape->GetTYVDynShapeImpl() : nullptr);
}

/// Begins at the origin of the host's coordinates.
TYVDynCollidable::TYVDynCollidable(VEQDynCollidable& implementation, TYVDynFactory& factory)
    : TYVDynParentPositionableNode(implementation, factory) {
    TYVDynPositionable::SetPosition(0.0, 0.0, 0.0);
}

VEQDynCollidable& TYVDynCollidable::GetTYVDynCollidableImpl() const {
    return static_cast<VEQDynCollidable&>(*GetImplementation());
}

void TYVDynCollidable::ScaleDistance(double factor) {
    GetTYVDynCollidableImpl().ConvertUnits(factor, {});
}

void TYVDynCollidable::TranslateOrigin(double x, double y, double z) {
    GetTYVDynCollidableImpl().ConvertUnits(1.0, {x, y, z});
}

void TYVDynCollidable::SetShape(TYVDynShape* shape) {
    GetTYVDynCollidableImpl().SetShape(shape ? shape->GetTYVDynShapeImpl() : nullptr);
}

TYVDynShape* TYVDynCollidable::GetShape() const {
    const VEQDynShape* shape = GetTYVDynCollidableImpl().GetShape();
    return shape ? static_cast<TYVDynShape*>(shape->GetPublicObject()) : nullptr;
}

// Moves

void TYVDynCollidable::SetOrientationValues(double w, double x, double y, double z) {
    if (RefuseBadNumbers(*this, w, x, y, z)) return;
    GetTYVDynCollidableImpl().SetOrientationValues(w, x, y, z);
}

void TYVDynCollidable::Rotate(double w, double x, double y, double z) {
    if (RefuseBadNumbers(*this, w, x, y, z)) return;
    GetTYVDynCollidableImpl().Rotate(w, x, y, z);
}

void TYVDynCollidable::RotateAroundAxis(double px, double py, double pz, double angle, double ax, double ay,
                                        double az) {
    if (RefuseBadNumbers(*this, px, py, pz, angle, ax, ay, az)) return;
    const VEQTYV3Vector p = ToImplPosition(*GetTYVDynFactory(), {px, py, pz});
    GetTYVDynCollidableImpl().RotateAroundAxis(p.x, p.y, p.z, angle, ax, ay, az);
}

TYVDynHRESULT TYVDynCollidable::RotateByQuaternion(const double quaternion[4]) {
    VEQTYVQuaternion turn;
    if (!ReadQuaternion(quaternion, turn)) return noOrientation;
    GetTYVDynCollidableImpl().RotateByQuaternion(turn);
    return TYVDynSuccess;
}

void TYVDynCollidable::GetRotationMatrix(double rotation[3][3]) const {
    const VEQTYV3x3Matrix& matrix = GetTYVDynCollidableImpl().GetTransformationRef().GetMatrix();
    for (int i = 0; i < 3; ++i)
        WriteVector(matrix.GetRow(i), rotation[i]);
}

void TYVDynCollidable::Translate(double dx, double dy, double dz) {
    if (RefuseBadNumbers(*this, dx, dy, dz)) return;
    const VEQTYV3Vector d = ToImplDistanceVector(*GetTYVDynFactory(), {dx, dy, dz});
    GetTYVDynCollidableImpl().Translate(d.x, d.y, d.z);
}

void TYVDynCollidable::SetCollisionLayer(TYVDynCollisionLayer* layer) {
    GetTYVDynCollidableImpl().SetCollisionLayer(layer ? &layer->GetTYVDynCollisionLayerImpl() : nullptr);
}

TYVDynEventGenerationMode TYVDynCollidable::GetEventGenerationMode() const {
    return GetTYVDynCollidableImpl().GetEventGenerationMode();
}

void TYVDynCollidable::SetEventGenerationMode(TYVDynEventGenerationMode mode) {
    GetTYVDynCollidableImpl().SetEventGenerationMode(mode);
}

void TYVDynCollidable::SetPendingFlag() {
    GetTYVDynCollidableImpl().isPending = true;
}

void TYVDynCollidable::SetForceField(TYVDynForceField* field) {
    SetFixed(true);
    VEQDynCollidable& collidable = GetTYVDynCollidableImpl();
    collidable.SetForceField(field ? &field->GetTYVDynForceFieldImpl() : nullptr);
    if (!field || !collidable.AsPhysical()) return;
    Complain(
        collidable, TYVDynMessageLevel_WARNING, TYVDynMessageID_UNDEFINE,
        AddName("A body that is given a force field stays solid; `TYVDynFactory::CreateCollidable` makes what bodies "
                "get into",
                collidable));
}

TYVDynForceField* TYVDynCollidable::GetForceField() const {
    const VEQDynForceField* field = GetTYVDynCollidableImpl().GetForceField();
    return field ? static_cast<TYVDynForceField*>(field->GetPublicObject()) : nullptr;
}

// State of motion

void TYVDynCollidable::SetFixed(bool fixed) {
    GetTYVDynCollidableImpl().SetFixed(fixed);
}

bool TYVDynCollidable::IsFixed() const {
    return GetTYVDynCollidableImpl().IsFixed();
}

bool TYVDynCollidable::IsAwakeDynamic() const {
    return GetTYVDynCollidableImpl().IsActive();
}

bool TYVDynCollidable::IsSleeping() const {
    return GetTYVDynCollidableImpl().IsOutsideWorld();
}

// Who collides with whom

bool TYVDynCollidable::HasCollisionRules() const {
    return GetTYVDynCollidableImpl().HasCollisionRules();
}

TYVDynCollisionRuleType TYVDynCollidable::GetCollisionRuleType(TYVDynCollidable* other) const {
    return GetPartCollisionRuleType(other, -1, -1, nullptr);
}

TYVDynCollisionRuleType TYVDynCollidable::GetCollisionRuleTypeAndParts(TYVDynCollidable* other, int& nbFaces,
                                                                       const int*& faces, int& nbOtherFaces,
                                                                       const int*& otherFaces) const {
    nbFaces = nbOtherFaces = 0;
    if (!other) return DefaultCollision;
    const VEQDynCollidable::PairRule shared = VEQDynCollidable::FindCollisionRule(
        GetTYVDynCollidableImpl(), other->GetTYVDynCollidableImpl(), -1, -1, eFaces);
    if (!shared.rule) return GetCollisionRuleType(other);
    const auto read = [](const std::vector<int>& indices, int& count, const int*& first) {
        count = indices.size();
        first = indices.empty() ? nullptr : indices.data();
    };
    read(*shared.indicesA, nbFaces, faces);
    read(*shared.indicesB, nbOtherFaces, otherFaces);
    return shared.type;
}

TYVDynCollisionRuleType TYVDynCollidable::GetPartCollisionRuleType(TYVDynCollidable* other, int part, int otherPart,
                                                                   bool* thisIsReference) const {
    if (thisIsReference) *thisIsReference = true;
    if (!other) return DefaultCollision;
    const VEQDynCollidable &a = GetTYVDynCollidableImpl(), &b = other->GetTYVDynCollidableImpl();
    const VEQDynCollisionRule* rule = VEQDynCollidable::FindCollisionRule(a, b, part, otherPart).rule;
    if (thisIsReference && rule) *thisIsReference = rule->GetReferenceCollidable() == &a;
    return VEQDynCollidable::FilterPair(a, b, part, otherPart);
}

TYVDynCollisionRule* TYVDynCollidable::GetCollisionRule(TYVDynCollidable* other, int, int) const {
    if (!other) return nullptr;
    const VEQDynCollisionRule* rule =
        VEQDynCollidable::FindCollisionRule(GetTYVDynCollidableImpl(), other->GetTYVDynCollidableImpl()).rule;
    return rule ? static_cast<TYVDynCollisionRule*>(rule->GetPublicObject()) : nullptr;
}
