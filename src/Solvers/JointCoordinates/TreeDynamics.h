#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <memory>
#include <utility>
#include <vector>

#include "Equations/FlexibleBody.h"
#include "Equations/TreeEquations.h"
#include "Model/VEQDynWrench.h"
#include "Numerics/Integrators/VEQDynRRDataForIntegrator.h"
#include "Numerics/Trees/LinkTree.h"
#include "Numerics/Trees/LoopRows.h"
#include "Solvers/Momentum.h"

class RigidLinks;

/// Solves the equations of a mechanism for one state after the other:
///
///     M a + h = f + Gᵀ λ,   G a + γ = 0
///
/// The equations give the forces h, the rows' derivatives G and what their acceleration is at a = 0, γ. The mass matrix
/// M is never written down: the bodies are a `LinkTree`, in plain numbers about a point of the mechanism.
class TreeDynamics {
public:
    /// Models come with rounded lengths: share of their size by which they may not fit.
    static constexpr double mostMisfit = 1e-3;

    explicit TreeDynamics(const TreeEquations& equations);
    ~TreeDynamics();

    /// What every degree of freedom moves when inertia is ignored: a mass, or its moment at the distance of a metre.
    struct UnitInertia {
        double mass = 0.0, metre = 1.0;  // 0: real masses count

        friend bool operator==(const UnitInertia&, const UnitInertia&) = default;
    };
    /// Velocities then count as zero, or those of heavy bodies would throw the mechanism about.
    void SetUnitInertia(const UnitInertia& unit);
    bool IsInertiaIgnored() const { return unitInertia_.mass > 0.0; }

    /// Computes everything for this state.
    void SetState(const std::vector<double>& positions, const std::vector<double>& velocities);
    void SetState(const VEQDynRRDataForIntegrator& state) { SetState(state.positions, state.velocities); }
    /// Who looks at other states meanwhile is back at once where the mechanism stands now.
    void KeepPlace();
    void ReturnToKeptPlace();
    /// Finds out which rows are redundant, for the states to come as well. Where loops are open, redundant rows seem to
    /// contradict each other, so this has to be done where they are closed.
    ///
    /// Models come with rounded coordinates: a door hangs on two hinges that are not quite in line. Rows that hold only
    /// because of that are redundant, too. What has counted before goes on to do so, however near a mechanism comes to
    /// a singular position, unless it was changed from outside.
    void ChooseRows(bool isChanged = false);
    /// In a dead centre the rows of a loop do not tell which way it goes on, and where its rods do not quite fit, they
    /// tell a wrong one. It goes straight through, from one place where the loops close to another one.
    struct Course {
        std::vector<double> along;   // factors of the way, which make one at its end; empty: there is no course
        std::vector<double> slopes;  // what each row that is misled holds in place of its derivatives
        std::vector<double> last;    // positions to which it has been followed
        double done = 0.0;           // of the way there

        void Clear() {
            along.clear();
            slopes.clear();
        }
    };
    /// What was found, for each row: redundant ones do not count, nor those that tell a wrong way near a dead centre.
    enum RowRole { eIsRedundant, eCounts, eIsMisled };
    struct RowChoice {
        std::vector<int> roles;
        double time = HUGE_VAL;  // for which it holds, about
        Course course = {};      // empty: there is none
    };
    const RowChoice& GetRowChoice() const { return choice_; }
    /// Takes effect with the next state.
    void SetRowChoice(const RowChoice& choice) {
        choice_ = choice;
        usualRank_ = GetNbIndependentRows();
        guidedComponents_.clear();
        if (!errors_.empty()) factorizedPositions_.clear();
    }
    /// The way to a dead centre that the mechanism comes to, and its loops would lead it past.
    bool FindDeadCentre(const VEQDynRRDataForIntegrator& state, std::vector<double>& way);
    /// Beside it rods that do not quite fit carry many times what others do. Leaves that out of the multipliers and the
    /// accelerations that have been found for a state.
    void ForgetMisfits(const VEQDynRRDataForIntegrator& state, std::vector<double>& accelerations);
    /// Passes it on the straight way between two states in which the loops close.
    bool BeginCourse(const VEQDynRRDataForIntegrator& from, const VEQDynRRDataForIntegrator& to);
    /// False: the mechanism has come to one of its ends.
    bool FollowCourse(const VEQDynRRDataForIntegrator& state);
    /// Whether loops hold the mechanism as a rope is held that is hardly longer than its posts are apart. After
    /// `SetState`.
    bool IsNearlyStraight();
    bool IsInDeadCentre() const { return !choice_.course.along.empty(); }
    /// How the links' bodies move in this state, which was set before.
    void FindBodyMotions(const VEQDynRRDataForIntegrator& state, std::vector<TreeEquations::BodyMotion>& motions);
    /// For the state that was set, under loads on the bodies (world axes, about the centres of mass).
    void ComputeAccelerations(const std::vector<VEQDynWrench>& loads, std::vector<double>& accelerations);
    const std::vector<double>& GetMultipliers() const { return multipliers_; }
    /// Whether some rows do not count: these may have any multiplier, if the others make up for it.
    bool LeavesRowsOut() const { return GetNbCountingRows() < std::ssize(choice_.roles); }
    /// Lets them do so, and nothing moves.
    void MakeUpForOthers(std::vector<double>& multipliers);
    /// From how something changes with each multiplier to how it does while those that count make up for the others.
    void FindSlopesOfOthers(std::vector<double>& slopes);

    /// Forces along the degrees of freedom that act besides; empty: none.
    std::vector<double> dofForces;

    /// Adds what a load on a link's body (world axes, about the centre of mass) does along each degree of freedom.
    void AddLoad(int link, const VEQDynWrench& load, std::vector<double>& forces) const;
    /// The same for what acts between two links, or between one and the ground.
    void AddLoads(const std::array<int, 2>& links, const std::array<VEQDynWrench, 2>& loads,
                  std::vector<double>& forces) const;
    /// The same for loads on all links.
    void AddLoads(const std::vector<VEQDynWrench>& loads, std::vector<double>& forces);
    /// What one does besides along the body's modes when it acts on one of its nodes.
    void AddNodeLoad(int link, const VEQDynPositionableNode* node, const VEQDynWrench& load,
                     std::vector<double>& forces) const;
    /// Of a force on the whole of a flexible body: it pushes the centre of mass, which moves as the body bends.
    void AddLoadOnWhole(int link, const VEQTYV3Vector& force, std::vector<double>& forces) const;
    /// Turns forces along the degrees of freedom into the change of velocity that an impulse of this size makes, in
    /// coordinates in which the mass matrix is one: the product of two responses is what either does along the other.
    void ComputeResponse(std::vector<double>& forces) const;

    int GetNbDofs() const { return biasForces_.size(); }
    /// That are read for every state: the time which it takes grows with them. A link or a spring in plain numbers
    /// takes as long as some of them.
    int GetNbFunctions() const {
        const std::size_t nbSprings = equations_.GetSprings().size();
        return rigidLinks_ ? static_cast<int>(10 * placements_.size() + 4 * nbSprings) : list_.GetNbFunctions();
    }
    /// How many rows count, or would beside a dead centre.
    int GetNbIndependentRows() const {
        return static_cast<int>(choice_.roles.size() - std::ranges::count(choice_.roles, eIsRedundant));
    }
    /// Degrees of freedom that the rows leave, as the mechanism stands; modes are none.
    int GetNbFreeDofs() const;

    /// Largest error of the rows at the positions that were set, or of those that count; radians, and lengths as shares
    /// of the mechanism's reach.
    double GetLargestError(bool ofIndependentRows = false) const;
    /// What errors and derivatives of rows may be by rounding alone: the more, the farther away the mechanism is.
    double GetRounding() const { return rounding_; }
    /// Errors of rows from which on a loop is open.
    double GetLeastGap() const { return 1e3 * rounding_; }
    /// Root of the sum of their squares.
    double MeasureErrors() const;
    /// Displacement that makes these errors least, to first order, however the rows contradict each other. The more
    /// cautious, the shorter it is.
    void ComputeApproach(double caution, std::vector<double>& displacement);
    /// Smallest displacement, measured by the masses that it moves, that takes the errors away to first order.
    void ComputeClosing(std::vector<double>& displacement);
    /// The same on top of a displacement that is made anyway, from where the errors were measured.
    void CompleteClosing(std::vector<double>& displacement);
    /// Changes the velocities as little as possible so that the rows hold.
    void ProjectVelocities(std::vector<double>& velocities);
    /// The kinetic energy that belongs to them.
    double MeasureEnergy(const std::vector<double>& velocities);
    /// Sums of the velocities, each times its factor, that are to have a value.
    using WantedRates = std::vector<std::pair<std::vector<double>, double>>;
    /// The same with other wishes, as far as they can be fulfilled together.
    void ImposeRates(const WantedRates& wanted, std::vector<double>& velocities);

    /// Of a link's joint frame.
    const VEQTYVTransformation& GetPlacement(std::size_t link) const { return *placements_[link]; }
    const VEQDynRRInertia& GetInertia(std::size_t link) const { return equations_.GetLinks()[link].inertia; }
    /// Centre of mass of a link.
    VEQTYV3Point GetCenter(std::size_t link) const {
        return *placements_[link] * VEQTYV3Point(equations_.GetLinks()[link].inertia.GetCoG());
    }
    /// Of that, at the last state; world axes.
    VEQDynTwist GetVelocity(std::size_t link) const;
    /// How the velocity of a link's point changes there while the joints keep their speeds; world axes.
    VEQDynTwist MeasureDrift(std::size_t link, const VEQTYV3Point& point) const;
    /// Of one body at the last state.
    Momentum ComputeBodyMomentum(std::size_t link) const;
    /// Adds the momentum that a link's body has if it moves so as a whole, about its centre of mass; world axes.
    void AddMomentum(int link, const VEQDynTwist& motion, std::vector<double>& forces) const;

    /// Turns forces along the degrees of freedom into changes of the velocity, and these into rates, with open loops.
    const LinkTree& GetTree() const { return tree_; }

    /// In which forces can be constant that push flexible bodies: these are not swung up by them.
    double FindLongestStepOfModes() const;

private:
    using Twist = FlexibleBody::Twist;  // linear: of the point of reference
    /// Mass, first moment and moments of inertia about the point of reference.
    struct Inertia {
        double mass;
        VEQTYV3Vector moment;
        VEQTYV3x3Matrix inertia;

        static Inertia Make(double mass, const VEQTYV3Vector& center, const VEQTYV3x3Matrix& aboutCenter);
    };

    /// The load about the point of reference.
    VEQDynWrench MoveToReference(int link, const VEQDynWrench& load) const {
        return {load.force, load.torque + Cross(GetCenter(link) - reference_, load.force)};
    }
    void AddPush(int link, const VEQDynWrench& push, std::vector<double>& forces) const;
    void AddLinks();
    void ExchangePlaces();
    void TellEquations(const std::vector<double>& positions);
    void Weigh();
    void WriteMotions();
    double WriteInertias();
    void FindResistances(double mass);
    void IgnoreInertias();
    void ReadRows(double leastShare = 0.0);
    struct Entry {
        int row, dof;
        const double* value;
    };
    void WeighRows();
    void FactorizeRows();
    /// An idle row has none that is no larger than what deformations make of it.
    double GetError(std::size_t row, double largestIdle) const {
        const double error = *errors_[row] / GetUnit(row);
        return !isIdle_.empty() && isIdle_[row] && std::abs(error) <= largestIdle ? 0.0 : error;
    }
    std::ptrdiff_t GetNbCountingRows() const { return std::ranges::count(choice_.roles, eCounts); }
    /// In which the error of a row counts.
    double GetUnit(std::size_t row) const {
        return row < isPoint_.size() && isPoint_[row] ? equations_.GetReach() : 1.0;
    }
    double GetReach(const Entry& entry) const;
    double MeasureEntry(const Entry& entry) const;
    bool HaveRowsChanged();
    void AnswerForces(std::vector<double>& forces, std::vector<double>& multipliers) const;
    void AddSmallestChange(std::vector<double>& rates);

    // Dead centres (TreeDeadCentres.cpp)

    bool IsWeak(int row, double lever) const;
    bool LookAhead(const VEQDynRRDataForIntegrator& state);
    void SetVelocities(const std::vector<double>& velocities);
    double MeasureTimeToCentre(int row, const VEQDynRRDataForIntegrator& state, bool& isMisled);
    /// Of the f of a row: how it bends along the motion, and how its slope aside of that changes.
    struct Bend {
        double along, turn;
    };
    Bend MeasureBend(int row);
    void FindMotionAside(int row);
    void FindWay(const std::vector<double>& from, const VEQDynRRDataForIntegrator& to);
    void FindAnswerToLoads(const VEQDynRRDataForIntegrator& state, std::vector<double>& accelerations);
    void EndCourse();

    std::vector<int> misled_;                 // rows that the next one concerns
    std::vector<double> bends_, rowChanges_;  // while the mechanism goes on: of the rows, and of their derivatives
    std::vector<double> shares_, aside_, slope_, difference_, way_;  // work space
    VEQDynRRDataForIntegrator ahead_;                                // work space

    // Flexible bodies (TreeModes.cpp)

    struct FlexibleLink {
        int link;
        int firstMode;  // among the degrees of freedom
        const FlexibleBody* body;
        std::vector<int> carried;  // links that hang on its nodes
        // At the last state
        std::vector<double> q;
        FlexibleBody::Inertia inertia;
        VEQTYVTransformation placement;  // of the body
    };
    void FindFlexibleLinks();
    void UpdateModes();
    void ComputeNodeTwists(const FlexibleLink& flexible, int node, std::vector<Twist>& twists) const;
    /// Of the body alone.
    Inertia GetInertia(const FlexibleLink& flexible) const;
    void WriteModalInertia(const FlexibleLink& flexible);
    const FlexibleLink* FindMode(int dof) const;
    /// Deformations let rows seem to hold what the modes cannot do, such as the twist of a beam that only bends. Finds
    /// these rows, and tells how independent all others have to be.
    double FindIdleRows();
    /// What deformations make of their errors at the state that was set. Where one is larger, its joint gapes.
    double GetLargestIdleError() const;
    /// The largest turn of a node against its body.
    double MeasureBend() const;
    /// From which on a row counts where nodes turn that much.
    static double GetLeastSlope(double turn) { return std::min(10.0 * turn, 0.1); }
    /// Of a row that counts if so much of it is new.
    double WeighAgainstMass(double leastShare) const;
    /// Adds what a load on a link, about the point of reference, does along the modes of the body whose node it hangs
    /// on.
    void AddToCarrier(int link, const VEQDynWrench& load, std::vector<double>& forces) const;

    std::vector<FlexibleLink> flexibleLinks_;
    std::vector<int> carriers_;                   // for each link the flexible one whose node it hangs on; −1: none
    std::vector<char> movesMass_;                 // by degree of freedom
    std::vector<char> isIdle_;                    // rows that only larger deformations would make count; empty: none
    std::vector<std::vector<Twist>> nodeTwists_;  // for each link the motion of this node for each mode

    const TreeEquations& equations_;
    VEQDynEvaluationList list_;
    std::unique_ptr<RigidLinks> rigidLinks_;  // in place of the functions; null: none
    std::vector<double> rigidForces_;         // that they tell
    std::vector<double> rates_;               // for which the forces hold
    struct KeptPlace;
    std::unique_ptr<KeptPlace> kept_;

    // Where the functions keep their values
    std::vector<const double*> biasForces_;
    std::vector<const VEQTYVTransformation*> placements_;
    std::vector<const VEQDynRRSpatialVector*> axes_;
    std::vector<int> placeDofs_;  // of places on surfaces, and turns between the parts of a joint
    std::vector<const double*> errors_, rowBiases_;
    std::vector<Entry> jacobian_;
    std::vector<double> reaches_;  // of each degree of freedom: how far a rate of one moves masses, about
    std::vector<char> isPoint_;    // rows that hold a point
    std::vector<double> weights_;  // of the rows, work space
    std::vector<const PointGuide*> guides_;
    std::vector<int> guidedComponents_, newComponents_;  // that their rows stand for; empty: not known

    std::vector<double> factorizedPositions_;  // for which the tree and the rows hold
    VEQTYV3Vector reference_;                  // point that everything is written about
    std::vector<Inertia> inertias_;            // of the links
    std::vector<VEQDynWrench> pushes_;         // on each link and all that hangs on it
    LinkTree tree_;
    std::vector<LinkTree::Resistance> resistances_;  // of the degrees of freedom
    double weighedMass_ = -1.0;                      // for which they hold
    UnitInertia unitInertia_;
    double rounding_ = 1e-12;
    LoopRows rows_;  // in the changes of the tree
    RowChoice choice_;
    int usualRank_ = 0;       // how many were found; 0: not known
    bool isRounded_ = false;  // the model, so that some rows nearly follow from the others
    std::vector<double> column_;
    std::vector<double> change_;
    std::vector<double> forces_;  // for which accelerations were found last, without those of the rows
    std::vector<double> multipliers_;
    std::vector<double> wanted_;  // rates of the rows, work space
};
