#pragma once

#include <array>
#include <cmath>

#include "Joint/JointFreedom.h"
#include "Joint/TurnStretch.h"

/// Three free turns as a gimbal has them: three hinges in a row through one point, with nothing between them. The outer
/// hinge is fixed to A, the inner one to B, and the middle one stays across both. What acts on one of these turns works
/// on that one alone, since the rings between them weigh nothing: along its slope, whose product with B's angular
/// velocity relative to A is the rate of the turn.
///
/// Where the inner hinge has come to lie along the outer one, the gimbal is locked: a turn about both may be that of
/// either, and the middle hinge may point anywhere across. There it stays as it was, so that the middle turn counts on
/// past the right angle.
///
/// The numbers may be functions. All vectors are in the same axes. Turns are told apart by their axes: x, y and z.
template <class Real, class Vector>
class Gimbal {
public:
    using Numbers = std::array<Real, 3>;
    using Vectors = std::array<Vector, 3>;
    using Stretch = TurnStretchOf<Real, Vector>;

    /// With the axes of the joint's frames, and the turns as they were last, which tell on which side of a right angle
    /// the middle one is.
    Gimbal(const GimbalOrder& order, const Vectors& axesA, const Vectors& axesB, const Numbers& former)
        : order_(order), hinges_(axesA) {
        using std::atan2, std::cos, std::max, std::sin, std::sqrt;
        const auto [first, second, third] = order;
        const double sign = order.IsRightHanded() ? 1.0 : -1.0;
        const Vector &outer = axesA[first], &inner = axesB[third], &acrossOuter = axesA[second],
                     &acrossInner = axesB[second], nextA = Cross(outer, acrossOuter), nextB = Cross(inner, acrossInner);
        // Where the former turns would have the middle hinge. The outer one counts a little more: so there is always
        // something left.
        constexpr double more = 1.0 + 1e-6;
        const Vector before = more * (cos(former[first]) * acrossOuter + sin(former[first]) * nextA) +
                              (cos(former[third]) * acrossInner - sin(former[third]) * nextB);
        const Vector across = sign * Cross(inner, outer);
        const Real sine = Dot(outer, inner), square = Dot(across, across), cosine = sqrt(square),
                   one = 1.0 + 0.0 * sine, side = IfThenElse(Dot(across, before) < 0.0, -one, one),
                   least = max(cosine, locked * one);
        Vector middle = side * across + (least - cosine) * before;
        middle = 1.0 / sqrt(Dot(middle, middle)) * middle;
        angles_[first] = atan2(Dot(middle, nextA), Dot(middle, acrossOuter));
        angles_[second] = atan2(sign * sine, side * cosine);
        angles_[third] = atan2(-Dot(middle, nextB), Dot(middle, acrossInner));

        hinges_[second] = slopes_[second] = middle;
        hinges_[third] = inner;
        slopes_[third] = side / least * (sign * Cross(outer, middle));
        slopes_[first] = outer - sine * slopes_[third];

        square_ = square;
        moments_[third] = sign * Cross(outer, across);
        moments_[first] = square * outer - sine * moments_[third];
        outward_ = -2.0 * sign * sine * across;
    }

    /// Of the hinge as it stands.
    const Vector& GetAxis(int turn) const { return hinges_[turn]; }
    /// In [−π, π].
    const Real& GetAngle(int turn) const { return angles_[turn]; }
    const Vector& GetSlope(int turn) const { return slopes_[turn]; }
    /// Of a spring on a turn that is so far from where it rests.
    Stretch GetStretch(int turn, const Real& way) const {
        if (turn == order_.second) return {way, slopes_[turn], slopes_[turn]};
        // Hinges would do the same up to the lock, and what is near it would rest where springs fade. Narrower, they
        // would throw bodies about.
        constexpr double narrower = 30.0;
        return Stretch::Fade(narrower * square_, narrower * moments_[turn], narrower * outward_, way);
    }

private:
    /// Sine of the angle between outer and inner hinge up to which the gimbal is locked: far more than rounding and
    /// what solvers leave open, and less than anybody sees.
    static constexpr double locked = 1e-3;

    GimbalOrder order_;
    Vectors hinges_, slopes_;
    Numbers angles_;
    Real square_;      // cosine of the middle turn
    Vectors moments_;  // of the two others: their slopes times that square
    Vector outward_;   // slope of the square
};
