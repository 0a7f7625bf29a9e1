#pragma once

#include <memory>
#include <optional>

#include "Solvers/JointCoordinates/LastingLoads.h"
#include "Solvers/JointCoordinates/TreeReactions.h"
#include "Solvers/JointCoordinates/TreeTension.h"
#include "Solvers/JointCoordinates/TurningSprings.h"
#include "Solvers/JointCoordinates/VEQDynRRTree.h"

class VEQDynForce;
class StiffSteps;

/// A mechanism while it takes a step, or a blow: what acts on it, how fast it would be, and where it gets. It belongs
/// to the mechanism, because its work space lives on from step to step.
class TreeStep {
public:
    explicit TreeStep(VEQDynRRTree& tree);
    ~TreeStep();

    VEQDynRRTree& GetTree() const { return tree_; }
    const TreeEquations& GetEquations() const { return equations_; }
    const TreeDynamics& GetDynamics() const { return dynamics_; }

    /// Takes the forces that the bodies have gathered for a step. Motors have until the end of the host's step to get
    /// to their places, of which this one may be a part.
    TreeStep& Begin(TYVDynIntegratorType type, double h, double timeLeft = 0.0);
    /// For a blow, which takes no time: velocities change, and nothing else. Rows are measured as in a step.
    TreeStep& Begin();

    int moverIndex = -1;  // among what moves in the island being solved
    /// Whether something touches the mechanism in this step.
    bool isTouched = false;
    /// Whether the default mode could take the step if it takes too long.
    bool mayGiveUp = false;
    /// Whether an end stop holds it.
    bool isStopped = false;

    /// Lets the integration follow what a row of a joint asks, throughout the step. False: that cannot be said without
    /// a step.
    bool Follow(VEQDynJoint& joint, int number, const VEQDynConstraintRow& row);
    /// The same for any row, as long as the mechanism stands about as it does. Tells whether it moves along a sum of
    /// coordinates, wherever that is.
    FollowedDrives::Drive Linearize(VEQDynJoint& joint, int number, const VEQDynConstraintRow& row,
                                    bool* isSum = nullptr);
    /// What the last step followed, or has been asked to follow since.
    const std::vector<FollowedDrives::Drive>& GetFollowedDrives() const { return followed_.drives; }
    void ForgetFollowed() { followed_.drives.clear(); }

    /// What the mechanism would do if it were let go, with all forces that depend on where its bodies are.
    void MeasureAccelerations(std::vector<double>& accelerations);
    /// What it does at the end of a step under the forces of that step, which also tells the multipliers.
    void SolveAgain(std::vector<double>& accelerations);

    /// A motor keeps its speed in this step, and so gets as far as that takes it.
    void KeepPace(const VEQDynJoint& joint, const VEQDynConstraintRow& motor);
    /// The mechanism has to go the way of its mean speed: where something gives back what it takes, or pushes along a
    /// direction of the world as hard as it takes. Implicit methods would let that act where the step ends.
    void DivideStep() {
        if (VEQDynTimeIntegrator::UsesEndSpeed(method_)) method_ = TYVDyn_DOPRI45;
    }
    /// Finds out what the mechanism would do under the forces that have no bounds.
    void Foresee();
    /// How fast the mechanism would be at the end of the step under these forces alone: sum of the velocities, each
    /// times its factor.
    double MeasureSpeed(const std::vector<double>& factors);
    /// The same at its beginning.
    double MeasureStartSpeed(const std::vector<double>& factors) const;
    /// From now on `MeasureSpeed` tells what the springs in the equations make of these impulses besides, which stand
    /// in their coordinates, and what the way makes of them on which the mechanism turns. They push by
    /// `GetLastingLoads` and by the rows of stiff springs, whose pull has been told; a part may come as a blow at the
    /// beginning (or null).
    void ExpectAnswer(const double* change, const double* blow);
    LastingLoads& GetLastingLoads() { return lasting_; }
    TYVDynIntegratorType GetMethod() const { return method_; }
    /// Whether the way of the step is that of the mean speed, instead of the speed at its end.
    bool GoesByMeanSpeed() const { return !VEQDynTimeIntegrator::UsesEndSpeed(method_) && !TurnsFar(); }
    /// Whether it has springs, or only those of a kind, that are too stiff for the equations, and solved with what has
    /// bounds.
    bool HasStiffSprings(std::optional<TYVDynSpringTypeEnum> kind = {}) const;
    /// Whether the mechanism turns so far in the step that no load can act throughout: all that have bounds have to
    /// come as blows.
    bool TurnsFar() const { return outlook_ == eTurnsFar; }
    /// The same for other reasons. False: it is so already, or cannot be.
    bool TakeAllAtOnce();
    /// Whether it gets far although these changes of its velocity were to hold it against its loads, so that all forces
    /// have to be found again.
    bool LetGo(const double* change);
    bool IsCarriedAway() const { return outlook_ == eIsCarriedAway; }
    /// The solution takes all impulses to change the velocities by this, in the coordinates of impulses.
    void Promise(const double* change);
    /// In how many parts the step should have been taken to get where it was to, because what has pushed the mechanism
    /// has turned on the way.
    double CountWantedParts() const;
    /// Until the end of the host's step, of which this one may be a part.
    double GetTimeLeft() const { return timeLeft_; }
    /// How much of a load that acts throughout the step shows in the speed at its end.
    double GetShareInStep() const { return TurnsFar() ? 1.0 : integrator_.GetShareInStep(method_, step_, state_); }
    /// Whether the integrator goes on from the steps before.
    bool HasMemory() const { return method_ == TYVDyn_BDF2Gear; }
    /// Something stops the mechanism at once: neither this step nor the next one goes on from the motion before. True:
    /// this one was to.
    bool NoteBlow();
    /// How the velocity of a body's point changes while the joints keep their speeds; world axes.
    VEQDynTwist MeasureDrift(int link, const VEQTYV3Point& point) const;
    /// Largest angular acceleration of a joint, on average over the step, if this change of velocity comes besides; in
    /// the coordinates of impulses.
    double MeasureAngularAcceleration(const double* change);
    /// Whether those who push the mechanism may find it taut; and what to do if they do: see `TreeTension`.
    bool MayBeTaut() { return isTouched && tension_.MayBeFelt(tree_.tension_, state_, step_); }
    void FollowTension(const std::vector<double>& pushes) { tension_.Follow(pushes, state_, step_); }
    /// Load within bounds on a link's body (world axes, about the centre of mass), and what of it has come as a blow at
    /// the beginning. The rest acts throughout the step, and turns in its own way (`LastingLoads`). It comes from a
    /// joint, which may hold one of the body's flexible nodes, or from a contact (null).
    void Push(int link, const VEQDynJoint* joint, const VEQDynPositionableNode* node, const VEQDynWrench& load,
              const VEQDynWrench& blow);
    /// The same from a stiff spring, which pulls by its rows.
    void AddSpringLoad(int link, const VEQDynWrench& load) { pushes_[link] += load; }
    /// Leaves stiff springs to the equations in this step, unless that would take too long.
    void FollowSprings();
    /// `MeasureSpeed` no longer knows of any answer.
    void LookAheadAgain();
    /// In this step.
    TurningSprings& GetTurningSprings() { return springs_; }
    /// Whether loads can turn with the mechanism.
    bool TakesTurningSprings() const { return !TurnsFar() && !hasModes_; }
    TreeReactions& GetReactions() { return reactions_; }
    /// What all blows together do to the velocities, in the coordinates of impulses.
    void TakeBlow(const double* change);
    /// Way that the mechanism goes in the step without gaining speed, in the coordinates of impulses that act
    /// throughout the step.
    void AddDisplacement(const double* way);
    /// 0: success; −1: the state has got lost, and the one before the step holds.
    int Advance();
    /// Goes a way after the step, in the coordinates of impulses, without changing how fast the bodies are.
    void GoBack(const double* way);
    /// Ends a blow. The change stands in the coordinates of impulses.
    void EndBlow(const double* change);

private:
    /// What the mechanism does in the step, as far as is known.
    enum Outlook {
        eUnknown,
        eMoves,
        eStands,
        /// Loads would turn it far. They act along the degrees of freedom as they do where it stands, like what holds
        /// it against them: large forces that balance each other at the beginning of the step go on to.
        eIsHeld,
        eIsCarriedAway,  // nothing holds it after all
        eTurnsFar
    };

    void GatherLoads(double h);
    void TakeNodeForces();
    void TakeOut(const VEQDynForce& force);
    bool TurnsAbout(const VEQTYV3Vector& direction);
    using Terms = std::vector<FollowedDrives::Drive::Term>;
    bool FindTerms(const VEQDynJoint& joint, const VEQDynConstraintRow& row, Terms& terms);
    void Displace(const std::vector<double>& way, double widest = 0.1);  // in radians
    void EaseUnitInertia(double h);
    bool HaveSpringsBlows(TYVDynIntegratorType type) const;
    bool IsStiff() const;
    void ReadDamping();
    void TakeMeanDamping();
    void ReadCarriedLoads();
    bool HasChangingLoads() const {
        return !followed_.damping.empty() || !followed_.carriedLoads.empty() || !equations_.GetDrivenForces().empty();
    }
    const std::vector<VEQDynWrench>& GetLoads();
    VEQDynTimeIntegrator::Accelerations GetAccelerations();
    void ComputeAccelerations(const VEQDynRRDataForIntegrator& state, std::vector<double>& accelerations);
    void Expect();
    void StayInBounds();
    void LookAhead();
    void ExpectBlows();
    bool HoldLoads();
    void ChangeOutlook(Outlook outlook);
    const std::vector<double>& FindRates(const double* change);
    const std::vector<double>& FindEndVelocities(const double* change);
    struct Pace;
    double MeasureRest(const Pace& pace) const;
    void ReturnToPace();
    void PushAlong(const std::vector<double>& forces, double sign);
    void BeginToPush(const std::vector<double>& startVelocities);
    bool IsStoppedLinkage(const std::vector<double>& startVelocities) const;
    void LeaveToLoops(std::vector<double>& forces);
    void FallAtOnce();
    void MeasureMisfit();

    // Momentum (TreeMomentum.cpp)
    bool IsFloating() const;
    Momentum MeasureMomentum() const;
    /// The same as before.
    void RestoreMomentum(const Momentum& before);
    void KeepMomentum();

    void StoreDriveForces();
    void StoreReactions();

    VEQDynRRTree& tree_;
    // Its parts
    TreeEquations& equations_;
    TreeDynamics& dynamics_;
    const CoordinateLayout& layout_;
    VEQDynRRDataForIntegrator &state_, &previous_;  // now, and before the step
    VEQDynTimeIntegrator& integrator_;
    MechanismIntegration& exactIntegration_;
    const std::unique_ptr<StiffSteps> stiffSteps_;
    const bool hasModes_, isFloating_;

    std::vector<VEQDynWrench> loads_;         // on the bodies in this step, besides their weight
    MechanismIntegration::Actions followed_;  // the other things that act in this step; the loads are copied to it
    double timeLeft_ = 0.0;                   // that motors have to get to their places
    TurningSprings springs_;
    VEQDynRRDataForIntegrator expected_;  // after the step, without forces that have bounds
    TreeTension tension_;
    TreeReactions reactions_;
    std::vector<VEQDynWrench> allLoads_;  // with those that the bodies carry along; work space
    std::vector<VEQDynWrench> pushes_;    // on the bodies within bounds, as if they acted throughout
    LastingLoads lasting_;
    std::vector<double> nodePushes_;  // of the pushes along the modes
    TYVDynIntegratorType method_ = TYVDyn_Symplectic_Euler;
    double step_ = 0.0;
    Outlook outlook_ = eUnknown;
    std::vector<double> heldForces_;    // of those loads
    std::vector<double> steadyForces_;  // work space
    VEQDynRRDataForIntegrator start_;   // once blows have ended
    std::vector<double> promised_;      // after the step; empty: nobody knows
    double misfit_ = 0.0;               // of the step and these, as a way
    bool hasBlow_ = false;              // in this step
    /// Of a motor that moves a sum of coordinates.
    struct Pace {
        std::size_t firstTerm, endTerm;  // in `paceTerms_`
        double way;                      // in the step
    };
    std::vector<Pace> paces_;
    Terms paceTerms_;
    std::vector<double> work_, response_;  // work space
    std::vector<VEQDynTwist> velocities_;  // of the bodies, that the mechanism is to have; work space
    std::vector<double> correction_;       // in this step, without speed; empty: none
};
