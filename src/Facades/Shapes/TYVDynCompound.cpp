/*
 * Offers shapes composed of placed parts to the host. Positions and quaternions are turned into
 * the engine's placement on the way in and back again on the way out, while shapes and materials
 * are exchanged for their engine or public counterparts.
 */
#include <TYVDynamics/TYVDynCompound.h>

#include <TYVDynamics/TYVDynMaterial.h>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Shapes/VEQDynCompound.h"
#include "Shapes/VEQDynMaterial.h"

TYVDynCompound* TYVDynFactory::CreateCompound(int expectedParts, int* error) {
    // Zero and negative counts are refused, even though the number is only an expectation and
    // parts are added later.
    if (Refuse(error, expectedParts > 0 ? TYVDynCreateError_None : TYVDynCreateError_BadCount)) return nullptr;
    return Create<TYVDynCompound>(allocator_, expectedParts);
}

TYVDynCompound::TYVDynCompound(VEQDynCompound& implementation, TYVDynFactory& factory)
    : TYVDynShape(implementation, factory) {}

TYVDynHRESULT TYVDynCompound::AddPart(TYVDynShape* shape, const double position[3], const double quaternion[4],
                                      TYVDynMaterial* material) {
    VEQTYVQuaternion orientation;
    // Orientation is checked first, then position, so with both bad the host hears of the
    // orientation. Nothing has been added by then.
    if (!ReadQuaternion(quaternion, orientation)) return noOrientation;
    if (!IsFinite(ReadVector(position))) return outOfRange;
    // A null shape is passed on for the engine to answer; a null material is allowed through
    // likewise.
    return GetTYVDynCompoundImpl()->AddPart(shape ? shape->GetTYVDynShapeImpl() : nullptr,
                                            {ReadVector(position), orientation.GetMatrix()},
                                            material ? &material->GetTYVDynMaterialImpl() : nullptr);
}

TYVDynHRESULT TYVDynCompound::RemovePart(int i) {
    return GetTYVDynCompoundImpl()->RemovePart(i);
}

int TYVDynCompound::GetNbParts() const {
    return GetTYVDynCompoundImpl()->GetNbParts();
}

TYVDynHRESULT TYVDynCompound::GetPart(int i, TYVDynShape*& shape, double position[3], double quaternion[4],
                                      TYVDynMaterial** material) const {
    // Cleared before the lookup, so that a failed call leaves no stale pointers. Position and
    // quaternion are not touched in that case.
    shape = nullptr;
    if (material) *material = nullptr;
    const VEQDynCompound::Part* part = GetTYVDynCompoundImpl()->GetPart(i);
    if (!part || !part->shape) return outOfRange;
    shape = static_cast<TYVDynShape*>(part->shape->GetPublicObject());
    WriteVector(part->placement.GetVector(), position);
    WriteOrientation(part->placement.GetMatrix(), quaternion);
    // Null here means that the part has no material of its own; hosts that don't care may leave
    // the argument null.
    if (material && part->material) *material = static_cast<TYVDynMaterial*>(part->material->GetPublicObject());
    return TYVDynSuccess;
}

VEQDynCompound* TYVDynCompound::GetTYVDynCompoundImpl() const {
    return static_cast<VEQDynCompound*>(GetImplementation());
}
