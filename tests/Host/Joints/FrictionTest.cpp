#include <gtest/gtest.h>

#include <cmath>

#include "tests/Host/Joints/Machine.h"

// Friction by what a joint carries, in joint coordinates.

namespace {

/// Runs with each case of this mode; the law does not depend on the speed, unless it says so.
template <class Run>
void ForEachCase(Run run) {
    for (const Case& c : cases) {
        if (c.inJointCoordinates && c.namesJoints) run(c);
    }
}

TEST(ReactionFriction, BrakesAHingeByItsWeight) {
    ForEachCase([](const Case& c) {
        Machine m(c, {0, 0, -9.81});
        TYVDynRigidBody* wheel = m.Part(2.0, {0, 0, 0});
        TYVDynHingeJoint* hinge = m.Pivot(wheel, {1, 0, 0});
        hinge->AddFrictionController(0.2, 0.0, 0.2, 1e13, 0.5 * c.metre, 0.05 * c.metre, 0.0);
        m.SetVelocity(wheel, {}, {5, 0, 0});
        m.Run(1.0);
        const double torque = 0.2 * 0.05 * 2.0 * 9.81;
        EXPECT_NEAR(m.Spin(wheel, {1, 0, 0}), 5.0 - torque / 0.2, 2.0 * c.step);
        m.Run(6.0);
        EXPECT_NEAR(m.Spin(wheel, {1, 0, 0}), 0.0, 1e-6);
    });
}

TEST(ReactionFriction, BrakesABallWhateverItsTurn) {
    ForEachCase([](const Case& c) {
        Machine m(c, {0, 0, -9.81});
        TYVDynRigidBody* ball = m.Part(2.0, {0, 0, 0});
        TYVDynPointToPointJoint* joint = m.Carry(&TYVDynFactory::CreatePointToPointJoint, ball);
        joint->SetAnchorPoint(0, 0, 0);
        m.solver->AddJoint(joint);
        joint->AddFrictionController(0.2, 0.0, 0.2, 1e13, 0.05 * c.metre);
        m.SetVelocity(ball, {}, {3, 0, 4});
        m.Run(1.0);
        const double spin = 5.0 - 0.2 * 0.05 * 2.0 * 9.81 / 0.2;
        EXPECT_NEAR(m.Spin(ball, {0.6, 0, 0.8}), spin, 2.0 * c.step);
        EXPECT_NEAR(m.Spin(ball, {-0.8, 0, 0.6}), 0.0, 1e-4);
    });
}

/// Down a slope: faster than the low speed it glides; a coefficient above the slope lets it creep, as slowly as the law
/// says.
TEST(ReactionFriction, LetsASliderGlideOrCreep) {
    const double slope = Degrees(20), fall = 9.81 * std::sin(slope), weight = 9.81 * std::cos(slope);
    ForEachCase([&](const Case& c) {
        for (const double coefficient : {0.2, 0.6}) {
            Machine m(c, {fall, 0, -weight});
            TYVDynRigidBody* box = m.Part(2.0, {0, 0, 0});
            TYVDynSliderJoint* guide = m.Guide(box, {1, 0, 0});
            const double low = 0.01;
            guide->AddFrictionController(coefficient, low * c.metre, coefficient, 1e3 * c.metre, c.metre, c.metre);
            m.Run(0.5);  // no farther than the guide bears without tilting
            const double creep = low * std::tan(slope) / coefficient;
            const double expected = coefficient > std::tan(slope) ? creep : 0.5 * (fall - coefficient * weight);
            EXPECT_NEAR(m.Velocity(box).x, expected, coefficient > std::tan(slope) ? 1e-5 : 0.02 + 4.0 * c.step);
        }
    });
}

/// A nut stays on its thread when friction is larger than its slope.
TEST(ReactionFriction, HoldsANutOnItsThread) {
    ForEachCase([](const Case& c) {
        for (const double coefficient : {0.02, 0.3}) {
            Machine m(c, {0, 0, -9.81});
            TYVDynRigidBody* nut = m.Part(2.0, {0, 0, 0});
            TYVDynScrewJoint* screw = m.Carry(&TYVDynFactory::CreateScrewJoint, nut);
            screw->SetAxisDirection(0, 0, 1);
            screw->SetAxisPoint(0, 0, 0);
            screw->SetPitch(0.02 * c.metre);
            m.solver->AddJoint(screw);
            screw->AddFrictionController(coefficient, 0.0, coefficient, 1e13, c.metre, 0.02 * c.metre);
            m.Run(1.0);
            EXPECT_EQ(std::abs(m.Spin(nut, {0, 0, 1})) < 1e-6, coefficient > 0.2) << m.Spin(nut, {0, 0, 1});
        }
    });
}

}  // namespace
