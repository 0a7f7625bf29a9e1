/*
 * Checks rotations, rigid transformations, vector normalising and the ordering of numbers. A
 * rotation is taken through its forms (quaternion, matrix, three angles, axis with angle, pair of
 * directions) and brought back to a matrix, because matrices can be compared directly while the
 * other forms may describe one turn in several ways. The remaining tests use hand-picked values at
 * the edges: opposite or zero directions, lengths whose squares leave the range of double, and
 * NaN.
 */
#include <gtest/gtest.h>

#include <limits>
#include <numbers>
#include <random>

#include "Support/VEQTYVTransformation.h"

namespace {

constexpr double pi = std::numbers::pi;

double Difference(const VEQTYV3x3Matrix& a, const VEQTYV3x3Matrix& b) {
    double largest = 0;
    for (int i = 0; i < 9; ++i)
        largest = std::max(largest, std::abs(a.GetBuffer()[i] - b.GetBuffer()[i]));
    return largest;
}

// Four normally distributed numbers, scaled to length 1, favour no rotation over another.
VEQTYVQuaternion RandomRotation(std::mt19937& random) {
    std::normal_distribution<double> normal;
    VEQTYVQuaternion q(normal(random), normal(random), normal(random), normal(random));
    q.Normalize();
    return q;
}

TEST(Rotations, AllFormsDescribeTheSameTurn) {
    std::mt19937 random(1);
    for (int i = 0; i < 1000; ++i) {
        const VEQTYVQuaternion a = RandomRotation(random), b = RandomRotation(random);
        const VEQTYV3x3Matrix ra = a.GetMatrix(), rb = b.GetMatrix();
        // A default matrix is the identity, and several tests here use it as such.
        EXPECT_LT(Difference(ra.MultTranspose(ra), VEQTYV3x3Matrix()), 1e-14);
        EXPECT_NEAR(ra.Determinant(), 1, 1e-14);
        EXPECT_LT(Difference(ra * rb, (a * b).GetMatrix()), 1e-14);

        VEQTYVQuaternion back;
        // The quaternion itself may come back with all signs flipped, which is the same turn, so
        // the matrices are compared.
        back.ImportMatrix(ra);
        EXPECT_LT(Difference(back.GetMatrix(), ra), 1e-14);

        double angles[3];
        a.ExportAngles(angles);
        VEQTYV3x3Matrix fromAngles;
        fromAngles.SetRotation(angles[0], angles[1], angles[2]);
        EXPECT_LT(Difference(fromAngles, ra), 1e-13);
        double x, y, z;
        ra.GetEulerAngles(x, y, z);
        fromAngles.SetRotation(x, y, z);
        EXPECT_LT(Difference(fromAngles, ra), 1e-13);

        double angle;
        VEQTYV3Vector axis;
        a.GetAngleAxis(angle, axis);
        VEQTYV3x3Matrix fromAxis;
        // The factor 7 shows that the length of the axis does not matter.
        fromAxis.SetRotation(axis * 7.0, angle);
        EXPECT_LT(Difference(fromAxis, ra), 1e-13);

        const VEQTYV3Vector from = ra.GetColumn(0), to = rb.GetColumn(1);
        // Squaring these lengths would give 0 and infinity, so the directions must be found
        // without doing that.
        fromAxis.SetRotation(from * 1e-200, to * 1e200);
        EXPECT_LT((fromAxis * from - to).Norm(), 1e-13);
    }
}

TEST(Rotations, AnglesOfAPartThatPointsStraightUpAreAmbiguousButRight) {
    // With the middle angle at a right angle the other two turn about the same line, and only
    // their sum or difference is fixed. The angles may therefore differ from 0.4 and 1.1, but the
    // matrix may not. The last value comes close to this case without reaching it.
    for (const double b : {pi / 2, -pi / 2, pi / 2 - 1e-9}) {
        VEQTYV3x3Matrix upright, fromAngles;
        upright.SetRotation(0.4, b, 1.1);
        VEQTYVQuaternion q;
        q.ImportMatrix(upright);
        double angles[3];
        q.ExportAngles(angles);
        fromAngles.SetRotation(angles[0], angles[1], angles[2]);
        EXPECT_LT(Difference(fromAngles, upright), 1e-14);
    }
}

TEST(Rotations, PositiveAnglesTurnCounterClockwise) {
    VEQTYV3x3Matrix r;
    r.SetRotation({0, 0, 2}, pi / 2);
    EXPECT_LT((r * VEQTYV3Vector(1, 0, 0) - VEQTYV3Vector(0, 1, 0)).Norm(), 1e-15);
    r.SetRotation(0, 0, pi / 2);
    EXPECT_LT((r * VEQTYV3Vector(1, 0, 0) - VEQTYV3Vector(0, 1, 0)).Norm(), 1e-15);
    r.SetRotation(pi / 2, 0, 0);
    EXPECT_LT((r * VEQTYV3Vector(0, 1, 0) - VEQTYV3Vector(0, 0, 1)).Norm(), 1e-15);
}

TEST(Rotations, OppositeAndMissingDirectionsGiveARotation) {
    VEQTYV3x3Matrix r;
    // The directions are almost opposite, and their sum, which is all that fixes the plane of the
    // turn, shrinks to (0, 0, bend).
    for (const double bend : {1e-3, 1e-6, 1e-9, 1e-15}) {
        const VEQTYV3Vector from(0.6, 0.8, 0), to(-0.6, -0.8, bend);
        r.SetRotation(from, to);
        EXPECT_LT((r * from - to / to.Norm()).Norm(), 1e-15) << bend;
    }
    for (const VEQTYV3Vector& v : {VEQTYV3Vector(1, 0, 0), VEQTYV3Vector(0, -3, 0), VEQTYV3Vector(1, 2, 3),
                                   VEQTYV3Vector(0.70716985356092055, 0.70704370318575516, 0)}) {
        // For exactly opposite directions any perpendicular axis will do, so only the effect on v
        // is checked. The determinant rules out a point reflection, which would also send v to -v.
        r.SetRotation(v, v * -3.59);
        EXPECT_LT((r * v + v).Norm(), 1e-14);
        EXPECT_NEAR(r.Determinant(), 1, 1e-14);
    }
    // Without a direction there is nothing to turn, and the result is expected to be the identity.
    r.SetRotation(VEQTYV3Vector(), VEQTYV3Vector(1, 0, 0));
    EXPECT_EQ(r, VEQTYV3x3Matrix());
    r.SetRotation(VEQTYV3Vector(), 1.0);
    EXPECT_EQ(r, VEQTYV3x3Matrix());
}

TEST(Rotations, SlerpTurnsSteadilyTheShortWay) {
    // The signs are flipped on purpose: b lies on the far side from a, and blending without
    // turning it round would go the long way, by 2 pi - 1.
    const VEQTYVQuaternion a, b(-std::cos(0.5), 0, -std::sin(0.5), 0);  // b turns by 1 about y
    for (const double f : {0.0, 0.25, 0.5, 1.0}) {
        VEQTYV3x3Matrix expected;
        expected.SetRotation({0, 1, 0}, f);
        EXPECT_LT(Difference(VEQTYVQuaternion::Slerp(a, b, f).GetMatrix(), expected), 1e-15);
    }
    // Equal ends have an angle of 0 between them, whose sine the usual formula divides by.
    EXPECT_LT(Difference(VEQTYVQuaternion::Slerp(a, a, 0.3).GetMatrix(), VEQTYV3x3Matrix()), 1e-15);
}

TEST(Transformation, ShiftsPointsButNotVectors) {
    VEQTYV3x3Matrix quarterTurn;
    quarterTurn.SetRotation({0, 0, 1}, pi / 2);
    const VEQTYVTransformation t({10, 0, 0}, quarterTurn);
    const VEQTYV3Point p(1, 0, 0), q(3, 0, 0);
    // The turn comes before the shift: (1, 0, 0) becomes (0, 1, 0), then (10, 1, 0). The
    // difference of two points below is a vector and gets no shift.
    EXPECT_LT((t * p - VEQTYV3Point(10, 1, 0)).Norm(), 1e-14);
    EXPECT_LT((t * ((p + q) / 2) - VEQTYV3Point(10, 2, 0)).Norm(), 1e-14);
    EXPECT_LT((t * (q - p) - VEQTYV3Vector(0, 2, 0)).Norm(), 1e-14);
    EXPECT_LT((t.Inverse() * (t * p) - p).Norm(), 1e-14);
    EXPECT_LT(((t * t) * p - t * (t * p)).Norm(), 1e-14);
}

TEST(Vector, NormalizeLeavesTheZeroVectorAndSurvivesExtremeLengths) {
    VEQTYV3Vector zero;
    EXPECT_EQ(zero.Normalize(0.0), 0);
    EXPECT_EQ(zero, VEQTYV3Vector());
    for (const double scale : {1e-200, 1e200}) {
        VEQTYV3Vector v(3 * scale, 0, 4 * scale);
        // The length from before scaling is returned, here 5 * scale, although its square would
        // underflow or overflow.
        EXPECT_NEAR(v.NormalizeRobustly() / scale, 5, 1e-14);
        EXPECT_LT((v - VEQTYV3Vector(0.6, 0, 0.8)).Norm(), 1e-15);
    }
}

TEST(Numbers, HaveATotalOrderWithNanLast) {
    const double nan = std::numeric_limits<double>::quiet_NaN();
    const double ascending[] = {-std::numeric_limits<double>::infinity(), -1, 0, 2, nan};
    for (int i = 0; i < 5; ++i) {
        // Each pair is tried both ways round and with itself, so NaN must equal NaN and come after
        // 2, which the built-in comparisons do not provide.
        for (int j = 0; j < 5; ++j)
            EXPECT_EQ(CompareNumbers(ascending[i], ascending[j]), (i > j) - (i < j));
    }
    EXPECT_EQ(CompareNumbers(-0.0, 0.0), 0);
}

}  // namespace
