#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <limits>
#include <ranges>
#include <span>
#include <vector>

#include "Numerics/Trees/BodyTree.h"
#include "Solvers/Mechanisms/ActingRows.h"
#include "Solvers/Mechanisms/MechanismTension.h"
#include "Support/DisjointSets.h"

class VEQDynMSSimuIsland;

/// Moves the bodies of an island with joints by one step.
///
/// The rows of joints that hold without bounds are solved directly (`BodyTree`). What has bounds, such as a motor,
/// an end stop or a contact, sees the mechanism through them: its response is what its impulse makes of all bodies that
/// joints tie to it, so that a motor turns a whole arm as if it were one body (`BoundedImpulses`).
///
/// The joints still hold at the end of the step. The impulses for that act where the bodies stood at its beginning, and
/// so they belong to the velocities as well (the SHAKE method: Ryckaert, Ciccotti, Berendsen, 1977): however fast a
/// chain swings, it neither gains energy nor loses any. Gaps from elsewhere, such as those that a host leaves, close
/// without speed.
///
/// Velocities are measured so that every body has unit mass and inertia: w = M^½ Δv is what impulses change, and the
/// rows are G = J M^-½.
class MechanismSimulator final : public ActingRows {
public:
    /// Motors have until the end of the host's step to get to their places, of which this one may be a part. And how
    /// exactly the impulses with bounds are wanted.
    void Advance(VEQDynMSSimuIsland& island, double h, double timeLeft, const MotionSettings::Exactness& wanted);
    /// In how many parts the step should have been taken, as far as that depends on loads.
    double CountWantedParts(double h) const;
    /// Tells the impulses of motors and the like in the last step.
    void TellWork(EnergyBalance& balance) const;

private:
    using Values = std::vector<double>;
    static constexpr int width = UnitMassBody::width;
    /// Radians within which a loop always goes on as it moves.
    static constexpr double nearDeadCentre = 0.03;
    /// Metres or radians by which joints that should fit each other may not, because models have rounded numbers.
    static constexpr double mostMisfit = 1e-3;

    using Body = MechanismBody;
    struct Link {
        VEQDynJoint* joint;
        int a, b;              // indices of the bodies; −1: does not move
        std::size_t firstRow;  // all its rows, as the joint wrote them
        int nbRows;
        int firstHard, nbHard;  // those without bounds, in `hard...`
        int nbHeld;             // of these, at their end: drives that hold on the way
        /// Drives of a body that joints hold: they are stronger.
        bool yields;
        Loads loads;  // about the joint's frames, in the parts of the step that have passed
        /// Of a coupling that ties two degrees of freedom: what it asks of one of them.
        struct Half {
            BodyTree::Joint::Part part = BodyTree::Joint::eWhole;
            const VEQDynJoint* tied = nullptr;  // has the degree of freedom, and the bodies a and b
            int dof = 0;
            double factor = 0.0;
            int mover = -1;  // index of some body that the coupling moves
        } half = {};
    };
    /// An end stop that takes no part as long as nothing takes its joint there.
    struct FarStop {
        int link;
        VEQDynConstraintRow row;
        double room = 0.0;  // that the step leaves the joint
    };

    void GatherBodies(VEQDynMSSimuIsland& island, double h);
    void FindMechanisms(const VEQDynMSSimuIsland& island);
    void FindLinks(VEQDynMSSimuIsland& island);
    bool AddTie(VEQDynJoint& coupling);
    static int BuildTies(const Link& link, bool withMotions, VEQDynConstraintRow* rows);
    void AskJoints(double h, bool withForecast);
    bool IsFarStop(const VEQDynConstraintRow& row, const Link& link) const;
    bool CallFarStops(double h);
    /// How far its joint turns where each body, by its index, has a motion.
    template <class GetMotion>
    double MeasureMotion(const FarStop& stop, const GetMotion& getMotion) const {
        double motion = 0.0;
        for (const int side : {0, 1}) {
            const int index = side == 0 ? links_[stop.link].a : links_[stop.link].b;
            if (index >= 0) motion += ComputePower(GetLoad(stop.row, side), getMotion(index));
        }
        return motion;
    }
    double MeasurePrecession(const VEQDynConstraintRow& row, const Link& link) const;
    void MeasureJoints(double h);
    void MeasureRows(double h);
    void FactorizeJoints(double h);
    void PassDeadCentres(double h);
    std::ranges::iota_view<int, int> GetTies(const Mechanism& mechanism) const;
    void FindDeadCentres(Mechanism& mechanism, double h);
    void ForgetBendsOfRopes(double h);
    void LookAhead(const Mechanism& mechanism, double moment);
    /// Of a dead centre, if all goes on as it moves. Infinite: there is none.
    struct Passage {
        double time = std::numeric_limits<double>::infinity();  // until the mechanism is nearest to it
        double aside = 0.0;                                     // what is left of the way then, likewise
        double astray = 0.0;  // before and after that, rods that do not quite fit tell a wrong way
    };
    Passage MeasurePassage(const Mechanism& mechanism, int row, double moment);
    double FindFastestTurn(const Mechanism& mechanism) const;
    double MeasureTimeOfMotion(const Mechanism& mechanism, double h) const;
    void FindMisfits();
    std::size_t ListJoints();
    void TakeAlongErrors(const Link& link, double h);
    void SolveImpulses(VEQDynMSSimuIsland& island, double h);
    void SolveBesideFarStops(VEQDynMSSimuIsland& island, double h);
    static bool IsKeyframe(const Link& link) {
        return link.joint->GetConstraintKind() == VEQDynConstraint::eKeyframeKind;
    }
    void FindYieldingDrives();
    static void PrepareKeyframe(const Link& link, double h, VEQDynConstraintRow* rows);
    void AddBoundedRows(VEQDynMSSimuIsland& island, double h);
    void MeasureSpeedsAtStops();
    void Respond(const VEQDynConstraint& relation, std::span<const Loads> rows, Motion* motions) override;
    double MeasureEnergy(const VEQDynPhysical& body, const VEQDynTwist& motion) const override;
    std::span<const VEQDynConstraintRow> GetRows(const Link& link) const {
        return std::span(rows_).subspan(link.firstRow, link.nbRows);
    }
    /// Visits its rows without bounds, with their numbers among all of these.
    template <class Visit>
    void ForEachTie(const Link& link, const Visit& visit) const {
        std::size_t k = link.firstHard;
        for (const VEQDynConstraintRow& row : GetRows(link)) {
            if (row.IsTie()) visit(row, k++);
        }
    }
    std::span<Body> GetBodies(const Mechanism& mechanism) {
        return std::span(bodies_).subspan(mechanism.firstBody, mechanism.endBody - mechanism.firstBody);
    }
    std::span<const Body> GetBodies(const Mechanism& mechanism) const {
        return std::span(bodies_).subspan(mechanism.firstBody, mechanism.endBody - mechanism.firstBody);
    }
    std::span<const Link> GetLinks(const Mechanism& mechanism) const {
        return std::span(links_).subspan(mechanism.firstJoint, mechanism.endJoint - mechanism.firstJoint);
    }
    void MeasureRow(const double* jacobian, int a, int b, double* row) const;
    /// How fast a row is by the free velocities.
    double MeasureSpeed(const VEQDynConstraintRow& row, int a, int b) const;
    int GetIndex(const VEQDynCollidable* collidable) const;
    /// Visits the bodies of a joint or contact that move: `visit(side, index)`.
    template <class Visit>
    void ForEachMoved(const VEQDynConstraint& relation, const Visit& visit) const {
        for (const int side : {0, 1}) {
            const int index = GetIndex(side == 0 ? relation.GetCollidableA() : relation.GetCollidableB());
            if (index >= 0) visit(side, index);
        }
    }
    int FindMechanism(const Link& link) const { return mechanismOf_[std::max({link.a, link.b, link.half.mover})]; }

    bool FollowTension(double h);
    void FindPulls();
    void AddPulls(const Values& impulses);
    bool PullByMotion(const Mechanism& mechanism);
    std::array<VEQTYV3Vector, 2> SumForces(const Link& link, const Values& impulses) const;
    void ExpectMomenta();
    void KeepMomenta() const;
    void SolveHardRows(const Mechanism& part, const Values& bias, Values& impulses, Values& changes);
    void SolveWays(const Mechanism& part, Values& displacements);
    bool HasSoftRows() const {
        return std::ranges::any_of(mechanisms_, [](const Mechanism& m) { return m.nbSoftRows > 0; });
    }
    /// All mechanisms together.
    Mechanism GetWhole() const { return {0, static_cast<int>(bodies_.size()), 0, static_cast<int>(joints_.size()), 0}; }
    /// Speed of a row by what has changed, and what an impulse along it changes.
    static double MeasureChange(const double* row, int a, int b, const Values& changes);
    static void Push(double impulse, const double* row, int a, int b, Values& changes);
    void PushBodies(const VEQDynConstraint& relation, const Loads& loads, double impulse, Values& changes) const;
    void PushAlongBoundedRows(Values& changes) const;
    void ApplyBoundedRows();

    void SetOut();
    void SetOutAgain(VEQDynMSSimuIsland& island, double h);
    void GoBack();
    void MoveBodies(VEQDynMSSimuIsland& island, double h);
    bool HaveKeptWay() const;
    double CountParts(bool areHeld, double h) const;
    double CountPartsByWork(double h) const;
    double CountPartsByDeadCentre(double h) const;
    double CountPartsByWhirl(double h) const;
    bool Glide(double h);
    void ForeseeWays(double h);
    void BeginPart(double h);
    void RenewRows(double h);
    void GoOnAlongJoints(Mechanism& mechanism);
    void KeepVelocities(bool areHeld, double h);
    bool HaveRopesStraightened(double h);
    bool IsOfRope(std::size_t hardRow);
    double MeasureGap() const;
    bool HoldDrives(double h);
    bool DoDrivesSlip(double h) const;
    bool HoldDrivesOnWay();
    bool LetDrivesGo(double h, double part);
    void PushOn();
    double CloseGaps(double h);
    void MeetStops(double h);
    bool LeaveStops(double h);
    double PlanWays(const Values& displacements);
    double ChooseShare(double h) const;
    double GetWeight(std::size_t hardRow) const;
    /// Whether an error of a row is only that with which joints fit each other. Others hold what the row would.
    bool Misfits(std::size_t hardRow, double error) const { return std::abs(error) < misfits_[hardRow]; }
    double MeasureErrors(bool renewRows);
    void GiveRoom(double h);
    bool KeepApart();
    void KeepPush(std::size_t contact, double impulse);
    Loads GetPushApart(const VEQDynCollision& contact) const;
    void TakeBackErrors(double h);
    void GoWays(double sign, double h);
    double CloseJoints(double h, double tolerance);
    VEQDynTwist ToTwist(std::size_t body, const Values& changes) const;
    void ShareLoads();
    void SolveCautiously(Values& impulses);
    void ForgetMisfits();
    VEQTYV3Vector GetArm(const Link& link, int side, bool atStart) const;
    void CarryLoads(const Link& link, const Loads& loads, Loads& sum) const;
    void CarryLoads(double h);
    void StoreReactions(double h);
    void StoreTieLoads(const Link* link, double h);

    double metre_ = 1.0;
    double closed_ = 1e-6;  // largest error of a joint that counts as closed
    double misfit_ = mostMisfit;
    std::vector<Body> bodies_;
    bool isHolding_ = false;        // closing joints counts for the velocities
    bool areMomentaKept_ = false;   // joints have pushed only where the bodies stood before their way
    bool isWhole_ = true;           // the way has not been gone in parts
    bool isSwing_ = false;          // only springs hold the bodies, and go on as they have swung
    bool isOfLoop_ = false;         // only joints hold the bodies on it, and some close loops
    bool mayDivide_ = false;        // it may be gone in shorter parts
    bool hasStraightened_ = false;  // a rope between posts has become straight on the way, which stops it
    MechanismTension tension_;
    std::vector<MechanismTension::Pull> pulls_;  // of the links: in the whole step, or what has closed them so far
    std::vector<int> mechanismOf_;               // by body
    std::vector<Mechanism> mechanisms_;
    std::vector<Link> links_;
    std::vector<VEQDynConstraintRow> rows_;  // of the links, and room for more
    std::vector<FarStop> farStops_;
    struct Overcome {
        const VEQDynJoint* joint;
        VEQDynConstraintRow row;
        double impulse;
    };
    std::vector<Overcome> overcome_;  // drives that have held on the way until they were too weak
    std::vector<BodyTree::Joint> joints_;
    BodyTree tree_;  // of the rows without bounds
    DisjointSets groups_;
    std::vector<int> numbers_;        // of the mechanism, by its first body
    Values changes_, displacements_;  // w, and likewise for the places
    Values hardRows_, hardBias_, hardSoftness_, hardImpulses_;
    std::vector<char> areLeftOut_;       // rows that others say, too
    Values levers_;                      // of rows: how far bodies get before these show an error of one
    std::vector<char> areInDeadCentre_;  // rows
    /// A row that is in one before long, or has been: what the others carry where it carries one.
    struct BesideCentre {
        int mechanism, row;
        Values shares;
    };
    std::vector<BesideCentre> besideCentres_;
    Values aheadRows_;                  // `hardRows_` a moment later
    Values speeds_, bends_;             // of the rows, and how these change if all goes on as it moves
    Values slopeChange_;                // work space
    std::vector<int> weakRows_;         // that say little besides others: of the mechanism that is looked at
    std::vector<char> areSpared_;       // meanwhile
    Values misfits_;                    // of these: errors below that say nothing; 0: the row counts
    Values formerMisfits_;              // such errors before the step
    Values overlooked_;                 // and how they have grown since
    Values formerImpulses_;             // of the parts of the step that have passed
    Values toldImpulses_;               // `hardImpulses_`, as hosts hear of them
    Values formerErrors_;               // before the step
    Values foreseenWays_;               // of rows that give way
    Values errors_, formerPassErrors_;  // now and before the last pass
    Values wayImpulses_, correctionImpulses_, unknowns_;
    std::vector<Loads> apart_;             // what pushes the bodies of each contact apart
    Values rooms_;                         // of contacts: how much nearer joints may still take their bodies
    Values wayPushes_, correctionPushes_;  // of contacts, likewise
    MotionSettings::Exactness wanted_;
    double timeLeft_ = 0.0;   // that motors have to get to their places
    Values boundedImpulses_;  // of the joints' rows, then three a contact
};
