/*
 * Reduces the pose of two frames to a linear law about frame B: stiffness, damping, displacement,
 * and a preload that makes up for what the matrix alone gets wrong. ComputeForces applies that law
 * to both bodies, unless the solver finds the load itself. The outputs are read from the same two
 * frames and from the forces last set, so load outputs are only as recent as those.
 */
#include "Joint/Springs/VEQDynBeam.h"

#include <algorithm>

#include "Joint/Springs/BeamPull.h"

/// The whole load is elastic: where the solver finds it, nothing else is left.
void VEQDynBeam::ComputeForces() {
    const VEQDynElasticLaw law = IsElastic() ? VEQDynElasticLaw() : ComputeLaw();
    for (VEQDynForce* force : {&GetForceA(), &GetForceB()}) {
        const VEQDynWrench load = IsElastic() ? VEQDynWrench() : ComputeElasticLoad(law, *force);
        force->SetForce(load.force);
        force->SetTorque(load.torque);
    }
}

VEQDynElasticLaw VEQDynBeam::ComputeLaw() const {
    const VEQTYVTransformation a = GetForceA().GetApplicationNode()->GetTransformation();
    const VEQTYVTransformation b = GetForceB().GetApplicationNode()->GetTransformation();
    VEQDynElasticLaw law;
    law.point = b.GetVector();
    std::copy_n(stiffness, 36, law.stiffness);
    std::copy_n(damping, 36, law.damping);
    const VEQTYVTransformation relative = a.Inverse() * b;
    const VEQTYV3Vector& offset = relative.GetVector();
    VEQTYVQuaternion turn;
    turn.ImportMatrix(relative.GetMatrix());
    const BeamLine<double> line(length, {offset.x, offset.y, offset.z});
    const BeamPull<double> pull(stiffness, line, {turn.w, turn.x, turn.y, turn.z});
    const auto toVector = [](const std::array<double, 3>& v) { return VEQTYV3Vector(v[0], v[1], v[2]); };
    // The columns are the axes of the beam's line, first in frame A and then in the world.
    // Displacement and preload below must stand in these same axes.
    law.axes = a.GetMatrix() * VEQTYV3x3Matrix::FromColumns(toVector(line.FromLine({1.0, 0.0, 0.0})),
                                                            toVector(line.FromLine({0.0, 1.0, 0.0})),
                                                            toVector(line.FromLine({0.0, 0.0, 1.0})));
    // BeamPull gives its load in the axes of frame A, hence the turn into those of the line.
    const std::array<double, 3> force = line.ToLine(pull.force), torque = line.ToLine(pull.torque);
    for (int i = 0; i < 3; ++i) {
        law.displacement[i] = line.stretch[i];
        law.displacement[3 + i] = pull.turn[i];
        law.preload[i] = force[i];
        law.preload[3 + i] = torque[i];
    }
    // Taking off stiffness times displacement leaves in the preload only the remainder, so that
    // the law's linear part and preload add up to the whole pull.
    for (int i = 0; i < 36; ++i)  // what the stiffness tells by itself
        law.preload[i / 6] -= stiffness[i] * law.displacement[i % 6];
    // Negative, because the quadratic energy of the stiffness counts the coupling of stretch and
    // turn in full, while BeamPull lets it fade.
    law.energy = -pull.energyLost;
    return law;
}

void VEQDynBeam::GetReferenceBodyInertia(double (&values)[6]) const {
    std::fill_n(values, 6, 0.0);
    const auto getInertia = [](const VEQDynPhysical& body) { return body.IsFixed() ? nullptr : body.GetInertia(); };
    const VEQDynInertia *a = getInertia(GetBodyA()), *b = getInertia(GetBodyB());
    // A fixed body counts as one without inertia. At equal masses A is taken, and b may still be
    // null here if neither has any.
    const VEQDynInertia* inertia = !a || (b && b->GetMass() > a->GetMass()) ? b : a;
    if (!inertia) return;
    const double mass = inertia->GetMass();
    const VEQTYV3Vector center = inertia->GetCenterOfGravity(), moments = inertia->GetPrincipalMoments();
    const VEQTYV3x3Matrix axes = inertia->GetPrincipalAxes().GetMatrix();
    for (int i = 0; i < 3; ++i) {
        values[i] = mass;
        // Moves the moment from the centre of gravity to the body's origin: mass 2 at (1, 2, 0)
        // adds 2 * (5 - 1) = 8 about x. The loop then adds the principal moments, turned into body
        // axes.
        values[3 + i] = mass * (center.SquareNorm() - center[i] * center[i]);
        for (int k = 0; k < 3; ++k)
            values[3 + i] += moments[k] * axes.GetColumn(k)[i] * axes.GetColumn(k)[i];
    }
}

/// Outputs stand in the order of the enumeration, from the length on.
std::optional<VEQDynForceElement::Output> VEQDynBeam::ComputeOutput(TYVDynOutputParamEnum id) const {
    if (id < O_BeamLength || id > O_BeamTorqueInB_Z) return std::nullopt;
    const VEQTYVTransformation a = GetForceA().GetApplicationNode()->GetTransformation(),
                               b = GetForceB().GetApplicationNode()->GetTransformation(), relative = a.Inverse() * b;
    const VEQTYV3Vector& offset = relative.GetVector();
    if (id == O_BeamLength) return Output{offset.x, 1};
    // From the first translation on, the outputs come in groups of six, three along the axes and
    // three about them. The eighth after it has group 1 and i = 2, the relative velocity along z.
    const int group = (id - O_BeamTranslation_TX) / 6, i = (id - O_BeamTranslation_TX) % 6;
    const int lengths = i < 3 ? 1 : 0;
    if (group == 0 && i < 3) return Output{offset[i] - (i == 0 ? length : 0.0), lengths};
    if (group == 0) {
        VEQTYVQuaternion turn;
        turn.ImportMatrix(relative.GetMatrix());
        double angles[3];
        turn.ExportAngles(angles);
        return Output{angles[i - 3], lengths};
    }
    if (group == 1) {
        // Both velocities are taken at the same point, so a beam that turns rigidly with its
        // bodies shows none.
        const VEQTYV3Point end = b.GetVector();
        const VEQTYV3Vector velocity =
            i < 3 ? GetBodyB().GetPointVelocity(end) - GetBodyA().GetPointVelocity(end)
                  : GetBodyB().GetState().angularVelocity - GetBodyA().GetState().angularVelocity;
        return Output{Dot(velocity, a.GetMatrix().GetColumn(i % 3)), lengths};
    }
    // Of the load on A, which at frame B is the opposite of that on B.
    const bool isAtA = group == 3;
    const VEQDynForce& force = isAtA ? GetForceA() : GetForceB();
    VEQTYV3Vector load = i < 3 ? force.GetForce() : force.GetTorque();
    if (!isAtA) load = -load;
    // Only this group is given in the axes of frame A; the later ones keep those in which the
    // force holds its load.
    if (group == 2) load = a.GetMatrix().MultTranspose(load);
    return Output{load[i % 3], i < 3 ? 1 : 2, 1};
}
