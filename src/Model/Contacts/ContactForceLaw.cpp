#include "Model/Contacts/ContactForceLaw.h"

#include <TYVDynamics/TYVDynFactory.h>

#include <algorithm>
#include <cmath>

#include "Model/Contacts/ContactMaterials.h"
#include "Model/Contacts/VEQDynCollisionRule.h"
#include "Model/Simulation.h"

namespace {

/// That of the materials, unless the rule wants its model's.
GrowingFriction GetFriction(const VEQDynAreaParameters& model, const VEQDynCollisionRule& rule,
                            const VEQDynCollision& contact) {
    const VEQDynCollidable &a = *contact.GetCollidableA(), &b = *contact.GetCollidableB();
    if (!rule.useModelParameters) {
        const VEQDynContactData& data = contact.GetContactInfo();
        Simulation* solver = a.GetSolver();
        const VEQDynContactProperties materials =
            CombineContactMaterials(solver ? &solver->GetMaterialPairs() : nullptr, a, data.featureA, b, data.featureB);
        return {materials.friction, materials.frictionSpeed};
    }
    return model.dynamicFrictionSet ? GrowingFriction{model.dynamicFriction, model.dynamicFrictionSpeed}
                                    : GrowingFriction{model.friction, model.frictionSpeed};
}

template <class Parameters>
double GetDamping(const Parameters& model) {
    return model.dampingCoefficient != 0.0 ? model.stiffness / model.dampingCoefficient : model.damping;
}

}  // namespace

double ContactForceLaw::GetDamping(double depth) const {
    depth = std::max(depth, 0.0);
    if (risesSmoothly) return damping * RiseSmoothly(depth, fullDepth);
    return depth < fullDepth ? damping * depth / fullDepth : damping;
}

ContactForceLaw ContactForceLaw::GetPart(double partingSpeed) const {
    ContactForceLaw part = *this;
    if (partingSpeed > 0.0 && !springsBack) part.stiffness = 0.0;
    if (partingSpeed > 0.0 && !dampsParting) part.damping = 0.0;
    return part;
}

double ContactForceLaw::GetForce(double depth) const {
    return depth > 0.0 ? stiffness * (exponent == 1.0 ? depth : std::pow(depth, exponent)) : 0.0;
}

namespace {

/// Where the way is this short, as a share of the depths, the forces at its ends tell more than their energies.
constexpr double shortWay = 1e-4;

bool IsShort(double from, double to) {
    return std::abs(to - from) <= shortWay * std::max(std::abs(from), std::abs(to));
}

}  // namespace

double ContactForceLaw::ComputeMeanForce(double from, double to) const {
    if (IsShort(from, to)) return 0.5 * (GetForce(from) + GetForce(to));
    const auto getEnergy = [&](double depth) { return GetForce(depth) * depth / (exponent + 1.0); };
    return (getEnergy(to) - getEnergy(from)) / (to - from);
}

double ContactForceLaw::ComputeSlope(double from, double to) const {
    if (!IsShort(from, to)) return (GetForce(to) - ComputeMeanForce(from, to)) / (to - from);
    return to > 0.0 ? 0.5 * exponent * GetForce(to) / to : 0.0;
}

std::optional<ContactForceLaw> FindContactForceLaw(const VEQDynCollision& contact) {
    const VEQDynCollisionRule* rule = contact.GetCollisionRule();
    const VEQDynCollisionModel* any = rule ? rule->GetCollisionModel() : nullptr;
    if (!any || (any->GetType() != CollisionModelImpact && any->GetType() != CollisionModelArea)) return std::nullopt;
    const VEQDynContactData& data = contact.GetContactInfo();
    const VEQTYV3Vector velocity = contact.GetBodyPointVelocity(0) - contact.GetBodyPointVelocity(1);
    const double speed = (velocity - Dot(velocity, data.normal) * data.normal).Norm();
    ContactForceLaw law;
    const auto chooseParts = [&law](int mode) {
        law.springsBack = mode != eDampingExpansion;
        law.dampsParting = mode != eElasticExpansion;
    };
    if (any->GetType() == CollisionModelImpact) {
        const auto& model = static_cast<const VEQDynImpactCollisionModel&>(*any);
        const Simulation* solver = contact.GetCollidableA()->GetSolver();
        if ((model.stiffness == 0.0 && model.damping == 0.0) || !solver) return std::nullopt;
        // The depth counts in the host's units: its power has no others.
        law.stiffness = model.stiffness * std::pow(solver->GetFactory().GetScaleDistance(), 1.0 - model.forceExponent);
        law.exponent = model.forceExponent;
        law.damping = GetDamping(model);
        law.fullDepth = model.contactDistance;
        law.risesSmoothly = true;
        law.pulls = true;
        chooseParts(model.frictionMode);
        law.friction = FindFrictionBySpeed(contact, speed);
        return law;
    }
    const auto& model = static_cast<const VEQDynAreaCollisionModel&>(*any);
    if ((model.stiffness == 0.0 && model.damping == 0.0) || !(data.area > 0.0)) return std::nullopt;
    law.stiffness = model.stiffness * data.area;
    law.damping = GetDamping(model) * data.area;
    if (model.areaFlag) law.fullDepth = model.contactDistance;
    chooseParts(model.frictionMode);
    law.friction = GetFriction(model, *rule, contact);
    return law;
}
