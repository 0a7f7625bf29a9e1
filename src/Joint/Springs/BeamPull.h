#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "Joint/Springs/BushingTurn.h"
#include "Joint/TurnStretch.h"

/// What two parts of a displacement do to each other fades away where one of them has turned by nearly half a turn, and
/// so has no direction: by the square of the cosine of half its angle.
template <class Real>
struct FadingShare {
    explicit FadingShare(const Real& cosine2) {
        using std::max;
        const Real most = max(cosine2, TurnStretch::clear + 0.0 * cosine2), missing = 1.0 - cosine2 / most;
        value = (1.0 + missing) * cosine2 / most;
        slope = 2.0 * missing / most;
    }
    Real value, slope;
};

/// The straight line from frame A to frame B, in the axes of frame A. A beam is stretched along it, and bent by how far
/// its ends have turned away from it: so a pull lays the beam straight. Measured along the axis of frame A, the same
/// pull would turn that away from the line, as a push does.
template <class Real>
struct BeamLine {
    using Vector = std::array<Real, 3>;

    /// Without a length at rest there is no line: then each part of the offset counts as it is.
    BeamLine(double length, const Vector& offset) : stretch(offset), offset_(offset), hasLength_(length > 0.0) {
        using std::atan2, std::sqrt;
        if (!hasLength_) return;
        constexpr double slight = 1e-14;
        const auto& [x, y, z] = offset_;
        across2_ = slight * length * length + (y * y + z * z);
        across_ = sqrt(across2_);
        distance_ = sqrt(x * x + across2_);
        angle_ = atan2(across_, x);
        factor_ = distance_ * angle_ / across_;
        stretch = {distance_ - length, factor_ * y, factor_ * z};
    }

    /// Of B from its place at rest: along the line, and by how far this has turned away from the x axis.
    Vector stretch;

    /// Square of the cosine of half that turn.
    Real GetCosine2() const { return hasLength_ ? 0.5 + 0.5 * (offset_[0] / distance_) : 1.0 + 0.0 * offset_[0]; }
    /// Slope by the offset of an energy that has these slopes by the stretch and by that square.
    Vector ComputeForce(const Vector& byStretch, const Real& byCosine2) const {
        if (!hasLength_) return byStretch;
        const auto& [x, y, z] = offset_;
        const Real ofBend = byStretch[1] * y + byStretch[2] * z,
                   fading = 0.5 * byCosine2 / (distance_ * distance_ * distance_),
                   along = (byStretch[0] + angle_ / across_ * ofBend) / distance_,
                   across = along + (x / distance_ - factor_) / across2_ * ofBend - x * fading;
        return {x * along - ofBend / distance_ + across2_ * fading, y * across + factor_ * byStretch[1],
                z * across + factor_ * byStretch[2]};
    }

    /// From the axes of frame A to those that have turned with the line, and back.
    Vector ToLine(const Vector& v) const { return Turn(v, -1.0); }
    Vector FromLine(const Vector& v) const { return Turn(v, 1.0); }

private:
    /// The shortest turn from the x axis to the line.
    Vector Turn(const Vector& v, double sign) const {
        using std::max;
        if (!hasLength_) return v;
        constexpr double opposite = 1e-9;
        const Real x = offset_[0] / distance_, y = sign / distance_ * offset_[1], z = sign / distance_ * offset_[2];
        const Real across = y * v[1] + z * v[2], share = v[0] - across / max(1.0 + x, opposite + 0.0 * x);
        return {x * v[0] - across, v[1] + y * share, v[2] + z * share};
    }

    Vector offset_;
    Real across2_, across_, distance_, angle_, factor_;
    bool hasLength_;
};

/// How a beam pulls A back to B, about frame B and in the axes of frame A: by its stiffness, times the stretch of its
/// line and the vector of B's turn. The load is the slope of the energy that this stores, so whatever tumbles on a beam
/// neither gains nor loses any.
template <class Real>
struct BeamPull {
    /// `stiffness` row by row; q is the turn as a unit quaternion whose first number is not negative.
    BeamPull(std::span<const double, 36> stiffness, const BeamLine<Real>& line, const std::array<Real, 4>& q) {
        using std::atan2, std::sqrt;
        constexpr double slight = 1e-14;  // far less than a turn, and more than its rounding
        const Real sine2 = slight + (q[1] * q[1] + q[2] * q[2] + q[3] * q[3]), sine = sqrt(sine2),
                   factor = 2.0 * atan2(sine, q[0]) / sine;
        turn = {factor * q[1], factor * q[2], factor * q[3]};
        const FadingShare<Real> ofTurn(q[0] * q[0]), ofLine(line.GetCosine2());
        const Real share = ofTurn.value * ofLine.value;

        const auto multiply = [&](int row, int column, const std::array<Real, 3>& vector) {
            const double* k = &stiffness[6 * row + column];
            return k[0] * vector[0] + k[1] * vector[1] + k[2] * vector[2];
        };
        std::array<Real, 3> byStretch = turn, byTurn = turn;  // slopes of the energy
        Real both = 0.0 * q[0], along = both;
        for (int i = 0; i < 3; ++i) {
            const Real bending = multiply(i, 3, turn);
            both = both + line.stretch[i] * bending;
            byStretch[i] = multiply(i, 0, line.stretch) + share * bending;
            byTurn[i] = share * multiply(3 + i, 0, line.stretch) + multiply(3 + i, 3, turn);
            along = along + q[1 + i] * byTurn[i];
        }
        energyLost = (1.0 - share) * both;
        force = line.ComputeForce(byStretch, ofTurn.value * ofLine.slope * both);
        torque = BushingTurn::ComputeTorque(q, byTurn);
        const Real further = (1.0 - 0.5 * factor * q[0]) / sine2 * along - ofTurn.slope * ofLine.value * q[0] * both;
        for (int i = 0; i < 3; ++i)
            torque[i] = factor * torque[i] + further * q[1 + i];
    }

    std::array<Real, 3> turn, force, torque;
    Real energyLost;  // of what the stiffness times stretch and turn would store
};
