/*
 * Builds shafts and rods held by CV and cone joints, lets them run and compares spins, leans,
 * places and energies with what geometry and mechanics demand. Several tests go through the shared
 * cases, which vary units, step and which body the joint takes first, so signs and axes have to
 * follow that order. Parts are placed in metres, while calls made straight on a joint take the
 * case's own units. Joints get their points, axes and angles before they are added to the solver,
 * except where a test changes them later on purpose.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "tests/Host/Joints/Machine.h"

// Joints that bend.

namespace {

constexpr Vector x = {1, 0, 0}, y = {0, 1, 0}, z = {0, 0, 1};

/// Two universal joints with equal bends, and the forks of the shaft between them in one plane.
TEST(DoubleCardan, TurnsTheSecondShaftEvenly) {
    const double angle = Degrees(25);
    for (const Case& c : cases) {
        Machine m(c);
        // Both bends are 25 degrees, so the last shaft stands at 50 degrees to the first. One bend
        // alone makes the shaft behind it run unevenly, here between 2 cos 25° = 1.81 and 2 / cos
        // 25° = 2.21 rad/s; the second bend undoes this.
        const Vector between = {std::cos(angle), std::sin(angle), 0},
                     last = {std::cos(2.0 * angle), std::sin(2.0 * angle), 0};
        TYVDynRigidBody *first = m.Part(1.0, -1.0 * x), *middle = m.Part(0.1, 0.5 * between),
                        *second = m.Part(1.0, between + last);
        m.Turn(m.Pivot(first, x), 2.0);
        m.Pivot(second, last);
        TYVDynCVJoint* joint =
            m.Keep(m.Factory()->CreateCVJoint(c.groundFirst ? first : second, c.groundFirst ? second : first));
        // The points go straight to the joint and so are scaled to the case's units. The fork lies
        // in the plane of the bends, square to the middle shaft.
        const Vector ends[] = {x, last}, points[] = {{}, c.metre * between}, fork = Cross(between, z);
        // When the ground comes second, the joint's first body is the far shaft, so its first
        // point and axis must be the far ones too.
        const int a = c.groundFirst ? 0 : 1, b = 1 - a;
        joint->SetFirstPoint(points[a].x, points[a].y, points[a].z);
        joint->SetSecondPoint(points[b].x, points[b].y, points[b].z);
        joint->SetReferenceBody(middle);
        joint->SetFirstAxis(ends[a].x, ends[a].y, ends[a].z, 0, 0, 1);
        // Both forks of the middle shaft get the same direction. A quarter turn between them would
        // make the unevenness of the two bends add up instead of cancelling.
        joint->SetThirdAxis(between.x, between.y, between.z, fork.x, fork.y, fork.z);
        joint->SetFourthAxis(between.x, between.y, between.z, fork.x, fork.y, fork.z);
        joint->SetSecondAxis(ends[b].x, ends[b].y, ends[b].z, 0, 0, 1);
        m.solver->AddJoint(joint);
        // The unevenness depends on the angle of the shaft, so the spin is read at 20 places, 0.2
        // rad apart.
        for (int i = 0; i < 20; ++i) {
            m.Run(0.1);
            EXPECT_NEAR(m.Spin(second, last), 2.0, 0.1 * c.step);
        }
        m.solver->RemoveJoint(joint);
        m.Run(0.1);
    }
}

TEST(DoubleCardan, HoldsNothingWithoutABodyBetween) {
    for (const bool jointCoordinates : {false, true}) {
        Scene scene;
        if (jointCoordinates) scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {0, 0, 0}), *shaft = scene.Rod(1.0, {1, 0, 0});
        ground->SetFixed(true);
        TYVDynCVJoint* joint = scene.Keep(scene.Factory()->CreateCVJoint(ground, shaft));
        scene.solver->AddJoint(joint);
        // Neither null nor one of the joint's own two bodies can serve as the shaft between.
        for (TYVDynRigidBody* between : {static_cast<TYVDynRigidBody*>(nullptr), ground}) {
            joint->SetReferenceBody(between);
            // The shaft starts each round from rest, so the second round cannot pass on the speed
            // gained in the first.
            scene.SetVelocity(shaft, {});
            scene.Run(0.1);
            // Free fall gives 0.981 m/s after 0.1 s; a joint that held the shaft would keep it
            // well below 0.9.
            EXPECT_LT(scene.Velocity(shaft).z, -0.9);
        }
    }
}

/// The gap is in one of its joints, the tilt in another.
TEST(DoubleCardan, TellsOffsetAndTurnApart) {
    for (const double gap : {0.0, 1e-7}) {
        Scene scene;
        scene.solver->EnableRRMode();
        TYVDynRigidBody *a = scene.Rod(1.0, {}), *between = scene.Rod(1.0, {0.3, 0, 0}),
                        *b = scene.Rod(1.0, {0.6, 0, 0});
        TYVDynCVJoint* joint = scene.Keep(scene.Factory()->CreateCVJoint(a, b));
        joint->SetReferenceBody(between);
        joint->SetFirstPoint(0.2, 0, 0);
        joint->SetSecondPoint(0.4, 0, 0);
        joint->SetFirstAxis(1, 0, 0, 0, 1, 0);
        joint->SetThirdAxis(1, 0, 0, 0, 0, 1);
        joint->SetFourthAxis(1, 0, 0, 0, 0, 1);
        joint->SetSecondAxis(1, 0, 0, 0, 1, 0);
        scene.solver->AddJoint(joint);
        // All three are fixed, so that the step cannot close the errors before they are read.
        for (TYVDynRigidBody* body : {a, between, b})
            body->SetFixed(true);
        // The moves come after the joint has been set up on straight shafts. This one opens a gap
        // at the first point. The next turns b about a line through the second point, which twists
        // that joint by 0.1 without any offset.
        a->SetPosition(-gap, 0, 0);
        b->RotateAroundAxis(0.4, 0, 0, 0.1, 1, 0, 0);
        scene.solver->Simulate();
        double linear, angular;
        scene.solver->GetMaxJointErrors(linear, angular);
        // A gap of 1e-7 has to show beside an angle whose number is a million times larger, so
        // neither may leak into the other.
        EXPECT_NEAR(linear, gap, 1e-9);
        EXPECT_NEAR(angular, 0.1, 1e-3);
    }
}

/// A rod of 1 m on the tip of a cone that opens upwards.
TYVDynRigidBody* StandInCone(Machine& m, double firstAngle, double secondAngle) {
    TYVDynRigidBody* rod = m.Part(1.0, 0.5 * z);
    TYVDynConeJoint* joint = m.Carry(&TYVDynFactory::CreateConeJoint, rod);
    // The rod's centre is half its length above the origin, so this is its lower end. Zero is the
    // same in all units and needs no scaling.
    joint->SetAnchorPoint(0, 0, 0);
    joint->SetConeAxis(0, 0, 1);
    joint->SetConeAngles(firstAngle, secondAngle);
    m.solver->AddJoint(joint);
    return rod;
}

/// A rod that stands on its cone's tip leans over until it lies on the cone.
TEST(Cone, LeansAsFarAsItsAngles) {
    struct Row {
        double angles[2];
        Vector push;
        double lean;
    };
    // The first angle bounds the lean along x, the second the lean along y. Where the first is
    // zero, the sideways part of the push must come to nothing; where both are, the rod stays
    // upright in spite of it.
    for (const auto& [angles, push, lean] :
         {Row{{0.5, 0.3}, x, 0.5}, Row{{0.5, 0.3}, y, 0.3}, Row{{0.4, 0.4}, {1, 1, 0}, 0.4},
          Row{{0.0, 0.3}, {0.3, 1, 0}, 0.3}, Row{{0, 0}, x, 0}}) {
        for (const Case& c : cases) {
            Machine m(c, {0, 0, -9.81});
            TYVDynRigidBody* rod = StandInCone(m, angles[0], angles[1]);
            // This spin moves a centre 0.5 above the tip at just 0.5 * push, so velocity and spin
            // agree and the tip starts at rest.
            const Vector spin = Cross(z, push);
            m.SetVelocity(rod, 0.5 * push, spin);
            m.Run(4.0);
            // The centre's height is 0.5 times the cosine of the lean. Rounding may lift the ratio
            // a little above 1, where acos would give NaN, hence the min.
            EXPECT_NEAR(std::acos(std::min(m.Position(rod).z / 0.5, 1.0)), lean, 2e-3)
                << angles[0] << ", " << angles[1] << " pushed along " << push.x << ", " << push.y;
            // The centre stays half a metre from the origin as long as the tip keeps to its
            // anchor.
            EXPECT_NEAR(m.Position(rod).Norm(), 0.5, 1e-6);
        }
    }
}

/// Nothing rubs there: a rod that lies on the edge goes on around the cone.
TEST(Cone, LetsARodGlideAlongItsEdge) {
    constexpr double lean = 0.5, speed = 1.0;
    for (const Case& c : cases) {
        Machine m(c, {0, 0, -9.81});
        TYVDynRigidBody* rod = StandInCone(m, lean, lean);
        rod->RotateAroundAxis(0, 0, 0, lean, 0, 1, 0);
        const Vector along = {std::sin(lean), 0, std::cos(lean)};
        // Square to the rod, so the rod does not turn about its own length. The centre sets out
        // along y at 0.5 m/s, which is along the edge.
        const Vector spin = speed * Vector{-std::cos(lean), 0, std::sin(lean)};
        m.SetVelocity(rod, Cross(spin, 0.5 * along), spin);
        // On the edge the centre keeps its height of 0.5 cos 0.5 = 0.439 m. Its potential energy
        // of about 4.3 J is taken off, since changes in the motion would hardly show beside it.
        const double height = 9.81 * 0.5 * std::cos(lean), energy = m.Energy(rod) - height;
        m.Run(2.0);
        EXPECT_GT(m.Energy(rod) - height, 0.92 * energy);
        EXPECT_LT(m.Energy(rod) - height, 1.01 * energy);
    }
}

/// It hardly matters how far around it goes in a step.
TEST(Cone, LetsARodGlideInLongSteps) {
    constexpr double lean = 0.5;
    for (const bool inJointCoordinates : {false, true}) {
        // At 5 rad/s a step of 0.02 takes the rod 0.1 / sin 0.5 = 0.21 rad around the cone. There
        // is no gravity here, so the energy is that of the motion alone.
        for (const auto& [step, speed] : {std::pair{0.01, 1.0}, {0.01, 5.0}, {0.02, 1.0}, {0.02, 5.0}}) {
            Machine m({.inJointCoordinates = inJointCoordinates, .step = step}, {});
            TYVDynRigidBody* rod = StandInCone(m, lean, lean);
            rod->RotateAroundAxis(0, 0, 0, lean, 0, 1, 0);
            const Vector along = {std::sin(lean), 0, std::cos(lean)};
            const Vector spin = speed * Vector{-std::cos(lean), 0, std::sin(lean)};
            m.SetVelocity(rod, Cross(spin, 0.5 * along), spin);
            const double energy = m.Energy(rod);
            // The faster the rod, the shorter the run, so each one covers the same way: 2 rad of
            // turning, or about 4.2 rad around the cone.
            m.Run(2.0 / speed);
            EXPECT_NEAR(m.Energy(rod), energy, 0.1 * energy) << "speed " << speed;
        }
    }
}

/// However fast it is and however long the steps are, a rod never leaves its cone.
TEST(Cone, HoldsAFastRodAtItsEdge) {
    constexpr double angles[] = {0.8, 0.3};
    for (const double step : {0.001, 0.02}) {
        for (const double speed : {5.0, 20.0}) {
            for (const bool groundFirst : {true, false}) {
                // At 20 rad/s a step of 0.02 turns the rod by 0.4 rad, more than the whole narrow
                // angle of 0.3, so it can reach the edge and pass it within one step.
                Machine m({.inJointCoordinates = true, .groundFirst = groundFirst, .step = step}, {0, 0, -9.81});
                TYVDynRigidBody* rod = StandInCone(m, angles[0], angles[1]);
                const Vector spin = speed * Vector{0.6, 0.8, 0.1};
                m.SetVelocity(rod, Cross(spin, 0.5 * z), spin);
                for (int i = 0; i < 50; ++i) {
                    m.Run(step);
                    // Where the ground's axis leans as the rod sees it, when the cone is the rod's.
                    double r[3][3];
                    rod->GetRotationMatrix(r);
                    const Vector lean = groundFirst ? Vector{r[0][2], r[1][2], 0} : Vector{r[2][0], r[2][1], 0};
                    // The length of lean is the sine of the angle between the axes; atan2 gives
                    // the angle itself, even beyond a right angle. The quotient stretches lean to
                    // that angle, and 1e-9 avoids 0 / 0 for an upright rod.
                    const double swing = std::atan2(lean.Norm(), r[2][2]) / std::max(lean.Norm(), 1e-9);
                    // The edge is an ellipse in angles: 0.3 rad along y gives 1, while 0.3 rad
                    // along x gives only 0.375.
                    ASSERT_LT(std::hypot(swing * lean.x / angles[0], swing * lean.y / angles[1]), 1.0 + 1e-6)
                        << "speed " << speed << " after " << m.solver->GetTime();
                }
            }
        }
    }
}

/// Rods on narrow and wide cones, one after the other or in a ring: they fall, whip about and press each other against
/// the edges. Nothing there may add to their energy.
TEST(Cone, EdgesDriveNobody) {
    for (unsigned seed = 0; seed < 60; ++seed) {
        for (const bool inJointCoordinates : {false, true}) {
            // Seeded afresh for either mode, so that both get the same mechanism.
            std::mt19937 random(seed);
            const auto draw = [&](double from, double to) {
                return std::uniform_real_distribution<double>(from, to)(random);
            };
            const auto drawPoint = [&] {
                const double first = draw(-0.7, 0.7), second = draw(-0.7, 0.7);
                return Vector{first, second, draw(-0.7, 0.7)};
            };
            // In the default mode energy comes and goes with the length of the steps.
            Scene scene({.step = inJointCoordinates ? 0.01 : 0.002});
            if (inJointCoordinates) scene.solver->EnableRRMode();
            std::vector<TYVDynRigidBody*> rods = {scene.Rod(1.0, {})};
            rods[0]->SetFixed(true);
            const int nbRods = 1 + static_cast<int>(seed % 5);
            double weight = 0.0;
            for (int i = 0; i < nbRods; ++i) {
                rods.push_back(scene.Rod(std::pow(10.0, draw(-1, 1)), drawPoint()));
                weight += 9.81 * scene.Mass(rods.back());
            }
            // Odd seeds with at least three moving rods end at the fixed rod again and so close a
            // ring. Seed 7 has 1 + 7 % 5 = 3 moving rods and then four cones.
            if (seed % 2 == 1 && nbRods > 2) rods.push_back(rods[0]);
            for (std::size_t i = 1; i < rods.size(); ++i) {
                TYVDynConeJoint* cone = scene.Keep(scene.Factory()->CreateConeJoint(rods[i - 1], rods[i]));
                const Vector anchor = drawPoint(), axis = drawPoint();
                cone->SetAnchorPoint(anchor.x, anchor.y, anchor.z);
                cone->SetConeAxis(axis.x, axis.y, axis.z);
                cone->SetConeAngles(draw(0.02, 1), draw(0.02, 1));
                scene.solver->AddJoint(cone);
            }
            double least = HUGE_VAL;
            for (int i = 0; i < 30; ++i) {
                scene.Run(0.05);
                double energy = 0.0;
                // Starting at 1 leaves out the fixed rod, and stopping at nbRods leaves out its
                // second entry in a ring.
                for (int k = 1; k <= nbRods; ++k)
                    energy += scene.Energy(rods[static_cast<std::size_t>(k)]);
                // Edges may take energy away, so the measure is the lowest value so far: a gain
                // after such a loss would stay hidden below the starting value. The margin of 0.05
                // * weight is what it takes to lift all rods by 5 cm.
                least = std::min(least, energy);
                ASSERT_LT(energy, least + 0.05 * weight) << "seed " << seed << " at " << scene.solver->GetTime()
                                                         << (inJointCoordinates ? ", in joint coordinates" : "");
            }
        }
    }
}

TEST(Cone, TwistsBetweenItsStops) {
    for (const double restitution : {0.0, 1.0}) {
        for (const Case& c : cases) {
            Machine m(c);
            TYVDynRigidBody* arm = m.Part(1.0, {0.5, 0, 0});
            TYVDynConeJoint* joint = m.Carry(&TYVDynFactory::CreateConeJoint, arm);
            joint->SetAnchorPoint(0, 0, 0);
            joint->SetConeAxis(1, 0, 0);
            joint->SetFirstLimit(-0.4, restitution);
            joint->SetSecondLimit(0.4, restitution);
            m.solver->AddJoint(joint);
            m.SetVelocity(arm, {}, {2, 0, 0});
            // At 2 rad/s the arm meets the stop at 0.4 after 0.2 s. With a restitution of 1 it is
            // back at 0.2 rad when the run ends, far from the other stop; with 0 it stands still.
            m.Run(0.3);
            EXPECT_NEAR(m.Spin(arm, x), -2.0 * restitution, 1e-6);
            // The motor is to turn the arm by about 1.5 rad, far past either stop, so both have to
            // go first.
            joint->RemoveFirstLimit();
            joint->RemoveSecondLimit();
            // The motor's speed is that of the second body against the first, so its sign turns
            // when the ground is second. The torque of 100 N m is scaled to the case's units.
            const double way = c.groundFirst ? 1.0 : -1.0;
            joint->SetThirdMotor(way * 3.0, 100.0 * c.kilogram * c.metre * c.metre);
            m.Run(0.5);
            EXPECT_NEAR(m.Spin(arm, x), 3.0, 1e-6);
        }
    }
}

/// The host locks a swing while the arm is under way.
TEST(Cone, HoldsWhatIsLockedLater) {
    for (const Case& c : cases) {
        Machine m(c);
        TYVDynRigidBody* arm = m.Part(1.0, 0.5 * z);
        TYVDynConeJoint* joint = m.Carry(&TYVDynFactory::CreateConeJoint, arm);
        joint->SetAnchorPoint(0, 0, 0);
        joint->SetConeAxis(0, 0, 1);
        m.solver->AddJoint(joint);
        // The arm runs with no angles set at first, so that the lock comes to a joint already in
        // use.
        m.Run(0.1);
        joint->SetConeAngles(0.0, 0.0);
        m.SetVelocity(arm, {0.5, 0, 0}, {0, 1, 0});
        m.Run(0.5);
        EXPECT_NEAR(m.Position(arm).x, 0.0, 1e-6);
        joint->SetConeAngles(1.0, 1.0);
        // Pushed once more, since the lock has taken the first push. In 0.5 s at 1 rad/s the arm
        // leans by 0.5 rad, well within the new angles, and its centre gets to 0.5 sin 0.5 = 0.24
        // m.
        m.SetVelocity(arm, {0.5, 0, 0}, {0, 1, 0});
        m.Run(0.5);
        EXPECT_NEAR(m.Position(arm).x, 0.5 * std::sin(0.5), 2e-3);
    }
}

}  // namespace
