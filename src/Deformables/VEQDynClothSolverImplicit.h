#pragma once

#include "Deformables/VEQDynClothSolver.h"

/// Moves a cloth by one implicit step for all springs at once, with filtered conjugate gradients: fixed vertices and
/// those that lie on something are free only where nothing holds them (Baraff and Witkin, Large Steps in Cloth
/// Simulation, 1998).
class VEQDynClothSolverImplicit final : public VEQDynClothSolver {
public:
    explicit VEQDynClothSolverImplicit(VEQDynCloth& cloth);

    int Step(double h) override;
    void FixVertex(int i) override;
    void ReleaseVertex(int i) override;

private:
    enum Hold : char { eFree, eOnPlane, eFixed };
    /// What a spring adds to the matrix: along · way wayᵀ + across · I, between its ends.
    struct Entry {
        int a, b;
        VEQTYV3Vector way;
        double along, across;
    };

    void TakeOverContacts();
    void AddSprings(double h);
    void Filter(VertexVectors& vectors) const;
    void Multiply(const VertexVectors& x, VertexVectors& product) const;
    void InvertDiagonal();
    int Solve();
    void ApplyFriction();

    VertexVectors corrections_;    // by which positions have been changed from outside
    VertexVectors changes_;        // of the velocities, in the last step
    VertexVectors displacements_;  // of the last step, without the corrections
    VertexVectors ways_;           // expected in the step under way
    VertexVectors prescribed_;     // changes of velocity that contacts demand
    VertexVectors rightHandSide_;
    VertexVectors constraintForces_;  // what holds vertices on others, times the step
    ModelArray<Hold> holds_;
    ModelArray<Entry> entries_;
    ModelArray<VEQTYV3x3Matrix> inverses_;  // of the diagonal blocks
    VertexVectors residual_, direction_, product_, preconditioned_;
    int nbSteps_ = 0;
};
