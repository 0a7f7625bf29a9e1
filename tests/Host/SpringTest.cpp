/*
 * Builds small mechanisms from bodies, joints, springs, dampers, bushings and force elements, lets
 * a solver step them and compares the outcome with closed-form mechanics: periods, speeds, loads,
 * energy and momentum. In the usual path a test makes a Scene with its units, gravity and step,
 * adds bodies, creates an element by the factory, sets its values, hands it to the solver, and
 * only then runs and measures. A scene is built anew inside the innermost loop, so cases share no
 * state. Many tests repeat a case for several step lengths and with EnableRRMode on and off, as
 * the expected number comes from physics and must not depend on either.
 */
#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "tests/Host/Scene.h"

// Springs and forces between bodies that a mechanic could work out on paper.

namespace {

constexpr double pi = std::numbers::pi;

/// Mean time between the passages of a quantity through zero, upwards.
double MeasurePeriod(Scene& scene, const std::function<double()>& quantity) {
    // Six upward passages enclose five whole periods, so the error of placing a passage within a
    // step is divided by five. The limit of 60 s is simulated time. It ends the loop for a
    // quantity that never swings, and the result is then 0, which no caller can mistake for a
    // period.
    std::vector<double> times;
    double before = quantity();
    while (times.size() < 6 && scene.solver->GetTime() < 60.0) {
        const double start = scene.solver->GetTime();
        scene.solver->Simulate();
        const double after = quantity();
        // Strict on one side and not on the other, so a value that lands exactly on zero counts
        // once: in the next step `before` is 0 and no longer negative. The same condition keeps
        // `before - after` below zero in the division.
        if (before < 0.0 && after >= 0.0) {
            // Places the passage by a straight line between the two samples. With -0.3 before and
            // 0.1 after, the fraction is -0.3 / -0.4 = 0.75, so in a step of 1 ms the passage
            // counts 0.75 ms after its start.
            times.push_back(start + before / (before - after) * (scene.solver->GetTime() - start));
        }
        before = after;
    }
    return times.size() < 6 ? 0.0 : (times.back() - times.front()) / 5.0;
}

// A fixed body of 1 cm to each side that serves as the unmoved end of joints and springs. As it is
// fixed, its mass of 1 never enters an expected value. It still has a shape, so tests that put a
// body around it switch collisions off.
TYVDynRigidBody* MakeAnchor(Scene& scene, const Vector& at = {}) {
    TYVDynRigidBody* anchor = scene.Box({0.01, 0.01, 0.01}, 1, at);
    anchor->SetFixed(true);
    return anchor;
}

/// Angle of a body's turn about an axis, as long as it is small.
double GetTurn(const TYVDynRigidBody* body, int axis) {
    double r[3][3];
    body->GetRotationMatrix(r);
    // For a turn about one axis alone this element of the matrix is the sine of the angle: axis 2
    // reads r[1][0], axis 0 reads r[2][1], axis 1 reads r[0][2]. At 0.1 rad it gives 0.0998.
    // Callers that need larger angles compare with a sine or use only the moments of passage.
    return r[(axis + 2) % 3][(axis + 1) % 3];
}

/// Far stretched springs that swing much faster than the step, at loose bodies and at doors.
TEST(Spring, ThrowsNobodyFasterThanItsEnergyAllows) {
    // A fixed seed, so the same 200 arrangements are drawn in each run and the number in a failure
    // message leads back to its case.
    std::mt19937 random(1);
    const auto draw = [&](double from, double to) { return std::uniform_real_distribution(from, to)(random); };
    // Points stay in the plane y = 0, and the hinge below turns about y. Thus a spring between two
    // of them always pulls in the plane in which the rod is free to turn.
    const auto drawPoint = [&] {
        const double x = draw(-1, 1);
        return Vector{x, 0, draw(-1, 1)};
    };
    for (int i = 0; i < 200; ++i) {
        // The step goes round in threes and the hinge in twos, so six successive values of i cover
        // each step both with a door and with a loose rod.
        const double step = i % 3 == 0 ? 0.005 : i % 3 == 1 ? 0.01 : 0.02;
        Scene scene({.gravity = {}, .step = step});
        TYVDynRigidBody *ground = scene.Rod(1.0, {}), *rod = scene.Rod(1.0, drawPoint());
        ground->SetFixed(true);
        if (i % 2 == 0) scene.Hinge(ground, rod, drawPoint(), {0, 1, 0});
        const Vector from = drawPoint(), to = drawPoint();
        // The exponent is drawn, not the stiffness, so 1e3 to 1e5 N/m is covered evenly by order
        // of magnitude. A rest length of a fifth of the distance means that four fifths of it are
        // stretch at the start: for ends 1 m apart and 1e4 N/m that is 0.5 * 1e4 * 0.64 = 3200 J.
        const double stiffness = std::pow(10.0, draw(3, 5)), length = 0.2 * (to - from).Norm();
        TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(ground, rod));
        spring->SetPointA(from.x, from.y, from.z);
        spring->SetPointB(to.x, to.y, to.z);
        spring->SetRestLength(length);
        spring->SetStiffness(stiffness);
        scene.solver->AddSpring(spring);
        // Energy of the moving rod and of the spring together. The ends are asked of the spring
        // after the move, so the stretch belongs to the same moment as the speed of the rod. The
        // ground is fixed and has no share.
        const auto measure = [&] {
            Vector a, b;
            spring->GetPointA(&a.x, &a.y, &a.z);
            spring->GetPointB(&b.x, &b.y, &b.z);
            return scene.Energy(rod) + 0.5 * stiffness * std::pow((b - a).Norm() - length, 2);
        };
        // Has to be taken after the spring is set up and before the step, as it is the bound for
        // what follows.
        const double energy = measure();
        scene.Run(step);
        // Only a gain is ruled out, with 5 % to spare. A spring that swings many times in a step
        // may lose energy here.
        EXPECT_LT(measure(), 1.05 * energy) << "spring " << i << ", step " << step;
    }
}

TEST(Spring, SwingsWithThePeriodOfItsMass) {
    // The same mechanism in several units. Where `metre` is 1000 the host counts in millimetres,
    // and lengths given to the spring are multiplied by it. The two scale factors appear in no
    // expected value below, so results must not depend on them.
    const Scene::Setup setups[] = {
        {.step = 0.001},
        {.step = 0.001, .metre = 1000, .kilogram = 0.001},
        {.step = 0.001, .scaleDistance = 100, .scaleMass = 10},
        {.step = 0.001, .kilogram = 1e6},
    };
    for (const Scene::Setup& setup : setups) {
        Scene scene(setup);
        TYVDynRigidBody *anchor = MakeAnchor(scene, {0, 0, 2}), *bob = scene.Ball(0.05, 2, {0, 0, 1});
        TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(anchor, bob));
        // Stiffness is a force per length, kg/s², so the unit of length cancels and only that of
        // mass is left. The rest length in the next line scales with the metre alone.
        spring->SetStiffness(setup.kilogram * 200);
        spring->SetRestLength(setup.metre * 0.9);
        scene.solver->AddSpring(spring);
        // The weight of 2 kg stretches 200 N/m by 0.0981 m. Anchor at 2 m less rest length 0.9 m
        // gives 1.1 m, so the bob swings about 1.0019 m. It starts at 1 m, with an amplitude of
        // just 1.9 mm, and the crossings have to be counted at this height rather than at the
        // unstretched one.
        const double sag = 2 * 9.81 / 200, middle = 1.1 - sag;
        const double period = MeasurePeriod(scene, [&] { return scene.Position(bob).z - middle; });
        // 2π * sqrt(2 / 200) is 0.628 s. Gravity moves the middle of the swing but not its period.
        EXPECT_NEAR(period, 2 * pi * std::sqrt(2.0 / 200), 1e-4);
        EXPECT_NEAR(spring->GetStiffness(), setup.kilogram * 200, 1e-9 * setup.kilogram);
        EXPECT_NEAR(spring->GetRestLength(), setup.metre * 0.9, 1e-9 * setup.metre);

        double onAnchor[6], onBob[6];
        spring->GetForces(onAnchor, onBob);
        // Newton in units of the host, kg m/s². With metres of 1000 and kilograms of 0.001 the
        // factor is 1, with kilograms of 1e6 it is a million; the tolerance grows with it.
        const double newton = setup.kilogram * setup.metre;
        // The arrays hold three forces and then three torques, so index 2 is the pull along z. At
        // a height of 1 m the spring is 0.1 m too long and lifts the bob with 20 N.
        EXPECT_NEAR(onBob[2], 200 * (1.1 - scene.Position(bob).z) * newton, 0.2 * newton);
        // Without tolerance: what acts on one end has to be exactly the opposite of what acts on
        // the other.
        EXPECT_EQ(onAnchor[2], -onBob[2]);
    }
}

/// A small weight at the end of a light arm is far easier to turn about itself than about its hinge.
TEST(Spring, KeepsAnArmSwinging) {
    constexpr double length = 0.5, widest = 0.3;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.001, 0.01, 0.02}) {
            // The product of angular frequency and step. At 0.4 and a step of 0.02 s the arm
            // swings with 20 rad/s, at a step of 0.001 s with 400 rad/s, so each step length meets
            // the same difficulty.
            for (const double turn : {0.05, 0.1, 0.2, 0.4}) {  // by which it swings on in a step
                SCOPED_TRACE(testing::Message() << inJointCoordinates << " " << step << " " << turn);
                Scene scene({.gravity = {}, .step = step});
                if (inJointCoordinates) scene.solver->EnableRRMode();
                TYVDynRigidBody *frame = scene.Body(nullptr, 1.0, {1, 1, 1}, {}),
                                *bob = scene.Ball(0.02, 1.0, {0, 0, -length});
                frame->SetFixed(true);
                bob->SetAngularDamping(0.0);
                // Moment of inertia about the hinge for 1 kg: the ball's distance squared plus two
                // fifths of its radius squared, 0.25016. A harmonic swing of amplitude 0.3 rad has
                // its highest speed at frequency times amplitude, 6 rad/s in the example above.
                const double inertia = length * length + 0.4 * 0.02 * 0.02, fastest = turn / step * widest;
                // One of the four values swaps the bodies of the hinge. That reverses the sign of
                // its angle, so the arm swings to the other side, which leaves its speed as it is;
                // the order of bodies must not matter.
                TYVDynHingeJoint* hinge =
                    turn == 0.1 ? scene.Hinge(bob, frame, {}, {0, 1, 0}) : scene.Hinge(frame, bob, {}, {0, 1, 0});
                TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(hinge, 0));
                spring->SetStiffness(inertia * turn * turn / (step * step));
                // The arm starts at angle 0 and at rest, and the spring is relaxed at 0.3 rad. So
                // it swings between 0 and 0.6 rad, with the amplitude that `fastest` counts on.
                spring->SetRestDof(widest);
                scene.solver->AddSpring(spring);
                const double period = 2.0 * pi * step / turn;
                // Five periods pass first and only the sixth is measured. A small gain or loss in
                // each swing has added up by then and shows in the peak.
                scene.Run(5.0 * period);
                double speed = 0.0;
                while (scene.solver->GetTime() < 6.0 * period) {
                    scene.solver->Simulate();
                    // The speed of the ball's centre over its distance from the hinge is the
                    // angular speed of the arm.
                    speed = std::max(speed, scene.Velocity(bob).Norm() / length);
                }
                EXPECT_NEAR(speed, fastest, 0.03 * fastest);
            }
        }
    }
}

/// The hinge leaves it one of the three axes about which a bushing turns things back.
TEST(Spring, ABushingBesideAHingeKeepsAnArmSwinging) {
    constexpr double length = 0.5, speed = 1.0, step = 0.01;
    for (const double turn : {0.05, 0.1, 0.2}) {  // by which it swings on in a step
        Scene scene({.gravity = {}, .step = step});
        TYVDynRigidBody *frame = scene.Body(nullptr, 1.0, {1, 1, 1}, {}), *bob = scene.Ball(0.02, 1.0, {0, 0, -length});
        frame->SetFixed(true);
        bob->SetAngularDamping(0.0);
        scene.Hinge(frame, bob, {}, {0, 1, 0});
        TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(frame, bob));
        bushing->SetFramesPosition(0, 0, 0);
        // Stiffness for a swing of turn / step rad/s. The ball's own 0.00016 kg m² beside 0.25 is
        // left out, as it is far below the tolerance.
        const double stiffness = length * length * turn * turn / (step * step);
        // The first three values are zero, so the bushing holds no point and only turns things
        // back. Of the three turning values, the hinge about y leaves just the middle one any
        // effect.
        const double values[] = {0, 0, 0, stiffness, stiffness, stiffness};
        bushing->SetStiffnessValues(values);
        scene.solver->AddSpring(bushing);
        // The two speeds fit the hinge: a spin of 2 rad/s about y moves a point 0.5 m below the
        // axis by 1 m/s towards -x. With speeds that do not fit, the hinge would take some of the
        // energy in the first step and the peak could not come back to `speed`.
        scene.SetVelocity(bob, {-speed, 0, 0}, {0, speed / length, 0});
        const double period = 2.0 * pi * step / turn;
        scene.Run(5.0 * period);
        double fastest = 0.0;
        while (scene.solver->GetTime() < 6.0 * period) {
            scene.solver->Simulate();
            fastest = std::max(fastest, scene.Velocity(bob).Norm());
        }
        // The bushing starts relaxed with all energy in motion, so the arm has to reach its first
        // speed again whenever it passes the lowest point.
        EXPECT_NEAR(fastest, speed, 0.02 * speed) << turn;
    }
}

TEST(Spring, IsDamped) {
    Scene scene({.gravity = {}, .step = 0.001});
    TYVDynRigidBody *anchor = MakeAnchor(scene), *bob = scene.Ball(0.05, 1, {1.1, 0, 0});
    TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(anchor, bob));
    spring->SetStiffness(100);
    spring->SetRestLength(1);
    spring->SetDamping(1);
    scene.solver->AddSpring(spring);
    // Exactly one damped period: mass 1, stiffness 100 and damping 1 give a decay of 0.5 per
    // second and sqrt(100 - 0.25) = 9.987 rad/s. The bob is then at a turning point, where a small
    // error in time hardly changes the place.
    scene.Run(2 * pi / std::sqrt(100 - 0.25));
    // Of the 0.1 m of stretch at the start, exp(-0.314) is left, that is 0.0730 m. The exponent
    // divides by 10 and not by 9.987, which shifts the result by some 0.03 mm, within the
    // tolerance of 0.1 mm.
    EXPECT_NEAR(scene.Position(bob).x - 1, 0.1 * std::exp(-0.5 * 2 * pi / 10), 1e-4);
}

TEST(Spring, ActsOnOneSideAlone) {
    struct Case {
        TYVDynSpringStateEnum state;
        double length, force;
    };
    // `force` is the spring's own pull, 10 N/m times the difference to the rest length of 1 m: 5 N
    // at 1.5 m, -5 N at 0.5 m. A state switches one of the two off, and eUnknown lets both act.
    for (const Case& c : {Case{eUnknown, 1.5, 5},
                          {eUnknown, 0.5, -5},
                          {eExtension, 1.5, 5},
                          {eExtension, 0.5, 0},
                          {eCompression, 1.5, 0},
                          {eCompression, 0.5, -5}}) {
        constexpr double moment = 1e-5;  // in which the spring keeps its length
        Scene scene({.gravity = {}, .step = moment});
        TYVDynRigidBody *anchor = MakeAnchor(scene), *bob = scene.Ball(0.05, 1, {c.length, 0, 0});
        TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(anchor, bob));
        spring->SetStiffness(10);
        spring->SetRestLength(1);
        // The actuator pulls with 2 N in all cases, also where the state has switched the spring
        // itself off.
        spring->SetActuatorForce(2);
        spring->SetSpringState(c.state);
        scene.solver->AddSpring(spring);
        scene.Run(moment);
        // For 1 kg, speed is force times time. A stretched spring gives -1e-5 * (5 + 2) = -7e-5
        // m/s, a slack one only -2e-5 m/s. In that time the bob moves by less than a nanometre, so
        // the force can count as constant.
        EXPECT_NEAR(scene.Velocity(bob).x, -moment * (c.force + 2), 1e-12) << c.state << " " << c.length;
    }
}

/// A load on a spring and a damper follows a table that shakes too fast for the spring alone. A single move of the
/// table is none of its speed.
TEST(Spring, IsDampedAgainstATableThatItsHostShakes) {
    // `own` is in rad/s and `ratio` is the part of critical damping. `shake` tells by how much the
    // table's frequency exceeds the load's own one, so the table moves with 40 rad/s and an
    // amplitude of 1 cm.
    constexpr double mass = 2.0, own = 20.0, ratio = 0.2, shake = 2.0, way = 0.01;  // in its own frequency
    for (const bool isBushing : {false, true}) {
        Scene scene({.gravity = {}, .step = 0.001});
        TYVDynRigidBody *table = MakeAnchor(scene), *load = scene.Ball(0.05, mass, {0, 0, 1});
        // 2 kg at 20 rad/s need 800 N/m, and a fifth of critical damping is 2 * 0.2 * 2 * 20 = 16
        // N s/m.
        const double stiffness = mass * own * own, damping = 2.0 * ratio * mass * own;
        if (isBushing) {
            TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(table, load));
            // Both elements behave alike along z. The turning values only have to keep the load
            // upright and enter no expectation.
            const double stiffnesses[] = {stiffness, stiffness, stiffness, 1e3, 1e3, 1e3},
                         dampings[] = {damping, damping, damping, 10, 10, 10};
            bushing->SetFramesPosition(0, 0, 1);
            bushing->SetStiffnessValues(stiffnesses);
            bushing->SetDampingValues(dampings);
            scene.solver->AddSpring(bushing);
        } else {
            TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(table, load));
            spring->SetRestLength(1);
            spring->SetStiffness(stiffness);
            spring->SetDamping(damping);
            scene.solver->AddSpring(spring);
        }
        table->SetPosition(0, 0, way);
        scene.Run(0.001);
        // The spring pushes with 800 * 0.01 = 8 N for a millisecond, which gives 2 kg a speed of
        // 0.004 m/s. If the damper took the jump of 1 cm in 1 ms for 10 m/s, it would add 160 N
        // and the speed would come out at 0.084 m/s.
        EXPECT_NEAR(std::abs(scene.Velocity(load).z), 0.001 * way * own * own, 2e-4) << isBushing;

        double farthest = 0.0;
        while (scene.solver->GetTime() < 4.0) {
            // The table is set before each step, so the solver can find its speed only from where
            // it was before. One move does not tell a speed, a row of them does.
            table->SetPosition(0, 0, way * std::cos(shake * own * scene.solver->GetTime()));
            scene.Run(0.001);
            // Watches the last second only. The swing that came from the start fades with exp(-4
            // t), and after 3 s less than a hundred-thousandth of it is left.
            if (scene.solver->GetTime() > 3.0) farthest = std::max(farthest, std::abs(scene.Position(load).z - 1.0));
        }
        // Known answer of a damped load to a shaken support: the first term is (2 * 0.2 * 2)² =
        // 0.64, the second (1 - 4)² = 9. The ratio of amplitudes is sqrt(1.64 / 9.64) = 0.41. A
        // damper that knew nothing of the table's speed would give 0.32, well outside the
        // tolerance.
        const double bySpeed = std::pow(2.0 * ratio * shake, 2), bySpring = std::pow(1.0 - shake * shake, 2);
        EXPECT_NEAR(farthest / way, std::sqrt((1.0 + bySpeed) / (bySpring + bySpeed)), 0.01) << isBushing;
    }
}

/// Its host shortens it before each step, so it pulls less and less in each.
TEST(Spring, LeavesTheLoadOnASledgeThatItDrawsAsAWinch) {
    for (const double step : {0.005, 0.01, 0.02}) {
        Scene scene({.step = step});
        scene.Floor();
        // Sizes are half extents, so the three bodies lie on each other face to face: tops at 0.2,
        // 0.4 and 0.6 m. Only friction takes the load and the box on top along.
        TYVDynRigidBody *post = MakeAnchor(scene, {8, 0, 0.1}), *sledge = scene.Box({1, 0.5, 0.1}, 500, {0, 0, 0.1}),
                        *load = scene.Box({0.2, 0.2, 0.1}, 40, {0, 0, 0.3}),
                        *top = scene.Box({0.1, 0.1, 0.1}, 10, {0, 0, 0.5});
        TYVDynSpring* rope = scene.Keep(scene.Factory()->CreateSpring(post, sledge));
        double length = 7.0;
        // From the post at x = 8 to the front of the sledge at x = 1 are 7 m, the rest length. The
        // rope starts without any pull.
        rope->SetPointA(8, 0, 0.1);
        rope->SetPointB(1, 0, 0.1);
        rope->SetRestLength(length);
        rope->SetStiffness(2e5);
        rope->SetDamping(4000);
        // A rope can pull but not push, so it acts only where it is longer than its rest length.
        rope->SetSpringState(eExtension);
        scene.solver->AddSpring(rope);
        const auto draw = [&](double end) {
            // The half step keeps rounding in the sum of steps from adding or leaving out one at
            // the end.
            while (scene.solver->GetTime() < end - 0.5 * step) {
                // Winds in 0.3 m/s. `length` lives outside the lambda, so the second call goes on
                // where the first has stopped.
                rope->SetRestLength(length -= 0.3 * step);
                scene.Run(step);
            }
        };
        // The first two seconds hold the jerk of setting off. Places are noted after that, so only
        // creep during steady motion counts.
        draw(2.0);
        const auto getPlace = [&](TYVDynRigidBody* body) { return scene.Position(body).x - scene.Position(sledge).x; };
        const double ofLoad = getPlace(load), ofTop = getPlace(top), start = scene.Position(sledge).x;
        draw(5.0);
        // Three seconds at 0.3 m/s. The sledge has to follow the rope at its speed for the
        // comparison of the load to mean anything.
        EXPECT_NEAR(scene.Position(sledge).x - start, 0.9, 0.01) << step;
        EXPECT_NEAR(getPlace(load), ofLoad, 5e-4) << step;
        EXPECT_NEAR(getPlace(top), ofTop, 5e-4) << step;
    }
}

/// It does so within a few steps, until an end stop holds its carrier.
TEST(Spring, ThrowsASliceOfToastAboutAsHighAsItsEnergyTakesIt) {
    constexpr double stiffness = 150.0, length = 0.12, way = 0.1, ofCarrier = 0.05, ofSlice = 0.04;
    // The spring is 0.12 m from its rest at the start and still 0.02 m at the stop, so it gives 75
    // * (0.0144 - 0.0004) = 1.05 J. That would lift both masses, 0.09 kg, by 1.19 m; less the 0.1
    // m up to the stop leaves 1.09 m. Carrier and slice have the same speed at the stop, so the
    // slice flies as high as the shared energy tells.
    const double left = length - way, energy = 0.5 * stiffness * (length * length - left * left),
                 height = energy / (9.81 * (ofCarrier + ofSlice)) - way;
    for (const double step : {0.001, 0.01, 1.0 / 60.0, 0.02}) {
        Scene scene({.step = step});
        TYVDynRigidBody *frame = scene.Rod(1, {}), *carrier = scene.Box({0.06, 0.05, 0.003}, ofCarrier, {}),
                        *slice = scene.Box({0.05, 0.04, 0.02}, ofSlice, {0, 0, 0.023});
        frame->SetFixed(true);
        TYVDynCylindricalJoint* guide =
            scene.Join(scene.Factory()->CreateCylindricalJoint(frame, carrier), {}, {0, 0, 1});
        // The way is limited to 0 to 0.1 m and the turn to nothing, so the joint acts as a slider
        // with stops. The upper stop has to act while the spring still pushes, or the carrier
        // would go on along with the slice.
        guide->SetLowerLimit(0, 0);
        guide->SetUpperLimit(way, 0);
        guide->SetLowerRotationLimit(0, 0);
        guide->SetUpperRotationLimit(0, 0);
        // In this joint the spring acts on freedom 1, the way along the axis; the turn is locked
        // by the limits above.
        TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(guide, 1));
        spring->SetStiffness(stiffness);
        spring->SetRestDof(length);
        scene.solver->AddSpring(spring);
        double highest = 0.0;
        // The slice leaves at about 4.6 m/s and needs 0.47 s to its highest point, so 0.8 s covers
        // the whole rise in all step lengths.
        while (scene.solver->GetTime() < 0.8) {
            scene.Run(step);
            // Height above the place where the slice leaves the carrier: 0.023 is where its centre
            // starts and `way` is how far it is carried.
            highest = std::max(highest, scene.Position(slice).z - 0.023 - way);
        }
        // Some loss is accepted, as the carrier may reach its stop within a step. A gain is
        // limited to 2 %.
        EXPECT_GT(highest, 0.85 * height) << step;
        EXPECT_LT(highest, 1.02 * height) << step;
    }
}

/// A light pouch between two springs, drawn back with a ball in front of it.
TEST(Spring, ShootsFromASlingshotWithTheEnergyOfItsSprings) {
    // Masses in kg, the draw in metres. The pouch is 8 to 50 times lighter than the ball, so it
    // would swing much faster alone than with the ball before it.
    constexpr struct {
        double stiffness, pouch, load, draw;
    } cases[] = {{300, 0.02, 0.3, 0.3}, {300, 0.02, 0.3, 0.15}, {800, 0.01, 0.5, 0.2}, {2000, 0.05, 0.4, 0.25}};
    constexpr double radius = 0.05, thickness = 0.01, width = 0.15;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.005, 0.01, 1.0 / 60.0, 0.02}) {
            for (const auto& [stiffness, pouchMass, load, draw] : cases) {
                SCOPED_TRACE(testing::Message() << inJointCoordinates << ", step " << step << ", " << stiffness);
                Scene scene({.friction = 0.0, .step = step});
                if (inJointCoordinates) scene.solver->EnableRRMode();
                TYVDynRigidBody *floor = scene.Floor(),
                                *pouch = scene.Box({thickness, radius, radius}, pouchMass, {-draw, 0, radius}),
                                *ball = scene.Ball(radius, load, {-draw + thickness + radius, 0, radius});
                // The two springs run to points at y = -0.15 and 0.15 and are relaxed when the
                // pouch is between them. Their sideways pulls cancel and the pouch goes straight
                // ahead.
                for (const double y : {-width, width}) {
                    TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(floor, pouch));
                    spring->SetPointA(0, y, radius);
                    spring->SetStiffness(stiffness);
                    spring->SetRestLength(width);
                    scene.solver->AddSpring(spring);
                }
                // Drawn back by 0.3 m a spring is 0.3354 m long, so it is stretched by 0.1854 m.
                // Two springs with half of k s² each make k s², 10.3 J at 300 N/m. Shared by 0.32
                // kg that is 8.0 m/s.
                const double stretch = std::hypot(draw, width) - width, energy = stiffness * stretch * stretch;
                double fastest = 0.0;
                while (scene.solver->GetTime() < 0.5) {
                    scene.Run(step);
                    // The speed of the pouch is followed in all steps, because its worst moment is
                    // after the ball has left, when only its own small mass is on the springs.
                    fastest = std::max(fastest, scene.Velocity(pouch).Norm());
                }
                EXPECT_NEAR(scene.Velocity(ball).x / std::sqrt(2.0 * energy / (load + pouchMass)), 1.0, 0.08);
                // Alone, the pouch can hold no more than all the energy of the springs.
                EXPECT_LT(0.5 * pouchMass * fastest * fastest, energy);
            }
        }
    }
}

/// Two limbs on spring hinges draw a string of two rods, with the arrow loose before its middle. The shot takes 34 ms.
TEST(Spring, ShootsAnArrowFromABowWithTheEnergyOfItsLimbs) {
    constexpr double limb = 0.6, root = 0.1, slack = 0.35, stiffness = 40.0, ofLimb = 0.1, ofArrow = 0.03,
                     ofNock = 0.002, ofString = 0.003;  // angles from the upright
    // Half the length of the string, chosen so that it is straight and upright when the limbs
    // stand at the angle `slack`: 0.1 + 0.6 * cos(0.35) = 0.664 m. There the string stops the
    // limbs.
    const double string = root + limb * std::cos(slack);
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.005, 0.01, 1.0 / 60.0, 0.02}) {
            for (const double bent : {0.6, 0.8, 1.0}) {
                SCOPED_TRACE(testing::Message() << inJointCoordinates << ", step " << step << ", bent to " << bent);
                Scene scene({.gravity = {}, .step = step});
                if (inJointCoordinates) scene.solver->EnableRRMode();
                // Finds the drawn bow from the angle of its limbs. At 0.8 rad the tips are 0.518 m
                // high and 0.430 m back, and half a string of 0.664 m reaches 0.415 m further, so
                // the nock is drawn to 0.845 m.
                const double height = root + limb * std::cos(bent), reach = limb * std::sin(bent),
                             draw = reach + std::sqrt(string * string - height * height);
                TYVDynRigidBody *frame = scene.Body(nullptr, 1.0, {1, 1, 1}, {}),
                                *nock = scene.Ball(0.005, ofNock, {draw, 0, 0}),
                                *arrow = scene.Box({0.35, 0.003, 0.003}, ofArrow, {draw - 0.355, 0, 0});
                frame->SetFixed(true);
                const auto addRod = [&](double mass, const Vector& from, const Vector& to) {
                    const Vector way = to - from;
                    // A thin rod has m L² / 12 across its length. About its own axis it gets a
                    // ten-thousandth of that, small but not zero, as a moment of inertia has to be
                    // positive.
                    const double across = mass * way.Norm() * way.Norm() / 12.0;
                    TYVDynRigidBody* rod = scene.Body(nullptr, mass, {across, across, 1e-4 * across}, from + 0.5 * way);
                    // The quaternion, in the order x, y, z, w, turns the z axis about y into the
                    // direction of the rod. It needs half the angle, and atan2(x, z) gives that
                    // angle for rods that point down as well.
                    const double half = 0.5 * std::atan2(way.x, way.z),
                                 orientation[] = {0, std::sin(half), 0, std::cos(half)};
                    rod->SetOrientation(orientation);
                    return rod;
                };
                // The lower limb mirrors the upper one. The axis of its hinge is reversed too, so
                // that bending has the same sign in both and the spring needs no case of its own.
                for (const double side : {1.0, -1.0}) {
                    const Vector foot = {0, 0, side * root}, tip = {reach, 0, side * height}, middle = {draw, 0, 0};
                    TYVDynRigidBody *arm = addRod(ofLimb, foot, tip), *half = addRod(ofString, tip, middle);
                    TYVDynDofSpring* spring =
                        scene.Keep(scene.Factory()->CreateDofSpring(scene.Hinge(frame, arm, foot, {0, side, 0}), 0));
                    scene.Hinge(arm, half, tip, {0, 1, 0});
                    scene.Hinge(half, nock, middle, {0, 1, 0});
                    spring->SetStiffness(stiffness);
                    // The hinge counts from where the bow is built, that is with the limbs bent.
                    // The spring is relaxed when they are upright, which lies at -bent.
                    spring->SetRestDof(-bent);
                    scene.solver->AddSpring(spring);
                }
                scene.Run(0.15);
                // Each spring gives half of 40 * (bent² - slack²), as the string stops the limbs
                // at `slack`. For 0.8 rad the two give 20.7 J.
                const double energy = stiffness * (bent * bent - slack * slack),
                             speed = std::sqrt(2.0 * energy / (ofArrow + ofNock + 2.0 / 3.0 * ofString));
                EXPECT_NEAR(-scene.Velocity(arrow).x, speed, 0.07 * speed);
            }
        }
    }
}

/// A plate on a rail with a spring behind it. The two go on as one from the blow until the spring is as long as before.
TEST(Spring, SendsABoxBackAlongTheFloorAsFastAsItsBufferWas) {
    constexpr double half = 0.1, thickness = 0.01, mass = 2.0, plateMass = 1.0, speed = 1.0;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.001, 0.01, 0.02}) {
            for (const double stiffness : {100.0, 1000.0}) {
                Scene scene({.friction = 0.0, .step = step});
                if (inJointCoordinates) scene.solver->EnableRRMode();
                // The front of the box is at -0.1 m and the face of the plate at 0, so the blow
                // comes after a tenth of a second of free sliding, and its moment within a step
                // differs with the step.
                TYVDynRigidBody *floor = scene.Floor(), *box = scene.Box({half, half, half}, mass, {-0.2, 0, half}),
                                *plate = scene.Box({thickness, half, 0.8 * half}, plateMass, {thickness, 0, half});
                scene.SetVelocity(box, {speed, 0, 0});
                TYVDynSliderJoint* rail = scene.Join(scene.Factory()->CreateSliderJoint(floor, plate), {}, {1, 0, 0});
                TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(rail, 0));
                spring->SetStiffness(stiffness);
                // No rest value is set, so the spring is relaxed where the rail was made, with the
                // plate at its starting place.
                scene.solver->AddSpring(spring);
                scene.Run(1.5);
                // The blow without rebound leaves 2 kg * 1 m/s in 3 kg, that is 0.667 m/s. The
                // spring gives that back in full, and where it is relaxed again the plate is held
                // back while the box goes on at this speed.
                EXPECT_NEAR(-scene.Velocity(box).x / (speed * mass / (mass + plateMass)), 1.0, 0.1)
                    << inJointCoordinates << ", step " << step << ", " << stiffness;
            }
        }
    }
}

/// A ram strikes a slide with a damper, which takes all of its momentum in the end.
TEST(Spring, LetsARamPushADamperAsFarAsItsMomentumTakesIt) {
    constexpr double ofRam = 2.0, ofSlide = 1.0, speed = 4.0, radius = 0.05;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.001, 0.005, 0.01, 0.02}) {
            for (const double damping : {80.0, 160.0, 320.0}) {
                SCOPED_TRACE(testing::Message() << inJointCoordinates << " step " << step << ", " << damping);
                Scene scene({.gravity = {}, .friction = 0.0, .step = step});
                if (inJointCoordinates) scene.solver->EnableRRMode();
                TYVDynRigidBody *frame = scene.Body(nullptr, 1.0, {1, 1, 1}, {}),
                                *slide = scene.Box({0.1, 0.1, 0.1}, ofSlide, {0.1, 0, 0}),
                                *ram = scene.Ball(radius, ofRam, {-radius - 0.1, 0, 0});
                frame->SetFixed(true);
                // Other damping would take momentum as well, and then the way would be shorter
                // than the damper alone allows.
                for (TYVDynRigidBody* body : {slide, ram})
                    body->SetLinearDamping(0.0);
                scene.Join(scene.Factory()->CreateSliderJoint(frame, ram), {}, {1, 0, 0});
                TYVDynSliderJoint* rail = scene.Join(scene.Factory()->CreateSliderJoint(frame, slide), {}, {1, 0, 0});
                TYVDynDofSpring* damper = scene.Keep(scene.Factory()->CreateDofSpring(rail, 0));
                damper->SetStiffness(0.0);
                damper->SetDamping(damping);
                scene.solver->AddSpring(damper);
                scene.SetVelocity(ram, {speed, 0, 0});
                // With 3 kg the motion fades with a time constant of at most 3 / 80 = 0.0375 s, so
                // after a second it is over.
                scene.Run(1.0);
                // The damper's force is damping times speed, so its impulse is damping times the
                // way, however the speed falls off. A momentum of 8 N s is used up after 0.1 m at
                // 80 N s/m, after 0.025 m at 320. The split of speed in the blow does not matter.
                const double way = ofRam * speed / damping;
                EXPECT_NEAR(scene.Position(slide).x - 0.1, way, 0.06 * way);
            }
        }
    }
}

/// They do work that is in no spring.
TEST(Spring, DrivesByItsActuatorAsAForceDoes) {
    for (const bool turns : {false, true}) {
        for (const bool isOnJoint : {false, true}) {
            Scene scene;
            // Gravity is on here, but the slider runs along x and the hinge turns about z, so
            // weight does no work in either.
            TYVDynRigidBody *anchor = MakeAnchor(scene), *rotor = scene.Rod(1, {1, 0, 0});
            TYVDynAxisJoint* joint = nullptr;
            if (turns) {
                joint = scene.Hinge(anchor, rotor, {1, 0, 0}, {0, 0, 1});
            } else {
                joint = scene.Join(scene.Factory()->CreateSliderJoint(anchor, rotor), {1, 0, 0}, {1, 0, 0});
            }
            constexpr double load = 1.0;
            // The kinds of element have different setters but one base class. Each branch sets its
            // own values and leaves the pointer here, so handing it to the scene and the solver is
            // written once.
            TYVDynSpringBase* element = nullptr;
            if (isOnJoint) {
                TYVDynDofSpring* spring = scene.Factory()->CreateDofSpring(joint, 0);
                spring->SetActuator(load);
                element = spring;
            } else if (turns) {
                TYVDynTorsionSpring* spring = scene.Factory()->CreateTorsionSpring(anchor, rotor);
                // The axis x and the reference y in both frames make the angle count about z, as
                // the hinge does.
                spring->SetAxisFrameA(0, 0, 0, 1, 0, 0, 0, 1, 0);
                spring->SetAxisFrameB(0, 0, 0, 1, 0, 0, 0, 1, 0);
                spring->SetActuatorTorque(load);
                element = spring;
            } else {
                TYVDynSpring* spring = scene.Factory()->CreateSpring(anchor, rotor);
                spring->SetActuatorForce(load);
                element = spring;
            }
            scene.solver->AddSpring(scene.Keep(element));
            scene.Run(0.5);
            double value, rate, acceleration;
            joint->GetDofValues(0, value, rate, acceleration);
            // The rod is 1 m long and 0.1 m wide, so about its centre 1 kg has (1 + 0.01) / 12 =
            // 0.084 kg m².
            const double inertia = turns ? (1.0 + 0.01) / 12.0 : 1.0;
            // A positive actuator draws the bodies together or turns them back, so the rate is
            // negative. After 0.5 s the slider has -0.5 m/s and the hinge -5.94 rad/s. Work of the
            // actuator must not be taken for a gain of energy and held back.
            EXPECT_NEAR(rate, -0.5 * load / inertia, 1e-9 / inertia) << "turns: " << turns << ", " << isOnJoint;
        }
    }
}

/// A load on a critically damped spring. The host pulls by an actuator, too, or takes the other end along.
TEST(Spring, LetsItsLoadGoOnHoweverTheHostPulls) {
    // Without a load the spring would bring 2 kg back at 5 rad/s: 50 N/m, and 20 N s/m for
    // critical damping.
    constexpr double mass = 2.0, own = 5.0, stiffness = mass * own * own, stretch = 0.2;
    for (const auto& [pull, speed] : {std::pair(40.0, 0.0), std::pair(0.0, 0.5)}) {
        for (const double step : {0.001, 0.01, 0.02}) {
            SCOPED_TRACE(testing::Message() << pull << " N, " << speed << " m/s, " << step << " s");
            Scene scene({.gravity = {}, .step = step});
            scene.solver->EnableRRMode();
            TYVDynRigidBody *end = MakeAnchor(scene), *load = scene.Rod(mass, {1.0 + stretch, 0, 0});
            TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(end, load));
            spring->SetRestLength(1.0);
            spring->SetStiffness(stiffness);
            spring->SetDamping(2.0 * mass * own);
            spring->SetActuatorForce(pull);
            double time = -3.0 * step, farthest = 0.0;  // a single move would be no speed
            for (; time < 1.0; time += step) {
                // The spring comes in when time is zero, within rounding of the sum of steps. By
                // then the end has been moved three times, so its speed is known from the first
                // step in which the damper acts.
                if (std::abs(time) < 0.5 * step) scene.solver->AddSpring(spring);
                // The end is set to where it is in the middle of the coming step, so that its
                // place stands for the average over the step.
                if (speed > 0.0) end->SetPosition(speed * (time + 0.5 * step), 0, 0);
                scene.Run(step);
                // Measured against the moving end, the load goes to rest + 1 m. A pull of 40 N
                // shifts that by -0.8 m, so the load begins 1.0 m away from it. Before the spring
                // acts t is held at 0 and the formula gives the starting place.
                const double t = std::max(time + step, 0.0), rest = -pull / stiffness, out = stretch - rest,
                             x = speed * t + rest + (out + (own * out - speed) * t) * std::exp(-own * t);
                farthest = std::max(farthest, std::abs(scene.Position(load).x - 1.0 - x));
            }
            EXPECT_LT(farthest, 1e-4);
        }
    }
}

/// Beside a brake, too stiff a spring for the step is solved with the joints. Its actuator is hardly worth mentioning.
TEST(Spring, ThrowsACarriageAsFastWhereTheHostPullsALittle) {
    // The frequency is 60 rad/s, so a step holds 0.6 rad of the swing.
    constexpr double step = 0.01, own = 0.6 / step, stretch = 0.1;
    for (const bool inJointCoordinates : {false, true}) {
        Scene scene({.gravity = {}, .step = step});
        if (inJointCoordinates) scene.solver->EnableRRMode();
        TYVDynRigidBody *anchor = MakeAnchor(scene), *carriage = scene.Rod(1.0, {1.0 + stretch, 0, 0});
        // A motor with the target 0 and at most 0.001 N is a brake. Its force is negligible beside
        // the spring's 360 N, but it is a limited force that has to be found together with the
        // joints.
        scene.Join(scene.Factory()->CreateSliderJoint(anchor, carriage), {}, {1, 0, 0})->SetMotor(0.0, 0.001);
        TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(anchor, carriage));
        spring->SetRestLength(1.0);
        spring->SetStiffness(own * own);
        spring->SetActuatorForce(0.1);
        scene.solver->AddSpring(spring);
        double fastest = 0.0;
        while (scene.solver->GetTime() < 0.1) {
            scene.Run(step);
            fastest = std::max(fastest, scene.Velocity(carriage).Norm());
        }
        // The expected peak is 60 rad/s * 0.1 m = 6 m/s, the same as without brake and actuator.
        EXPECT_NEAR(fastest, own * stretch, 0.05 * own * stretch) << inJointCoordinates;
    }
}

/// A heavy ball bends a light flap aside and goes on over its tip. The flap is too stiff for the step, and rebounds;
/// all that it can take from the ball is the energy of its spring when it is bent that far.
TEST(Spring, LetsAHeavyBallPassALightFlap) {
    constexpr double length = 0.2, overlap = 0.02, radius = 0.07, mass = 11.0, speed = 2.3;
    // A thin flap about its edge has m L² / 3, here 2.67e-4 kg m². At 300 rad/s that needs 24 N m
    // per radian, and a step of 0.01 s already holds 3 rad of its swing.
    constexpr double moment = 0.02 * length * length / 3.0, stiffness = moment * 300.0 * 300.0;
    // The lowest point of the ball is 2 cm below the tip, so the flap has to lean until cos is
    // 0.9, at 0.451 rad.
    const double bend = std::acos(1.0 - overlap / length);
    // Bending that far takes 2.44 J of the ball's 29.1 J, so at least 2.20 m/s of 2.3 m/s is left
    // even if the flap gives nothing back.
    const double least = std::sqrt(speed * speed - stiffness * bend * bend / mass);
    for (const double step : {0.01, 0.02}) {
        for (int phase = 0; phase < 10; ++phase) {
            Scene scene({.gravity = {}, .friction = 0.0, .restitution = 0.3, .step = step});
            TYVDynRigidBody* flap = scene.Box({0.002, 0.05, length / 2.0}, 0.02, {0, 0, length / 2.0});
            TYVDynHingeJoint* hinge = scene.Hinge(MakeAnchor(scene), flap, {0, 0, 0}, {0, 1, 0});
            TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(hinge, 0));
            spring->SetStiffness(stiffness);
            scene.solver->AddSpring(spring);
            // Moves the start back by tenths of the way in a step. The ball thus meets the flap at
            // ten different moments within a step.
            const double start = -0.1 - 0.1 * phase * step * speed;
            TYVDynRigidBody* ball = scene.Ball(radius, mass, {start, 0, length + radius - overlap});
            scene.SetVelocity(ball, {speed, 0, 0});
            scene.Run(0.2);
            const double end = scene.Velocity(ball).Norm();
            EXPECT_GT(end, least - 0.02 * speed) << step << ", phase " << phase;
            // The flap may return what it took but must not push the ball beyond its first speed.
            EXPECT_LT(end, 1.001 * speed) << step << ", phase " << phase;
        }
    }
}

/// Both ways to measure the angle, about an axis that is none of the coordinate axes' of the anchor.
TEST(TorsionSpring, SwingsWithThePeriodOfItsInertia) {
    for (bool hasReference : {false, true}) {
        Scene scene({.gravity = {}, .step = 0.001, .metre = 100, .scaleDistance = 0.1, .scaleMass = 2});
        // The anchor lies inside the wheel and would be pushed out of it.
        scene.solver->SetCollisionDetectionEnabled(false);
        TYVDynRigidBody* anchor = MakeAnchor(scene);
        // Turns the anchor's own axes away from those of the world. The axes of the spring are
        // given after that, so they have to be converted into the anchor's frame correctly for the
        // period to come out right.
        anchor->RotateAroundAxis(0, 0, 0, 1.0, 1, 1, 0);
        TYVDynRigidBody* wheel = scene.Cylinder(0.2, 0.01, 3, {0, 0, 0});
        wheel->SetAngularDamping(0);
        TYVDynTorsionSpring* spring = scene.Keep(scene.Factory()->CreateTorsionSpring(anchor, wheel));
        if (hasReference) {
            spring->SetAxisFrameA(0, 0, 0, 1, 0, 0, 0, 1, 0);
            spring->SetAxisFrameB(0, 0, 0, 0, 1, 0, 1, 0, 0);
        } else {
            spring->SetAxisA(0, 0, 0, 1, 0, 0);
            spring->SetAxisB(0, 0, 0, 0, 1, 0);
        }
        const double stiffness = 5e4;  // kg cm²/s², that is 5 N m
        spring->SetStiffness(stiffness);
        // The spring is relaxed 0.1 rad before the angle at the start, so the wheel swings between
        // 0 and -0.2 rad of its own turn.
        spring->SetRestAngle(pi / 2 - 0.1);
        scene.solver->AddSpring(spring);
        // Begins at the angle π/2.
        const double period = MeasurePeriod(scene, [&] { return GetTurn(wheel, 2) + 0.1; });
        // A disc has half of m r², 0.06 kg m², and 5 N m per radian give a period of 0.688 s. The
        // formula is in metres though the host counts in centimetres.
        EXPECT_NEAR(period, 2 * pi * std::sqrt(0.5 * 3 * 0.04 / 5), 1e-4) << hasReference;
        EXPECT_NEAR(spring->GetStiffness(), stiffness, 1e-9 * stiffness);
    }
}

/// Between balls that it soon brakes. Joint coordinates tell what belongs to the end of the step.
TEST(TorsionSpring, TellsTheTorqueThatAStepBeginsWith) {
    Scene scene({.gravity = {}, .step = 1e-4});
    scene.solver->SetCollisionDetectionEnabled(false);
    TYVDynRigidBody *a = scene.Ball(0.1, 1.0, {}), *b = scene.Ball(0.1, 1.0, {1, 0, 0});
    TYVDynTorsionSpring* spring = scene.Keep(scene.Factory()->CreateTorsionSpring(a, b));
    spring->SetAxisA(0, 0, 0, 1, 0, 0);
    // The second axis is a radian ahead of the first about z, so the angle is 1 at the start and
    // 0.8 above its rest.
    spring->SetAxisB(1, 0, 0, std::cos(1.0), std::sin(1.0), 0);
    spring->SetStiffness(2.0);
    spring->SetRestAngle(0.2);
    spring->SetActuatorTorque(0.3);
    spring->SetDamping(0.5);
    b->SetAngularVelocity(0, 0, 1);
    scene.solver->AddSpring(spring);
    scene.solver->Simulate();
    double onA[6], onB[6], x, y, spinOfA, spinOfB;
    spring->GetForces(onA, onB);
    a->GetAngularVelocity(x, y, spinOfA);
    b->GetAngularVelocity(x, y, spinOfB);
    // The test does not choose the mode itself but asks the solver, since the expected value
    // depends on it.
    const bool isOfEnd = scene.solver->IsRRModeEnabled();
    // Spring 2 * 0.8, actuator 0.3 and damper 0.5 * 1 make 2.4 N m at the start. A ball has only
    // 0.004 kg m², so this torque changes each spin by about 0.06 rad/s in 0.1 ms. The damper's
    // part differs noticeably between beginning and end, which the tolerance of 1e-9 would show.
    EXPECT_NEAR(onA[5], 2.0 * 0.8 + 0.3 + 0.5 * (isOfEnd ? spinOfB - spinOfA : 1.0), isOfEnd ? 1e-3 : 1e-9);
    EXPECT_NEAR(onB[5], -onA[5], 1e-12);
}

/// Tumbling plates pull at each other, and brake their turns about all axes, in a world as it stands and in one that is
/// turned.
TEST(TorsionSpring, ActsTheSameWhereverTheAxesOfTheWorldPoint) {
    const Vector axis{0.6, 0.0, 0.8};
    Vector spins[2];
    for (const int turned : {0, 1}) {
        // Leaves the part along the axis and turns the rest in the plane across it. It needs an
        // axis of length one, which 0.6 and 0.8 give. In the first pass it returns its argument
        // unchanged, so both passes run through the same code.
        const auto turn = [&](const Vector& v) {  // by a radian about the axis
            const Vector along = (v.x * axis.x + v.z * axis.z) * axis;
            return turned ? along + std::cos(1.0) * (v - along) + std::sin(1.0) * Cross(axis, v) : v;
        };
        Scene scene({.gravity = {}, .step = 0.005});
        scene.solver->SetCollisionDetectionEnabled(false);
        TYVDynRigidBody *other = scene.Box({0.1, 0.1, 0.2}, 2, {}), *plate = scene.Box({0.1, 0.2, 0.05}, 3, {});
        // The bodies are turned about the origin, where both have their centre, so they only
        // change their orientation.
        for (TYVDynRigidBody* body : {other, plate})
            if (turned) body->RotateAroundAxis(0, 0, 0, 1.0, axis.x, axis.y, axis.z);
        scene.SetVelocity(plate, {}, turn({2, 1, -3}));
        TYVDynTorsionSpring* spring = scene.Keep(scene.Factory()->CreateTorsionSpring(other, plate));
        const Vector a = turn({1, 0, 0}), reference = turn({0, 1, 0});
        spring->SetAxisFrameA(0, 0, 0, a.x, a.y, a.z, reference.x, reference.y, reference.z);
        spring->SetAxisFrameB(0, 0, 0, a.x, a.y, a.z, reference.x, reference.y, reference.z);
        spring->SetStiffness(5.0);
        spring->SetDamping(0.1);
        spring->SetRestAngle(0.5);
        scene.solver->AddSpring(spring);
        scene.Run(0.5);
        Vector spin;
        plate->GetAngularVelocity(spin.x, spin.y, spin.z);
        spins[turned] = spin;
        // Only the second pass gets here with something to do: it turns the result of the first
        // into the turned world, where the two can be compared.
        if (turned) spins[0] = turn(spins[0]);
    }
    EXPECT_LT((spins[1] - spins[0]).Norm(), 1e-6);
}

TEST(Bushing, SwingsAlongAndAboutEachAxis) {
    const double stiffness[6] = {100, 200, 300, 4, 5, 6};
    // A box with half extents a, b, c has m / 3 times the sum of the two squares across the axis.
    // About x that is 2 / 3 * (0.04 + 0.01) = 0.0333 kg m².
    const double mass = 2.0,
                 moments[3] = {mass / 3 * (0.04 + 0.01), mass / 3 * (0.09 + 0.01), mass / 3 * (0.09 + 0.04)};
    for (int i = 0; i < 6; ++i) {
        Scene scene({.gravity = {}, .step = 0.001, .scaleDistance = 10});
        TYVDynRigidBody *anchor = MakeAnchor(scene, {1, 2, 3}), *box = scene.Box({0.3, 0.2, 0.1}, mass, {1, 2, 3});
        box->SetAngularDamping(0);
        scene.solver->SetCollisionDetectionEnabled(false);
        TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(anchor, box));
        // The frames meet at the common centre, so pushing and turning do not mix, and each of the
        // six swings has its own stiffness.
        bushing->SetFramesPosition(1, 2, 3);
        bushing->SetStiffnessValues(stiffness);
        scene.solver->AddSpring(bushing);
        Vector kick[2];
        // Gives the six components of the two speeds one index, in the order in which the bushing
        // holds its stiffness. Only component i gets a kick.
        double* axis[] = {&kick[0].x, &kick[0].y, &kick[0].z, &kick[1].x, &kick[1].y, &kick[1].z};
        *axis[i] = -0.1;
        scene.SetVelocity(box, kick[0], kick[1]);
        const double period = MeasurePeriod(scene, [&] {
            const Vector p = scene.Position(box) - Vector{1, 2, 3};
            const double along[] = {p.x, p.y, p.z};
            return i < 3 ? along[i] : GetTurn(box, i - 3);
        });
        // Along an axis the mass swings, about it the moment of inertia: 2π * sqrt(2 / 100) =
        // 0.889 s along x, 2π * sqrt(0.0333 / 4) = 0.574 s about x. Mixed-up axes would show, as
        // all six stiffness values differ.
        const double inertia = i < 3 ? mass : moments[i - 3];
        EXPECT_NEAR(period, 2 * pi * std::sqrt(inertia / stiffness[i]), 1e-3) << i;
    }
}

/// A shaft in a bearing that is not as stiff upwards as sideways, and so against tilts. Its weight hangs aslant.
TEST(Bushing, CarriesShaftsLikeABearing) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.001, 0.005, 0.02}) {
            for (const int axis : {0, 1, 2}) {
                SCOPED_TRACE(testing::Message() << "axis " << axis << ", step " << step << ", " << inJointCoordinates);
                const auto along = [](int i, double value) {
                    Vector v;
                    (i == 0 ? v.x : i == 1 ? v.y : v.z) = value;
                    return v;
                };
                // The two axes across the shaft in cyclic order. For axis 2 these are 0 and 1.
                const int other = (axis + 1) % 3, last = (axis + 2) % 3;
                // Gravity pulls equally along both axes across the shaft, 14 N each on 2 kg, so
                // the weight never lies along an axis of the bearing.
                Scene scene({.gravity = along(other, -7) + along(last, -7), .step = step});
                if (inJointCoordinates) scene.solver->EnableRRMode();
                TYVDynRigidBody* shaft = scene.Body(nullptr, 2, {0.02, 0.02, 0.02}, {});
                shaft->SetAutoSleep(false);
                shaft->SetAngularDamping(0.0);
                TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(MakeAnchor(scene, {}), shaft));
                bushing->SetFramesPosition(0, 0, 0);
                double stiffness[] = {2e4, 2e4, 2e4, 1e3, 1e3, 1e3}, damping[] = {80, 80, 80, 1, 1, 1};
                // Across `other` the bearing gives way four times as easily as across `last`, and
                // the stiffness against tilts differs by twenty times. A shaft that turns in such
                // a bearing must not have its spin changed by that difference.
                stiffness[other] = 5e3;
                stiffness[3 + other] = 2e4;
                // About its own axis the shaft is free, so nothing but an error could brake it.
                stiffness[3 + axis] = damping[3 + axis] = 0.0;
                bushing->SetStiffnessValues(stiffness);
                bushing->SetDampingValues(damping);
                scene.solver->AddSpring(bushing);
                // Beside the spin of 6 rad/s it gets a slight tilt, which the damping has to take
                // away within the two seconds.
                scene.SetVelocity(shaft, {}, along(axis, 6) + along(other, 0.01));
                scene.Run(2.0);
                // 14 N over 5000 N/m is a sag of 2.8 mm, over 20000 N/m one of 0.7 mm. The load
                // hangs aslant to the pull, because the two differ.
                const Vector sag = along(other, -14 / 5e3) + along(last, -14 / 2e4);
                EXPECT_LT((scene.Position(shaft) - sag).Norm(), 1e-5);
                Vector spin;
                shaft->GetAngularVelocity(spin.x, spin.y, spin.z);
                // The spin about its axis is unchanged after twelve radians, and the tilting has
                // gone.
                EXPECT_LT((spin - along(axis, 6)).Norm(), 1e-3);
            }
        }
    }
}

/// Their loads go round with them, or hang aslant. However long the steps, that must not slow them down.
TEST(Bushing, LetsRotorsSpinOn) {
    enum Rotor { outOfTrue, overhung, behindCoupling };
    for (const Rotor rotor : {outOfTrue, overhung, behindCoupling}) {
        for (const double step : {0.005, 0.01, 0.02}) {
            SCOPED_TRACE(testing::Message() << "rotor " << rotor << ", step " << step);
            // Weight acts only on the overhung rotor, across its axis. The others show what their
            // own motion does.
            Scene scene({.gravity = {rotor == overhung ? -9.81 : 0.0, 0, 0}, .step = step});
            const double speed = 40.0;
            const auto makeShaft = [&](const Vector& at) {
                TYVDynRigidBody* shaft = scene.Body(nullptr, 2, {0.02, 0.02, 0.01}, at);
                shaft->SetAutoSleep(false);
                shaft->SetAngularDamping(0.0);
                scene.SetVelocity(shaft, {}, {0, 0, speed});
                return shaft;
            };
            TYVDynRigidBody *other = MakeAnchor(scene, {}), *shaft = nullptr;
            double stiffness[] = {1e5, 1e5, 1e5, 3e3, 3e3, 0.0};
            if (rotor == behindCoupling) {
                // The shaft made here takes the place of the anchor as the bushing's first body,
                // and the anchor goes to `ground`, which carries the hinges of both shafts.
                TYVDynRigidBody* ground = std::exchange(other, makeShaft({0, 0, -0.2}));
                // The axes of the two shafts are half a millimetre apart, so the coupling is bent
                // anew all the way round in each turn.
                shaft = makeShaft({0.0005, 0, 0.2});
                scene.Hinge(ground, other, {0, 0, -0.2}, {0, 0, 1});
                scene.Hinge(ground, shaft, {0.0005, 0, 0.2}, {0, 0, 1});
                // A coupling has to pass on the turn, so here the bushing is stiff about z, too.
                stiffness[5] = 3e3;
            } else {
                const Vector center = rotor == overhung ? Vector{0, 0, 0.25} : Vector{0.02, 0, 0.05};
                shaft = makeShaft(center);
                // A centre that is 2 cm off the axis goes round it, with speed times distance, 0.8
                // m/s along y. Without that the bushing would first have to catch the rotor.
                scene.SetVelocity(shaft, {0, speed * center.x, 0}, {0, 0, speed});
            }
            TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(other, shaft));
            bushing->SetFramesPosition(0, 0, 0);
            bushing->SetStiffnessValues(stiffness);
            scene.solver->AddSpring(bushing);
            // 120 rad, some nineteen turns. In a step of 0.02 s the shaft turns by 0.8 rad, so the
            // direction of the bushing's force changes a lot within one step.
            scene.Run(3.0);
            Vector spin;
            shaft->GetAngularVelocity(spin.x, spin.y, spin.z);
            EXPECT_NEAR(spin.z, speed, 0.02 * speed);
        }
    }
}

/// A host may change its steps whenever it likes.
TEST(Bushing, AddsNoEnergyWhenStepsChange) {
    for (const double stiffness : {1e4, 1e5, 1e6}) {
        SCOPED_TRACE(testing::Message() << "stiffness " << stiffness);
        Scene scene({.gravity = {}});
        const double speed = 40.0;
        TYVDynRigidBody* shaft = scene.Body(nullptr, 2, {0.02, 0.02, 0.01}, {0.001, 0, 0.05});
        shaft->SetAutoSleep(false);
        shaft->SetAngularDamping(0.0);
        // The centre is a millimetre off the axis and moves round it at 0.04 m/s, as in a body
        // that spins about the bearing.
        scene.SetVelocity(shaft, {0, 0.001 * speed, 0}, {0, 0, speed});
        TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(MakeAnchor(scene, {}), shaft));
        const double stiffnesses[] = {stiffness, stiffness, stiffness, 0.03 * stiffness, 0.03 * stiffness, 0.0};
        bushing->SetFramesPosition(0, 0, 0);
        bushing->SetStiffnessValues(stiffnesses);
        scene.solver->AddSpring(bushing);
        // The bushing is relaxed as it is made, so at the start all energy is in the motion, and
        // the kinetic energy alone can be compared later.
        const double energy = shaft->GetKineticEnergy();
        double most = 0.0;
        for (int i = 0; i < 600; ++i) {
            // A row of 5, 2.5 and 10 ms that repeats only after 21 steps, so changes come both
            // ways and do not keep time with the rotor. A spring that carried over a value for
            // another step length would gain a little at such changes, and the sum of these shows
            // over 600 steps.
            scene.solver->SetTimeStep(i % 7 < 3 ? 0.005 : i % 3 == 0 ? 0.0025 : 0.01);
            ASSERT_EQ(scene.solver->Simulate(), TYVDynSolver::done);
            most = std::max(most, shaft->GetKineticEnergy());
        }
        EXPECT_LT(most, 1.02 * energy);
    }
}

/// What carries the rotor swings, and has next to no inertia of its own.
TEST(Bushing, SetsNothingSpinningThatCarriesARotor) {
    for (const double step : {0.005, 0.01}) {
        SCOPED_TRACE(testing::Message() << "step " << step);
        Scene scene({.step = step});
        TYVDynRigidBody* arm = scene.Body(nullptr, 0.2, {0.002, 0.002, 0.002}, {0.2, 0, 0});
        TYVDynRigidBody* rotor = scene.Body(nullptr, 2, {0.04, 0.02, 0.02}, {0.4, 0, 0});
        // Nothing is allowed to use up energy, so a gain cannot be hidden by damping.
        for (TYVDynRigidBody* body : {arm, rotor}) {
            body->SetLinearDamping(0.0);
            body->SetAngularDamping(0.0);
        }
        auto* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(MakeAnchor(scene, {}), arm));
        joint->SetAnchorPoint(0, 0, 0);
        scene.solver->AddJoint(joint);
        TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(arm, rotor));
        // Free about x, the axis of the rotor's spin, and stiff against the other turns. The arm
        // has a tenth of the moments across the axis, so it answers the rotor's tilts much faster
        // than the rotor does.
        const double stiffness[] = {2e5, 2e5, 2e5, 0.0, 2e3, 2e3};
        bushing->SetFramesPosition(0.4, 0, 0);
        bushing->SetStiffnessValues(stiffness);
        scene.solver->AddSpring(bushing);
        // 100 rad/s with 0.04 kg m² about x is 200 J, large beside all that weight can give here.
        // A gain of 3 % would be 6 J.
        scene.SetVelocity(rotor, {}, {100, 0, 0});
        const double energy = scene.Energy(arm) + scene.Energy(rotor);
        scene.Run(3.0);
        EXPECT_LT(scene.Energy(arm) + scene.Energy(rotor), 1.03 * energy);
    }
}

/// However far they turn against each other.
TEST(Bushing, KeepsTheEnergyOfBodiesThatTumbleOnIt) {
    for (const bool inJointCoordinates : {false, true}) {
        // The default mode gets steps twenty times shorter. The run below goes by 0.01 s each
        // time, so energy is sampled at the same moments in both.
        Scene scene({.gravity = {}, .step = inJointCoordinates ? 0.01 : 0.0005});
        if (inJointCoordinates) scene.solver->EnableRRMode();
        TYVDynRigidBody *a = scene.Body(nullptr, 1, {0.008, 0.004, 0.01}, {}),
                        *b = scene.Body(nullptr, 2, {0.03, 0.03, 0.008}, {0.4, 0, 0});
        for (TYVDynRigidBody* body : {a, b}) {
            body->SetAutoSleep(false);
            body->SetAngularDamping(0.0);
        }
        TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(a, b));
        bushing->SetFramesPosition(0.2, 0, 0);
        const double stiffness[] = {500, 2000, 1000, 10, 20, 5};
        bushing->SetStiffnessValues(stiffness);
        scene.solver->AddSpring(bushing);
        scene.SetVelocity(a, {0, 0, 0.3}, {30, -20, 10});
        scene.SetVelocity(b, {}, {-15, 6, 0});
        const double start = scene.Energy(a) + scene.Energy(b);
        double most = 0.0;
        for (int i = 0; i < 300; ++i) {
            scene.Run(0.01);
            most = std::max(most, scene.Energy(a) + scene.Energy(b));
        }
        // The bushing begins relaxed and takes energy in and out, and its own share is not
        // counted. So the highest sum of the bodies' energies, rather than the last one, is set
        // against the start.
        EXPECT_NEAR(most, start, 0.05 * start) << inJointCoordinates;
    }
}

TEST(Bushing, HoldsAgainstEachAxisWithItsStiffness) {
    // The last angle is just short of half a turn. The torque has to grow with the angle itself,
    // not with its sine, which would be almost zero there.
    for (const double turn : {0.01, 1.0, 3.0}) {
        for (const int axis : {0, 1, 2}) {
            Scene scene({.gravity = {}, .step = 1e-6});
            TYVDynRigidBody *a = MakeAnchor(scene, {}), *b = scene.Body(nullptr, 1, {1, 1, 1}, {});
            TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(a, b));
            const double stiffness[] = {0, 0, 0, 4, 5, 6};
            bushing->SetStiffnessValues(stiffness);
            scene.solver->AddSpring(bushing);
            // The comparisons give 1 for the chosen axis and 0 for the others. The body is turned
            // after the frames exist, so the bushing sees the whole angle.
            b->RotateAroundAxis(0, 0, 0, turn, axis == 0, axis == 1, axis == 2);
            scene.Run(1e-6);
            double onA[6], onB[6];
            bushing->GetForces(onA, onB);
            // At 3 rad about y the torque is 5 * 3 = 15 N m. It acts on the first body in the
            // direction in which the second has been turned, and nothing appears about the other
            // axes.
            for (int i = 0; i < 3; ++i)
                EXPECT_NEAR(onA[3 + i], i == axis ? stiffness[3 + i] * turn : 0.0, 1e-9) << turn << ", " << axis;
        }
    }
}

/// A shaft swings back and forth by thirty turns, several radians a step.
TEST(TorsionSpring, CountsTurnsHoweverFastTheyAre) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {0.001, 0.01, 0.02}) {
            Scene scene({.gravity = {}, .step = step});
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *anchor = MakeAnchor(scene, {}), *shaft = scene.Body(nullptr, 1, {0.01, 0.01, 0.01}, {});
            shaft->SetAngularDamping(0.0);
            scene.Hinge(anchor, shaft, {}, {0, 0, 1});
            TYVDynTorsionSpring* spring = scene.Keep(scene.Factory()->CreateTorsionSpring(anchor, shaft));
            spring->SetAxisFrameA(0, 0, 0, 1, 0, 0, 0, 1, 0);
            spring->SetAxisFrameB(0, 0, 0, 1, 0, 0, 0, 1, 0);
            // 0.05 N m per radian on 0.01 kg m² swings at 2.24 rad/s. From 400 rad/s that reaches
            // 179 rad, or 28 turns.
            spring->SetStiffness(0.05);
            scene.solver->AddSpring(spring);
            constexpr double speed = 400.0;
            scene.SetVelocity(shaft, {}, {0, 0, speed});
            // In a step of 0.02 s the shaft can turn by 8 rad, more than once round. The
            // orientation before and after does not tell how many turns there were, so the spring
            // must get them from the speed.
            for (int i = 1; i * step < 3.0; ++i) {
                scene.Run(step);
                Vector spin;
                shaft->GetAngularVelocity(spin.x, spin.y, spin.z);
                // The speed of a harmonic swing that starts in the middle. One lost turn would
                // change the torque by 0.31 N m, which grows to an error beyond 12 rad/s in under
                // half a second.
                ASSERT_NEAR(spin.z, speed * std::cos(std::sqrt(0.05 / 0.01) * i * step), 0.03 * speed)
                    << step << " s, step " << i << (inJointCoordinates ? ", joint coordinates" : "");
            }
        }
    }
}

TEST(TorsionSpring, IsNotWoundUpByTurnsBeforeItHolds) {
    for (const bool isOld : {false, true}) {
        Scene scene({.gravity = {}});
        TYVDynRigidBody *anchor = MakeAnchor(scene, {}), *shaft = scene.Body(nullptr, 1, {0.01, 0.01, 0.01}, {});
        shaft->SetAngularDamping(0.0);
        scene.Hinge(anchor, shaft, {}, {0, 0, 1});
        const auto create = [&] {
            TYVDynTorsionSpring* spring = scene.Keep(scene.Factory()->CreateTorsionSpring(anchor, shaft));
            spring->SetAxisFrameA(0, 0, 0, 1, 0, 0, 0, 1, 0);
            spring->SetAxisFrameB(0, 0, 0, 1, 0, 0, 0, 1, 0);
            spring->SetStiffness(0.05);
            return spring;
        };
        // In one case the spring exists while the shaft turns but has not been added yet, in the
        // other it is made only afterwards. In neither may the turns count.
        TYVDynTorsionSpring* spring = isOld ? create() : nullptr;
        scene.SetVelocity(shaft, {}, {0, 0, 20});
        // 20 rad/s for 3 s are 60 rad, more than nine turns. The shaft is then stopped, so
        // whatever spin it has later comes from the spring.
        scene.Run(3.0);
        scene.SetVelocity(shaft, {});
        scene.solver->AddSpring(spring ? spring : create());
        scene.Run(0.01);
        Vector spin;
        shaft->GetAngularVelocity(spin.x, spin.y, spin.z);
        // An angle of at most half a turn gives 0.05 * π / 0.01 rad/s², and 0.16 rad/s after 0.01
        // s. Wound up by 60 rad, the spring would give 3 rad/s.
        EXPECT_LE(spin.Norm(), 0.05 * pi / 0.01 * 0.01) << isOld;
    }
}

/// The ball swings far too fast for the step.
TEST(TorsionSpring, ThrowsNoSmallBodiesAbout) {
    for (const double stiffness : {20.0, 50.0, 100.0}) {
        for (const double speed : {3.0, 12.0}) {
            Scene scene({.step = 0.01});
            // The ball of 1 kg and 1 cm has only 4e-5 kg m². At 20 N m per radian it would swing
            // at some 700 rad/s, which is 7 rad in a step.
            TYVDynRigidBody *ball = scene.Ball(0.01, 1.0, {}),
                            *plate = scene.Body(nullptr, 1.0, {0.05, 0.04, 0.05}, {0.3, 0.1, 0});
            for (TYVDynRigidBody* body : {ball, plate}) {
                body->SetAutoSleep(false);
                body->SetAngularDamping(0.0);
            }
            TYVDynPointToPointJoint* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(ball, plate));
            joint->SetAnchorPoint(0, 0, 0);
            scene.solver->AddJoint(joint);
            TYVDynTorsionSpring* spring = scene.Keep(scene.Factory()->CreateTorsionSpring(ball, plate));
            spring->SetAxisA(0, 0, 0, 1, 0, 0);
            // The second axis leans by 0.1, so the spring begins with an angle and has something
            // to do at once.
            spring->SetAxisB(0, 0, 0, 1, 0.1, 0);
            spring->SetStiffness(stiffness);
            scene.solver->AddSpring(spring);
            scene.SetVelocity(plate, {0.5, -0.5, 0.3}, {speed, -0.7 * speed, 0.3 * speed});
            const double start = scene.Energy(ball) + scene.Energy(plate);
            for (int i = 0; i < 300; ++i) {
                scene.Run(0.01);
                // The energies of the two bodies do not include the spring's. At 100 N m per
                // radian it holds 0.5 J at the start, which the allowance of 1 J covers.
                ASSERT_LT(scene.Energy(ball) + scene.Energy(plate), start + 1.0)
                    << stiffness << ", " << speed << ", " << i;
            }
        }
    }
}

/// Two free bodies that only push each other.
TEST(Bushing, KeepsMomentum) {
    Scene scene({.gravity = {}, .step = 0.001});
    TYVDynRigidBody *a = scene.Box({0.1, 0.2, 0.3}, 2, {0, 0, 0}), *b = scene.Box({0.2, 0.1, 0.1}, 3, {1, 0.2, 0});
    TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(a, b));
    const double qA[] = {0, 0, 0, 1}, qB[] = {0.1, 0.2, 0, 1};
    // The two frames have different places and orientations, so the bushing pulls, turns and
    // offsets the line of force all at once. The torques on the two bodies then have to include
    // the arm between the frames.
    bushing->SetFrames(0.4, 0, 0, qA, 0.6, 0.1, 0, qB);
    const double stiffness[6] = {100, 200, 300, 4, 5, 6}, damping[6] = {1, 1, 2, 0.1, 0, 0},
                 actuator[6] = {1, 2, 3, 0.4};
    bushing->SetStiffnessValues(stiffness);
    bushing->SetDampingValues(damping);
    bushing->SetActuatorValues(actuator);
    scene.solver->AddSpring(bushing);
    scene.SetVelocity(a, {0, 1, 0}, {0, 0, 1});
    for (TYVDynRigidBody* body : {a, b})
        body->SetAngularDamping(0);
    const Vector momentum = 2 * scene.Velocity(a) + 3 * scene.Velocity(b);
    const Vector spin = scene.AngularMomentum(a) + scene.AngularMomentum(b);
    scene.Run(2.0);
    // Makes certain that the bushing has done something; two bodies that never touched each other
    // would keep their momentum as well.
    EXPECT_GT(scene.Velocity(b).Norm(), 0.1);
    EXPECT_LT((2 * scene.Velocity(a) + 3 * scene.Velocity(b) - momentum).Norm(), 1e-9);
    // The spins alone do not stay the same, only their sum with what the moving centres
    // contribute. That is why the scene's angular momentum is compared and not the angular
    // velocities.
    EXPECT_LT((scene.AngularMomentum(a) + scene.AngularMomentum(b) - spin).Norm(), 1e-9);
}

TEST(Force, AcceleratesAndTurnsABody) {
    for (bool isBodyFixed : {false, true}) {
        Scene scene({.gravity = {}, .step = 0.001, .scaleDistance = 10, .scaleMass = 3});
        TYVDynRigidBody* box = scene.Box({0.3, 0.3, 0.3}, 2, {5, 0, 0});
        box->SetAngularDamping(0);
        TYVDynForce* force = scene.Keep(scene.Factory()->CreateForce(box));
        force->SetBodyFixed(isBodyFixed);
        // The point is given in the box's own coordinates and moves with it. A force of 1 N along
        // x at y = 0.1 gives a torque of -0.1 N m about z.
        force->SetApplicationPoint(0, 0.1, 0, box);
        force->SetForce(1, 0, 0);
        force->SetTorque(0, 0, 0.3);
        scene.solver->AddForce(force);
        // The body lists the force once the solver has it.
        EXPECT_EQ(box->GetNbForceElements(), 1);
        EXPECT_EQ(box->GetForceElement(0), force);
        scene.Run(0.5);
        // The arm gives −0.1; the moment of inertia is 0.12.
        const double turn = 0.5 * (0.3 - 0.1) / 0.12 * 0.25;
        double w[3], fx, fy, fz;
        box->GetAngularVelocity(w[0], w[1], w[2]);
        EXPECT_NEAR(GetTurn(box, 2), std::sin(turn), 0.01);
        // 1 N on 2 kg for 0.5 s. A force that keeps its direction must give that almost exactly;
        // one that turns with the box loses a little along x.
        EXPECT_NEAR(scene.Velocity(box).x, 0.25, isBodyFixed ? 0.01 : 1e-9);
        force->GetForce(&fx, &fy, &fz);
        // Forces are told in the axes of the world, so one that is fixed to the body has gained a
        // part along y, the sine of the turn.
        EXPECT_NEAR(fy, isBodyFixed ? std::sin(turn) : 0.0, 0.01);

        scene.solver->RemoveForce(force);
        const double speed = scene.Velocity(box).x;
        scene.Run(0.5);
        // Equal to the last digit, because nothing acts on the box any more.
        EXPECT_EQ(scene.Velocity(box).x, speed);
    }
}

/// What a host reads after a step belongs to where the bodies are then, whoever has found the load.
TEST(Spring, TellsItsForceAtTheEndOfTheStep) {
    for (const bool isOfJoint : {false, true}) {
        Scene scene({.gravity = {}});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *anchor = MakeAnchor(scene), *bob = scene.Ball(0.05, 1, {1.1, 0, 0});
        TYVDynSliderJoint* slider = scene.Join(scene.Factory()->CreateSliderJoint(anchor, bob), {1, 0, 0}, {1, 0, 0});
        TYVDynDofSpring* ofJoint = isOfJoint ? scene.Factory()->CreateDofSpring(slider, 0) : nullptr;
        TYVDynSpring* free = isOfJoint ? nullptr : scene.Factory()->CreateSpring(anchor, bob);
        // The joint's spring counts from where the slider was made, with the bob at 1.1 m, and the
        // free one from the anchor. Hence -0.1 and 1 stand for the same place, 1 m, and both cases
        // share one expectation.
        isOfJoint ? ofJoint->SetStiffness(400) : free->SetStiffness(400);
        isOfJoint ? ofJoint->SetRestDof(-0.1) : free->SetRestLength(1);
        TYVDynSpringBase* spring = isOfJoint ? static_cast<TYVDynSpringBase*>(ofJoint) : free;
        scene.solver->AddSpring(scene.Keep(spring));
        for (int i = 0; i < 50; ++i) {
            scene.Run(0.01);
            double onA[6], onB[6];
            spring->GetForces(onA, onB);
            // The place is read after the step, too. At 400 N/m the tolerance of 0.05 N is 0.125
            // mm, so the load of the beginning of the step would be noticed once the bob moves
            // faster than about a centimetre per second.
            EXPECT_NEAR(onB[0], -400 * (scene.Position(bob).x - 1.0), 0.05) << isOfJoint;
            EXPECT_NEAR(onA[0], -onB[0], 1e-9);
        }
    }
}

TEST(Spring, WakesWhatItPulls) {
    Scene scene;
    scene.Floor();
    // Post and box are exactly a rest length apart, so the spring does not pull and the box can go
    // to sleep.
    TYVDynRigidBody *post = MakeAnchor(scene, {2, 0, 0.1}), *box = scene.Box({0.1, 0.1, 0.1}, 1, {0, 0, 0.1});
    TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(post, box));
    spring->SetStiffness(20);
    spring->SetRestLength(2);
    scene.solver->AddSpring(spring);
    scene.Run(1.0);
    EXPECT_FALSE(box->IsAwakeDynamic());
    // The post is fixed and moved by hand, without a contact that could wake the box. Only the
    // spring connects them, now with 20 N on a box of 9.81 N.
    post->SetPosition(3, 0, 0.1);
    scene.Run(2.0);
    EXPECT_GT(scene.Position(box).x, 0.5);
    scene.Run(2.0);
    EXPECT_FALSE(box->IsAwakeDynamic());
    const double x = scene.Position(box).x;
    // Here no body moves at all; a changed value of the spring has to wake the box as well.
    spring->SetRestLength(1);
    scene.Run(2.0);
    EXPECT_GT(scene.Position(box).x, x + 0.5);
}

/// Each solver moves its own bodies; a stiff spring holds on to whoever belongs to the other as to something fixed.
TEST(Spring, PullsAMechanismTowardsThatOfAnotherSolver) {
    for (const bool isReversed : {false, true}) {
        Scene scene;
        const auto hang = [&] {
            TYVDynRigidBody* rod = scene.Rod(1.0, {0.5, 0, 0});
            scene.Hinge(MakeAnchor(scene), rod, {0, 0, 0}, {0, 1, 0});
            return rod;
        };
        TYVDynSolver* other = scene.Keep(scene.Factory()->CreateSolver(scene.solver->GetConfiguration()));
        other->SetWorld(scene.world);
        if (std::getenv("IN_JOINT_COORDINATES")) other->EnableRRMode();
        // The helper builds its mechanism in whatever solver the scene holds. Swapping makes it
        // use the other one, and the second swap puts the first back before its own rod is made.
        std::swap(scene.solver, other);
        TYVDynRigidBody* stranger = hang();
        EXPECT_EQ(scene.solver->Simulate(), TYVDynSolver::done);  // it is a mechanism from now on
        std::swap(scene.solver, other);
        TYVDynRigidBody* rod = hang();
        // The foreign body is once the first and once the second end, as either may have to be
        // taken for fixed.
        TYVDynSpring* spring = scene.Keep(isReversed ? scene.Factory()->CreateSpring(stranger, rod)
                                                     : scene.Factory()->CreateSpring(rod, stranger));
        spring->SetStiffness(1e9);
        spring->SetDamping(1e5);
        scene.solver->AddSpring(spring);
        scene.Run(1.0);
        // The other solver takes no further step, so its rod stays level. The first one's rod
        // would fall about its hinge in this time; the spring has to hold it there within a
        // millimetre.
        EXPECT_LT((scene.Position(rod) - scene.Position(stranger)).Norm(), 1e-3);
    }
}

/// Everything may be released while it is in use, and bodies may go before the forces on them.
TEST(Spring, OutlivesWhatTheHostHolds) {
    TestFactory factory;
    TYVDynSolverConfig* configuration = factory->CreateSolverConfig();
    TYVDynSolver* solver = factory->CreateSolver(configuration);
    TYVDynWorld* world = factory->CreateWorld();
    solver->SetWorld(world);
    TYVDynRigidBody *a = factory->CreateRigidBody(nullptr), *b = factory->CreateRigidBody(nullptr);
    solver->AddPhysical(a);
    solver->AddPhysical(b);
    // One force is handed to the solver and one is not. Both have to learn that their body is
    // gone.
    TYVDynForce *force = factory->CreateForce(a), *idle = factory->CreateForce(a);
    solver->AddForce(force);
    TYVDynSpring* spring = factory->CreateSpring(a, b);
    TYVDynPositionableNode* frame = spring->GetFrameA();
    // Asking again gives the same node rather than a new one.
    EXPECT_EQ(spring->GetFrameA(), frame);
    EXPECT_EQ(frame->GetParent(), a);
    EXPECT_EQ(force->GetApplicationNode()->GetParent(), a);
    solver->AddSpring(spring);
    // The host gives up its hold while the solver still uses the spring, so the pointer stays good
    // for the calls below until RemoveSpring.
    factory->Release(spring);
    EXPECT_EQ(solver->GetNbSprings(), 1);
    EXPECT_EQ(solver->GetSpring(0), spring);
    EXPECT_EQ(solver->Simulate(), TYVDynSolver::done);

    solver->RemovePhysical(a);
    factory->Release(a);
    // Neither solver nor host holds the body now. The forces do not keep it alive, but the spring
    // does, and it has to go on working in the next step.
    EXPECT_EQ(force->GetPhysical(), a) << "the spring holds it";
    EXPECT_EQ(solver->Simulate(), TYVDynSolver::done);
    // Takes away the last hold on the spring, which in turn lets go of the body. From here on
    // `spring` and `a` must not be used.
    solver->RemoveSpring(spring);
    EXPECT_EQ(force->GetPhysical(), nullptr);
    EXPECT_EQ(idle->GetPhysical(), nullptr);
    idle->SetForce(1, 2, 3);
    // The force is still in the solver and acts on nothing; the step has to succeed all the same.
    EXPECT_EQ(solver->Simulate(), TYVDynSolver::done);
    for (TYVDynObject* object : std::initializer_list<TYVDynObject*>{idle, force, b, world, solver, configuration})
        factory->Release(object);
}

TEST(Spring, LeavesNothingBehindWithoutMemory) {
    ExpectNoLeakWithoutMemory([](TYVDynFactory& factory) -> TYVDynObject* {
        TYVDynRigidBody *a = factory.CreateRigidBody(nullptr), *b = factory.CreateRigidBody(nullptr);
        TYVDynObject* spring = factory.CreateSpring(a, b);
        factory.Release(a);
        factory.Release(b);
        return spring;
    });
}

TEST(Spring, TakesItsFramesAlong) {
    Scene scene;
    TYVDynRigidBody *a = scene.Ball(0.1, 1.0, {0, 0, 0}), *b = scene.Ball(0.1, 1.0, {1, 0, 0});
    // Not given to the scene to keep, because the test itself releases the spring below.
    TYVDynSpring* spring = scene.Factory()->CreateSpring(a, b);
    spring->GetFrameA()->SetPosition(0.1, 0, 0);
    EXPECT_EQ(spring->GetFrameB()->GetParent(), b);
    scene.Factory()->Release(spring);
    // The nodes that the spring made hang on the bodies as children. When the spring goes, none
    // may be left there.
    EXPECT_EQ(a->GetNbChildren() + b->GetNbChildren(), 0);
}

/// A hundred newton metres a radian, and some damping.
TYVDynSpringBase* MakeStiffElement(Scene& scene, TYVDynSpringTypeEnum type, TYVDynRigidBody* a, TYVDynRigidBody* b,
                                   TYVDynJoint* joint) {
    constexpr double stiffness = 100.0, damping = 0.1;
    if (type == eBushing) {
        TYVDynBushing* bushing = scene.Factory()->CreateBushing(a, b);
        // Stiff and damped about z only, the axis on which the hinges turn; the other five
        // freedoms are left to the joints.
        const double k[] = {0, 0, 0, 0, 0, stiffness}, c[] = {0, 0, 0, 0, 0, damping};
        bushing->SetStiffnessValues(k);
        bushing->SetDampingValues(c);
        return bushing;
    }
    // The springs of a joint and of a torsion have setters of the same name but not from a shared
    // base, so a generic lambda serves both. Neither the scene nor the solver gets the element
    // here; that is up to the caller.
    const auto setUp = [&](auto* spring) {
        spring->SetStiffness(stiffness);
        spring->SetDamping(damping);
        return spring;
    };
    // This kind acts on the joint's own angle and needs neither of the bodies.
    if (type != eTorsionSpring) return setUp(scene.Factory()->CreateDofSpring(joint, 0));
    TYVDynTorsionSpring* spring = scene.Factory()->CreateTorsionSpring(a, b);
    spring->SetAxisFrameA(0, 0, 0, 1, 0, 0, 0, 1, 0);
    spring->SetAxisFrameB(0, 0, 0, 1, 0, 0, 0, 1, 0);
    return setUp(spring);
}

/// A motor turns a light crank, and a wheel hangs on that by an element that is stiff for its mass. A wheel alone would
/// come to the speed in 0.04 s.
TEST(Spring, MotorsDriveThroughStiffElementsInStepsOfAnyLength) {
    for (const TYVDynSpringTypeEnum type : {eTorsionSpring, eBushing, eDofSpring}) {
        for (const bool goesToPlace : {false, true}) {
            for (const double step : {1e-4, 1e-3, 0.01, 0.02}) {
                SCOPED_TRACE(testing::Message() << type << " to a place: " << goesToPlace << " step " << step);
                Scene scene({.gravity = {}, .step = step});
                scene.solver->SetMaxTimeStep(step);
                scene.solver->EnableRRMode();
                // The crank has a ten-thousandth of the wheel's moment of inertia. On 100 N m per
                // radian it alone would swing at 10000 rad/s, far beyond what these steps can
                // follow.
                TYVDynRigidBody *ground = MakeAnchor(scene), *crank = scene.Body(nullptr, 0.01, {1e-6, 1e-6, 1e-6}, {}),
                                *wheel = scene.Body(nullptr, 1.0, {0.01, 0.01, 0.01}, {});
                for (TYVDynRigidBody* body : {crank, wheel})
                    body->SetAngularDamping(0.0);
                TYVDynHingeJoint* bearing = scene.Hinge(ground, crank, {}, {0, 0, 1});
                TYVDynHingeJoint* shaft = scene.Hinge(crank, wheel, {}, {0, 0, 1});
                TYVDynDofMotorController* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
                motor->SetJoint(bearing, 0);
                motor->SetMotorType(goesToPlace ? TYVDyn_PositionMotor : TYVDyn_VelocityMotor);
                // The target is an angle or a speed, depending on the type. The motor has no more
                // than 0.5 N m for either.
                motor->SetTargetAndMaxForce(goesToPlace ? 0.7 : 2.0, 0.5);
                scene.solver->AddDofController(motor);
                scene.solver->AddSpring(scene.Keep(MakeStiffElement(scene, type, crank, wheel, shaft)));
                scene.Run(0.4);
                double angle;
                bearing->ComputeAngle(angle);
                // At constant torque the wheel needs 0.01 * 2 / 0.5 = 0.04 s to reach 2 rad/s and
                // covers half the way in that time. So 0.8 rad in 0.4 s become 0.76. The tolerance
                // grows with the step.
                EXPECT_NEAR(angle, goesToPlace ? 0.7 : 0.8 - 0.5 * 0.04 * 2.0, 0.5 * step + 0.01);
                shaft->ComputeAngle(angle);
                // 5e-3 rad is the twist of the element under the motor's full 0.5 N m. When the
                // wheel runs evenly or stands, it has to be less.
                EXPECT_NEAR(angle, 0.0, 5e-3);
            }
        }
    }
}

TEST(Spring, HangsWhereItsHostHangsItAnew) {
    for (const bool inJointCoordinates : {false, true}) {
        Scene scene;
        if (inJointCoordinates) scene.solver->EnableRRMode();
        TYVDynRigidBody *anchor = MakeAnchor(scene, {0, 0, 1}), *weight = scene.Rod(1.0, {});
        TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(anchor, weight));
        spring->SetStiffness(981.0);
        spring->SetDamping(60.0);
        spring->SetRestLength(0.0);
        spring->SetPointA(0, 0, 1);
        spring->SetPointB(0, 0, 0);
        scene.solver->AddSpring(spring);
        scene.Run(2.0);
        // With a rest length of zero the spring pulls with 981 N/m times its length, so 9.81 N
        // keep it 1 cm long and the weight hangs at 0.99 m. The damping is close to critical, and
        // two seconds suffice.
        EXPECT_NEAR(scene.Position(weight).z, 0.99, 1e-5);
        TYVDynPositionableNode* frame = scene.Keep(scene.Factory()->CreatePositionableNode());
        anchor->AddChild(frame);
        frame->SetPosition(0, 0, -0.5);  // from the anchor
        // Replaces the end while the spring is in use. The new node is a child of the anchor at 1
        // m and half a metre lower, so the spring ends at 0.5 m and the weight has to settle at
        // 0.49 m.
        spring->SetFrameA(frame);
        scene.Run(2.0);
        EXPECT_NEAR(scene.Position(weight).z, 0.49, 1e-5);
    }
}

/// A lever on a hinge, lifted against a spring that leans over as it turns.
TEST(Spring, CarriesALeverAlikeInStepsOfAnyLength) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {1e-3, 0.01, 0.02}) {
            SCOPED_TRACE(testing::Message() << inJointCoordinates << " step " << step);
            Scene scene({.step = step});
            scene.solver->SetMaxTimeStep(step);
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *ground = MakeAnchor(scene, {-1, 0, 0}), *lever = scene.Rod(3.0, {0.5, 0, 0});
            scene.Hinge(ground, lever, {}, {0, 1, 0});
            TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(ground, lever));
            // The spring stands on a point of the ground above the middle of the lever and is
            // relaxed when the lever is level. As the lever rises, its end moves on a circle and
            // the spring starts to lean.
            spring->SetPointA(0.5, 0, 0.8);
            spring->SetPointB(0.5, 0, 0);
            spring->SetRestLength(0.8);
            spring->SetStiffness(6e4);
            spring->SetDamping(4e3);
            scene.solver->AddSpring(spring);
            TYVDynForce* lift = scene.Keep(scene.Factory()->CreateForce(lever));
            lift->SetApplicationPoint(1.0, 0, 0);
            lift->SetForce(0, 0, 4000);
            scene.solver->AddForce(lift);
            scene.Run(3.0);
            const Vector middle = scene.Position(lever),
                         way = Vector{0.5, 0, 0.8} - middle;  // the spring is there, too
            // Force per metre of `way`, so that its components can be had by multiplying. It is
            // negative here, as the lifted lever presses the spring.
            const double pull = 6e4 * (way.Norm() - 0.8) / way.Norm();
            // Moments about the hinge, which must cancel at rest. The lift acts at the end, twice
            // as far out as the centre, hence the 2; weight and spring act at the centre. The last
            // term comes from the lean of the spring and would be missing in a model that keeps
            // its direction.
            const double torque = middle.x * (2 * 4000 - 3 * 9.81 + pull * way.z) - middle.z * pull * way.x;
            EXPECT_NEAR(torque, 0.0, 0.01);
        }
    }
}

/// A body whirls on a stiff spring, and a motor turns a wheel on it.
TEST(Spring, KeepsTheEnergyOfWhatWhirlsOnIt) {
    for (const double step : {1e-3, 0.01}) {
        Scene scene({.gravity = {}, .step = step});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *anchor = MakeAnchor(scene), *body = scene.Body(nullptr, 1.0, {0.01, 0.01, 0.01}, {1, 0, 0}),
                        *wheel = scene.Body(nullptr, 1.0, {0.01, 0.01, 0.01}, {1, 0, 0});
        TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(anchor, body));
        spring->SetStiffness(1e5);
        spring->SetRestLength(1.0);
        scene.solver->AddSpring(spring);
        // The motor turns wheel and body against each other. That adds spin but no push to their
        // centres, so the speed on the circle stays the same.
        scene.Hinge(body, wheel, {1, 0, 0}, {0, 0, 1})->SetMotor(1.0, 1.0);
        for (TYVDynRigidBody* moved : {body, wheel}) {
            moved->SetLinearDamping(0.0);
            // Both go round together at 3 m/s on a radius of 1 m. That takes 18 N, which stretches
            // the spring by just 0.18 mm.
            scene.SetVelocity(moved, {0, 3, 0});
        }
        scene.Run(3.0);
        // Speed is lost or gained when the direction of a stiff spring is taken from only one end
        // of the step; here it turns by 0.03 rad in the longer one.
        EXPECT_NEAR(scene.Velocity(body).Norm(), 3.0, 0.05) << "step " << step;
    }
}

/// An eccentric disc lifts a follower of 100 g once a second; its spring takes it back, a hundred times its weight.
TEST(Spring, HoldsAFollowerOnItsCam) {
    constexpr double radius = 0.03, eccentricity = 0.01, pi = std::numbers::pi;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {1e-3, 0.01, 0.02}) {
            SCOPED_TRACE(testing::Message() << inJointCoordinates << " step " << step);
            Scene scene({.friction = 0.1, .step = step});
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *anchor = MakeAnchor(scene, {0, 0, 1}), *cam = scene.Cylinder(radius, 0.01, 1.0, {}),
                            *follower = scene.Box({0.04, 0.01, 0.005}, 0.1, {0, 0, radius + 0.005});
            // The cylinder is made with its axis along z, and the hinge turns about y. It is laid
            // over first and then moved off the axis; setting the position does not undo the turn.
            cam->RotateAroundAxis(0, 0, 0, pi / 2, 1, 0, 0);
            cam->SetPosition(eccentricity, 0, 0);
            scene.Hinge(anchor, cam, {}, {0, 1, 0})->SetMotor(2 * pi, 1e3);
            auto* guide = scene.Join(scene.Factory()->CreateSliderJoint(anchor, follower), {}, {0, 0, 1});
            TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(guide, 0));
            spring->SetStiffness(2000);
            // Pressed by 2000 * 0.05 = 100 N at the start against a weight of 0.98 N, so the
            // follower should not leave the cam.
            spring->SetRestDof(-0.05);
            scene.solver->AddSpring(spring);
            while (scene.solver->GetTime() < 3.0) {
                scene.Run(step);
                // The follower is flat below, so it touches the disc at its highest point whatever
                // the angle: centre of the disc, radius, half the thickness of the follower.
                const double lifted = scene.Position(cam).z + radius + 0.005;
                // Checked in each step, both for gaps and for overlaps. With steps of 0.02 s the
                // cam's centre moves by up to 1.26 mm in a step, while the tolerance is 0.6 mm, so
                // a follower that lags a whole step fails.
                ASSERT_NEAR(scene.Position(follower).z, lifted, 1e-4 + 0.025 * step) << scene.solver->GetTime();
            }
        }
    }
}

/// The host presses 100 g or less to the floor with a thousand newtons: a loose block, or a plunger in its guide.
TEST(Forces, PressLightBodiesToTheFloor) {
    struct Case {
        double step, metre, mass, deepest;  // in millimetres
    };
    for (const Case& c : {Case{1e-4, 1, 0.1, 0.2},
                          {1e-3, 1, 0.1, 0.2},
                          {1e-3, 1000, 0.1, 0.2},
                          {0.01, 1, 0.1, 0.2},
                          {0.02, 1, 0.1, 1.0},
                          {0.01, 1, 0.001, 1.0}}) {
        for (int i = 0; i < 4; ++i) {
            // The two bits of i make all four combinations of mode and guide.
            const bool inJointCoordinates = i % 2 == 1, isGuided = i / 2 == 1;
            SCOPED_TRACE(testing::Message() << inJointCoordinates << isGuided << " step " << c.step);
            Scene scene({.step = c.step, .metre = c.metre});
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *floor = scene.Floor(), *block = scene.Box({0.05, 0.05, 0.05}, c.mass, {0, 0, 0.05});
            // A sleeping block would stay in place without any contact having to bear the force.
            block->SetAutoSleep(false);
            if (isGuided) scene.Join(scene.Factory()->CreateSliderJoint(floor, block), {}, {0, 0, 1});
            // Lets the block come to rest first, so that the force meets a contact that already
            // exists.
            scene.Run(0.1);
            TYVDynForce* force = scene.Keep(scene.Factory()->CreateForce(block));
            // A newton is kg m/s², so the force is multiplied by the unit of length. The position
            // that is read below is in metres in each case.
            force->SetForce(0, 0, -1000.0 * c.metre);
            scene.solver->AddForce(force);
            for (int k = 0; k < 100; ++k) {
                scene.Run(c.step);
                // On 1 g the force means a million m/s², or 10 km/s more in a step of 0.01 s. The
                // floor has to take all of that in the first step already. A block that is thrown
                // up fails as well as one that sinks in.
                ASSERT_NEAR(scene.Position(block).z, 0.05, 1e-3 * c.deepest);
            }
        }
    }
}

/// A wall of 60 bricks, of 100 g each, on one of which a weight of 100 kg is put.
TEST(Forces, PressNothingThroughTheFloor) {
    Scene scene;
    scene.Floor();
    std::vector<TYVDynRigidBody*> bricks;
    // Twelve rows of five. Each row is shifted by 0, 1 or 2 mm, so the edges are not exactly above
    // each other.
    for (int i = 0; i < 60; ++i)
        bricks.push_back(
            scene.Box({0.05, 0.05, 0.05}, 0.1, {0.1 * (i % 5) + 0.001 * (i / 5 % 3), 0, 0.05 + 0.1 * (i / 5)}));
    scene.Run(0.1);
    // Row 11, column 2: the middle brick of the top row. The force has to go down through eleven
    // others that together weigh far less than it.
    TYVDynForce* force = scene.Keep(scene.Factory()->CreateForce(bricks[57]));
    force->SetForce(0, 0, -1000.0);
    scene.solver->AddForce(force);
    scene.Run(0.1);
    // The lowest bricks have their centre at 0.05 m, so they may sink by no more than 5 mm.
    for (const TYVDynRigidBody* brick : bricks)
        EXPECT_GT(scene.Position(brick).z, 0.045);
}

/// A plunger of 100 g, pressed to the floor by a thousand newtons.
TEST(Spring, PressesLightBodiesToTheFloor) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {1e-4, 1e-3, 3e-3}) {
            SCOPED_TRACE(testing::Message() << inJointCoordinates << " step " << step);
            Scene scene({.step = step});
            scene.solver->SetMaxTimeStep(step);
            if (inJointCoordinates) scene.solver->EnableRRMode();
            scene.Floor();
            TYVDynRigidBody *anchor = MakeAnchor(scene, {0, 0, 1}),
                            *plunger = scene.Box({0.01, 0.01, 0.01}, 0.1, {0, 0, 0.01});
            scene.Join(scene.Factory()->CreateSliderJoint(anchor, plunger), {}, {0, 0, 1});
            TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(anchor, plunger));
            spring->SetStiffness(1e5);
            // The ends are 0.99 m apart, a centimetre less than the rest length, and 1e5 N/m make
            // 1000 N of that. Alone, the plunger would swing at 1000 rad/s, 3 rad in the longest
            // step.
            spring->SetRestLength(1.0);
            scene.solver->AddSpring(spring);
            scene.Run(0.5);
            EXPECT_NEAR(scene.Position(plunger).z, 0.01, 2e-5);
            EXPECT_LT(scene.Velocity(plunger).Norm(), 1e-3);
            double onAnchor[6], onPlunger[6];
            spring->GetForces(onAnchor, onPlunger);
            // 20 N are a fifth of a millimetre at this stiffness. The force must be the one for
            // the place on the floor, not one reduced to get through the step.
            EXPECT_NEAR(onPlunger[2], -1000.0, 20.0);
        }
    }
}

/// Weights of 10 kg on springs, with 10 g between any two of them, swing down from level. Strong damping alone leaves
/// them as they were, too.
TEST(Spring, CarriesHeavyBodiesOnLightOnesHoweverStiffOrDamped) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const double stiffness : {1e5, 1e9}) {
            for (const double damping : {0.0, 1e3, 1e7}) {
                for (const double step : {1e-3, 0.01, 0.02}) {
                    SCOPED_TRACE(testing::Message() << inJointCoordinates << " stiffness " << stiffness << " damping "
                                                    << damping << " step " << step);
                    Scene scene({.step = step});
                    scene.solver->SetMaxTimeStep(step);
                    if (inJointCoordinates) scene.solver->EnableRRMode();
                    std::vector<TYVDynRigidBody*> bodies = {MakeAnchor(scene)};
                    double energy = 0.0;
                    for (int i = 1; i <= 4; ++i) {
                        // Light and heavy bodies alternate, so all of the weight of a heavy one
                        // has to pass through a body that has a thousandth of its mass.
                        const double mass = i % 2 ? 0.01 : 10.0, moment = 0.01 * mass;
                        bodies.push_back(scene.Body(nullptr, mass, {moment, moment, moment}, {1.0 * i, 0, 0}));
                        bodies.back()->SetLinearDamping(0.0);
                        bodies.back()->SetAutoSleep(false);
                        // Each spring runs from the body before to the new one; the first hangs on
                        // the anchor. All bodies are a rest length apart at the start.
                        TYVDynSpring* spring =
                            scene.Keep(scene.Factory()->CreateSpring(bodies[bodies.size() - 2], bodies.back()));
                        spring->SetStiffness(stiffness);
                        spring->SetDamping(damping);
                        spring->SetRestLength(1.0);
                        scene.solver->AddSpring(spring);
                    }
                    scene.Run(0.6);
                    for (std::size_t i = 1; i < bodies.size(); ++i) {
                        energy += scene.Energy(bodies[i]);
                        const double length = (scene.Position(bodies[i]) - scene.Position(bodies[i - 1])).Norm();
                        // The allowance of 400 N / stiffness is the real stretch under load, 4 mm
                        // at 1e5 N/m and nothing much at 1e9. The other 2 mm are for the solver.
                        EXPECT_NEAR(length, 1.0, 0.002 + 400.0 / stiffness);
                    }
                    // The chain has to have fallen. Strong damping along the springs must not slow
                    // the swing across them.
                    EXPECT_LT(scene.Position(bodies.back()).z, -1.0);
                    // All bodies start at rest at height 0, so the sum of energies is 0 at first
                    // and should stay there. The springs' own energy is not counted, and losses
                    // get more room than gains.
                    EXPECT_LT(energy, 3.0) << "of some 300 joules";
                    EXPECT_GT(energy, -15.0);
                }
            }
        }
    }
}

/// A puck on ice is struck while a spring holds it, in both modes. However little of a swing fits into a step, it gets
/// no farther than its speed can stretch the spring.
TEST(Spring, IsStretchedNoFartherThanABlowCan) {
    constexpr double mass = 0.1, speed = 1.0;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double stiffness : {1e4, 1e5, 1e6, 1e7}) {
            Scene scene({.friction = 0.0, .step = 0.02});
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *floor = scene.Floor(), *puck = scene.Box({0.1, 0.1, 0.02}, mass, {1, 0, 0.01});
            puck->SetAutoSleep(false);
            TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(floor, puck));
            spring->SetPointA(0, 0, 0.01);
            spring->SetPointB(1, 0, 0.01);
            spring->SetStiffness(stiffness);
            spring->SetRestLength(1.0);
            scene.solver->AddSpring(spring);
            // The puck settles on the floor with the spring relaxed before it is struck.
            scene.Run(0.1);
            scene.SetVelocity(puck, {speed, 0, 0});
            // All of its motion turned into stretch: 3.2 mm at 1e4 N/m, 0.1 mm at 1e7 N/m. In a
            // step of 0.02 s the puck would go 20 mm if the spring answered only at its end.
            const double farthest = speed * std::sqrt(mass / stiffness);
            for (int i = 0; i < 10; ++i) {
                scene.solver->Simulate();
                // Ten steps are checked one by one, as the first may go too far and a later one
                // may throw the puck out on the other side.
                EXPECT_LT(std::abs(scene.Position(puck).x - 1.0), 1.1 * farthest)
                    << inJointCoordinates << " " << stiffness << " step " << i;
            }
        }
    }
}

/// The same on a rail with a weak brake, which keeps the spring from being followed within the step.
TEST(Spring, IsStretchedNoFartherThanABlowCanBesideABrake) {
    constexpr double mass = 0.1, speed = 1.0;
    for (const double stiffness : {1e4, 1e5, 1e6, 1e7}) {
        Scene scene({.gravity = {}, .step = 0.02});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *anchor = MakeAnchor(scene), *slide = scene.Body(nullptr, mass, {0.01, 0.01, 0.01}, {1, 0, 0});
        auto* rail = scene.Join(scene.Factory()->CreateSliderJoint(anchor, slide), {}, {1, 0, 0});
        TYVDynDofMotorController* brake = scene.Keep(scene.Factory()->CreateDofMotorController());
        brake->SetJoint(rail, 0);
        brake->SetMotorType(TYVDyn_VelocityMotor);
        // The motor has the target 0 and at most a thousandth of a newton. It can take no
        // noticeable energy, so the limit is the same as without it.
        brake->SetTargetAndMaxForce(0.0, 1e-3);
        scene.solver->AddDofController(brake);
        TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(anchor, slide));
        spring->SetStiffness(stiffness);
        spring->SetRestLength(1.0);
        scene.solver->AddSpring(spring);
        scene.SetVelocity(slide, {speed, 0, 0});
        const double farthest = speed * std::sqrt(mass / stiffness);
        for (int i = 0; i < 10; ++i) {
            scene.solver->Simulate();
            EXPECT_LT(std::abs(scene.Position(slide).x - 1.0), 1.1 * farthest) << stiffness << " step " << i;
        }
    }
}

/// Two rods tumble as one.
TEST(Bushing, WeldsBodiesHoweverStiffOrDamped) {
    for (const bool inJointCoordinates : {false, true}) {
        // Naming the type in the first pair lets the others be written as plain lists. Either the
        // spring or the damper may be the one that makes the connection rigid.
        for (const auto& [stiffness, damping] : {std::pair{1e5, 1e5}, {1e7, 0.0}, {1e9, 1e3}, {1e5, 1e7}}) {
            for (const double step : {1e-3, 0.01, 0.02}) {
                SCOPED_TRACE(testing::Message()
                             << inJointCoordinates << " " << stiffness << " " << damping << " step " << step);
                Scene scene({.gravity = {}, .step = step});
                scene.solver->SetMaxTimeStep(step);
                if (inJointCoordinates) scene.solver->EnableRRMode();
                TYVDynRigidBody *a = scene.Rod(1.0, {-0.5, 0, 0}), *b = scene.Rod(2.0, {0.5, 0, 0});
                TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(a, b));
                const double k[] = {stiffness, stiffness, stiffness, stiffness, stiffness, stiffness},
                             d[] = {damping, damping, damping, damping, damping, damping};
                bushing->SetFramesPosition(0, 0, 0);
                bushing->SetStiffnessValues(k);
                bushing->SetDampingValues(d);
                scene.solver->AddSpring(bushing);
                const Vector spin = {1, 2, 3};
                // Speeds of one rigid body that turns about the origin, where the rods meet. Thus
                // the bushing has nothing to correct at first, and the energy at the start is all
                // in the common motion.
                scene.SetVelocity(a, Cross(spin, {-0.5, 0, 0}), spin);
                scene.SetVelocity(b, Cross(spin, {0.5, 0, 0}), spin);
                for (TYVDynRigidBody* body : {a, b})
                    body->SetLinearDamping(0.0);
                const double energy = scene.Energy(a) + scene.Energy(b);
                scene.Run(1.0);
                EXPECT_NEAR((scene.Position(a) - scene.Position(b)).Norm(), 1.0, 1e-3);
                // A hold this stiff may neither feed the tumbling nor brake it, though a damper of
                // 1e7 would stop any motion between the two at once.
                EXPECT_NEAR(scene.Energy(a) + scene.Energy(b), energy, 0.015 * energy);
            }
        }
    }
}

/// A box hangs on a bushing, a stiff hinge presses the next body to the floor, and that holds a third one.
TEST(Spring, LetsWhatItPressesToTheFloorComeToRest) {
    struct {
        bool isBall[3];
        double rest;
    } const cases[] = {{{false, false, true}, -0.5}, {{true, true, true}, -0.3}, {{true, true, true}, 0.5}};
    // -1 stands for the default mode. The others are types of integrator, which are set only after
    // joint coordinates have been switched on.
    for (const int integrator : {-1, static_cast<int>(TYVDyn_RK4), static_cast<int>(TYVDyn_ImplicitEuler)}) {
        for (const auto& [isBall, rest] : cases) {
            Scene scene({.step = 0.02});
            if (integrator >= 0) {
                scene.solver->EnableRRMode();
                scene.solver->SetIntegratorType(static_cast<TYVDynIntegratorType>(integrator));
            }
            TYVDynRigidBody *floor = scene.Floor(), *bodies[3];
            const double sizes[] = {0.07, 0.14, 0.07}, masses[] = {0.7, 2.5, 0.3}, heights[] = {0.28, 0.14, 0.09};
            for (int i = 0; i < 3; ++i) {
                const Vector at = {0.35 * i, 0, heights[i]};
                const double size = sizes[i];
                bodies[i] = isBall[i] ? scene.Ball(size, masses[i], at) : scene.Box({size, size, size}, masses[i], at);
                // Rest has to come from the forces being in balance and not from being put to
                // sleep.
                bodies[i]->SetAutoSleep(false);
            }
            // Stiffness and damping against turns are a twentieth of those against shifts. The
            // bushing is relaxed as the bodies lie when it is made.
            const auto hold = [&](TYVDynRigidBody* a, TYVDynRigidBody* b, const Vector& at, double k, double d) {
                TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(a, b));
                const double stiffness[] = {k, k, k, 0.05 * k, 0.05 * k, 0.05 * k},
                             damping[] = {d, d, d, 0.05 * d, 0.05 * d, 0.05 * d};
                bushing->SetFramesPosition(at.x, at.y, at.z);
                bushing->SetStiffnessValues(stiffness);
                bushing->SetDampingValues(damping);
                scene.solver->AddSpring(bushing);
            };
            hold(floor, bodies[0], {0, 0, 0.64}, 1000.0, 5.0);
            hold(bodies[1], bodies[2], {0.52, 0, 0.12}, 1300.0, 4.0);
            TYVDynDofSpring* spring = scene.Keep(
                scene.Factory()->CreateDofSpring(scene.Hinge(bodies[0], bodies[1], {0.15, 0, 0.24}, {0, 1, 0}), 0));
            spring->SetStiffness(4000.0);
            spring->SetDamping(4.5);
            // With 4000 N m per radian, an angle of half a radian is a torque of 2000 N m at the
            // start, which presses bodies of a few kilograms on the floor or lifts them.
            spring->SetRestDof(rest);
            scene.solver->AddSpring(spring);
            scene.Run(3.0);
            // After three seconds even the contact that carries most of the load may not keep any
            // of the three shaking.
            for (const TYVDynRigidBody* body : bodies)
                EXPECT_LT(scene.Velocity(body).Norm(), 0.05) << integrator << ", " << rest;
        }
    }
}

/// The box swings 8 cm and more above the floor, up to many times in a step. At its speed it would reach the floor
/// within one, so the solver has to ask both the spring and the floor.
TEST(Spring, SwingsAboveTheFloorWithoutGainingEnergy) {
    constexpr double rest = 0.05, mass = 0.13;
    for (const double stiffness : {4e3, 1.6e4, 2e5}) {
        for (const double step : {0.001, 0.005, 0.01, 0.02}) {
            Scene scene({.step = step});
            scene.solver->EnableRRMode();
            // The underside starts 8 cm above the floor, and the spring is relaxed 5 cm higher, so
            // the box swings between 0.18 and 0.28 m and never comes near the floor.
            TYVDynRigidBody *floor = scene.Floor(), *box = scene.Box({0.1, 0.1, 0.1}, mass, {0, 0, 0.18});
            box->SetAutoSleep(false);
            TYVDynJoint* rail = scene.Join(scene.Factory()->CreateSliderJoint(floor, box), {0, 0, 0.18}, {0, 0, 1});
            TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(rail, 0));
            spring->SetStiffness(stiffness);
            spring->SetRestDof(rest);
            scene.solver->AddSpring(spring);
            const auto measureEnergy = [&] {
                // The rail counts from the starting height of 0.18 m, and the spring's rest is 5
                // cm above that.
                const double stretch = scene.Position(box).z - 0.18 - rest;
                return scene.Energy(box) + 0.5 * stiffness * stretch * stretch;
            };
            const double stored = 0.5 * stiffness * rest * rest, start = measureEnergy();
            double most = start;
            while (scene.solver->GetTime() < 2.0) {
                scene.solver->Simulate();
                // At 2e5 N/m the box swings at 1240 rad/s, about four times in a step of 0.02 s.
                // Even at 4e3 N/m its top speed of 8.8 m/s would carry it 17 cm in such a step,
                // twice the distance to the floor.
                most = std::max(most, measureEnergy());
            }
            // The gain has to stay below what the spring holds at the start, 5 J for the softest
            // one.
            EXPECT_LT(most - start, stored) << stiffness << " N/m, " << step << " s";
        }
    }
}

/// Whatever swings on it, and however fast: in so few steps it stopped the box.
TEST(Spring, LeavesABoxOnIceItsMomentum) {
    constexpr double step = 0.01, heavy = 10.0, light = 1.0, speed = 0.1, swing = 1.0;
    for (const double period : {4.0, 6.0, 12.0}) {
        Scene scene({.friction = 0.0, .step = step});
        scene.Floor();
        TYVDynRigidBody *box = scene.Box({0.1, 0.1, 0.1}, heavy, {0, 0, 0.1}), *weight = scene.Rod(light, {0, 0, 0.1});
        TYVDynJoint* rail = scene.Join(scene.Factory()->CreateSliderJoint(box, weight), {0, 0, 0.1}, {1, 0, 0});
        TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(rail, 0));
        const double rate = 2.0 * std::numbers::pi / (period * step);
        // Neither end is fixed, so the swing depends on the reduced mass, 10 * 1 / 11 = 0.909 kg.
        // With it one swing takes exactly the given number of steps.
        spring->SetStiffness(heavy * light / (heavy + light) * rate * rate);
        scene.solver->AddSpring(spring);
        scene.SetVelocity(box, {speed, 0, 0});
        scene.SetVelocity(weight, {speed + swing, 0, 0});
        scene.Run(1.0);
        // Only the sum can be told beforehand, 10 * 0.1 + 1 * 1.1 = 2.1 N s, as the spring passes
        // momentum to and fro. There is no friction, so nothing may leave it.
        const double momentum = heavy * scene.Velocity(box).x + light * scene.Velocity(weight).x;
        EXPECT_NEAR(momentum, heavy * speed + light * (speed + swing), 0.01) << period << " steps";
    }
}

/// The plate alone would swing too fast for the step, and the load with it lost a tenth of its height in 4 s.
TEST(Spring, KeepsAHeavyLoadSwingingOnALightPlate) {
    constexpr double light = 1.0, heavy = 50.0, period = 0.5, height = 1.0, half = 0.02;
    // For plate and load together at 12.6 rad/s. The sag under both weights is g over the
    // frequency squared, 6.2 cm, whatever the mass.
    const double rate = 2.0 * std::numbers::pi / period, stiffness = (light + heavy) * rate * rate,
                 sag = 9.81 / (rate * rate), start = height + 0.5 * sag;
    for (const double step : {0.005, 0.01}) {
        Scene scene({.step = step});
        TYVDynRigidBody *floor = scene.Floor(), *plate = scene.Box({0.2, 0.2, half}, light, {0, 0, start});
        scene.Box({0.1, 0.1, 0.1}, heavy, {0, 0, start + half + 0.1});
        TYVDynJoint* rail = scene.Join(scene.Factory()->CreateSliderJoint(floor, plate), {0, 0, start}, {0, 0, 1});
        TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(rail, 0));
        spring->SetStiffness(stiffness);
        // The spring is relaxed half a sag above the start and the balance lies half a sag below
        // it, so the plate swings by half a sag to each side. The acceleration stays at half of g,
        // and the load never lifts off.
        spring->SetRestDof(0.5 * sag);
        scene.solver->AddSpring(spring);
        scene.Run(4.0);
        double highest = -HUGE_VAL, lowest = HUGE_VAL;
        // A little more than a period, so that both turning points are in it whatever the phase
        // after eight swings.
        while (scene.solver->GetTime() < 4.0 + 1.1 * period) {
            scene.solver->Simulate();
            highest = std::max(highest, scene.Position(plate).z);
            lowest = std::min(lowest, scene.Position(plate).z);
        }
        EXPECT_NEAR(highest - lowest, sag, 0.08 * sag) << step;
    }
}

/// A flap strikes the floor by a spring that would turn it about several times in a step.
TEST(Spring, TurnsAFlapToTheFloorWithoutGainingEnergy) {
    for (const double stiffness : {500.0, 2e3, 4e3}) {
        for (const double step : {0.005, 0.01, 0.02}) {
            Scene scene({.step = step});
            scene.solver->EnableRRMode();
            TYVDynRigidBody *floor = scene.Floor(), *flap = scene.Box({0.1, 0.1, 0.1}, 0.5, {0.3, 0, 0.15});
            flap->SetAutoSleep(false);
            constexpr double rest = 0.4;
            TYVDynDofSpring* spring =
                scene.Keep(scene.Factory()->CreateDofSpring(scene.Hinge(floor, flap, {0.2, 0, 0.15}, {0, 1, 0}), 0));
            spring->SetStiffness(stiffness);
            spring->SetRestDof(rest);
            scene.solver->AddSpring(spring);
            const double stored = 0.5 * stiffness * rest * rest;
            while (scene.solver->GetTime() < 1.0) {
                scene.solver->Simulate();
                const Vector arm = scene.Position(flap) - Vector{0.2, 0, 0.15};
                // Angle of the arm from the hinge to the centre, counted downwards as the hinge
                // does, less the rest.
                const double stretch = std::atan2(-arm.z, arm.x) - rest;
                // Spring and motion together may exceed the stored energy, 40 J at 500 N m per
                // radian, by a tenth. The extra joule leaves room for the weight, 0.5 kg at 0.15 m
                // or 0.74 J.
                ASSERT_LT(scene.Energy(flap) + 0.5 * stiffness * stretch * stretch, 1.1 * stored + 1.0)
                    << stiffness << " N m, " << step << " s";
            }
        }
    }
}

/// It has nothing to do, but answers each push of the floor.
TEST(Bushing, LeavesWhatLiesOnTheFloorThere) {
    for (const int integrator : {-1, static_cast<int>(TYVDyn_RK4), static_cast<int>(TYVDyn_DASSL)}) {
        for (const double stiffness : {1e3, 1e4, 1e6}) {
            Scene scene({.step = 0.02});
            if (integrator >= 0) {
                scene.solver->EnableRRMode();
                scene.solver->SetIntegratorType(static_cast<TYVDynIntegratorType>(integrator));
            }
            TYVDynRigidBody *floor = scene.Floor(), *box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.1});
            box->SetAutoSleep(false);
            TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(floor, box));
            // The frames lie 0.4 m above the centre of the box. A push of the floor that is not
            // quite even turns the box, and at that arm the bushing answers with a shift as well.
            bushing->SetFramesPosition(0, 0, 0.5);
            const double k = stiffness, turning = 0.1 * k, values[] = {k, k, k, turning, turning, turning};
            bushing->SetStiffnessValues(values);
            scene.solver->AddSpring(bushing);
            scene.Run(2.0);
            // The bushing is relaxed where the box lies, so floor and weight alone decide its
            // height.
            EXPECT_NEAR(scene.Position(box).z, 0.1, 1e-3) << integrator << ", " << stiffness;
            EXPECT_LT(scene.Velocity(box).Norm(), 0.01) << integrator << ", " << stiffness;
        }
    }
}

/// It turns fast, but hardly comes nearer.
TEST(Bushing, KeepsTheEnergyOfWhatSpinsFarAway) {
    Scene scene({.gravity = {}});
    TYVDynRigidBody *post = scene.Rod(1.0, {}), *ball = scene.Ball(0.14, 8.0, {0.25, 0, 0});
    post->SetFixed(true);
    ball->SetAutoSleep(false);
    ball->SetAngularDamping(0.0);
    ball->SetLinearDamping(0.0);
    TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(post, ball));
    const double k = 25.0, stiffness[] = {k, k, k, 0, 0, 0};
    bushing->SetFramesPosition(0, 0, 0);
    bushing->SetStiffnessValues(stiffness);
    scene.solver->AddSpring(bushing);
    // Moved only now, after the bushing was made with the ball at 0.25 m. Its end on the ball is
    // thus 5 m from the post, and the spring holds some 313 J.
    ball->SetPosition(0, 0, -5.0);
    scene.SetVelocity(ball, {}, {20.0, 0, 0});
    const auto measureEnergy = [&] {
        Vector end;
        bushing->GetFrameBPosition(&end.x, &end.y, &end.z);
        // The other end stays at the origin with the fixed post, so the distance of this end from
        // the origin is the whole stretch.
        return scene.Energy(ball) + 0.5 * k * end.Norm() * end.Norm();
    };
    const double atStart = measureEnergy();
    // The pull brings 8 kg round at 1.8 rad/s, so after 0.4 s the ball is still far away. A force
    // worked out with the long arm must not be mixed up with the fast spin.
    scene.Run(0.4);
    EXPECT_NEAR(measureEnergy(), atStart, 0.15 * atStart);
}

/// Two boxes tumble on a torsion spring, and a third one hangs on the second by a plain spring.
TEST(TorsionSpring, TumblesBesideOtherSpringsWithoutGainingEnergy) {
    Scene scene({.gravity = {}});
    TYVDynRigidBody* boxes[3];
    for (int i = 0; i < 3; ++i) {
        boxes[i] = scene.Box({0.12, 0.1, 0.14}, 2.0, {0.5 * i, 0, 0});
        // Takes the shapes away but leaves the boxes' masses and moments, so they can tumble
        // through each other without contacts that would use up energy.
        boxes[i]->SetShape(nullptr);
        boxes[i]->SetAutoSleep(false);
        boxes[i]->SetLinearDamping(0.0);
        boxes[i]->SetAngularDamping(0.0);
    }
    TYVDynPointToPointJoint* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(boxes[0], boxes[1]));
    joint->SetAnchorPoint(0.25, 0, 0);
    scene.solver->AddJoint(joint);
    TYVDynTorsionSpring* torsion = scene.Keep(scene.Factory()->CreateTorsionSpring(boxes[0], boxes[1]));
    torsion->SetAxisFrameA(0, 0, 0, 1, 0, 0, 0, 1, 0);
    torsion->SetAxisFrameB(0, 0, 0, 1, 0, 0, 0, 1, 0);
    torsion->SetStiffness(2.0);
    scene.solver->AddSpring(torsion);
    TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(boxes[1], boxes[2]));
    const double stiffness = 1500.0, rest = 0.4;
    spring->SetPointA(0.5, 0.05, 0);
    spring->SetPointB(1.0, 0, 0.05);
    spring->SetStiffness(stiffness);
    spring->SetRestLength(rest);
    scene.solver->AddSpring(spring);
    scene.SetVelocity(boxes[0], {0.3, 0.5, -0.4}, {6.0, -6.0, 3.0});
    scene.SetVelocity(boxes[1], {-0.5, 0.2, 0.6}, {-6.0, 3.0, 6.0});
    const auto measureMotion = [&] { return scene.Energy(boxes[0]) + scene.Energy(boxes[1]) + scene.Energy(boxes[2]); };
    // The two points are 0.5, 0.05 and 0.05 m apart along the axes, 0.505 m in all. A stretch of
    // 0.105 m holds 8.3 J, while the torsion spring begins relaxed.
    const double stretch = Vector{0.5, 0.05, 0.05}.Norm() - rest;
    const double atStart = measureMotion() + 0.5 * stiffness * stretch * stretch;
    scene.Run(5.0);
    // The energy still held by the springs at the end is left out on the left, so this limit
    // catches only a clear gain.
    EXPECT_LT(measureMotion(), 1.2 * atStart);
}

/// Two bodies tumble on torsion springs that hang on a welded base. A wheel on the same base does nothing to them,
/// however fast it turns.
TEST(TorsionSpring, GainsNothingBesideAFastWheel) {
    const struct {
        double mass;
        Vector moments, velocity, turn;
        double stiffness;
    } tumblers[] = {{2.45, {0.0155, 0.016, 0.0146}, {-0.072, 0.604, -0.693}, {7.87, -5.31, -9.77}, 17.0},
                    {1.61, {0.00667, 0.00633, 0.018}, {0.762, 0.892, 0.87}, {-3.17, -1.86, -9.99}, 3.01}};
    for (const bool inJointCoordinates : {false, true}) {
        Scene scene({.gravity = {}, .step = 0.02});
        if (inJointCoordinates) scene.solver->EnableRRMode();
        const auto add = [&](double mass, const Vector& moments, const Vector& at) {
            TYVDynRigidBody* body = scene.Body(nullptr, mass, moments, at);
            body->SetAutoSleep(false);
            body->SetLinearDamping(0.0);
            body->SetAngularDamping(0.0);
            return body;
        };
        TYVDynRigidBody *post = scene.Rod(1.0, {}), *base = add(100.0, {10, 10, 10}, {}),
                        *wheel = add(1.0, {0.1, 0.1, 0.1}, {0, 2, 0});
        // The base itself is not fixed but welded to a post that is. So it belongs to the same
        // mechanism as the tumbling bodies and the wheel, and what one does could reach the others
        // through it.
        post->SetFixed(true);
        scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(post, base)));
        // A brake of 5 N m on 0.1 kg m² takes 50 rad/s in the second, so the wheel still turns
        // fast at the end. Its energy is left out of the sum below.
        scene.Hinge(base, wheel, {0, 2, 0}, {0, 0, 1})->SetMotor(0.0, 5.0);
        scene.SetVelocity(wheel, {}, {0, 0, 100});
        std::vector<TYVDynRigidBody*> bodies{base};
        for (const auto& [mass, moments, velocity, turn, stiffness] : tumblers) {
            // Bodies stand at 0.4 and 0.8 m, each hinged to the one before at the point halfway.
            // `bodies` begins with the base, so its size gives the place in the row.
            const double x = 0.4 * static_cast<double>(bodies.size());
            TYVDynRigidBody* body = add(mass, moments, {x, 0, 0});
            TYVDynPointToPointJoint* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(bodies.back(), body));
            joint->SetAnchorPoint(x - 0.2, 0, 0);
            scene.solver->AddJoint(joint);
            TYVDynTorsionSpring* spring = scene.Keep(scene.Factory()->CreateTorsionSpring(bodies.back(), body));
            spring->SetAxisFrameA(0, 0, 0, 1, 0, 0, 0, 1, 0);
            spring->SetAxisFrameB(0, 0, 0, 1, 0, 0, 0, 1, 0);
            spring->SetStiffness(stiffness);
            scene.solver->AddSpring(spring);
            scene.SetVelocity(body, velocity, turn);
            bodies.push_back(body);
        }
        const auto measure = [&] { return scene.Energy(bodies[1]) + scene.Energy(bodies[2]); };
        // The speeds given above do not fit the joints. The first step makes them fit, which
        // changes the energy, so the start is measured only after it.
        scene.solver->Simulate();
        const double start = measure();
        while (scene.solver->GetTime() < 1.0) {
            scene.solver->Simulate();
            ASSERT_LT(measure(), 1.2 * start) << inJointCoordinates << ", " << scene.solver->GetTime();
        }
    }
}

/// Two capsules that a stiff bushing joins fall on the floor, one end first.
TEST(Bushing, FallsToTheFloorWithoutGainingEnergy) {
    for (const TYVDynIntegratorType integrator : {TYVDyn_RK4, TYVDyn_DASSL}) {
        for (const double tilt : {0.3, 0.8}) {
            Scene scene({.friction = 0.3, .step = 0.02});
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(integrator);
            scene.Floor();
            TYVDynRigidBody *a = scene.Capsule(0.1, 0.08, 0.5, {0, 0, 0.3}),
                            *b = scene.Capsule(0.07, 0.06, 0.2, {0.5, 0, 0.3});
            TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(a, b));
            const double k = 1e5, stiffness[] = {k, k, k, 0.01 * k, 0.01 * k, 0.01 * k};
            // Set while both capsules lie level, so that the bushing is relaxed there. Both are
            // then turned about this very point, which leaves it relaxed and lets one end touch
            // the floor first.
            bushing->SetFramesPosition(0.25, 0, 0.3);
            bushing->SetStiffnessValues(stiffness);
            scene.solver->AddSpring(bushing);
            for (TYVDynRigidBody* body : {a, b})
                body->RotateAroundAxis(0.25, 0, 0.3, tilt, 0, 1, 0);
            const double atStart = scene.Energy(a) + scene.Energy(b);
            double most = atStart;
            while (scene.solver->GetTime() < 1.0) {
                scene.Run(0.02);
                most = std::max(most, scene.Energy(a) + scene.Energy(b));
            }
            // The height at the start is all the energy there is. It may not grow by more than a
            // tenth in the blow, when floor and bushing both push within one step.
            EXPECT_LT(most, 1.1 * atStart) << integrator << ", " << tilt;
        }
    }
}

/// Two bodies on bushings that hold points only, far from them: the slightest gap there would whirl them about.
TEST(Bushing, ThrowsNoCompactBodiesAboutOnLongArms) {
    constexpr double arm = 0.2, small = 1e-4;
    for (const bool inJointCoordinates : {false, true}) {
        for (const double stiffness : {1e4, 1e6, 1e8}) {
            SCOPED_TRACE(testing::Message() << inJointCoordinates << " " << stiffness);
            Scene scene({.gravity = {}, .step = 0.02});
            if (inJointCoordinates) scene.solver->EnableRRMode();
            TYVDynRigidBody *former = scene.Floor(), *bodies[2];
            for (int i = 0; i < 2; ++i) {
                // With 1e-4 kg m² and an arm of 0.2 m, a force at the bushing moves that point 400
                // times more by turning the body than by shifting it. A gap there thus turns into
                // spin almost entirely.
                TYVDynRigidBody* body = scene.Body(nullptr, 1.0, {small, small, small}, {(i + 1) * arm, 0, 0});
                body->SetAutoSleep(false);
                body->SetAngularDamping(0.0);
                TYVDynBushing* bushing = scene.Keep(scene.Factory()->CreateBushing(former, body));
                // No stiffness against turns: each bushing holds only a point, 0.2 m from the
                // centre of its body.
                const double k[] = {stiffness, stiffness, stiffness, 0, 0, 0};
                bushing->SetFramesPosition(i * arm, 0, 0);
                bushing->SetStiffnessValues(k);
                scene.solver->AddSpring(bushing);
                former = bodies[i] = body;
            }
            // Only the first body moves, and its speed does not fit the bushing that holds it.
            // Energy may be lost in catching it but not gained.
            scene.SetVelocity(bodies[0], {0, 1, 0.5});
            const double energy = scene.Energy(bodies[0]);
            for (int i = 0; i < 15; ++i) {
                scene.solver->Simulate();
                ASSERT_LT(scene.Energy(bodies[0]) + scene.Energy(bodies[1]), 1.02 * energy) << i;
            }
        }
    }
}

/// Dropped from 0.2 m, a rider of 50 kg hops on a spring over a foot of 50 g. He flies in whole steps and stands in
/// parts of a step, as he presses the light foot: where these meet he must not lose what weight has given him.
TEST(Spring, LetsAPogoStickHopAsHighAsBefore) {
    constexpr double height = 0.2;
    for (const double step : {0.005, 0.01, 0.02}) {
        Scene scene({.step = step});
        scene.Floor();
        TYVDynRigidBody *anchor = MakeAnchor(scene, {0, 0, 3}),
                        *foot = scene.Cylinder(0.03, 0.2, 0.05, {0, 0, 0.2 + height}),
                        *rider = scene.Body(nullptr, 50.0, {5, 5, 5}, {0, 0, 1.0 + height});
        scene.Join(scene.Factory()->CreateSliderJoint(anchor, rider), {}, {0, 0, 1});
        TYVDynCylindricalJoint* rail =
            scene.Join(scene.Factory()->CreateCylindricalJoint(rider, foot), {0, 0, 0.2 + height}, {0, 0, 1});
        // The foot cannot slide out below its place, so in flight the spring pushes it against
        // this limit or is relaxed. Upwards there is none, as the spring itself catches the rider;
        // from this height it is pressed by about 0.15 m.
        rail->SetLowerLimit(0.0, 0.0);
        rail->SetLowerRotationLimit(0.0, 0.0);
        rail->SetUpperRotationLimit(0.0, 0.0);
        TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(rail, 1));
        spring->SetStiffness(15000.0);
        scene.solver->AddSpring(spring);
        double top = 0.0;
        for (int nbHops = 0; nbHops < 3 && scene.solver->GetTime() < 5.0;) {
            const double before = scene.Velocity(rider).z;
            scene.solver->Simulate();
            // A top is the step in which the upward speed ends. The drop at the start does not
            // count, since the speed is never positive before the first hop.
            if (before > 0.0 && scene.Velocity(rider).z <= 0.0) {
                top = scene.Position(rider).z - 1.0;
                ++nbHops;
            }
        }
        // Measured at the third top, so a loss in each landing adds up. If the rider does not hop
        // at all, `top` stays at 0 and this fails.
        EXPECT_GT(top, 0.85 * height) << step << " s";
        EXPECT_LT(top, 1.01 * height) << step << " s";
    }
}

/// Hosts may step by the time that a picture has taken. Lines that are slow enough push by forces of their own.
TEST(Spring, SwingsAsFarInStepsOfChangingLength) {
    constexpr double mass = 1.0, stiffness = 200.0, weight = 9.81 * mass, height = 1.3;
    for (const unsigned seed : {1u, 2u, 3u, 4u}) {
        for (const bool isOnLines : {false, true}) {
            std::mt19937 random(seed);
            Scene scene;
            TYVDynRigidBody *anchor = MakeAnchor(scene), *bob = scene.Body(nullptr, mass, {0.01, 0.01, 0.01}, {});
            TYVDynJoint* rail = scene.Join(scene.Factory()->CreateSliderJoint(anchor, bob), {}, {0, 0, 1});
            if (isOnLines) {
                // Two lines of different strength that add up to the same stiffness, 0.137 and
                // 0.863 of it. Each alone swings more slowly than the two together.
                for (const double share : {0.137, 0.863}) {
                    TYVDynSpring* line = scene.Keep(scene.Factory()->CreateSpring(anchor, bob));
                    // The line's upper end is 1.3 m above the bob, its rest length. It starts
                    // relaxed, as the joint's spring does, so both cases fall alike.
                    line->SetPointA(0, 0, height);
                    line->SetRestLength(height);
                    line->SetStiffness(share * stiffness);
                    scene.solver->AddSpring(line);
                }
            } else {
                TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(rail, 0));
                spring->SetStiffness(stiffness);
                scene.solver->AddSpring(spring);
            }
            double lowest = 0.0;
            while (scene.solver->GetTime() < 20.0) {
                // Steps between 8 and 12 ms, set anew before each one. A fixed seed makes the row
                // the same for the spring and the lines.
                scene.solver->SetTimeStep(std::uniform_real_distribution(0.008, 0.012)(random));
                scene.solver->Simulate();
                if (scene.solver->GetTime() > 18.0) lowest = std::min(lowest, scene.Position(bob).z);
            }
            // Let go from the relaxed spring, the bob falls twice as far as it would hang, 2 *
            // 9.81 / 200 = 0.098 m. Only the last two seconds count, after some forty swings.
            EXPECT_NEAR(lowest, -2.0 * weight / stiffness, 0.02 * weight / stiffness) << seed << ", " << isOnLines;
        }
    }
}

/// A host that varies its steps kicks what is on a rail, by a force that lasts for one of them.
TEST(Force, GivesItsWholeImpulseInAStepOfAnotherLength) {
    for (const auto& [usual, ofKick] : {std::pair(0.01, 0.01), std::pair(0.012, 0.008), std::pair(0.001, 0.02)}) {
        Scene scene({.gravity = {}, .step = usual});
        TYVDynRigidBody *anchor = MakeAnchor(scene), *bob = scene.Body(nullptr, 1.0, {0.01, 0.01, 0.01}, {});
        scene.Join(scene.Factory()->CreateSliderJoint(anchor, bob), {}, {0, 0, 1});
        TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(bob));
        scene.solver->AddForce(push);
        scene.Run(5 * usual);
        // The force is chosen so that force times the length of this one step is 1 N s: 50 N for
        // 0.02 s, 125 N for 0.008 s.
        push->SetForce(0, 0, 1.0 / ofKick);
        // Has to come before Simulate, and is set back right after, so that exactly one step has
        // the other length.
        scene.solver->SetTimeStep(ofKick);
        scene.solver->Simulate();
        push->SetForce(0, 0, 0);
        scene.solver->SetTimeStep(usual);
        scene.Run(3 * usual);
        // 1 N s gives 1 kg a speed of 1 m/s. If the impulse were taken with the length of the
        // steps before, the last pair would end with 0.05 m/s.
        EXPECT_NEAR(scene.Velocity(bob).z, 1.0, 1e-3) << usual << " s, " << ofKick << " s";
    }
}

/// A lamp that hangs beside a wall and touches it.
TEST(Spring, JointsTellTheSameLoadWhenTheHostShortensItsSteps) {
    constexpr double weight = 9.81, gentle = 0.01;
    Scene scene({.step = 0.02});
    TYVDynRigidBody *anchor = MakeAnchor(scene), *lamp = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, -0.3}),
                    *wall = scene.Box({0.1, 1, 1}, 1.0, {0.2, 0, 0});
    wall->SetFixed(true);
    lamp->SetAutoSleep(false);
    TYVDynJoint* hook = scene.Hinge(anchor, lamp, {}, {0, 1, 0});
    // The joint is asked to work out its loads before the first step, so they are there for each
    // of the six below.
    hook->SetReactionForceComputed(true);
    // From 0.02 to 0.0001 s the step shrinks two hundredfold. A slight correction that is kept as
    // an impulse from a long step would look like a force 200 times as large in the short one.
    for (const double step : {0.02, 0.02, 0.001, 0.001, 0.0001, 0.02}) {
        scene.solver->SetTimeStep(step);
        scene.solver->Simulate();
        double onAnchor[6], onLamp[6];
        hook->GetReactionForces(onAnchor, onLamp);
        EXPECT_NEAR(onLamp[2], weight, gentle * weight) << step << " s";
    }
}

/// A torque swings a man of table football against a ball within two or three steps. All of its work counts.
TEST(Force, KicksABallAsHardAsItsWorkTells) {
    constexpr double mass = 0.3, moment = 1.5e-4, toCentre = 0.038, torque = 1.5, height = 0.08, restitution = 0.6,
                     radius = 0.0175, ofBall = 0.025;
    for (const double angle : {0.7, 0.9, 1.0, 1.1}) {
        Scene scene({.friction = 0.2, .restitution = restitution});
        scene.Floor();
        TYVDynRigidBody *anchor = MakeAnchor(scene, {0, 0, 1}),
                        *man = scene.Body(scene.Factory()->CreateBox(0.006, 0.012, 0.035), mass,
                                          {moment, moment, moment}, {0, 0, height - toCentre}),
                        *ball = scene.Ball(radius, ofBall, {radius + 0.0062, 0, radius});
        scene.Hinge(anchor, man, {0, 0, height}, {0, 1, 0});
        man->RotateAroundAxis(0, 0, height, angle, 0, 1, 0);
        TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(man));
        // Turned up by `angle` about y, the man is driven back by a torque of the opposite sign.
        // It reaches the ball as the man hangs straight down.
        push->SetTorque(0, -torque, 0);
        scene.solver->AddForce(push);
        double fastest = 0.0;
        while (scene.solver->GetTime() < 0.1) {
            scene.solver->Simulate();
            fastest = std::max(fastest, scene.Velocity(ball).Norm());
            // Switched off once the ball moves, so the man cannot go on pushing it after the blow
            // with work that the formula does not contain.
            if (fastest > 0.3) push->SetTorque(0, 0, 0);
        }
        // The inertia about the hinge is 1.5e-4 + 0.3 * 0.038² = 5.83e-4 kg m², and the ball is
        // struck 0.0625 m below it.
        const double arm = height - radius, inertia = moment + mass * toCentre * toCentre,
                     work = torque * angle + mass * 9.81 * toCentre * (1.0 - std::cos(angle)),
                     speed = arm * std::sqrt(2.0 * work / inertia) * (1.0 + restitution) /
                             (1.0 + ofBall * arm * arm / inertia);
        EXPECT_NEAR(fastest, speed, 0.08 * speed) << angle;
    }
}

/// An arm on a hinge with a spring swings by a radian to each side, and by a third of one in a step.
TEST(Spring, SwingsAnArmWideWithoutGainingEnergy) {
    // Twenty steps a swing are 31.4 rad/s, so with an amplitude of 1 rad the arm turns by up to
    // 0.31 rad in a step.
    constexpr double length = 0.5, step = 0.01, nbSteps = 20.0, widest = 1.0;
    for (const double own : {1e-3, 0.1}) {  // moment of inertia about its centre, beside that about the hinge
        Scene scene({.gravity = {}, .step = step});
        TYVDynRigidBody *anchor = MakeAnchor(scene), *arm = scene.Body(nullptr, 1.0, {own, own, own}, {0, 0, length});
        arm->SetAutoSleep(false);
        arm->SetAngularDamping(0.0);
        TYVDynDofSpring* spring =
            scene.Keep(scene.Factory()->CreateDofSpring(scene.Hinge(anchor, arm, {}, {0, 1, 0}), 0));
        const double frequency = 2.0 * pi / (nbSteps * step);
        spring->SetStiffness((own + length * length) * frequency * frequency);
        // The arm starts at 0 and at rest, with the spring relaxed at 1 rad. It swings between 0
        // and 2 rad, so its direction changes a lot within a swing.
        spring->SetRestDof(widest);
        scene.solver->AddSpring(spring);
        // 180 swings pass before the peak is taken over another twenty. A gain or loss of a
        // thousandth per swing in speed would have grown to nearly a fifth by then, twice the
        // tolerance.
        scene.Run(180 * nbSteps * step);
        double fastest = 0.0;
        for (int i = 0; i < 20 * nbSteps; ++i) {
            scene.solver->Simulate();
            double x = 0.0, y = 0.0, z = 0.0;
            arm->GetAngularVelocity(x, y, z);
            fastest = std::max(fastest, std::abs(y));
        }
        EXPECT_NEAR(fastest, frequency * widest, 0.1 * frequency * widest) << own;
    }
}

}  // namespace
