/*
 * Checks that stiff springs, stepped coarsely, neither gain energy nor lose the slow motion they
 * carry. Each test builds a fresh Scene per case, places bodies through Knots, ties them, runs,
 * and compares positions, speeds, energy or momentum with a closed formula or a bound. Knots
 * refers to its Scene, so the Scene is declared first and must outlive it. Bodies must stand at
 * their places before they are tied, as the rest length comes from their distance.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "tests/Host/Scene.h"

// Ropes, wires and nets of springs with light bodies between them, in steps that are long for these.

namespace {

constexpr double g = 9.81;

/// Bodies that springs tie where these stand.
class Knots {
public:
    explicit Knots(Scene& scene) : scene_(scene) {}

    // Auto-sleep is off because a body put to rest by the solver would hide the swings that the
    // tests look for. The knot is remembered for MeasureHighestSpeed, which a post is not.
    TYVDynRigidBody* Add(double mass, const Vector& at, const Vector& velocity = {}) {
        const double moment = 1e-3 * mass;
        TYVDynRigidBody* knot = scene_.Body(nullptr, mass, {moment, moment, moment}, at);
        knot->SetAutoSleep(false);
        knot->SetLinearVelocity(velocity.x, velocity.y, velocity.z);
        return bodies_.emplace_back(knot);
    }
    TYVDynRigidBody* AddPost(const Vector& at) {
        TYVDynRigidBody* post = scene_.Body(nullptr, 1.0, {1.0, 1.0, 1.0}, at);
        post->SetFixed(true);
        return post;
    }
    TYVDynSpring* Tie(TYVDynRigidBody* a, TYVDynRigidBody* b, double stiffness, double tension) {
        TYVDynSpring* spring = scene_.Keep(scene_.Factory()->CreateSpring(a, b));
        spring->SetStiffness(stiffness);
        // The pull is stiffness times stretch, so the spring is made shorter than the gap by
        // tension / stiffness: 500 N at 50000 N/m take 10 mm off, and a gap of 0.1 m gives a rest
        // length of 0.09 m. A negative tension makes it longer than the gap, hence slack.
        spring->SetRestLength((scene_.Position(b) - scene_.Position(a)).Norm() - tension / stiffness);
        scene_.solver->AddSpring(spring);
        return spring;
    }
    static double MeasureSpin(const TYVDynRigidBody* body) {
        Vector spin;
        body->GetAngularVelocity(spin.x, spin.y, spin.z);
        return spin.Norm();
    }
    // Sees the speeds at the moment of the call only, so a peak during a run needs a call after
    // each step. Gives 0 if there are no knots.
    double MeasureHighestSpeed() const {
        double highest = 0.0;
        for (const TYVDynRigidBody* body : bodies_)
            highest = std::max(highest, scene_.Velocity(body).Norm());
        return highest;
    }

private:
    Scene& scene_;
    std::vector<TYVDynRigidBody*> bodies_;
};

}  // namespace

/// A pendulum, whatever it hangs on.
TEST(TautSprings, LetARopeSwingWithItsLoad) {
    for (const double step : {0.005, 0.01, 0.02}) {
        Scene scene({.step = step});
        Knots knots(scene);
        constexpr int nbPieces = 20;
        constexpr double load = 5.0, piece = 0.05, push = 0.03, stiffness = 1e5;
        TYVDynRigidBody* last = knots.AddPost({});
        for (int i = 1; i <= nbPieces; ++i) {
            const double mass = i == nbPieces ? load : 0.01;
            // Speeds grow in proportion to the depth, so the rope starts as a straight line
            // turning about the post, and the load at 1 m gets the full 0.03 m/s.
            TYVDynRigidBody* next = knots.Add(mass, {0, 0, -piece * i}, {push * i / nbPieces, 0, 0});
            // The piece above knot i carries the load and the light knots from i down. For i = 1
            // that is 5 + 19 * 0.01 = 5.19 kg, or 50.9 N, so the rope starts in balance and
            // doesn't bounce lengthwise.
            knots.Tie(last, next, stiffness, (load + 0.01 * (nbPieces - i)) * g);
            last = next;
        }
        double farthest = 0.0, fastest = 0.0;
        while (scene.solver->GetTime() < 5.0) {
            scene.Run(step);
            farthest = std::max(farthest, scene.Position(last).x);
            fastest = std::max(fastest, knots.MeasureHighestSpeed());
        }
        // A small swing reaches speed / sqrt(g / length), here 0.03 * 0.319 = 9.6 mm. Five seconds
        // hold about two and a half periods, in which a growing swing would show.
        EXPECT_NEAR(farthest, push * std::sqrt(1.0 / g), 1e-4) << step;
        EXPECT_LT(fastest, 1.1 * push) << step;
    }
}

/// They hardly sag, whatever their number.
TEST(TautSprings, HoldMassesOnAWire) {
    for (const double step : {0.005, 0.01, 0.02}) {
        for (const int nbMasses : {1, 2, 9}) {
            Scene scene({.step = step});
            Knots knots(scene);
            constexpr double tension = 500.0, mass = 0.02;
            const double piece = 1.0 / (nbMasses + 1);
            TYVDynRigidBody* last = knots.AddPost({});
            for (int i = 1; i <= nbMasses + 1; ++i) {
                const Vector at{piece * i, 0, 0};
                TYVDynRigidBody* next = i > nbMasses ? knots.AddPost(at) : knots.Add(mass, at);
                // With one mass the sideways stiffness is 2 * 500 / 0.5 = 2000 N/m, so 20 g swing
                // at 316 rad/s: 1.6 rad in the shortest step, 6.3 in the longest.
                knots.Tie(last, next, 100.0 * tension, tension);
                last = next;
            }
            scene.Run(2.0);
            EXPECT_LT(knots.MeasureHighestSpeed(), 0.1) << step << ", " << nbMasses;
        }
    }
}

/// Four springs pull at each knot, which swings that much faster.
TEST(TautSprings, HoldANetStill) {
    constexpr double tension = 40.0, mass = 0.01, piece = 0.05;
    constexpr int n = 6;  // and a frame round them
    for (const double step : {0.005, 0.01, 0.02}) {
        Scene scene({.step = step});
        Knots knots(scene);
        TYVDynRigidBody* bodies[n + 2][n + 2] = {};
        const auto isInner = [](int i) { return i > 0 && i <= n; };
        for (int i = 0; i < n + 2; ++i) {
            for (int k = 0; k < n + 2; ++k) {
                const Vector at{piece * i, piece * k, 0};
                bodies[i][k] = isInner(i) && isInner(k) ? knots.Add(mass, at) : knots.AddPost(at);
                // Tying back to the neighbour placed before makes each spring once, when both its
                // ends exist. Asking for the other index to be inner leaves out springs between
                // two posts, so the corners stay untied.
                if (i > 0 && isInner(k)) knots.Tie(bodies[i - 1][k], bodies[i][k], 4000.0, tension);
                if (k > 0 && isInner(i)) knots.Tie(bodies[i][k - 1], bodies[i][k], 4000.0, tension);
            }
        }
        scene.Run(1.0);
        EXPECT_LT(knots.MeasureHighestSpeed(), 0.12) << step;
    }
}

/// However much faster than the step they swing.
TEST(TautSprings, SwingNoFasterThanTheyHaveBeenPushed) {
    for (const double step : {0.005, 0.01, 0.02}) {
        Scene scene({.gravity = {}, .step = step});
        Knots knots(scene);
        constexpr double push = 0.05;
        std::vector<TYVDynRigidBody*> bodies{knots.AddPost({})};
        for (int i = 1; i <= 6; ++i) {
            const Vector at{0.1 * i, 0, 0};
            bodies.push_back(i == 6 ? knots.AddPost(at) : knots.Add(0.001, at));
            // Sideways a knot of 1 g feels about 2 * 900 / 0.1 = 18000 N/m, hence some 4200 rad/s,
            // or 21 rad within 5 ms: several turns in a single step.
            knots.Tie(bodies[i - 1], bodies[i], 2e5, 900.0);
        }
        double highest = 0.0;
        for (int i = 0; i < 200; ++i) {
            // The kicks come at steps 10, 60, 110 and 160, across the row. Their speed is 0.05 *
            // sqrt(2) = 0.071 m/s, against a bound of 0.1.
            if (i % 50 == 10) scene.SetVelocity(bodies[2], {0, push, -push});
            scene.Run(step);
            highest = std::max(highest, knots.MeasureHighestSpeed());
        }
        EXPECT_LT(highest, 2.0 * push) << step;
    }
}

/// It is slow wherever it turns back, which must not pass for a start.
TEST(TautSprings, GiveNoEnergyToWhatSwingsAcrossThem) {
    constexpr double mass = 0.05, width = 0.2, amplitude = 0.1;
    for (const double turn : {0.7, 0.8, 0.9, 1.0}) {  // radians of the swing in a step
        for (const double length : {0.0, 0.5 * width}) {
            Scene scene({.gravity = {}, .step = 0.01});
            Knots knots(scene);
            TYVDynRigidBody* ball = knots.Add(mass, {amplitude, 0, 0});
            // With rest length 0 both springs together pull back with 2 * stiffness * x, so the
            // frequency is sqrt(2 * stiffness / mass) = turn / step. For turn = 1 that means 250
            // N/m and 100 rad/s.
            const double stiffness = 0.5 * mass * turn * turn / (0.01 * 0.01);
            for (const double y : {-width, width}) {
                TYVDynSpring* spring = knots.Tie(knots.AddPost({0, y, 0}), ball, stiffness, 0.0);
                // Replaces the rest length that Tie took from the distance. At half the width the
                // sideways pull near the middle is only half as strong, so the swing is slower
                // than turn says.
                spring->SetRestLength(length);
            }
            double farthest = 0.0;
            while (scene.solver->GetTime() < 3.0) {
                scene.Run(0.01);
                farthest = std::max(farthest, std::abs(scene.Position(ball).x));
            }
            EXPECT_LT(farthest, 1.1 * amplitude) << turn << ", " << length;
        }
    }
}

/// It is tied at its centre, whichever end has been named first.
TEST(TautSprings, SetNoPendulumSpinning) {
    for (const bool isBallFirst : {false, true}) {
        Scene scene({.step = 0.01});
        Knots knots(scene);
        TYVDynRigidBody *post = knots.AddPost({}), *ball = knots.Add(1.0, {0.6, 0, -0.8});
        // The ball starts off the vertical and swings, but a pull through its centre has no lever
        // arm to turn it. It is tried both as first and as second body.
        isBallFirst ? knots.Tie(ball, post, 20000.0, g) : knots.Tie(post, ball, 20000.0, g);
        scene.Run(3.0);
        EXPECT_LT(knots.MeasureSpin(ball), 1e-6) << isBallFirst;
    }
}

/// Light bodies in a row of springs follow a load that nothing brakes.
TEST(TautSprings, KeepTheSwingsOfALoadBelowLightBodies) {
    for (const double step : {0.005, 0.01}) {
        Scene scene({.gravity = {}, .step = step});
        Knots knots(scene);
        constexpr double stiffness = 2000.0, load = 5.0, speed = 0.1;
        TYVDynRigidBody* last = knots.AddPost({});
        for (int i = 1; i <= 4; ++i) {
            TYVDynRigidBody* next = knots.Add(i == 4 ? load : 0.01, {0, 0, -0.1 * i}, {0, 0, i == 4 ? speed : 0.0});
            knots.Tie(last, next, stiffness, 0.0);
            last = next;
        }
        scene.Run(5.0);
        double highest = 0.0;
        // Four springs in a row act as one of 500 N/m, so 5 kg swing at 10 rad/s with a period of
        // 0.63 s. The window of 0.7 s holds a whole period and so its peak, some eight swings
        // after the start.
        while (scene.solver->GetTime() < 5.7) {
            scene.Run(step);
            highest = std::max(highest, scene.Position(last).z + 0.4);
        }
        // The amplitude is 0.1 / 10 = 10 mm and the tolerance 4 % of it, so a damped swing fails
        // just as a growing one does.
        EXPECT_NEAR(highest, speed * std::sqrt(load / (stiffness / 4)), 4e-4) << step;
    }
}

/// Whatever flies on springs keeps its momentum, also where they are far too fast for the step.
TEST(TautSprings, KeepTheMomentumOfWhatWhirlsOnThem) {
    for (const double step : {0.005, 0.01, 0.02}) {
        Scene scene({.gravity = {}, .step = step});
        Knots knots(scene);
        constexpr double turn = 6.0, stiffness = 2e4, masses[] = {1.0, 0.01, 0.02, 0.3, 0.01, 0.5};
        std::vector<TYVDynRigidBody*> bodies;
        for (int i = 0; i < 6; ++i) {
            const Vector at{0.2 * i, 0, 0};
            // All start like one rigid rod turning about the first body: at (x, 0, 0) the product
            // is (0, 6x, -0.5x). No post is tied in, so nothing outside can change the sum.
            bodies.push_back(knots.Add(masses[i], at, Cross({0, 0.5, turn}, at)));
            if (i > 0) knots.Tie(bodies[i - 1], bodies[i], stiffness, 5.0);
        }
        const auto measure = [&] {
            Vector sum;
            for (const TYVDynRigidBody* body : bodies)
                sum = sum + scene.AngularMomentum(body);
            return sum;
        };
        const Vector before = measure();
        scene.Run(3.0);
        EXPECT_LT((measure() - before).Norm(), 1e-6 * before.Norm()) << step;
        for (const TYVDynRigidBody* body : bodies)
            EXPECT_LT(knots.MeasureSpin(body), 0.01 * turn) << step;
    }
}

/// What flies on slack cords gets no energy from them when they snap taut, however stiff they are.
TEST(TautSprings, AddNoEnergyWhereCordsSnapTaut) {
    for (const double step : {0.005, 0.01, 0.02}) {
        double before = 0.0, most = 0.0;
        for (int trial = 0; trial < 10; ++trial) {
            Scene scene({.gravity = {}, .step = step});
            Knots knots(scene);
            // Seeded by the trial, so that each step length meets the same ten starts.
            std::mt19937 random(trial);
            std::uniform_real_distribution<double> draw(-1.0, 1.0);
            std::vector<TYVDynRigidBody*> bodies;
            for (int i = 0; i < 10; ++i) {
                const double x = draw(random), y = draw(random);
                bodies.push_back(knots.Add(i % 3 == 0 ? 0.5 : 0.02, {0.1 * i, 0, 0}, {x, y, draw(random)}));
                // Tension -1000 at 1e6 N/m makes the cord 1 mm longer than the gap of 0.1 m.
                if (i > 0) knots.Tie(bodies[i - 1], bodies[i], 1e6, -1000.0)->SetSpringState(eExtension);
            }
            const auto measure = [&] {
                double energy = 0.0;
                for (const TYVDynRigidBody* body : bodies)
                    energy += scene.Energy(body);
                return energy;
            };
            before += measure();
            double highest = 0.0;
            while (scene.solver->GetTime() < 2.0) {
                scene.Run(step);
                highest = std::max(highest, measure());
            }
            most += highest;
        }
        EXPECT_LT(most, 1.2 * before) << step;
    }
}

/// Somebody jumps from where a cord of light pieces hangs, which catches him.
TEST(TautSprings, CatchWhoJumps) {
    constexpr int nbPieces = 10;
    constexpr double mass = 60.0, length = 10.0, stiffness = 200.0, sag = mass * g / stiffness;
    // From the energy balance mass * g * depth = stiffness / 2 * (depth - length)^2, its larger
    // root: sag is 2.943 m, so the depth is 10 + 2.943 + 8.217 = 21.16 m. The cord's own 0.18 kg
    // are left out.
    const double depth = length + sag + std::sqrt(sag * sag + 2.0 * sag * length);
    for (const double step : {0.005, 0.01, 0.02}) {
        Scene scene({.step = step});
        Knots knots(scene);
        TYVDynRigidBody* last = knots.AddPost({});
        for (int i = 1; i <= nbPieces; ++i) {
            // Knots 1 to 5 go down to -5 m and 6 to 10 up again to 0, so the jumper starts level
            // with the post, 0.5 m beside it.
            const double height = i <= nbPieces / 2 ? -i : i - nbPieces;  // down, and up again
            TYVDynRigidBody* next = knots.Add(i == nbPieces ? mass : 0.02, {0.05 * i, 0, height});
            // Ten springs in a row are ten times softer than one, so each gets 2000 N/m to make a
            // cord of 200 N/m.
            TYVDynSpring* piece = knots.Tie(last, next, nbPieces * stiffness, 0.0);
            piece->SetRestLength(length / nbPieces);
            piece->SetSpringState(eExtension);
            last = next;
        }
        double lowest = 0.0;
        while (scene.solver->GetTime() < 9.0) {
            scene.Run(step);
            lowest = std::min(lowest, scene.Position(last).z);
        }
        EXPECT_NEAR(-lowest, depth, 0.01 * depth) << step;
    }
}

/// What brakes the bodies must not push those that go to and fro within a step.
TEST(TautSprings, ComeToRestInJointCoordinates) {
    for (const double step : {0.005, 0.01}) {
        Scene scene({.step = step});
        scene.solver->EnableRRMode();
        Knots knots(scene);
        constexpr int nbPieces = 12;
        TYVDynRigidBody* last = knots.AddPost({});
        for (int i = 1; i <= nbPieces; ++i) {
            // Two straight halves in a V: z is 0 at both posts and -0.46 at x = 1, where the 67 kg
            // hang.
            const double x = 2.0 * i / nbPieces, z = -0.46 * (1.0 - std::abs(x - 1.0));
            TYVDynRigidBody* next =
                i == nbPieces ? knots.AddPost({x, 0, z}) : knots.Add(i == nbPieces / 2 ? 67.0 : 0.01, {x, 0, z});
            next->SetLinearDamping(0.9);
            next->SetAngularDamping(0.9);
            // Tied without tension, so the load drops until the pieces carry it. Each half then
            // pulls with about 67 * 9.81 / (2 * 0.418) = 786 N, which stretches a piece by some 16
            // mm.
            TYVDynSpring* piece = knots.Tie(last, next, 5e4, 0.0);
            piece->SetDamping(20.0);
            last = next;
        }
        scene.Run(8.0);
        EXPECT_LT(knots.MeasureHighestSpeed(), 0.01) << step;
    }
}
