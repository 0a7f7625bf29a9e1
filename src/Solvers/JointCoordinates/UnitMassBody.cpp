#include "Solvers/JointCoordinates/UnitMassBody.h"

#include <algorithm>
#include <cmath>

#include "Model/VEQDynPhysical.h"

namespace {

VEQTYV3Vector ToVector(const double* v) {
    return {v[0], v[1], v[2]};
}

void Write(const VEQTYV3Vector& v, double* to) {
    to[0] = v.x;
    to[1] = v.y;
    to[2] = v.z;
}

}  // namespace

void UnitMassBody::Begin(VEQDynPhysical& moved, double h) {
    body = &moved;
    moved.BeginStep();
    moved.ComputeResultantForce(h);
    moved.SetStepForce(moved.GetAppliedForce(true));
    startVelocity = moved.GetVelocity();
    const VEQDynTwist acceleration = moved.ComputeAcceleration(true);
    velocity = {startVelocity.linear + h * acceleration.linear, startVelocity.angular + h * acceleration.angular};
    const VEQDynInertia* inertia = moved.GetInertia();
    if (!inertia) return;
    const bool isIgnored = moved.IsInertiaIgnored();
    const VEQTYV3Vector inverse = isIgnored ? VEQTYV3Vector(1, 1, 1) : inertia->GetInversePrincipalMoments();
    rootInverseMass = isIgnored ? 1.0 : std::sqrt(moved.GetState().inverseMass);
    toPrincipalAxes = VEQTYV3x3Matrix::Diagonal(std::sqrt(inverse.x), std::sqrt(inverse.y), std::sqrt(inverse.z)) *
                      moved.GetState().principalAxes.Transpose();
}

void UnitMassBody::Measure(const double* row, double* w) const {
    Write(rootInverseMass * ToVector(row), w);
    Write(toPrincipalAxes * ToVector(row + 3), w + 3);
}

/// A mechanism whose equations have no solution answers without numbers: the body goes on without it.
VEQDynTwist UnitMassBody::ToTwist(const double* w) const {
    if (!std::all_of(w, w + width, [](double value) { return std::isfinite(value); })) return {};
    return {rootInverseMass * ToVector(w), toPrincipalAxes.MultTranspose(ToVector(w + 3))};
}

void UnitMassBody::Move(const double* w, const double* atOnce, const double* way, double h) const {
    const VEQDynTwist change = ToTwist(w);
    const VEQTYV3Vector linear = velocity.linear + change.linear, angular = velocity.angular + change.angular;
    VEQDynTwist onTheWay{linear, angular};
    if (goesByMeanSpeed) {
        const VEQDynTwist jump = atOnce ? ToTwist(atOnce) : VEQDynTwist();
        onTheWay = {0.5 * (startVelocity.linear + jump.linear + linear),
                    0.5 * (startVelocity.angular + jump.angular + angular)};
    }
    body->SetVelocity(linear * body->GetLinearDampingFactor(), angular * body->GetAngularDampingFactor());
    body->ApplyCenterOfMassPlacement(onTheWay, h);
    if (way) body->Displace(ToTwist(way), h);
}
