#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <utility>

#include "Model/VEQDynPhysical.h"
#include "Solvers/Dae/MechanismIntegration.h"
#include "Solvers/JointCoordinates/TreeDynamics.h"
#include "Solvers/JointCoordinates/TurningSprings.h"
#include "Solvers/JointCoordinates/VEQDynTimeIntegrator.h"

class VEQDynElasticJoint;
class VEQDynForce;
struct ModelObjects;
struct VEQDynIslandDataModel;

/// A mechanism that moves in joint coordinates: bodies that joints tie to each other, as a tree with closed loops, with
/// its equations and its state. It lives until the model changes.
class VEQDynRRTree {
public:
    VEQDynRRTree(VEQDynFunctionFactory& factory, const TreeParts& parts);
    VEQDynRRTree(const VEQDynRRTree&) = delete;
    VEQDynRRTree& operator=(const VEQDynRRTree&) = delete;

    const TreeEquations& GetEquations() const { return equations_; }
    VEQDynTimeIntegrator& GetIntegrator() { return integrator_; }
    /// That follows the motion to the tolerances of the configuration (TYVDyn_DASSL).
    MechanismIntegration& GetExactIntegration() { return exactIntegration_; }
    TreeDynamics& GetDynamics() { return dynamics_; }
    const TreeDynamics& GetDynamics() const { return dynamics_; }
    const MechanismIntegration& GetExactIntegration() const { return exactIntegration_; }
    const VEQDynRRDataForIntegrator& GetState() const { return state_; }

    void SetUnitInertia(const TreeDynamics::UnitInertia& unit);
    void SetGravity(const VEQTYV3Vector& gravity);
    /// Takes the state from where the bodies are and how they move, when they are not as the last step left them.
    void ReadBodies();
    /// Whether the bodies were found where their joints cannot be put together. It tells that once.
    bool TakeFailureToClose() { return std::exchange(hasFailedToClose_, false); }
    /// Of the box around its joints and centres of mass.
    double MeasureSize() const;
    /// Puts the bodies back to where they were found. There they stay until the host has mended the mechanism.
    void GiveUp();
    bool HasGivenUp() const { return hasGivenUp_; }
    /// A step for a mechanism that has given up: nothing moves, and what pushed the bodies is forgotten.
    void Rest(double h);

    /// Numbers of equations that count in a singular position, such as a dead centre, and elsewhere.
    struct Ranks {
        int singular = 0, usual = 0;
    };
    /// What the last step has found out, once for each time that the mechanism gets there; two equal ones: nothing.
    Ranks TakeSingularRanks() { return std::exchange(singularRanks_, {}); }

    /// Gives the mechanism these speeds at once, as far as its joints allow.
    void ImposeRates(const TreeDynamics::WantedRates& wanted);

    /// Lets the joints know by which forces their locked degrees of freedom would stay at their present speeds.
    void FindHoldingForces();

    // For who looks at other states

    /// Shows the bodies as they are in another state, until the next step has been done.
    void Show(const VEQDynRRDataForIntegrator& state);
    /// Puts the mechanism into a state, as far as its joints allow.
    void Place(const VEQDynRRDataForIntegrator& state);
    /// What it would do if it were let go, with all forces that depend on where its bodies are.
    void MeasureAccelerations(std::vector<double>& accelerations);

    /// False when all its bodies are nowhere or have left the world.
    bool IsActive() const;

    /// What it does at the end of a step under the forces of that step, which also tells the multipliers.
    void SolveAgain(std::vector<double>& accelerations);

    // A step (TreeStep.cpp)

    /// Takes the forces that the bodies have gathered for the step. Motors have until the end of the host's step to get
    /// to their places, of which this one may be a part.
    void BeginStep(TYVDynIntegratorType type, double h, double timeLeft = 0.0);
    /// Lets the integration follow what a row of a joint asks, throughout the step. False: that cannot be said without
    /// a step.
    bool Follow(VEQDynJoint& joint, int number, const VEQDynConstraintRow& row);
    /// The same for any row, as long as the mechanism stands about as it does.
    FollowedDrives::Drive Linearize(VEQDynJoint& joint, int number, const VEQDynConstraintRow& row);
    /// A motor keeps its speed in this step, and so gets as far as that takes it.
    void KeepPace(const VEQDynJoint& joint, const VEQDynConstraintRow& motor);
    /// What the last step followed, or has been asked to follow since.
    const std::vector<FollowedDrives::Drive>& GetFollowedDrives() const { return followed_.drives; }
    void ForgetFollowed() { followed_.drives.clear(); }
    /// Forces that change in the step act by their mean values, and nothing is followed after all.
    void TakeMeanForces();
    /// Something pushes along a direction of the world, as hard as it takes. An implicit method would let that force
    /// act where the mechanism has turned to by the end of the step; another one takes its place.
    void DivideStep() {
        if (VEQDynTimeIntegrator::UsesEndSpeed(method_)) method_ = TYVDyn_DOPRI45;
    }
    /// Something gives back what it takes only if the mechanism goes the way of its mean speed.
    void GoByMeanSpeed() {
        DivideStep();
        if (method_ == TYVDyn_Euler) method_ = TYVDyn_DOPRI45;
    }
    /// How fast the mechanism would be at the end of the step under these forces alone: sum of the velocities, each
    /// times its factor.
    double MeasureSpeed(const std::vector<double>& factors);
    /// The same at its beginning.
    double MeasureStartSpeed(const std::vector<double>& factors) const;
    /// From now on `MeasureSpeed` tells what the springs in the equations make of these impulses besides, which stand
    /// in their coordinates, and what the way makes of them on which the mechanism turns. They push by forces along the
    /// degrees of freedom, and by the rows of stiff springs, whose pull has been told; a part may come as a blow at the
    /// beginning (or null).
    void ExpectAnswer(const double* change, const double* blow, const std::vector<double>& forces);
    TYVDynIntegratorType GetMethod() const { return method_; }
    /// Whether the way of the step is that of the mean speed, instead of the speed at its end.
    bool GoesByMeanSpeed() const { return !VEQDynTimeIntegrator::UsesEndSpeed(method_) && !turnsFar_; }
    /// The same where impulses may come at once at the beginning of the step.
    bool HasMeanSpeed() const { return method_ != TYVDyn_DASSL && GoesByMeanSpeed(); }
    /// Whether the mechanism turns so far in the step that no load can act throughout: all that have bounds have to
    /// come as blows.
    bool TurnsFar() const { return turnsFar_; }
    /// The same for other reasons. False: it is so already, or cannot be.
    bool TakeAllAtOnce();
    /// How much of a load that acts throughout the step shows in the speed at its end.
    double GetShareInStep() const { return turnsFar_ ? 1.0 : integrator_.GetShareInStep(method_, step_, state_); }
    /// Whether the integrator goes on from the steps before.
    bool HasMemory() const { return method_ == TYVDyn_BDF2Gear; }
    /// Something stops the mechanism at once: neither this step nor the next one goes on from the motion before.
    void ExpectJolt();
    /// How the velocity of a body's point changes while the joints keep their speeds; world axes.
    VEQDynTwist MeasureDrift(int link, const VEQTYV3Point& point) const;
    /// Largest angular acceleration of a joint, on average over the step, if this change of velocity comes besides; in
    /// the coordinates of impulses.
    double MeasureAngularAcceleration(std::vector<double>& change) const;
    /// Load on a link's body in the step (world axes, about the centre of mass), and what of it comes as a blow at the
    /// beginning; the rest acts throughout. The joint that it comes from, or null.
    void AddStepLoad(int link, const VEQDynWrench& load, const VEQDynWrench& blow, const VEQDynJoint* joint);
    /// The same from a joint of any kind: it turns with the mechanism, as a force along the coordinates.
    void AddInnerLoad(int link, const VEQDynWrench& load, const VEQDynWrench& blow, const VEQDynJoint* joint);
    /// The same from a stiff spring, which pulls by its rows.
    void AddSpringLoad(int link, const VEQDynWrench& load) { innerLoads_[static_cast<std::size_t>(link)] += load; }
    /// Leaves stiff springs to the equations in this step, unless that would take too long.
    void FollowSprings();
    /// `MeasureSpeed` no longer knows of any answer.
    void LookAheadAgain() {
        springs_.Clear();
        hasExpectedVelocities_ = false;
        integrator_.TryAgain();
    }
    /// In this step.
    TurningSprings& GetTurningSprings() { return springs_; }
    /// Whether loads can turn with the mechanism.
    bool TakesTurningSprings() const { return !turnsFar_ && method_ != TYVDyn_DASSL && !hasModes_; }
    /// What such a load does besides along the modes of the body, when it acts on one of its flexible nodes.
    void AddNodeLoad(int link, const VEQDynPositionableNode* node, const VEQDynWrench& load, const VEQDynWrench& blow);
    /// The same on body B of a joint that closes a loop, which may be fixed: for the reactions.
    void AddLoopDrive(const VEQDynJoint& joint, const VEQDynWrench& load);
    /// What all blows together do to the velocities, in the coordinates of impulses.
    void Strike(const double* change);
    /// Way that the mechanism goes in the step without gaining speed, in the coordinates of impulses that act
    /// throughout the step.
    void AddDisplacement(const double* way);
    /// What an impulse of one along a row of a joint does to the velocities, in the same coordinates.
    void ComputeResponse(const VEQDynJoint& joint, const VEQDynConstraintRow& row, std::vector<double>& change) const;
    /// 0: success; −1: the state has got lost, and the one before the step holds.
    int Advance();
    /// Goes a way after the step, in the coordinates of impulses, without changing how fast the bodies are.
    void GoBack(const double* way);
    /// Remembers everything that a step changes.
    void Keep();
    /// Everything is as it was before the step.
    void TakeBack();
    /// Moves on a little, in a direction in which everything moves that can. It can be taken back like a step.
    void MoveAside();

    // A blow: velocities change, and nothing else. Rows are measured as in a step.

    void BeginBlow();
    /// The change stands in the coordinates of impulses.
    void EndBlow(const double* change);

    // Snapshots (TreeSnapshot.cpp)

    void Store(const ModelObjects& objects, VEQDynIslandDataModel& island) const;
    /// Whether the snapshot is of a mechanism like this one.
    bool Fits(const ModelObjects& objects, const VEQDynIslandDataModel& island) const;
    /// The bodies have been put in their places before.
    void Restore(const VEQDynIslandDataModel& island);

    int place = -1;  // among what moves in the island being solved
    /// Whether something touches the mechanism in this step.
    bool isTouched = false;
    /// Whether springs in the equations answer within a step what bounded forces do.
    bool answersInStep = false;
    /// Whether the equations hold its beams in this step.
    bool followsBeams = false;

private:
    /// Of a body: its placement, and the velocity of its centre of mass.
    struct Motion {
        VEQTYVTransformation placement;
        VEQDynTwist velocity;
    };
    /// As the functions have it.
    Motion GetMotion(std::size_t link) const;
    void WriteBodies(double h);
    void WriteJoints(double h = 0.0);

    // From the bodies to closed loops (TreeAssembly.cpp)
    bool AreBodiesMoved() const;
    void ResetState();
    void ReadJoint(std::size_t first, std::size_t last);
    void PutTogether();
    void ShareMomentum();
    void CloseLoops(VEQDynRRDataForIntegrator& state);
    void WatchRank();
    void Displace();

    // Modes of flexible bodies (TreeFlexibility.cpp)
    /// Visits where each mode stands among positions and velocities, and its coordinate and rate as the host has them.
    template <class Visit>
    void ForEachMode(Visit visit) const;
    bool AreModesMoved() const;
    void ReadModes();
    /// What the modes of its own body and of the one before it add to the velocity of a link, in the link's frame.
    VEQDynRRSpatialVector GetVelocityOfModes(std::size_t link) const;
    void WriteModes(std::size_t link) const;
    void TakeNodeForces();

    // A step
    void GatherLoads(double h);
    void EaseUnitInertia(double h);
    bool HaveSpringsJolts(TYVDynIntegratorType type) const;
    void TakeOut(const VEQDynForce& force);
    void ReadDamping();
    void ReadCarriedLoads();
    bool HasChangingLoads() const {
        return !followed_.damping.empty() || !followed_.carriedLoads.empty() || !equations_.GetDrivenForces().empty();
    }
    const std::vector<VEQDynWrench>& GetLoads();
    bool TurnsAbout(const VEQTYV3Vector& direction);
    VEQDynTimeIntegrator::Accelerations GetAccelerations();
    void ComputeAccelerations(const VEQDynRRDataForIntegrator& state, std::vector<double>& accelerations);
    void LookAhead();
    void ExpectBlows();
    struct Pace;
    double MeasureRest(const Pace& pace) const;
    void AddRow(const VEQDynJoint& joint, const VEQDynConstraintRow& row, std::vector<double>& forces) const;
    void ReturnToPace();
    void PushAlong(const std::vector<double>& forces, double sign);
    void FallAtOnce();

    // Momentum (TreeMomentum.cpp)
    struct Momentum;
    bool IsFloating() const;
    Momentum MeasureMomentum() const;
    void KeepMomentum();
    /// The same angular momentum as before.
    void RestoreMomentum(const Momentum& before);

    // What joints carry (TreeReactions.cpp)
    bool AreReactionsWanted() const;
    void StoreReactions();
    void StoreDriveForces();
    void StoreControllerLoads();
    VEQDynWrench GetDofLoad(std::size_t link, int velocity, double force) const;
    static void StoreReaction(VEQDynJoint& joint, const VEQDynWrench& onB);

    // Tension (TreeTension.cpp)
    bool HasTension() const { return isTouched && method_ != TYVDyn_DASSL; }
    void AddTension(int link, const VEQTYV3Vector& force, const VEQTYV3Vector& at);
    void Stiffen(double h);
    void Soften();

    TreeEquations equations_;
    TurningSprings springs_;
    TreeDynamics dynamics_;
    CoordinateLayout layout_;
    VEQDynRRDataForIntegrator state_;
    VEQDynRRDataForIntegrator previous_;  // before the step
    VEQDynRRDataForIntegrator expected_;  // after it, without forces that have bounds
    VEQDynTimeIntegrator integrator_;
    TreeDynamics::UnitInertia unitInertia_;
    MechanismIntegration exactIntegration_;
    // How the joints' loads held the bodies against turns at the end of the last step, by link; empty: nothing is known
    // of that, or nothing touched the mechanism.
    std::vector<VEQTYV3x3Matrix> tension_, previousTension_;
    std::vector<VEQTYV3Vector> tensionTorques_;  // that keep the bodies' momentum while it counts; empty: it does not
    std::vector<VEQDynWrench> loads_;            // on the bodies in this step, besides their weight
    std::vector<VEQDynWrench> allLoads_;         // with those that the bodies carry along; work space
    std::vector<VEQDynWrench> blows_;            // besides, as if they acted throughout
    std::vector<VEQDynWrench> innerLoads_;       // of joints, which act by the next ones
    std::vector<double> innerForces_;            // along the degrees of freedom
    std::vector<double> nodeBlows_;              // along the modes, as if they acted throughout
    std::vector<VEQDynWrench> jointLoads_;       // those of them that come from the joints of the tree
    std::vector<VEQDynWrench> loopDrives_;       // from the motors, friction and stops of the others, on body B
    MechanismIntegration::Actions followed_;     // the other things that act in this step; the loads are copied to it
    TYVDynIntegratorType method_ = TYVDyn_Symplectic_Euler;
    double step_ = 0.0, timeLeft_ = 0.0;
    bool hasExpectedVelocities_ = false;
    bool turnsFar_ = false;
    bool isJolted_ = false;  // in this step
    int usualRank_ = -1;     // the highest so far of the rows; −1: not known yet
    bool isSingular_ = false;
    Ranks singularRanks_;
    bool hasFailedToClose_ = false;
    bool hasGivenUp_ = false;
    std::vector<VEQDynPhysical::Motion> found_;  // of the bodies, when their joints gaped
    std::vector<VEQDynWrench> loadsElsewhere_;   // work space of the reactions
    std::vector<double> work_;                   // work space
    std::vector<double> response_;               // work space
    /// Of a motor that moves a sum of coordinates.
    struct Pace {
        std::size_t firstTerm, endTerm;  // in `paceTerms_`
        double way;                      // in the step
    };
    std::vector<Pace> paces_;
    std::vector<FollowedDrives::Drive::Term> paceTerms_;
    std::vector<double> open_;        // positions before loops were closed
    std::vector<double> correction_;  // in this step, without speed; empty: none
    bool isFloating_;
    std::vector<Motion> written_;          // to the bodies
    std::vector<VEQDynTwist> velocities_;  // of the bodies, that the mechanism is to have
    bool hasModes_ = false;
    struct JointDof {
        VEQDynJoint* joint;
        int number;  // as the joint counts
        std::size_t position, velocity;
    };
    std::vector<JointDof> jointDofs_;
    std::vector<VEQDynJoint*>
        measuredJoints_;  // that turn freely or close a loop: not all of their dofs are coordinates
};
