#include <TYVDynamics/TYVDynCollisionModel.h>

#include "Driver/VEQDynCollisionModel.h"
#include "Frame/PublishObject.h"
#include "Frame/UnitScaling.h"

TYVDynCollisionModel::TYVDynCollisionModel(VEQDynCollisionModel& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

TYVDynCollisionModelType TYVDynCollisionModel::GetType() const {
    return GetTYVDynCollisionModelImpl().GetType();
}

VEQDynCollisionModel& TYVDynCollisionModel::GetTYVDynCollisionModelImpl() const {
    return static_cast<VEQDynCollisionModel&>(*GetImplementation());
}

namespace {

/// The implementation of a public model, as its own class.
template <class Public>
typename Public::Implementation& ImplementationOf(const Public& model) {
    return static_cast<typename Public::Implementation&>(model.GetTYVDynCollisionModelImpl());
}

}  // namespace

// Constraint

TYVDynConstraintCollisionModel* TYVDynFactory::CreateConstraintCollisionModel() {
    return Create<TYVDynConstraintCollisionModel>(allocator_);
}

TYVDynConstraintCollisionModel::TYVDynConstraintCollisionModel(VEQDynConstraintCollisionModel& implementation,
                                                               TYVDynFactory& factory)
    : TYVDynCollisionModel(implementation, factory) {}

double TYVDynConstraintCollisionModel::GetRestitution() const {
    return ImplementationOf(*this).restitution;
}
void TYVDynConstraintCollisionModel::SetRestitution(double value) {
    ImplementationOf(*this).restitution = value;
}

double TYVDynConstraintCollisionModel::GetDynamicFriction() const {
    return ImplementationOf(*this).dynamicFriction;
}
void TYVDynConstraintCollisionModel::SetDynamicFriction(double value) {
    ImplementationOf(*this).dynamicFriction = value;
}

double TYVDynConstraintCollisionModel::GetFriction() const {
    return ImplementationOf(*this).friction;
}
void TYVDynConstraintCollisionModel::SetFriction(double value) {
    ImplementationOf(*this).friction = value;
}

// Impulse

TYVDynRestitutionCollisionModel* TYVDynFactory::CreateRestitutionCollisionModel() {
    return Create<TYVDynRestitutionCollisionModel>(allocator_);
}

TYVDynRestitutionCollisionModel::TYVDynRestitutionCollisionModel(VEQDynRestitutionCollisionModel& implementation,
                                                                 TYVDynFactory& factory)
    : TYVDynCollisionModel(implementation, factory) {}

void TYVDynRestitutionCollisionModel::ScaleDistance(double factor) {
    VEQDynRestitutionCollisionModel& model = ImplementationOf(*this);
    model.frictionSpeed *= factor;
    model.dynamicFrictionSpeed *= factor;
}

double TYVDynRestitutionCollisionModel::GetRestitution() const {
    return ImplementationOf(*this).restitution;
}
void TYVDynRestitutionCollisionModel::SetRestitution(double value) {
    ImplementationOf(*this).restitution = value;
}

double TYVDynRestitutionCollisionModel::GetDynamicFriction() const {
    return ImplementationOf(*this).dynamicFriction;
}
void TYVDynRestitutionCollisionModel::SetDynamicFriction(double value) {
    ImplementationOf(*this).dynamicFriction = value;
}

double TYVDynRestitutionCollisionModel::GetFriction() const {
    return ImplementationOf(*this).friction;
}
void TYVDynRestitutionCollisionModel::SetFriction(double value) {
    ImplementationOf(*this).friction = value;
}

double TYVDynRestitutionCollisionModel::GetDynamicFrictionSpeed() const {
    return FromImplDistance(*GetTYVDynFactory(), ImplementationOf(*this).dynamicFrictionSpeed);
}
void TYVDynRestitutionCollisionModel::SetDynamicFrictionSpeed(double value) {
    ImplementationOf(*this).dynamicFrictionSpeed = ToImplDistance(*GetTYVDynFactory(), value);
}

double TYVDynRestitutionCollisionModel::GetFrictionSpeed() const {
    return FromImplDistance(*GetTYVDynFactory(), ImplementationOf(*this).frictionSpeed);
}
void TYVDynRestitutionCollisionModel::SetFrictionSpeed(double value) {
    ImplementationOf(*this).frictionSpeed = ToImplDistance(*GetTYVDynFactory(), value);
}

// Penalty force by depth

TYVDynImpactCollisionModel* TYVDynFactory::CreateImpactCollisionModel() {
    auto* model = Create<TYVDynImpactCollisionModel>(allocator_);
    if (model) model->ScaleDistance(GetScaleDistance());  // the defaults are in the host's units
    return model;
}

TYVDynImpactCollisionModel::TYVDynImpactCollisionModel(VEQDynImpactCollisionModel& implementation,
                                                       TYVDynFactory& factory)
    : TYVDynCollisionModel(implementation, factory) {}

void TYVDynImpactCollisionModel::ScaleMass(double factor) {
    ImplementationOf(*this).stiffness *= factor;
    ImplementationOf(*this).damping *= factor;
}

void TYVDynImpactCollisionModel::ScaleDistance(double factor) {
    VEQDynImpactCollisionModel& model = ImplementationOf(*this);
    model.contactDistance *= factor;
    model.frictionSpeed *= factor;
    model.dynamicFrictionSpeed *= factor;
}

double TYVDynImpactCollisionModel::GetStiffness() const {
    return FromImplMass(*GetTYVDynFactory(), ImplementationOf(*this).stiffness);
}
void TYVDynImpactCollisionModel::SetStiffness(double value) {
    ImplementationOf(*this).stiffness = ToImplMass(*GetTYVDynFactory(), value);
}

double TYVDynImpactCollisionModel::GetDamping() const {
    return FromImplMass(*GetTYVDynFactory(), ImplementationOf(*this).damping);
}
void TYVDynImpactCollisionModel::SetDamping(double value) {
    ImplementationOf(*this).damping = ToImplMass(*GetTYVDynFactory(), value);
}

double TYVDynImpactCollisionModel::GetForceExponent() const {
    return ImplementationOf(*this).forceExponent;
}
void TYVDynImpactCollisionModel::SetForceExponent(double value) {
    ImplementationOf(*this).forceExponent = value;
}

double TYVDynImpactCollisionModel::GetDampingCoefficient() const {
    return ImplementationOf(*this).dampingCoefficient;
}
void TYVDynImpactCollisionModel::SetDampingCoefficient(double value) {
    ImplementationOf(*this).dampingCoefficient = value;
}

double TYVDynImpactCollisionModel::GetContactDistance() const {
    return FromImplDistance(*GetTYVDynFactory(), ImplementationOf(*this).contactDistance);
}
void TYVDynImpactCollisionModel::SetContactDistance(double value) {
    ImplementationOf(*this).contactDistance = ToImplDistance(*GetTYVDynFactory(), value);
}

int TYVDynImpactCollisionModel::GetFrictionMode() const {
    return ImplementationOf(*this).frictionMode;
}
void TYVDynImpactCollisionModel::SetFrictionMode(int mode) {
    ImplementationOf(*this).frictionMode = mode;
}

double TYVDynImpactCollisionModel::GetDynamicFriction() const {
    return ImplementationOf(*this).dynamicFriction;
}
void TYVDynImpactCollisionModel::SetDynamicFriction(double value) {
    ImplementationOf(*this).dynamicFriction = value;
}

double TYVDynImpactCollisionModel::GetFriction() const {
    return ImplementationOf(*this).friction;
}
void TYVDynImpactCollisionModel::SetFriction(double value) {
    ImplementationOf(*this).friction = value;
}

double TYVDynImpactCollisionModel::GetDynamicFrictionSpeed() const {
    return FromImplDistance(*GetTYVDynFactory(), ImplementationOf(*this).dynamicFrictionSpeed);
}
void TYVDynImpactCollisionModel::SetDynamicFrictionSpeed(double value) {
    ImplementationOf(*this).dynamicFrictionSpeed = ToImplDistance(*GetTYVDynFactory(), value);
}

double TYVDynImpactCollisionModel::GetFrictionSpeed() const {
    return FromImplDistance(*GetTYVDynFactory(), ImplementationOf(*this).frictionSpeed);
}
void TYVDynImpactCollisionModel::SetFrictionSpeed(double value) {
    ImplementationOf(*this).frictionSpeed = ToImplDistance(*GetTYVDynFactory(), value);
}

// Penalty force by volume

namespace {

/// Stiffness or damping per area of contact.
double ToImplStiffnessPerArea(TYVDynFactory& factory, double stiffness) {
    return ToImplMass(factory, stiffness) / (factory.GetScaleDistance() * factory.GetScaleDistance());
}
double FromImplStiffnessPerArea(TYVDynFactory& factory, double stiffness) {
    return FromImplMass(factory, stiffness) * (factory.GetScaleDistance() * factory.GetScaleDistance());
}

}  // namespace

TYVDynAreaCollisionModel* TYVDynFactory::CreateAreaCollisionModel() {
    auto* model = Create<TYVDynAreaCollisionModel>(allocator_);
    if (model) model->ScaleDistance(GetScaleDistance());  // the defaults are in the host's units
    return model;
}

TYVDynAreaCollisionModel::TYVDynAreaCollisionModel(VEQDynAreaCollisionModel& implementation, TYVDynFactory& factory)
    : TYVDynCollisionModel(implementation, factory) {}

void TYVDynAreaCollisionModel::ScaleMass(double factor) {
    ImplementationOf(*this).stiffness *= factor;
    ImplementationOf(*this).damping *= factor;
}

void TYVDynAreaCollisionModel::ScaleDistance(double factor) {
    VEQDynAreaCollisionModel& model = ImplementationOf(*this);
    model.stiffness /= factor * factor;
    model.damping /= factor * factor;
    model.contactDistance *= factor;
    model.frictionSpeed *= factor;
    model.dynamicFrictionSpeed *= factor;
}

double TYVDynAreaCollisionModel::GetStiffness() const {
    return FromImplStiffnessPerArea(*GetTYVDynFactory(), ImplementationOf(*this).stiffness);
}
void TYVDynAreaCollisionModel::SetStiffness(double value) {
    ImplementationOf(*this).stiffness = ToImplStiffnessPerArea(*GetTYVDynFactory(), value);
}

double TYVDynAreaCollisionModel::GetDamping() const {
    return FromImplStiffnessPerArea(*GetTYVDynFactory(), ImplementationOf(*this).damping);
}
void TYVDynAreaCollisionModel::SetDamping(double value) {
    ImplementationOf(*this).damping = ToImplStiffnessPerArea(*GetTYVDynFactory(), value);
}

double TYVDynAreaCollisionModel::GetDampingCoefficient() const {
    return ImplementationOf(*this).dampingCoefficient;
}
void TYVDynAreaCollisionModel::SetDampingCoefficient(double value) {
    ImplementationOf(*this).dampingCoefficient = value;
}

bool TYVDynAreaCollisionModel::GetAreaFlag() const {
    return ImplementationOf(*this).areaFlag;
}
void TYVDynAreaCollisionModel::SetAreaFlag(bool growing) {
    ImplementationOf(*this).areaFlag = growing;
}

double TYVDynAreaCollisionModel::GetContactDistance() const {
    return FromImplDistance(*GetTYVDynFactory(), ImplementationOf(*this).contactDistance);
}
void TYVDynAreaCollisionModel::SetContactDistance(double value) {
    ImplementationOf(*this).contactDistance = ToImplDistance(*GetTYVDynFactory(), value);
}

int TYVDynAreaCollisionModel::GetFrictionMode() const {
    return ImplementationOf(*this).frictionMode;
}
void TYVDynAreaCollisionModel::SetFrictionMode(int mode) {
    ImplementationOf(*this).frictionMode = mode;
}

double TYVDynAreaCollisionModel::GetFriction() const {
    return ImplementationOf(*this).friction;
}
void TYVDynAreaCollisionModel::SetFriction(double value) {
    ImplementationOf(*this).friction = value;
}

double TYVDynAreaCollisionModel::GetFrictionSpeed() const {
    return FromImplDistance(*GetTYVDynFactory(), ImplementationOf(*this).frictionSpeed);
}
void TYVDynAreaCollisionModel::SetFrictionSpeed(double value) {
    ImplementationOf(*this).frictionSpeed = ToImplDistance(*GetTYVDynFactory(), value);
}

double TYVDynAreaCollisionModel::GetDynamicFriction() const {
    return ImplementationOf(*this).dynamicFriction;
}
void TYVDynAreaCollisionModel::SetDynamicFriction(double value) {
    ImplementationOf(*this).dynamicFriction = value;
    ImplementationOf(*this).dynamicFrictionSet = true;
}

double TYVDynAreaCollisionModel::GetDynamicFrictionSpeed() const {
    return FromImplDistance(*GetTYVDynFactory(), ImplementationOf(*this).dynamicFrictionSpeed);
}
void TYVDynAreaCollisionModel::SetDynamicFrictionSpeed(double value) {
    ImplementationOf(*this).dynamicFrictionSpeed = ToImplDistance(*GetTYVDynFactory(), value);
}
