#pragma once

#include <algorithm>
#include <array>

/// How a bushing holds against a turn of frame B in frame A. Its torque is the slope of an energy, so whatever tumbles
/// on it neither gains nor loses any. What all three stiffnesses have in common acts against the whole turn. What two
/// of them have in common beyond that keeps the third axis in place, about which bodies may spin as in a bearing. What
/// is left acts about its own axis alone. So a turn about any axis x, y or z meets the stiffness of that axis, and so
/// do small turns together.
namespace BushingTurn {

/// Visits each of these parts: `visit(stiffness, axes)`.
template <class Real, class Visit>
void ForEachPart(const std::array<Real, 3>& stiffness, const Visit& visit) {
    using std::min;
    const Real common = min(stiffness[0], min(stiffness[1], stiffness[2]));
    Real ofOthers[3];
    for (int i = 0; i < 3; ++i)
        ofOthers[i] = min(stiffness[(i + 1) % 3], stiffness[(i + 2) % 3]) - common;
    visit(common, std::array{true, true, true});
    for (int i = 0; i < 3; ++i) {
        std::array<bool, 3> axes{true, true, true};
        axes[i] = false;
        visit(ofOthers[i], axes);
        axes = {};
        axes[i] = true;
        visit(stiffness[i] - common - ofOthers[(i + 1) % 3] - ofOthers[(i + 2) % 3], axes);
    }
}

/// Squares of the sine and the cosine of half the angle that a part sees; q is the turn as a unit quaternion.
template <class Real>
std::array<Real, 2> MeasurePart(const std::array<Real, 4>& q, const std::array<bool, 3>& axes) {
    std::array<Real, 2> squares{0.0 * q[0], q[0] * q[0]};
    for (int i = 0; i < 3; ++i) {
        Real& square = squares[axes[i] ? 0 : 1];
        square = square + q[1 + i] * q[1 + i];
    }
    return squares;
}

/// Slope of half the square of that angle by the square of the sine, where this is slight.
constexpr double slight = 1e-4;
template <class Real>
Real GetSlightSlope(const Real& sine2) {
    return 2.0 + sine2 * (4.0 / 3.0 + 16.0 / 15.0 * sine2);
}
/// The square of the cosine counts as no less: half a turn has no direction.
constexpr double opposite = 1e-24;

/// Torque on A, in its axes, of loads that grow with the parts of q: pulls[i] is the slope of the energy by q[1 + i].
template <class Real>
std::array<Real, 3> ComputeTorque(const std::array<Real, 4>& q, const std::array<Real, 3>& pulls) {
    std::array<Real, 3> torque;
    for (int i = 0; i < 3; ++i) {
        const int j = (i + 1) % 3, k = (i + 2) % 3;
        torque[i] = 0.5 * (q[0] * pulls[i] + q[1 + j] * pulls[k] - q[1 + k] * pulls[j]);
    }
    return torque;
}

}  // namespace BushingTurn
