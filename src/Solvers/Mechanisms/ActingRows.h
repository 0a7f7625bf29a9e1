#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <span>
#include <vector>

#include "Joint/VEQDynJoint.h"
#include "Model/Contacts/ContactForceLaw.h"
#include "Solvers/BodyValues.h"
#include "Solvers/Impulses/BoundedImpulses.h"

class EnergyBalance;

/// What acts on the mechanisms of an island within bounds: motors, friction, end stops and contacts. Both modes ask for
/// it, solve it and look after end stops in the same way. They differ in what an impulse does to their mechanisms
/// (`Measure`), and in how these go then.
class ActingRows {
public:
    /// Tells the impulses of motors and the like in the last step.
    void TellWork(EnergyBalance& balance) const;
    /// Tells whether elastic end stops have thrown something back in it, and past others: it goes its whole way with
    /// the speed that the last of them has given it, so the step should be taken in parts.
    void TellRebounds(EnergyBalance& balance) const;
    /// An end stop lets its joint come just there by the end of a step, and so slows it down in all of that. What the
    /// joint throws would have flown off faster: the step should end as soon as the stop is met. Gives that time, or an
    /// earlier one; infinity: nothing is thrown there.
    double FindEndOfThrow(double h);

protected:
    /// On the two bodies of a row.
    using Loads = std::array<VEQDynWrench, 2>;

    /// How fast a row moves before the step and after it, without any impulse.
    struct Motion {
        double start = 0.0, end = 0.0;
        double gain = 0.0;  // of what goes on with its mean speed
        /// Speed that an impulse of one would give the body that is harder to move, if no joint held it.
        double alone = 0.0;
        void AnswerAlone(double response) {
            if (response > 0.0 && (alone == 0.0 || response < alone)) alone = response;
        }
    };
    /// Row of a joint.
    struct Acting {
        VEQDynConstraint* relation;
        VEQDynConstraintRow row;
        Motion motion = {};
        int springRow = -1;          // among the springs that turn with a tree; −1: it is none of these
        int firstForce = -1;         // along the coordinates of its only mechanism (`Movers::KeepForces`)
        double rebound = 0.0;        // impulse with which an elastic stop throws the joint back at once
        double blow = 0.0;           // what of the impulse comes at once
        bool mayComeAtOnce = false;  // although it gives way
        bool passesStop = false;     // it goes beyond an elastic stop, which throws it back in the next step
        /// Of an end stop that sends its joint back, such as an edge that turns.
        bool IsReturn() const { return row.IsHardStop() && row.side * row.bias < 0.0; }
        bool IsElasticStop() const { return row.IsHardStop() && row.restitution > 0.0; }
        /// Whether the row goes just as fast as it is to, whatever else pushes there, given what has been found for it.
        bool Holds(const Impulses::Row& found) const {
            if (row.IsHardStop()) return row.restitution == 0.0 && found.impulse != 0.0;
            return row.role == VEQDynConstraintRow::Role::eDrives && found.KeepsItsSpeed();
        }
        /// Whether it does so as long as its force is enough.
        bool IsMotor(const Impulses::Row& found) const {
            return row.role == VEQDynConstraintRow::Role::eDrives && found.softness == 0.0 && found.lower < found.upper;
        }
    };
    struct Touching {
        VEQDynCollision* contact;
        Motion motions[3] = {};
        double blow[3] = {};  // as in `Acting`
        std::optional<ContactForceLaw> law = {};
        double parting = 0.0;  // speed at which the bodies part at the end of the step by that law, as far as known
        double leastParting = 0.0;  // that it has been on the way there: others may press together again what parts
        VEQTYV3Vector turn = {};    // of both bodies together, until they are pushed, as a small rotation
        double rolls = 0.0;         // for how long the contact's point has gone on by then
        /// Loads on the bodies of a force that pushes A.
        Loads GetLoads(const VEQTYV3Vector& onA) const { return ActingRows::GetLoads(*contact, onA, turn, rolls); }
    };

    ~ActingRows() = default;

    /// Finds what impulses along some rows do (`response_`), given as loads on the two bodies for an impulse of one,
    /// and adds how fast the rows move.
    virtual void Respond(const VEQDynConstraint& relation, std::span<const Loads> rows, Motion* motions) = 0;
    /// The same for the contact or row that is added next.
    void Measure(const VEQDynConstraint& relation, std::span<const Loads> rows, Motion* motions) {
        Respond(relation, rows, motions);
        impulses_.AddBlocks(response_);
    }
    /// Twice the energy of a body that moves like this, as impulses feel it: taut joints make it heavier to turn.
    virtual double MeasureEnergy(const VEQDynPhysical& body, const VEQDynTwist& motion) const = 0;

    /// Forgets all; mechanisms and bodies have so many blocks of coordinates.
    void Begin(std::size_t nbBlocks);
    /// A row of a joint. It stands in `acting_`, too.
    Impulses::Row& AddDrive(const VEQDynConstraintRow& asked, VEQDynConstraint& relation, double h);
    /// Lets a drive to a place go as fast as it chooses, given the speed that an impulse of one makes of its motion.
    /// The step may be a part of the time that it has.
    void GoToPlace(std::size_t drive, double response, double timeLeft);
    /// Lets elastic end stops throw joints back that get there in the step, once all drives have been added. What they
    /// throw at others may get past these where the step can be taken in parts; or else it stops there.
    void ReboundFromStops(double h, bool mayDivide);
    /// Finds what all drives would do in the step if nothing were thrown back.
    void DriveAlone();
    /// How much faster bodies come together by that.
    double MeasurePush(const VEQDynCollision& contact);
    /// What is known of a contact with friction before its impulses. It stands in `touching_`, too. Its bodies may have
    /// turned together until they are pushed.
    BoundedImpulses::Touch AddTouch(VEQDynCollision& contact, const VEQTYV3Vector& turn = {}, double rolls = 0.0);

    /// End stop of a joint, once the bodies have moved.
    struct Stop {
        const VEQDynConstraint* joint;
        int asked;                // number in `acting_`; −1: the joint seemed far from it
        VEQDynConstraintRow row;  // as it is now
        double past;              // how far the step has taken the joint beyond it; less than 0: there is room left
    };
    /// Lists the stops of joints that have asked for one that is wanted.
    template <class IsWanted>
    void FindStops(IsWanted isWanted);

    static Loads GetLoads(const VEQDynConstraintRow& row, double force) {
        return {GetLoad(row, 0, force), GetLoad(row, 1, force)};
    }
    static void AddLoads(const VEQDynConstraintRow& row, double force, Loads& loads) {
        for (const int side : {0, 1})
            loads[side] += GetLoad(row, side, force);
    }
    /// Of a force that pushes A at the contact's point, once the bodies have turned a little.
    static Loads GetLoads(const VEQDynCollision& contact, const VEQTYV3Vector& onA, const VEQTYV3Vector& turn = {},
                          double rolls = 0.0);

    BoundedImpulses impulses_;
    std::vector<ImpulseBlock> response_;  // of the rows measured last
    std::vector<Acting> acting_;          // as the drives of `impulses_`
    std::vector<Touching> touching_;      // as its contacts
    std::vector<Stop> stops_;

private:
    /// What two bodies that touch do of an impulse of one along a row.
    struct OwnAnswer {
        double energy = 0.0;  // twice that which they have themselves
        double across = 0.0;  // how easily they slide or turn at right angles to the row
    };
    std::array<OwnAnswer, 3> MeasureOwnAnswers(const VEQDynCollision& contact,
                                               const VEQDynCollision::Directions& directions);

    // ElasticStops.cpp
    /// How a row moves from blow to blow.
    struct Approach {
        double start, speed;  // at the beginning of the step, before any blow and with all of them
        double gain;          // in the whole step, by what lasts
        double push;          // impulse of its own that does
        double room;          // to the stop
        bool rests = false;   // there
    };
    /// Whether a row is an elastic stop where nothing rests.
    bool Throws(std::size_t row) const { return acting_[row].IsElasticStop() && !approaches_[row].rests; }
    double GetArrival(std::size_t stop) const;
    int FindNextBlow(double& left);
    void ThrowBack(std::size_t stop);
    void SolveRebounds(std::size_t stop);
    bool IsBackAtOnce(std::size_t stop);

    // Throws.cpp
    bool IsStoppedInStep(std::size_t row) const;
    bool GoOnPastStops();
    double MeasureSpeedMissed(std::size_t contact) const;
    static double MeasureFall(const VEQDynCollision& contact, double h);

    std::vector<ImpulseBlock> ofContact_;
    std::vector<Approach> approaches_;
    BoundedImpulses rebounds_;  // of elastic stops, with what else acts along joints
    BoundedImpulses goingOn_;   // what changes if no stop holds that is met in the step
};

template <class IsWanted>
void ActingRows::FindStops(IsWanted isWanted) {
    VEQDynConstraintRow stops[2 * VEQDynJoint::maxRows];
    const int nbActing = static_cast<int>(acting_.size());
    stops_.clear();
    for (int first = 0, end = 0; first < nbActing; first = end) {
        const VEQDynConstraint* joint = acting_[first].relation;
        bool isAnyWanted = false;
        for (; end < nbActing && acting_[end].relation == joint; ++end)
            isAnyWanted |= acting_[end].row.IsHardStop() && isWanted(end);
        if (!isAnyWanted) continue;
        const int nbStops = static_cast<const VEQDynJoint*>(joint)->BuildRows(0.0, stops);
        for (const VEQDynConstraintRow& stop : std::span(stops, nbStops)) {
            if (!stop.IsHardStop() || !std::isfinite(stop.room)) continue;
            int asked = first;
            while (asked < end && !(acting_[asked].row.IsHardStop() && acting_[asked].row.IsSame(stop)))
                ++asked;
            const bool isAsked = asked < end;  // who was beyond it goes back slowly
            const double former = isAsked ? acting_[asked].row.GetWayLeft() : 0.0;
            stops_.push_back({joint, isAsked ? asked : -1, stop, stop.side * stop.room - former});
        }
    }
}
