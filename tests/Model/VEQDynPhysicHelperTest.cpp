/*
 * Checks that loads and motions can be referred to another point of a body without changing what
 * they mean, and that friction follows its law between two speeds. The first test works on plain
 * values, the second moves one body against a fixed one, and the third looks at what validation
 * leaves of a bad law.
 */
#include "Model/VEQDynPhysicHelper.h"

#include <gtest/gtest.h>

#include "Model/VEQDynPhysical.h"
#include "tests/CountingAllocator.h"

namespace {

using Helper = VEQDynPhysicHelper;

TEST(PhysicHelper, MovesLoadsAndMotionsToOtherPoints) {
    const VEQTYV3Point p(1, 2, 3), q(-1, 0.5, 4);
    const VEQDynWrench load{{1, -2, 3}, {0.5, 0, 2}};
    const VEQDynWrench moved = Helper::MoveForce(p, load, q);
    EXPECT_LT((Helper::MoveForce(q, moved, p).torque - load.torque).Norm(), 1e-14);

    // The power of a load on a body does not depend on the point.
    const VEQDynTwist velocity{{0.3, 1, -2}, {4, 5, -6}}, velocityAtQ = Helper::MoveVelocity(p, velocity, q);
    const auto power = [](const VEQDynWrench& w, const VEQDynTwist& v) {
        return Dot(w.force, v.linear) + Dot(w.torque, v.angular);
    };
    EXPECT_NEAR(power(moved, velocityAtQ), power(load, velocity), 1e-12);

    // A point at 2 along x from the centre, turning at 3 about z, is drawn inwards by 3 * 3 * 2 =
    // 18.
    const VEQDynTwist turning = Helper::MoveAcceleration({}, {}, {2, 0, 0}, {0, 0, 3});
    EXPECT_LT((turning.linear - VEQTYV3Vector(-18, 0, 0)).Norm(), 1e-14) << "towards the axis";
}

TEST(PhysicHelper, FrictionChangesBetweenTwoSpeeds) {
    CountingAllocator allocator;
    const auto a = VEQDynRef<VEQDynRigidBody>::Adopt(new (allocator) VEQDynRigidBody(allocator, nullptr, nullptr));
    const auto b = VEQDynRef<VEQDynRigidBody>::Adopt(new (allocator) VEQDynRigidBody(allocator, nullptr, nullptr));
    b->SetFixed(true);
    const FrictionLaw law{0.6, 0.2, 1.0, 3.0}, step{0.6, 0.2, 1.0, 1.0}, constant{0.6, 0.2, 1.0};
    const VEQTYV3Vector normal(0, 0, 1);
    const auto friction = [&](const FrictionLaw& l, double speed) {
        // The 50 along the normal must not count as sliding, only the speed along y.
        a->SetVelocity({0, speed, 50}, {});
        return ComputeSpeedDependentFriction(*a, *b, l, {}, eSliding, &normal);
    };
    EXPECT_EQ(friction(law, 0.5), 0.6);
    // Halfway from 1 to 3 the coefficient is halfway as well: 0.6 - 0.5 * 0.4 = 0.4.
    EXPECT_NEAR(friction(law, 2.0), 0.4, 1e-12);
    EXPECT_EQ(friction(law, 4.0), 0.2);
    // Where both speeds are equal the law is a step, and that speed itself still belongs to the
    // lower side.
    EXPECT_EQ(friction(step, 1.0), 0.6);
    EXPECT_EQ(friction(step, 1.001), 0.2);
    EXPECT_EQ(friction(constant, 1e9), 0.6);
}

TEST(PhysicHelper, MendsFrictionLaws) {
    FrictionLaw law{0.3, 0.2, 1, 2};
    EXPECT_TRUE(ValidateFrictionLaw(law));
    law = {0.3, -0.2, 2, 1};
    EXPECT_FALSE(ValidateFrictionLaw(law));
    EXPECT_EQ(law.lowSpeed, 1.0);
    EXPECT_EQ(law.dynamicCoefficient, 0.0);
}

}  // namespace
