/*
 * Wraps the contact models for the host and converts their values between the host's units and the
 * implementation's. Parameters shared by several kinds sit in three templates, for friction, for
 * friction that depends on speed and for penalty forces, with the concrete kinds on top. Setters
 * that take a double refuse bad numbers first, and each setter then writes through ChangeModel, so
 * that the model's revision counts the change. ScaleDistance and ScaleMass rescale the stored
 * values in place and have to use the same units as the getters and setters.
 */
#include <TYVDynamics/TYVDynCollisionModel.h>

#include <type_traits>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Model/Contacts/VEQDynCollisionModel.h"

TYVDynCollisionModel::TYVDynCollisionModel(VEQDynCollisionModel& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

TYVDynCollisionModelType TYVDynCollisionModel::GetType() const {
    return GetTYVDynCollisionModelImpl().GetType();
}

VEQDynCollisionModel& TYVDynCollisionModel::GetTYVDynCollisionModelImpl() const {
    return static_cast<VEQDynCollisionModel&>(*GetImplementation());
}

// Friction

template <class Model>
TYVDynFrictionModel<Model>::TYVDynFrictionModel(Model& implementation, TYVDynFactory& factory)
    : TYVDynCollisionModel(implementation, factory) {}

template <class Model>
Model& TYVDynFrictionModel<Model>::GetModel() const {
    // Valid because the constructor takes a Model&, so the wrapped object is of that kind.
    return static_cast<Model&>(GetTYVDynCollisionModelImpl());
}

template <class Model>
Model& TYVDynFrictionModel<Model>::ChangeModel() {
    // The setters get the model from here, so the revision is counted before the write. A setter
    // that wrote through GetModel would change the value without the revision showing it.
    GetModel().revision.Count();
    return GetModel();
}

template <class Model>
double TYVDynFrictionModel<Model>::GetDynamicFriction() const {
    return GetModel().dynamicFriction;
}
template <class Model>
void TYVDynFrictionModel<Model>::SetDynamicFriction(double friction) {
    // A refused number returns before ChangeModel, so both the value and the revision stay as they
    // were.
    if (RefuseBadNumbers(*this, friction)) return;
    ChangeModel().dynamicFriction = friction;
}

template <class Model>
double TYVDynFrictionModel<Model>::GetFriction() const {
    return GetModel().friction;
}
template <class Model>
void TYVDynFrictionModel<Model>::SetFriction(double friction) {
    if (RefuseBadNumbers(*this, friction)) return;
    ChangeModel().friction = friction;
}

// Friction that depends on the speed

template <class Model>
void TYVDynSlidingModel<Model>::ScaleDistance(double factor) {
    // A speed is a length per time, so it scales by the same factor as a distance, while the
    // friction coefficients have no unit and are left out. The write goes through GetModel, so
    // rescaling does not count as a revision.
    this->GetModel().frictionSpeed *= factor;
    this->GetModel().dynamicFrictionSpeed *= factor;
}

template <class Model>
double TYVDynSlidingModel<Model>::GetDynamicFrictionSpeed() const {
    return FromImplDistance(*this->GetTYVDynFactory(), this->GetModel().dynamicFrictionSpeed);
}
template <class Model>
void TYVDynSlidingModel<Model>::SetDynamicFrictionSpeed(double speed) {
    if (RefuseBadNumbers(*this, speed)) return;
    this->ChangeModel().dynamicFrictionSpeed = ToImplDistance(*this->GetTYVDynFactory(), speed);
}

template <class Model>
double TYVDynSlidingModel<Model>::GetFrictionSpeed() const {
    return FromImplDistance(*this->GetTYVDynFactory(), this->GetModel().frictionSpeed);
}
template <class Model>
void TYVDynSlidingModel<Model>::SetFrictionSpeed(double speed) {
    if (RefuseBadNumbers(*this, speed)) return;
    this->ChangeModel().frictionSpeed = ToImplDistance(*this->GetTYVDynFactory(), speed);
}

// Penalty forces

namespace {

/// Implementation units of stiffness and damping for one of the host's.
template <class Model>
double GetStiffnessUnit(double distanceScale, double massScale) {
    // Stiffness is a force per length, in which distance cancels and mass per time squared
    // remains. Counted per area, it is divided by a squared length once more. With a distance
    // scale of 2 and a mass scale of 8, the area model's unit is 8 / (2 * 2) = 2 and the impact
    // model's is 8.
    const bool countsPerArea = std::is_same_v<Model, VEQDynAreaCollisionModel>;
    return countsPerArea ? massScale / (distanceScale * distanceScale) : massScale;
}
template <class Model>
double GetStiffnessUnit(const TYVDynFactory& factory) {
    return GetStiffnessUnit<Model>(factory.GetScaleDistance(), factory.GetScaleMass());
}

}  // namespace

template <class Model>
void TYVDynPenaltyModel<Model>::ScaleMass(double factor) {
    // Both units are proportional to mass, per area or not, so the factor applies unchanged.
    // Friction, speeds and contact distance contain no mass.
    this->GetModel().stiffness *= factor;
    this->GetModel().damping *= factor;
}

template <class Model>
void TYVDynPenaltyModel<Model>::ScaleDistance(double factor) {
    // Converts the two friction speeds; without this call they would stay in the old unit.
    TYVDynSlidingModel<Model>::ScaleDistance(factor);
    this->GetModel().contactDistance *= factor;
    // A mass scale of 1.0 leaves only the effect of distance. A factor of 2 multiplies the area
    // model's stiffness and damping by 1 / (2 * 2) = 0.25, and the impact model's by 1.
    this->GetModel().stiffness *= GetStiffnessUnit<Model>(factor, 1.0);
    this->GetModel().damping *= GetStiffnessUnit<Model>(factor, 1.0);
}

template <class Model>
double TYVDynPenaltyModel<Model>::GetStiffness() const {
    // Divides by the same unit that SetStiffness multiplies by. With a unit of 2, a stiffness of
    // 50 is stored as 100 and read back as 50.
    return this->GetModel().stiffness / GetStiffnessUnit<Model>(*this->GetTYVDynFactory());
}
template <class Model>
void TYVDynPenaltyModel<Model>::SetStiffness(double stiffness) {
    if (RefuseBadNumbers(*this, stiffness)) return;
    this->ChangeModel().stiffness = stiffness * GetStiffnessUnit<Model>(*this->GetTYVDynFactory());
}

template <class Model>
double TYVDynPenaltyModel<Model>::GetDamping() const {
    return this->GetModel().damping / GetStiffnessUnit<Model>(*this->GetTYVDynFactory());
}
template <class Model>
void TYVDynPenaltyModel<Model>::SetDamping(double damping) {
    if (RefuseBadNumbers(*this, damping)) return;
    // Damping is a force per speed and differs from stiffness only by a time, which has no scale
    // here, so the stiffness unit serves for both.
    this->ChangeModel().damping = damping * GetStiffnessUnit<Model>(*this->GetTYVDynFactory());
}

template <class Model>
double TYVDynPenaltyModel<Model>::GetDampingCoefficient() const {
    return this->GetModel().dampingCoefficient;
}
template <class Model>
void TYVDynPenaltyModel<Model>::SetDampingCoefficient(double coefficient) {
    if (RefuseBadNumbers(*this, coefficient)) return;
    // Stored as given, and neither ScaleMass nor ScaleDistance touches it, so host and
    // implementation use the same number.
    this->ChangeModel().dampingCoefficient = coefficient;
}

template <class Model>
double TYVDynPenaltyModel<Model>::GetContactDistance() const {
    return FromImplDistance(*this->GetTYVDynFactory(), this->GetModel().contactDistance);
}
template <class Model>
void TYVDynPenaltyModel<Model>::SetContactDistance(double distance) {
    if (RefuseBadNumbers(*this, distance)) return;
    this->ChangeModel().contactDistance = ToImplDistance(*this->GetTYVDynFactory(), distance);
}

template <class Model>
int TYVDynPenaltyModel<Model>::GetFrictionMode() const {
    return this->GetModel().frictionMode;
}
template <class Model>
void TYVDynPenaltyModel<Model>::SetFrictionMode(int mode) {
    this->ChangeModel().frictionMode = mode;
}

// The kinds

template class TYVDynFrictionModel<VEQDynConstraintCollisionModel>;
// The template members are defined in this source file rather than in a header, so a new kind of
// model needs its own line here before other sources can link against them.
template class TYVDynSlidingModel<VEQDynRestitutionCollisionModel>;
template class TYVDynPenaltyModel<VEQDynImpactCollisionModel>;
template class TYVDynPenaltyModel<VEQDynAreaCollisionModel>;

TYVDynConstraintCollisionModel* TYVDynFactory::CreateConstraintCollisionModel() {
    return Create<TYVDynConstraintCollisionModel>(allocator_);
}

TYVDynConstraintCollisionModel::TYVDynConstraintCollisionModel(VEQDynConstraintCollisionModel& implementation,
                                                               TYVDynFactory& factory)
    : TYVDynFrictionModel(implementation, factory) {}

double TYVDynConstraintCollisionModel::GetRestitution() const {
    return GetModel().restitution;
}
void TYVDynConstraintCollisionModel::SetRestitution(double restitution) {
    if (RefuseBadNumbers(*this, restitution)) return;
    // Restitution is a ratio of speeds, so there is no unit to convert.
    ChangeModel().restitution = restitution;
}

TYVDynRestitutionCollisionModel* TYVDynFactory::CreateRestitutionCollisionModel() {
    return Create<TYVDynRestitutionCollisionModel>(allocator_);
}

TYVDynRestitutionCollisionModel::TYVDynRestitutionCollisionModel(VEQDynRestitutionCollisionModel& implementation,
                                                                 TYVDynFactory& factory)
    : TYVDynSlidingModel(implementation, factory) {}

double TYVDynRestitutionCollisionModel::GetRestitution() const {
    return GetModel().restitution;
}
void TYVDynRestitutionCollisionModel::SetRestitution(double restitution) {
    if (RefuseBadNumbers(*this, restitution)) return;
    ChangeModel().restitution = restitution;
}

TYVDynImpactCollisionModel* TYVDynFactory::CreateImpactCollisionModel() {
    // Create can return null, which is passed on to the host. The scaling belongs right here,
    // before the host can call a setter: the setters store converted values, and scaling those
    // again would apply the factor twice.
    auto* model = Create<TYVDynImpactCollisionModel>(allocator_);
    if (model) model->ScaleDistance(GetScaleDistance());  // the defaults are in the host's units
    return model;
}

TYVDynImpactCollisionModel::TYVDynImpactCollisionModel(VEQDynImpactCollisionModel& implementation,
                                                       TYVDynFactory& factory)
    : TYVDynPenaltyModel(implementation, factory) {}

double TYVDynImpactCollisionModel::GetForceExponent() const {
    return GetModel().forceExponent;
}
void TYVDynImpactCollisionModel::SetForceExponent(double exponent) {
    if (RefuseBadNumbers(*this, exponent)) return;
    ChangeModel().forceExponent = exponent;
}

TYVDynAreaCollisionModel* TYVDynFactory::CreateAreaCollisionModel() {
    // As for the impact model, except that ScaleDistance here also divides stiffness and damping
    // by the square of the distance scale.
    auto* model = Create<TYVDynAreaCollisionModel>(allocator_);
    if (model) model->ScaleDistance(GetScaleDistance());  // the defaults are in the host's units
    return model;
}

TYVDynAreaCollisionModel::TYVDynAreaCollisionModel(VEQDynAreaCollisionModel& implementation, TYVDynFactory& factory)
    : TYVDynPenaltyModel(implementation, factory) {}

bool TYVDynAreaCollisionModel::GetAreaFlag() const {
    return GetModel().areaFlag;
}
void TYVDynAreaCollisionModel::SetAreaFlag(bool growing) {
    ChangeModel().areaFlag = growing;
}

void TYVDynAreaCollisionModel::SetDynamicFriction(double friction) {
    // The base method makes the same check but returns nothing, so without this line a refused
    // number would still set dynamicFrictionSet.
    if (RefuseBadNumbers(*this, friction)) return;
    TYVDynPenaltyModel::SetDynamicFriction(friction);
    // Records that a value was given, which the number alone could not tell. Calling the base
    // method directly would skip this.
    ChangeModel().dynamicFrictionSet = true;
}
