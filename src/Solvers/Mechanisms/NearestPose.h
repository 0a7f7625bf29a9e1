#pragma once

#include <vector>

#include "Joint/Controllers/VEQDynKeyframeConstraint.h"
#include "Numerics/BoundedQuadratic.h"
#include "Solvers/Mechanisms/JointedBodies.h"
#include "Solvers/VEQDynMSSimuIsland.h"

/// Finds out how near joints, end stops and walls let a body come to where the host leads it, and how it sets out for
/// there.
///
/// For a moment it goes there, and all that joints tie to it goes along, by damped least squares (K. Levenberg, 1944;
/// D. Marquardt, 1963; of arms that are led by hand C. W. Wampler, 1986). Each pass brings it nearer or is taken back,
/// and the next one is more cautious. So an arm that is too short comes to point at the hand, and one that is nearly
/// stretched neither leaps nor whips.
class NearestPose : private JointedBodies {
public:
    /// Lets the keyframe know, whose body is about to begin a step with its island.
    void Find(VEQDynKeyframeConstraint& keyframe, const VEQDynMSSimuIsland& island);

private:
    using Aim = VEQDynKeyframeConstraint::Aim;

    struct Place {
        VEQTYV3Vector position;  // of the centre of mass
        VEQTYVQuaternion orientation;
        VEQTYV3Vector turned;  // also beyond half a turn
    };
    /// End stops of a joint that leave no way between them.
    struct Tight {
        int a, b;  // bodies
        VEQDynConstraintRow row;
    };
    /// What a push of one does to two bodies alone, as unit masses feel it, and in the mechanism.
    struct Push {
        int a, b;
        double own[2 * width] = {};
        Values changes{}, impulses{};
    };
    /// One that takes bodies a way, as far as it may.
    struct Bounded {
        const Push* push;
        double way;
        double lower, upper;
        double softness;
        double impulse = 0.0;
    };
    /// End stop of a joint, or wall.
    struct Stop {
        Push push;
        double side, room;
        bool isWall = false, isReached = false;
    };
    /// Contact with what gives no way, or no farther. Points of its bodies have met, or will by a turn, in their
    /// frames; −1: of the world.
    struct Wall {
        const VEQDynCollision* contact;
        int bodies[2];
        VEQTYV3Point points[2];
        VEQTYV3Vector outward[2];  // from round sides, which roll; 0: from others
        int face;                  // side whose face the other one touches with a corner, or rolls on
        VEQTYV3Vector normal;      // from B towards A, in the frame of that body
        double deepest = 0.0;      // that the body may be in it, as it is when the step begins
        double room = 0.0;         // by which it can be pushed, if it is a loose thing
    };

    bool Gather(VEQDynPhysical& led);
    void AddBody(VEQDynPhysical& body);
    bool AddJoint(VEQDynJoint& joint);
    void ForgetIndices() const;

    void FindSteadyWays();
    void HoldWithoutPlay();
    bool FindOnlyWay();
    double MeasureFreeTurn() const;
    /// How far others go for its way is no matter of the body then.
    bool IsLedAsOne() const { return !steadyWays_.empty() || isUnhindered_; }
    double MeasureShareOfSteadyWays(const std::vector<Place>& places) const;
    double Descend();
    bool LeaveDeadCentre(double distance, double farthest);
    bool FindBend(bool all);
    bool FindTip();
    bool IsNearest(double distance);
    double PlanPass(double damping);
    double FindWays(double damping);
    void FindImpulses(const Values& closing, std::vector<Bounded>& pushes);
    void ListStops();
    void AddStop(int a, int b, const double* jacobian, double side, double room, bool isWall);
    bool IsPassed(const Stop& stop, const Values& ways) const;
    bool IsLoose(const VEQDynCollidable* one) const;
    void FindWalls(const VEQDynMSSimuIsland& island);
    void AddWall(const VEQDynCollision& contact, double room);
    double FindRoomBehind(const VEQDynCollision& contact, const std::vector<VEQDynCollision*>& contacts) const;
    VEQTYV3Point GetPlace(const Wall& wall, int side) const;
    VEQTYV3Vector GetNormal(const Wall& wall) const;
    /// To where a wall pushes A (0) or B (1).
    VEQTYV3Vector GetPushOf(const Wall& wall, int side) const { return side == 0 ? GetNormal(wall) : -GetNormal(wall); }
    double MeasureDepth(const Wall& wall) const;
    double MeasureDepthAtStart(const Wall& wall) const;
    void AddCorner(int wall);
    double Go();
    double CloseJoints();
    double MeasureGap();

    void LookAround();
    /// The same without damping.
    void LookAnew();
    void AskJoints();
    Push MakePush(const VEQDynWrench& load, int body);
    void Answer(Push& push);
    void FindTensions();
    bool Stiffen(double damping);

    double MeasureDistance() const;
    std::vector<Place> GetPlaces() const;
    double MeasureFarthestTurn() const;
    double MeasureFarthestTurn(const std::vector<Place>& places) const;
    void GoTo(const std::vector<Place>& places);
    void GoWays(const Values& ways);
    VEQDynKeyframeConstraint::Way SetOutFor(const std::vector<Place>& places);
    double FindSoftness() const;
    void FindShareOfMass(const VEQDynMSSimuIsland& island);
    VEQTYV3x3Matrix FindHoldOfTurns(double softness) const;

    static constexpr int led_ = 0;  // index of the body
    const VEQDynKeyframeConstraint* keyframe_ = nullptr;
    VEQDynMSSimuIsland mechanism_;    // all that joints tie to the body
    std::vector<int> formerIndices_;  // of its bodies
    std::size_t nbJoints_ = 0;        // links; those of what is tight follow
    std::vector<char> haveStops_;
    std::vector<Wall> walls_;
    bool meetsWalls_ = false;   // on its way
    double shareOfMass_ = 1.0;  // of a loose body, among all that it may push
    std::vector<Tight> tight_;
    std::vector<Stop> stops_;
    BoundedQuadratic quadratic_;
    std::vector<Aim> aims_;    // from where the bodies stand
    std::vector<Push> pulls_;  // along them, as far as the body turns by one radian
    double alone_ = 0.0;       // largest answer of the body along an aim if no joint held it
    std::vector<VEQTYV3x3Matrix> tensions_;
    Values ways_, errors_;
    Values steadyWays_;          // by which the bodies go on as they begin, however far; empty: there are none
    bool isUnhindered_ = false;  // as `VEQDynKeyframeConstraint::Way` tells it
    std::vector<Place> starts_;  // of the step
    std::vector<VEQTYVTransformation> placementsAtStart_;
    std::vector<Place> nearEnds_;   // as far on the way as it is nearly straight
    std::vector<char> areLeftOut_;  // rows that others say, too
    Values asked_, corrections_;    // of the rows, and what closes them again
};
