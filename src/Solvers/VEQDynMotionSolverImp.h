#pragma once

#include <functional>
#include <memory>
#include <span>
#include <unordered_set>
#include <vector>

#include "Frame/VEQDynPublicRef.h"
#include "Frame/VEQDynRef.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Model/LastWay.h"
#include "Model/MotionSettings.h"
#include "Model/VEQDynMSProximityIsland.h"
#include "Model/VEQDynPhysical.h"
#include "Model/VEQDynWorld.h"
#include "Solvers/IslandTeam.h"
#include "Solvers/MotionOwner.h"
#include "Solvers/PlacedGround.h"
#include "Solvers/VEQDynConstraintSolverSimulator.h"
#include "Solvers/VEQDynMSSimuIsland.h"
#include "Support/DisjointSets.h"
#include "Support/SharedFindings.h"

class PairJoints;
class RigidGroups;
class VEQDynJoint;
class VEQDynSpringBase;

using VEQDynCollisionList = std::vector<VEQDynRef<VEQDynCollision>>;

/// Advances the bodies of one simulation: keeps them with everything that acts between them, groups them into islands,
/// and hands each island to its simulator. Free bodies follow a plain integrator. Contacts start from the impulses of
/// the step before. Bodies that come to rest together sleep together.
class VEQDynMotionSolverImp {
public:
    virtual ~VEQDynMotionSolverImp();
    VEQDynMotionSolverImp(const VEQDynMotionSolverImp&) = delete;
    VEQDynMotionSolverImp& operator=(const VEQDynMotionSolverImp&) = delete;

    /// Takes the model of another motion solver, which is left without.
    void TakeOver(VEQDynMotionSolverImp& other);

    // Model. Bodies are not referenced here: the solver holds them.

    void AddPhysical(VEQDynPhysical* physical, bool markModified);
    virtual void RemovePhysical(VEQDynPhysical* physical, bool removeJoints);
    const std::vector<VEQDynPhysical*>& GetPhysicals() const { return physicals_; }

    /// Adding twice and removing a stranger do nothing.
    void AddSpring(VEQDynSpringBase& spring);
    void RemoveSpring(VEQDynSpringBase& spring);
    const std::vector<VEQDynPublicRef<VEQDynSpringBase>>& GetSprings() const { return springs_; }

    /// Both bodies have to be in this solver; if not, the joint stays outside, with a message.
    void AddJoint(VEQDynJoint& joint);
    void RemoveJoint(VEQDynJoint& joint);
    /// Gives joints the order of a former list, as far as they are still there; new ones come last.
    void ListJointsAsBefore(const std::vector<VEQDynPublicRef<VEQDynJoint>>& former);
    const std::vector<VEQDynPublicRef<VEQDynJoint>>& GetJoints() const { return joints_; }
    /// With those that hosts do not see.
    std::vector<VEQDynPublicRef<VEQDynJoint>> ListJointsAndGrips() const;

    /// Joints by which controllers drive bodies. Hosts do not see them, and joints hold against them.
    void AddGrip(VEQDynJoint& joint);
    void RemoveGrip(VEQDynJoint& joint);

    void SetWorld(VEQDynWorld* world) { world_ = VEQDynPublicRef<VEQDynWorld>(world); }

    /// From any change of the model until the islands have been rebuilt.
    void SetModified();
    bool IsModified() const { return modified_; }

    // Settings

    double GetTime() const { return time_; }
    void SetTime(double time) { time_ = time; }
    double GetStep() const { return step_; }
    double GetFormerStep() const { return formerStep_; }
    void SetTimeStep(double step);
    TYVDynIntegratorType GetIntegratorType() const { return settings_.integratorType; }
    void SetIntegratorType(TYVDynIntegratorType type);

    int GetNbDof() const { return nbDof_; }
    double GetCollisionResponseTime() const { return collisionResponseTime_; }

    // Between steps, which are taken by `MotionStep.h`

    /// Tells which collidables the host has changed since the last step. Contacts have not been looked for yet: who
    /// rests on one of them wakes, and nobody remembers the impulses of one that has been moved.
    void FollowChanges(const std::vector<VEQDynCollidable*>& changed);
    /// Another step of the host's begins, which may take several trials and parts.
    void BeginWholeStep();
    /// How long the next step may be at most, by the forces of those before.
    double FindLongestPart() const { return longestPart_; }
    /// After which share of the step a force that is constant in it, but depends on where the body is, has to be asked:
    /// then what goes up and down by it keeps its energy, whatever the method. Known once a step has its islands.
    double GetLeadOfForces(const VEQDynPhysical& body) const;
    /// All that may have moved in the last one.
    std::span<VEQDynPhysical* const> GetAwake() const { return awake_; }
    /// Takes mechanisms back to where they have met in a step that holds.
    void GoBack(const std::vector<WayBack>& ways);
    /// Takes mechanisms out of those into whom a step has taken them that holds.
    void GetApart(const std::vector<SunkPlace>& places, const LookAgain& lookAgain);
    /// Contacts that have pushed although their bodies did not touch when the step began.
    VEQDynCollisionList GetContactsAcrossGaps() const;
    /// Whether the step is taken in parts because bodies meet in it.
    bool IsPartOfStep() const;
    /// Breaks the joints that have carried more than they bear, by the loads that hosts hear of. Returns whether there
    /// are any.
    bool BreakJoints();
    /// Takes them out. The islands of the step are gone then, and nobody knows who is led by joints.
    void RemoveBrokenJoints();

protected:
    friend class BegunStep;
    friend class TakenStep;

    VEQDynMotionSolverImp(MotionOwner& solver, const VEQDynConstraintSolverSimulator::Maker& makeSimulator);

    // A step, in the order in which `MotionStep.h` takes it

    /// Tells how far loads may take the bodies in the step, before contacts are looked for. Returns whether some may go
    /// so far that they pass through others: then the step has to be able to go back.
    bool ForeseeWays();
    /// Remembers everything that a step changes, for `TakeBackStep`.
    virtual void KeepMotion();
    /// Takes, of the contacts that were found for the step under way, those between rigid bodies that push each other.
    virtual void AddCollisionResponses(const VEQDynCollisionList& responses);
    /// Takes contacts that bodies may have within the step.
    void AddContactsAhead(const VEQDynCollisionList& contacts) { contactsAhead_ = contacts; }
    /// The changed ones once more: who touches one of them wakes, and who has left the world's box is left out.
    void UpdateSleepingPhysicals(const std::vector<VEQDynCollidable*>& changed);
    /// False: some bodies could not be moved.
    virtual bool StepBodies(const std::function<void()>& pushByFields);
    /// Finds out how long the step should have been at most.
    void MeasureLongestPart();
    /// What others read of the step, also of one that may still be taken back: loads and contacts.
    void TellLoads();
    bool WantsParts() const;
    bool HasBreakableJoints() const;
    const FarGone& FindFarGone();
    double FindEndAtStop() const;
    void FinishStep();
    virtual void TakeBackStep();

    // What the modes do differently

    /// Whether a spring is solved together with the joints in this step. The change is what `MeasureLiveliness` tells.
    virtual bool IsElastic(const VEQDynSpringBase& spring, double change) = 0;
    /// Changes below this one make no difference to that.
    static constexpr double noticeableChange = 0.02;
    /// Where one spring is solved with the joints, others that belong to it may have to be as well.
    virtual void TieSpringsTogether();
    /// Ties bodies together that have to move as one island, besides those that touch or have joints.
    virtual void TieBodies() {}
    /// Whether the step has taken so much already that it should not be tried again.
    virtual bool TakesTooLong() const { return false; }
    /// How long the step should have been at most, because forces that are constant in it have driven flexible bodies.
    virtual double FindLongestPartOfModes() const { return HUGE_VAL; }
    virtual bool HasModes() const { return false; }
    /// Whether bodies that have nearly come to rest may sleep.
    virtual bool MaySleep() const { return true; }
    /// By which free bodies move in this step.
    virtual TYVDynIntegratorType GetMethod() const { return GetIntegratorType(); }

    // For them

    /// Finds out who is awake and what makes an island, from the contacts that were handed over.
    void GatherIslands();
    /// Lets mechanisms that are held or pushed otherwise than in the last step forget how they have gone it.
    void SetOutAnew();
    void NoteChange(const VEQDynJoint& joint);
    std::vector<const VEQDynPhysical*> heldOtherwise_;  // for joints or masses that are others since the last step
    /// Tells bodies what holds them, for those who ask before the first islands of a new or restored model are built.
    void NoteJoints();
    /// All but fixed ones that only stand in the way: what a step goes through. In the order of their indices.
    const std::vector<VEQDynPhysical*>& GetLively();
    /// Some may have been fixed or let go.
    void NoteFixed(const std::vector<VEQDynCollidable*>& changed);
    void NoteInertias(const std::vector<VEQDynCollidable*>& changed);
    /// Nobody belongs to an island any more.
    void ResetIslands();
    void ForgetContacts();
    /// Hands the contacts of the step to their rules.
    void UpdateCollisionRules();
    bool isAnotherStep_ = false;                // whose first trial is still to come
    static constexpr double mostJamWork = 3e7;  // some hundredths of a second
    bool hasToldOfDrives_ = false;              // that are too many
    double jamWorkLeft_ = mostJamWork;          // for each island, in all parts and trials of the step
    /// Whether the body is active and one of this solver.
    bool IsMoved(const VEQDynPhysical& body) const;
    static MotionNotes& Note(VEQDynPhysical& body) { return body.motionNotes_; }
    /// Null: it has none in this step.
    VEQDynMSSimuIsland* FindIsland(const VEQDynPhysical& body) const;
    void AddSleepers(std::vector<VEQDynPhysical*> bodies, std::vector<VEQDynPhysical*> supports);

    MotionOwner& solver_;
    MotionSettings& settings_;  // the solver's
    std::unique_ptr<VEQDynConstraintSolverSimulator> simulator_;
    double time_ = 0.0;
    double step_ = 0.01, formerStep_ = 0.0;
    double lastPart_ = 0.0;  // length of the last part of a step that holds
    double timeGone_ = 0.0,
           squaresGone_ = 0.0;       // parts of the host's step that hold: their sum, and that of their squares
    double longestPart_ = HUGE_VAL;  // how long the loads of the steps before let the next one be
    double wantedPart_ = HUGE_VAL;   // likewise those of the last trial
    bool recomputeDamping_ = true;
    VEQDynPublicRef<VEQDynWorld> world_;
    std::vector<VEQDynPhysical*> physicals_;
    bool isLivelyOld_ = true;  // see `GetLively`
    bool isAwakeOld_ = true;   // somebody may sleep or be awake whom `awake_` tells otherwise
    std::vector<VEQDynPublicRef<VEQDynSpringBase>> springs_;
    std::vector<VEQDynPublicRef<VEQDynJoint>> joints_, grips_;
    bool modified_ = true;
    int nbDof_ = 0;

    std::vector<std::unique_ptr<VEQDynMSSimuIsland>> islands_;
    // Whom the host has put somewhere since the last step, in the order of their addresses, and those of them that are
    // fixed.
    std::vector<const VEQDynCollidable*> placed_, movedGround_;
    PlacedGround placedGround_;
    std::vector<VEQDynJoint*> actingJoints_;  // in this step, also those of stiff springs
    DisjointSets groups_;                     // of bodies that make an island, by their index in the list
    std::vector<std::unique_ptr<VEQDynMSProximityIsland>> asleep_;
    /// A sleeper whom others press on without a break, and the velocity that they would have given him by now.
    struct PressedSleeper {
        const VEQDynPhysical* body;
        VEQDynTwist withheld;
    };
    std::vector<PressedSleeper> pressed_;

    VEQDynCollisionList currentContacts_;
    /// Contacts of one pair of bodies: a range of that list.
    struct TouchingPair {
        VEQDynPhysical* a;
        VEQDynPhysical* b;
        std::size_t first, end;
    };
    std::vector<TouchingPair> pairs_;

private:
    void Forget(VEQDynJoint& joint);
    void FindAwake();
    bool HasTies() const { return !joints_.empty() || !springs_.empty() || !grips_.empty(); }
    /// Lets the processor fetch who comes next: bodies do not stay at hand from one pass over them to the next.
    template <class Visit>
    static void VisitInTurn(std::span<VEQDynPhysical* const> bodies, Visit visit) {
        constexpr std::size_t ahead = 8;
        for (std::size_t i = 0; i < bodies.size(); ++i) {
            if (i + ahead < bodies.size()) bodies[i + ahead]->FetchFlags();
            visit(*bodies[i]);
        }
    }
    /// Lets several threads do the same, where a visit changes nothing but what belongs to its body.
    template <class Visit>
    void VisitSideBySide(std::span<VEQDynPhysical* const> bodies, Visit visit) {
        constexpr int ahead = 8, perTurn = 64, perHelper = 256;
        const int nbBodies = std::ssize(bodies);
        const auto visitOne = [&](int i, int) {
            if (i + ahead < nbBodies) bodies[i + ahead]->FetchFlags();
            visit(*bodies[i]);
        };
        solver_.GetThreads().Run(nbBodies, perTurn, visitOne, nbBodies / perHelper);
    }

    // Ways (MotionWays.cpp)
    std::span<VEQDynPhysical* const> GetThoseWithWays();
    bool haveSleepersWays_ = true;  // from when they were awake, or as a hand may push them on
    double GetFarWay(const VEQDynPhysical& body) const;
    void BeginWays(const VEQTYV3Vector& fall, bool areWanted);
    void SetWayByLoads(VEQDynPhysical& body, const VEQTYV3Vector& fall);
    void SetWaysByOthers();
    void PushOn(VEQDynPhysical& led, const VEQDynTwist& way);
    void GroupByJoints();
    void LeadByJoints(const VEQTYV3Vector& fall);
    void LeadByJoint(const VEQDynJoint& joint, const VEQTYV3Vector& fall) const;
    void SetReaches(const VEQTYV3Vector& fall);
    void LetClothsLookAround();

    // Contacts (MotionContacts.cpp)
    using Contacts = std::span<const VEQDynRef<VEQDynCollision>>;
    Contacts GetContacts(const TouchingPair& pair) const;
    void ForgetImpulses(const std::vector<VEQDynCollidable*>& moved);
    void TakeLoadsAlong();
    void FindPairs();
    /// Also one that is asleep.
    static bool IsJointed(const VEQDynPhysical& body) { return body.tree || !body.constraints.empty(); }
    void FindBraked();
    void AddContactsAcrossGaps();
    /// By a force law of the host: elsewhere contacts keep their bodies apart.
    bool PushesByForce(const VEQDynCollision& contact) const;
    void KeepContactsAcrossGaps();
    /// Of the last step, and where it is now.
    struct KeptContact {
        const VEQDynCollision* former;
        VEQDynContactData now;
    };
    void KeepAcrossGap(KeptContact contact);
    /// A loose body on one that is fixed.
    struct OnFixed {
        int index;  // of the body
        VEQDynPhysical* body;
        Contacts contacts;
        bool isFlat;  // it touches nothing but flat ground, and has done so in the last step
    };
    void StartFromLastStep();
    void StartFromLastStep(const TouchingPair& pair, std::vector<OnFixed>& onFixed) const;
    void StartFriction(Contacts contacts) const;
    void FollowBends(std::span<const OnFixed> ofBody) const;
    void RememberContacts();

    // Islands
    void BuildIslands();
    void ReturnIslands();
    void JoinTouching();
    void FillIslands();
    bool IsPutSo(const VEQDynCollision& contact, const PairJoints& joints) const;
    void NoteWhatIsDrawnSo(RigidGroups& rigid) const;
    void FindWhatIsPlacedSo(const TouchingPair& pair, const PairJoints& joints) const;
    bool IsCalm(const VEQDynPhysical& body, const VEQDynSpringBase& spring) const;
    void NoteJoint(VEQDynJoint& joint);
    void TieJoints();
    void ChooseElasticSprings();
    VEQDynPhysical* FindMovedBody(const VEQDynJoint& joint) const;
    void JoinTied(const VEQDynJoint& joint, DisjointSets& groups) const;
    void BeginForces();
    void EndForces(VEQDynPhysical& body);
    TYVDynIntegratorType GetMethodOf(const VEQDynPhysical& body) const;
    void MoveFreeBodies();
    bool StepIslands();
    void TellWhatIsIdle();
    void TellWhatIsOpen();
    double FindLongestPartOfThrows() const;
    double MeasureSwing(const VEQDynPhysical& link, double force) const;
    void WeighGroups();
    /// What is found out about groups of bodies for the moment.
    struct GroupValues {
        DisjointSets groups;
        std::vector<double> values;

        void Begin(std::size_t nbBodies) {
            groups.Reset(nbBodies);
            values.assign(nbBodies, 0.0);
        }
        double& operator[](const VEQDynPhysical& body) { return values[groups.Find(body.motionIndex)]; }
    };
    bool MayWantParts();
    bool MayEndThrow();

    // Sleep (MotionSleep.cpp)
    template <class Visit>
    void VisitTies(Visit visit) const;
    void FindHit();
    void WakeHitIslands();
    void WakePressedIslands();
    void Wake(VEQDynMSProximityIsland& island);
    void PutRestingGroupsToSleep();
    void JoinSleepers();

    bool mayPairsComeTwice_ = false;  // detectors of the host and sleepers who wake add theirs at the end
    SharedFindings<const TouchingPair*> pairsLeft_;
    SharedFindings<OnFixed> foundOnFixed_;
    std::vector<OnFixed> onFixed_;              // the same, body by body
    SharedFindings<KeptContact> keptContacts_;  // across gaps
    std::vector<VEQDynPhysical*> lively_;
    std::vector<char> areLively_;  // by the index of the body
    GroupValues ofGroups_;         // work space
    IslandTeam team_;
    std::vector<VEQDynMSSimuIsland*> islandsLeft_;  // to solve in the step; work space
    std::vector<std::unique_ptr<VEQDynMSSimuIsland>> islandPool_;
    double collisionResponseTime_ = 0.0;  // seconds spent in the last contact response
    VEQDynCollisionList contactsAhead_, contactsAcrossGaps_;
    VEQDynCollisionList silentContacts_;  // of rules that only observe, and of pairs that sleep
    std::vector<VEQDynPhysical*> awake_;  // in this step, in the order of their indices
    std::vector<VEQDynPhysical*> free_;   // of these, those that nobody touches or ties
    Revision seenInertias_ = Revision::GetLatest();
    std::vector<const VEQDynJoint*> unseen_;  // that have come since then
    std::unordered_set<int> toldIdle_;        // tags of who waits for joint coordinates, as hosts know
    bool isNewModel_ = true;                  // since the step before
    bool hasWoken_ = false;                   // one of those asleep: it has to go
    FarGone farGone_;
    std::vector<std::pair<VEQDynPhysical*, VEQDynPhysical::Motion>> keptMotions_;  // of all bodies
    std::size_t nbKeptEvents_[2] = {};  // of joints at their lower and upper limits
};
