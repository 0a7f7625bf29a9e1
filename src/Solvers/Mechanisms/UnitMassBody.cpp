/*
 * Puts a body's velocities into coordinates in which its mass and inertia are one, so that a
 * solver need not know them. Begin has to come first, as it stores the body and calls
 * MeasureInertia; Measure and Move then use the velocities and roots kept there. Move turns the
 * solver's answers back into velocity and placement.
 */
#include "Solvers/Mechanisms/UnitMassBody.h"

#include <algorithm>
#include <cmath>

#include "Model/Contacts/ContactMeasures.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/BodyValues.h"

void UnitMassBody::Begin(VEQDynPhysical& moved, double h) {
    body = &moved;
    moved.BeginStep();
    moved.ComputeResultantForce(h);
    moved.SetStepForce(moved.GetAppliedForce(true));
    startVelocity = moved.GetVelocity() + moved.ComputeResponse(moved.GetKick());
    velocity = moved.GetVelocity() + h * moved.ComputeAcceleration(true);
    MeasureInertia();
}

void UnitMassBody::MeasureInertia() {
    // Without inertia the roots keep their values, zero in a fresh one, so impulses change
    // nothing.
    if (!body->GetInertia()) return;
    const bool isIgnored = body->IsInertiaIgnored();
    const VEQTYV3Vector inverse =
        isIgnored ? GetInverseUnitMoment(*body) * VEQTYV3Vector(1, 1, 1) : body->GetInverseMoments();
    rootInverseMass = isIgnored ? 1.0 : std::sqrt(body->GetState().inverseMass);
    const VEQTYV3x3Matrix& axes = body->GetState().principalAxes;
    for (int i = 0; i < 3; ++i) {
        const double root = std::sqrt(inverse[i]);
        // Row i is principal axis i times its root: an inverse moment of 4 gives a row twice as
        // long.
        for (int k = 0; k < 3; ++k)
            toPrincipalAxes(i, k) = root * axes(k, i);
    }
}

UnitMassBody::Speeds UnitMassBody::Measure(const VEQDynWrench& row, std::vector<double>& w) const {
    w.resize(width);
    Respond(row, w.data());
    const double end = ComputePower(row, velocity);
    return {goesByMeanSpeed ? ComputePower(row, startVelocity) : end, end};
}

void UnitMassBody::Move(const double* w, const double* atOnce, const double* way, double h) const {
    // A mechanism whose equations have no solution answers without numbers: the body goes on without it.
    const auto read = [this](const double* values) {
        const bool isSound = values && std::all_of(values, values + width, [](double v) { return std::isfinite(v); });
        return isSound ? ToTwist(values) : VEQDynTwist();
    };
    const VEQDynTwist end = velocity + read(w);
    body->SetVelocity(end.linear * body->GetLinearDampingFactor(), end.angular * body->GetAngularDampingFactor());
    // Half the sum of the speeds at both ends is the mean one.
    const VEQDynTwist sum = startVelocity + read(atOnce) + end;
    body->ApplyCenterOfMassPlacement(goesByMeanSpeed ? 0.5 * sum : end, h);
    if (way) body->Displace(read(way), h);
}
