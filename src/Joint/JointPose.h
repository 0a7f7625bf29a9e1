#pragma once

#include "Joint/JointFreedom.h"
#include "Model/VEQDynPhysical.h"

class VEQDynJoint;
template <class Real, class Vector>
struct TurnStretchOf;
using TurnStretch = TurnStretchOf<double, VEQTYV3Vector>;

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

/// Of one of at most two turns that a joint leaves free; 0 of one that it holds.
double MeasureTurn(const JointPose& pose, const JointFreedom& freedom, int dof);
VEQTYV3Vector MeasureTurnSlope(const JointPose& pose, const JointFreedom& freedom, int dof);
/// Of the part of B's turn that is about a unit vector of the world.
double MeasureTwist(const JointPose& pose, const VEQTYV3Vector& axis);

/// Stretch of a spring by the angle at which a direction of B stands in the plane of an axis and a reference direction
/// of A.
TurnStretch MeasureTurnStretch(const VEQTYV3Vector& axis, const VEQTYV3Vector& reference, const VEQTYV3Vector& ofB,
                               double angle);

/// The same angle, but within half a turn of a former one, so that it counts on over many turns.
double ContinueAngle(double angle, double former);
