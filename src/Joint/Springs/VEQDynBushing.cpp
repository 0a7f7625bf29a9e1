#include "Joint/Springs/VEQDynBushing.h"

VEQDynBushing::Displacement VEQDynBushing::MeasureDisplacement() const {
    const VEQTYVTransformation a = GetForceA().GetApplicationNode()->GetTransformation();
    const VEQTYVTransformation b = GetForceB().GetApplicationNode()->GetTransformation();
    const VEQTYVTransformation relative = a.Inverse() * b;
    VEQTYVQuaternion turn;
    turn.ImportMatrix(relative.GetMatrix());
    double angles[3];
    turn.ExportAngles(angles);

    const VEQTYV3Vector velocity = a.GetMatrix().MultTranspose(GetBodyB().GetPointVelocity(b.GetVector()) -
                                                               GetBodyA().GetPointVelocity(a.GetVector()));
    const VEQTYV3Vector spin =
        a.GetMatrix().MultTranspose(GetBodyB().GetState().angularVelocity - GetBodyA().GetState().angularVelocity);
    Displacement displacement{a, b.GetVector(), {}, {}};
    for (int i = 0; i < 3; ++i) {
        displacement.position[i] = relative.GetVector()[i];
        displacement.position[3 + i] = angles[i];
        displacement.velocity[i] = velocity[i];
        displacement.velocity[3 + i] = spin[i];
    }
    return displacement;
}

void VEQDynBushing::ComputeForces() {
    const Displacement displacement = MeasureDisplacement();
    VEQTYV3Vector load[2], actuator[2];  // force and torque on A
    for (int i = 0; i < 6; ++i) {
        const auto value = [&](int kind) { return GetValue(parameters_[6 * kind + i]); };
        if (!IsElastic())
            load[i / 3][i % 3] = value(0) * displacement.position[i] + value(1) * displacement.velocity[i];
        actuator[i / 3][i % 3] = value(2);
    }
    const VEQTYV3x3Matrix& axes = displacement.frameA.GetMatrix();
    const VEQTYV3Vector force = axes * load[0] + actuator[0], torque = axes * load[1] + actuator[1];
    GetForceA().SetForce(force);
    GetForceA().SetTorque(torque);
    // The same load about the other frame's origin.
    const VEQTYV3Vector arm = displacement.frameA.GetVector() - displacement.originB;
    GetForceB().SetForce(-force);
    GetForceB().SetTorque(-(torque + Cross(arm, force)));
}

/// The force acts where frame A is.
VEQDynElasticLaw VEQDynBushing::ComputeLaw() const {
    const Displacement displacement = MeasureDisplacement();
    VEQDynElasticLaw law;
    law.point = displacement.frameA.GetVector();
    law.axes = displacement.frameA.GetMatrix();
    for (int i = 0; i < 6; ++i) {
        law.displacement[i] = displacement.position[i];
        law.stiffness[7 * i] = GetValue(parameters_[i]);
        law.damping[7 * i] = GetValue(parameters_[6 + i]);
    }
    return law;
}

std::optional<VEQDynForceElement::Output> VEQDynBushing::ComputeOutput(TYVDynOutputParamEnum id) const {
    const auto component = [&](int first, const double(&values)[6]) {
        const int i = id - first;
        return Output{values[i], i < 3 ? 1 : 0};
    };
    if (id == O_BushingForce) return Output{GetForceA().GetForce().Norm(), 1, 1};
    if (id == O_BushingForceTorque) return Output{GetForceA().GetTorque().Norm(), 2, 1};
    if (id == O_BushingLength) {
        return Output{(GetForceB().GetApplicationPoint() - GetForceA().GetApplicationPoint()).Norm(), 1};
    }
    if (id >= O_BushingLength_TX && id <= O_BushingAngle_RZ) {
        return component(O_BushingLength_TX, MeasureDisplacement().position);
    }
    if (id >= O_BushingVelocity_TX && id <= O_BushingVelocity_RZ) {
        return component(O_BushingVelocity_TX, MeasureDisplacement().velocity);
    }
    return std::nullopt;
}
