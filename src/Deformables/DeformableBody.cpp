#include "Deformables/DeformableBody.h"

#include <span>
#include <utility>

#include "Deformables/DeformableView.h"
#include "Solvers/MotionOwner.h"
#include "Support/ThreadTeam.h"

/// Where there are several threads it takes along all whose turn comes next.
void DeformableBody::Advance(double step) {
    if (std::exchange(hasAdvanced_, false) || !(step > 0.0)) return;
    auto* solver = static_cast<MotionOwner*>(GetSolver());
    if (!solver || solver->GetThreads().GetNbThreads() == 1) {
        DeformableTeam alone(nullptr);
        return SetOut(step, alone);
    }
    DeformableTeam team(&solver->GetThreads());
    SetOut(step, team);
    for (const auto& next : std::span(solver->GetCollidables()).subspan(memberIndex + 1)) {
        if (!next->HasOwnMotion()) continue;
        if (next->GetObjectType() != eSoft && next->GetObjectType() != eCloth) break;
        auto& body = static_cast<DeformableBody&>(*next);
        if (!body.hasAdvanced_) body.SetOut(step, team);
        body.hasAdvanced_ = true;
    }
    team.Finish();
}

DeformableBody::WholeMotion DeformableBody::ComputeWholeMotion(const VertexVectors* velocities) const {
    const auto& [x, masses, own, gravity] = GetVertices();
    const auto getVelocity = [&](std::size_t i) { return velocities ? (*velocities)[i] : VEQTYV3Vector(); };
    WholeMotion whole;
    for (std::size_t i = 0; i < x.size(); ++i) {
        whole.mass += masses[i];
        whole.centre += masses[i] * x[i];
        whole.velocity += masses[i] * getVelocity(i);
    }
    if (!(whole.mass > 0.0)) return {};
    whole.centre /= whole.mass;
    whole.velocity /= whole.mass;
    VEQTYV3Vector momentum;
    VEQTYV3x3Matrix inertia(0.0);
    for (std::size_t i = 0; i < x.size(); ++i) {
        const VEQTYV3Vector arm = x[i] - whole.centre;
        const double square = arm.SquareNorm();
        momentum += masses[i] * Cross(arm, getVelocity(i));
        inertia += VEQTYV3x3Matrix::Diagonal(masses[i] * square, masses[i] * square, masses[i] * square);
        inertia -= VEQTYV3x3Matrix::OuterProduct(masses[i] * arm, arm);
    }
    const double size = inertia(0, 0) + inertia(1, 1) + inertia(2, 2);
    if (inertia.Determinant() > 1e-12 * size * size * size) whole.inverseInertia = inertia.Inverse();
    whole.spin = whole.inverseInertia * momentum;
    return whole;
}

/// Of the centre of mass, and spin; in the world.
static VEQDynTwist Show(const DeformableView& view, const VEQTYV3Vector& velocity, const VEQTYV3Vector& spin) {
    const VEQTYV3x3Matrix& axes = view.placement.GetMatrix();
    return {view.scale * (axes * velocity), axes * spin};
}

VEQDynPhysical::MassMotion DeformableBody::FindMassMotion() const {
    const DeformableView view(*this);
    const WholeMotion whole = ComputeWholeMotion();
    VEQTYVQuaternion orientation;
    orientation.ImportMatrix(GetAxes());
    return {view.massScale * whole.mass,
            view.ToWorld(whole.centre),
            orientation,
            Show(view, whole.velocity, whole.spin),
            accelerationOfMass_,
            view.scale * GetVertices().gravity};
}

void DeformableBody::NoteEnd(double step) {
    const WholeMotion whole = ComputeWholeMotion();
    accelerationOfMass_ = 1.0 / step * (Show(DeformableView(*this), whole.velocity, whole.spin) - former_.velocity);
}

double DeformableBody::ComputeKineticEnergy() const {
    const auto& [x, masses, velocities, gravity] = GetVertices();
    if (!velocities) return 0.0;
    double energy = 0.0;
    for (std::size_t i = 0; i < x.size(); ++i)
        energy += 0.5 * masses[i] * (*velocities)[i].SquareNorm();
    const DeformableView view(*this);
    return view.massScale * view.scale * view.scale * energy;
}
