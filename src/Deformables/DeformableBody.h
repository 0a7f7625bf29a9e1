#pragma once

#include "Deformables/DeformableTeam.h"
#include "Deformables/ProjectiveSystem.h"
#include "Model/VEQDynPhysical.h"

/// Cloth or soft body: its mass is in the vertices of a mesh, in its own frame and the host's units.
class DeformableBody : public VEQDynPhysical {
public:
    void Advance(double step) final;
    MassMotion FindMassMotion() const override;
    MassMotion FindFormerMassMotion() const override { return former_; }
    double ComputeKineticEnergy() const override;

protected:
    using VEQDynPhysical::VEQDynPhysical;

    /// Begins a step, and adds to the team what is left of that.
    virtual void SetOut(double step, DeformableTeam& team) = 0;
    bool hasAdvanced_ = false;  // with others, before its turn

    struct Vertices {
        const VertexVectors& positions;
        const ModelArray<double>& masses;
        const VertexVectors* velocities;  // null: they stand still
        const VEQTYV3Vector& gravity;     // world axes
    };
    virtual Vertices GetVertices() const = 0;

    /// How the body moves as if it were rigid.
    struct WholeMotion {
        double mass = 0.0;
        VEQTYV3Vector centre, velocity, spin;
        VEQTYV3x3Matrix inverseInertia{0.0};  // zero for a line, which nothing turns about itself
    };
    WholeMotion ComputeWholeMotion() const { return ComputeWholeMotion(GetVertices().velocities); }
    WholeMotion ComputeWholeMotion(const VertexVectors* velocities) const;

    /// Before and after the vertices take a step.
    void NoteStart() { former_ = FindMassMotion(); }
    void NoteEnd(double step);

private:
    MassMotion former_;
    VEQDynTwist accelerationOfMass_;
};
