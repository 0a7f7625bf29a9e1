#include "Model/Contacts/VEQDynCollisionModel.h"

#include <TYVDynamics/TYVDynCollisionModel.h>

#include "Frame/PublishObject.h"

namespace {

template <class Public>
VEQDynPublicRef<VEQDynCollisionModel> CloneAs(TYVDynFactory& factory, const VEQDynCollisionModel& source) {
    using Model = typename Public::Implementation;
    VEQMemAllocator& allocator = source.GetMemAllocator();
    Public* object = factory.Publish<Public>(new (allocator) Model(allocator, static_cast<const Model&>(source)));
    const VEQDynPublicRef<VEQDynCollisionModel> model(object ? &object->GetTYVDynCollisionModelImpl() : nullptr);
    factory.Release(object);
    return model;
}

}  // namespace

VEQDynPublicRef<VEQDynCollisionModel> VEQDynCollisionModel::Clone(TYVDynFactory& factory) const {
    switch (GetType()) {
        case CollisionModelImpact:
            return CloneAs<TYVDynImpactCollisionModel>(factory, *this);
        case CollisionModelRestitution:
            return CloneAs<TYVDynRestitutionCollisionModel>(factory, *this);
        case CollisionModelArea:
            return CloneAs<TYVDynAreaCollisionModel>(factory, *this);
        default:
            return CloneAs<TYVDynConstraintCollisionModel>(factory, *this);
    }
}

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
        case CollisionModelArea: {  // one of its two frictions counts, at any speed
            const auto& parameters = static_cast<const VEQDynAreaCollisionModel&>(model);
            const double friction = parameters.dynamicFrictionSet ? parameters.dynamicFriction : parameters.friction;
            return {0.0, friction, friction};
        }
        default:
            return static_cast<const VEQDynConstraintCollisionModel&>(model);
    }
}

bool HasFrictionSpeeds(const VEQDynCollisionModel& model) {
    if (model.GetType() != CollisionModelRestitution) return model.GetType() == CollisionModelImpact;
    const auto& parameters = static_cast<const VEQDynRestitutionCollisionModel&>(model);
    return parameters.frictionSpeed > 0.0 || parameters.dynamicFrictionSpeed > 0.0;
}
