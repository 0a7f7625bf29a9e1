#pragma once

#include "Support/VEQTYV3Vector.h"

/// What acts on a rigid body: a force, and a torque about some point; world axes. Where nothing else is said the point
/// is the centre of mass. The same pair holds impulses.
struct VEQDynWrench {
    VEQTYV3Vector force;
    VEQTYV3Vector torque;

    VEQDynWrench& operator+=(const VEQDynWrench& other) {
        force += other.force;
        torque += other.torque;
        return *this;
    }
    friend VEQDynWrench operator-(const VEQDynWrench& a, const VEQDynWrench& b) {
        return {a.force - b.force, a.torque - b.torque};
    }
};

/// How a rigid body moves: velocity (or acceleration) of one of its points, and its angular one; world axes.
struct VEQDynTwist {
    VEQTYV3Vector linear;
    VEQTYV3Vector angular;

    friend VEQDynTwist operator-(const VEQDynTwist& a, const VEQDynTwist& b) {
        return {a.linear - b.linear, a.angular - b.angular};
    }
};
