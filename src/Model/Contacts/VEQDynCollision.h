#pragma once

#include <algorithm>
#include <memory>
#include <optional>

#include "Frame/VEQDynRef.h"
#include "Model/Contacts/ContactImpulseLaw.h"
#include "Model/VEQDynConstraint.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynCollisionRule;

/// One contact as the detector found it, in implementation units and world axes.
struct VEQDynContactData {
    static constexpr unsigned noFeature = ~0u;

    int indexA = -1;  // indices of the two collidables in the detector's list
    int indexB = -1;
    unsigned featureA = 0;  // touching triangle, vertex, part ...
    unsigned featureB = 0;
    VEQTYV3Point point;    // on A
    VEQTYV3Vector normal;  // unit, from B towards A
    double depth = 0.0;    // the point on B is point + depth · normal; negative: the bodies are apart
    double area = 0.0;
    /// Of flat faces: how near to the middle of the pressure friction acts, as a share of the contact's own distance.
    double frictionLever = 1.0;
    bool isAhead = false;  // the bodies are apart, and may meet within the step
};

/// How two surfaces answer each other's touch. Contacts of one pair mostly share it, so it is found once for all.
struct VEQDynContactLaw {
    VEQDynCollisionRule* rule = nullptr;  // the strongest one that both collidables share, or null
    TYVDynCollisionRuleType type = DefaultCollision;
    double restitution = 0.0;
    double friction = 0.0;           // of surfaces that slide
    double dynamicFriction = 0.0;    // of surfaces at rest to each other
    bool hasMotors = false;          // one of the surfaces moves although its body does not
    bool hasFrictionSpeeds = false;  // see `FindFrictionBySpeed`
    bool mayRoll = false;            // one of the bodies, on a side that is round: see `MayHaveRoundSide`

    /// From the collision model of the rule, else from the materials at the two features.
    static VEQDynContactLaw Find(const VEQDynCollidable& a, unsigned featureA, const VEQDynCollidable& b,
                                 unsigned featureB);
};

/// Contact of two bodies: how they touch, and how that answers by the collision model of their rule.
///
/// `VEQDynCollisionLaw.cpp` holds how the surfaces answer each other, `VEQDynCollisionRolling.cpp` how the place where
/// they touch goes on, and `VEQDynCollisionGaps.cpp` how bodies that are still apart meet.
class VEQDynCollision final : public VEQDynConstraint {
public:
    VEQDynCollision(VEQMemAllocator& allocator, VEQDynCollidable& a, VEQDynCollidable& b,
                    const VEQDynContactData& contact, const VEQDynContactLaw& law);
    VEQDynCollision(VEQMemAllocator& allocator, VEQDynCollidable& a, VEQDynCollidable& b,
                    const VEQDynContactData& contact)
        : VEQDynCollision(allocator, a, b, contact, VEQDynContactLaw::Find(a, contact.featureA, b, contact.featureB)) {}

    /// Makes a new contact of one that nobody needs any more, which takes less time than giving back its memory.
    void Renew(VEQDynCollidable& a, VEQDynCollidable& b, const VEQDynContactData& contact, const VEQDynContactLaw& law);

    /// Whether its bodies meet at a joint; found when a step begins.
    bool isAtJoint = false;
    /// Whether the host has put them so deep into each other there since they were joined: it does nothing.
    bool isPlacedSo = false;
    /// Force on A that has lasted throughout the step; the rest was a blow. Known in joint coordinates only.
    VEQTYV3Vector lastingPush;

    bool IsCollision() const override { return true; }
    VEQDynCollision* AsCollision() override { return this; }
    Kind GetConstraintKind() const override { return eContactKind; }
    /// Of the rule, else the solver's default one.
    TYVDynCollisionModelType GetCollisionModelType() const;

    /// Forces that the last solve found along the normal and both tangents: the next solve starts from them.
    double* GetRowMultipliers() { return multipliers_; }
    const double* GetRowMultipliers() const { return multipliers_; }
    void ForgetForces();
    bool HasReaction() const override { return IsAnisotropic() || IsDriven(); }
    /// Whether a surface that moves takes a body along, however slowly.
    bool Conveys() const;
    /// Whether it keeps the bodies apart: not across a gap, nor where it answers by other means.
    bool PushesApart() const { return pushesApart_; }
    /// Friction that does not follow the load: that of tyres, and of surfaces that a motor moves.
    struct OwnFriction {
        double speeds[2];      // of A's surface less that of B's along both tangents, besides those of the bodies
        double forces[2];      // the most
        double softness;       // of the second one: speed with which it gives way to a force of one
        bool isRound = false;  // it holds with the first force, whatever way the surfaces slide
    };
    /// See `Pressure::delay`.
    std::optional<OwnFriction> FindOwnFriction(double delay) const {
        return IsAnisotropic() || IsDriven() ? std::optional(ComputeOwnFriction(delay)) : std::nullopt;
    }

    /// Renews frame, friction direction and rows after the bodies have moved.
    void UpdateContact();

    const VEQDynContactData& GetContactInfo() const { return contact_; }
    /// As a snapshot has kept it of a former step: its bodies have gone on since, and stand on other corners.
    void SetFormerInfo(const VEQDynContactData& contact, const VEQTYV3Vector& frictionDirection) {
        contact_ = contact;
        friction1_ = frictionDirection;
    }
    /// Says only that two collidables at rest may touch; nobody has looked closer.
    bool StandsForPair() const { return contact_.featureA == VEQDynContactData::noFeature; }
    VEQDynCollisionRule* GetCollisionRule() const { return law_.rule; }
    /// Whether the two collidables may only touch, or push each other as well.
    bool IsReaction() const {
        return law_.type != CollisionNoReaction && law_.type != NoCollisionNoReaction && !StandsForPair();
    }
    double GetRestitution() const { return law_.restitution; }
    /// Along the sliding, or any tangent of surfaces at rest.
    const VEQTYV3Vector& GetFrictionDirection() const { return friction1_; }
    /// Along which its three impulses push A: the normal, then both tangents.
    struct Directions {
        VEQTYV3Vector along[3];
    };
    Directions GetDirections() const { return {{contact_.normal, friction1_, Cross(friction1_, contact_.normal)}}; }
    /// What pushes along them together do to A.
    VEQTYV3Vector ComputePush(const Four& along) const;
    /// Rows t1, n × t1 and n, with t1 the friction direction: turns world vectors into contact coordinates.
    VEQTYV3x3Matrix GetContactFrame() const;
    /// Velocity of A's point less that of B's, when the contact was made; world axes.
    const VEQTYV3Vector& GetSliding() const { return sliding_; }
    /// Joints have led the bodies on since.
    void SetSliding(const VEQTYV3Vector& sliding) { sliding_ = sliding; }
    /// Where the bodies push each other. Who arrives fast is found far inside the other one; this is where they have
    /// met on their way.
    const VEQTYV3Point& GetMeetingPoint() const { return meetingPoint_; }
    /// Between flat faces, friction acts beside it: so far along the surface.
    void SetWayToFriction(const VEQTYV3Vector& way) {
        wayToFriction_ = way - Dot(way, contact_.normal) * contact_.normal;
    }
    /// How fast the surfaces slide there; along them only.
    VEQTYV3Vector ComputeSlidingOfFriction() const;
    /// What that adds to the torque of a force that pushes there.
    VEQTYV3Vector ComputeTwist(const VEQTYV3Vector& force) const {
        if (wayToFriction_ == VEQTYV3Vector()) return {};
        return Cross(wayToFriction_, force - Dot(force, contact_.normal) * contact_.normal);
    }
    /// How bodies go on that turn together, as on a turntable or in a hand, or roll on each other. World axes.
    struct CommonTurn {
        VEQTYV3Vector velocity;  // angular, that they share
        // Acceleration of A's point less that of B's: the bodies go straight on, but for those that joints lead along a
        // bend. Where they touch goes on as well, and they turn meanwhile.
        VEQTYV3Vector byTurn, byBend;
        double share = 0.0;  // 1: they turn as one, 0: each by itself
    };
    /// Accelerations with which the bodies go on while nothing pushes them but their joints.
    struct Course {
        VEQTYV3Vector bend;                     // of A's centre of mass less that of B's
        std::optional<VEQTYV3Vector> turns[2];  // angular, of each body that joints lead; others tumble freely
    };
    CommonTurn FindCommonTurn(double h, const Course& course = {}) const;
    /// Whether one of them turns so fast that there may be any common turn in the step, if no joint leads them.
    bool MayTurnTogether(double h) const;
    /// Bodies that touch at one point alone roll on each other, and it goes on: as fast as in the last step, unless
    /// their shapes tell.
    void NoteTravel(const VEQTYV3Vector& velocity);
    const VEQTYV3Vector& GetTravel() const { return travel_; }
    double GetRolling() const { return isOnRim_ ? 0.0 : rolling_; }
    /// Triangle that touched, when a detector of the host has named one.
    const VEQTYV3Point* GetTriangle() const { return extras_ && extras_->hasTriangle ? extras_->triangle : nullptr; }
    void SetTriangle(const VEQTYV3Point* vertices);

    /// Speed at which the bodies fly apart if they have met at more than a given one; else 0.
    double ComputeReboundSpeed(double least) const;
    /// The same in a step, for bodies that touch. They don't rebound from the speed that they gain in it either.
    double ComputeReboundSpeed(double h, double gain) const;
    /// The bodies have got other speeds since the contact was found.
    void MeasureSliding();
    /// How long bodies have touched that have met in the last step; else 0.
    double MeasureTimeInTouch() const;
    /// Whether the bodies fly apart by themselves, and are as good as apart.
    bool IsParting() const;
    /// What brings the bodies together besides their speed.
    struct Pressure {
        double gain = 0.0;  // of speed towards each other in the step, without the contact
        double lag = -0.5;  // in steps, of the speeds that the integrator tells of a free flight behind its places
        /// The solver finds only roughly what holds against it.
        bool isRough = false;
        bool areBlowsNear = false;  // some of the bodies that hang together rebound in the step
        double delay = 0.5;         // in steps, of the speed by which the bodies go behind that which the contact sets
        double part = 1.0;          // of a step, in which they have flown: what swings freely takes short ones
    };
    /// Whether bodies that have sunk into each other are still on their way out, as they have moved of late: within
    /// this time they would get farther than they sink in at rest.
    bool IsBeingLeft(double time) const;
    /// The response is the speed that an impulse of one gives the bodies' points along the normal.
    ContactNormalLaw ComputeNormalLaw(double h, double response, const Pressure& pressure) const;
    /// As deep as a load may press two bodies into each other in a step.
    static double MeasureDeepest(const VEQDynCollidable& a, const VEQDynCollidable& b, double h);
    /// Of surfaces that slide as fast as now.
    GrowingFriction FindFriction() const;
    double ComputeFrictionCoefficient() const { return FindFriction().coefficient; }
    /// Velocity of the first (0) or second (1) body at the contact point; zero when it does not move.
    VEQTYV3Vector GetBodyPointVelocity(int body) const;
    /// By which motors move A's surface less that of B's, besides the bodies.
    VEQTYV3Vector GetSurfaceVelocity() const;
    /// Centre of mass of the first (0) or second (1) body.
    VEQTYV3Point GetBodyCenter(int body) const;

    /// Stores the force at the contact point, and its opposite on B, as reactions about the centres of mass.
    void SetReactionForce(const VEQTYV3Vector& onA, const VEQTYV3Point& centerA, const VEQTYV3Point& centerB) {
        const VEQTYV3Vector twist = ComputeTwist(onA);
        SetReactionWrenches({onA, Cross(meetingPoint_ - centerA, onA) + twist},
                            {-onA, Cross(onA, meetingPoint_ - centerB) - twist});
    }
    /// The same from what rows have pushed the bodies with. They know nothing of the force on one that cannot move.
    void SetReactionForces(const VEQTYV3Vector& onA, const VEQTYV3Vector& onB);
    /// The same from the forces along the three directions; the next step begins with them.
    void StoreForces(const Four& forces);

    /// The bodies of a contact of the last step may have come apart since, but be pressed together so hard that they
    /// would meet again in this one, and go through each other. Then the contact goes on, across the gap: where it is
    /// now. Bodies that fall far in a step, for their size, hold on to each other as long as one step can close the
    /// gap: what tilts a little would be through the ground with its other side, and rock for ever.
    std::optional<VEQDynContactData> FindAcrossGap(double h) const;
    /// Whether bodies that are apart meet within the step, by their speed and by what loads make of it. Those that
    /// rebound are met where they get to, unless a hand squeezes them, and they touch in another place already or
    /// joints hold one of them.
    bool WillMeet(double h, bool areInTouch) const;
    /// From now on it pushes although there is a gap.
    void HoldAcrossGap();
    /// How deep the bodies are taken to have sunk in, when something between them gives way.
    void SetDepth(double depth) { contact_.depth = depth; }
    /// Friction with a direction and force bounds of its own (tyres); call `UpdateContact` afterwards.
    /// Across the direction the surfaces may creep: by the softness times their friction force.
    void SetAnisotropicFriction(const VEQTYV3Vector& direction, double bound1, double bound2, double softness2 = 0.0);

    /// Order by index of A, index of B, feature on A, feature on B: negative, 0 or positive.
    static int Compare(const VEQDynCollision& a, const VEQDynCollision& b);

private:
    ~VEQDynCollision() override;

    /// Settles friction direction and flags.
    void ComputeContactFrame();
    void FollowRoundSides();
    void SlideWithMotors();
    double MeasureBend(double h) const;
    CommonTurn TurnTogether(double h, const VEQTYV3Vector& bend) const;
    VEQTYV3Vector MeasureRolling(const Course& course) const;
    VEQTYV3Vector MeasureTurnOfRoundSides() const;
    bool OnlyTouches(double h, double gain, double depthAtRest) const;
    double SlowRebound(double speed, double h, const Pressure& pressure) const;
    OwnFriction ComputeOwnFriction(double delay) const;
    double GetFrictionForceBound(int direction, double friction) const;

    /// What only some contacts have.
    struct Extras {
        VEQTYV3Point triangle[3];
        bool hasTriangle = false, isAnisotropic = false;
        double frictionBounds[2] = {};
        double frictionSoftness = 0.0;
    };
    Extras& GetExtras();
    bool IsAnisotropic() const { return extras_ && extras_->isAnisotropic; }

    bool IsDriven() const { return law_.hasMotors && !motorsIgnored_; }

    // What most read stands first.

    bool pushesApart_ = false;
    bool motorsIgnored_ = false;
    bool isOnRim_ = false;  // the shapes tell how the point goes on
    double multipliers_[3] = {};
    VEQDynContactData contact_;
    VEQTYV3Point meetingPoint_;
    VEQTYV3Vector friction1_;  // t1; t2 = t1 × n
    VEQTYV3Vector sliding_;
    VEQDynContactLaw law_;
    std::unique_ptr<Extras> extras_;  // null: none
    VEQTYV3Vector wayToFriction_;
    VEQTYV3Vector travel_;  // velocity of the point itself
    double rolling_ = 0.0;  // share of it that bodies roll; 0: nothing is known of the point

public:
    /// Acceleration along the normal by which a body follows a crest over which it goes.
    double descent = 0.0;
    /// Of the fixed surface along which a body has come here in the last step: by how much that has turned, for each
    /// length of the way. Positive in a hollow.
    double curvature = 0.0;

private:
    VEQDynRef<VEQDynCollisionRule> rule_;  // keeps the law's rule alive
};
