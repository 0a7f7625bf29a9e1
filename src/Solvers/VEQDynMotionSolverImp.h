#pragma once

#include <memory>
#include <span>
#include <vector>

#include "Frame/VEQDynPublicRef.h"
#include "Frame/VEQDynRef.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Model/LastWay.h"
#include "Model/MotionSettings.h"
#include "Model/VEQDynWorld.h"
#include "Solvers/IslandTeam.h"
#include "Solvers/VEQDynConstraintSolverSimulator.h"
#include "Solvers/VEQDynMSSimuIsland.h"

class VEQDynInitialConditions;
class VEQDynJoint;
class VEQDynPhysical;
class MotionOwner;
class VEQDynSpringBase;
struct VEQDynGraphDataModel;
struct EquilibriumSearch;

using VEQDynCollisionList = std::vector<VEQDynRef<VEQDynCollision>>;

/// Advances the bodies of one simulation: keeps them with everything that acts between them, groups them into islands,
/// and hands each island to its simulator. Two kinds exist: the iterative one that every solver starts with, and the
/// articulated-tree one.
class VEQDynMotionSolverImp {
public:
    /// Answer of a motion solver that does not offer an operation.
    static constexpr int notSupported = -2;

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
    const std::vector<VEQDynPublicRef<VEQDynJoint>>& GetJoints() const { return joints_; }

    /// Joints by which controllers drive bodies. Hosts do not see them, and joints hold against them.
    void AddGrip(VEQDynJoint& joint);
    void RemoveGrip(VEQDynJoint& joint);

    void SetWorld(VEQDynWorld* world) { world_ = VEQDynPublicRef<VEQDynWorld>(world); }

    /// From any change of the model until the islands have been rebuilt.
    void SetModified(bool modified);

    // Settings

    double GetTime() const { return time_; }
    void SetTime(double time) { time_ = time; }
    double GetStep() const { return step_; }
    virtual void SetTimeStep(double step) { step_ = step; }
    TYVDynIntegratorType GetIntegratorType() const { return settings_.integratorType; }
    void SetIntegratorType(TYVDynIntegratorType type);

    int GetNbDof() const { return nbDof_; }
    double GetCollisionResponseTime() const { return collisionResponseTime_; }

    // Before the first step, in joint coordinates. 0: done; above: number of speeds that cannot be had; −2: not
    // supported.

    /// Brings the bodies to where the joints can hold them, and the motors to their speeds.
    virtual int PreSolveVelocities() { return notSupported; }
    /// The same with what the host wants.
    virtual int RunInitialConditions(const VEQDynInitialConditions& /*conditions*/) { return notSupported; }
    /// Brings the mechanisms to where they rest. False: one of them finds no such place; all of them stay where they
    /// are then. Loose bodies do not take part.
    virtual bool PreSolvePositions(const EquilibriumSearch& /*search*/) { return false; }
    /// How much the motors have still to do until they run at their speeds.
    virtual double MeasureMissingPower() { return 0.0; }

    /// Finds the forces that would hold the locked degrees of freedom where they are; joints then know them.
    virtual int UpdateMatrices() { return notSupported; }

    // A step

    /// Whether contacts are answered by penalty forces or impulses when their collision models say so. If not, they all
    /// are constraints.
    virtual bool FollowsCollisionModels() const { return false; }
    /// Tells how far loads may take the bodies in the step, before contacts are looked for. Returns whether that is so
    /// far that they may pass through others: then the step has to be able to go back.
    virtual bool ForeseeWays() { return false; }
    /// Afterwards: who has gone so far that he may have passed others. Loose bodies only do so by loads here.
    virtual const FarGone& FindFarGone() = 0;
    /// All that may have moved in the step.
    virtual std::span<VEQDynPhysical* const> GetAwake() const { return physicals_; }
    /// Takes out the joints that have carried more than they bear, by the loads that hosts hear of.
    virtual void RemoveBrokenJoints() {}
    /// Takes contacts that bodies may have within the step.
    void AddContactsAhead(const VEQDynCollisionList& contacts) { contactsAhead_ = contacts; }
    /// Takes, of the contacts that were found for the step under way, those between rigid bodies that push each other.
    virtual void AddCollisionResponses(const VEQDynCollisionList& responses);
    /// Advances every island; 0 when all succeeded, −1 when any failed hard, else the gravest status.
    virtual int StepIslands();
    /// Those of the last step that have pushed although their bodies did not touch when it began.
    VEQDynCollisionList GetContactsAcrossGaps() const;
    /// Hands the contacts of the step to their rules, as soon as it has been solved.
    void UpdateCollisionRules();

    /// Moves every mechanism a little, as its joints allow, and back again: what fits in both places fits for good.
    virtual void MoveAside() {}
    virtual void MoveBack() {}

    /// Where the simulation stands, in joint coordinates; null in the default mode. Host units are for readers: only
    /// what describes joints is in them.
    virtual std::shared_ptr<VEQDynGraphDataModel> BuildGraphDataModel(bool /*inHostUnits*/) { return nullptr; }
    /// Goes on from a snapshot. False when it is one of another model; nothing has changed then.
    virtual bool RebuildFromGraphDataModel(const VEQDynGraphDataModel& /*model*/) { return false; }

    /// Tells which collidables the host has changed since the last step. Contacts have not been looked for yet: who
    /// rests on one of them wakes, and nobody remembers the impulses of one that has been moved.
    virtual void FollowChanges(const std::vector<VEQDynCollidable*>& /*changed*/) {}
    /// The same once the contacts are known: who touches one of them wakes, and who has left the world's box is left
    /// out.
    virtual void UpdateSleepingPhysicals(const std::vector<VEQDynCollidable*>& /*changed*/) {}

protected:
    friend class BegunStep;
    friend class TakenStep;

    // A step, in the order that `MotionStep.h` keeps

    /// Remembers everything that a step changes, for `TakeBackStep`.
    virtual void KeepMotion() {}
    virtual int StepBodies() = 0;
    /// What others read of the step, also of one that may still be taken back: loads and contacts.
    virtual void TellLoads() { UpdateCollisionRules(); }
    virtual void FinishStep() = 0;
    virtual void TakeBackStep() {}

    VEQDynMotionSolverImp(MotionOwner& solver, const VEQDynConstraintSolverSimulator::Maker& makeSimulator);

    /// Moves the islands to the pool.
    void ResetIslands();
    VEQDynMSSimuIsland& NewIsland();

    void Forget(VEQDynJoint& joint);
    void ForgetContacts();

    MotionOwner& solver_;
    MotionSettings& settings_;  // the solver's
    std::unique_ptr<VEQDynConstraintSolverSimulator> simulator_;
    IslandTeam team_;
    std::vector<VEQDynMSSimuIsland*> islandsLeft_;  // to solve in the step; work space
    double time_ = 0.0;
    double step_ = 0.01;
    VEQDynPublicRef<VEQDynWorld> world_;
    std::vector<VEQDynPhysical*> physicals_;
    std::vector<VEQDynPublicRef<VEQDynSpringBase>> springs_;
    std::vector<VEQDynPublicRef<VEQDynJoint>> joints_;
    std::vector<VEQDynPublicRef<VEQDynJoint>> grips_;
    std::vector<std::unique_ptr<VEQDynMSSimuIsland>> islands_;
    std::vector<std::unique_ptr<VEQDynMSSimuIsland>> islandPool_;
    VEQDynCollisionList currentContacts_, contactsAhead_;
    VEQDynCollisionList contactsAcrossGaps_;
    VEQDynCollisionList silentContacts_;  // of rules that only observe, and of pairs that sleep
    bool modified_ = true;
    int nbDof_ = 0;
    double collisionResponseTime_ = 0.0;  // seconds spent in the last contact response
};
