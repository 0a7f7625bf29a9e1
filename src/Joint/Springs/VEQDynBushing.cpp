#include "Joint/Springs/VEQDynBushing.h"

#include <algorithm>
#include <cmath>

#include "Joint/Springs/BushingTurn.h"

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
    Displacement displacement;
    for (int i = 0; i < 3; ++i) {
        displacement.position[i] = relative.GetVector()[i];
        displacement.position[3 + i] = angles[i];
        displacement.velocity[i] = velocity[i];
        displacement.velocity[3 + i] = spin[i];
    }
    return displacement;
}

/// Actuators push where frame A is.
void VEQDynBushing::ComputeForces() {
    const VEQDynElasticLaw law = IsElastic() ? VEQDynElasticLaw() : ComputeLaw();
    VEQTYV3Vector force, torque;
    for (int i = 0; i < 3; ++i) {
        force[i] = GetValue(parameters_[12 + i]);
        torque[i] = GetValue(parameters_[15 + i]);
    }
    const VEQTYV3Vector arm = GetForceA().GetApplicationPoint() - GetForceB().GetApplicationPoint();
    const VEQDynWrench actuator[] = {{force, torque}, {-force, -(torque + Cross(arm, force))}};
    for (const int side : {0, 1}) {
        VEQDynForce& end = side == 0 ? GetForceA() : GetForceB();
        const VEQDynWrench load = IsElastic() ? VEQDynWrench() : ComputeElasticLoad(law, end);
        end.SetForce(load.force + actuator[side].force);
        end.SetTorque(load.torque + actuator[side].torque);
    }
}

namespace {

/// Slope of half the square of an angle by the square of the sine of its half; given that and the square of the cosine.
double GetSlope(double sine2, double cosine2) {
    if (sine2 < BushingTurn::slight) return BushingTurn::GetSlightSlope(sine2);
    const double sine = std::sqrt(sine2), cosine = std::sqrt(std::max(cosine2, BushingTurn::opposite));
    return 2.0 * std::atan2(sine, cosine) / (sine * cosine);
}

}  // namespace

/// Adds the torque against a turn, its energy, and how it grows with further turns.
void VEQDynBushing::AddTurn(const VEQTYVQuaternion& turn, VEQDynElasticLaw& law) const {
    const std::array<double, 4> q{turn.w, turn.x, turn.y, turn.z};
    const std::array<double, 3> stiffness{GetValue(parameters_[3]), GetValue(parameters_[4]), GetValue(parameters_[5])};
    BushingTurn::ForEachPart(stiffness, [&](double k, const std::array<bool, 3>& axes) {
        if (k == 0.0) return;
        const auto [sine2, cosine2] = BushingTurn::MeasurePart(q, axes);
        const double slope = GetSlope(sine2, cosine2), angle = slope * std::sqrt(sine2 * cosine2),
                     aside = 0.5 * slope * cosine2;  // share of the stiffness against turns across this one
        std::array<double, 3> pulls = {};
        for (int i = 0; i < 3; ++i)
            pulls[i] = axes[i] ? q[1 + i] : 0.0;
        std::array<double, 3> torque = BushingTurn::ComputeTorque(q, pulls);
        for (double& component : torque)  // the one about a free axis is 0 without any rounding
            component *= 2.0 * slope;
        // The axis of a single stiffness goes round by half of a spin about another one.
        const bool isSingle = std::ranges::count(axes, true) == 1;
        const double cosine = std::sqrt(std::max(cosine2, BushingTurn::opposite));
        const std::array<double, 3> axis = BushingTurn::ComputeTorque<double>(
            q, {2.0 * axes[0] / cosine, 2.0 * axes[1] / cosine, 2.0 * axes[2] / cosine});
        const auto holds = [&](int i, int j) { return isSingle ? axis[i] * axis[j] : 1.0 * (i == j && axes[i]); };
        law.energy += 0.5 * k * angle * angle;
        for (int i = 0; i < 3; ++i) {
            law.preload[3 + i] += k * torque[i];
            for (int j = 0; j < 3; ++j) {
                const double along = angle > 0.0 ? torque[i] * torque[j] / (angle * angle) : 0.0;
                law.stiffness[6 * (3 + i) + 3 + j] += k * (aside * holds(i, j) + (1.0 - aside) * along);
            }
        }
    });
}

/// The force acts where frame B is.
VEQDynElasticLaw VEQDynBushing::ComputeLaw() const {
    const VEQTYVTransformation a = GetForceA().GetApplicationNode()->GetTransformation(),
                               b = GetForceB().GetApplicationNode()->GetTransformation(), relative = a.Inverse() * b;
    VEQDynElasticLaw law;
    law.point = b.GetVector();
    law.axes = a.GetMatrix();
    for (int i = 0; i < 6; ++i) {
        if (i < 3) {
            law.displacement[i] = relative.GetVector()[i];
            law.stiffness[7 * i] = GetValue(parameters_[i]);
        }
        law.damping[7 * i] = GetValue(parameters_[6 + i]);
    }
    const auto isFree = [&](int axis) { return GetValue(parameters_[3 + axis]) == 0.0; };
    for (int i = 0; i < 3; ++i) {
        if (isFree(i) && !isFree((i + 1) % 3) && !isFree((i + 2) % 3)) law.freeAxis = i;
    }
    VEQTYVQuaternion turn;
    turn.ImportMatrix(relative.GetMatrix());
    AddTurn(turn, law);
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
