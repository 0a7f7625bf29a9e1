#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <span>
#include <vector>

#include "Solvers/Mechanisms/ActingRows.h"
#include "Solvers/Mechanisms/DeadCentres.h"
#include "Solvers/Mechanisms/MechanismTension.h"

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
class MechanismSimulator final : public ActingRows, private DeadCentres {
public:
    /// Motors have until the end of the host's step to get to their places, of which this one may be a part. And how
    /// exactly the impulses with bounds are wanted.
    void Advance(VEQDynMSSimuIsland& island, double h, double timeLeft, const MotionSettings::Exactness& wanted);
    /// In how many parts the step should have been taken, as far as that depends on loads.
    double CountWantedParts(double h) const;
    /// Tells the impulses of motors and the like in the last step.
    void TellWork(EnergyBalance& balance) const;
    /// Tells what elastic end stops have thrown back, and in what parts the step should go between them.
    void TellRebounds(EnergyBalance& balance, double h) const;

private:
    using Loads = ActingRows::Loads;

    /// An end stop that takes no part as long as nothing takes its joint there.
    struct FarStop {
        int link;
        VEQDynConstraintRow row;
        double room = 0.0;  // that the step leaves the joint
    };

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
    void LetWeightAct(const VEQDynMSSimuIsland& island, double h);
    double MeasureSwing(double h) const;
    double MeasurePrecession(const VEQDynConstraintRow& row, const Link& link) const;
    void MeasureJoints(double h);
    void FactorizeJoints(double h);
    void FindMisfits();
    void TakeAlongErrors(const Link& link, double h);
    void SolveImpulses(VEQDynMSSimuIsland& island, double h);
    void SolveBesideFarStops(VEQDynMSSimuIsland& island, double h);
    static bool IsKeyframe(const Link& link) {
        return link.joint->GetConstraintKind() == VEQDynConstraint::eKeyframeKind;
    }
    void FindDrives();
    static void PrepareKeyframe(const Link& link, double h, VEQDynConstraintRow* rows);
    void AddBoundedRows(VEQDynMSSimuIsland& island, double h);
    void MeasureSpeedsAtStops();
    void Respond(const VEQDynConstraint& relation, std::span<const Loads> rows, Motion* motions) override;
    double MeasureEnergy(const VEQDynPhysical& body, const VEQDynTwist& motion) const override;

    bool FollowTension(double h);
    void FindPulls();
    void AddPulls(const Values& impulses);
    bool PullByMotion(const Mechanism& mechanism);
    void ExpectMomenta();
    void KeepMomenta() const;
    void SolveWays(const Mechanism& part, Values& displacements);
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
    void ShareLoads();
    VEQTYV3Vector GetArm(const Link& link, int side, bool atStart) const;
    void CarryLoads(const Link& link, const Loads& loads, Loads& sum) const;
    void CarryLoads(double h);
    void StoreReactions(double h);
    void StoreTieLoads(const Link* link, double h);

    bool isHolding_ = false;        // closing joints counts for the velocities
    bool areMomentaKept_ = false;   // joints have pushed only where the bodies stood before their way
    bool isWhole_ = true;           // the way has not been gone in parts
    bool swingsFreely_ = false;     // weight alone drives the bodies, and only joints and end stops hold them
    bool isSwing_ = false;          // only springs hold the bodies, and go on as they have swung
    bool isOfLoop_ = false;         // only joints hold the bodies on it, and some close loops
    bool mayDivide_ = false;        // it may be gone in shorter parts
    bool hasStraightened_ = false;  // a rope between posts has become straight on the way, which stops it
    MechanismTension tension_;
    std::vector<MechanismTension::Pull> pulls_;  // of the links: in the whole step, or what has closed them so far
    std::vector<FarStop> farStops_;
    struct Overcome {
        const VEQDynJoint* joint;
        VEQDynConstraintRow row;
        double impulse;
    };
    std::vector<Overcome> overcome_;    // drives that have held on the way until they were too weak
    Values misfits_;                    // of these: errors below that say nothing; 0: the row counts
    Values formerMisfits_;              // such errors before the step
    Values overlooked_;                 // and how they have grown since
    Values wayBends_;                   // errors that come from how ways bend
    Values formerImpulses_;             // of the parts of the step that have passed
    Values toldImpulses_;               // `hardImpulses_`, as hosts hear of them
    Values formerErrors_;               // before the step
    Values foreseenWays_;               // of rows that give way
    Values errors_, formerPassErrors_;  // now and before the last pass
    Values wayImpulses_, correctionImpulses_;
    std::vector<Loads> apart_;             // what pushes the bodies of each contact apart
    Values rooms_;                         // of contacts: how much nearer joints may still take their bodies
    Values wayPushes_, correctionPushes_;  // of contacts, likewise
    MotionSettings::Exactness wanted_;
    double timeOfWeight_ = 0.0;  // for which it acts in the step
    double timeLeft_ = 0.0;      // that motors have to get to their places
    Values boundedImpulses_;     // of the joints' rows, then three a contact
};
