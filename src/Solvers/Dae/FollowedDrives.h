#pragma once

#include <span>
#include <vector>

#include "Numerics/Integrators/VEQDynRRDataForIntegrator.h"
#include "Numerics/Trees/LoopRows.h"
#include "Solvers/Impulses/BoundedImpulses.h"

class TreeDynamics;
class VEQDynJoint;
class VEQDynRowOwner;

/// End stops, motors and friction along coordinates of a mechanism, for who follows the motion to a tolerance.
///
/// At any moment each of them is idle, holds its degree of freedom, pushes with all its strength, or yields as a spring
/// does. That lasts until a condition falls to zero: a stop is reached, a motor gets to its speed, what holds has to be
/// stronger than it is.
class FollowedDrives {
public:
    using Values = std::vector<double>;
    using State = VEQDynRRDataForIntegrator;

    /// What a drive is there for in the host's step.
    struct Task {
        VEQDynJoint* joint;
        int row;                // of the joint
        VEQDynRowOwner* owner;  // see `VEQDynConstraintRow`
        bool isOfFormula;
        /// What the row moves along: a coordinate, or, where a joint closes a loop in a plane, the sum of several.
        struct Term {
            std::size_t position, velocity;
            double factor;

            friend bool operator==(const Term&, const Term&) = default;
        };
        std::vector<Term> terms;
        VEQDynConstraintRow::Role role;
        signed char side;     // as in `VEQDynConstraintRow`
        double target;        // speed at the end of the step; of a stop or a spring the place
        double growth = 0.0;  // of that speed in a second, until this time
        double end = 0.0;
        double restitution;         // of a stop
        double stiffness, damping;  // of a stop that gives way; 0: hard
        double lower, upper;        // force

        /// On which side the range of a stop ends.
        double GetSide() const { return -side; }
        bool IsMotor() const { return role == VEQDynConstraintRow::Role::eDrives; }
        bool IsStop() const { return role == VEQDynConstraintRow::Role::eStops; }
        bool IsSpring() const { return role == VEQDynConstraintRow::Role::eSprings; }
        bool IsSoft() const { return stiffness != 0.0 || damping != 0.0; }
        double GetTargetSpeed(const State& state) const { return target - growth * (end - state.time); }
        double GetPlace(const State& state) const;
        /// Of velocities, or accelerations.
        double GetRate(const Values& rates) const;
        /// How far a state is beyond the stop.
        double GetDepth(const State& state) const { return GetSide() * (GetPlace(state) - target); }
        /// Adds a load of this size along it.
        void Push(double load, Values& forces) const;
    };
    /// With what it does, and remembers.
    struct Drive : Task {
        /// Of its coordinate: errors that nobody sees. What leaves a stop so slowly that it gets no farther than that,
        /// but is pressed against it, stays there: a light link between two stops would be thrown to and fro without
        /// end.
        double tolerance = 0.0;

        enum Manner { eIdle, eHolds, ePushes, eYields };
        Manner manner = eIdle;
        bool hasHeld = false;  // until it began to do what it does
        double force = 0.0;    // or torque
        /// Of that, what it has taken on when it began to hold. Several that hold the same motion could bear it in
        /// other ways, which may be too much for one of them.
        double share = 0.0;
        /// What it has given in the step, as force times time: so far, and until a motor last got to its speed. To do
        /// so takes all its strength for a moment, and all that others need to hold against it.
        double impulse = 0.0, impulseToSpeed = 0.0, timeToSpeed = 0.0;
        double startForce = 0.0, endForce = 0.0;  // of the time that is to be added next
        bool hasArrived = false;                  // at its speed, by the last event
        double head = 0.0;  // how far it was past its target when it began to do what it does, and a little more
        // The last time that a blow has met the mechanism at the stop, how fast it then left it, and the acceleration
        // that has brought it back
        double hitTime = -1e300, rebound = 0.0, pressure = 0.0;

        /// What it tells at the end of a step: a motor the mean of what it has given, all others what acts there.
        double GetForce(double step) const { return IsMotor() ? impulse / step : GetEndForce(step); }
        /// By which the bodies speed up there. What it took to get motors to their speeds has acted throughout, or they
        /// would seem to go steadily whenever their targets change from step to step.
        double GetEndForce(double step) const { return (impulseToSpeed + force * (step - timeToSpeed)) / step; }
    };

    FollowedDrives(TreeDynamics& dynamics, std::vector<Drive>& drives) : dynamics_(dynamics), drives_(drives) {}

    /// False when they are those that act already.
    bool Replace(const std::vector<Drive>& drives);
    /// Somebody else has moved the mechanism: only places and speeds tell now who is still at his stop, or holds.
    void Forget();

    // Where something begins or ends; the state is the one that the equations were asked for last.

    /// Lets the stops answer that the mechanism has run into. What would rebound no farther than errors of its
    /// coordinate that nobody sees, by these tolerances, stays.
    void SolveBlows(std::span<const double> tolerances, State& state);
    /// Lets strong motors get to their speeds at once, if the time which they need is shorter than this, and what they
    /// would go meanwhile is not seen by these tolerances.
    void GetToSpeed(double shortTime, std::span<const double> tolerances, State& state);
    /// Finds out what each drive does from now on, given the accelerations without them.
    void Choose(Values accelerations, const State& state);
    /// Lets those go that would have to hold more than they can, by the forces of the last `Act`. False: there are
    /// none.
    bool LetGo();
    void BeginStep();
    /// What they do now has been chosen.
    void Begin(const State& state);

    // On the way

    /// Adds what they do to the accelerations of a state.
    void Act(const State& state, Values& accelerations);
    bool IsAnyHolding() const;
    /// A time is over at whose end they act as they do now. If it is short, they have come to that evenly.
    void NoteEnd(bool isShort);
    /// Adds up what they have given in it, by how they act in its middle, which is asked last.
    void TakeDown(double duration);
    /// Conditions that have to stay positive, two for each drive, with the forces of the last `Act`.
    void Measure(const State& state, Values& conditions) const;
    std::size_t GetNbConditions() const { return 2 * drives_.size(); }
    /// Whether one of the conditions that have fallen to 0 is that of a stop which has been met.
    bool HaveMetStop(const std::vector<int>& fallen) const;
    /// Takes note of the conditions that have fallen to 0 (others are 0 in the list). False when nothing changes.
    bool TakeNote(const std::vector<int>& fallen);

private:
    void NoteSpeeds();
    void TakeAwayErrors(State& state);
    void AddBlow(State& state);
    Drive::Manner FindManner(const Drive& drive, const State& state) const;
    const Values& Respond(const Drive& drive);
    void AddRow(const Drive& drive, double speed);
    void AddResponse(Values& forces, Values& accelerations);
    void Push(const State& state, Values& accelerations);
    void Hold(Values& rates);

    TreeDynamics& dynamics_;
    std::vector<Drive>& drives_;
    double timeTakenDown_ = 0.0;  // of the step

    // Work space
    BoundedImpulses impulses_;
    LoopRows holds_;
    Values column_, change_, forces_;
};
