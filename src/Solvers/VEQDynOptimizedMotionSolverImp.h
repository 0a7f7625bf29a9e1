#pragma once

#include "Model/VEQDynMSProximityIsland.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/VEQDynMotionSolverImp.h"
#include "Support/DisjointSets.h"

/// Motion solver of the default mode: an iterative constraint solver for bodies that touch, a plain time integrator for
/// free ones. Contacts start from the impulses of the step before. Bodies that come to rest together sleep together.
class VEQDynOptimizedMotionSolverImp : public VEQDynMotionSolverImp {
public:
    explicit VEQDynOptimizedMotionSolverImp(MotionOwner& solver);
    /// With simulators of another kind.
    VEQDynOptimizedMotionSolverImp(MotionOwner& solver, const VEQDynConstraintSolverSimulator::Maker& makeSimulator)
        : VEQDynMotionSolverImp(solver, makeSimulator) {}
    ~VEQDynOptimizedMotionSolverImp() override;

    void SetTimeStep(double step) override;
    void RemovePhysical(VEQDynPhysical* physical, bool removeJoints) override;
    void UpdateSleepingPhysicals(const std::vector<VEQDynCollidable*>& changed) override;
    void FollowChanges(const std::vector<VEQDynCollidable*>& changed) override;
    bool ForeseeWays() override;
    const FarGone& FindFarGone() override;
    std::span<VEQDynPhysical* const> GetAwake() const override { return awake_; }
    void RemoveBrokenJoints() override;
    int StepIslands() override;

protected:
    /// Finds out who is awake and what makes an island, from the contacts that were handed over.
    void GatherIslands();
    void KeepMotion() override;
    void TakeBackStep() override;
    int StepBodies() override;
    void TellLoads() override;
    void FinishStep() override;
    /// Whether a spring is solved together with the joints in this step. The change is what `MeasureLiveliness` tells.
    virtual bool IsElastic(const VEQDynSpringBase& spring, double change);
    /// Changes below this one make no difference to that.
    virtual double GetNoticeableChange() const;
    /// Ties bodies together that have to move as one island, besides those that touch or have joints.
    virtual void TieBodies() {}
    bool IsMoved(const VEQDynPhysical& body) const;
    void AddSleepers(std::vector<VEQDynPhysical*> bodies, std::vector<VEQDynPhysical*> supports);
    /// Whether bodies that have nearly come to rest may sleep.
    virtual bool MaySleep() const { return true; }
    /// By which bodies move in this step.
    virtual TYVDynIntegratorType GetMethod() const { return GetIntegratorType(); }
    /// Whether the method moves bodies at the mean of their old and new speed.
    virtual bool UsesMeanSpeed() const { return false; }

    DisjointSets groups_;               // of the bodies, by their index in the list
    std::vector<double> farthestWays_;  // that the loads of a step take a body of each group
    std::vector<std::unique_ptr<VEQDynMSProximityIsland>> asleep_;
    bool hasWoken_ = false;  // one of them: it has to go
    bool recomputeDamping_ = true;

    /// Contacts of one pair of bodies: a range of the step's list.
    struct TouchingPair {
        VEQDynPhysical* a;
        VEQDynPhysical* b;
        std::size_t first, end;
    };

    // Work space that lives across steps
    unsigned pass_ = 0;                   // number of the last search for pairs
    std::vector<VEQDynPhysical*> awake_;  // in this step: all but those who sleep, in the order of their indices
    std::vector<TouchingPair> pairs_;
    struct KeptContact {
        std::size_t pair;  // that it belongs to; their number when the pair has not been found again
        VEQDynRef<VEQDynCollision> contact;
    };
    std::vector<KeptContact> keptContacts_;
    std::vector<VEQDynJoint*> actingJoints_;  // also those of stiff springs

private:
    void FindPairs();
    bool IsPartOfStep() const;
    double GetFarWay(const VEQDynPhysical& body) const;
    static bool IsTakenToKeyframe(const VEQDynPhysical& body);
    void KeepTouch();
    void MeetAhead();
    void InsertKeptContacts();
    void ForgetImpulses(const std::vector<VEQDynCollidable*>& moved);
    void WakeTouched();
    void WakeHitIslands();
    void RemoveWokenIslands();
    void Wake(VEQDynMSProximityIsland& island);
    void StartFromLastStep();
    void RememberContacts();
    void BuildIslands();
    void ComputeSpringForces();
    void StepFreeBodies();
    void JoinGroups(const VEQDynJoint& joint);
    void Tie(VEQDynJoint& joint);
    void LetTumblingBodiesAskSprings();
    template <class Visit>
    void VisitLoadsAtOthers(Visit visit) const;
    void PutRestingGroupsToSleep();
    void PutToSleep();
    void JoinSleepers();
    void SetReaches(const VEQTYV3Vector& fall);
    void FindAwake();

    struct GroupState {
        bool rests = true;
        bool isSupported = false;
    };
    std::vector<GroupState> groupStates_;
    std::vector<char> tumbles_;  // by group: something hangs on a torsion spring
    FarGone farGone_;
    std::vector<char> areDriven_;                                                  // of the islands: somebody in it
    std::vector<std::pair<VEQDynPhysical*, VEQDynPhysical::Motion>> keptMotions_;  // of all bodies
    std::size_t nbKeptEvents_[2] = {};  // of joints at their lower and upper limits
};
