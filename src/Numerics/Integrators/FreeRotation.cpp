#include "Numerics/Integrators/FreeRotation.h"

#include <algorithm>
#include <cmath>

#include "Numerics/FourRows.h"
#include "Numerics/SixNumbers.h"

VEQTYVQuaternion MakeTurn(const VEQTYV3Vector& turn) {
    const double square = 0.25 * turn.SquareNorm();
    if (square < 0.01) {  // series of the cosine and the sine of half the angle side by side, exact to rounding
        const Two s{square, square};
        const Two sum =
            1.0 - s / Two{2, 6} * (1.0 - s / Two{12, 20} * (1.0 - s / Two{30, 42} * (1.0 - s / Two{56, 72})));
        const double half = 0.5 * sum[1];
        return {sum[0], half * turn.x, half * turn.y, half * turn.z};
    }
    const double half = std::sqrt(square), share = 0.5 * std::sin(half) / half;
    return {std::cos(half), share * turn.x, share * turn.y, share * turn.z};
}

VEQTYV3Vector MeasureTurn(const VEQTYVQuaternion& from, const VEQTYVQuaternion& to) {
    double angle;
    VEQTYV3Vector axis;
    (to * from.Conjugate()).GetAngleAxis(angle, axis, 0.0);
    return angle * axis;
}

namespace {

/// Turns a body so that it has an energy (twice the kinetic one) by an angular momentum that is steady in the world.
VEQTYVQuaternion KeepEnergy(const VEQTYVQuaternion& q, const VEQTYV3Vector& inverse, const VEQTYV3Vector& momentum,
                            double energy) {
    constexpr double widest = 1.0;
    const VEQTYV3Vector inBody = q.GetMatrix().MultTranspose(momentum),
                        w(inverse.x * inBody.x, inverse.y * inBody.y, inverse.z * inBody.z), slope = Cross(inBody, w);
    // Where the energy hardly depends on the turn, rounding must not turn the body.
    const double excess = 0.5 * (Dot(inBody, w) - energy), most = widest * slope.SquareNorm() / energy;
    if (!(most > 0.0)) return q;
    return q * MakeTurn(std::clamp(excess, -most, most) / slope.SquareNorm() * slope);
}

/// A sequence of turns that keep the angular momentum: the exact one of a symmetric top between two halves of what the
/// third moment adds (F. Fassò, Comparison of splitting algorithms for the rigid body, 2003). Long ways are taken in
/// parts, and what these change of the energy is taken back.
VEQTYVQuaternion Turn(VEQTYVQuaternion q, const VEQTYV3Vector& inverse, const VEQTYV3Vector& angularVelocity,
                      double time) {
    // The moments of axes i and j are the most alike.
    const VEQTYV3Vector gaps(std::abs(inverse.y - inverse.z), std::abs(inverse.z - inverse.x),
                             std::abs(inverse.x - inverse.y));
    const int k = gaps.x <= gaps.y && gaps.x <= gaps.z ? 0 : gaps.y <= gaps.z ? 1 : 2;
    const int i = (k + 1) % 3, j = (k + 2) % 3;

    if (!(inverse.x > 0.0 && inverse.y > 0.0 && inverse.z > 0.0) || gaps[k] + gaps[i] == 0.0) {
        q = MakeTurn(angularVelocity * time) * q;
    } else {
        const VEQTYV3x3Matrix axes = q.GetMatrix();
        const VEQTYV3Vector w = axes.MultTranspose(angularVelocity);
        const VEQTYV3Vector inBody(w.x / inverse.x, w.y / inverse.y, w.z / inverse.z), momentum = axes * inBody;
        const double energy = Dot(w, inBody);
        const bool isSymmetric = inverse[i] == inverse[j];
        const auto turnAbout = [&](int axis, double duration) {
            if (inverse[axis] == inverse[j]) return;
            const double along = isSymmetric ? inBody[axis] : q.GetMatrix().MultTranspose(momentum)[axis];
            VEQTYV3Vector turn;
            turn[axis] = duration * (inverse[axis] - inverse[j]) * along;
            q = q * MakeTurn(turn);
        };
        constexpr double farTurn = 0.25, mostParts = 100.0;  // who turns farther has no place that could be told
        const double angle = isSymmetric ? 0.0 : angularVelocity.Norm() * std::abs(time),
                     wanted = std::max(std::ceil(0.5 * angle / farTurn), 1.0),
                     nbParts = wanted <= mostParts ? wanted : 1.0, part = time / nbParts;
        for (int n = 0; n < nbParts; ++n) {
            turnAbout(i, 0.5 * part);
            turnAbout(k, part);
            q = MakeTurn(momentum * (inverse[j] * part)) * q;
            turnAbout(i, 0.5 * part);
            if (angle > farTurn) q = KeepEnergy(q, inverse, momentum, energy);
        }
    }
    // Only rounding has changed its length: one step of Newton's method takes that back.
    const double excess = q.w * q.w + q.x * q.x + q.y * q.y + q.z * q.z - 1.0;
    if (std::abs(excess) < 1e-8) return q * (1.0 - 0.5 * excess);
    q.Normalize();
    return q;
}

}  // namespace

VEQTYVQuaternion TurnFreely(VEQTYVQuaternion orientation, const VEQTYV3Vector& inversePrincipalMoments,
                            const VEQTYV3Vector& angularVelocity, double time) {
    if (time == 0.0) return orientation;  // to the last digit
    DoFast([&] { orientation = Turn(orientation, inversePrincipalMoments, angularVelocity, time); });
    return orientation;
}
