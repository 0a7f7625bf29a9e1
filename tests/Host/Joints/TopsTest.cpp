/*
 * Spins bodies at 200 to 300 rad/s in joints and compares their motion with closed formulas for
 * gyroscopes, or with the energy and momentum they began with. The tests share one table of cases
 * that varies the step, the units, the order of the two joined bodies and the kind of coordinates.
 * A test builds its scene from a case, joins the rotors, gives them velocities that fit the joints
 * and then steps the solver. Lengths and forces handed straight to the library are scaled by the
 * case's units, while the scene's own helpers take and return metres.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "tests/Host/Joints/Machine.h"

// Fast rotors in ball joints, gimbals and universal joints answer a push at right angles to it.

namespace {

const std::vector<Case> someCases = [] {
    std::vector<Case> all;
    for (const bool inJointCoordinates : {false, true}) {
        // Five settings in two modes make ten cases. The first element has to name its type,
        // because bare braces alone give the loop nothing to deduce the list's type from.
        for (const Case& c : {Case{.step = 1e-4},
                              {.step = 1e-3},
                              {.groundFirst = false, .metre = 1000.0},
                              {.scaleDistance = 10.0, .step = 0.01},
                              {.groundFirst = false, .step = 0.01}}) {
            all.push_back(c);
            all.back().inJointCoordinates = inJointCoordinates;
        }
    }
    return all;
}();

struct Rotors : Machine {
    using Machine::Machine;

    // The formulas know no losses, so damping about the axes is zero, and the body must not fall
    // asleep while it moves slowly.
    TYVDynRigidBody* Rotor(const Vector& moments, const Vector& at) {
        TYVDynRigidBody* rotor = Body(nullptr, 1.0, moments, at);
        rotor->SetAutoSleep(false);
        rotor->SetAngularDamping(0.0);
        return rotor;
    }
    /// One step of a method of first order is all that it is off.
    double GetTolerance() const { return 1e-3 + (testCase.inJointCoordinates ? 0.0 : 2.0 * testCase.step); }
};

/// Let go level, it dips as deep as its spin lets it, rises to its old height, and so on.
TEST(Tops, NutateAsDeepAsTheirSpinLetsThem) {
    // The mass is 1, so the moment about the pivot is 0.0012 + 0.1 * 0.1 = 0.0112.
    constexpr double arm = 0.1, spin = 200.0, along = 2e-3, across = 1.2e-3, aboutPivot = across + arm * arm;
    // With u the sine of the dip, no momentum about the vertical and the energy kept give k * u =
    // 1 - u * u. Here k is 7.28, so u is 0.135 and the top dips by 13.5 mm.
    constexpr double k = along * along * spin * spin / (2.0 * aboutPivot * 9.81 * arm);
    const double depth = arm * (std::sqrt(k * k + 4.0) - k) / 2.0;
    for (const Case& c : someCases) {
        Rotors scene(c, {0, 0, -9.81});
        TYVDynRigidBody* top = scene.Rotor({along, across, across}, {arm, 0, 0});
        auto* joint = scene.Keep(c.groundFirst ? scene.Factory()->CreatePointToPointJoint(scene.ground, top)
                                               : scene.Factory()->CreatePointToPointJoint(top, scene.ground));
        joint->SetAnchorPoint(0, 0, 0);
        scene.solver->AddJoint(joint);
        scene.SetVelocity(top, {}, {spin, 0, 0});
        const double energy = scene.Energy(top);
        double lowest = 0.0, highest = -arm;
        while (scene.solver->GetTime() < 2.0) {
            // A step that fails ends the test at once, so the loop can't run on with a clock that
            // stands still.
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
            const double z = scene.Position(top).z;
            lowest = std::min(lowest, z);
            // The start is level too, so the height counts only after the first second, when the
            // top has to have climbed back by itself.
            if (scene.solver->GetTime() > 1.0) highest = std::max(highest, z);
            EXPECT_NEAR(scene.Energy(top), energy, 1e-3 * energy) << c;
        }
        // The tolerance is a share of the depth: 0.021 for steps of 0.01 outside joint
        // coordinates, 0.001 within them.
        EXPECT_NEAR(-lowest, depth, scene.GetTolerance() * depth) << c;
        EXPECT_NEAR(highest, 0.0, 0.02 * depth) << c;
    }
}

/// The rotor stands in a ring, and the ring in a fork that turns about z. A load that would tilt the ring turns the
/// fork instead.
TEST(Tops, PrecessInTheirGimbals) {
    constexpr double spin = 300.0, along = 2e-3, load = 0.6;
    // This is 0.6 / (0.002 * 300) = 1 rad/s. The run lasts one second, so the same number also
    // serves below as the angle that is reached.
    const double precession = load / (along * spin);
    for (const Case& c : someCases) {
        Rotors scene(c);
        TYVDynRigidBody *fork = scene.Rotor({1e-4, 1e-4, 1e-4}, {}), *ring = scene.Rotor({1e-4, 1e-4, 1e-4}, {}),
                        *rotor = scene.Rotor({along, 1.1e-3, 1.1e-3}, {});
        const auto hinge = [&](TYVDynRigidBody* a, TYVDynRigidBody* b, const Vector& axis) {
            c.groundFirst ? scene.Hinge(a, b, {}, axis) : scene.Hinge(b, a, {}, axis);
        };
        hinge(scene.ground, fork, {0, 0, 1});
        hinge(fork, ring, {0, 1, 0});
        hinge(ring, rotor, {1, 0, 0});
        TYVDynForce* weight = scene.Keep(scene.Factory()->CreateForce(rotor));
        weight->SetApplicationPoint(0.1 * c.metre, 0, 0);
        // The torque of 0.6 N m is a force of 6 N at an arm of 0.1 m, and a force scales with the
        // units of both length and mass.
        weight->SetForce(0, 0, -load / 0.1 * c.metre * c.kilogram);
        scene.solver->AddForce(weight);
        // The parts start with the steady precession already in them. From a standstill the rotor
        // would nod about it, and the ring would not stay level.
        for (TYVDynRigidBody* body : {fork, ring})
            scene.SetVelocity(body, {}, {0, 0, precession});
        scene.SetVelocity(rotor, {}, {spin, 0, precession});
        scene.Run(1.0);
        double r[3][3];
        ring->GetRotationMatrix(r);
        EXPECT_NEAR(std::atan2(r[1][0], r[0][0]), precession, scene.GetTolerance()) << c;
        EXPECT_NEAR(r[2][0], 0.0, scene.GetTolerance()) << c;
    }
}

/// Upright on a universal joint, on a shaft that turns with it, it sways after a push as if the joint were a ball.
TEST(Tops, StandOnAUniversalJoint) {
    constexpr double height = 0.05, spin = 200.0, along = 2e-3, across = 1.2e-3, push = 0.1;
    constexpr double aboutPivot = across + height * height;
    // Small sways are the sum of two circular motions, whose rates solve I * w * w - L * w + m * g
    // * h = 0. This is the difference of the two roots, about 106 rad/s; a real root means that
    // the top is fast enough to stand.
    const double whirl = std::sqrt(std::pow(along * spin, 2) - 4.0 * aboutPivot * 9.81 * height) / aboutPivot;
    for (const Case& c : someCases) {
        Rotors scene(c, {0, 0, -9.81});
        TYVDynRigidBody *shaft = scene.Rotor({1e-3, 1e-3, 1e-3}, {}),
                        *top = scene.Rotor({across, across, along}, {0, 0, height});
        scene.Hinge(scene.ground, shaft, {}, {0, 0, 1});
        TYVDynUniversalJoint* joint = scene.Keep(scene.Factory()->CreateUniversalJoint(shaft, top));
        joint->SetAnchorPoint(0, 0, 0);
        joint->SetFirstAxis(1, 0, 0);
        joint->SetSecondAxis(0, 1, 0);
        scene.solver->AddJoint(joint);
        scene.SetVelocity(shaft, {}, {0, 0, spin});
        // The centre moves at push * height because the top turns about the joint at the origin.
        // The shaft has the same spin, so the joint isn't twisted at the start.
        scene.SetVelocity(top, {push * height, 0, 0}, {0, push, spin});
        double farthest = 0.0;
        while (scene.solver->GetTime() < 2.0) {
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
            const Vector p = scene.Position(top);
            farthest = std::max(farthest, std::hypot(p.x, p.y));
        }
        // The two circles have a radius of push / whirl each, as an angle, and add up when they
        // are opposite: about 0.095 mm at the centre of the top.
        EXPECT_NEAR(farthest, 2.0 * push / whirl * height, 0.1 * height * push / whirl) << c;
    }
}

/// A satellite with a fast wheel in it tumbles freely.
TEST(Tops, KeepTheMomentumOfWhatCarriesThem) {
    for (const Case& c : someCases) {
        Rotors scene(c);
        TYVDynRigidBody *hull = scene.Body(nullptr, 10.0, {1, 1.5, 2}, {}),
                        *wheel = scene.Rotor({2e-2, 1.1e-2, 1.1e-2}, {0.3, 0, 0});
        hull->SetAutoSleep(false);
        for (TYVDynRigidBody* body : {hull, wheel}) {
            // The wheel's motion leaves the pair with some momentum, so it drifts, and linear
            // damping would cost energy as well.
            body->SetLinearDamping(0.0);
            body->SetAngularDamping(0.0);
        }
        c.groundFirst ? scene.Hinge(hull, wheel, {0.3, 0, 0}, {1, 0, 0})
                      : scene.Hinge(wheel, hull, {0.3, 0, 0}, {1, 0, 0});
        scene.SetVelocity(hull, {}, {0, 1, 0.2});
        // The wheel's centre moves as a point of the hull would: (0, 1, 0.2) x (0.3, 0, 0) = (0,
        // 0.06, -0.3). Its spin differs from the hull's only about the hinge.
        scene.SetVelocity(wheel, {0, 0.06, -0.3}, {300, 1, 0.2});
        const auto measure = [&] { return scene.AngularMomentum(hull) + scene.AngularMomentum(wheel); };
        const Vector momentum = measure();
        const double energy = scene.Energy(hull) + scene.Energy(wheel);
        scene.Run(5.0);
        // The norm of the difference also catches a momentum that keeps its size but changes its
        // direction.
        EXPECT_LT((measure() - momentum).Norm(), 1e-3 * momentum.Norm()) << c;
        EXPECT_NEAR(scene.Energy(hull) + scene.Energy(wheel), energy, 1e-4 * energy) << c;
    }
}

}  // namespace
