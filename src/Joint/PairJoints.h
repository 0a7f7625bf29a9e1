#pragma once

#include <vector>

#include "Support/VEQTYV3Vector.h"

class VEQDynCollision;
class VEQDynJoint;
class VEQDynPhysical;

/// The joints that tie two bodies to each other, directly or through others that are fast to them.
class PairJoints {
public:
    PairJoints(VEQDynPhysical& a, VEQDynPhysical& b);

    /// Whether no joint ties them.
    bool IsEmpty() const { return joints_.empty() && !areOne_; }
    /// Whether they meet at a joint: one that ties them, or two with a pin of their own in between.
    bool MeetAtJoint() const { return meetAtJoint_; }
    /// How far the line of a push passes by the joint at which they meet, or by the farther one of two; 0 between those
    /// that are fast to each other, infinite where they meet at none.
    double MeasureLever(const VEQTYV3Point& point, const VEQTYV3Vector& normal) const;
    /// Whether such joints only let them turn.
    bool MeetAtPin() const { return meetAtPin_; }
    /// Whether a joint already prevents what a contact between the bodies would: such a contact could only rub, pressed
    /// together by nothing but its own rounding errors. One that ends the joint's motion, as of a knee that is bent as
    /// far as it goes, does something.
    bool Prevent(const VEQDynCollision& contact) const;

private:
    VEQDynPhysical &a_, &b_;
    std::vector<const VEQDynJoint*> joints_;
    bool areOne_ = false;  // fast to each other
    bool meetAtJoint_ = false, meetAtPin_ = false;
};
