#pragma once

#include "Joint/JointFreedom.h"
#include "Model/VEQDynPhysical.h"

class VEQDynJoint;

/// Where a joint holds on to its bodies at the moment; world coordinates.
struct JointPose {
    explicit JointPose(const VEQDynJoint& joint);
    JointPose(const VEQDynPhysical& a, const VEQTYVTransformation& frameA, const VEQDynPhysical& b,
              const VEQTYVTransformation& frameB);

    VEQTYV3Vector GetAxisA(int i) const { return axesA.GetColumn(i); }
    VEQTYV3Vector GetAxisB(int i) const { return axesB.GetColumn(i); }
    /// Of a slide or a turn: the second one of two turns is about an axis of B.
    VEQTYV3Vector GetAxis(const JointFreedom& freedom, int dof) const {
        return (freedom.IsCarried(dof) ? axesB : axesA).GetColumn(freedom.GetAxis(dof));
    }
    /// From A's anchor to B's.
    VEQTYV3Vector GetOffset() const { return anchorB - anchorA; }

    VEQTYV3x3Matrix axesA, axesB;  // of the joint frames, as columns
    VEQTYV3Point anchorA, anchorB;
    VEQTYV3Point centerA, centerB;  // of mass
    VEQDynTwist velocityA, velocityB;
};

// Angles of B in A. Each is in (−π, π], and its rate is the product of its slope with B's angular velocity relative to
// A.

/// Of one of the turns that a joint leaves free.
double MeasureTurn(const JointPose& pose, const JointFreedom& freedom, int dof);
VEQTYV3Vector MeasureTurnSlope(const JointPose& pose, const JointFreedom& freedom, int dof);
/// How far such a turn has stretched a spring that has rested at another angle. Where B stands so that a part of its
/// turn may be any angle, nobody can tell, and just beside it the angle changes at once. There the stretch fades away:
/// it is the same whichever way B has come, and a spring stores and gives back what belongs to that.
struct TurnStretch {
    /// Square of the cosine by which B must still show its angle for the stretch to be the whole of it.
    static constexpr double clear = 0.1;
    /// Where it shows no more than that, there may be no stretch at all, so that counting may begin anew.
    static constexpr double lost = 0.003;
    double value;
    VEQTYV3Vector slope;
    /// Slope of the stretch at rest, wherever that is: along it act loads and dampers, which know no rest angle.
    VEQTYV3Vector atRest;
};
TurnStretch MeasureTurnStretch(const JointPose& pose, const JointFreedom& freedom, int dof, double angle);
/// The same for the angle at which a direction of B stands in the plane of an axis and a reference direction of A.
/// Nothing is left of it where the angle is `lost`.
TurnStretch MeasureTurnStretch(const VEQTYV3Vector& axis, const VEQTYV3Vector& reference, const VEQTYV3Vector& ofB,
                               double angle);
/// The part of B's turn that is about a unit vector of the world.
double MeasureTwist(const JointPose& pose, const VEQTYV3Vector& axis);

/// The same angle, but within half a turn of a former one, so that it counts on over many turns.
double ContinueAngle(double angle, double former);
