#pragma once

#include "Frame/Memory/ModelArray.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Solvers/MechanismSimulator.h"
#include "Solvers/VEQDynConstraintSolverSimulator.h"

class VEQDynPhysical;

/// Solves the joints and contacts of an island at velocity level and moves its bodies by one step (symplectic Euler).
/// What has sunk in is then put right by moving the bodies alone, so that no speed comes of it.
///
/// Projected Gauss-Seidel on impulses ("sequential impulses"), started from the impulses of the last step. With v the
/// velocities of all bodies, J the Jacobian, M the masses and b the bias, it looks for impulses λ within their bounds
/// such that J (v + M⁻¹ Jᵀ λ) + b = 0, or λ at a bound. The three impulses of a contact are found together; its two
/// friction impulses stay inside a circle of radius μ times the normal one. From one sweep to the next the impulses go
/// on in conjugate directions (M. Silcowitz-Hansen, S. Niebe and K. Erleben, A nonsmooth nonlinear conjugate gradient
/// method for interactive contact force problems, 2010): high stacks need that to stand.
///
/// It works with w = M^½ Δv, the change of the velocities measured so that every body has unit mass and inertia, and
/// with the rows G = J M^-½: an impulse then changes w by Gᵀ λ, and one matrix does the work of J and of M⁻¹ Jᵀ.
class VEQDynMSOptimizedConstraintSolverSimulator final : public VEQDynConstraintSolverSimulator {
public:
    VEQDynMSOptimizedConstraintSolverSimulator(VEQMemAllocator& allocator, const MotionSettings& settings);

    int Advance(VEQDynMSSimuIsland& island, double step) override;

private:
    /// Of a body: w, or a displacement measured likewise.
    struct alignas(64) Change {
        Four linear{}, angular{};
    };
    /// What the sweeps keep of a body besides w.
    struct Course {
        Change former;     // w before the last sweep
        Change direction;  // in which w goes on
    };
    /// A body in the solve.
    struct alignas(32) Body {
        VEQTYV3Vector linearVelocity, angularVelocity;  // v: with the forces of the step, before any impulse
        VEQTYV3Vector comPosition;
        double rootInverseMass = 0.0;  // M^-½: of the linear part,
        Four toPrincipalAxes[3] = {};  // and of the angular one, which turns into the principal axes: its columns

        void ToPrincipalAxes(const VEQTYV3Vector& v, Four& turned) const {
            turned = v.x * toPrincipalAxes[0] + v.y * toPrincipalAxes[1] + v.z * toPrincipalAxes[2];
        }
    };
    /// Contact with friction: the normal, then two tangents. What pushes A pulls B, so the linear part of G stands here
    /// once, without the masses.
    struct alignas(32) Contact {
        Four directions[3];
        Four angularA[3], angularB[3];  // G
        Four bias;
        Four impulse, change, course;  // change: of the last sweep; course: the direction in which the impulse goes on
        double rootInverseMassA, rootInverseMassB;
        ContactImpulseLaw law;
        double normalResponse, tangentResponse;  // G Gᵀ of the normal and of both tangents
        int a, b;                                // places in `bodies_`
    };
    /// One row of any other constraint, or of the correction of the positions.
    struct alignas(32) Row {
        Four linearA{}, angularA{}, linearB{}, angularB{};  // G
        double mass = 0.0;                                  // 1 / (G Gᵀ + softness)
        double softness = 0.0;                              // how much the row gives way to its own impulse
        double bias = 0.0;
        double lower = 0.0, upper = 0.0;  // bounds of the impulse
        double impulse = 0.0, change = 0.0, course = 0.0;
        int a = 0, b = 0;
    };
    struct Block {
        VEQDynConstraint* constraint;
        std::size_t firstRow;
        int nbRows;
    };

    void GatherBodies(double h);
    void OrderContacts();
    void BuildContacts(double h);
    /// The lag is that of `VEQDynCollision::Pressure`.
    void BuildContact(VEQDynCollision& collision, double h, double lag, Contact& contact) const;
    void BuildRows(double h);
    void BuildRow(const VEQDynConstraintRow& from, double h, Row& row);
    void SolveVelocities();
    void StoreImpulses(double h);
    void StoreReactions(double h);
    void MoveBodies(double h);
    void CorrectPositions(double h);
    /// For a row that takes bodies apart by some way; its angular part does not count.
    void AddCorrection(const Four& linearA, const Four& linearB, int a, int b, double way);
    VEQDynTwist ToTwist(const Body& body, const Change& change) const;
    /// Place of a body; those that cannot move share some places at the end, in turn.
    int GetPlace(const VEQDynCollidable* collidable, std::size_t turn) const;

    VEQDynMSSimuIsland* island_ = nullptr;

    // They only grow, so that a steady simulation allocates nothing.
    ModelArray<Body> bodies_;
    ModelArray<Change> changes_;  // w of each body
    ModelArray<Course> courses_;
    ModelArray<Contact> contacts_;
    ModelArray<std::size_t> places_;  // of the island's contacts in `contacts_`
    ModelArray<unsigned long long> coloursOfBody_;
    ModelArray<VEQDynConstraintRow> constraintRows_;
    ModelArray<Row> rows_;
    ModelArray<Block> blocks_;
    ModelArray<Row> corrections_;  // of the positions
    ModelArray<Change> displacements_;

    MechanismSimulator mechanisms_;

    struct Sweep;  // the inner loop
};
