/*
 * Gives the host access to a collision rule: its collidables, its model, its tolerance and its
 * overrides. Model parameters are not kept in the rule. Set and Get look up the rule's current
 * model and call the member that belongs to its kind, so the value lands in the model object. A
 * model therefore has to be in place before its parameters are set, since values given without one
 * are dropped. Overrides and tolerance belong to the rule itself and need no model.
 */
#include <TYVDynamics/TYVDynCollisionRule.h>

#include <TYVDynamics/TYVDynCollidable.h>
#include <TYVDynamics/TYVDynCollisionModel.h>

#include "Facades/HostValues.h"
#include "Model/Contacts/VEQDynCollisionRule.h"

TYVDynCollisionRule::TYVDynCollisionRule(VEQDynCollisionRule& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

VEQDynCollisionRule& TYVDynCollisionRule::GetTYVDynCollisionRuleImpl() const {
    return static_cast<VEQDynCollisionRule&>(*GetImplementation());
}

void TYVDynCollisionRule::ScaleDistance(double factor) {
    VEQDynCollisionRule& rule = GetTYVDynCollisionRuleImpl();
    // The stored tolerance is already in implementation units, so it is multiplied directly. The
    // public SetTolerance would convert it a second time.
    rule.SetTolerance(rule.GetTolerance() * factor);
}

TYVDynCollisionRuleType TYVDynCollisionRule::GetType() const {
    return GetTYVDynCollisionRuleImpl().GetType();
}

// Members

namespace {

TYVDynCollidable* ToPublic(const VEQDynCollidable* collidable) {
    // Passes null on, so GetCollidable and GetReferenceCollidable return null when the
    // implementation has no collidable to give.
    return collidable ? static_cast<TYVDynCollidable*>(collidable->GetPublicObject()) : nullptr;
}

}  // namespace

int TYVDynCollisionRule::GetNbCollidables() const {
    return GetTYVDynCollisionRuleImpl().GetNbCollidables();
}

TYVDynCollidable* TYVDynCollisionRule::GetCollidable(int i) const {
    return ToPublic(GetTYVDynCollisionRuleImpl().GetCollidable(i));
}

TYVDynCollidable* TYVDynCollisionRule::GetReferenceCollidable() const {
    return ToPublic(GetTYVDynCollisionRuleImpl().GetReferenceCollidable());
}

bool TYVDynCollisionRule::ContainsCollidable(const TYVDynCollidable* collidable) const {
    // The search runs from the other side: the collidable is asked for its entry for this rule. A
    // null collidable counts as not contained.
    return collidable && collidable->GetTYVDynCollidableImpl().FindRuleEntry(GetTYVDynCollisionRuleImpl());
}

// The model and its parameters

void TYVDynCollisionRule::SetCollisionModel(TYVDynCollisionModel* model) {
    // A null model leaves the current one in place.
    if (model) GetTYVDynCollisionRuleImpl().SetCollisionModel(&model->GetTYVDynCollisionModelImpl());
}

TYVDynCollisionModel* TYVDynCollisionRule::GetCollisionModel() const {
    const VEQDynCollisionModel* model = GetTYVDynCollisionRuleImpl().GetCollisionModel();
    // Leads from the implementation back to the object the host knows. Set and Get depend on this,
    // because the kinds they cast to are public classes.
    return model ? static_cast<TYVDynCollisionModel*>(model->GetPublicObject()) : nullptr;
}

void TYVDynCollisionRule::SetUseModelParameters(bool useModel) {
    GetTYVDynCollisionRuleImpl().useModelParameters = useModel;
}

namespace {

using Constraint = TYVDynConstraintCollisionModel;
using Impact = TYVDynImpactCollisionModel;
using Restitution = TYVDynRestitutionCollisionModel;
using Area = TYVDynAreaCollisionModel;

/// Calls the one of the setters that belongs to the kind of the rule's model, if there is one.
template <class Value, class... Kinds>
void Set(const TYVDynCollisionRule& rule, Value value, void (Kinds::*... setters)(Value)) {
    TYVDynCollisionModel* model = rule.GetCollisionModel();
    // A pointer such as &Impact::SetFriction names an inherited member, so Kind is deduced as the
    // base template for that kind's implementation model. These bases differ from kind to kind, so
    // at most one cast succeeds. Without a model every cast gives null and no setter runs.
    const auto call = [&]<class Kind>(void (Kind::*setter)(Value)) {
        if (auto* kind = dynamic_cast<Kind*>(model)) (kind->*setter)(value);
    };
    (call(setters), ...);
    // The setters write to the model alone, so the rule has to be told separately. This runs even
    // when no setter matched or the setter refused the number.
    rule.GetTYVDynCollisionRuleImpl().ContactsChanged();
}

/// The same for getters; without one, the value of a model that does not have the parameter.
template <class Value, class... Kinds>
Value Get(const TYVDynCollisionModel* model, Value value, Value (Kinds::*... getters)() const) {
    // The value passed in is the fallback and is replaced only if the model's kind matches one of
    // the getters. For example, GetForceExponent on a constraint model passes in 1.0 and gets 1.0
    // back.
    const auto call = [&]<class Kind>(Value (Kind::*getter)() const) {
        if (auto* kind = dynamic_cast<const Kind*>(model)) value = (kind->*getter)();
    };
    (call(getters), ...);
    return value;
}

}  // namespace

void TYVDynCollisionRule::SetRestitution(double restitution) {
    // Impact and area models have no restitution, so on them this changes no parameter and
    // GetRestitution returns 0.0.
    Set(*this, restitution, &Constraint::SetRestitution, &Restitution::SetRestitution);
}
double TYVDynCollisionRule::GetRestitution() const {
    return Get(GetCollisionModel(), 0.0, &Constraint::GetRestitution, &Restitution::GetRestitution);
}

void TYVDynCollisionRule::SetFriction(double friction) {
    // The area model is missing on purpose of the mapping: its friction is reached through
    // SetDynamicFriction of the rule.
    Set(*this, friction, &Constraint::SetFriction, &Impact::SetFriction, &Restitution::SetFriction);
}
double TYVDynCollisionRule::GetFriction() const {
    return Get(GetCollisionModel(), 0.0, &Constraint::GetFriction, &Impact::GetFriction, &Restitution::GetFriction);
}

void TYVDynCollisionRule::SetFrictionSpeed(double speed) {
    Set(*this, speed, &Impact::SetFrictionSpeed, &Restitution::SetFrictionSpeed);
}
double TYVDynCollisionRule::GetFrictionSpeed() const {
    return Get(GetCollisionModel(), 0.0, &Impact::GetFrictionSpeed, &Restitution::GetFrictionSpeed);
}

void TYVDynCollisionRule::SetDynamicFriction(double friction) {
    // For an area model, the rule's dynamic friction is the model's friction. Setting 0.3 here
    // makes the model's GetFriction return 0.3, while the rule's GetFriction still returns 0.0.
    // The model's own dynamic friction is reached through SetAreaDynamicFriction.
    Set(*this, friction, &Constraint::SetDynamicFriction, &Impact::SetDynamicFriction, &Restitution::SetDynamicFriction,
        &Area::SetFriction);
}
double TYVDynCollisionRule::GetDynamicFriction() const {
    // Has to list the same kinds and the matching members as the setter, or a value would not read
    // back.
    return Get(GetCollisionModel(), 0.0, &Constraint::GetDynamicFriction, &Impact::GetDynamicFriction,
               &Restitution::GetDynamicFriction, &Area::GetFriction);
}

void TYVDynCollisionRule::SetDynamicFrictionSpeed(double speed) {
    // Speeds follow the same mapping as the coefficients, with the area model's friction speed
    // reached from here. The constraint model has no friction speeds and is left out.
    Set(*this, speed, &Impact::SetDynamicFrictionSpeed, &Restitution::SetDynamicFrictionSpeed, &Area::SetFrictionSpeed);
}
double TYVDynCollisionRule::GetDynamicFrictionSpeed() const {
    return Get(GetCollisionModel(), 0.0, &Impact::GetDynamicFrictionSpeed, &Restitution::GetDynamicFrictionSpeed,
               &Area::GetFrictionSpeed);
}

void TYVDynCollisionRule::SetAreaDynamicFriction(double friction) {
    // This is the area model's own SetDynamicFriction, not the inherited one, so it also sets the
    // model's dynamicFrictionSet.
    Set(*this, friction, &Area::SetDynamicFriction);
}
double TYVDynCollisionRule::GetAreaDynamicFriction() const {
    return Get(GetCollisionModel(), 0.0, &Area::GetDynamicFriction);
}

void TYVDynCollisionRule::SetAreaDynamicFrictionSpeed(double speed) {
    Set(*this, speed, &Area::SetDynamicFrictionSpeed);
}
double TYVDynCollisionRule::GetAreaDynamicFrictionSpeed() const {
    return Get(GetCollisionModel(), 0.0, &Area::GetDynamicFrictionSpeed);
}

void TYVDynCollisionRule::SetStiffness(double stiffness) {
    // The value travels in the host's units, and the model's setter converts it with the unit of
    // its kind. Converting here as well would apply the scale twice.
    Set(*this, stiffness, &Impact::SetStiffness, &Area::SetStiffness);
}
double TYVDynCollisionRule::GetStiffness() const {
    return Get(GetCollisionModel(), 0.0, &Impact::GetStiffness, &Area::GetStiffness);
}

void TYVDynCollisionRule::SetDamping(double damping) {
    Set(*this, damping, &Impact::SetDamping, &Area::SetDamping);
}
double TYVDynCollisionRule::GetDamping() const {
    return Get(GetCollisionModel(), 0.0, &Impact::GetDamping, &Area::GetDamping);
}

void TYVDynCollisionRule::SetAreaFlag(bool growing) {
    Set(*this, growing, &Area::SetAreaFlag);
}
bool TYVDynCollisionRule::GetAreaFlag() const {
    return Get(GetCollisionModel(), false, &Area::GetAreaFlag);
}

void TYVDynCollisionRule::SetContactDistance(double distance) {
    Set(*this, distance, &Impact::SetContactDistance, &Area::SetContactDistance);
}
double TYVDynCollisionRule::GetContactDistance() const {
    return Get(GetCollisionModel(), 0.0, &Impact::GetContactDistance, &Area::GetContactDistance);
}

void TYVDynCollisionRule::SetForceExponent(double exponent) {
    Set(*this, exponent, &Impact::SetForceExponent);
}
double TYVDynCollisionRule::GetForceExponent() const {
    // The fallback is 1.0 and not 0.0, because an exponent of 1 leaves the base as it is.
    return Get(GetCollisionModel(), 1.0, &Impact::GetForceExponent);
}

void TYVDynCollisionRule::SetFrictionMode(int mode) {
    Set(*this, mode, &Impact::SetFrictionMode, &Area::SetFrictionMode);
}
int TYVDynCollisionRule::GetFrictionMode() const {
    return Get(GetCollisionModel(), 0, &Impact::GetFrictionMode, &Area::GetFrictionMode);
}

void TYVDynCollisionRule::SetDampingCoefficient(double coefficient) {
    Set(*this, coefficient, &Impact::SetDampingCoefficient, &Area::SetDampingCoefficient);
}
double TYVDynCollisionRule::GetDampingCoefficient() const {
    return Get(GetCollisionModel(), 0.0, &Impact::GetDampingCoefficient, &Area::GetDampingCoefficient);
}

double TYVDynCollisionRule::ComputeAreaStiffness(double e1, double nu1, double t1, double e2, double nu2,
                                                 double t2) const {
    // A static calculation that reads nothing from this rule and stores nothing in it. Arguments
    // and result pass through without unit conversion.
    return VEQDynCollisionRule::ComputeAreaStiffness(e1, nu1, t1, e2, nu2, t2);
}

// Values for the host

void TYVDynCollisionRule::SetRestitutionOverride(bool flag, double restitution) {
    if (RefuseBadNumbers(*this, restitution)) return;
    // The first member marks the override as given, the second is the host's flag and the third
    // the value. An override with a false flag is therefore still reported by
    // HasRestitutionOverride. The model is not touched and ContactsChanged is not called.
    GetTYVDynCollisionRuleImpl().restitutionOverride = {true, flag, restitution};
}
void TYVDynCollisionRule::GetRestitutionOverride(bool* flag, double* restitution) const {
    // Returns what is stored whether or not an override was given; HasRestitutionOverride tells
    // the two cases apart.
    const VEQDynCollisionRule::Override& stored = GetTYVDynCollisionRuleImpl().restitutionOverride;
    *flag = stored.flag;
    *restitution = stored.value;
}

void TYVDynCollisionRule::SetFrictionOverride(bool flag, double friction) {
    // A refused number leaves an earlier override, including its flag, as it was.
    if (RefuseBadNumbers(*this, friction)) return;
    GetTYVDynCollisionRuleImpl().frictionOverride = {true, flag, friction};
}
void TYVDynCollisionRule::GetFrictionOverride(bool* flag, double* friction) const {
    const VEQDynCollisionRule::Override& stored = GetTYVDynCollisionRuleImpl().frictionOverride;
    *flag = stored.flag;
    *friction = stored.value;
}

void TYVDynCollisionRule::SetDynamicFrictionOverride(double friction) {
    if (RefuseBadNumbers(*this, friction)) return;
    // This override has no flag for the host, so that place is filled with false and only the
    // value is read back.
    GetTYVDynCollisionRuleImpl().dynamicFrictionOverride = {true, false, friction};
}
double TYVDynCollisionRule::GetDynamicFrictionOverride() const {
    return GetTYVDynCollisionRuleImpl().dynamicFrictionOverride.value;
}

bool TYVDynCollisionRule::HasRestitutionOverride() const {
    return GetTYVDynCollisionRuleImpl().restitutionOverride.set;
}
bool TYVDynCollisionRule::HasFrictionOverride() const {
    return GetTYVDynCollisionRuleImpl().frictionOverride.set;
}
bool TYVDynCollisionRule::HasDynamicFrictionOverride() const {
    return GetTYVDynCollisionRuleImpl().dynamicFrictionOverride.set;
}

void TYVDynCollisionRule::SetSecondFrictionOverride(double friction) {
    if (RefuseBadNumbers(*this, friction)) return;
    GetTYVDynCollisionRuleImpl().secondFrictionOverride = {true, false, friction};
}
void TYVDynCollisionRule::GetSecondFrictionOverride(bool* isSet, double* friction) const {
    // Hands out the set member, where GetFrictionOverride hands out the flag, so one call tells
    // both whether a value was given and what it is.
    const VEQDynCollisionRule::Override& stored = GetTYVDynCollisionRuleImpl().secondFrictionOverride;
    *isSet = stored.set;
    *friction = stored.value;
}

void TYVDynCollisionRule::SetTolerance(double tolerance) {
    // OrInfinite lets an infinite tolerance through, which a plain number would not be allowed.
    if (RefuseBadNumbers(*this, OrInfinite{tolerance})) return;
    GetTYVDynCollisionRuleImpl().SetTolerance(ToImplDistance(*GetTYVDynFactory(), tolerance));
}
double TYVDynCollisionRule::GetTolerance() const {
    return FromImplDistance(*GetTYVDynFactory(), GetTYVDynCollisionRuleImpl().GetTolerance());
}
