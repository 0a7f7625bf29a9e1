#pragma once

#include <algorithm>
#include <vector>

#include "Solvers/BoundedImpulses.h"
#include "Solvers/JointCoordinates/VEQDynRRDataForIntegrator.h"
#include "Support/DenseAlgebra.h"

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

    struct Drive {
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
        bool isStop, isSpring, isMotor;
        double target;              // speed; of a stop or a spring the place
        double restitution;         // of a stop
        double stiffness, damping;  // of a stop that gives way; 0: hard
        double lower, upper;        // force; a stop pushes to one side only

        enum Manner { eIdle, eHolds, ePushes, eYields };
        Manner manner = eIdle;
        double force = 0.0;     // or torque
        double pushTime = 0.0;  // of the step, in which it has pushed with all its strength to get to its speed
        double pushImpulse = 0.0;
        bool hasArrived = false;  // at its speed, by the last event
        double head = 0.0;        // how far it was past its target when it began to do what it does, and a little more
        // The last time that the mechanism has hit the stop, and how fast it then left it
        double hitTime = -1e300, rebound = 0.0;

        /// The mean one in a step for a motor, which needs most of it in a moment; of the others at its end.
        double GetForce(double step) const { return force + (pushImpulse - force * pushTime) / step; }
        /// On which side the range of a stop ends.
        double GetSide() const { return upper == 0.0 ? 1.0 : -1.0; }
        bool IsSoft() const { return stiffness != 0.0 || damping != 0.0; }
        double GetPlace(const VEQDynRRDataForIntegrator& state) const {
            double sum = 0.0;
            for (const Term& term : terms)
                sum += term.factor * state.positions[term.position];
            return sum;
        }
        /// Of velocities, or accelerations.
        double GetRate(const Values& rates) const {
            double sum = 0.0;
            for (const Term& term : terms)
                sum += term.factor * rates[term.velocity];
            return sum;
        }
        /// Adds a load of this size along it.
        void Push(double load, Values& forces) const {
            for (const Term& term : terms)
                forces[term.velocity] += term.factor * load;
        }
        /// How far a state is beyond the stop.
        double GetDepth(const VEQDynRRDataForIntegrator& state) const { return GetSide() * (GetPlace(state) - target); }
        /// Of a spring, and of a soft stop where it acts.
        double ComputeLoad(const VEQDynRRDataForIntegrator& state) const {
            return std::clamp(-stiffness * (GetPlace(state) - target) - damping * GetRate(state.velocities), lower,
                              upper);
        }
    };

    bool IsEmpty() const { return drives_.empty(); }
    const std::vector<Drive>& Get() const { return drives_; }
    /// False when they are those that act already.
    bool Replace(const std::vector<Drive>& drives);
    /// Takes drives back as they were at some time.
    void Restore(const std::vector<Drive>& drives) { drives_ = drives; }

    // Where something begins or ends; the state is the one that the equations were asked for last.

    /// Lets the stops answer that the mechanism has run into; false: none. What would rebound less far than the
    /// resolution of its coordinate stays.
    bool SolveBlows(TreeDynamics& dynamics, const Values& resolution, VEQDynRRDataForIntegrator& state);
    /// Finds out what each drive does from now on, given the accelerations without them.
    void Choose(TreeDynamics& dynamics, const Values& accelerations, const VEQDynRRDataForIntegrator& state);
    /// Lets those go that would have to hold more than they can, by the forces of the last `Act`. False: there are
    /// none.
    bool LetGo();
    /// Takes down what motors have done until then since something began, or since the step did.
    void TakeDown(double time);
    void BeginStep(double time);
    /// What they do now has been chosen.
    void Begin(const VEQDynRRDataForIntegrator& state);

    // On the way

    /// Adds what they do to the accelerations of a state.
    void Act(TreeDynamics& dynamics, const VEQDynRRDataForIntegrator& state, Values& accelerations);
    bool IsAnyHolding() const;
    /// Conditions that have to stay positive, two for each drive, with the forces of the last `Act`.
    void Measure(const VEQDynRRDataForIntegrator& state, Values& conditions) const;
    std::size_t GetNbConditions() const { return 2 * drives_.size(); }
    /// Takes note of the conditions that have fallen to 0 (others are 0 in the list). False when nothing changes.
    bool TakeNote(const std::vector<int>& fallen);

private:
    bool IsAtStop(const Drive& drive, const VEQDynRRDataForIntegrator& state) const;
    void AddRow(TreeDynamics& dynamics, const Drive& drive, double speed);
    void Respond(TreeDynamics& dynamics, const Drive& drive);

    std::vector<Drive> drives_;
    double since_ = 0.0;  // they do what they do

    // Work space
    BoundedImpulses impulses_;
    std::vector<Drive*> asked_;
    Values column_, change_, responses_, matrix_, forces_;
    Dense::Factorisation factors_;
};
