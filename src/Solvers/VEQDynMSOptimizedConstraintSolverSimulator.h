#pragma once

#include <vector>

#include "Model/VEQDynConstraint.h"
#include "Solvers/VEQDynConstraintSolverSimulator.h"

/// Solves the joints and contacts of an island at velocity level and moves its bodies by one step (symplectic Euler).
///
/// Projected Gauss-Seidel on impulses ("sequential impulses"), started from the impulses of the last step. With v the
/// velocities of all bodies, J the Jacobian, M the masses and b the bias, it looks for impulses λ within their bounds
/// such that J (v + M⁻¹ Jᵀ λ) + b = 0, or λ at a bound. The two friction impulses of a contact stay inside a circle of
/// radius μ times its normal impulse.
class VEQDynMSOptimizedConstraintSolverSimulator final : public VEQDynConstraintSolverSimulator {
public:
    VEQDynMSOptimizedConstraintSolverSimulator();

    void SetIsland(VEQDynMSSimuIsland* island) override { island_ = island; }
    void SetTolerance(double tolerance) override { tolerance_ = tolerance; }
    double GetTolerance() const override { return tolerance_; }
    void SetMaxIterations(int iterations) override { maxIterations_ = iterations; }
    int GetMaxIterations() const override { return maxIterations_; }
    int Advance(double targetTime) override;

private:
    /// Three values and a zero, so that sums run over pairs of doubles.
    struct alignas(32) Padded {
        double v[4] = {};
    };
    struct Velocity {
        Padded linear;
        Padded angular;
    };
    /// One row: its Jacobian J and its response M⁻¹ Jᵀ for both bodies.
    struct Row {
        Velocity jacobianA, jacobianB;  // scaled by `scale`
        Velocity responseA, responseB;
        double bias = 0.0;   // scaled as well
        double lower = 0.0;  // bounds of the impulse
        double upper = 0.0;
        double impulse = 0.0;
        double scale = 1.0;
    };
    /// Rows of one constraint, one after the other.
    struct Block {
        VEQDynConstraint* constraint;
        int firstRow;
        int nbRows;
        int a, b;         // places in `velocities_`; bodies that do not move share the last one
        double friction;  // of a contact with three rows
    };

    void BuildRows(double h);
    void AddBlock(VEQDynConstraint& constraint, double h, bool isContact);
    void ApplyForces(double h);
    void Solve();
    bool SweepBounded(const Block& block);
    bool SweepFriction(const Block& block);
    bool ChangeImpulse(const Block& block, Row& row, double impulse);
    void StoreImpulses();
    void ReportReactions(double h);
    void MoveBodies(double h);

    static double Project(const Row& row, const Velocity& a, const Velocity& b);
    static void AddScaled(Velocity& sum, const Velocity& response, double factor);

    double tolerance_ = 0.01;
    int maxIterations_;
    VEQDynMSSimuIsland* island_ = nullptr;

    // They only grow, so that a steady simulation allocates nothing.
    std::vector<Velocity> velocities_;
    std::vector<Row> rows_;
    std::vector<VEQDynConstraintRow> constraintRows_;
    std::vector<Block> bounded_;   // contacts without friction
    std::vector<Block> friction_;  // contacts with it
    std::vector<Block> general_;   // everything else
};
