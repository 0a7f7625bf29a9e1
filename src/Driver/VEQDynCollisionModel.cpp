#include "Driver/VEQDynCollisionModel.h"

VEQDynConstraintParameters GetRestitutionAndFriction(const VEQDynCollisionModel& model) {
    const auto frictions = [](const auto& parameters, double restitution) {
        return VEQDynConstraintParameters{restitution, parameters.friction, parameters.dynamicFriction};
    };
    switch (model.GetType()) {
        case CollisionModelImpact:
            return frictions(static_cast<const VEQDynImpactCollisionModel&>(model), 0.0);
        case CollisionModelRestitution: {
            const auto& parameters = static_cast<const VEQDynRestitutionCollisionModel&>(model);
            return frictions(parameters, parameters.restitution);
        }
        case CollisionModelArea:
            return frictions(static_cast<const VEQDynAreaCollisionModel&>(model), 0.0);
        default:
            return static_cast<const VEQDynConstraintCollisionModel&>(model);
    }
}
