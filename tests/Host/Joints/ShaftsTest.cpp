/*
 * Drives one shaft through a universal or a constant velocity joint and checks how another one
 * follows, then lets a single shaft swing on a constant velocity joint to see that it neither
 * twists nor changes its energy. The driving tests share a scene with two bodies hinged to a fixed
 * ground, on axes that cross at the origin, where each test adds its own joint. The swinging tests
 * make do with a plain scene, a fixed ground and one body. Velocities are set once the joint is in
 * the solver; then time runs and the motion is compared with what the geometry demands.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "tests/Host/Scene.h"

// Two shafts, in bearings of their own, are joined where they meet, at an angle.

namespace {

// The hinges leave each shaft just the turn about its own axis, so a joint between them has
// nothing but the ratio of their speeds to settle. `a` and `b` are the same two bodies in the
// order in which the joint gets them.
struct Shafts : Scene {
    Shafts(bool jointCoordinates, bool reversed, double metre, double angle)
        : Scene({.gravity = {0, 0, 0}, .step = 2e-3, .metre = metre}), bend{std::cos(angle), std::sin(angle), 0} {
        if (jointCoordinates) solver->EnableRRMode();
        TYVDynRigidBody* ground = Rod(1.0, {0, 0, 3});
        ground->SetFixed(true);
        first = Shaft({-0.5, 0, 0});
        second = Shaft(0.5 * bend);
        Hinge(ground, first, {-0.5, 0, 0}, {1, 0, 0});
        Hinge(ground, second, 0.5 * bend, bend);
        a = reversed ? second : first;
        b = reversed ? first : second;
    }
    TYVDynRigidBody* Shaft(const Vector& at) {
        TYVDynRigidBody* shaft = Body(nullptr, 1.0, {0.1, 0.1, 0.1}, at);
        // A shaft that fell asleep or was slowed by damping would spoil the speeds that the tests
        // compare.
        shaft->SetAutoSleep(false);
        shaft->SetAngularDamping(0.0);
        return shaft;
    }
    // Projects the angular velocity on the shaft's own axis, which the hinge to the ground keeps
    // in place. Any pointer other than `first` is taken for the second shaft.
    double Spin(TYVDynRigidBody* shaft) const {
        Vector w;
        shaft->GetAngularVelocity(w.x, w.y, w.z);
        const Vector along = shaft == first ? Vector{1, 0, 0} : bend;
        return w.x * along.x + w.y * along.y + w.z * along.z;
    }
    /// Of the first shaft.
    double Angle() const {
        double r[3][3];
        first->GetRotationMatrix(r);
        // A turn by φ about x puts cos φ at [1][1] and sin φ at [2][1]. The result jumps at ±π,
        // which does not matter where just its squared cosine is used.
        return std::atan2(r[2][1], r[1][1]);
    }

    Vector bend;
    TYVDynRigidBody *first, *second, *a, *b;
};

/// The second shaft turns at cos β / (1 − sin² β cos² φ) of the first one's speed, where φ is the angle of the first
/// arm from the plane of the shafts.
TEST(UniversalJoint, DrivesTheSecondShaftUnevenly) {
    const double angle = Degrees(30);
    for (const bool jointCoordinates : {false, true}) {
        for (const bool reversed : {false, true}) {
            for (const double metre : {1.0, 1000.0}) {
                Shafts shafts(jointCoordinates, reversed, metre, angle);
                auto* joint = shafts.Keep(shafts.Factory()->CreateUniversalJoint(shafts.a, shafts.b));
                // The first shaft's arm stands upright, the second one's in the plane.
                const Vector inPlane = {-std::sin(angle), std::cos(angle), 0};
                // The first axis belongs to the joint's first body, so with the bodies swapped the
                // axes change places too. The mechanism stays the same, and so must the ratio.
                if (reversed) {
                    joint->SetFirstAxis(inPlane.x, inPlane.y, 0);
                    joint->SetSecondAxis(0, 0, 1);
                } else {
                    joint->SetFirstAxis(0, 0, 1);
                    joint->SetSecondAxis(inPlane.x, inPlane.y, 0);
                }
                joint->SetAnchorPoint(0, 0, 0);
                shafts.solver->AddJoint(joint);
                EXPECT_EQ(joint->GetJointType(), eUniversal);
                EXPECT_EQ(joint->GetNbDof(), 2);
                // Just the first shaft is set turning and the joint has to share this out. At the
                // starting ratio k = 0.866 and with equal inertias, the first one keeps 3 / (1 +
                // k²) = 1.71 rad/s.
                shafts.SetVelocity(shafts.first, {}, {3, 0, 0});
                for (int i = 0; i < 10; ++i) {
                    shafts.Run(0.1);
                    // Angle() is zero while the arm stands upright, a quarter turn out of the
                    // plane, hence the π/2. The ratio is 0.866 at φ = 90° and 0.866 / (1 − 0.25) =
                    // 1.155 at φ = 0.
                    const double phi = shafts.Angle() + std::numbers::pi / 2.0;
                    const double ratio = std::cos(angle) / (1.0 - std::pow(std::sin(angle) * std::cos(phi), 2));
                    // Two shafts at rest would make the quotient below meaningless. Without losses
                    // the first one slows to about 1.48 rad/s, where the ratio is greatest.
                    EXPECT_GT(shafts.Spin(shafts.first), 1.0);
                    EXPECT_NEAR(shafts.Spin(shafts.second) / shafts.Spin(shafts.first), ratio, 2e-3)
                        << jointCoordinates << reversed << metre << " after " << shafts.solver->GetTime();
                }
            }
        }
    }
}

TEST(ConstantVelocityJoint, DrivesTheSecondShaftEvenlyAtAnyAngle) {
    for (const double angle : {0.0, 20.0, 45.0, 80.0}) {
        for (const bool jointCoordinates : {false, true}) {
            for (const bool reversed : {false, true}) {
                Shafts shafts(jointCoordinates, reversed, 1.0, Degrees(angle));
                auto* joint = shafts.Keep(shafts.Factory()->CreateConstantVelocityJoint(shafts.a, shafts.b));
                const Vector first = reversed ? shafts.bend : Vector{1, 0, 0};
                const Vector second = reversed ? Vector{1, 0, 0} : shafts.bend;
                joint->SetFirstAxisDirection(first.x, first.y, first.z);
                joint->SetSecondAxisDirection(second.x, second.y, second.z);
                joint->SetAnchorPoint(0, 0, 0);
                shafts.solver->AddJoint(joint);
                EXPECT_EQ(joint->GetJointType(), eConstantVelocity);
                shafts.SetVelocity(shafts.first, {}, {3, 0, 0});
                for (int i = 0; i < 10; ++i) {
                    shafts.Run(0.3);
                    // The impulse that starts the second shaft takes as much from the first. With
                    // equal inertias and equal speeds, 3 − w = w gives 1.5 rad/s, whatever the
                    // angle.
                    EXPECT_NEAR(shafts.Spin(shafts.first), 1.5, 1e-4) << angle << jointCoordinates << reversed;
                    EXPECT_NEAR(shafts.Spin(shafts.second), 1.5, 1e-4) << angle << jointCoordinates << reversed;
                }
            }
        }
    }
}

/// A shaft that goes on straight, and swings in all directions from there, however it stands in the world.
TEST(ConstantVelocityJoint, LetsNoShaftTurnOnItsOwn) {
    for (const bool jointCoordinates : {false, true}) {
        for (const Vector& along : {Vector{1, 0, 0}, {0.6, 0.0, -0.8}, {0.1, 0.7, 0.3}, {0.3, 0.4, -0.5}}) {
            Scene scene({.gravity = {0, 0, 0}, .step = 2e-3});
            if (jointCoordinates) scene.solver->EnableRRMode();
            // At unit length 0.5 * a is half a metre along the shaft, and a + b below halves the
            // angle between the axes.
            const Vector a = 1.0 / along.Norm() * along;
            TYVDynRigidBody *ground = scene.Rod(1.0, {}), *shaft = scene.Rod(1.0, 0.5 * a);
            ground->SetFixed(true);
            // The rotation goes through the shaft's own centre, so that stays in place while the
            // body's frame comes to stand askew to the joint's axis.
            shaft->RotateAroundAxis(0.5 * a.x, 0.5 * a.y, 0.5 * a.z, 1.0, 0.2, -0.5, 0.7);
            auto* joint = scene.Keep(scene.Factory()->CreateConstantVelocityJoint(ground, shaft));
            joint->SetAnchorPoint(0, 0, 0);
            joint->SetFirstAxisDirection(a.x, a.y, a.z);
            joint->SetSecondAxisDirection(a.x, a.y, a.z);
            scene.solver->AddJoint(joint);
            // A cross product with a is perpendicular to it, so the start has no turn about the
            // shaft itself: a = (1, 0, 0) gives (0, −3, 2). The velocity set below is that of a
            // centre circling the anchor, which itself stays at rest.
            const Vector turn = Cross(a, {1, 2, 3});
            scene.SetVelocity(shaft, 0.5 * Cross(turn, a), turn);
            for (int i = 0; i < 5; ++i) {
                scene.Run(0.05);
                Vector b, w;
                joint->GetSecondAxisDirection(b.x, b.y, b.z);
                shaft->GetAngularVelocity(w.x, w.y, w.z);
                // The sum of two unit vectors points midway between them. The joint lets the
                // shafts turn against each other just about lines across that direction, and as
                // the ground is fixed, this holds for the shaft's own angular velocity.
                const Vector middle = a + b;
                EXPECT_NEAR(w.x * middle.x + w.y * middle.y + w.z * middle.z, 0.0, 5e-3 * w.Norm())
                    << jointCoordinates << " along " << a.x << ' ' << a.y << ' ' << a.z;
            }
        }
    }
}

/// However long it swings, also in long steps: the turn that leads from one shaft to the other is across both.
TEST(ConstantVelocityJoint, LetsNoTwistAddUp) {
    for (const double side : {-1.0, 1.0}) {
        Scene scene({.gravity = {}, .step = 0.02});
        TYVDynRigidBody *ground = scene.Rod(1.0, {}), *shaft = scene.Rod(1.0, {0.5, 0, 0});
        ground->SetFixed(true);
        auto* joint = scene.Keep(scene.Factory()->CreateConstantVelocityJoint(ground, shaft));
        joint->SetAnchorPoint(0, 0, 0);
        joint->SetFirstAxisDirection(1, 0, 0);
        joint->SetSecondAxisDirection(1, 0, 0);
        scene.solver->AddJoint(joint);
        const Vector turn = {0, side, 2.0};
        scene.SetVelocity(shaft, 0.5 * Cross(turn, {1, 0, 0}), turn);
        TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(shaft));
        push->SetForce(0, 2, -1);
        scene.solver->AddForce(push);
        scene.Run(10.0);
        double r[3][3];
        shaft->GetRotationMatrix(r);
        // A turn that leads straight from x to the shaft has its axis n across x. As r[2][1] −
        // r[1][2] is 2 sin θ · n.x, equal entries mean that no twist about x has gathered in the
        // 500 steps.
        EXPECT_NEAR(r[2][1], r[1][2], 1e-4) << side;
    }
}

/// A shaft that nothing stops swings round through the place opposite to the other one, and keeps its energy there.
TEST(ConstantVelocityJoint, SwingsRightRound) {
    for (const bool jointCoordinates : {false, true}) {
        for (const double step : {1e-3, 2e-3}) {
            for (const Vector& spin : {Vector{0, 7, 2}, {0, -3, 6}, {0, 4, 5}}) {
                Scene scene({.gravity = {}, .step = step});
                if (jointCoordinates) scene.solver->EnableRRMode();
                TYVDynRigidBody *ground = scene.Rod(1.0, {}), *shaft = scene.Body(nullptr, 1.0, {0.3, 0.2, 0.1}, {});
                ground->SetFixed(true);
                shaft->SetAngularDamping(0.0);
                auto* joint = scene.Keep(scene.Factory()->CreateConstantVelocityJoint(ground, shaft));
                joint->SetAnchorPoint(0.3, 0.2, 0.1);
                joint->SetFirstAxisDirection(1, 0, 0);
                joint->SetSecondAxisDirection(1, 0, 0);
                scene.solver->AddJoint(joint);
                // The centre is at minus the anchor's coordinates from the anchor, so this
                // velocity leaves the anchor at rest. The spins have no part along x; at their
                // starting pace of 6.4 rad/s or more, half a turn takes less than 0.5 s of the
                // simulated second.
                scene.SetVelocity(shaft, Cross(spin, {-0.3, -0.2, -0.1}), spin);
                const double energy = scene.Energy(shaft);
                for (int i = 0; i < 10; ++i) {
                    scene.Run(0.1);
                    EXPECT_NEAR(scene.Energy(shaft), energy, 0.02 * energy) << jointCoordinates << ' ' << step;
                }
            }
        }
    }
}

}  // namespace
