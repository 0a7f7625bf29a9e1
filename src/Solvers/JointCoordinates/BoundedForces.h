#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "Solvers/Mechanisms/ActingRows.h"
#include "Solvers/Mechanisms/UnitMassBody.h"

class VEQDynMSSimuIsland;
class TreeStep;

/// Finds the forces that act on mechanisms in a step and depend on each other: contacts, end stops, motors and
/// friction, all within bounds, and those of stiff springs and beams.
///
/// They come as the rows that the default mode knows, asked where the bodies stand at the beginning of the step for
/// speeds at its end. A row sees the mechanism that it pushes, with all its joints, as if it were one body. The forces
/// then act throughout the step, except for what stops or drives a motion to its speed (`SolveBlows`).
class BoundedForces final : public ActingRows {
public:
    explicit BoundedForces(const MotionSettings& settings) : settings_(settings) {}

    /// Lets trees that touch nothing follow everything exactly that acts on them, where each thing pushes along one
    /// degree of freedom. False: something does not; then steps have to be solved.
    static bool Follow(const VEQDynMSSimuIsland& island);
    /// The same for a single joint.
    static bool Follow(VEQDynJoint& joint);
    /// Whether bodies push each other by a law of the host instead of keeping apart, which only this class can do.
    static bool HasForceLaws(const VEQDynMSSimuIsland& island);
    /// Whether anything of the joint has to be solved besides its tree.
    static bool HasRows(VEQDynJoint& joint, double h);
    /// The trees are those of the island, and have begun their step; the other bodies of the island move here.
    BoundedImpulses::Outcome Solve(VEQDynMSSimuIsland& island, const std::vector<TreeStep*>& trees, double h);
    /// Once the trees have moved: a step that is long for them may have taken joints past their end stops, because what
    /// stops them turns on the way. Brings them back.
    void ReturnToStops(const std::vector<TreeStep*>& trees);

    /// Lets bodies that have just met part again: velocities change at once. They rebound when they have met at more
    /// than the given speed. Contacts report the blow as a force that lasts for a time h.
    void Rebound(const VEQDynMSSimuIsland& island, const std::vector<TreeStep*>& trees, double leastSpeed, double h);

    /// Loads that act throughout a step let bodies go on for half of it at the speed that they had, far beyond where a
    /// stiff spring would have stopped them. True: everything acts at once instead, and nothing is carried away.
    bool pushesAtOnce = false;

private:
    /// What answers as a whole: a mechanism, or a body that belongs to none.
    struct Mover {
        TreeStep* tree = nullptr;
        UnitMassBody body;
        int firstCoordinate = 0, endCoordinate = 0;  // in those of the impulses, in blocks of four

        bool HasMeanSpeed() const;
    };

    // What takes part
    void GatherMovers(const VEQDynMSSimuIsland& island, const std::vector<TreeStep*>& trees, double h);
    void AddMover(const Mover& mover, int nbCoordinates);
    int GetNbCoordinates() const { return movers_.empty() ? 0 : movers_.back().endCoordinate; }
    int GetMover(const VEQDynPhysical* body) const;
    TreeStep* GetTree(const VEQDynConstraint& relation) const;
    TreeStep* GetTree(const VEQDynPhysical* body) const;
    void FindOutWhatActs(const VEQDynMSSimuIsland& island);
    bool NeedsWholeSprings(const VEQDynMSSimuIsland& island, const TreeStep& tree, double h) const;
    const std::vector<double>& GatherPushes(const VEQDynMSSimuIsland& island, const TreeStep& tree);

    void SolveRows(VEQDynMSSimuIsland& island, double h);

    // What is asked of it
    void GatherRows(const VEQDynMSSimuIsland& island, double h);
    void AddJoint(VEQDynJoint& joint, double h);
    void LetYield(Impulses::Row& row, double h);
    void AimInMechanism(const VEQDynJoint& drive, std::size_t firstRow, double h);
    void AddContact(VEQDynCollision& contact, double push, double h);
    BoundedImpulses::Touch AddTurningTouch(VEQDynCollision& contact, bool mayPushThroughout, double h);
    void Respond(const VEQDynConstraint& relation, std::span<const Loads> rows, Motion* motions) override;
    double MeasureEnergy(const VEQDynPhysical& body, const VEQDynTwist& motion) const override;
    UnitMassBody::Speeds MeasureTree(const VEQDynConstraint& relation, const Loads& row, TreeStep& tree);

    // Force laws of the host
    void AddSpringyContact(const ContactForceLaw& law, const BoundedImpulses::Touch& touch, double h);
    static ContactNormalLaw GetTangent(const Touching& touching, double response, double h);
    BoundedImpulses::Outcome SolveWithForceLaws(double h, double& jamWorkLeft);

    void BoundReturns(VEQDynMSSimuIsland& island, double h);
    double MeasureWorkOfReturns() const;

    // How mechanisms answer within the step
    void FollowAnswers(VEQDynMSSimuIsland& island, const std::vector<TreeStep*>& trees, double h);
    bool LetGo() const;
    bool ExpectAnswers(double h);
    void LetLast(TreeStep& tree, double h);
    double MeasureDifference() const;
    void GiveUpTurning(const std::vector<TreeStep*>& trees);

    // Results
    void Apply(double h);
    void ApplyJoints(double h);
    void TellJoint(VEQDynJoint& joint, const VEQDynConstraintRow& asked, const Impulses::Row& found, double force);
    void Push(const VEQDynConstraint& relation, const Loads& loads, const Loads& blows);
    void MoveBodies(double h);
    bool IsAnyPastStop(const TreeStep& tree);
    void AddWaysToStops(const TreeStep& tree);

    // What comes at once (Rebounds.cpp)
    bool HasStopped(const Impulses::Contact& contact) const;
    bool SolveBlows();
    bool HasBlows() const;
    bool MeetBlows(const std::vector<TreeStep*>& trees) const;
    void AddStops(VEQDynJoint& joint);
    void AddBlow(VEQDynCollision& contact, double leastSpeed);

    const MotionSettings& settings_;
    std::vector<Mover> movers_;
    std::vector<double> contactPushes_;  // of drives, where bodies rebound
    BoundedImpulses::Outcome outcome_ = BoundedImpulses::eSettled;
    Impulses blows_;                    // what comes at once
    std::vector<double*> blowsOfRows_;  // where the rows that take part in that keep it
    bool hasBlows_ = false;
    bool hasForceLaws_ = false;
    bool springsTurn_ = true;           // with their bodies, in this step
    double returning_ = 1.0;            // share of the speed that stops give back
    bool haveJointsBegun_ = false;      // in this step: asked again, they only tell
    std::vector<double> column_;        // of a row in the coordinates of one mover
    std::vector<double> pushes_;        // likewise, one after the other; work space
    std::vector<char> haveMeanSpeed_;   // by block of coordinates
    std::vector<double> springSpeeds_;  // without impulses, where the springs get to; empty: not known
    std::vector<double> changes_;       // of the velocities, in the impulses' coordinates
};
