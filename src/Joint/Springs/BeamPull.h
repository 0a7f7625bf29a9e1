#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "Joint/JointPose.h"
#include "Joint/Springs/BushingTurn.h"

/// How a beam pulls A back to B, about frame B and in the axes of frame A: by its stiffness, times what B is displaced
/// and the vector of its turn. The load is the slope of the energy that this stores, so whatever tumbles on a beam
/// neither gains nor loses any. Half a turn has no direction. Towards it, what a turn does to a displacement and the
/// reverse fades away, as the stretch of a turn does elsewhere.
template <class Real>
struct BeamPull {
    /// `stiffness` row by row; q is the turn as a unit quaternion whose first number is not negative.
    BeamPull(std::span<const double, 36> stiffness, const std::array<Real, 3>& displacement,
             const std::array<Real, 4>& q) {
        using std::atan2, std::max, std::sqrt;
        constexpr double slight = 1e-14;  // far less than a turn, and more than its rounding
        const Real cosine2 = q[0] * q[0], sine2 = slight + (q[1] * q[1] + q[2] * q[2] + q[3] * q[3]),
                   sine = sqrt(sine2), factor = 2.0 * atan2(sine, q[0]) / sine;
        const Real most = max(cosine2, TurnStretch::clear + 0.0 * cosine2), missing = 1.0 - cosine2 / most,
                   share = (1.0 + missing) * cosine2 / most;
        turn = {factor * q[1], factor * q[2], factor * q[3]};

        const auto multiply = [&](int row, int column, const std::array<Real, 3>& vector) {
            const double* k = &stiffness[6 * row + column];
            return k[0] * vector[0] + k[1] * vector[1] + k[2] * vector[2];
        };
        std::array<Real, 3> pulls = turn;  // slope of the energy by the vector of the turn
        Real both = 0.0 * cosine2, along = both;
        for (int i = 0; i < 3; ++i) {
            const Real ofTurn = multiply(i, 3, turn);
            both = both + displacement[i] * ofTurn;
            force[i] = multiply(i, 0, displacement) + share * ofTurn;
            pulls[i] = share * multiply(3 + i, 0, displacement) + multiply(3 + i, 3, turn);
            along = along + q[1 + i] * pulls[i];
        }
        energyLost = (1.0 - share) * both;
        torque = BushingTurn::ComputeTorque(q, pulls);
        const Real further = (1.0 - 0.5 * factor * q[0]) / sine2 * along - 2.0 * missing * q[0] / most * both;
        for (int i = 0; i < 3; ++i)
            torque[i] = factor * torque[i] + further * q[1 + i];
    }

    std::array<Real, 3> turn, force, torque;
    Real energyLost;  // of what the stiffness times displacement and turn would store
};
