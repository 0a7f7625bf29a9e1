/*
 * Compares beams, bushings and springs on joints with formulas of statics and vibration, and where
 * there is no formula, with the energy at the start or with a run in shorter steps. Scene helpers
 * take and give metres and kilograms and convert them, while the setters of a beam take host
 * units, so tests with other units scale those values themselves. EnableRRMode switches from the
 * default mode to joint coordinates, and many tests run in both. Damping and sleep are switched
 * off where they would hide a gain of energy or stop a slow motion.
 */
#include <gtest/gtest.h>

#include <functional>

#include "tests/Host/Scene.h"

// Beams and springs on degrees of freedom against the handbook, made as (A, B) and as (B, A), for hosts of different
// units.

namespace {

// One way to set up the same experiment. wallFirst makes the wall body A of the beam; results in
// metres must not depend on it, nor on the units.
struct Case {
    bool wallFirst = true;
    // How many host units make a metre or a kilogram: 1000 and 1e-3 stand for a host that counts
    // in millimetres and tonnes.
    double metre = 1.0, kilogram = 1.0;  // host units
    double step = 0.001;
};

const std::vector<Case> cases = {{},
                                 {.wallFirst = false},
                                 {.metre = 1000.0},
                                 {.wallFirst = false, .metre = 1000.0, .kilogram = 1e-3},
                                 {.step = 0.01},
                                 {.wallFirst = false, .metre = 1000.0, .step = 0.02}};

// Young's modulus in N/m²; multiplied by kilogram / metre it is in host units.
constexpr double steel = 2.1e11;

/// A weight on a steel rod, 1 m long and 20 mm thick, that sticks out of a wall.
struct Cantilever {
    Cantilever(const Case& c, double dampingRatio, double mass = 1.0)
        : scene({.step = c.step, .metre = c.metre, .kilogram = c.kilogram}) {
        // Positions given to the scene are in metres whatever the host's units are, so the wall is
        // at 0 and the weight at 1 in each case.
        wall = scene.Rod(1.0, {});
        wall->SetFixed(true);
        weight = scene.Ball(0.05, mass, {1, 0, 0});
        // Left to itself, a slow weight might be put to sleep before it has reached its place, and
        // a swinging one at a turning point.
        weight->SetAutoSleep(false);
        weight->SetAngularDamping(0.0);
        TYVDynRigidBody *a = c.wallFirst ? wall : weight, *b = c.wallFirst ? weight : wall;
        beam = scene.Keep(scene.Factory()->CreateBeam(a, b));
        // Its x axis runs from A to B.
        if (!c.wallFirst) {
            // A half turn, which points the x axis the other way. It is needed when the weight is
            // A, for then the way from A to B runs towards the wall.
            const double turned[] = {0, 0, 1, 0};
            beam->SetFrameAOrientation(turned);
            beam->SetFrameBOrientation(turned);
        }
        // The length at rest equals the distance of the two bodies, so the rod starts without
        // tension.
        beam->SetLength(c.metre);
        TYVDynBeamSectionCircular* section = scene.Keep(scene.Factory()->CreateBeamSectionCircular());
        section->SetRadius(0.01 * c.metre);
        // The modulus is force per area, hence mass unit over length unit: for millimetres and
        // tonnes 2.1e11 * 1e-3 / 1000 = 2.1e5.
        EXPECT_EQ(beam->SetSection(section, steel * c.kilogram / c.metre, 0.3, dampingRatio), TYVDynSuccess);
        scene.solver->AddSpring(beam);
    }

    // Pi r^4 / 4 for r = 0.01 m, about 7.85e-9 m^4.
    static constexpr double secondMoment = std::numbers::pi * 1e-8 / 4.0;
    Scene scene;
    TYVDynRigidBody *wall, *weight;
    TYVDynBeam* beam;
};

/// A straight beam along x with such a bending stiffness E I.
void TieByBeam(Scene& scene, TYVDynRigidBody* a, TYVDynRigidBody* b, double from, double to, double stiffness) {
    // Values go to the beam as they are, without conversion, so this suits scenes whose unit is
    // the metre.
    TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(a, b));
    beam->SetPointA(from, 0, 0);
    beam->SetPointB(to, 0, 0);
    // Both ends are given along the same x axis and the length is their distance, so the beam
    // starts unstrained; to must lie beyond from.
    beam->SetLength(to - from);
    // The modulus is divided out here and multiplied in again by the beam: for 1000 N m² the
    // moment is 4.76e-9 m^4.
    const double moment = stiffness / steel;
    // The first value belongs to the twist about x. At a hundred times the others it makes
    // twisting stiff beside bending.
    const double moments[] = {100 * moment, moment, moment};
    beam->SetSectionProperties(1e-4, steel, 0.3, moments, 0.3);
    scene.solver->AddSpring(beam);
}

void TieByBushing(Scene& scene, TYVDynRigidBody* a, TYVDynRigidBody* b, double at) {
    constexpr double stiffness = 2e5, damping = 1e3;
    TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(a, b));
    bushing->SetFramesPosition(at, 0, 0);
    double values[6];
    // Both sets have the same pattern: three values along the axes, then three about them at a
    // tenth. The comparison below picks the setter and relies on the two constants being
    // different.
    for (const double value : {stiffness, damping}) {
        for (int i = 0; i < 6; ++i)
            values[i] = i < 3 ? value : 0.1 * value;
        value == stiffness ? bushing->SetStiffnessValues(values) : bushing->SetDampingValues(values);
    }
    scene.solver->AddSpring(bushing);
}

}  // namespace

TEST(Beam, BendsAsTheHandbookSays) {
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << c.wallFirst << " metre " << c.metre << " step " << c.step);
        Cantilever cantilever(c, 0.2);
        // Long enough for a damping ratio of 0.2 to bring the swing to rest, as the speed below
        // confirms.
        cantilever.scene.Run(2.0);
        // F L³ / (3 E I) with F = 9.81 N and L = 1 m, which is 1.98 mm.
        const double expected = 9.81 / (3.0 * steel * Cantilever::secondMoment);
        EXPECT_NEAR(cantilever.scene.Position(cantilever.weight).z, -expected, 0.002 * expected);
        EXPECT_LT(cantilever.scene.Velocity(cantilever.weight).Norm(), 1e-5);
        double onA[6], onB[6];
        cantilever.beam->GetForces(onA, onB);
        // Forces come back in host units, of which this many make a newton; moments take another
        // factor of metre.
        const double newton = c.kilogram * c.metre;
        // Three forces, then three moments. The wall's set is the first or the second one,
        // depending on which body it was made as.
        const double* onWall = c.wallFirst ? onA : onB;
        // The weight pulls the wall down, and its lever of 1 m along x turns that into a moment of
        // +9.81 about y.
        EXPECT_NEAR(onWall[2] / newton, -9.81, 1e-3);
        EXPECT_NEAR(onWall[4] / (newton * c.metre), 9.81, 0.01) << "the weight bends the rod at the wall";
    }
}

/// The solver learns the length of its steps with the first one.
TEST(Beam, MovesAlikeWhenItsMechanismHasBeenLookedAtBefore) {
    Vector ends[2];
    for (const bool isAsked : {false, true}) {
        Cantilever cantilever({.step = 0.001}, 0.0);
        double stiffness[36] = {};
        // Index 7 * i walks down the diagonal of a 6 by 6 matrix: three stiffnesses along the
        // axes, then three about them.
        for (int i = 0; i < 6; ++i)
            stiffness[7 * i] = i < 3 ? 1e4 : 10.0;
        cantilever.beam->SetStiffnessMatrix(stiffness);
        cantilever.scene.solver->EnableRRMode();
        // Asks about the mechanism before the first step. What is set up for the answer must not
        // spoil the steps that follow.
        if (isAsked) cantilever.scene.solver->GetModelDofInfo();
        cantilever.scene.Run(0.5);
        ends[isAsked] = cantilever.scene.Position(cantilever.weight);
    }
    // Equal to the last bit, not just near: the question must leave no trace in the motion.
    EXPECT_EQ((ends[0] - ends[1]).Norm(), 0.0);
}

TEST(Beam, SwingsWithItsOwnFrequencyAndKeepsItsEnergy) {
    for (const bool wallFirst : {true, false}) {
        Cantilever cantilever({.wallFirst = wallFirst, .step = 0.002}, 0.0);
        Scene& scene = cantilever.scene;
        // The height at which the weight would rest. It starts at zero, so it swings about this by
        // just as much.
        const double rest = -9.81 / (3.0 * steel * Cantilever::secondMoment);
        int nbCrossings = 0;
        double first = 0.0, last = 0.0, lowest = 0.0, before = scene.Position(cantilever.weight).z - rest;
        for (int i = 1; i <= 5000; ++i) {
            scene.Run(0.002);
            const double now = scene.Position(cantilever.weight).z - rest;
            if (now < 0.0 && before >= 0.0) {
                // The crossing lies between two steps and is found on the straight line through
                // them. With before = 1 and now = -3 it was three quarters of a step ago.
                last = 0.002 * (i - now / (now - before));
                if (nbCrossings++ == 0) first = last;
            }
            // The last second of ten, when lost or gained energy has had time to add up.
            if (i > 4500) lowest = std::min(lowest, now);
            before = now;
        }
        // The root of stiffness over mass for 1 kg at the tip, about 70 radians a second.
        const double frequency = std::sqrt(3.0 * steel * Cantilever::secondMoment);
        // One crossing more than there are periods between the first and the last.
        EXPECT_NEAR((nbCrossings - 1) * 2.0 * std::numbers::pi / (last - first), frequency, 0.005 * frequency);
        // The lowest point lies as far below the rest as the start was above it. rest is negative,
        // hence the sign of the bound.
        EXPECT_NEAR(lowest, rest, -0.05 * rest);
    }
}

/// A steel rod, 2 m long and 20 mm thick, made of ten beams with its mass between them.
TEST(Beam, TenInARowSwingLikeALongOneAndKeepTheirEnergy) {
    constexpr double length = 2.0, part = length / 10.0, density = 7850.0;
    // Area in m² for a radius of 10 mm, and the mass of one of the ten parts.
    constexpr double area = std::numbers::pi * 1e-4, mass = density * area * part;
    const double frequency =
        std::pow(1.8751 / length, 2) * std::sqrt(steel * Cantilever::secondMoment / (density * area));
    for (const bool inJointCoordinates : {false, true}) {
        for (const Case& c : cases) {
            SCOPED_TRACE(testing::Message() << inJointCoordinates << c.wallFirst << " step " << c.step);
            Scene scene({.gravity = {}, .step = c.step, .metre = c.metre, .kilogram = c.kilogram});
            scene.solver->SetMaxTimeStep(c.step);
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody* last = scene.Rod(1.0, {});
            last->SetFixed(true);
            for (int i = 1; i <= 10; ++i) {
                // A body stands for half a part on either side of it; the last has a part on one
                // side only and so half the mass.
                const double m = i < 10 ? mass : 0.5 * mass, across = m * part * part / 12.0, x = i * part;
                TYVDynRigidBody* next = scene.Body(nullptr, m, {5e-5 * m, across, across}, {x, 0, 0});
                next->SetAutoSleep(false);
                next->SetLinearDamping(0.0);
                next->SetAngularDamping(0.0);
                // About the first mode.
                scene.SetVelocity(next, {0, 0, 0.05 * x * x * (3.0 * length - x)},
                                  {0, -0.15 * x * (2.0 * length - x), 0});
                // The chain grows from the wall outwards; in the reversed cases the new body
                // becomes A and the frames are turned to match.
                TYVDynBeam* beam = scene.Keep(c.wallFirst ? scene.Factory()->CreateBeam(last, next)
                                                          : scene.Factory()->CreateBeam(next, last));
                if (!c.wallFirst) {
                    const double turned[] = {0, 0, 1, 0};
                    beam->SetFrameAOrientation(turned);
                    beam->SetFrameBOrientation(turned);
                }
                beam->SetLength(part * c.metre);
                // Second moments of area scale with the fourth power of the length unit, the area
                // below with the square.
                const double second = Cantilever::secondMoment * std::pow(c.metre, 4),
                             moments[] = {2.0 * second, second, second};
                beam->SetSectionProperties(area * c.metre * c.metre, steel * c.kilogram / c.metre, 0.3, moments, 0.0);
                scene.solver->AddSpring(beam);
                last = next;
            }
            double lastCrossing = 0.0, before = 0.0, highest = 0.0;
            int nbCrossings = 0;
            // Stepping goes one step at a time, so that crossings and peaks can be watched.
            for (double time = c.step; time < 2.0; time += c.step) {
                scene.Run(c.step);
                const double now = scene.Position(last).z;
                if (now >= 0.0 && before < 0.0) {
                    // The chain starts at zero on its way up, so the number of upward crossings is
                    // the number of whole periods up to the last one.
                    lastCrossing = time - c.step * now / (now - before);
                    ++nbCrossings;
                }
                if (time > 1.6) highest = std::max(highest, now);
                before = now;
            }
            EXPECT_NEAR(nbCrossings * 2.0 * std::numbers::pi / lastCrossing, frequency, 0.04 * frequency);
            // The tip starts at 0.05 * 4 * 4 = 0.8 m/s, and in a pure swing the amplitude is that
            // speed over the frequency, about 35 mm.
            EXPECT_NEAR(highest, 0.8 / frequency, 0.12 * 0.8 / frequency);
        }
    }
}

namespace {

/// A weight of 2 kg on a slider, or a rod of 3 kg on a hinge, with a spring on the degree of freedom.
struct Sprung {
    // The ground is A or B as the case says. The sign of the joint's value depends on that, see
    // the test that uses this.
    Sprung(const Case& c, bool turns)
        : scene({.gravity = {}, .step = c.step, .metre = c.metre, .kilogram = c.kilogram}) {
        TYVDynRigidBody* ground = scene.Rod(1.0, {});
        ground->SetFixed(true);
        // The rod's centre lies 0.5 m from the hinge, so that its place tells the angle; the
        // slider's weight starts at the origin.
        weight = scene.Rod(turns ? 3.0 : 2.0, turns ? Vector{0.5, 0, 0} : Vector{});
        TYVDynRigidBody *a = c.wallFirst ? ground : weight, *b = c.wallFirst ? weight : ground;
        if (turns) {
            joint = scene.Hinge(a, b, {}, {0, 0, 1});
        } else {
            joint = scene.Join(scene.Factory()->CreateSliderJoint(a, b), {}, {1, 0, 0});
        }
        // The spring acts on the joint's value with index 0, the only one of a hinge or a slider.
        spring = scene.Keep(scene.Factory()->CreateDofSpring(joint, 0));
        scene.solver->AddSpring(spring);
    }
    Scene scene;
    TYVDynRigidBody* weight;
    TYVDynJoint* joint;
    TYVDynDofSpring* spring;
};

}  // namespace

/// The plate rocks several times faster than the longer steps can follow.
TEST(Beam, BearsAPlateOnWhichBoxesRest) {
    constexpr double stiffness = 1000.0, plateMass = 5.0, boxMass = 2.0;  // E I
    for (const int nbBoxes : {1, 2}) {
        for (const double step : {0.005, 0.01, 0.02}) {
            SCOPED_TRACE(testing::Message() << nbBoxes << ", step " << step);
            Scene scene({.step = step});
            TYVDynRigidBody* wall = scene.Rod(1.0, {});
            wall->SetFixed(true);
            TYVDynRigidBody* plate = scene.Box({0.2, 0.2, 0.02}, plateMass, {1, 0, 0});
            std::vector<TYVDynRigidBody*> boxes;
            for (int i = 0; i < nbBoxes; ++i)
                boxes.push_back(scene.Box({0.05, 0.05, 0.05}, boxMass, {1, 0, 0.07 + 0.1 * i}));
            TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(wall, plate));
            beam->SetLength(1.0);
            constexpr double moment = stiffness / steel;
            const double moments[] = {100 * moment, moment, moment};
            beam->SetSectionProperties(1e-4, steel, 0.3, moments, 0.3);
            scene.solver->AddSpring(beam);
            scene.Run(2.0);
            // F L³ / (3 E I) with L = 1 m and the weight of plate and boxes together: 22.9 mm with
            // one box.
            const double sag = (plateMass + nbBoxes * boxMass) * 9.81 / (3.0 * stiffness);
            EXPECT_NEAR(scene.Position(plate).z, -sag, 0.01 * sag);
            EXPECT_LT(scene.Velocity(plate).Norm(), 1e-4);
            for (int i = 0; i < nbBoxes; ++i) {
                // The boxes must have gone down with the plate: neither sunk into it nor been left
                // in the air.
                EXPECT_NEAR(scene.Position(boxes[i]).z, 0.07 + 0.1 * i - sag, 5e-4);
                EXPECT_LT(scene.Velocity(boxes[i]).Norm(), 1e-4);
            }
        }
    }
}

/// Each plate gives way to the load, and its neighbours with it.
TEST(Beam, MakesABridgeOfPlatesThatBearsALoad) {
    constexpr double stiffness = 2000.0;  // E I
    struct {
        bool isOnBushings;
        double mass;
    } const cases[] = {{false, 1.0}, {false, 10.0}, {true, 1.0}, {true, 10.0}, {true, 100.0}};
    for (const auto& [isOnBushings, mass] : cases) {
        for (const double step : {0.002, 0.01, 0.02}) {
            for (const bool isInJointCoordinates : {false, true}) {
                SCOPED_TRACE(testing::Message()
                             << isOnBushings << isInJointCoordinates << ", " << mass << " kg, step " << step);
                Scene scene({.step = step});
                if (isInJointCoordinates) scene.solver->EnableRRMode();
                TYVDynRigidBody* bank = scene.Rod(1.0, {});
                bank->SetFixed(true);
                TYVDynRigidBody *last = bank, *middle = nullptr;
                // Ties the given body to the current last one, which it sees by reference, so each
                // call continues the chain from where the loop has got to.
                const auto tie = [&](TYVDynRigidBody* next, double from, double to) {
                    // A bushing has one place, midway between the two centres; a beam spans the
                    // distance between them.
                    if (isOnBushings) return TieByBushing(scene, last, next, 0.5 * (from + to));
                    TieByBeam(scene, last, next, from, to, stiffness);
                };
                double end = 0.0;
                for (const double at : {0.125, 0.375, 0.625, 0.875}) {
                    TYVDynRigidBody* plate = scene.Box({0.1, 0.1, 0.01}, 1.0, {at, 0, 0});
                    tie(plate, end, at);
                    // The last plate before the middle of the bridge, at 0.375, is one of the two
                    // that the box rests on.
                    if (at < 0.5) middle = plate;
                    last = plate;
                    end = at;
                }
                // The far bank is the same fixed body as the near one, taken at x = 1.
                tie(bank, end, 1.0);
                // It reaches from 0.31 to 0.69 and so lies on the plates around 0.375 and 0.625,
                // across the gap between them.
                TYVDynRigidBody* box = scene.Box({0.19, 0.05, 0.05}, mass, {0.5, 0, 0.06});
                scene.Run(2.0);
                EXPECT_NEAR(scene.Position(box).z, scene.Position(middle).z + 0.06, 1e-3);
                // The bridge may give way by less than 2 cm, even under 100 kg.
                EXPECT_GT(scene.Position(box).z, 0.04);
                EXPECT_NEAR(scene.Position(box).x, 0.5, 2e-3);
                EXPECT_LT(scene.Velocity(box).Norm(), 2e-3);
            }
        }
    }
}

/// The two are so near that they might touch each other, but nothing else is there to bear them.
TEST(Beam, LetsABoxSwingWithItsArm) {
    std::vector<double> speeds;
    for (const double step : {0.001, 0.02}) {
        Scene scene({.step = step});
        scene.solver->EnableRRMode();
        TYVDynRigidBody* wall = scene.Rod(1.0, {});
        wall->SetFixed(true);
        TYVDynRigidBody* arm = scene.Box({0.5, 0.05, 0.05}, 1.0, {0.5, 0, 0});
        scene.Hinge(wall, arm, {}, {0, 1, 0});
        // The arm ends at 1.0 and the box begins at 1.3, so the beam reaches from the arm's end to
        // the box's centre with a gap between the shapes.
        TieByBeam(scene, arm, scene.Box({0.2, 0.05, 0.05}, 1.0, {1.5, 0, 0}), 1.0, 1.5, 1000.0);
        scene.Run(1.0);
        Vector now;
        arm->GetAngularVelocity(now.x, now.y, now.z);
        speeds.push_back(now.y);
    }
    // Makes sure that the arm has really fallen. If something had held both, the comparison below
    // would pass with two zeros.
    EXPECT_GT(std::abs(speeds[0]), 1.0);
    EXPECT_NEAR(speeds[1], speeds[0], 0.01 * std::abs(speeds[0]));
}

/// The default mode does not know such forces, so it cannot take steps that are too long for the beam.
TEST(Beam, KeepsItsEnergyOnAnArmThatTheHostMayPush) {
    for (const auto& [step, stiffness] : {std::pair{0.005, 1000.0}, {0.005, 1e5}, {0.01, 1e4}, {0.02, 1e4}}) {
        SCOPED_TRACE(testing::Message() << "step " << step << ", stiffness " << stiffness);
        Scene scene({.step = step});
        scene.solver->EnableRRMode();
        TYVDynRigidBody* wall = scene.Rod(1.0, {});
        wall->SetFixed(true);
        TYVDynRigidBody *arm = scene.Rod(1.0, {0.5, 0, 0}), *forearm = scene.Rod(1.0, {1.5, 0, 0}),
                        *box = scene.Box({0.1, 0.1, 0.1}, 1.0, {2.2, 0, 0});
        // With damping left on, a loss could cover up energy that the steps add.
        for (TYVDynRigidBody* body : {arm, forearm, box}) {
            body->SetLinearDamping(0.0);
            body->SetAngularDamping(0.0);
        }
        // Active forces are enabled on the first hinge alone; that is enough to make this a
        // mechanism the default mode can't take over.
        scene.Hinge(wall, arm, {}, {0, 1, 0})->EnableActiveForces();
        scene.Hinge(arm, forearm, {1, 0, 0}, {0, 1, 0});
        TieByBeam(scene, forearm, box, 2.0, 2.2, stiffness);
        for (int i = 0; i < 30; ++i) {
            scene.Run(0.1);
            // All start at rest at z = 0, so the sum of motion and height should stay at zero.
            // What the beam holds is not in it, which is part of the leeway.
            ASSERT_NEAR(scene.Energy(arm) + scene.Energy(forearm) + scene.Energy(box), 0.0, 0.1);
        }
    }
}

/// A box on a beam swings at the end of an arm, far faster than the steps can follow, when that meets its end stop.
TEST(Beam, ComesToRestWhenItsArmIsStopped) {
    for (const bool isInJointCoordinates : {false, true}) {
        for (const double stiffness : {10.0, 1000.0, 10000.0}) {
            for (const double restitution : {0.0, 0.5}) {
                for (const double step : {0.01, 0.02}) {
                    SCOPED_TRACE(testing::Message() << isInJointCoordinates << ", " << stiffness << ", restitution "
                                                    << restitution << ", step " << step);
                    Scene scene({.step = step});
                    if (isInJointCoordinates) scene.solver->EnableRRMode();
                    TYVDynRigidBody* wall = scene.Rod(1.0, {});
                    wall->SetFixed(true);
                    TYVDynRigidBody *arm = scene.Box({0.5, 0.05, 0.05}, 1.0, {0.5, 0, 0}),
                                    *box = scene.Box({0.2, 0.05, 0.05}, 1.0, {1.5, 0, 0});
                    TYVDynHingeJoint* hinge = scene.Hinge(wall, arm, {}, {0, 1, 0});
                    // The arm starts level and falls by one radian until the stop, which throws
                    // back none or half of its speed.
                    hinge->SetLowerLimit(-1.0, restitution);
                    hinge->SetUpperLimit(1.0, restitution);
                    TieByBeam(scene, arm, box, 1.0, 1.5, stiffness);
                    for (double time = 0.0; time < 2.0; time += step) {
                        ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
                        // The bodies start with no energy and the stop can give none, so a joule
                        // can only come from steps that add some. Checked after each step, since a
                        // burst could have died away by the end.
                        ASSERT_LT(scene.Energy(arm) + scene.Energy(box), 1.0);
                    }
                }
            }
        }
    }
}

/// It hops there, and so does what bends the beam.
TEST(Beam, ABoxAtTheEndOfAnArmComesToRestOnTheFloor) {
    // The box has half a size of 0.05 and so meets the floor after falling 0.31 to 0.35 m.
    for (const double depth : {0.36, 0.38, 0.4}) {
        for (const bool isInJointCoordinates : {false, true}) {
            SCOPED_TRACE(testing::Message() << isInJointCoordinates << ", depth " << depth);
            Scene scene({.step = 0.002});
            if (isInJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody* wall = scene.Rod(1.0, {});
            wall->SetFixed(true);
            TYVDynRigidBody *arm = scene.Box({0.2, 0.02, 0.02}, 2.0, {0.25, 0, 0}),
                            *box = scene.Box({0.05, 0.05, 0.05}, 3.0, {0.8, 0, 0});
            scene.Hinge(wall, arm, {}, {0, 1, 0});
            TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(arm, box));
            beam->SetPointA(0.5, 0, 0);
            beam->SetPointB(0.8, 0, 0);
            beam->SetLength(0.3);
            const double moment = 1000.0 / steel, moments[] = {2.0 * moment, moment, moment};
            beam->SetSectionProperties(1e-4, steel, 0.3, moments, 0.0);
            scene.solver->AddSpring(beam);
            // The floor is lowered before the first step, when it would otherwise cut through arm
            // and box.
            scene.Floor()->SetPosition(0, 0, -depth);
            // Three seconds in steps of 2 ms.
            for (int i = 0; i < 1500; ++i) {
                ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
                // Both start at rest at height zero: whatever they gain in speed has to come from
                // height.
                ASSERT_LT(scene.Energy(arm) + scene.Energy(box), 0.1);
            }
            // Energy alone would also allow endless small hops; this asks that they have ended.
            EXPECT_LT(scene.Velocity(box).Norm(), 0.01);
        }
    }
}

/// The beam is far too stiff for the step: it swings along with the box that is thrown, and takes the other one along.
TEST(Beam, ABoxThatIsThrownTakesTheOtherOneAlong) {
    const struct {
        double step, stiffness;
    } throws[] = {{0.001, 300.0},   {0.001, 3000.0}, {0.001, 30000.0}, {0.002, 300.0},   {0.002, 3000.0},
                  {0.002, 30000.0}, {0.005, 300.0},  {0.005, 3000.0},  {0.005, 30000.0}, {0.01, 300.0},
                  {0.01, 3000.0},   {0.01, 30000.0}, {0.02, 3000.0}};
    for (const auto& [step, stiffness] : throws) {
        SCOPED_TRACE(testing::Message() << "step " << step << ", stiffness " << stiffness);
        Scene scene({.gravity = {}, .step = step});
        TYVDynRigidBody *thrown = scene.Box({0.1, 0.05, 0.03}, 1.0, {0.2, 0, 0}),
                        *other = scene.Box({0.05, 0.05, 0.05}, 2.0, {0.8, 0, 0});
        TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(thrown, other));
        beam->SetPointA(0.5, 0, 0);
        beam->SetPointB(0.8, 0, 0);
        beam->SetLength(0.3);
        // The twist gets twice the bending moment, as in a round section.
        const double moment = stiffness / steel, moments[] = {2.0 * moment, moment, moment};
        beam->SetSectionProperties(1e-5, steel, 0.3, moments, 0.0);
        scene.solver->AddSpring(beam);
        // Only one box is moving. Its velocity is across the beam and it spins as well, which
        // bends and twists the beam at once.
        scene.SetVelocity(thrown, {0, -2, 0}, {0, -4, 5});
        // The other box is at rest and there is no gravity, so this is the energy of the whole
        // system.
        const double energy = scene.Energy(thrown);
        while (scene.solver->GetTime() < 2.0) {
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
            ASSERT_LT(scene.Energy(thrown) + scene.Energy(other), 1.05 * energy) << scene.solver->GetTime() << " s";
        }
        // The two boxes must also have kept their energy: a beam that swallowed it would pass the
        // upper bound.
        EXPECT_GT(scene.Energy(thrown) + scene.Energy(other), 0.9 * energy);
    }
}

/// Nothing holds them but each other.
TEST(Beam, TwoBoxesOnABeamFallToTheFloorWithoutGainingEnergy) {
    // Each row is a step with its own friction, masses, beam and height of fall. Rows that leave
    // out the last two members run in joint coordinates and without spin.
    const struct {
        double step, friction, arm, box, stiffness, depth;
        bool isInJointCoordinates = true;
        double spin = 0.0;
    } falls[] = {{0.005, 0.557, 0.561, 3.57, 280.0, 0.22},
                 {0.01, 0.28, 3.11, 0.751, 3037.0, 0.175},
                 {0.01, 0.3, 0.5, 1.0, 30000.0, 0.2, false, 3.0},
                 {0.02, 0.3, 0.5, 4.0, 30000.0, 0.2, false, 3.0},
                 {0.02, 0.3, 3.0, 1.0, 30000.0, 0.2, false, 3.0}};
    for (const auto& fall : falls) {
        SCOPED_TRACE(testing::Message() << "step " << fall.step);
        Scene scene({.friction = fall.friction, .step = fall.step});
        if (fall.isInJointCoordinates) scene.solver->EnableRRMode();
        TYVDynRigidBody *arm = scene.Box({0.2, 0.02, 0.02}, fall.arm, {0.25, 0, 0}),
                        *box = scene.Box({0.05, 0.05, 0.05}, fall.box, {0.8, 0, 0});
        TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(arm, box));
        beam->SetPointA(0.5, 0, 0);
        beam->SetPointB(0.8, 0, 0);
        beam->SetLength(0.3);
        const double moment = fall.stiffness / steel, moments[] = {2.0 * moment, moment, moment};
        beam->SetSectionProperties(1e-4, steel, 0.3, moments, 0.0);
        scene.solver->AddSpring(beam);
        scene.Floor()->SetPosition(0, 0, -fall.depth);
        // The spin is about the vertical, so that the pair swings round while it falls.
        scene.SetVelocity(arm, {}, {0, 0, fall.spin});
        const double energy = scene.Energy(arm) + scene.Energy(box);
        while (scene.solver->GetTime() < 6.0) {
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
            // The starting energy contains the spin; heights count from zero, where both boxes
            // begin.
            ASSERT_LT(scene.Energy(arm) + scene.Energy(box), energy + 0.1) << scene.solver->GetTime() << " s";
        }
    }
}

/// Three bodies fly round each other. In long steps the beam between two of them vibrates too fast to be seen, and so
/// does the bushing between the others.
TEST(Beam, WhirlsInLongStepsOfJointCoordinatesAsInShortOnes) {
    for (const double stiffness : {100.0, 1e4}) {
        std::vector<Vector> places;
        for (const double step : {0.001, 0.005, 0.02}) {
            SCOPED_TRACE(testing::Message() << "step " << step << ", stiffness " << stiffness);
            Scene scene({.gravity = {}, .step = step});
            scene.solver->EnableRRMode();
            std::vector<TYVDynRigidBody*> bodies;
            for (const double x : {0.0, 0.4, 0.8}) {
                // Masses and positions differ from body to body, and the three moments too, so
                // that no symmetry hides an error.
                TYVDynRigidBody* body = scene.Body(nullptr, 1.0 + x, {0.01, 0.013, 0.011}, {x, 0, 0});
                body->SetLinearDamping(0.0);
                body->SetAngularDamping(0.0);
                const Vector spin = {3.0, 5.0, 10.0 * x};
                // The velocity that the body would have if it turned about the origin with its
                // spin. As the spins differ, the bodies strain the beam and the bushing from the
                // start.
                scene.SetVelocity(body, Cross(spin, {x, 0, 0}), spin);
                bodies.push_back(body);
            }
            TieByBeam(scene, bodies[0], bodies[1], 0.0, 0.4, stiffness);
            TieByBushing(scene, bodies[1], bodies[2], 0.6);
            scene.Run(1.0);
            places.push_back(scene.Position(bodies[2]));
            // Compared with the run in the shortest step, which comes first; in that run the place
            // is compared with itself.
            EXPECT_LT((places.back() - places.front()).Norm(), 2e-3);
        }
    }
}

/// They whip about far too fast to be followed in steps of 20 ms.
TEST(Beam, SoftOnesInARowSwingUnderTheirWeightWithoutGainingEnergy) {
    // The pieces are 15 cm long, and each body has the moments of a mass at a quarter of that from
    // its centre.
    constexpr double mass = 1.0, length = 0.15, radius = 0.25 * length;
    const struct {
        int count;
        double stiffness, step = 0.02;
        bool hasBushing = false;   // beside one of the beams
        bool mayBePushed = false;  // by the host along a hinge, which only joint coordinates know
    } rows[] = {{10, 0.1},
                {10, 2.0},
                {10, 2.0, 0.019, true},
                {10, 2.0, 0.02, true},
                {10, 2.0, 0.021, true},
                {8, 0.1, 0.02, false, true}};
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.count << " of " << row.stiffness << " N m2, step " << row.step);
        Scene scene({.step = row.step});
        if (row.mayBePushed) scene.solver->EnableRRMode();
        std::vector<TYVDynRigidBody*> bodies = {scene.Rod(1.0, {})};
        bodies[0]->SetFixed(true);
        for (int i = 1; i <= row.count; ++i) {
            const double inertia = mass * radius * radius;
            TYVDynRigidBody* next = scene.Body(nullptr, mass, {inertia, inertia, inertia}, {i * length, 0, 0});
            next->SetLinearDamping(0.0);
            next->SetAngularDamping(0.0);
            // In this row a hinge takes the place of the first beam, so the chain hangs from a
            // joint and its beams start at the second body.
            if (i == 1 && row.mayBePushed) {
                scene.Hinge(bodies[0], next, {}, {0, 1, 0})->EnableActiveForces();
                bodies.push_back(next);
                continue;
            }
            TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(bodies.back(), next));
            beam->SetPointA((i - 1) * length, 0, 0);
            beam->SetPointB(i * length, 0, 0);
            beam->SetLength(length);
            const double moment = row.stiffness / steel, moments[] = {2.0 * moment, moment, moment};
            beam->SetSectionProperties(1e-5, steel, 0.3, moments, 0.0);
            scene.solver->AddSpring(beam);
            bodies.push_back(next);
        }
        // Bodies 4 and 5 lie at 4 and 5 lengths, so the bushing sits midway between them and works
        // side by side with their beam.
        if (row.hasBushing) TieByBushing(scene, bodies[4], bodies[5], 4.5 * length);
        const auto measureEnergy = [&] {
            double energy = 0.0;
            // Without the first body, which is the fixed wall.
            for (TYVDynRigidBody* body : std::span(bodies).subspan(1))
                energy += scene.Energy(body);
            return energy;
        };
        // The scale for the bound: the weight of the row times its whole length, 147 J for ten
        // bodies, of which a hundredth may be gained.
        const double atStart = measureEnergy(), atStake = row.count * mass * 9.81 * row.count * length;
        double lowest = 0.0;  // in the last second: they have not stayed in the air
        while (scene.solver->GetTime() < 4.0) {
            scene.solver->Simulate();
            if (scene.solver->GetTime() > 3.0) lowest = std::min(lowest, scene.Position(bodies.back()).z);
            ASSERT_LT(measureEnergy(), atStart + 0.01 * atStake) << scene.solver->GetTime() << " s";
        }
        // Holding the row up would also keep its energy low. The end must therefore have hung at
        // least half the row's length below the wall.
        EXPECT_LT(lowest, -0.5 * row.count * length);
    }
}

/// It turns back a hair before its rods would stand in line.
TEST(Beam, StandsOnALinkageThatJustMissesItsDeadCentre) {
    for (const double step : {0.0005, 0.001}) {
        SCOPED_TRACE(step);
        Scene scene({.step = step});
        std::vector<TYVDynRigidBody*> bodies;
        const auto addRod = [&](const Vector& from, const Vector& to, double mass) {
            // The moment of a slender rod about its centre, with a little added so that it is not
            // tiny for short ones.
            const double length = (to - from).Norm(), moment = mass * length * length / 12.0 + 1e-4;
            bodies.push_back(scene.Body(nullptr, mass, {moment, moment, moment}, 0.5 * (from + to)));
            bodies.back()->SetLinearDamping(0.0);
            bodies.back()->SetAngularDamping(0.0);
            bodies.back()->SetAutoSleep(false);
            // The rods are listed as they are made, so that the energy below counts the four
            // moving ones; the ground is not among them.
            return bodies.back();
        };
        constexpr Vector across = {0, 1, 0}, left = {0, 0, 0}, right = {1, 0, 0};
        // The ends of the crank and of the rocker, from their lengths and angles. The load stands
        // above the middle of the coupler between them.
        const Vector knee = {0.331459 * std::cos(1.128049), 0, 0.331459 * std::sin(1.128049)},
                     elbow = {1.0 + 0.514374 * std::cos(1.7), 0, 0.514374 * std::sin(1.7)},
                     middle = 0.5 * (knee + elbow), top = middle + Vector{0, 0, 0.10848};
        TYVDynRigidBody* ground = scene.Rod(1.0, {});
        ground->SetFixed(true);
        TYVDynRigidBody *crank = addRod(left, knee, 0.6828), *coupler = addRod(knee, elbow, 0.8185),
                        *rocker = addRod(right, elbow, 1.7363),
                        *load = addRod(top - Vector{0.05, 0, 0}, top + Vector{0.05, 0, 0}, 0.9837);
        scene.Hinge(ground, crank, left, across);
        scene.Hinge(crank, coupler, knee, across);
        scene.Hinge(ground, rocker, right, across);
        // The fourth hinge closes the loop from the ground over crank, coupler and rocker back to
        // the ground.
        scene.Hinge(coupler, rocker, elbow, across);
        TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(coupler, load));
        // The beam stands upright here, so its frames have to be turned from the x axis to the
        // vertical.
        const double upwards[] = {0, -std::sqrt(0.5), 0, std::sqrt(0.5)};
        beam->SetPointA(middle.x, 0, middle.z);
        beam->SetPointB(top.x, 0, top.z);
        beam->SetFrameAOrientation(upwards);
        beam->SetFrameBOrientation(upwards);
        // As long as the load is high above the coupler: the beam starts unstrained.
        beam->SetLength(0.10848);
        constexpr double moment = 62.14 / steel, moments[] = {moment, moment, moment};
        beam->SetSectionProperties(4.64e-5, steel, 0.3, moments, 0.0);
        scene.solver->AddSpring(beam);
        const auto measureEnergy = [&] {
            double energy = 0.0;
            for (const TYVDynRigidBody* body : bodies)
                energy += scene.Energy(body);
            return energy;
        };
        // Not zero, since the rods start above the ground's level.
        const double atStart = measureEnergy();
        while (scene.solver->GetTime() < 1.0) {
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
            ASSERT_LT(measureEnergy(), atStart + 0.2) << scene.solver->GetTime() << " s";
        }
    }
}

/// A wall that the host moves to and fro shakes a weight on a beam as far in long steps as in short ones.
TEST(Beam, IsShakenByAWallThatTheHostMoves) {
    double farthest[2] = {};
    for (const int isLong : {0, 1}) {
        const double step = isLong ? 0.02 : 0.001;
        Scene scene({.gravity = {}, .step = step});
        TYVDynRigidBody *wall = scene.Rod(1.0, {}), *weight = scene.Body(nullptr, 1.0, {1e-3, 1e-3, 1e-3}, {0.5, 0, 0});
        wall->SetFixed(true);
        weight->SetAutoSleep(false);
        weight->SetLinearDamping(0.0);
        weight->SetAngularDamping(0.0);
        TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(wall, weight));
        beam->SetPointA(0, 0, 0);
        beam->SetPointB(0.5, 0, 0);
        beam->SetLength(0.5);
        // A bending stiffness of 50 N m² over 0.5 m gives 1200 N/m, so 1 kg swings at about 35
        // radians a second, against 12.6 of the wall.
        constexpr double moment = 50.0 / steel, moments[] = {2.0 * moment, moment, moment};
        beam->SetSectionProperties(1e-5, steel, 0.3, moments, 0.0);
        scene.solver->AddSpring(beam);
        while (scene.solver->GetTime() < 5.0) {
            // The place for the end of the coming step, so it is set before Simulate. With the
            // present time the wall would lag by a step, and by more in long steps.
            wall->SetPosition(0, 0, 0.02 * std::sin(4.0 * std::numbers::pi * (scene.solver->GetTime() + step)));
            scene.solver->Simulate();
            // The last second, after the start has been left behind; the wall itself goes 2 cm to
            // either side.
            if (scene.solver->GetTime() > 4.0)
                farthest[isLong] = std::max(farthest[isLong], std::abs(scene.Position(weight).z));
        }
    }
    EXPECT_NEAR(farthest[1], farthest[0], 0.05 * farthest[0]);
}

/// A strip that is too weak for its weight lets it swing from a wall to below where it hangs. It bends alike in every
/// direction, and gives back no more than it has taken.
TEST(Beam, AWeightHangsOnASoftStripWhicheverWayItBends) {
    for (const TYVDynIntegratorType type : {TYVDyn_Symplectic_Euler, TYVDyn_DOPRI45, TYVDyn_DASSL}) {
        for (const bool isInJointCoordinates : {false, true}) {
            // The default mode is tried with the first integrator only.
            if (!isInJointCoordinates && type != TYVDyn_Symplectic_Euler) continue;
            Vector ends[2];
            for (const int down : {1, 2}) {
                // The strip stays as it is and gravity turns: once it pulls along y, once along z.
                Scene scene({.gravity = down == 1 ? Vector{0, -9.81, 0} : Vector{0, 0, -9.81}, .step = 0.002});
                if (isInJointCoordinates) scene.solver->EnableRRMode();
                scene.solver->SetIntegratorType(type);
                TYVDynRigidBody *wall = scene.Rod(1.0, {-0.5, 0, 0}), *weight = scene.Ball(0.05, 1.0, {0.5, 0, 0});
                wall->SetFixed(true);
                weight->SetAutoSleep(false);
                TYVDynBeam* strip = scene.Keep(scene.Factory()->CreateBeam(wall, weight));
                strip->SetPointA(0, 0, 0);
                strip->SetPointB(0.5, 0, 0);
                strip->SetLength(0.5);
                // Equal second moments about both axes, times 1e9: a bending stiffness of 1 N m²
                // each way.
                const double moments[] = {2e-9, 1e-9, 1e-9};
                strip->SetSectionProperties(1e-5, 1e9, 0.3, moments, 0.05);
                scene.solver->AddSpring(strip);
                for (int i = 0; i < 2000; ++i) {
                    ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done) << type;
                    // The weight starts at rest at height zero, so it may lose energy to the strip
                    // and its damping but not come out above its start.
                    ASSERT_LT(scene.Energy(weight), 0.01) << type;
                }
                const Vector at = scene.Position(weight);
                // Puts the downward part second and the sideways part third in both runs, so that
                // the two ends can be subtracted.
                ends[down - 1] = {at.x, down == 1 ? at.y : at.z, down == 1 ? at.z : at.y};
            }
            EXPECT_LT((ends[0] - ends[1]).Norm(), 1e-6) << type;
        }
    }
}

/// It is bent far beyond half a turn, in whichever direction that comes.
TEST(Beam, GivesWhatWhirlsOnItNoMoreThanItHasTaken) {
    constexpr double length = 0.3, stiffness = 1.0, inertia = 0.015;  // E I
    // The default mode is tried in the short step alone, joint coordinates in longer ones too.
    const std::pair<bool, double> cases[] = {{false, 0.001}, {true, 0.001}, {true, 0.005}, {true, 0.01}};
    for (const auto& [isInJointCoordinates, step] : cases) {
        // About y and z the spin bends the beam, about x it twists it; the three mix these in
        // different shares and signs.
        for (const Vector& spin : {Vector{3, 40, 5}, Vector{30, 0, 30}, Vector{20, 25, -30}}) {
            SCOPED_TRACE(testing::Message()
                         << isInJointCoordinates << ", step " << step << ", spin " << spin.x << " " << spin.y);
            Scene scene({.gravity = {}, .step = step});
            if (isInJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *wall = scene.Rod(1.0, {}),
                            *body = scene.Body(nullptr, 1.0, {inertia, inertia, 1.2 * inertia}, {length, 0, 0});
            wall->SetFixed(true);
            body->SetLinearDamping(0.0);
            body->SetAngularDamping(0.0);
            TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(wall, body));
            beam->SetPointA(0, 0, 0);
            beam->SetPointB(length, 0, 0);
            beam->SetLength(length);
            // The two bending stiffnesses differ by half, so that the plane of bending matters.
            const double moment = stiffness / steel, moments[] = {moment, moment, 1.5 * moment};
            beam->SetSectionProperties(1e-9, steel, 0.3, moments, 0.0);
            scene.solver->AddSpring(beam);
            scene.SetVelocity(body, {}, spin);
            const double atStart = scene.Energy(body);
            double most = 0.0;
            while (scene.solver->GetTime() < 3.0) {
                ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
                // There is no gravity, so this is energy of motion. It sinks while the beam is
                // bent and returns when that springs back.
                most = std::max(most, scene.Energy(body));
            }
            EXPECT_LT(most, 1.05 * atStart);
            EXPECT_GT(most, 0.9 * atStart);
        }
    }
}

/// Some steps are too long to follow the beam in, others are not.
TEST(Beam, GivesWhatFliesOnItNoEnergyWhenStepsChange) {
    // Long and short steps take turns, so that the way the beam is treated has to change again and
    // again while it is strained.
    constexpr double length = 0.3, steel = 2e11, steps[] = {0.01, 0.005, 0.01, 0.0025};
    for (const double stiffness : {1e3, 1e4}) {  // E I
        Scene scene({.gravity = {}});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *a = scene.Box({0.1, 0.04, 0.03}, 1.0, {}),
                        *b = scene.Box({0.1, 0.04, 0.03}, 1.0, {length, 0, 0});
        TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(a, b));
        beam->SetPointB(length, 0, 0);
        beam->SetLength(length);
        const double moment = stiffness / steel, moments[] = {2 * moment, moment, moment};
        beam->SetSectionProperties(1e-5, steel, 0.3, moments, 0.0);
        scene.solver->AddSpring(beam);
        // One body is thrown and set spinning, the other rests, so the beam is pulled, bent and
        // twisted from the first step on.
        scene.SetVelocity(b, {1, -1, 2}, {3, 4, -2});
        const double atStart = scene.Energy(a) + scene.Energy(b);
        for (int i = 0; i < 400; ++i) {
            scene.solver->SetTimeStep(steps[i % 4]);
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
            // A bound on the motion alone: what is stored in the beam comes on top, so it may dip
            // but must not rise.
            ASSERT_LT(scene.Energy(a) + scene.Energy(b), 1.01 * atStart) << stiffness << ", step " << i;
        }
    }
}

namespace {

/// A round rod along x from a clamp at the origin, in pieces with a body at the end of each.
struct RodOfPieces {
    // Radius, modulus and density have no default and must be given. The rest describes a rod of 1
    // m in ten pieces, damped, weightless and in the default mode.
    struct Setup {
        double radius, modulus, density;
        double length = 1.0;
        int nbPieces = 10;
        double step = 0.005;
        bool isInJointCoordinates = false;
        double dampingRatio = 0.3, airDamping = 0.9;
        Vector gravity = {};
    };

    explicit RodOfPieces(const Setup& setup)
        : scene({.gravity = setup.gravity, .step = setup.step}), length(setup.length) {
        if (setup.isInJointCoordinates) scene.solver->EnableRRMode();
        // The section of a round rod: area times a quarter of the squared radius is the second
        // moment for bending, and twice that for the twist.
        const double piece = length / setup.nbPieces, area = std::numbers::pi * setup.radius * setup.radius,
                     mass = setup.density * area * piece, across = 0.25 * setup.radius * setup.radius,
                     second = across * area, moments[] = {2.0 * second, second, second};
        stiffness = setup.modulus * second;
        TYVDynRigidBody* last = scene.Rod(1.0, {});
        last->SetFixed(true);
        for (int i = 1; i <= setup.nbPieces; ++i) {
            // The moments of a solid cylinder as long as a piece, about an axis across it.
            const double about = mass * (piece * piece / 12.0 + across);
            TYVDynRigidBody* next = scene.Body(nullptr, mass, {2.0 * mass * across, about, about}, {i * piece, 0, 0});
            next->SetAutoSleep(false);
            next->SetLinearDamping(setup.airDamping);
            next->SetAngularDamping(setup.airDamping);
            TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(last, next));
            // The beams get no end points and join body to body, which are a piece apart.
            beam->SetLength(piece);
            beam->SetSectionProperties(area, setup.modulus, 0.3, moments, setup.dampingRatio);
            scene.solver->AddSpring(beam);
            // The new body is both listed and made the one that the next beam starts from.
            bodies.push_back(last = next);
        }
    }
    /// Lays it on an arc of a circle, whose plane has been turned about x, and clamps its other end.
    void BendAndClamp(double turn, double roll) {
        // The arc is as long as the rod, so its radius is length over angle; turn must not be
        // zero. A quarter turn of 1 m has a radius of 0.637.
        const double radius = length / turn, c = std::cos(roll), s = std::sin(roll);
        for (std::size_t i = 0; i < bodies.size(); ++i) {
            // Body i has gone its share of the angle, the last one the whole of it. aside is how
            // far the circle has left the x axis there.
            const double angle = turn * (i + 1.0) / bodies.size(), aside = radius * (1.0 - std::cos(angle));
            const double half = std::sin(0.5 * angle);
            bodies[i]->SetPosition(radius * std::sin(angle), c * aside, s * aside);
            // A turn by angle about an axis across the plane of the arc, so each body points along
            // the arc. It is written as a quaternion with half the angle.
            bodies[i]->SetOrientationValues(std::cos(0.5 * angle), 0.0, -s * half, c * half);
        }
        // Fixed only after it has been put in its place, which is then held.
        bodies.back()->SetFixed(true);
    }
    void PushEnd(const Vector& force) {
        TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(bodies.back()));
        // The end of the straight rod, so this is to be called before the rod has moved.
        push->SetApplicationPoint(length, 0, 0);
        push->SetForce(force.x, force.y, force.z);
        scene.solver->AddForce(push);
    }
    // Looks at the speed of the centres; a body that turns on the spot does not count.
    double GetHighestSpeed() const {
        double highest = 0.0;
        for (const TYVDynRigidBody* body : bodies)
            highest = std::max(highest, scene.Velocity(body).Norm());
        return highest;
    }

    Scene scene;
    std::vector<TYVDynRigidBody*> bodies;
    double length, stiffness;  // E I
};

}  // namespace

/// Its bending moment turns with pieces that hardly resist a twist.
TEST(Beam, ABentRodStandsStillBetweenItsClamps) {
    const struct {
        double degrees, roll, step;
        bool isInJointCoordinates;
    } rods[] = {{90, 0, 0.005, false},  {90, 90, 0.01, false}, {180, 30, 0.001, false},
                {180, 90, 0.01, false}, {90, 30, 0.02, false}, {180, 90, 0.005, true}};
    for (const auto& [degrees, roll, step, isInJointCoordinates] : rods) {
        SCOPED_TRACE(testing::Message() << degrees << " degrees, step " << step << isInJointCoordinates);
        RodOfPieces rod({.radius = 0.002,
                         .modulus = 2e11,
                         .density = 7800,
                         .nbPieces = 12,
                         .step = step,
                         .isInJointCoordinates = isInJointCoordinates});
        // A circular arc is the shape that a uniform rod takes between two such clamps, so the rod
        // starts in balance and should stay there.
        rod.BendAndClamp(Degrees(degrees), Degrees(roll));
        // Body 5 is the sixth of twelve and so the middle of the rod, where a bent rod is freest
        // to flip over.
        const Vector before = rod.scene.Position(rod.bodies[5]);
        rod.scene.Run(2.0);
        EXPECT_LT(rod.GetHighestSpeed(), 1e-3);
        EXPECT_LT((rod.scene.Position(rod.bodies[5]) - before).Norm(), 0.01);
    }
}

/// Whichever the integrator: lengthwise it vibrates too fast for those that go by a tolerance.
TEST(Beam, ASteelBarSwingsOnInLongSteps) {
    for (const TYVDynIntegratorType type : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        SCOPED_TRACE(type);
        constexpr double step = 0.01;
        RodOfPieces bar({.radius = 0.01,
                         .modulus = 2.1e11,
                         .density = 7800,
                         .nbPieces = 4,
                         .step = step,
                         .isInJointCoordinates = true,
                         .dampingRatio = 0.0,
                         .airDamping = 0.0});
        bar.scene.solver->SetIntegratorType(type);
        for (int i = 1; i <= 4; ++i) {
            // The speeds of x²(3 - x) and the turning rates that are its slope. A turn about y is
            // negative where the rod rises along x.
            const double x = 0.25 * i;  // about the first mode
            bar.scene.SetVelocity(bar.bodies[i - 1], {0, 0, 0.05 * x * x * (3 - x)}, {0, -0.15 * x * (2 - x), 0});
        }
        double early = 0.0, late = 0.0;
        while (bar.scene.solver->GetTime() < 1.0) {
            ASSERT_EQ(bar.scene.solver->Simulate(), TYVDynSolver::done);
            const double time = bar.scene.solver->GetTime(), aside = bar.scene.Position(bar.bodies[3]).z;
            // The highest point of the tip in the first 0.3 s and in the last. Without damping the
            // two should be alike.
            if (time < 0.3) early = std::max(early, aside);
            if (time > 0.7) late = std::max(late, aside);
        }
        // A tip speed of 0.1 m/s at some 90 radians a second would reach about a millimetre; half
        // of that shows that the bar does swing.
        EXPECT_GT(early, 5e-4);
        EXPECT_NEAR(late, early, 0.1 * early);
    }
}

/// A motor drives a ram into it, at 2 mm a step.
TEST(Beam, TellsTheLoadThatBelongsToWhereItsEndsStand) {
    for (const double stiffness : {2e4, 2e6}) {
        Scene scene({.gravity = {}, .step = 0.02});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {}), *ram = scene.Body(nullptr, 2.0, {1, 1, 1}, {1, 0, 0});
        ground->SetFixed(true);
        TYVDynSliderJoint* slider = scene.Join(scene.Factory()->CreateSliderJoint(ground, ram), {1, 0, 0}, {1, 0, 0});
        // 0.1 m/s with ample force. The ram also gets that speed at once, so it moves evenly from
        // the first step.
        slider->SetMotor(0.1, 1e6);
        TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(ground, ram));
        beam->SetPointA(0, 0, 0);
        beam->SetPointB(1, 0, 0);
        beam->SetLength(1);
        double values[36] = {};
        // The diagonal of the 6 by 6 matrix; the first entry, along the beam, is the one that is
        // tested.
        for (int i = 0; i < 6; ++i)
            values[7 * i] = i < 3 ? stiffness : 100.0;
        beam->SetStiffnessMatrix(values);
        scene.solver->AddSpring(beam);
        scene.SetVelocity(ram, {0.1, 0, 0});
        scene.Run(0.1);
        double onA[6], onB[6];
        beam->GetForces(onA, onB);
        // After 0.1 s the ram has gone about 10 mm, 2 mm of it in the last step. A load taken from
        // the start of that step would be a fifth too small.
        const double expected = stiffness * (scene.Position(ram).x - 1.0);
        // A stretched beam pulls B back and A forward, hence the opposite signs.
        EXPECT_NEAR(-onB[0], expected, 0.01 * expected);
        EXPECT_NEAR(onA[0], expected, 0.01 * expected);
    }
}

/// A shaft in two bearings carries a disk in its middle that sits beside the axis. Below the critical speed that bends
/// it outwards by what J. Jeffcott has found.
TEST(Beam, AShaftRunsAsFarOffItsAxisAsItsDiskMakesIt) {
    constexpr double mass = 2.0, off = 1e-3, share = 0.6, stiffness = 157.08;  // E I
    // 192 E I / L³ is the stiffness at the middle of a shaft that is clamped at both ends. At 0.6
    // of the critical speed the distance is 1 mm / 0.64 = 1.56 mm.
    const double spin = share * std::sqrt(192.0 * stiffness / mass), expected = off / (1.0 - share * share);
    for (const TYVDynIntegratorType type : {TYVDyn_Symplectic_Euler, TYVDyn_RK4, TYVDyn_DASSL}) {
        for (const double step : {0.001, 0.005}) {
            SCOPED_TRACE(testing::Message() << "integrator " << type << ", step " << step);
            Scene scene({.gravity = {}, .step = step});
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(type);
            // The disk's centre lies 1 mm above the axis, while the two halves of the shaft meet
            // on the axis itself.
            TYVDynRigidBody *ground = scene.Rod(1.0, {}), *left = scene.Body(nullptr, 1.0, {0.01, 0.01, 0.01}, {}),
                            *disk = scene.Body(nullptr, mass, {0.004, 0.002, 0.002}, {0.5, 0, off}),
                            *right = scene.Body(nullptr, 1.0, {0.01, 0.01, 0.01}, {1, 0, 0});
            ground->SetFixed(true);
            TYVDynHingeJoint* hinge = scene.Hinge(ground, left, {}, {1, 0, 0});
            // This bearing lets its end slide, so the shaft can bend without being stretched. Like
            // the hinge it keeps the end from tilting, which makes it a clamp.
            scene.Join(scene.Factory()->CreateCylindricalJoint(ground, right), {1, 0, 0}, {1, 0, 0});
            const std::pair<TYVDynRigidBody*, TYVDynRigidBody*> halves[] = {{left, disk}, {disk, right}};
            for (const int i : {0, 1}) {
                TYVDynBeam* beam = scene.Keep(scene.Factory()->CreateBeam(halves[i].first, halves[i].second));
                beam->SetPointA(0.5 * i, 0, 0);
                beam->SetPointB(0.5 * (i + 1), 0, 0);
                beam->SetLength(0.5);
                const double second = stiffness / 2e10, moments[] = {2.0 * second, second, second};
                beam->SetSectionProperties(std::numbers::pi * 1e-4, 2e10, 0.3, moments, 0.05);
                scene.solver->AddSpring(beam);
            }
            for (TYVDynRigidBody* body : {left, disk, right}) {
                body->SetAngularDamping(0.0);
                // Starts at full speed: the disk's centre circles the axis at spin times its
                // distance, which at the top points along -y.
                scene.SetVelocity(body, {0, body == disk ? -spin * off : 0.0, 0}, {spin, 0, 0});
            }
            hinge->SetMotor(spin, 1000.0);
            while (scene.solver->GetTime() < 2.0) {
                ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
                const Vector at = scene.Position(disk);
                // Watched in each step, as a shaft that breaks out might come back by the end.
                ASSERT_LT(std::hypot(at.y, at.z), 2.0 * expected);
            }
            const Vector at = scene.Position(disk);
            EXPECT_NEAR(std::hypot(at.y, at.z), expected, 0.05 * expected);
        }
    }
}

/// As the header of beams says.
TEST(Beam, ACantileverOfPiecesIsDampedByAShareOfTheirRatio) {
    for (const int nbPieces : {4, 8}) {
        RodOfPieces rod({.radius = 0.005,
                         .modulus = 2e11,
                         .density = 7800,
                         .nbPieces = nbPieces,
                         .step = 0.001,
                         .dampingRatio = 0.1 * nbPieces * nbPieces / 4.5,
                         .airDamping = 0.0});
        for (int i = 1; i <= nbPieces; ++i) {
            const double x = static_cast<double>(i) / nbPieces;  // about the first mode
            rod.scene.SetVelocity(rod.bodies[i - 1], {0, 0, 0.01 * x * x * (3 - x)}, {0, -0.03 * x * (2 - x), 0});
        }
        double before = 0.0, now = 0.0, first = 0.0, last = 0.0;
        // The first peak counts as swing zero, so that four swings lie between the first and the
        // last peak.
        int nbSwings = -1;
        while (nbSwings < 4 && rod.scene.solver->GetTime() < 2.0) {
            rod.scene.Run(0.001);
            const double next = rod.scene.Position(rod.bodies.back()).z;
            // A peak is a place that is above the one before it and not below the next, so it is
            // known one step later.
            if (now > before && now >= next) {
                last = now;
                if (nbSwings++ < 0) first = now;
            }
            // Moves the window of three places on by one step.
            before = std::exchange(now, next);
        }
        // The logarithm of the ratio of two peaks, over 2 pi for each swing between them. The
        // setup has scaled the ratio of the pieces so that 0.1 comes out for four and for eight of
        // them.
        EXPECT_NEAR(std::log(first / last) / (2.0 * std::numbers::pi * nbSwings), 0.1, 0.01) << nbPieces;
    }
}

/// However little it resists bending: the pull is many times what would buckle a piece.
TEST(Beam, APullLaysACordStraight) {
    for (const bool isInJointCoordinates : {false, true}) {
        for (const double pull : {1.0, 6.3, 40.0}) {
            SCOPED_TRACE(testing::Message() << pull << " N" << isInJointCoordinates);
            RodOfPieces cord({.radius = 0.002,
                              .modulus = 1e9,
                              .density = 4000,
                              .isInJointCoordinates = isInJointCoordinates,
                              .airDamping = 0.99});
            // A ten-thousandth of the pull acts sideways, so the straight line it should settle on
            // ends 0.1 mm aside, half of what is allowed below.
            cord.PushEnd({pull, 0, 1e-4 * pull});
            cord.scene.Run(4.0);
            for (TYVDynRigidBody* body : cord.bodies)
                EXPECT_LT(std::hypot(cord.scene.Position(body).y, cord.scene.Position(body).z), 2e-4);
            EXPECT_LT(cord.GetHighestSpeed(), 1e-3);
        }
    }
}

/// A column that is clamped below bears its buckling load; L. Euler tells how far a small load takes its top aside, and
/// how far it bends beyond.
TEST(Beam, APushBendsAColumnAsItShould) {
    const auto getTop = [](double share) {
        RodOfPieces column({.radius = 0.002, .modulus = 2e10, .density = 8000, .step = 0.002});
        // Euler's load for a column clamped at one end, (pi / 2)² E I / L² with L = 1 m, times the
        // share.
        const double load = share * std::pow(0.5 * std::numbers::pi, 2) * column.stiffness;
        // A thousandth of the load pushes the top sideways; without it a straight column might
        // stand beyond its buckling load, and it also settles which way it bends.
        column.PushEnd({-load, 0, 1e-3 * load});
        column.scene.Run(10.0);
        return column.scene.Position(column.bodies.back()).z;
    };
    for (const double share : {0.25, 0.8}) {
        // Small sideways load on a pressed column. For a share of 0.25 the angle is pi / 4, so the
        // top goes 1e-3 * (1.2732 - 1) = 0.27 mm aside.
        const double angle = 0.5 * std::numbers::pi * std::sqrt(share), expected = 1e-3 * (std::tan(angle) / angle - 1);
        EXPECT_NEAR(getTop(share), expected, 0.05 * expected);
    }
    // Beyond the buckling load the formula above no longer holds. By the theory of large bending
    // the top then stands 0.593 of the length aside.
    EXPECT_NEAR(getTop(1.152), 0.593, 0.03);
}

/// However taut it is, and however much faster than the step its pieces swing.
TEST(Beam, ATautWireComesToRestUnderASideLoad) {
    constexpr double radius = 0.00025, modulus = 2.1e11, area = std::numbers::pi * radius * radius;
    for (const double step : {0.005, 0.01}) {
        for (const double tension : {60.0, 600.0}) {
            SCOPED_TRACE(testing::Message() << "step " << step << ", tension " << tension);
            RodOfPieces wire(
                {.radius = radius, .modulus = modulus, .density = 7850.0, .step = step, .dampingRatio = 5.0});
            for (std::size_t i = 0; i < wire.bodies.size(); ++i)
                wire.bodies[i]->SetPosition(0.1 * (i + 1.0) * (1.0 + tension / (modulus * area)), 0, 0);
            wire.bodies.back()->SetFixed(true);
            const double load = 0.003 * tension;
            TYVDynForce* push = wire.scene.Keep(wire.scene.Factory()->CreateForce(wire.bodies[4]));
            push->SetForce(0, 0, -load);
            wire.scene.solver->AddForce(push);
            wire.scene.Run(5.0);
            EXPECT_LT(wire.GetHighestSpeed(), 1e-6);
            // A force F in the middle of a string of length L and tension T lowers it by F L / (4
            // T). With F = 0.003 T that is 0.75 mm for both tensions.
            const double sag = 0.25 * load / tension;  // of a string
            EXPECT_NEAR(-wire.scene.Position(wire.bodies[4]).z, sag, 0.02 * sag);
        }
    }
}

/// In long steps, too, which would throw its light pieces about if they saw its tension too late.
TEST(Beam, ATautWireSwingsLikeAString) {
    constexpr double tension = 10.0, density = 7800.0, radius = 0.0005, modulus = 2e11, speed = 0.1;
    constexpr double area = std::numbers::pi * radius * radius;
    // The first mode of a string of 1 m, about 127 radians a second.
    const double frequency = std::numbers::pi * std::sqrt(tension / (density * area));
    for (const double step : {0.001, 0.005}) {
        SCOPED_TRACE(testing::Message() << "step " << step);
        RodOfPieces wire({.radius = radius,
                          .modulus = modulus,
                          .density = density,
                          .step = step,
                          .dampingRatio = 0.0,
                          .airDamping = 0.0});
        for (std::size_t i = 0; i < wire.bodies.size(); ++i) {
            const double at = 0.1 * (i + 1.0);
            wire.bodies[i]->SetPosition(at * (1.0 + tension / (modulus * area)), 0, 0);
            // Half a sine wave, the shape of the first mode, so that hardly any other one is
            // excited. At the far end it is zero.
            wire.scene.SetVelocity(wire.bodies[i], {0, speed * std::sin(std::numbers::pi * at), 0});
        }
        // Held only after it has been moved, so that the strain stays in the wire.
        wire.bodies.back()->SetFixed(true);
        double before = 0.0, lastCrossing = 0.0, farthest = 0.0;
        int nbCrossings = 0;
        for (double time = step; time < 2.0; time += step) {
            wire.scene.Run(step);
            const double now = wire.scene.Position(wire.bodies[4]).y;
            if (now >= 0.0 && before < 0.0) {
                // The wire starts on its way out, so each upward crossing ends a whole period; the
                // moment is interpolated between two steps.
                lastCrossing = time - step * now / (now - before);
                ++nbCrossings;
            }
            if (time > 1.5) farthest = std::max(farthest, now);
            before = now;
        }
        const double inStep = step * frequency;  // radians, which a long step cannot show as they are
        // The bound widens with the step: at 5 ms a step is 0.63 radians, which allows 14 %
        // instead of 9.
        EXPECT_NEAR(nbCrossings * 2.0 * std::numbers::pi / lastCrossing, frequency, (0.08 + 0.1 * inStep) * frequency);
        EXPECT_NEAR(farthest, speed / frequency, (0.1 + 0.1 * inStep) * speed / frequency);
    }
}

TEST(DofSpring, PullsItsJointToTheRestValue) {
    for (Case c : cases) {
        for (const bool turns : {false, true}) {
            for (const double stiffness : {50.0, 1e9}) {
                SCOPED_TRACE(testing::Message()
                             << turns << c.wallFirst << " metre " << c.metre << " step " << c.step << " " << stiffness);
                Sprung sprung(c, turns);
                // Units of the joint's value and of its stiffness: an angle has no length unit,
                // but its stiffness carries the square of it.
                const double length = turns ? 1.0 : c.metre, load = c.kilogram * (turns ? c.metre * c.metre : 1.0);
                sprung.spring->SetStiffness(stiffness * load);
                // With damping at 0.3 of the stiffness a stiff spring closes in with a time
                // constant of 0.3 s, so five seconds leave less than 1e-7 of the way.
                sprung.spring->SetDamping(0.3 * stiffness * load);
                sprung.spring->SetRestDof(0.2 * length);
                // It gives way by a tenth of the rest value, or not at all.
                sprung.spring->SetActuator(1.0 * load * length);
                sprung.scene.Run(5.0);
                double value, rate, acceleration;
                // Brings the joint's values up to the last step before they are read.
                sprung.joint->UpdateDofValues();
                sprung.joint->GetDofValues(0, value, rate, acceleration);
                // The actuator pushes against the spring, which yields by load over stiffness: 0.2
                // - 1 / 50 = 0.18 for the soft one, almost 0.2 for the stiff one.
                EXPECT_NEAR(value / length, 0.2 - 1.0 / stiffness, 1e-6);
                EXPECT_NEAR(rate / length, 0.0, 1e-6);
                // The value is that of B against A, so it changes its sign when the weight is A.
                // For the hinge this is lost in the cosine.
                const double way = c.wallFirst ? value / length : -value / length;
                EXPECT_NEAR(sprung.scene.Position(sprung.weight).x, turns ? 0.5 * std::cos(way) : way, 1e-5);
            }
        }
    }
}

TEST(BeamSection, HasTheAreaAndMomentsOfItsShape) {
    TestFactory factory;
    auto* rectangle = factory->CreateBeamSectionRectangular();
    auto* box = factory->CreateBeamSectionHollowRectangular();
    auto* iBeam = factory->CreateBeamSectionIBeam();
    auto* tBeam = factory->CreateBeamSectionTBeam();
    auto* ellipse = factory->CreateBeamSectionElliptical();
    auto* tube = factory->CreateBeamSectionThickWallTube();
    // Sevens, so that an answer written in spite of the failure would show.
    double moments[3] = {7, 7, 7};
    EXPECT_FALSE(rectangle->ComputeSecondMoments(moments)) << "no dimensions yet";
    EXPECT_EQ(moments[0], 7);

    EXPECT_TRUE(rectangle->SetDimensions(1.0, 1.5));
    // The second dimension may not be the smaller one. The refused pair must leave 1.0 by 1.5 in
    // place, as that is the shape measured below.
    EXPECT_FALSE(rectangle->SetDimensions(1.0, 0.5));
    EXPECT_TRUE(box->SetDimensions(1.0, 0.2, 1.6, 0.1));
    EXPECT_FALSE(box->SetDimensions(1.0, 0.6, 1.6, 0.1)) << "walls overlap";
    EXPECT_TRUE(iBeam->SetDimensions(1.5, 1.0, 0.2, 0.1, 0.05));
    EXPECT_FALSE(iBeam->SetDimensions(1.5, 1.0, 0.2, 0.1, -0.05));
    EXPECT_TRUE(tBeam->SetDimensions(1.5, 1.0, 0.2, 0.1, 0.0));
    EXPECT_TRUE(ellipse->SetSemiAxes(0.9, 0.5));
    // The longer semi-axis goes first; below it lies along z.
    EXPECT_FALSE(ellipse->SetSemiAxes(0.5, 0.9));
    EXPECT_TRUE(tube->SetRadii(0.8, 0.5));

    using Shape = std::function<bool(double y, double z)>;
    const auto isIn = [](double value, double half) { return std::abs(value) < half; };
    // Each section with a test of which points belong to it, written out independently of the
    // section's own formulas.
    const std::vector<std::pair<TYVDynBeamSection*, Shape>> sections = {
        {rectangle, [&](double y, double z) { return isIn(y, 0.5) && isIn(z, 0.75); }},
        {box, [&](double y, double z) { return isIn(y, 0.5) && isIn(z, 0.8) && !(isIn(y, 0.3) && isIn(z, 0.7)); }},
        {iBeam, [&](double y, double z) { return isIn(y, 0.85) && isIn(z, isIn(y, 0.65) ? 0.05 : 0.5); }},
        {tBeam, [&](double y, double z) { return y > -0.1 && y < 1.5 && isIn(z, y < 0.1 ? 0.5 : 0.05); }},
        {ellipse, [&](double y, double z) { return std::hypot(y / 0.5, z / 0.9) < 1.0; }},
        {tube, [&](double y, double z) { return std::hypot(y, z) < 0.8 && std::hypot(y, z) > 0.5; }}};
    for (const auto& [section, contains] : sections) {
        SCOPED_TRACE(section - sections.front().first);
        // Sums over the centres of a thousand by a thousand cells; the square of side 4 holds each
        // of the shapes.
        constexpr double cell = 0.004;
        double area = 0, y1 = 0, y2 = 0, z2 = 0;
        for (double y = -2.0 + cell / 2; y < 2.0; y += cell) {
            for (double z = -2.0 + cell / 2; z < 2.0; z += cell) {
                if (!contains(y, z)) continue;
                area += cell * cell;
                y1 += y * cell * cell;
                y2 += y * y * cell * cell;
                z2 += z * z * cell * cell;
            }
        }
        double computed = 0;
        ASSERT_TRUE(section->ComputeSectionArea(&computed));
        ASSERT_TRUE(section->ComputeSecondMoments(moments));
        EXPECT_NEAR(computed, area, 0.02 * area);
        EXPECT_NEAR(moments[1], z2, 0.02 * z2);
        // Moved to the centroid, which for the T does not lie at y = 0. A rectangle of 1 by 1.5
        // gives 0.125 here and 0.28125 about the other axis.
        EXPECT_NEAR(moments[2], y2 - y1 * y1 / area, 0.02 * y2);
        // The twist has no counterpart in the sums, so only its sign is checked.
        EXPECT_GT(moments[0], 0.0);
        factory->Release(section);
    }
}
