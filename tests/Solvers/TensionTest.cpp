#include "Solvers/Mechanisms/Tension.h"

#include <gtest/gtest.h>

/// Ropes pull a plank at its four corners. Against a turn about y or z its whole pull works, however wide it is.
TEST(Tension, HoldsWidePlanksLikeNarrowOnes) {
    BodyTension tension;
    for (const double x : {-0.1, 0.1}) {
        for (const double y : {-0.7, 0.7})
            tension.Add({x > 0.0 ? 50.0 : -50.0, 0.0, 0.0}, {x, y, 0.0});
    }
    const VEQTYV3x3Matrix stiffness = tension.ComputeStiffnessInBalance();
    EXPECT_NEAR(stiffness(0, 0), 0.0, 1e-12);
    EXPECT_NEAR(stiffness(1, 1), 20.0, 1e-12);
    EXPECT_NEAR(stiffness(2, 2), 20.0, 1e-12);
}

/// A rod that ropes pull aside turns to their line, but not about its own axis.
TEST(Tension, SpinsNoRodAboutItsAxis) {
    BodyTension tension;
    tension.Add({5.0, 3.0, 0.0}, {0.1, 0.0, 0.0});
    tension.Add({-5.0, 0.0, 1.0}, {-0.1, 0.0, 0.0});
    const VEQTYV3x3Matrix stiffness = tension.ComputeStiffnessInBalance();
    for (int k = 0; k < 3; ++k)
        EXPECT_NEAR(stiffness(0, k), 0.0, 1e-7);
    EXPECT_NEAR(stiffness(1, 1), 1.0, 1e-7);
}
