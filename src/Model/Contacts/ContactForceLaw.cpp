#include "Model/Contacts/ContactForceLaw.h"

#include <TYVDynamics/TYVDynFactory.h>

#include <algorithm>
#include <cmath>

#include "Driver/VEQDynCollisionRule.h"
#include "Driver/VEQDynSolver.h"
#include "Model/Contacts/ContactMaterials.h"

namespace {

double Smooth(double x, double end) {
    const double t = x < end ? x / end : 1.0;
    return t * t * (3.0 - 2.0 * t);
}

/// The depth counts in the host's units: its power has no others.
void AddSpring(const VEQDynImpactParameters& model, double depth, double hostLength, ContactForceLaw& law) {
    if (!(depth > 0.0)) {
        law.stiffness = model.forceExponent == 1.0 ? model.stiffness : 0.0;
        return;
    }
    const double perDepth = model.stiffness * std::pow(depth / hostLength, model.forceExponent - 1.0);
    law.force = perDepth * depth;
    law.stiffness = model.forceExponent * perDepth;
}

/// Above the speed from which on it is full, it goes over to another coefficient.
GrowingFriction GetFriction(const VEQDynImpactParameters& model, double speed) {
    const double low = model.dynamicFrictionSpeed, high = model.frictionSpeed;
    if (speed < low) return {model.dynamicFriction, low, true};
    const double share = speed < high ? Smooth(speed - low, high - low) : 1.0;
    return {std::lerp(model.dynamicFriction, model.friction, share), low, true};
}

/// That of the materials, unless the rule wants its model's.
GrowingFriction GetFriction(const VEQDynAreaParameters& model, const VEQDynCollisionRule& rule,
                            const VEQDynCollision& contact) {
    const VEQDynCollidable &a = *contact.GetCollidableA(), &b = *contact.GetCollidableB();
    if (!rule.useModelParameters) {
        const VEQDynContactData& data = contact.GetContactInfo();
        VEQDynSolver* solver = a.GetSolver();
        const VEQDynContactProperties materials =
            CombineContactMaterials(solver ? &solver->GetMaterialPairs() : nullptr, a, data.featureA, b, data.featureB);
        return {materials.friction, materials.frictionSpeed};
    }
    return model.dynamicFrictionSet ? GrowingFriction{model.dynamicFriction, model.dynamicFrictionSpeed}
                                    : GrowingFriction{model.friction, model.frictionSpeed};
}

/// Some models leave out the spring or the damper when bodies part.
template <class Parameters>
void ChooseParts(const Parameters& model, double partingSpeed, ContactForceLaw& law) {
    if (partingSpeed > 0.0 && model.frictionMode == eDampingExpansion) law.force = law.stiffness = 0.0;
    if (partingSpeed > 0.0 && model.frictionMode == eElasticExpansion) law.damping = 0.0;
}

template <class Parameters>
double GetDamping(const Parameters& model) {
    return model.dampingCoefficient != 0.0 ? model.stiffness / model.dampingCoefficient : model.damping;
}

}  // namespace

double GrowingFriction::GetCoefficient(double speed) const {
    if (speed >= fullSpeed) return coefficient;
    const double t = speed / fullSpeed;
    return coefficient * (beginsGently ? Smooth(t, 1.0) : t * (2.0 - t));
}

double GrowingFriction::Brake(double speed, double braking) const {
    double low = 0.0, high = speed;  // the faster, the more is taken away
    constexpr int nbHalvings = 40;
    for (int i = 0; i < nbHalvings; ++i) {
        const double middle = 0.5 * (low + high);
        (middle + braking * GetCoefficient(middle) > speed ? high : low) = middle;
    }
    return high;
}

std::optional<ContactForceLaw> FindContactForceLaw(const VEQDynCollision& contact) {
    const VEQDynCollisionRule* rule = contact.GetCollisionRule();
    const VEQDynCollisionModel* any = rule ? rule->GetCollisionModel() : nullptr;
    if (!any || (any->GetType() != CollisionModelImpact && any->GetType() != CollisionModelArea)) return std::nullopt;
    const VEQDynContactData& data = contact.GetContactInfo();
    const VEQTYV3Vector velocity = contact.GetBodyPointVelocity(0) - contact.GetBodyPointVelocity(1);
    const double partingSpeed = Dot(velocity, data.normal), depth = std::max(data.depth, 0.0);
    const double speed = (velocity - partingSpeed * data.normal).Norm();
    ContactForceLaw law;
    if (any->GetType() == CollisionModelImpact) {
        const auto& model = static_cast<const VEQDynImpactCollisionModel&>(*any);
        const VEQDynSolver* solver = contact.GetCollidableA()->GetSolver();
        if ((model.stiffness == 0.0 && model.damping == 0.0) || !solver) return std::nullopt;
        AddSpring(model, depth, solver->GetFactory().GetScaleDistance(), law);
        law.damping = GetDamping(model) * Smooth(depth, model.contactDistance);
        law.pulls = true;
        ChooseParts(model, partingSpeed, law);
        law.friction = GetFriction(model, speed);
        return law;
    }
    const auto& model = static_cast<const VEQDynAreaCollisionModel&>(*any);
    if ((model.stiffness == 0.0 && model.damping == 0.0) || !(data.area > 0.0)) return std::nullopt;
    law.stiffness = model.stiffness * data.area;
    law.force = law.stiffness * depth;
    law.damping = GetDamping(model) * data.area;
    if (model.areaFlag && depth < model.contactDistance) law.damping *= depth / model.contactDistance;
    ChooseParts(model, partingSpeed, law);
    law.friction = GetFriction(model, *rule, contact);
    return law;
}
