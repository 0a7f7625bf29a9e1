#pragma once

#include <array>
#include <cmath>
#include <numbers>

#include "Joint/DofLaws.h"
#include "Joint/JointFreedom.h"
#include "Joint/TurnStretch.h"

/// Where a turn would stay if nothing but its springs, motor and stops acted on it.
struct TurnHold {
    double stiffness = 0.0, rest = 0.0;
    double strength = 0.0;  // of the motor, which lets go of no place but by and by; its sign means nothing
    VEQDynDofLimits limits;
    bool isFirm = false;  // by the motor or at a stop

    void AddSpring(double k, double at) {
        if (!(k > 0.0)) return;
        stiffness += k;
        rest += k / stiffness * (at - rest);
    }
    /// With the turn as it is.
    void Settle(double now) {
        strength = std::abs(strength);
        const double way = now - rest, pull = stiffness * std::abs(way);
        isFirm = strength > 0.0 && pull <= strength;
        rest = pull <= strength ? now : rest + strength / pull * way;
        const int side = limits.FindSide(rest);
        if (side == 0) return;
        rest = side > 0 ? limits.upper.value : limits.lower.value;
        isFirm = true;
    }
};

/// Where the rings of a gimbal would stay, as far as B leaves them free: what holds the outer hinge has this share of
/// all stiffness, and what holds the inner one the rest of it.
template <class Real>
struct GimbalBalanceOf {
    Real share, first, third;
};
using GimbalBalance = GimbalBalanceOf<double>;

/// Three free turns as a gimbal has them: three hinges in a row through one point, with nothing between them. The outer
/// hinge is fixed to A, the inner one to B, and the middle one stays across both. What acts on one of these turns works
/// on that one alone, since the rings between them weigh nothing: along its slope, whose product with B's angular
/// velocity relative to A is the rate of the turn.
///
/// Where the inner hinge has come to lie along the outer one, the gimbal is locked: a turn about both may be that of
/// either, and the middle hinge may point anywhere across. There it stays as it was, so that the middle turn counts on
/// past the right angle, and the slopes stay finite.
///
/// The numbers may be functions. All vectors are in the same axes. Turns are told apart by their axes: x, y and z.
template <class Real, class Vector>
class Gimbal {
public:
    using Numbers = std::array<Real, 3>;
    using Vectors = std::array<Vector, 3>;
    using Stretch = TurnStretchOf<Real, Vector>;
    using Balance = GimbalBalanceOf<Real>;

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
        Vector before = more * (cos(former[first]) * acrossOuter + sin(former[first]) * nextA) +
                        (cos(former[third]) * acrossInner - sin(former[third]) * nextB);
        before = 1.0 / sqrt(Dot(before, before)) * before;
        const Vector across = sign * Cross(inner, outer);
        const Real sine = Dot(outer, inner), cosine = sqrt(Dot(across, across)), one = 1.0 + 0.0 * sine,
                   side = IfThenElse(Dot(across, before) < 0.0, -one, one), held = max(locked - cosine, 0.0 * one);
        Vector middle = side * across + held * before;
        const Real length = sqrt(Dot(middle, middle));
        middle = 1.0 / length * middle;
        angles_[first] = atan2(Dot(middle, nextA), Dot(middle, acrossOuter));
        angles_[second] = atan2(sign * sine, Dot(middle, across));
        angles_[third] = atan2(-Dot(middle, nextB), Dot(middle, acrossInner));

        hinges_[second] = middle;
        hinges_[third] = inner;
        // How B's turn moves the middle hinge about the outer one.
        const auto getSlope = [&](const Vector& of) { return sign * (Dot(of, inner) * outer - sine * of); };
        const Vector aside = Cross(outer, middle);
        const Real lost = IfThenElse(held > 0.0, Dot(before, aside) / max(cosine, 1e-9 * one), 0.0 * one);
        slopes_[first] =
            1.0 / length * (side * getSlope(aside) + 0.5 * held * Cross(before, aside) - lost * getSlope(across));
        slopes_[third] = inner - sine * slopes_[first];
        const Real ahead = Dot(middle, across);
        slopes_[second] = 1.0 / (sine * sine + ahead * ahead) *
                          (ahead * across - sign * sine * (getSlope(middle) + Dot(across, aside) * slopes_[first]));

        sine_ = sine;
        cosine_ = cosine;
        whirl_ = side * sign * aside;
        inward_ = side * sign * sine * middle;
    }

    /// Of the hinge as it stands.
    const Vector& GetAxis(int turn) const { return hinges_[turn]; }
    /// In [−π, π].
    const Real& GetAngle(int turn) const { return angles_[turn]; }
    const Vector& GetSlope(int turn) const { return slopes_[turn]; }
    /// Of a spring on a turn that is so far from where it rests. Beside the lock the rings would whirl round. There
    /// they go more and more to where the springs on both hinges balance each other, as these turn them: what is left
    /// of the stretch is that of the one turn about both.
    Stretch GetStretch(int turn, const Real& way, const Numbers& turns, const Balance& balance) const {
        using std::cos, std::max, std::sin;
        const auto [first, second, third] = order_;
        if (turn == second) return {way, slopes_[turn]};
        const Real none = 0.0 * cosine_, one = 1.0 + none, side = IfThenElse(sine_ < 0.0, -one, one),
                   share = balance.share, other = 1.0 - share, known = max(cosine_, narrow * one),
                   near = max(none, 1.0 - cosine_ * cosine_ / (narrow * narrow)),
                   left = cosine_ * (1.0 + 0.5 * near) / known, whole = 1.0 - near * near;
        // How far the rings are from their balance, and how far B feels them to be.
        const Real astray = GetAstray(turns, balance, side), bent = astray - sin(astray),
                   felt = sin(astray) + whole * bent, steep = cos(astray) + whole * (1.0 - cos(astray)),
                   outward = 1.5 * near / narrow * felt + 4.0 * near * cosine_ / (narrow * narrow) * left * bent;
        // Slopes of the turn about both hinges, and of that.
        const Real aside = cosine_ / (1.0 + side * sine_);
        const Vector common = hinges_[first] + side * aside * whirl_,
                     rings = steep * (left * share * hinges_[first] -
                                      side * (1.0 - share * aside * cosine_) * (1.0 + 0.5 * near) / known * whirl_) -
                             outward * inward_;
        const bool isFirst = turn == first;
        const Real sign = isFirst ? one : -side, ofCommon = isFirst ? other : side * share;
        return {way - sign * (astray - left * felt), ofCommon * common + sign * rings};
    }
    /// Whether springs let the rings go where they like.
    bool IsNearLock() const { return cosine_ < narrow; }
    /// Springs take rings that have gone too far there round by half a turn, past the right angle. Where the gimbal is
    /// locked, they go to their balance. False: the turns stay.
    bool LetRingsGo(const Balance& balance, Numbers& turns) const {
        constexpr double pi = std::numbers::pi;
        const auto [first, second, third] = order_;
        const double side = sine_ < 0.0 ? -1.0 : 1.0, astray = GetAstray(turns, balance, side),
                     most = 0.5 * pi * (1.0 + cosine_ / narrow),
                     halfTurns = std::abs(astray) > most ? std::round(astray / pi) : 0.0,
                     way = cosine_ < locked ? astray : halfTurns * pi;
        turns[first] -= way;
        turns[third] += side * way;
        if (std::remainder(halfTurns, 2.0) != 0.0)
            turns[second] = (2.0 * std::floor(turns[second] / pi) + 1.0) * pi - turns[second];
        return way != 0.0;
    }

private:
    /// Sine of the angle between outer and inner hinge up to which the gimbal is locked: far more than rounding and
    /// what solvers leave open, and less than anybody sees.
    static constexpr double locked = 1e-3;
    /// Likewise, up to which springs give way to the rings. Hinges would do the same up to the lock; narrower, springs
    /// would be too stiff for the steps of hosts.
    static constexpr double narrow = 0.058;

    /// How far the rings are from their balance. `side` tells whether inner and outer hinge point to the same one.
    Real GetAstray(const Numbers& turns, const Balance& balance, const Real& side) const {
        return balance.share * (turns[order_.first] - balance.first) -
               side * (1.0 - balance.share) * (turns[order_.third] - balance.third);
    }

    GimbalOrder order_;
    Vectors hinges_, slopes_;
    Numbers angles_;
    Real sine_, cosine_;  // of the middle turn, but for their signs
    Vector whirl_;        // slope of the inner turn times that cosine, where it grows beyond all bounds
    Vector inward_;       // the cosine falls along it
};
