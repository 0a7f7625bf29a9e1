/*
 * Creates rigid bodies and links them to an optional flexible descriptor. CreateRigidBody makes
 * sure that a new body has an inertia, building a default one if the caller gives none. Shape,
 * material and descriptor may be null and are passed on as null.
 */
#include <TYVDynamics/TYVDynRigidBody.h>

#include <TYVDynamics/TYVDynFlexibleDescriptor.h>
#include <TYVDynamics/TYVDynInertia.h>
#include <TYVDynamics/TYVDynMaterial.h>
#include <TYVDynamics/TYVDynShape.h>

#include "Frame/PublishObject.h"
#include "Model/Flexible/VEQDynFlexibleDescriptor.h"
#include "Model/VEQDynPhysical.h"

TYVDynRigidBody* TYVDynFactory::CreateRigidBody(TYVDynShape* shape, TYVDynMaterial* material, TYVDynInertia* inertia,
                                                int* error) {
    Refuse(error, TYVDynCreateError_None);
    TYVDynInertia* own = inertia ? nullptr : CreateInertia();
    // Gives up only if the default inertia was needed and could not be made.
    if (!inertia && !own) return nullptr;
    auto* body = Create<TYVDynRigidBody>(allocator_, shape ? shape->GetTYVDynShapeImpl() : nullptr,
                                         material ? &material->GetTYVDynMaterialImpl() : nullptr);
    if (body) body->SetInertia(inertia ? inertia : own);
    // Must follow SetInertia, since until then this is the reference that keeps the default
    // inertia alive. It also runs if no body was created, so the default is not left behind.
    Release(own);
    return body;
}

TYVDynRigidBody::TYVDynRigidBody(VEQDynRigidBody& implementation, TYVDynFactory& factory)
    : TYVDynPhysical(implementation, factory) {}

void TYVDynRigidBody::SetFlexibleDescriptor(TYVDynFlexibleDescriptor* descriptor) {
    GetTYVDynRigidBodyImpl().SetFlexibleDescriptor(descriptor ? &descriptor->GetTYVDynFlexibleDescriptorImpl()
                                                              : nullptr);
}

TYVDynFlexibleDescriptor* TYVDynRigidBody::GetFlexibleDescriptor() const {
    const VEQDynFlexibleDescriptor* descriptor = GetTYVDynRigidBodyImpl().GetFlexibleDescriptor();
    return descriptor ? static_cast<TYVDynFlexibleDescriptor*>(descriptor->GetPublicObject()) : nullptr;
}

VEQDynRigidBody& TYVDynRigidBody::GetTYVDynRigidBodyImpl() const {
    return static_cast<VEQDynRigidBody&>(*GetImplementation());
}
