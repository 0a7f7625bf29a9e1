#pragma once

#include "Joint/VEQDynJoint.h"

/// Whoever asks for rows that drive, besides the joint itself.
class DriveOwner : public VEQDynRowOwner {
public:
    /// Of a drive to a place (`VEQDynConstraintRow::isToPlace`): how fast the motion is to go on, given the speed that
    /// an impulse of one makes of it. The place may be reached in this time, of which a step may be a part.
    virtual double ChooseSpeed(const VEQDynConstraintRow& drive, double /*response*/, double timeLeft) {
        return drive.room / timeLeft;
    }
    /// How much slower the motion is to be on average in the step than at its end.
    virtual double GetLag() const { return 0.0; }

protected:
    ~DriveOwner() = default;

    /// Whether what the owner has given last still holds the joint's bodies: while one of them sleeps, it gives no
    /// other.
    static bool HoldsOn(const VEQDynJoint& joint) {
        return joint.GetBodyA().proximityIsland || joint.GetBodyB().proximityIsland;
    }
};
