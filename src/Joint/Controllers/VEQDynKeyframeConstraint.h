#pragma once

#include <functional>
#include <limits>
#include <optional>

#include "Joint/VEQDynJoint.h"

/// Takes a body, A, to a place: one of its points, its orientation, or both. Body B is a fixed one that the constraint
/// has for itself.
///
/// The body is there at the end of the step, or comes after its target if the hand is too weak for that (`Pursuit`).
/// Joints and walls hold all the same: it goes as near as they let it (`NearestPose`), and makes up calmly for where
/// they have kept it from following.
class VEQDynKeyframeConstraint final : public VEQDynJoint {
public:
    VEQDynKeyframeConstraint(VEQMemAllocator& allocator, VEQDynPhysical& body, VEQDynPhysical& ground)
        : VEQDynJoint(allocator, body, ground, eKeyFramed) {}

    const char* GetClassName() const override { return "VEQDynKeyframeConstraint"; }
    Kind GetConstraintKind() const override { return eKeyframeKind; }
    bool IsDriving() const override { return true; }

    struct Target {
        VEQTYV3Point point;                       // of the body, in its frame
        std::optional<VEQTYV3Point> position;     // of that point, in the world
        std::optional<VEQTYV3x3Matrix> rotation;  // of the body
        /// Direction along which the point may go where it likes.
        std::optional<VEQTYV3Vector> freeDirection;
        VEQDynTwist leap{};  // part of its way since the last one on which the body does not go along at once
    };
    void SetTarget(const Target& target);
    /// The target goes on no farther.
    void Stay();
    /// The body has met somebody, and has been taken back by this way: the next step begins with the blow.
    void WaitForBlow(const VEQTYV3Vector& back) { memory_.back = back; }
    const Target& GetTarget() const { return target_; }
    /// The body turns about it as it likes.
    bool IsForPointAlone() const { return target_.position && !target_.rotation; }
    /// What the point and the body still lack of the target.
    VEQDynTwist MeasureLag() const;

    /// What it goes on by from step to step, besides its target.
    struct Memory {
        VEQDynTwist led;       // how far the host leads the body on by this target
        VEQDynTwist meanPace;  // with which it has done so of late, on the whole
        double missed = 0.0;   // share of its way that the body lacked before it got this target
        VEQDynTwist along;     // with which the point goes along with its target
        VEQTYV3Vector back;    // way by which it has been taken back in the last step to where it has met somebody
        /// Where it has turned round of late beside a target out of reach.
        struct Caution {
            double share = 1.0;  // of its usual way that it goes
            VEQTYV3Vector pace;  // with which the hand has led the point
        } caution;
        bool isLedByJoints = false;
        /// Of its target, in joint coordinates, where the body does not leap with it.
        struct Leap {
            double left = 0.0;               // of its way
            double share = 0.0;              // of what it lacks
            double speed = 0.0, spin = 0.0;  // with which it does so
        } leap;
    };
    const Memory& GetMemory() const { return memory_; }
    void SetMemory(const Memory& memory) {
        memory_ = memory;
        formerAlong_ = memory.along;
        caution_ = memory.caution;
        leap_ = memory.leap;
    }

    static constexpr int mostAims = 6;
    /// A way or a turn that the body still lacks.
    struct Aim {
        VEQDynDofKind kind;
        VEQTYV3Vector direction;
        double way;
        double unit;        // of the way: as far as the point goes while the body turns by one radian
        VEQDynWrench load;  // on the body, by a push of one along it
        VEQTYV3Vector arm;  // from its centre of mass
    };
    /// Lists them for where the body stands now.
    int ListAims(Aim (&aims)[mostAims]) const;
    /// As far as the point goes while the body turns by one radian; a metre if only its orientation is led.
    double GetReach() const;
    /// How it sets out to get as near to its target as its joints let it, if these have been asked.
    struct Way {
        VEQDynTwist motion;
        double inertia;  // that its mechanism has on it: twice the energy if it took a unit of time
        /// Speed with which the point gives way to an impulse of one, so that the hand leads nothing wildly.
        double softness;
        /// Impulse at which the hand gives way by a turn with a speed of one, for each axis.
        VEQTYV3x3Matrix holdOfTurns;
        bool isForced;       // the body has to be turned as well, or held
        bool isLoose;        // no joint holds it
        bool isFree;         // none ties its mechanism to what does not move
        bool isBeyondReach;  // it can only come near to its target
        bool isUnhindered;   // no joint or wall keeps it from its target, and what hangs on it just comes along
        /// Of the ways that bodies go along; a turn counts as far as it takes the point. Where all keep their ratio, as
        /// with gears and screws, or only hang on the body, it is that of the body itself.
        double widest;
        double rate;  // share of these ways that the mechanism already goes in a unit of time
    };
    std::optional<Way> wayInMechanism;

    /// How far the body is to go in a step of length h, if nothing holds it.
    VEQDynTwist ForeseeWay(double h, double timeLeft) const;

    double maximumForce = std::numeric_limits<double>::infinity();
    double maximumTorque = std::numeric_limits<double>::infinity();

    /// Speeds that the rows of this step ask for. The responses tell how fast an impulse of one along each row makes
    /// all rows, line by line; null: nothing else holds the body. A step that is taken in parts leaves some time after
    /// each of them. Given is also for how long the body goes straight on by its speed; 0: it turns with its mechanism.
    void ChooseSpeeds(const double* responses, double timeLeft, double straight, double* speeds);
    /// Tells for impulses along the rows how fast the joints of the body's mechanism gain angular speed.
    using Whirl = std::function<double(const double* impulses)>;
    /// The body has gone its way as a trial: tells how far its point has got from where its speed leads, for when the
    /// speeds are chosen anew. Returns how much of that is news, as a multiple of what is too little to do so.
    double NoteSwerve(const VEQTYV3Vector& swerve, double h);
    /// Takes away from the speeds that the rows still lack what joints do not allow: the hand would only pull at them
    /// for that, and have no force left for the way.
    void LeaveToJoints(const double* responses, double* missing) const;
    /// Lowers the speeds that the rows still lack to what joints let them get by calm motions.
    void Calm(const double* responses, const Whirl& whirl, double* missing) const;

private:
    ~VEQDynKeyframeConstraint() override = default;
    void AddActions(JointRows& rows) const override;
    void Remember(const JointPose& pose, double h) override;
    void AveragePace();
    void BeginLeap(double missed, double way);
    double MeasureWay(const VEQDynTwist& way) const;
    double MeasureShare(const VEQDynTwist& ofTarget) const;
    double FindMissed() const;
    VEQDynTwist GetWayOfPoint() const;
    double GetShareOfCatchingUp(double missed) const;
    static double GetRate(double calm, double timeLeft);
    double GetGentleRate();
    double ChooseRate(double timeLeft);
    double GetCalmRate(double timeLeft) const;
    double GetSteadyRate() const;
    double GetLeastRate(double timeLeft) const;
    double GetSpeedOfFall() const;  // that weight on earth gives in a step
    double GoCautiously(double rate);
    double GetPaceOfHand() const;
    double GetStrongest() const;
    double Pursue(double timeLeft);
    void FollowBend(double rate, const double* responses, double h, double* speeds);
    VEQTYV3Vector ComputeSwerve(const VEQTYV3Vector& turn) const;
    void HitAsItCame(double* speeds) const;

    Target target_;
    Memory memory_;
    VEQDynTwist formerAlong_;  // before this target
    unsigned run_ = 0;         // call of the host in which it has come
    double interval_ = 0.0;    // that this takes, maybe by several steps with a target each
    Memory::Caution caution_;  // likewise
    VEQTYV3Vector hit_;        // unit direction of a blow with which the step begins; 0: there is none
    Memory::Leap leap_;        // when the step begins
    struct Row {
        VEQDynDofKind kind;
        VEQTYV3Vector direction;
        double way;       // that is left
        double response;  // of the body alone
        double unit;      // root of the most that it may be: one for all ways, and one for all turns
        double strength;  // 0: it only tells how the body turns
        double softness;
    };
    int ListRows(Row (&rows)[6]) const;
    Row rows_[6] = {};  // of this step; those that are driven come first
    int nbRows_ = 0;
    int nbDriven_ = 0;
    std::optional<VEQTYV3Vector> swerve_;  // how far the point gets in the step from where its speed leads, if known
};
