#pragma once

#include <algorithm>
#include <cstddef>
#include <span>
#include <vector>

#include "Solvers/Mechanisms/DrivesOnWay.h"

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
class MechanismSimulator final : public DrivesOnWay {
public:
    /// Motors have until the end of the host's step to get to their places, of which this one may be a part. And how
    /// exactly the impulses with bounds are wanted.
    void Advance(VEQDynMSSimuIsland& island, double h, double timeLeft, const MotionSettings::Exactness& wanted);
    /// In how many parts the step should have been taken, as far as that depends on loads.
    double CountWantedParts(double h) const;
    /// Tells what elastic end stops have thrown back, and in what parts the step should go between them.
    void TellRebounds(EnergyBalance& balance, double h) const;

private:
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
    double MeasurePrecession(const VEQDynConstraintRow& row, const Link& link) const;
    void SolveImpulses(VEQDynMSSimuIsland& island, double h);
    void SolveBesideFarStops(VEQDynMSSimuIsland& island, double h);
    void FindDrives();
    static void PrepareKeyframe(const Link& link, double h, VEQDynConstraintRow* rows);
    void AddBoundedRows(VEQDynMSSimuIsland& island, double h);
    void MeasureSpeedsAtStops();
    void Respond(const VEQDynConstraint& relation, std::span<const Loads> rows, Motion* motions) override;
    double MeasureEnergy(const VEQDynPhysical& body, const VEQDynTwist& motion) const override;
    void PushAlongBoundedRows(Values& changes) const;
    void ApplyBoundedRows();

    bool FollowTension(double h);
    void FindPulls();
    bool PullByMotion(const Mechanism& mechanism);

    // MechanismWays.cpp
    void LetWeightAct(const VEQDynMSSimuIsland& island, double h);
    double MeasureSwing(double h) const;
    void ExpectMomenta();
    void KeepMomenta() const;
    void KeepPush(std::size_t contact, double impulse);

    void MoveBodies(VEQDynMSSimuIsland& island, double h);
    void SetOut();
    void SetOutAgain(VEQDynMSSimuIsland& island, double h);
    void GoBack();
    /// A straight rope between posts goes its whole way at first.
    bool MayEndEarly() const {
        return mayDivide_ && !(isWhole_ && std::ranges::any_of(mechanisms_, &Mechanism::isStraight));
    }
    double CountParts(bool areHeld, double h) const;
    double CountPartsByWork(double h) const;
    double CountPartsByDeadCentre(double h) const;
    double CountPartsByWhirl(double h) const;
    void BeginPart(double h);
    void RenewRows(double h);
    void GoOnAlongJoints(Mechanism& mechanism);
    void KeepVelocities(bool areHeld, double h);
    double ChooseShare(double h) const;

    void MeetStops(double h);
    bool LeaveStops(double h);

    bool isWhole_ = true;        // the way has not been gone in parts
    bool swingsFreely_ = false;  // weight alone drives the bodies, and only joints and end stops hold them
    bool isOfLoop_ = false;      // only joints hold the bodies on it, and some close loops
    bool mayDivide_ = false;     // it may be gone in shorter parts
    MechanismTension tension_;
    std::vector<FarStop> farStops_;
    MotionSettings::Exactness wanted_;
    double timeOfWeight_ = 0.0;  // for which it acts in the step
    double timeLeft_ = 0.0;      // that motors have to get to their places
    Values boundedImpulses_;     // of the joints' rows, then three a contact
};
