#include "Model/Contacts/VEQDynArealCollisionReaction.h"

#include <algorithm>

#include "Model/Contacts/VEQDynCollisionRule.h"
#include "Model/VEQDynPhysicHelper.h"
#include "Model/VEQDynPhysical.h"

namespace {

const VEQDynAreaCollisionModel* GetAreaModel(const VEQDynCollisionRule* rule) {
    const VEQDynCollisionModel* model = rule ? rule->GetCollisionModel() : nullptr;
    return model && model->GetType() == CollisionModelArea ? static_cast<const VEQDynAreaCollisionModel*>(model)
                                                           : nullptr;
}

/// Pressure of two bodies that sink into each other by a depth, at an approach speed that is negative when they part.
double ComputeNormalForce(const VEQDynAreaParameters& model, double area, double depth, double approach) {
    const double damping = model.dampingCoefficient != 0.0 ? model.stiffness / model.dampingCoefficient : model.damping;
    const double stiff = model.stiffness * area * depth;
    double damped = damping * area * approach;
    if (model.areaFlag && depth < model.contactDistance) damped *= depth / model.contactDistance;
    const bool parting = approach < 0.0;
    if (model.frictionMode == 1 && parting) return std::max(damped, 0.0);
    if (model.frictionMode == 2 && parting) return std::max(stiff, 0.0);
    return std::max(stiff + damped, 0.0);
}

}  // namespace

VEQDynArealCollisionReaction::Friction VEQDynArealCollisionReaction::GetFrictionParameters(
    const VEQDynCollisionRule& rule) {
    const VEQDynAreaCollisionModel* model = GetAreaModel(&rule);
    if (!model) return {};
    return model->dynamicFrictionSet ? Friction{model->dynamicFriction, model->dynamicFrictionSpeed}
                                     : Friction{model->friction, model->frictionSpeed};
}

void VEQDynArealCollisionReaction::DistributeContactForces() {
    const VEQDynPhysical *a = a_->AsPhysical(), *b = b_->AsPhysical();
    if (!a || !b) return;
    ComputeContactForce();
    const VEQDynAreaCollisionModel* model = GetAreaModel(GetCollisionRule());
    const Friction friction = model ? GetFrictionParameters(*GetCollisionRule()) : Friction{law_.friction, 0.0};

    const VEQTYV3Vector& n = contact_.normal;
    const VEQTYV3Vector velocity = ComputeRelativeContactVelocity(*a, *b, contact_.point, true).linear;
    const double approach = -Dot(velocity, n);
    const VEQDynAreaParameters parameters =
        model ? static_cast<const VEQDynAreaParameters&>(*model) : VEQDynAreaParameters();
    const double normalForce = ComputeNormalForce(parameters, contact_.area, contact_.depth, approach);

    // Below its speed the friction law rises from nothing, so that it has no jump where the sliding turns round.
    const VEQTYV3Vector sliding = velocity + approach * n;
    const double speed = sliding.Norm();
    double perSpeed = 0.0;  // friction force over sliding speed
    if (speed > 0.0 && speed >= friction.speed) {
        perSpeed = friction.coefficient * normalForce / speed;
    } else if (speed > 0.0) {
        perSpeed = friction.coefficient * normalForce * (2 - speed / friction.speed) / friction.speed;
    }
    const VEQTYV3Vector force = normalForce * n - perSpeed * sliding;
    const auto on = [&](const VEQDynPhysical& body, const VEQTYV3Vector& f) {
        return VEQDynWrench{f, Cross(contact_.point - body.GetState().comPosition, f)};
    };
    SetReactionWrenches(on(*a, force), on(*b, -force));
}
