/*
 * Tests root finding for polynomials of degree 2 to 4, a 2 × 2 linear solver, the side of a plane
 * on which a point lies, and triangle normals. Roots are gathered in a sorted map, so most checks
 * don't depend on the order in which they are found. Expected results come from tables, from
 * polynomials multiplied out of known factors, and from determinants in 128-bit integers, which
 * serve as the exact reference for the floating-point side tests.
 */
#include "Numerics/VEQDynMathUtil.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <vector>

#include "Numerics/ExactOrientation.h"

namespace {

using Roots = std::map<double, int>;  // root and multiplicity

Roots Solve(const std::vector<double>& coefficients, bool normalize, int expectedStatus = 0) {
    // The nines make unwritten slots visible: a multiplicity left at 9 would enter the map as an
    // extra root. The solvers thus have to write a multiplicity for each slot up to the degree,
    // with 0 for an unused one.
    double roots[4] = {9, 9, 9, 9};
    int multiplicities[4] = {9, 9, 9, 9};
    const int degree = static_cast<int>(coefficients.size()) - 1;
    const auto solve = degree == 2   ? VEQDynMathUtil::FindRealRootsPol2
                       : degree == 3 ? VEQDynMathUtil::FindRealRootsPol3
                                     : VEQDynMathUtil::FindRealRootsPol4;
    EXPECT_EQ(solve(coefficients.data(), roots, multiplicities, normalize, 1e-10, 1e-10), expectedStatus);
    Roots found;
    for (int i = 0; i < degree; ++i) {
        if (multiplicities[i] > 0) found[roots[i]] += multiplicities[i];
    }
    return found;
}

void ExpectRoots(const Roots& found, const Roots& expected, double tolerance) {
    // Stops here on a different count, as the loop below walks both maps by the length of the
    // first.
    ASSERT_EQ(found.size(), expected.size());
    for (auto i = found.begin(), j = expected.begin(); i != found.end(); ++i, ++j) {
        EXPECT_NEAR(i->first, j->first, tolerance);
        EXPECT_EQ(i->second, j->second) << "multiplicity of " << j->first;
    }
}

TEST(PolynomialRoots, KnownPolynomials) {
    // Coefficients run from the highest power down. A leading zero lowers the degree, so {0, 2,
    // -3} means 2x − 3 with the root 1.5. In {1, 0, 2e4, 0, -3e8} the square of x is 1e4 or −3e4,
    // and only the first gives real roots, ±100.
    const struct {
        std::vector<double> coefficients;
        Roots roots;
    } cases[] = {
        {{1, -2, 1}, {{1, 2}}},
        {{1, 0, 1}, {}},
        {{0, 2, -3}, {{1.5, 1}}},
        {{1, -1e8, 1}, {{1e-8, 1}, {1e8, 1}}},
        {{1, -6, 11, -6}, {{1, 1}, {2, 1}, {3, 1}}},
        {{1, -4, 5, -2}, {{1, 2}, {2, 1}}},
        {{1, -3, 3, -1}, {{1, 3}}},
        {{0, 1, 0, -4}, {{-2, 1}, {2, 1}}},
        {{1, 0, -5, 0, 4}, {{-2, 1}, {-1, 1}, {1, 1}, {2, 1}}},
        {{1, -2, 0, 0, 0}, {{0, 3}, {2, 1}}},
        {{1, -4, 10, -12, 5}, {{1, 2}}},  // (x − 1)² (x² − 2x + 5)
        {{1, -1006, 6011, -11006, 6000}, {{1, 1}, {2, 1}, {3, 1}, {1000, 1}}},
        {{1, 0, 2e4, 0, -3e8}, {{-100, 1}, {100, 1}}},
        {{1, 0, 0, 0, 1}, {}},
    };
    for (const auto& c : cases) {
        for (const bool normalize : {false, true}) {
            SCOPED_TRACE(testing::PrintToString(c.coefficients));
            // The tolerance grows with the greatest root: 1000 allows 1e-6. An empty map has no
            // last element, so it must be caught first.
            ExpectRoots(Solve(c.coefficients, normalize), c.roots,
                        c.roots.empty() ? 0 : 1e-9 * std::max(1.0, std::abs(c.roots.rbegin()->first)));
        }
    }
    Solve({0, 0, 0}, false, -1);
    Solve({0, 0, 0}, true, 1);
    // All coefficients lie below the tolerance of 1e-10, so with normalization they give the same
    // status as zeros.
    Solve({1e-12, 1e-11, 0, 1e-11, 0}, true, 1);
}

TEST(PolynomialRoots, AQuadraticGivesTheRootAboveItsVertexFirst) {
    // A sum of 5 gives the roots 1 and −6, and −5 gives 6 and −1. Both signs of zero are tried
    // because they must lead to the same order.
    for (const double sum : {-5.0, -0.0, 0.0, 5.0}) {
        const double coefficients[] = {1, sum, -6};
        double roots[2];
        int multiplicities[2];
        VEQDynMathUtil::FindRealRootsPol2(coefficients, roots, multiplicities, false, 1e-10, 1e-10);
        EXPECT_GT(roots[0], roots[1]) << sum;
    }
}

TEST(PolynomialRoots, RandomFactorsAreFoundAgain) {
    std::mt19937 random(3);
    std::uniform_real_distribution<double> number(-10, 10);
    for (int trial = 0; trial < 20000; ++trial) {
        // The degree cycles through 2, 3 and 4, and a complex pair joins in every other group of
        // three. Degree 2 with a pair has no real root, so nothing is expected.
        const int degree = 2 + trial % 3, nbComplexPairs = trial / 3 % 2;
        std::vector<double> product = {number(random)};
        const auto multiply = [&](const std::vector<double>& factor) {
            // Multiplying polynomials adds up the powers, so m and k coefficients give m + k − 1.
            std::vector<double> result(product.size() + factor.size() - 1);
            for (std::size_t i = 0; i < product.size(); ++i) {
                for (std::size_t j = 0; j < factor.size(); ++j)
                    result[i + j] += product[i] * factor[j];
            }
            product = result;
        };
        // Nearly equal roots, a tiny leading coefficient or a pair close to the real axis make the
        // roots too sensitive to rounding for the tolerance of 1e-9. Such trials are dropped.
        bool tooClose = std::abs(product[0]) < 0.1;
        if (nbComplexPairs) {
            const double real = number(random), imaginary = number(random);
            multiply({1, -2 * real, real * real + imaginary * imaginary});
            tooClose |= std::abs(imaginary) < 0.1;
        }
        Roots expected;
        // The size is one more than the degree, so factors are added until the product has the
        // degree wanted.
        while (static_cast<int>(product.size()) <= degree) {
            const double root = number(random);
            for (const auto& other : expected)
                tooClose |= std::abs(root - other.first) < 0.1;
            expected[root] = 1;
            multiply({1, -root});
        }
        if (!tooClose) ExpectRoots(Solve(product, trial % 2), expected, 1e-9);
    }
}

// The result is 2 for a single solution, 1 for contradicting rows and 0 when one row repeats the
// other. {1, 1, 3} with {2, 2, 6} gives 0, and with {2, 2, 7} it gives 1.
TEST(LinearSystem2x2, UsesTheRowThatHoldsTheUnknown) {
    const struct {
        double row0[3], row1[3];
        int result;
        double x, y;
    } cases[] = {
        {{2, 1, 5}, {1, -1, 1}, 2, 2, 1},     {{1, 0, 2}, {1, 1, 5}, 2, 2, 3}, {{1, 1, 3}, {1, 0, 1}, 2, 1, 2},
        {{1, 1, 3}, {2, 2, 6}, 0, 0, 0},      {{1, 1, 3}, {2, 2, 7}, 1, 0, 0}, {{1e3, 1, 1}, {1, 1e-3, 0}, 1, 0, 0},
        {{1, 1e6, 1}, {1e-3, 1, 1}, 2, 0, 0},
    };
    for (const auto& c : cases) {
        double solution[2] = {};
        ASSERT_EQ(VEQDynMathUtil::SolveLinearSystem2x2(c.row0, c.row1, solution, 1e-9), c.result);
        if (c.result != 2) continue;
        EXPECT_NEAR(c.row0[0] * solution[0] + c.row0[1] * solution[1], c.row0[2], 1e-9);
        EXPECT_NEAR(c.row1[0] * solution[0] + c.row1[1] * solution[1], c.row1[2], 1e-9);
    }
}

TEST(SideOfPlane, IsExactForLatticePoints) {
    using Wide = __int128;
    std::mt19937_64 random(5);
    int nbInPlane = 0;
    for (int trial = 0; trial < 100000; ++trial) {
        // Points of a fine lattice near a plane, so that the sign hangs on the last digits.
        const int bits = 1 + trial % 38;
        // Keeps the top bits of the random number and centres them on zero: 3 bits give −4 to 3.
        const auto number = [&] { return static_cast<std::int64_t>(random() >> (64 - bits)) - (1LL << bits >> 1); };
        std::int64_t points[4][3];
        for (int i = 0; i < 3; ++i) {
            for (int j = 0; j < 3; ++j)
                points[j][i] = number();
            // The weights 2, −3 and 2 sum to 1, so the fourth point lies exactly in the plane of
            // the others. The shift below by −1, 0 or 1 then moves it off or leaves it there.
            points[3][i] = 2 * points[1][i] - 3 * points[2][i] + 2 * points[0][i];
        }
        points[3][trial % 3] += static_cast<int>(random() % 3) - 1;

        VEQTYV3Vector p[4];
        Wide edge[3][3];
        for (int k = 0; k < 4; ++k) {
            for (int i = 0; i < 3; ++i) {
                // Coordinates stay below 2^40 in size, so a double holds them exactly, and scaling
                // by a power of two loses nothing.
                p[k][i] = std::ldexp(static_cast<double>(points[k][i]), -32);
                if (k > 0) edge[k - 1][i] = points[k][i] - points[0][i];
            }
        }
        Wide determinant = 0;
        for (int i = 0; i < 3; ++i) {
            const int j = (i + 1) % 3, k = (i + 2) % 3;
            // Adds up the triple product of the three edges by cyclic indices. It stays below
            // 2^120, within the 128 bits.
            determinant += (edge[0][i] * edge[1][j] - edge[0][j] * edge[1][i]) * edge[2][k];
        }
        const int expected = (determinant > 0) - (determinant < 0);
        nbInPlane += expected == 0;
        ASSERT_EQ(ExactOrientation(p[0], p[1], p[2], p[3]), expected);
        ASSERT_EQ(VEQDynMathUtil::GetPrecisePositionToPlane(p[3], p, {}, 0), expected);
        // Stretching the axes by powers of two changes no side.
        VEQTYV3Vector stretched[4];
        for (int k = 0; k < 4; ++k)
            stretched[k] = {p[k].x * 0x1p-60, p[k].y, p[k].z * 0x1p+40};
        ASSERT_EQ(ExactOrientation(stretched[0], stretched[1], stretched[2], stretched[3]), expected);
        // Far from the origin every digit is in use and differences are rounded.
        for (VEQTYV3Vector& point : p)
            point += VEQTYV3Vector(4096, -2048, 1024);
        // The shift itself is exact, since steps of 2^-32 below 2^13 take 45 binary digits. The
        // side must therefore be unchanged.
        ASSERT_EQ(ExactOrientation(p[0], p[1], p[2], p[3]), expected);
    }
    // Guards the test itself: about a third of the shifts are zero, so the in-plane case must have
    // come up often.
    EXPECT_GT(nbInPlane, 10000);
}

TEST(SideOfPlane, CutsCoordinatesAndTakesTheShortcut) {
    const VEQTYV3Vector plane[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, line[] = {{0, 0, 0}, {1, 1, 1}, {3, 3, 3}};
    const VEQTYV3Vector large[] = {{0, 0, 0}, {64, 0, 0}, {0, 64, 0}};
    const auto side = [](const VEQTYV3Vector& p, const VEQTYV3Vector* points, double tolerance = 0) {
        return VEQDynMathUtil::GetPrecisePositionToPlane(p, points, {0, 0, 1}, tolerance);
    };
    EXPECT_EQ(side({0, 0, 1e-9}, plane), 1);
    // The lattice step of the test above, 2^-32, is about 2.3e-10. A height of 1e-9 spans several
    // steps, whereas 1e-12 is a small part of one and counts as zero.
    EXPECT_EQ(side({0, 0, 1e-12}, plane), 0);
    EXPECT_EQ(side({0, 0, -1}, plane), -1);
    EXPECT_EQ(side({0, 0, 16}, large), 1);
    // Points on one line span no plane, so the exact answer is 0 for any point.
    EXPECT_EQ(side({5, 1, 0}, line), 0);
    EXPECT_EQ(side({0, 0, 1}, line, 1e-6), 1) << "clear cases are answered from the normal alone";
}

TEST(TriangleNormal, IsTwiceTheAreaOrOfUnitLength) {
    VEQTYV3Vector normal;
    VEQDynMathUtil::GetTriangleNormal({1, 1, 1}, {3, 1, 1}, {1, 4, 1}, normal, false);
    EXPECT_EQ(normal, VEQTYV3Vector(0, 0, 6));
    // The cross product has the length 1e-200, whose square underflows to zero in a double. The
    // unit normal must come out all the same.
    VEQDynMathUtil::GetTriangleNormal({0, 0, 0}, {1e-100, 0, 0}, {0, 0, 1e-100}, normal, true);
    EXPECT_LT((normal - VEQTYV3Vector(0, -1, 0)).Norm(), 1e-15);
    // Two equal corners leave no direction, so even the unit form has to return zero instead of
    // dividing by a zero length.
    VEQDynMathUtil::GetTriangleNormal({1, 1, 1}, {1, 1, 1}, {1, 4, 1}, normal, true);
    EXPECT_EQ(normal, VEQTYV3Vector());
}

}  // namespace
