#pragma once

#include "Support/VEQTYV3Vector.h"

/// Measures of points and lines that clients of the collision operators take, too.
class VEQDynCDServices {
public:
    /// Where the foot of a point stands on the line through a segment, which is given by its start and its end: 0 at
    /// the start, 1 at the end, and on from there on both sides. 0 on a segment shorter than the tolerance.
    static double ProjectPointOnSegment(const VEQTYV3Vector& point, const double (&segment)[6], double tolerance) {
        const VEQTYV3Vector start(segment[0], segment[1], segment[2]),
            along = VEQTYV3Vector(segment[3], segment[4], segment[5]) - start;
        const double square = along.SquareNorm();
        return square > 0.0 && square >= tolerance * tolerance ? Dot(point - start, along) / square : 0.0;
    }
};
