#pragma once

#include <vector>

#include "Joint/Controllers/VEQDynKeyframeConstraint.h"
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
    /// End stop that a pass would take its joint past, or contact with what gives no way.
    struct Reached {
        const VEQDynConstraint* relation;
        int a, b;  // bodies
        VEQDynConstraintRow row;
        int wall = -1;  // its number
    };
    /// Contact with what gives no way. Points of its bodies have met, or will by a turn, in their frames; −1: of the
    /// world.
    struct Wall {
        const VEQDynCollision* contact;
        int bodies[2];
        VEQTYV3Point points[2];
        VEQTYV3Vector outward[2];  // from round sides, which roll; 0: from others
    };
    /// How the mechanism answers a push of one along an aim, and what its joints carry.
    struct Answer {
        Values changes, impulses;
    };

    bool Gather(VEQDynPhysical& led);
    void AddBody(VEQDynPhysical& body);
    bool AddJoint(VEQDynJoint& joint);
    void ForgetIndices() const;

    void FindSteadyWays();
    void HoldWithoutPlay();
    bool FindOnlyWay();
    double MeasureFreeTurn() const;
    double MeasureShareOfSteadyWays(const std::vector<Place>& places) const;
    double Descend();
    bool LeaveDeadCentre(double distance, double farthest);
    double PlanPass(double damping);
    double FollowAims(double damping);
    bool KeepWithinStops();
    bool LeavePullingWall();
    bool IsLoose(const VEQDynCollidable* one) const;
    void FindWalls(const VEQDynMSSimuIsland& island);
    double FindRoomBehind(const VEQDynCollision& contact, const std::vector<VEQDynCollision*>& contacts) const;
    void SpareHeldThings(VEQDynTwist& way) const;
    VEQTYV3Point GetPlace(const Wall& wall, int side) const;
    double MeasureDepth(const Wall& wall) const;
    void AddCornerAhead(int wall);
    void KeepBefore(int wall);
    void KeepBefore(const Reached& stop);
    double Go();
    double CloseJoints();
    double MeasureGap();

    void LookAround();
    /// The same without damping, and without the stops that it has reached so far.
    void LookAnew();
    void AskJoints();
    Answer Push(const VEQDynWrench& load, int body);
    void FindTensions();
    bool Stiffen(double damping);

    double MeasureDistance() const;
    std::vector<Place> GetPlaces() const;
    double MeasureFarthestTurn(const std::vector<Place>& places) const;
    void GoTo(const std::vector<Place>& places);
    void GoWays(const Values& ways);
    VEQDynKeyframeConstraint::Way SetOutFor(const std::vector<Place>& places);
    double FindSoftness() const;
    VEQTYV3x3Matrix FindHoldOfTurns(double softness) const;

    static constexpr int led_ = 0;  // index of the body
    const VEQDynKeyframeConstraint* keyframe_ = nullptr;
    VEQDynMSSimuIsland mechanism_;    // all that joints tie to the body
    std::vector<int> formerIndices_;  // of its bodies
    std::size_t nbJoints_ = 0;        // links; those for the end stops that are reached follow
    std::vector<char> haveStops_;
    std::vector<Wall> walls_;
    bool meetsWalls_ = false;  // on its way
    /// Contact of the led body with a loose thing that it can push only so far, up to what gives no way.
    struct Held {
        const VEQDynCollision* contact;
        double room;
    };
    std::vector<Held> held_;
    std::vector<Reached> reached_;
    std::vector<Aim> aims_;  // from where the bodies stand
    std::vector<Answer> answers_;
    double alone_ = 0.0;  // largest answer of the body along an aim if no joint held it
    std::vector<VEQTYV3x3Matrix> tensions_;
    Values ways_, errors_;
    Values steadyWays_;             // by which the bodies go on as they begin, however far; empty: there are none
    std::vector<Place> starts_;     // of the step
    std::vector<Place> nearEnds_;   // as far on the way as it is nearly straight
    std::vector<char> areLeftOut_;  // rows that others say, too
    Values asked_, corrections_;    // of the rows, and what closes them again
};
