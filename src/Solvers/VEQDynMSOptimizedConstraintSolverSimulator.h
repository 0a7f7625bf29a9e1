#pragma once

#include <vector>

#include "Model/VEQDynConstraint.h"
#include "Solvers/VEQDynConstraintSolverSimulator.h"

class VEQDynPhysical;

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
    /// Three values and a zero, so that the compiler can work on all of them at once.
    struct alignas(32) Padded {
        double v[4] = {};
    };
    struct Velocity {
        Padded linear;
        Padded angular;
    };
    /// One row of any constraint: Jacobian J and response M⁻¹ Jᵀ for both bodies.
    struct Row {
        Velocity jacobianA, jacobianB;  // scaled by `scale`
        Velocity responseA, responseB;
        double bias;          // scaled as well
        double lower, upper;  // bounds of the impulse
        double impulse;
        double scale;
    };
    struct Block {
        VEQDynConstraint* constraint;
        int firstRow;
        int nbRows;
        int a, b;  // places in `velocities_`; bodies that do not move share the last one
    };
    /// Contact with friction. What holds one body back along a direction pushes the other one the opposite way, so the
    /// linear part of each row stands here once.
    struct Contact {
        struct Direction {
            Padded linear;                // J, scaled
            Padded angularA, angularB;    // J, scaled
            Padded responseA, responseB;  // M⁻¹ Jᵀ, angular part
        };
        Direction directions[3];  // normal, two tangents
        double bias[3];           // scaled
        double impulse[3];
        double massA, massB;  // from a change of λ · linear to a change of velocity
        double scale;
        double friction;
        int a, b;
        VEQDynConstraint* constraint;
    };

    void BuildRows(double h);
    void AddContact(VEQDynConstraint& contact, double h);
    void AddBlock(VEQDynConstraint& constraint, double h, bool isContact);
    int GetPlace(const VEQDynPhysical* body) const;
    void ApplyForces(double h);
    void WarmStart();
    void Solve();
    void StoreImpulses();
    void ReportReactions(double h);
    void MoveBodies(double h);

    double tolerance_ = 0.01;
    int maxIterations_;
    VEQDynMSSimuIsland* island_ = nullptr;

    // They only grow, so that a steady simulation allocates nothing.
    std::vector<Velocity> velocities_;
    std::vector<VEQDynConstraintRow> constraintRows_;  // of the constraint in hand
    std::vector<Row> rows_;
    std::vector<Block> frictionless_;  // contacts
    std::vector<Contact> contacts_;
    std::vector<Block> others_;

    struct Sweep;  // the inner loop
};
