#include "Model/Contacts/ContactFriction.h"

#include <cmath>

#include "Model/Contacts/ContactMaterials.h"
#include "Model/Contacts/VEQDynCollisionRule.h"
#include "Model/Simulation.h"
#include "Model/VEQDynPhysicHelper.h"

double GrowingFriction::GetCoefficient(double speed) const {
    if (speed >= fullSpeed) return coefficient;
    const double t = speed / fullSpeed;
    return coefficient * (beginsGently ? RiseSmoothly(t, 1.0) : t * (2.0 - t));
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

namespace {

/// Above the speed from which on it is full, it goes over to another coefficient.
GrowingFriction Find(const VEQDynImpactParameters& model, double speed) {
    const double low = model.dynamicFrictionSpeed, high = model.frictionSpeed;
    if (speed < low) return {model.dynamicFriction, low, true};
    const double share = speed < high ? RiseSmoothly(speed - low, high - low) : 1.0;
    return {std::lerp(model.dynamicFriction, model.friction, share), low, true};
}

/// Of a restitution model or a pair of materials.
template <class Parameters>
GrowingFriction Find(const Parameters& values, double speed) {
    const FrictionLaw law{values.dynamicFriction, values.friction, values.dynamicFrictionSpeed, values.frictionSpeed};
    return {law.GetCoefficient(speed)};
}

}  // namespace

GrowingFriction FindFrictionBySpeed(const VEQDynCollision& contact, double speed) {
    const VEQDynCollisionModel* model =
        contact.GetCollisionRule() ? contact.GetCollisionRule()->GetCollisionModel() : nullptr;
    if (!model) {
        const VEQDynContactData& found = contact.GetContactInfo();
        const VEQDynCollidable &a = *contact.GetCollidableA(), &b = *contact.GetCollidableB();
        return Find(CombineContactMaterials(a.GetSolver() ? &a.GetSolver()->GetMaterialPairs() : nullptr, a,
                                            found.featureA, b, found.featureB),
                    speed);
    }
    switch (model->GetType()) {
        case CollisionModelImpact:
            return Find(
                static_cast<const VEQDynImpactParameters&>(static_cast<const VEQDynImpactCollisionModel&>(*model)),
                speed);
        case CollisionModelRestitution:
            return Find(static_cast<const VEQDynRestitutionCollisionModel&>(*model), speed);
        default:  // the host has exchanged it since
            return {GetRestitutionAndFriction(*model).friction};
    }
}
