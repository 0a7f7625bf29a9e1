#pragma once

#include <vector>

#include "Model/Contacts/VEQDynCollision.h"
#include "Solvers/MechanismSimulator.h"
#include "Solvers/VEQDynConstraintSolverSimulator.h"

class VEQDynPhysical;

/// Solves the joints and contacts of an island at velocity level and moves its bodies by one step (symplectic Euler).
///
/// Projected Gauss-Seidel on impulses ("sequential impulses"), started from the impulses of the last step. With v the
/// velocities of all bodies, J the Jacobian, M the masses and b the bias, it looks for impulses λ within their bounds
/// such that J (v + M⁻¹ Jᵀ λ) + b = 0, or λ at a bound. The three impulses of a contact are found together; its two
/// friction impulses stay inside a circle of radius μ times the normal one.
///
/// It works with w = M^½ Δv, the change of the velocities measured so that every body has unit mass and inertia, and
/// with the rows G = J M^-½: an impulse then changes w by Gᵀ λ, and one matrix does the work of J and of M⁻¹ Jᵀ.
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
    /// Three values and a zero, which the processor works on together.
    using Four = double __attribute__((vector_size(32), aligned(32)));

    /// Of a body: w. The sweeps read and write nothing else of it.
    struct alignas(64) Change {
        Four linear{}, angular{};
    };
    /// A body in the solve.
    struct Body {
        VEQTYV3Vector linearVelocity, angularVelocity;  // v: with the forces of the step, before any impulse
        VEQTYV3Vector comPosition;
        double rootInverseMass = 0.0;          // M^-½: of the linear part,
        VEQTYV3x3Matrix toPrincipalAxes{0.0};  // and of the angular one, which turns into the principal axes as well
    };
    /// Contact with friction: the normal, then two tangents. What pushes A pulls B, so the linear part of G stands here
    /// once, without the masses.
    struct alignas(32) Contact {
        Four directions[3];
        Four angularA[3], angularB[3];  // G
        Four bias, impulse;
        double rootInverseMassA, rootInverseMassB;
        double lift, slack;  // as in `VEQDynContactSpeeds`
        double normalMass;   // 1 / G Gᵀ of the normal
        double coupling[2];  // G Gᵀ between the normal and each tangent
        double tangentMass;  // of both tangents
        double friction;
        int a, b;  // places in `bodies_`
    };
    /// One row of any other constraint.
    struct alignas(32) Row {
        Four linearA, angularA, linearB, angularB;  // G
        double mass;                                // 1 / G Gᵀ
        double bias;
        double lower, upper;  // bounds of the impulse
        double impulse;
    };
    /// Normal of a contact whose bodies have sunk too deep, and what moves them apart.
    struct alignas(32) Separation {
        Four linearA, linearB, angularA, angularB;  // G
        double mass;                                // 1 / G Gᵀ
        double speed;
        double impulse;
        int a, b;
    };
    struct Block {
        VEQDynConstraint* constraint;
        std::size_t firstRow;
        int nbRows;
        int a, b;
    };

    void GatherBodies(double h);
    void OrderContacts();
    void BuildContacts(double h);
    void BuildContact(const VEQDynCollision& collision, const VEQDynContactSpeeds& speeds, Contact& contact) const;
    void BuildBlocks(double h);
    void WarmStart();
    void Solve();
    void PushApart();
    void StoreImpulses(double h);
    void StoreReactions(double h);
    void MoveBodies(double h);
    /// Place of a body; those that cannot move share some places at the end, in turn.
    int GetPlace(const VEQDynCollidable* collidable, std::size_t turn) const;

    double tolerance_ = 0.01;
    int maxIterations_;
    VEQDynMSSimuIsland* island_ = nullptr;

    // They only grow, so that a steady simulation allocates nothing.
    std::vector<Body> bodies_;
    std::vector<Change> changes_;  // of their velocities
    std::vector<Contact> contacts_;
    std::vector<std::size_t> places_;  // of the island's contacts in `contacts_`
    std::vector<unsigned long long> coloursOfBody_;
    std::vector<VEQDynConstraintRow> constraintRows_;
    std::vector<Row> rows_;
    std::vector<Block> blocks_;
    std::vector<Separation> separations_;
    std::vector<Change> pushes_;  // of their places, measured likewise

    MechanismSimulator mechanisms_;

    struct Sweep;  // the inner loop
};
