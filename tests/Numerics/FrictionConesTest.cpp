/*
 * Solves random contact problems with friction and checks the impulses against the laws they must
 * obey, since no exact answers are at hand. Speeds are worked out again from the matrix, the
 * linear part and the yielding of the contacts, and then compared with the impulses of each
 * contact and motor. A last test feeds in infinity and NaN, which must be refused.
 */
#include "Numerics/FrictionCones.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

namespace {

/// Some contacts and motors push the same few coordinates, from which their speeds come, so that many depend on each
/// other. In every other trial the contacts give way a little. Whatever the impulses are, they have to follow Coulomb's
/// law. Of problems as wild as these hardly any is missed.
TEST(FrictionCones, FollowCoulombsLawHoweverContactsDependOnEachOther) {
    std::mt19937 random(3);
    std::normal_distribution<double> any;
    FrictionCones cones;
    int nbMissed = 0;
    for (int trial = 0; trial < 200; ++trial) {
        SCOPED_TRACE(trial);
        // Each contact takes three unknowns, its push and two directions of friction, and the
        // motors come after them. Trial 9 has 10 contacts and 1 motor, so n = 31 with a rank of
        // only 17.
        const int nbContacts = 1 + trial % 10, nbMotors = trial % 4, n = 3 * nbContacts + nbMotors, rank = n / 2 + 2;
        const double friction = trial % 3 == 0 ? 0.1 : 0.8, strength = 0.5;
        std::vector<double> rows(n * rank), start(rank), matrix(n * n), linear(n), x(n, 1.0);
        std::ranges::generate(rows, [&] { return any(random); });
        std::ranges::generate(start, [&] { return any(random); });
        for (int i = 0; i < n; ++i) {
            for (int c = 0; c < rank; ++c) {
                // The speeds come from the same coordinates that the impulses push, so dependent
                // rows never ask for contradictory ones.
                linear[i] += rows[i * rank + c] * start[c];
                for (int k = 0; k < n; ++k)
                    matrix[i * n + k] += rows[i * rank + c] * rows[k * rank + c];
            }
        }
        const std::vector<double> lower(n, -strength), upper(n, strength);
        std::vector<FrictionCones::Contact> contacts;
        std::vector<FrictionCones::Yielding> yielding;
        for (int i = 0; i < nbContacts; ++i) {
            contacts.push_back({3 * i, friction});
            if (trial % 2 != 0) yielding.push_back({3 * i, 0.2, -0.1, 0.3});
        }
        if (!cones.Solve({n, matrix.data(), linear.data(), lower.data(), upper.data(), contacts, 0.1, yielding},
                         x.data())) {
            ++nbMissed;
            continue;
        }

        constexpr double exact = 1e-3;
        std::vector<double> speeds = linear;
        for (int i = 0; i < n * n; ++i)
            speeds[i / n] += matrix[i] * x[i % n];
        for (const FrictionCones::Yielding& soft : yielding)
            speeds[soft.index] += std::clamp(soft.softness * x[soft.index] + soft.start, 0.0, soft.most);
        for (int i = 0; i < 3 * nbContacts; i += 3) {
            const double push = x[i], sliding = std::hypot(speeds[i + 1], speeds[i + 2]);
            EXPECT_GE(push, 0.0);
            EXPECT_LE(std::hypot(x[i + 1], x[i + 2]), friction * push * (1.0 + 1e-9));
            // A contact may part but not close in, and it pushes only if it does not part, so the
            // product must vanish.
            EXPECT_GE(speeds[i], -exact);
            EXPECT_NEAR(push * speeds[i], 0.0, exact);
            // Holds only if friction points against the sliding and has its full size; where
            // nothing slides, both sides are zero.
            EXPECT_NEAR(x[i + 1] * speeds[i + 1] + x[i + 2] * speeds[i + 2], -friction * push * sliding, exact);
        }
        for (int i = 3 * nbContacts; i < n; ++i) {
            EXPECT_LE(std::abs(x[i]), strength);
            // A motor that still moves must brake with all its strength; one that has stopped may
            // use less.
            EXPECT_NEAR(x[i] * speeds[i], -strength * std::abs(speeds[i]), exact);
        }
    }
    EXPECT_LE(nbMissed, 2);
}

/// Numbers that are none have no solution.
TEST(FrictionCones, SolveNothingThatIsNoNumber) {
    for (const double bad : {HUGE_VAL, std::nan("")}) {
        // Only one linear term is bad. The matrix is the identity, so nothing else stands in the
        // way of a solution.
        const double matrix[] = {1.0, 0.0, 0.0, 0.0, 1.0, 0.0, 0.0, 0.0, 1.0}, linear[] = {bad, 1.0, 0.0}, none[3] = {};
        const FrictionCones::Contact contact{0, 0.5};
        double x[3] = {};
        EXPECT_FALSE(FrictionCones().Solve({3, matrix, linear, none, none, {&contact, 1}, 1.0}, x));
    }
}

}  // namespace
