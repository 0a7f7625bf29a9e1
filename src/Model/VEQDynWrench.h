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
    friend VEQDynWrench operator*(double factor, const VEQDynWrench& load) {
        return {factor * load.force, factor * load.torque};
    }
};

/// How a rigid body moves: velocity (or acceleration) of one of its points, and its angular one; world axes.
struct VEQDynTwist {
    VEQTYV3Vector linear;
    VEQTYV3Vector angular;

    VEQDynTwist& operator+=(const VEQDynTwist& other) {
        linear += other.linear;
        angular += other.angular;
        return *this;
    }
    friend VEQDynTwist operator+(const VEQDynTwist& a, const VEQDynTwist& b) {
        return {a.linear + b.linear, a.angular + b.angular};
    }
    friend VEQDynTwist operator-(const VEQDynTwist& a, const VEQDynTwist& b) {
        return {a.linear - b.linear, a.angular - b.angular};
    }
    friend VEQDynTwist operator*(double factor, const VEQDynTwist& motion) {
        return {factor * motion.linear, factor * motion.angular};
    }
    friend bool operator==(const VEQDynTwist&, const VEQDynTwist&) = default;
};
