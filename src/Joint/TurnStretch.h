#pragma once

#include <algorithm>

#include "Support/VEQTYV3Vector.h"

/// One of two numbers, as one of two functions is chosen.
inline double IfThenElse(bool condition, double a, double b) {
    return condition ? a : b;
}

/// How far a turn has stretched a spring that has rested at another angle. Where B stands so that this part of its turn
/// may be any angle, nobody can tell, and just beside it the angle changes at once. There the stretch fades away: it is
/// the same whichever way B has come, and a spring stores and gives back what belongs to that.
///
/// The numbers may be functions. Slopes are those along B's turn.
template <class Real, class Vector>
struct TurnStretchOf {
    /// Square of the cosine by which B must still show its angle for the stretch to be the whole of it.
    static constexpr double clear = 0.1;
    /// Where it shows no more than that, there may be no stretch at all, so that counting may begin anew.
    static constexpr double lost = 0.003;

    Real value;
    Vector slope;

    /// Such an angle is that of a point in a plane. The nearer that is to the origin, the less it tells: given are the
    /// square of its distance, the slope of the angle times that, and the slope of the square.
    static TurnStretchOf Fade(const Real& square, const Vector& moment, const Vector& outward, const Real& way) {
        using std::max;
        const Real one = 1.0 + 0.0 * square, known = max(square, lost * one), left = known - lost * one,
                   shows = IfThenElse(square < lost, 0.0 * one, one), most = max(left, clear * one),
                   missing = 1.0 - left / most;
        return {(1.0 + missing) * left / most * way,
                (1.0 + missing) * left / (most * known) * moment + 2.0 * shows * missing * way / most * outward};
    }
};
using TurnStretch = TurnStretchOf<double, VEQTYV3Vector>;
