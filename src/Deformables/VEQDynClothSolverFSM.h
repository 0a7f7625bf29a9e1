#pragma once

#include "Deformables/ProjectiveSystem.h"
#include "Deformables/VEQDynClothSolver.h"

/// Moves a cloth by looking in turn for the directions of its springs and for the positions that suit them best (Liu,
/// Bargteil, O'Brien, Kavan, Fast Simulation of Mass-Spring Systems, 2013). It knows no contacts, and bodies do not
/// feel the vertices that are fixed to them.
class VEQDynClothSolverFSM final : public VEQDynClothSolver {
public:
    explicit VEQDynClothSolverFSM(VEQDynCloth& cloth)
        : VEQDynClothSolver(cloth),
          system_(cloth.GetMemAllocator()),
          start_(velocities_),
          inertia_(velocities_),
          rightHandSide_(velocities_) {}

    int Step(double h) override;
    void FixVertex(int i) override;
    void ReleaseVertex(int /*i*/) override { step_ = 0.0; }
    void MassesChanged() override { step_ = 0.0; }

private:
    void BuildSystem(double h);

    ProjectiveSystem system_;
    double step_ = 0.0;  // that the system is made for; 0: none
    VertexVectors start_, inertia_, rightHandSide_;
};
