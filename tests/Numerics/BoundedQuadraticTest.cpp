/*
 * Minimizes quadratic functions between bounds and judges each result by its slopes instead of by
 * a known answer. WholeMatrix hands the solver its rows, and ExpectMinimum reads the same rows
 * again to check bounds and slopes. The cases are random dependent rows, vanishing linear terms,
 * and pairs of opposite stops on one motion.
 */
#include "Numerics/BoundedQuadratic.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

namespace {

struct WholeMatrix final : BoundedQuadratic::Matrix {
    explicit WholeMatrix(int size) : n(size), values(size * size) {}
    // The values lie row by row. All matrices here are symmetric, so a row serves as a column too.
    const double* GetRow(int i) override { return &values[i * n]; }

    int n;
    std::vector<double> values;
};

/// At the minimum, what is between its bounds feels no slope, and all else one that holds it there.
void ExpectMinimum(const BoundedQuadratic::Problem& problem, const double* x) {
    for (int i = 0; i < problem.n; ++i) {
        // The size adds up the terms without their signs, so the tolerance grows with the rounding
        // error of large terms that cancel.
        double slope = problem.linear[i], size = std::abs(slope);
        for (int k = 0; k < problem.n; ++k) {
            slope += problem.matrix.GetRow(k)[i] * x[k];
            size += std::abs(problem.matrix.GetRow(k)[i] * x[k]);
        }
        EXPECT_GE(x[i], problem.lower[i]);
        EXPECT_LE(x[i], problem.upper[i]);
        // A falling slope is allowed only at the upper bound and a rising one only at the lower.
        // The comparison is exact, so the solver has to put such values right on their bounds.
        // Where both bounds are equal, any slope will do.
        EXPECT_TRUE(x[i] == problem.upper[i] || slope >= -1e-8 * size);
        EXPECT_TRUE(x[i] == problem.lower[i] || slope <= 1e-8 * size);
    }
}

TEST(BoundedQuadratic, FindsTheMinimumFromAnyStart) {
    std::mt19937 random(5);
    std::normal_distribution<double> any;
    BoundedQuadratic quadratic;
    for (int trial = 0; trial < 300; ++trial) {
        SCOPED_TRACE(trial);
        // Sizes run from 0, an empty problem, to 29, where the rank is only 15.
        const int n = trial % 30, rank = n / 2 + 1;  // rows that depend on each other, but for some softness
        std::vector<double> rows(n * rank), linear(n), lower(n), upper(n), x(n);
        WholeMatrix whole(n);
        std::vector<double>& matrix = whole.values;
        std::ranges::generate(rows, [&] { return any(random); });
        for (int i = 0; i < n; ++i) {
            for (int k = 0; k < n; ++k) {
                for (int c = 0; c < rank; ++c)
                    matrix[i * n + k] += rows[i * rank + c] * rows[k * rank + c];
            }
            // Raises the diagonal by a millionth, without which the minimum need not be unique.
            matrix[i * n + i] *= 1.0 + 1e-6;
            linear[i] = any(random);
            lower[i] = i % 3 == 0 ? 0.0 : -std::abs(any(random));
            // Every fifth value has no upper bound, and of the others every seventh has no room at
            // all. The start below may lie outside the bounds.
            upper[i] = i % 5 == 0 ? HUGE_VAL : i % 7 == 0 ? lower[i] : lower[i] + std::abs(any(random));
            x[i] = any(random);
        }
        // The same solver goes through all trials, so each begins anew.
        quadratic.Begin();
        ASSERT_TRUE(quadratic.Solve({n, whole, linear.data(), lower.data(), upper.data()}, x.data()));
        ExpectMinimum({n, whole, linear.data(), lower.data(), upper.data()}, x.data());
    }
}

/// What a motion has faded to after a while at rest hinders none of the others.
TEST(BoundedQuadratic, FindsTheMinimumBesideWhatIsNextToNothing) {
    std::mt19937 random(6);
    std::normal_distribution<double> any;
    for (int trial = 0; trial < 2000; ++trial) {
        SCOPED_TRACE(trial);
        constexpr double answer = 2.64, coupled = 0.0;
        WholeMatrix matrix(4);  // two stops and a drive of one motion, and another one
        for (int i = 0; i < 16; ++i)
            matrix.values[i] = i / 4 < 3 && i % 4 < 3 ? answer : coupled;
        // Replaces the whole diagonal. The stops differ from exact copies of each other by only
        // 1e-12, the drive by 1e-3.
        for (int i = 0; i < 4; ++i)
            matrix.values[5 * i] = answer * (1.0 + (i < 2 ? 1e-12 : 1e-3));
        // Reaches down to numbers that are subnormal or round to zero, where products and
        // quotients lose their digits.
        const double faded = std::pow(10.0, -324.0 + 20.0 * std::abs(any(random))) * any(random);
        const double linear[] = {faded, faded, faded, 1.0}, lower[] = {0.0, -HUGE_VAL, -HUGE_VAL, -HUGE_VAL},
                     upper[] = {HUGE_VAL, 0.0, HUGE_VAL, HUGE_VAL};
        double x[4] = {};
        BoundedQuadratic quadratic;
        ASSERT_TRUE(quadratic.Solve({4, matrix, linear, lower, upper}, x));
        // The last motion is coupled to nothing and has no bounds, so its minimum is -1 / 2.64264
        // = -0.3784, whatever the others do.
        EXPECT_NEAR(x[3], -1.0 / matrix.values[15], 1e-12);
    }
}

/// Two joints that cannot move, each between two end stops, hold a motor, two brakes and a weight. It never matters how
/// stops share what they do.
TEST(BoundedQuadratic, FindsTheMinimumBetweenStopsWithoutRoom) {
    // Eight unknowns act on six motions: 1 and 2 share one, 5 and 6 another. Of each pair one can
    // only push and the other only pull.
    constexpr int motions = 6, n = 8, motionOf[n] = {0, 1, 1, 2, 3, 4, 4, 5};
    const double lower[n] = {-0.1, -HUGE_VAL, 0.0, -5.0, -5.0, 0.0, -HUGE_VAL, -HUGE_VAL},
                 upper[n] = {0.1, 0.0, HUGE_VAL, 5.0, 5.0, HUGE_VAL, 0.0, 0.0};
    std::mt19937 random(7);
    std::normal_distribution<double> any;
    for (int trial = 0; trial < 20000; ++trial) {
        double rows[motions][motions], speeds[motions], linear[n], x[n] = {};
        for (auto& row : rows)
            std::ranges::generate(row, [&] { return any(random); });
        std::ranges::generate(speeds, [&] { return any(random); });
        speeds[motions - 1] = -64.0;
        WholeMatrix matrix(n);
        for (int i = 0; i < n; ++i) {
            linear[i] = speeds[motionOf[i]];
            for (int k = 0; k < n; ++k) {
                for (int c = 0; c < motions; ++c)
                    matrix.values[i * n + k] += rows[motionOf[i]][c] * rows[motionOf[k]][c];
            }
            // The rows of two stops on one motion are the same, so this alone keeps the matrix
            // from being singular.
            matrix.values[i * n + i] *= 1.0 + 1e-12;
        }
        BoundedQuadratic quadratic;
        ASSERT_TRUE(quadratic.Solve({n, matrix, linear, lower, upper}, x)) << trial;
        ExpectMinimum({n, matrix, linear, lower, upper}, x);
    }
}

}  // namespace
