#pragma once

#include "Model/VEQDynPhysical.h"
#include "Solvers/Mechanisms/UnitMassBody.h"

/// A body of an island with joints, in a step. Its velocity is that which it moves with, once that is known.
struct MechanismBody : UnitMassBody {
    // Where it begins to move, and with what angular momentum.
    VEQTYV3Vector startPosition, spin;
    VEQTYVQuaternion startOrientation;
    VEQDynTwist way, correction;  // to close the joints: in the last pass and altogether
    double energy = 0.0;          // kinetic, twice
    VEQTYV3Vector precession;     // by how much its mean angular velocity in the step differs from the first one
    // Whether taut joints make it heavier to turn, and what they leave of the root of its inverse moments.
    bool isTaut = false;
    VEQTYV3x3Matrix softening;
    VEQTYV3Vector foreseenTurn;  // angular velocity by which its joints have foreseen its way
    VEQDynWrench push;           // by the host

    /// Begins the body's step, with the speed that it had in the middle of the former one if it goes on from there.
    void Begin(VEQDynPhysical& moved, double h);
    void ForeseeWay(double h);
    /// The speed of a step is that between two places. So what keeps a body on its way pushes from the middle of the
    /// former step to that of this one, while joints hold loads for the whole step.
    double GetTimeBetweenSpeeds(double h) const {
        const double former = body->tautness.step;
        return former > 0.0 ? 0.5 * (former + h) : BeginsToLag() ? 0.5 * h : h;
    }
    /// Whether the host goes on to push it as in the former step, of length h. Loads may have turned with it.
    bool IsPushedAsBefore(double h) const;
    /// Whether it goes its first step, in which loads act up to the middle. In joint coordinates speeds belong to
    /// places before and after each such step.
    bool BeginsToLag() const { return body->tautness.step == 0.0 && !body->tree; }
    /// As the body stands now, and with what taut joints add.
    void MeasureInertia();
    /// Product of two motions by the masses, about the body's principal axes; of one with itself: twice its energy.
    double Multiply(const VEQDynTwist& a, const VEQDynTwist& b, const VEQTYV3x3Matrix& axes) const;
};

/// Bodies that joints tie together, and these joints; both stand side by side.
struct Mechanism {
    int firstBody, endBody;
    int firstJoint, endJoint;
    int nbSoftRows;
    double energy = 0.0;      // kinetic, twice, with which it goes its way; 0: not known
    bool isStraight = false;  // a rope between posts, or nearly so
};
