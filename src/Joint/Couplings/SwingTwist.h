#pragma once

#include <cmath>

#include "Joint/JointRows.h"

/// Turns a vector along by the shortest turn from one unit direction to another. Opposite ones have none.
VEQTYV3Vector CarryAlong(const VEQTYV3Vector& from, const VEQTYV3Vector& to, const VEQTYV3Vector& v);

/// How a joint is bent and twisted: the shortest turn takes frame A's x axis to that of frame B; what is left is a turn
/// about that axis.
struct SwingTwist {
    explicit SwingTwist(const JointPose& pose);

    /// Of the swing, from 0 to π.
    double GetAngle() const { return std::atan2(sine, cosine); }

    double sine, cosine;     // of the swing
    VEQTYV3Vector axis;      // of the swing, a unit vector in the world; frame A's y axis where there is none
    double twist;            // in (−π, π]
    VEQTYV3Vector twisting;  // the twist's rate is the product of this and B's angular velocity relative to A
};
