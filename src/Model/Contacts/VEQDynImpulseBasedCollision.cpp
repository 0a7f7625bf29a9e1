#include "Model/Contacts/VEQDynImpulseBasedCollision.h"

#include <algorithm>
#include <cmath>

#include "Model/Contacts/ContactMaterials.h"
#include "Model/Contacts/VEQDynCollisionRule.h"
#include "Model/Simulation.h"
#include "Model/VEQDynPhysical.h"

namespace {

/// No contact bounces back faster than so many times its approach.
constexpr double largestRestitution = 5.0;

/// Friction rises or falls from the value at rest to that of sliding surfaces, between the two speeds of the pair.
FrictionLaw FindFrictionLaw(const VEQDynCollision& collision, const VEQDynContactLaw& law) {
    double restingSpeed = 0.0, slidingSpeed = 0.0;
    const VEQDynCollisionModel* model = law.rule ? law.rule->GetCollisionModel() : nullptr;
    if (model && model->GetType() == CollisionModelRestitution) {
        const auto& parameters = static_cast<const VEQDynRestitutionCollisionModel&>(*model);
        restingSpeed = parameters.dynamicFrictionSpeed;
        slidingSpeed = parameters.frictionSpeed;
    } else if (!model) {
        const VEQDynContactData& contact = collision.GetContactInfo();
        const Simulation* solver = collision.GetSolver();
        const VEQDynContactProperties combined =
            CombineContactMaterials(solver ? &solver->GetMaterialPairs() : nullptr, *collision.GetCollidableA(),
                                    contact.featureA, *collision.GetCollidableB(), contact.featureB);
        restingSpeed = combined.dynamicFrictionSpeed;
        slidingSpeed = combined.frictionSpeed;
    }
    return {law.dynamicFriction, law.friction, restingSpeed, slidingSpeed};
}

}  // namespace

VEQDynImpulseBasedCollision::VEQDynImpulseBasedCollision(VEQMemAllocator& allocator, VEQDynCollidable& a,
                                                         VEQDynCollidable& b, const VEQDynContactData& contact,
                                                         const VEQDynContactLaw& law)
    : VEQDynCollision(allocator, a, b, contact, law), frictionLaw_(FindFrictionLaw(*this, law)) {
    pushesApart_ = false;
}

void VEQDynImpulseBasedCollision::UpdateContact() {
    SetMotorsIgnored(false);
    ComputeContactFrame();
}

void VEQDynImpulseBasedCollision::ReportImpulse(double step) {
    const VEQTYV3Vector force = step > 0.0 ? impulse_ / step : VEQTYV3Vector();
    SetReactionWrenches({force, {}}, {-force, {}});
}

void VEQDynImpulseBasedCollision::SetTargetVelocity(double velocity, double maxImpulse) {
    hasTarget_ = true;
    targetVelocity_ = velocity;
    maxImpulse_ = maxImpulse;
}

bool VEQDynImpulseBasedCollision::ComputeImpulse(const VEQTYV3x3Matrix& response, double step,
                                                 const VEQTYV3Vector& acceleration, Response& result) {
    const VEQDynPhysical *a = a_->AsPhysical(), *b = b_->AsPhysical();
    result = {};
    if (!a || !b || (a->IsFixed() && b->IsFixed())) return false;

    const Simulation* solver = GetSolver();
    const bool ignoresInertia = solver && solver->IsInertiaIgnored();
    const bool isSpecial = solver && solver->IsSpecialModeActive();
    const VEQTYV3x3Matrix frame = GetContactFrame();
    const VEQTYV3Vector velocity = GetBodyPointVelocity(0) - GetBodyPointVelocity(1);
    const VEQTYV3Vector u = frame * velocity;
    VEQTYV3Vector& target = result.targetVelocity;

    if (hasTarget_) {
        target.z = u.z + (ignoresInertia ? 2 * targetVelocity_ : targetVelocity_ + step * acceleration.z);
        const double impulse = response(2, 2) != 0.0 ? -target.z / response(2, 2) : 0.0;
        result.impulse = impulse_ = impulse * contact_.normal;
        return true;
    }

    const double configured = solver ? solver->GetPermittedDepth() : 0.0;
    const double tolerance = GetCollisionRule() ? GetCollisionRule()->GetEffectiveTolerance(configured) : configured;
    const double depth = contact_.depth;
    const double restitution = law_.restitution;
    target = u + step * acceleration;
    result.friction = ComputeSpeedDependentFriction(*a, *b, frictionLaw_, contact_.point, eSliding, &contact_.normal);
    if (ignoresInertia) {
        target.z = step * acceleration.z - (std::min(depth, tolerance) + restitution * tolerance) / step;
        return true;
    }
    if (isSpecial) {
        if (depth > 0.2 * tolerance) {
            target.z = step * acceleration.z - 0.75 * std::min(0.5 * depth, tolerance) / step;
        }
        return true;
    }
    if (u.z >= -1e-6) return true;

    // The bounce must at least undo the speed that the bodies have gained while they sank into each other.
    double bounce = restitution;
    const double gained = -2 * acceleration.z * depth;
    if (acceleration.z <= 0.0 && gained > (1 + restitution) * (1 + restitution) * u.z * u.z) {
        bounce = std::min(largestRestitution, std::sqrt(gained) / std::abs(u.z) - 1);
    }
    target = {u.x, u.y, (1 + bounce) * u.z + step * acceleration.z};
    if (depth > 0.5 * tolerance) {
        const double pushOut = std::min(depth - 0.5 * tolerance, 0.01 * tolerance);
        if (pushOut > -target.z * step) target.z = -pushOut / step + std::min(step * acceleration.z, 0.0);
    }
    result.friction = frictionLaw_.dynamicCoefficient;
    return true;
}
