#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <array>

#include "Equations/TreeParts.h"

/// What the functions of a spring between two points say, or of one along a coordinate, in plain numbers.
struct LinkSpring {
    /// Where its parameters are, which may change from step to step.
    struct Parameters {
        const double* share;  // 0 in steps in which the solver finds the elastic load, else 1
        const double *stiffness, *damping, *rest, *actuator;
    };
    Parameters parameters;
    TYVDynSpringStateEnum side;

    /// Links with a point of each in its frame, or in the world.
    std::array<int, 2> links{TreeParts::ground, TreeParts::ground};
    std::array<VEQTYV3Vector, 2> points = {};
    int position = -1, velocity = -1;  // the coordinate along which it pulls; −1: it ties the points

    /// For a length or a coordinate.
    double GetPull(double value, double rate) const {
        const auto& [share, stiffness, damping, rest, actuator] = parameters;
        const double stretch = value - *rest;
        const bool acts = side == eCompression ? stretch <= 0.0 : side != eExtension || stretch >= 0.0;
        return *actuator + (acts ? *share * (*stiffness * stretch + *damping * rate) : 0.0);
    }
};
