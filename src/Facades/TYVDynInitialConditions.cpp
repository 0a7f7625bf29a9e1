#include <TYVDynamics/TYVDynInitialConditions.h>
#include <TYVDynamics/TYVDynJoint.h>
#include <TYVDynamics/TYVDynRigidBody.h>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Joint/VEQDynInitialConditions.h"

namespace {

constexpr int missing = 1;

}  // namespace

TYVDynInitialConditions* TYVDynFactory::CreateInitialConditions() {
    return Create<TYVDynInitialConditions>(allocator_);
}

TYVDynInitialConditions::TYVDynInitialConditions(VEQDynInitialConditions& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

VEQDynInitialConditions& TYVDynInitialConditions::GetTYVDynInitialConditionsImpl() const {
    return static_cast<VEQDynInitialConditions&>(*GetImplementation());
}

void TYVDynInitialConditions::ScaleDistance(double factor) {
    GetTYVDynInitialConditionsImpl().ScaleDistance(factor);
}

void TYVDynInitialConditions::TranslateOrigin(double x, double y, double z) {
    GetTYVDynInitialConditionsImpl().TranslatePoints({x, y, z});
}

int TYVDynInitialConditions::SetJointInitialValue(TYVDynJoint* joint, int dof, double rate) {
    if (RefuseBadNumbers(*this, rate)) return TYVDynBadValue;
    if (!joint) return missing;
    VEQDynJoint& implementation = joint->GetTYVDynJointImpl();
    if (implementation.GetDofKind(dof) == DOF_TRANSLATE) rate = ToImplDistance(*GetTYVDynFactory(), rate);
    return GetTYVDynInitialConditionsImpl().SetJointInitialValue(implementation, dof, rate);
}

int TYVDynInitialConditions::SetBodyInitialVelocity(TYVDynRigidBody* body, double vx, double vy, double vz, double px,
                                                    double py, double pz) {
    if (RefuseBadNumbers(*this, vx, vy, vz, px, py, pz)) return TYVDynBadValue;
    if (!body) return missing;
    return GetTYVDynInitialConditionsImpl().SetBodyInitialVelocity(
        body->GetTYVDynPhysicalImpl(), ToImplDistanceVector(*GetTYVDynFactory(), {vx, vy, vz}),
        ToImplPosition(*GetTYVDynFactory(), {px, py, pz}));
}

int TYVDynInitialConditions::SetBodyInitialAngularVelocity(TYVDynRigidBody* body, double wx, double wy, double wz) {
    if (RefuseBadNumbers(*this, wx, wy, wz)) return TYVDynBadValue;
    if (!body) return missing;
    return GetTYVDynInitialConditionsImpl().SetBodyInitialAngularVelocity(body->GetTYVDynPhysicalImpl(), {wx, wy, wz});
}

void TYVDynInitialConditions::RemoveBodyInitialVelocity(TYVDynRigidBody* body) {
    if (body) GetTYVDynInitialConditionsImpl().RemoveBodyInitialVelocity(body->GetTYVDynPhysicalImpl());
}

void TYVDynInitialConditions::RemoveBodyInitialAngularVelocity(TYVDynRigidBody* body) {
    if (body) GetTYVDynInitialConditionsImpl().RemoveBodyInitialAngularVelocity(body->GetTYVDynPhysicalImpl());
}
