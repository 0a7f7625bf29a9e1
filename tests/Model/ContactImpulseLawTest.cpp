/*
 * Solves single contacts for their impulse and checks the result against the laws of contact and
 * friction. A response matrix turns an impulse into a change of speed, with index 0 along the
 * normal and 1 and 2 along the tangents. The random cases repeat Solve until impulse and speed
 * agree, then test the normal law, the friction limit and the direction of the friction. A last
 * case has tangents that depend on each other completely.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "Model/Contacts/ContactImpulseLaw.h"

// A single contact on bodies that answer pushes differently in every direction.

namespace {

/// Of a long bar that touches with one end: a random symmetric positive matrix.
ContactResponse MakeResponse(std::mt19937& random) {
    std::uniform_real_distribution<double> value(-1.0, 1.0);
    double root[3][3], a[3][3] = {};
    for (auto& row : root) {
        for (double& x : row)
            x = value(random);
    }
    for (int i = 0; i < 3; ++i) {
        for (int k = 0; k < 3; ++k) {
            for (int j = 0; j < 3; ++j)
                a[i][k] += root[i][j] * root[k][j];
        }
        // A matrix times its own transpose has no negative eigenvalue, but may have one near zero.
        // Adding 0.3 to the diagonal lifts them all to at least 0.3, so every direction answers a
        // push.
        a[i][i] += 0.3;
    }
    return {a[0][0], {a[0][1], a[0][2]}, a[1][1], a[1][2], a[2][2]};
}

using Three = double[3];

void ComputeSpeed(const ContactResponse& r, const Three& free, const Three& p, Three& speed) {
    speed[0] = free[0] + r.normal * p[0] + r.coupling[0] * p[1] + r.coupling[1] * p[2];
    speed[1] = free[1] + r.coupling[0] * p[0] + r.t11 * p[1] + r.t12 * p[2];
    speed[2] = free[2] + r.coupling[1] * p[0] + r.t12 * p[1] + r.t22 * p[2];
}

}  // namespace

TEST(ContactImpulseLaw, HoldsOrBrakesAgainstTheSliding) {
    std::mt19937 random(1);
    std::uniform_real_distribution<double> value(-1.0, 1.0);
    int nbHeld = 0, nbSliding = 0;
    for (int i = 0; i < 200; ++i) {
        const ContactResponse response = MakeResponse(random);
        const ContactNormalLaw normal{.drive = 0.01, .softness = 0.02, .partingSpeed = 0.01, .leastSpeed = -0.5};
        const ContactImpulseLaw law(normal, 0.3, response);
        const Three free{-1.0, 0.5 * value(random), 0.5 * value(random)};
        Three p{}, next{}, speed{};
        for (int sweep = 0; sweep < 2000; ++sweep) {
            // Solve takes an impulse together with the speed that belongs to it. The speed is
            // therefore computed anew in each sweep, and once more after the last one, before
            // anything is compared.
            ComputeSpeed(response, free, p, speed);
            law.Solve(p, speed, next);
            std::ranges::copy(next, p);
        }
        ComputeSpeed(response, free, p, speed);
        EXPECT_GT(p[0], 0.0);
        EXPECT_NEAR(speed[0], normal.ComputeSpeed(p[0]), 1e-9);
        const double friction = std::hypot(p[1], p[2]), sliding = std::hypot(speed[1], speed[2]);
        const bool isHeld = sliding < 1e-9;
        ++(isHeld ? nbHeld : nbSliding);
        EXPECT_LE(friction, 0.3 * p[0] * (1.0 + 1e-9));
        if (isHeld) continue;
        // A contact that slides has used up its friction, so the limit is reached and not just
        // kept.
        EXPECT_NEAR(friction, 0.3 * p[0], 1e-9);
        EXPECT_NEAR(p[1] * speed[1] + p[2] * speed[2], -friction * sliding, 1e-6 * sliding) << "straight against it";
    }
    // Without these counts the test could pass although one of the two branches was hardly ever
    // taken.
    EXPECT_GT(nbHeld, 20);
    EXPECT_GT(nbSliding, 20);
}

/// Joints let the surfaces slide only at 45° to both tangents: each sees what the other one has done.
TEST(ContactImpulseLaw, StopsAnObliqueSlidingOnceWithBoundsOfItsOwn) {
    const ContactResponse response{.t11 = 0.5, .t12 = 0.5, .t22 = 0.5};
    ContactImpulseLaw law({}, 0.0, response);
    law.BoundFriction({10.0, 10.0}, response);
    // The sliding stops when both tangential impulses add up to -2, since 1 + 0.5 * -2 = 0. Were
    // each tangent solved from the free speed alone, both would take -2 and the speed would turn
    // round to -1. The bounds of 10 are wide enough not to interfere.
    const Three free{0.0, 1.0, 1.0}, none{};
    Three next{}, speed{};
    law.Solve(none, free, next);
    ComputeSpeed(response, free, next, speed);
    EXPECT_NEAR(std::hypot(speed[1], speed[2]), 0.0, 1e-12);
}
