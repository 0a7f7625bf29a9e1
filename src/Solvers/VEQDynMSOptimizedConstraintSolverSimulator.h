#pragma once

#include <span>

#include "Frame/Memory/ModelArray.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Solvers/Impulses/Braking.h"
#include "Solvers/Mechanisms/EnergyBalance.h"
#include "Solvers/Mechanisms/MechanismSimulator.h"
#include "Solvers/Meetings/LateBlows.h"
#include "Solvers/VEQDynConstraintSolverSimulator.h"

class MotionOwner;
class VEQDynPhysical;

/// Solves the contacts of an island of loose bodies at velocity level and moves them by one step (symplectic Euler).
/// What has sunk in is then put right by moving the bodies alone, so that no speed comes of it. Islands with joints are
/// left to `MechanismSimulator`.
///
/// Velocities are measured so that every body has unit mass and inertia: w = M^½ Δv is what impulses change, and the
/// rows are G = J M^-½, with J the Jacobian. An impulse λ then changes w by Gᵀ λ, and one matrix does the work of J and
/// of M⁻¹ Jᵀ (`Impulses`).
class VEQDynMSOptimizedConstraintSolverSimulator final : public VEQDynConstraintSolverSimulator {
public:
    VEQDynMSOptimizedConstraintSolverSimulator(VEQMemAllocator& allocator, MotionOwner& solver);

    bool Advance(VEQDynMSSimuIsland& island, double step) override;
    void GoBack(VEQDynMSSimuIsland& island, std::span<const WayBack> ways, double step) override {
        mechanisms_.GoBack(island, ways, step);
    }
    void GetApart(VEQDynMSSimuIsland& island, std::span<const SunkPlace> places, const LookAgain& lookAgain,
                  double step) override {
        mechanisms_.GetApart(island, places, lookAgain, step);
    }
    bool Divides(const VEQDynMSSimuIsland& island) const override;
    /// Knows the last island that had joints.
    const MechanismSimulator& GetMechanisms() const { return mechanisms_; }

private:
    /// A body in the solve. Its changes are two blocks of coordinates: linear, then angular.
    struct alignas(32) Body {
        VEQTYV3Vector linearVelocity, angularVelocity;  // v: with the forces of the step, before any impulse
        VEQTYV3Vector comPosition;
        double halfSide = 0.0;
        double rootInverseMass = 0.0;  // M^-½: of the linear part,
        Four toPrincipalAxes[3] = {};  // and of the angular one, which turns into the principal axes: its columns
    };

    /// A contact and whom it pushes.
    struct Touch {
        VEQDynCollision* contact;
        int bodies[2];  // indices; −1 for one that does not move
        int colour;     // see `OrderContacts`
    };

    void AdvanceMechanisms(double step, const MotionSettings::Exactness& wanted);
    bool AdvanceLooseBodies(double step);
    void GatherBodies(double h);
    void OrderContacts();
    void OrderContacts(std::span<VEQDynCollision* const> contacts, Touch* ordered);
    bool SpreadNewLoads();
    void LayOnThoseBelow(int upper, std::span<const int> contacts, const VEQTYV3Vector& up);
    void BuildContacts(double h);
    /// The lag is that of `VEQDynCollision::Pressure`.
    const Impulses::Contact& BuildContact(const Touch& touch, double h, double lag);
    bool IsStirred(double h) const;
    int CountRoundsThatSettle() const;
    void SolveContacts(double h);
    void StoreImpulses(double h);
    double MeasureLateness() const;
    void MoveBodies(double h);
    void CorrectPositions(double h);
    /// Takes bodies apart by some way. They do not turn.
    void AddCorrection(const Impulses::Contact& contact, double way);

    MotionOwner& solver_;
    VEQDynMSSimuIsland* island_ = nullptr;
    Braking braking_;
    bool haveBlows_ = false;
    bool isSettling_ = false;    // all are hardly on their way
    bool haveNewLoads_ = false;  // some impulses to begin with are guessed
    /// Somebody meets others so fast that he would go farther than he is thick. What is left of the errors of rough
    /// impulses is a share of his energy, which may be far more than theirs.
    bool isHitHard_ = false;
    bool wasHitHard_ = false;     // in the last step
    bool isPushedFar_ = false;    // the loads of somebody take him farther than his own size
    int nbSliding_ = 0;           // contacts, faster than weight makes a body in the step
    double leastSoftness_ = 1.0;  // of all contacts, as a share of how they answer impulses

    // They only grow, so that a steady simulation allocates nothing.
    ModelArray<Body> bodies_;
    ModelArray<Touch> touches_;  // as in `impulses_`
    ModelArray<Touch> run_;      // that is being ordered
    ModelArray<unsigned long long> coloursOfBody_;
    /// What a body lays on those below.
    struct Burden {
        double load = 0.0;       // force
        VEQTYV3Vector moment;    // of it: times its place, seen from the centre of the body
        bool isCarried = false;  // since the last step
    };
    ModelArray<Burden> burdens_;  // of the bodies
    ModelArray<int> fromTop_;     // the contacts that carry somebody, from the highest body down
    Impulses impulses_;
    Impulses displacements_;  // that put the positions right, measured like the impulses

    LateBlows lateBlows_;
    MechanismSimulator mechanisms_;
    EnergyBalance balance_{0.5};
};
