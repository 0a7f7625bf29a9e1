#include "Solvers/UnitMassBody.h"

#include <algorithm>
#include <cmath>

#include "Model/VEQDynPhysical.h"
#include "Solvers/BodyValues.h"

void UnitMassBody::Begin(VEQDynPhysical& moved, double h) {
    body = &moved;
    moved.BeginStep();
    moved.ComputeResultantForce(h);
    moved.SetStepForce(moved.GetAppliedForce(true));
    startVelocity = moved.GetVelocity();
    const VEQDynTwist acceleration = moved.ComputeAcceleration(true);
    velocity = {startVelocity.linear + h * acceleration.linear, startVelocity.angular + h * acceleration.angular};
    MeasureInertia();
}

void UnitMassBody::MeasureInertia() {
    const VEQDynInertia* inertia = body->GetInertia();
    if (!inertia) return;
    const bool isIgnored = body->IsInertiaIgnored();
    const VEQTYV3Vector inverse = isIgnored ? VEQTYV3Vector(1, 1, 1) : inertia->GetInversePrincipalMoments();
    rootInverseMass = isIgnored ? 1.0 : std::sqrt(body->GetState().inverseMass);
    toPrincipalAxes = VEQTYV3x3Matrix::Diagonal(std::sqrt(inverse.x), std::sqrt(inverse.y), std::sqrt(inverse.z)) *
                      body->GetState().principalAxes.Transpose();
}

UnitMassBody::Speeds UnitMassBody::Measure(const VEQDynWrench& row, std::vector<double>& w) const {
    w.resize(width);
    Respond(row, w.data());
    const auto measure = [&](const VEQDynTwist& v) { return Dot(row.force, v.linear) + Dot(row.torque, v.angular); };
    const double end = measure(velocity);
    return {goesByMeanSpeed ? measure(startVelocity) : end, end};
}

void UnitMassBody::Move(const double* w, const double* atOnce, const double* way, double h) const {
    // A mechanism whose equations have no solution answers without numbers: the body goes on without it.
    const auto read = [this](const double* values) {
        const bool isSound = values && std::all_of(values, values + width, [](double v) { return std::isfinite(v); });
        return isSound ? ToTwist(values) : VEQDynTwist();
    };
    const VEQDynTwist change = read(w), blow = read(atOnce);
    const VEQTYV3Vector linear = velocity.linear + change.linear, angular = velocity.angular + change.angular;
    VEQDynTwist onTheWay{linear, angular};
    if (goesByMeanSpeed) {
        onTheWay = {0.5 * (startVelocity.linear + blow.linear + linear),
                    0.5 * (startVelocity.angular + blow.angular + angular)};
    }
    body->SetVelocity(linear * body->GetLinearDampingFactor(), angular * body->GetAngularDampingFactor());
    body->ApplyCenterOfMassPlacement(onTheWay, h);
    if (way) body->Displace(read(way), h);
}
