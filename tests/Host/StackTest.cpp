/*
 * Builds stacks, walls, heaps, linked rings and grooves out of rigid bodies, lets simulated time
 * pass, and compares where they end with a place known from geometry or recorded beforehand. Every
 * test makes its own Scene, and where it loops over step lengths, masses or loads the Scene is
 * made anew inside the loop, so no run inherits contacts or speeds from another. Scene::Run
 * advances by a span of seconds, while solver->Simulate() takes one step, for tests that must look
 * at the state after each one. Bodies that touch at the start are placed with their faces exactly
 * together, so the expected heights follow from half sizes alone. Limits are lengths in metres,
 * and several scale with the size of the body or the length of the step.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <string>
#include <vector>

#include "tests/Host/Scene.h"

namespace {

/// Cubes that may not fall asleep, each on top of the other.
std::vector<TYVDynRigidBody*> Stack(Scene& scene, int nbCubes, double edge) {
    // Ordered from the floor up, so callers may read back() as the top cube; that needs nbCubes to
    // be at least 1.
    std::vector<TYVDynRigidBody*> cubes;
    for (int i = 0; i < nbCubes; ++i) {
        // Box takes half sizes, hence edge / 2. The centre of cube i lies at (i + 0.5) * edge, so
        // faces touch without overlap: an edge of 0.1 gives centres at 0.05, 0.15, 0.25 and so on.
        cubes.push_back(scene.Box({edge / 2, edge / 2, edge / 2}, 1.0, {0, 0, (i + 0.5) * edge}));
        // A sleeping tower would stand however poor its contacts were. Awake, it has to be held up
        // by the solver for the whole run.
        cubes.back()->SetAutoSleep(false);
    }
    return cubes;
}

TEST(Stack, FifteenSmallCubesStandWithoutSleep) {
    Scene scene;
    scene.Floor();
    const auto cubes = Stack(scene, 15, 0.1);
    scene.Run(30.0);
    const Vector top = scene.Position(cubes.back());
    // Sideways drift of the top cube adds up what all the joints below it have let slip, so one
    // limit covers the whole tower.
    EXPECT_LT(std::hypot(top.x, top.y), 0.02);
    // 1.45 is (14 + 0.5) * 0.1, the height at which the fifteenth cube started. The fifteen
    // contacts below it may give way by 5 mm in all.
    EXPECT_NEAR(top.z, 1.45, 0.005);
}

TEST(Stack, ThirtyLargeCubesStandWithoutSleep) {
    for (const double step : {0.01, 0.02}) {
        Scene scene({.step = step});
        scene.Floor();
        const auto cubes = Stack(scene, 30, 1.0);
        scene.Run(20.0);
        const Vector top = scene.Position(cubes.back());
        EXPECT_LT(std::hypot(top.x, top.y), 0.05) << "step " << step;
        // 29.5 is the start of the thirtieth cube, (29 + 0.5) * 1.0. The limits are wider than for
        // the small cubes, as is the edge, which is ten times as long.
        EXPECT_NEAR(top.z, 29.5, 0.05) << "step " << step;
    }
}

TEST(Stack, AHighWallStandsWithoutSleep) {
    Scene scene;
    scene.Floor();
    std::vector<TYVDynRigidBody*> bricks;
    constexpr int nbRows = 35, length = 6;
    for (int i = 0; i < nbRows * length; ++i) {
        const int row = i / length;
        // Bricks are 0.24 long, so a pitch of 0.245 leaves gaps of 5 mm, and odd rows are shifted
        // by a quarter of a brick to bridge them. Brick 7 is in row 1 at place 1: x = 0.245 + 0.06
        // = 0.305, z = 0.07 * 1.5 = 0.105.
        bricks.push_back(
            scene.Box({0.12, 0.06, 0.035}, 2.5, {0.245 * (i % length) + 0.06 * (row % 2), 0, 0.07 * (row + 0.5)}));
        bricks.back()->SetAutoSleep(false);
    }
    scene.Run(1.5);
    // The wall is one brick thick in y, so that is the way it would buckle. The first brick that
    // leaves the plane ends the test, which saves up to 210 messages for one collapse.
    for (const TYVDynRigidBody* brick : bricks)
        ASSERT_LT(std::abs(scene.Position(brick).y), 0.02);
    // The last brick lies in the top row, whose centres started at 0.07 * 34.5 = 2.415.
    EXPECT_NEAR(scene.Position(bricks.back()).z, 0.07 * (nbRows - 0.5), 0.03);
}

/// A single push changes its speed at once, so nothing goes on to press it into its neighbours.
TEST(Stack, ABlowOnOneCrateTakesHardlyMoreSearchesForContacts) {
    Scene scene({.step = 1.0 / 60.0});
    scene.Floor();
    std::vector<TYVDynRigidBody*> crates;
    // Four layers of four by four crates, with 2 cm between neighbours in a layer and none between
    // layers. The index runs along x first, then y, then upwards: crate 37 is at x place 1, y
    // place 1, layer 2, so its centre is at height 1.25.
    for (int i = 0; i < 64; ++i)
        crates.push_back(
            scene.Box({0.25, 0.25, 0.25}, 20.0, {0.52 * (i % 4), 0.52 * (i / 4 % 4), 0.25 + 0.5 * (i / 16)}));
    scene.Run(0.5);
    // GetCounters fills four numbers at once, of which only the third matters here. It is read
    // before and after a step, and the difference is what that step has cost.
    const auto countSearches = [&] {
        unsigned ofDerivatives, ofResiduals, searches, withContacts;
        scene.solver->GetCounters(ofDerivatives, ofResiduals, searches, withContacts);
        return searches;
    };
    // All three crates are inside the pile, in places 1 or 2 of both rows and in layer 1 or 2, so
    // each has neighbours on every side that it could be pressed into.
    for (const int hit : {37, 42, 26}) {
        const unsigned before = countSearches();
        const Vector at = scene.Position(crates[hit]);
        const double impulse[] = {200.0, 0.0, 0.0};
        // The push acts at the centre of the crate and so gives it no spin; 200 on 20 kg makes 10
        // m/s. The address of at.x stands for an array of three, which needs x, y and z of Vector
        // to lie one after the other.
        scene.solver->AddForceAtPoint(crates[hit], &at.x, impulse, true);
        // The same length as the time step, so the count covers the one step in which the push
        // takes effect.
        scene.Run(1.0 / 60.0);
        EXPECT_LE(countSearches() - before, 3u) << "crate " << hit;
    }
}

/// In steps of 20 ms small bricks fall by a tenth of their height.
TEST(Stack, AWallOfSmallBricksStandsInLongSteps) {
    for (const double half : {0.03, 0.05}) {  // of their length
        Scene scene({.step = 0.02});
        scene.Floor();
        constexpr int nbRows = 10, length = 10;
        std::vector<TYVDynRigidBody*> bricks;
        std::vector<Vector> places;
        for (int i = 0; i < nbRows * length; ++i) {
            const int row = i / length;
            // A brick is 2 * half long and half high, and odd rows are shifted by a quarter of the
            // length. With half = 0.03, brick 12 is in row 1 at place 2: x = 0.06 * 2.25 = 0.135,
            // z = 0.03 * 1.5 = 0.045.
            places.push_back({2.0 * half * (i % length + 0.25 * (row % 2)), 0, half * (row + 0.5)});
            // The factor 0.999 leaves a gap between neighbours in a row, 0.06 mm for the smaller
            // bricks, so that they do not begin in contact end to end. Height is not reduced, so
            // the rows do touch.
            bricks.push_back(scene.Box({0.999 * half, half / 2, half / 2}, 1.0, places.back()));
        }
        scene.Run(2.0);
        // Every brick is compared with its own start in all three directions, as a wall can open
        // in the middle while its top stays put. The limit is 1.5 mm for half = 0.03 and 2.5 mm
        // for 0.05.
        for (std::size_t i = 0; i < bricks.size(); ++i)
            ASSERT_LT((scene.Position(bricks[i]) - places[i]).Norm(), 0.05 * half) << "half length " << half;
    }
}

TEST(Stack, DoesNotFeelWhenTheStepChanges) {
    for (const double step : {0.02, 0.005, 1e-3, 1e-4, 1e-5}) {
        Scene scene;
        scene.Floor();
        const auto cubes = Stack(scene, 10, 0.2);
        scene.Run(2.0);
        // Measured after two seconds at the default step, when the tower has settled. Compared
        // with the ideal 1.9, the sinking would hide a jerk caused by the new step.
        const double height = scene.Position(cubes.back()).z;
        scene.solver->SetTimeStep(step);
        // A hundred steps, whatever their length: 2 s at 0.02 but only 1 ms at 1e-5. The height is
        // checked after each of them, since a jolt could be over by the end.
        for (int i = 0; i < 100; ++i) {
            scene.solver->Simulate();
            // The tower has sunk in by 1.5 mm, and sways a little.
            EXPECT_NEAR(scene.Position(cubes.back()).z, height, 3e-4) << "step " << step;
        }
    }
}

/// It comes down as one piece. Nothing throws it up again once it lies there.
TEST(Stack, StandsWhereItHasFallen) {
    constexpr int nbPlates = 10;
    constexpr double half = 0.05;
    for (const double step : {0.001, 0.005, 0.01}) {
        SCOPED_TRACE(testing::Message() << "step " << step);
        Scene scene({.step = step});
        scene.Floor();
        std::vector<TYVDynRigidBody*> plates;
        for (int i = 0; i < nbPlates; ++i) {
            // The plates touch each other and the lowest starts 1 mm above the floor. At 5 m/s
            // they go 5 mm in a step of 0.001 and 5 cm in one of 0.01, which is half the thickness
            // of a plate, so the first contact is already a deep one.
            plates.push_back(scene.Box({0.1, 0.1, half}, 1.0, {0, 0, 0.001 + (2 * i + 1) * half}));
            scene.SetVelocity(plates.back(), {0, 0, -5});
        }
        for (double time = 0.0; time < 0.5; time += step) {
            scene.solver->Simulate();
            // Only upward speed counts here; the fall itself is negative and passes. A tenth of
            // the speed of impact is allowed as rebound.
            ASSERT_LT(scene.Velocity(plates.back()).z, 0.5) << time;
        }
        for (int i = 0; i < nbPlates; ++i)
            EXPECT_NEAR(scene.Position(plates[i]).z, (2 * i + 1) * half, 0.01) << i;
    }
}

/// Pellets hit the heavy slab on which it stands.
TEST(Stack, StandsFirmWhileOthersHitItsGround) {
    constexpr int nbCubes = 12;
    Scene scene;
    scene.Floor();
    // Its upper face is at 0.2, where the lowest cube stands with its centre at 0.3. The slab is
    // kept awake as well, so the blows reach a tower whose ground is really being solved.
    scene.Box({2.0, 2.0, 0.1}, 500.0, {0, 0, 0.1})->SetAutoSleep(false);
    TYVDynRigidBody* top = nullptr;
    for (int i = 0; i < nbCubes; ++i) {
        top = scene.Box({0.1, 0.1, 0.1}, 5.0, {0, 0, 0.3 + 0.2 * i});
        top->SetAutoSleep(false);
    }
    scene.Run(2.0);
    // Taken after two seconds of settling, because the limit below is only 0.1 mm, less than a
    // tower may sink at first.
    const double height = scene.Position(top).z;
    for (int i = 0; i < 10; ++i) {
        // The pellets start 0.18 above the slab, at least 1 m aside in x and in y, so they hit the
        // ground and not the tower. Each is put 0.08 farther along than the last, twice its width,
        // and does not start inside one that still lies there.
        scene.SetVelocity(scene.Box({0.02, 0.02, 0.02}, 0.05, {1.0 + 0.08 * i, 1.0, 0.4}), {0, 0, -20});
        for (int k = 0; k < 20; ++k) {
            scene.solver->Simulate();
            ASSERT_NEAR(scene.Position(top).z, height, 1e-4) << "pellet " << i << ", step " << k;
        }
    }
}

TEST(Stack, ComesToRestWithinASecond) {
    struct Tower {
        const char* what;
        Vector half;
        int height;
    };
    const Tower towers[] = {
        {"cubes", {0.1, 0.1, 0.1}, 15}, {"bricks", {0.12, 0.06, 0.035}, 12}, {"dice", {0.01, 0.01, 0.01}, 10}};
    for (const Tower& tower : towers) {
        for (const double step : {0.001, 0.005, 0.01, 1.0 / 60.0, 0.02}) {
            SCOPED_TRACE(std::string(tower.what) + ", step " + std::to_string(step));
            Scene scene({.step = step});
            scene.Floor();
            TYVDynRigidBody* top = nullptr;
            // Heights follow from half.z, so one formula serves all three shapes: the top brick of
            // 12 starts at 23 * 0.035 = 0.805.
            for (int i = 0; i < tower.height; ++i)
                top = scene.Box(tower.half, 1.0, {0, 0, (2 * i + 1) * tower.half.z});
            const Vector before = scene.Position(top);
            scene.Run(1.0);
            // Here the bodies keep their own setting for sleep, since falling asleep is what is
            // tested. A tower that goes on trembling fails even if it stands.
            EXPECT_FALSE(top->IsAwakeDynamic());
            // Keeps a tower that has collapsed and then gone to sleep from passing. The limit
            // grows with the body: 20 mm for the cubes, 2 mm for the dice.
            EXPECT_LT((scene.Position(top) - before).Norm(), 0.2 * tower.half.z);
        }
    }
}

/// Two cubes of a kilogram carry one of a hundred.
TEST(Stack, LightCubesCarryAHeavyOne) {
    Scene scene;
    scene.Floor();
    std::vector<TYVDynRigidBody*> cubes;
    for (const double mass : {1.0, 1.0, 100.0}) {
        // The size is read before the new cube is added, so the centres come to 0.1, 0.3 and 0.5,
        // and the heavy cube is on top.
        cubes.push_back(scene.Box({0.1, 0.1, 0.1}, mass, {0, 0, 0.1 + 0.2 * static_cast<double>(cubes.size())}));
        cubes.back()->SetAutoSleep(false);
    }
    scene.Run(4.0);
    const Vector top = scene.Position(cubes.back());
    EXPECT_NEAR(top.z, 0.5, 0.01);
    EXPECT_LT(std::hypot(top.x, top.y), 0.005);
}

/// A square of four bars that stands on its corner, across the x or the y axis.
TYVDynRigidBody* SquareRing(Scene& scene, double half, double wire, double mass, double height, bool isAcrossX) {
    TYVDynShape* bar = scene.Keep(scene.Factory()->CreateCapsule(half, wire, wire));
    TYVDynCompound* shape = scene.Factory()->CreateCompound(4);
    for (const double turn : {45.0, 135.0, 225.0, 315.0}) {
        const double sine = std::sin(Degrees(turn)), cosine = std::cos(Degrees(turn));
        // Bars lie along their own z axis, and leaning is the quaternion of a turn about y. That
        // makes each bar tangent to a circle of radius half, and as it reaches half to both sides,
        // the ends meet in corners. At 45 degrees it runs from the lowest corner, sqrt(2) * half
        // below the centre, to the one beside it.
        const double place[] = {half * cosine, 0, -half * sine};
        const double leaning[] = {0, std::sin(Degrees(turn / 2.0)), 0, std::cos(Degrees(turn / 2.0))};
        shape->AddPart(bar, place, leaning, nullptr);
    }
    // The same moment about all three axes, as if the whole mass were half away from each: 0.05 kg
    // and 0.02 m give 2e-5 kg m².
    const double moment = mass * half * half;
    TYVDynRigidBody* ring = scene.Body(shape, mass, {moment, moment, moment}, {0, 0, height});
    // Turned about the vertical through its own centre, so height and corners stay and only the
    // plane changes. Neighbours in a chain need crossed planes to pass through each other.
    if (isAcrossX) ring->RotateAroundAxis(0, 0, height, Degrees(90), 0, 0, 1);
    return ring;
}

/// They hang in each other, the first one on a hook. The last one is heavy itself, or has a ball on it.
TEST(Contact, LightRingsCarryAHeavyLoad) {
    constexpr double half = 0.02, wire = 0.004, ofRing = 0.05, ofLoad = 20.0;
    // Distance between the centres of two rings that hang in each other. A corner is sqrt(2) *
    // half from its centre. Where two crossed corners touch, the axes of the bars are 2 * wire
    // apart at right angles to both, which is 2 * sqrt(3) * wire measured upwards, so the corners
    // overlap by that much. Here this gives 2 * (0.02828 - 0.00693) = 0.0427.
    const double pitch = 2.0 * (std::sqrt(2.0) * half - std::sqrt(3.0) * wire);
    for (const double step : {0.005, 0.01, 0.02}) {
        for (const bool hasBall : {false, true}) {
            Scene scene({.step = step});
            SquareRing(scene, half, wire, 1.0, 0.0, false)->SetFixed(true);
            SquareRing(scene, half, wire, ofRing, -pitch, true);
            TYVDynRigidBody* last = SquareRing(scene, half, wire, hasBall ? ofRing : ofLoad, -2.0 * pitch, false);
            if (hasBall) {
                // The ring reaches 0.032 below its centre and the ball begins at 0.04, so they do
                // not touch and only the rigid joint carries the load.
                TYVDynRigidBody* ball = scene.Ball(0.02, ofLoad, {0, 0, -2.0 * pitch - 0.06});
                scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(last, ball)));
            }
            scene.Run(3.0);
            // A stretch of the chain shows as a lower last ring, and 0.3 * wire is 1.2 mm over
            // both links. Rings that slipped through each other would be far below that.
            EXPECT_NEAR(scene.Position(last).z, -2.0 * pitch, 0.3 * wire) << step << " s, " << hasBall;
        }
    }
}

/// A block falls on boxes that weigh a four-hundredth of it. It may neither bounce on them nor throw them about.
TEST(Stack, OfLightBoxesGivesAHeavyBlockNoEnergy) {
    constexpr double half = 0.025;
    for (const int nbBoxes : {1, 2, 3}) {
        Scene scene({.step = 1e-4});
        scene.Floor();
        std::vector<TYVDynRigidBody*> bodies;
        for (int i = 0; i < nbBoxes; ++i)
            bodies.push_back(scene.Box({0.05, 0.05, half}, 0.01, {0.01 * i, 0, (2 * i + 1) * half}));
        // The boxes end at 2 * nbBoxes * half, and the centre of the block is 0.38 above them. It
        // is set aside and turned by 20 degrees so that a corner strikes first, which would fling
        // light boxes away most easily.
        const Vector at = {0.03, 0.02, 2 * nbBoxes * half + 0.38};
        bodies.push_back(scene.Box({0.05, 0.05, 0.05}, 4.0, at));
        bodies.back()->RotateAroundAxis(at.x, at.y, at.z, Degrees(20), 1, 1, 0);
        // Larger than any energy, so the first step passes and sets the mark.
        double least = HUGE_VAL;
        while (scene.solver->GetTime() < 0.5) {
            scene.solver->Simulate();
            double energy = 0.0;  // at first 12 J more than in the end
            for (const TYVDynRigidBody* body : bodies)
                energy += scene.Energy(body);
            // The mark only goes down. Impacts and friction may take energy at any time, but
            // whatever comes back counts against the lowest value so far: after 3.20 J a step with
            // 3.22 J fails, though the block began with far more.
            least = std::min(least, energy);
            ASSERT_LT(energy, least + 0.01) << nbBoxes << " boxes, " << scene.solver->GetTime() << " s";
        }
    }
}

/// A box flies into another one, and is 2 cm deep in it at the end of the step.
TEST(Contact, PushesAlikeWhicheverBodyWasAddedFirst) {
    for (const double mass : {0.1, 1.0, 20.0}) {
        // The first index tells which box was added first, the second which box it is, so equal
        // second indices compare the same body.
        Vector speeds[2][2];
        for (const int first : {0, 1}) {
            Scene scene({.gravity = {}});
            TYVDynRigidBody* boxes[2];
            // Runs 0, 1 or 1, 0. Only the order of creation changes, while each box keeps its
            // index, size, mass and place.
            for (const int i : {first, 1 - first}) {
                boxes[i] =
                    i == 0 ? scene.Box({0.2, 0.2, 0.2}, 1.0, {}) : scene.Box({0.1, 0.1, 0.1}, mass, {0.05, 0, 1});
            }
            boxes[1]->RotateAroundAxis(0.05, 0, 1, 0.7, 0.3, 1, 0.2);
            scene.SetVelocity(boxes[1], {0.5, 0.2, -4.0});
            scene.Run(0.4);
            for (const int i : {0, 1})
                speeds[first][i] = scene.Velocity(boxes[i]);
        }
        // Without gravity box 0 stays still until it is struck, so its speed proves the collision.
        // Otherwise two runs without contact would agree trivially.
        EXPECT_GT(speeds[0][0].Norm(), 0.1) << "they have met";
        for (const int i : {0, 1})
            EXPECT_LT((speeds[0][i] - speeds[1][i]).Norm(), 1e-9) << mass << " kg, box " << i;
    }
}

TEST(Contact, NeverThrowsWhatHasSunkIn) {
    for (const double step : {0.02, 0.01, 1e-3, 1e-4, 1e-5}) {
        for (const double depth : {1e-4, 8e-4, 0.02}) {
            Scene scene({.step = step});
            scene.Floor();
            // A ball that just touches the floor has its centre at 0.1, so it begins with its
            // lowest point depth below the surface.
            TYVDynRigidBody* ball = scene.Ball(0.1, 1.0, {0, 0, 0.1 - depth});
            ball->SetAutoSleep(false);
            double highest = 0.0, fastest = 0.0;
            for (int i = 0; i < 1000; ++i) {
                scene.solver->Simulate();
                // Both extremes are kept over all the steps, since a ball thrown up in one of them
                // could be back down by the last. Pushing it out may lift it to its radius, but
                // with hardly any speed left over.
                highest = std::max(highest, scene.Position(ball).z);
                fastest = std::max(fastest, scene.Velocity(ball).z);
            }
            EXPECT_LT(highest, 0.1 + 1e-6) << "step " << step << ", depth " << depth;
            EXPECT_LT(fastest, 0.01) << "step " << step << ", depth " << depth;
        }
    }
}

/// A ball is shot into a groove so steep that friction holds it wherever it gets stuck.
TEST(Contact, WedgedBodiesDoNotStaySunkIn) {
    constexpr double radius = 0.25;
    for (const double step : {0.01, 0.005, 0.001}) {
        Scene scene({.step = step});
        const double angle = Degrees(10);  // of each wall to the vertical
        // The walls lean to the left and right and meet in a line through the origin, each 80
        // degrees from level.
        for (const double side : {-1.0, 1.0})
            scene.Floor(side * (Degrees(90) - angle));
        // On the middle line the ball touches both walls when its centre is radius / sin(angle)
        // high, 0.25 / 0.1736 = 1.44. It starts 5 cm above that and goes 20 cm in a step of 0.01.
        TYVDynRigidBody* ball = scene.Ball(radius, 1.0, {0, 0, radius / std::sin(angle) + 0.05});
        ball->SetAutoSleep(false);
        scene.SetVelocity(ball, {0, 0, -20});
        scene.Run(2.0);
        const Vector at = scene.Position(ball);
        // The distance from the centre to the nearer wall, whichever side the ball leans to. At x
        // = 0 and z = 1.44 it is 1.44 * 0.1736 = 0.25, just the radius; less means that the ball
        // is still sunk in.
        EXPECT_NEAR(at.z * std::sin(angle) - std::abs(at.x) * std::cos(angle), radius, 0.002) << "step " << step;
        EXPECT_LT(scene.Velocity(ball).Norm(), 1e-3);
    }
}

/// Rollers of 1.3 m fall into a shaft, lie across each other and hold each other fast.
TEST(Contact, LongBodiesOfAHeapSinkInNoDeeperThanShortOnes) {
    constexpr double halfWidth = 1.2;
    Scene scene;
    scene.Floor();
    for (const double angle : {0.0, 90.0, 180.0, 270.0}) {
        // An upright plane, turned about the vertical to face inwards and then moved out by
        // halfWidth. Together the four enclose a square of 2.4 m.
        TYVDynRigidBody* wall = scene.Floor(Degrees(90));
        wall->RotateAroundAxis(0, 0, 0, Degrees(angle), 0, 0, 1);
        wall->SetPosition(-halfWidth * std::cos(Degrees(angle)), -halfWidth * std::sin(Degrees(angle)), 0);
    }
    for (int i = 0; i < 40; ++i) {
        // Four rollers to a layer, one in each quarter of the shaft, and layers 1.4 apart, more
        // than the 1.3 m of a roller, so they cannot overlap at first. Number 7 starts at x = 0.5,
        // y = 0.5, z = 2.4.
        const Vector at = {i % 2 ? 0.5 : -0.5, i / 2 % 2 ? 0.5 : -0.5, 1.0 + 1.4 * (i / 4)};
        TYVDynRigidBody* roller = scene.Capsule(0.4, 0.25, 1.0, at);
        // Turning by i radians about a changing axis gives scattered directions that are the same
        // in every run.
        roller->RotateAroundAxis(at.x, at.y, at.z, i, 1, i % 3, 1);
        roller->SetAutoSleep(false);
    }
    scene.Run(8.0);
    const TYVDynEventManager* events = scene.Keep(scene.solver->GetEventManager());
    double deepest = 0.0;
    for (int i = 0; i < events->GetNbCollisionEvents(); ++i) {
        TYVDynCollisionEventData event;
        events->GetCollisionEvent(i, &event);
        deepest = std::max(deepest, event.depth);
    }
    // With no events at all the depth would stay 0 and the next check would pass for nothing. This
    // one makes sure that contacts were reported.
    EXPECT_GT(deepest, 1e-5);
    EXPECT_LT(deepest, 0.002);
}

/// A crate presses a light flap to the floor, so long steps are taken in parts. A ball that bounces elsewhere does not
/// notice.
TEST(Bouncing, EndsAlsoWhereLoadsAskForShorterSteps) {
    // No crate at all for a load of 0: this run shows how the ball comes to rest without the extra
    // strain. With 200 kg on a flap of 0.1 kg the ratio is 2000.
    for (const double load : {0.0, 200.0}) {
        Scene scene({.restitution = 0.5, .step = 0.05});
        TYVDynRigidBody *floor = scene.Floor(), *flap = scene.Box({0.5, 0.2, 0.01}, 0.1, {0.5, 0, 0.01}),
                        *ball = scene.Ball(0.1, 1.0, {5, 0, 0.5});
        scene.Hinge(floor, flap, {0, 0, 0.01}, {0, 1, 0});
        if (load > 0.0) scene.Box({0.2, 0.2, 0.2}, load, {0.6, 0, 0.22});
        scene.Run(4.0);
        double highest = 0.0;
        // One look could catch a bouncing ball at its low point. Twenty looks over the next second
        // keep the highest, and 0.101 leaves 1 mm above the radius.
        for (int i = 0; i < 20; ++i) {
            scene.Run(0.05);
            highest = std::max(highest, scene.Position(ball).z);
        }
        EXPECT_LT(highest, 0.101) << "load " << load;
    }
}

/// Bars of 4 cm slide along a tray until they hit its end. On the way some cross others a little.
TEST(Contact, BarsThatSlideInAHeapDoNotSinkIntoEachOther) {
    constexpr double radius = 0.02, half = 0.26, high = 0.01;
    for (const bool hasRoundEnds : {false, true}) {
        Scene scene({.friction = 0.2, .step = 1.0 / 60.0});
        const auto fix = [&](const Vector& size, const Vector& at) { scene.Box(size, 1.0, at)->SetFixed(true); };
        fix({0.6, 0.12, high}, {});
        fix({0.005, 0.12, 0.08}, {0.595, 0, 0.09});
        // Posts along both sides keep the heap together. Their inner faces are 0.22 apart, and the
        // lowest row is 0.2002 wide, so it has about 1 cm to spare on each side.
        for (const double x : {-0.2, 0.2, 0.5}) {
            for (const double y : {-0.115, 0.115})
                fix({0.005, 0.005, 0.05}, {x, y, 0.06});
        }
        std::vector<TYVDynRigidBody*> bars;
        for (int row = 0; row < 3; ++row) {
            for (int i = 0; i < 5 - row; ++i) {
                // Rows of 5, 4 and 3 bars, each bar in the gap between two below. Axes 2 * radius
                // apart form even triangles, so a row is sqrt(3) * radius higher than the last:
                // row 1 starts at y = -0.06 and z = 0.01 + 0.02 * 2.732 = 0.0646. The pitch leaves
                // 0.04 mm between neighbours.
                const Vector at{0, 0.04004 * (i - 0.5 * (4 - row)), high + radius * (1.0 + std::sqrt(3.0) * row)};
                // The round ends add radius to each side, so the straight part is shortened by it
                // and both kinds of bar are equally long.
                TYVDynRigidBody* bar = hasRoundEnds ? scene.Capsule(half - radius, radius, 0.15, at)
                                                    : scene.Cylinder(radius, half, 0.15, at);
                bar->RotateAroundAxis(at.x, at.y, at.z, Degrees(90), 0, 1, 0);
                bars.push_back(bar);
            }
        }
        scene.Run(1.0);
        for (TYVDynRigidBody* bar : bars)
            scene.SetVelocity(bar, {0.95, 0, 0});
        scene.Run(4.0);
        double deepest = 0.0;
        for (TYVDynRigidBody* a : bars) {
            for (TYVDynRigidBody* b : bars) {
                const Vector apart = scene.Position(a) - scene.Position(b);
                // The bars lie along x, so how deep two of them are in each other shows in the y
                // and z distance of their axes: 39 mm apart means 1 mm deep. Bars that are clear
                // of each other give a negative value and do not count.
                if (a != b) deepest = std::max(deepest, 2.0 * radius - std::hypot(apart.y, apart.z));
            }
            EXPECT_LT(scene.Velocity(a).Norm(), 0.01);
        }
        EXPECT_LT(deepest, 0.1 * radius);
    }
}

/// The host moves the ground from one place to the next: up, and then down on them, farther than there is room.
TEST(Stack, GoesAlongWithGroundThatTheHostMoves) {
    constexpr double half = 0.1, speed = 0.5, tooFar = 0.03;
    for (const double step : {0.002, 0.02}) {
        Scene scene({.step = step});
        TYVDynRigidBody* plates[] = {scene.Box({0.5, 0.5, half}, 1.0, {0, 0, -half}),
                                     scene.Box({0.5, 0.5, half}, 1.0, {0, 0, 3.0})};
        for (TYVDynRigidBody* plate : plates)
            plate->SetFixed(true);
        std::vector<TYVDynRigidBody*> boxes;
        for (int i = 0; i < 5; ++i)
            boxes.push_back(scene.Box({half, half, half}, 1.0 + i % 2, {0, 0, half * (1 + 2 * i)}));
        // Checks the whole pile against the ground as it is now, not against its start, and that
        // no box has been set swinging.
        const auto expectCalm = [&](double ground, double deepest) {
            for (int i = 0; i < 5; ++i) {
                EXPECT_NEAR(scene.Position(boxes[i]).z, ground + half * (1 + 2 * i), deepest) << i << ", " << step;
                EXPECT_LT(scene.Velocity(boxes[i]).Norm(), 0.1) << i << ", " << step;
            }
        };
        double ground = 0.0, lid = ground + 3.0;
        while (ground < 0.5) {
            ground += speed * step;
            // The variable ground is the upper face, so the centre of the plate is half below it.
            // The move comes before the step, which then has to lift the pile by up to 1 cm.
            plates[0]->SetPosition(0, 0, ground - half);
            scene.Run(step);
        }
        expectCalm(ground, 0.002);
        // The pile is 10 * half high and the centre of the lid another half above its lower face,
        // so it touches at ground + 11 * half. It goes on for 3 cm more, which the boxes can only
        // take by sinking in.
        while (lid > ground + 11.0 * half - tooFar) {
            lid -= speed * step;
            plates[1]->SetPosition(0, 0, lid);
            scene.Run(step);
        }
        scene.Run(0.2);
        expectCalm(ground, 1.2 * tooFar);
    }
}

/// The host moves it sideways, from one place to the next: it pushes a row of boxes ahead, and does not get into them.
TEST(Stack, MakesWayForABlockThatTheHostMoves) {
    constexpr double half = 0.1, speed = 0.5;
    for (const double step : {0.002, 0.02}) {
        Scene scene({.step = step});
        scene.Floor();
        // Fixed and lifted by 1 mm to clear the floor. Its front face is 5 cm from the first box,
        // so the push begins while it is already on its way.
        TYVDynRigidBody* block = scene.Box({half, half, half}, 1.0, {-0.25, 0, half + 0.001});
        block->SetFixed(true);
        std::vector<TYVDynRigidBody*> row;
        for (int i = 0; i < 4; ++i)
            row.push_back(scene.Box({half, half, half}, 1.0, {2.0 * half * i, 0, half}));
        double place = -0.25;
        while (place < 0.0) {
            place += speed * step;
            block->SetPosition(place, 0, half + 0.001);
            scene.Run(step);
        }
        // At the end the boxes stand face to face in front of the block. It stops near x = 0, so
        // the first should be at about 0.2, the second at 0.4, and so on.
        for (int i = 0; i < 4; ++i)
            EXPECT_NEAR(scene.Position(row[i]).x, place + 2.0 * half * (i + 1), 0.003) << i << ", " << step;
    }
}

/// The lowest box has fifty times its weight on it.
TEST(Stack, StandsUnderHeavyLoadsWhileTheHostMovesTheGround) {
    constexpr double half = 0.1, time = 0.5;
    struct Move {
        const char* name;
        Vector velocity;
        double turn;  // about y, in radians a second
    };
    for (const Move& move : {Move{"lifted", {0, 0, 1.0}, 0.0},
                             {"lowered", {0, 0, -0.2}, 0.0},
                             {"drawn away below it", {0.5, 0, 0}, 0.0},
                             {"tilted", {}, 0.1}}) {
        for (const double step : {0.002, 0.02}) {
            Scene scene({.step = step});
            TYVDynRigidBody* plate = scene.Box({1, 1, half}, 1.0, {0, 0, -half});
            plate->SetFixed(true);
            std::vector<TYVDynRigidBody*> boxes;
            for (const double mass : {1.0, 1.0, 50.0})
                boxes.push_back(scene.Box({half, half, half}, mass, {0, 0, half * (1.0 + 2.0 * std::ssize(boxes))}));
            scene.Run(0.1);
            // Half a step of margin keeps rounding from dropping or adding a last move: 25 moves
            // at 0.02, 250 at 0.002.
            for (double end = step; end < time + 0.5 * step; end += step) {
                const Vector way = end * move.velocity;
                // The place is worked out from the start each time, not from the last place. For
                // the tilted plate it is left alone, since turning about the origin, which is on
                // its upper face, moves its centre too, and setting the place would undo that.
                if (move.turn == 0.0) plate->SetPosition(way.x, way.y, way.z - half);
                plate->RotateAroundAxis(0, 0, 0, step * move.turn, 0, 1, 0);
                scene.Run(step);
            }
            scene.Run(0.5);  // they fly on from the lift, and come down on it again
            const double angle = time * move.turn, up = time * move.velocity.z;
            for (int i = 0; i < std::ssize(boxes); ++i) {
                const double height = half * (1 + 2 * i);
                // Where the box should be if the pile has turned and risen with the plate. The
                // sideways velocity is left out on purpose: the plate drawn away slides 0.25 m
                // beneath the boxes, and they are expected to stay at x = 0.
                const Vector off =
                    scene.Position(boxes[i]) - Vector{height * std::sin(angle), 0, height * std::cos(angle) + up};
                EXPECT_LT(off.Norm(), 0.005) << move.name << ", box " << i << ", step " << step;
            }
        }
    }
}

/// What the plate has done by itself until then is no way that the host has taken it.
TEST(Stack, FliesOnFromALiftThatTheHostStops) {
    Scene scene;
    TYVDynRigidBody *box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.1}),
                    *plate = scene.Box({1, 1, 0.1}, 10.0, {0, 0, -0.1});
    // Both are free bodies thrown up at the same speed, so they travel together without pressing
    // on each other.
    for (TYVDynRigidBody* body : {box, plate})
        scene.SetVelocity(body, {0, 0, 2});
    scene.Run(0.1);
    const double height = scene.Position(box).z, speed = scene.Velocity(box).z;
    plate->SetFixed(true);
    // A tiny move by the host, right after the plate became fixed. If the way flown in the last
    // 0.1 s were taken for the host's doing, the box would get a wrong speed from it.
    plate->SetPosition(0, 0, scene.Position(plate).z + 1e-6);
    scene.Run(0.01);
    // The box should coast on with the speed it had: at 1 m/s that is 10 mm in this time. Gravity
    // takes about half a millimetre, well within the limit.
    EXPECT_NEAR(scene.Position(box).z, height + 0.01 * speed, 2e-3);
}

/// Also where the host allows few rounds: the load does not have to find its way down first.
TEST(Stack, CarriesItsWeightFromTheFirstStepOn) {
    Scene scene({.step = 0.05});
    scene.solver->SetMaxIterations(25);
    scene.Floor();
    const auto cubes = Stack(scene, 10, 1.0);
    scene.Run(3.0);
    EXPECT_NEAR(scene.Position(cubes.back()).z, 9.5, 0.005);
}

/// From place to place; it has no speed of its own, but what it lifts has. Where it slows down gently, that stays on
/// it.
TEST(Stack, FliesOnFromGroundThatTheHostHasLifted) {
    constexpr double speed = 1.0, time = 0.5;
    for (const double step : {0.001, 0.01, 0.02}) {
        for (const double brake : {0.0, 0.5 * 9.81}) {  // 0: it stops at once
            SCOPED_TRACE(testing::Message() << "step " << step << ", brake " << brake);
            Scene scene({.step = step});
            TYVDynRigidBody *plate = scene.Box({0.3, 0.3, 0.05}, 1.0, {0, 0, -0.05}),
                            *lower = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.1}),
                            *upper = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.3});
            plate->SetFixed(true);
            scene.Run(0.1);
            double height = 0.0, highest = 0.0, now = speed;
            for (double t = 0.0; t < 2.0 * time; t += step) {
                // A brake of half of gravity takes 1 / 4.905 = 0.2 s to stop the plate, and the
                // load stays on it because it could fall faster than that. With a brake of 0 the
                // plate stands still at once.
                if (t >= time) now = brake > 0.0 ? std::max(now - brake * step, 0.0) : 0.0;
                height += now * step;
                // Once it has stopped the host no longer sets the place, so the solver must not go
                // on using the last move as a speed.
                if (now > 0.0) plate->SetPosition(0, 0, height - 0.05);
                scene.Run(step);
                // How far the upper box is above its place on the plate, which is 0.3 over the
                // upper face.
                highest = std::max(highest, scene.Position(upper).z - height - 0.3);
                EXPECT_NEAR(scene.Position(upper).z - scene.Position(lower).z, 0.2, 0.005);
            }
            // Thrown off at 1 m/s it rises by v² / 2g = 0.051; braked gently it should not lift
            // off. The moment of release is known only to within a step, so the limit grows with
            // the step: 13 mm at 0.02.
            EXPECT_NEAR(highest, brake > 0.0 ? 0.0 : 0.5 * speed * speed / 9.81, 0.6 * speed * step + 1e-3);
        }
    }
}

/// A ball knocks a few bricks out of a tower of eighteen layers. The others hardly notice.
TEST(Stack, StandsWhileABrickIsKnockedOut) {
    const Vector half{0.0375, 0.0125, 0.0075};
    for (const double step : {0.001, 0.01, 0.02}) {
        // 0.1425 is the middle of layer 9 and 0.1575 that of layer 10, counted from 0, so the ball
        // meets a brick from the side in one and on its end in the other. 0.15 is the joint
        // between them.
        for (const double height : {0.1425, 0.15, 0.1575}) {
            Scene scene({.step = step});
            scene.Floor();
            std::vector<TYVDynRigidBody*> bricks;
            for (int i = 0; i < 54; ++i) {
                const bool isAcross = i / 3 % 2 == 1;
                // Three bricks side by side, 0.2 mm apart, and every other layer turned crosswise.
                // Brick 4 is the middle one of layer 1: aside = 0 and z = 0.0075 * 3 = 0.0225.
                const double aside = 0.0252 * (i % 3 - 1), z = half.z * (1 + 2 * (i / 3));
                const Vector turned{half.y, half.x, half.z};
                bricks.push_back(
                    scene.Box(isAcross ? turned : half, 0.015, isAcross ? Vector{aside, 0, z} : Vector{0, aside, z}));
            }
            scene.Run(1.0);
            scene.SetVelocity(scene.Ball(0.015, 0.05, {-0.1, 0, height}), {3, 0, 0});
            scene.Run(3.0);
            int nbFallen = 0;
            for (int i = 0; i < 54; ++i)
                nbFallen += std::abs(scene.Position(bricks[i]).z - half.z * (1 + 2 * (i / 3))) > half.z;
            EXPECT_LE(nbFallen, 3) << "step " << step << ", height " << height;
        }
    }
}

/// One after the other, in steps of any length.
TEST(Stack, StandsOnWhichBoxesAreDropped) {
    constexpr int nbBoxes = 10;
    constexpr double half = 0.1;
    for (const double step : {0.005, 0.01, 0.02}) {
        for (int i = 0; i < 5; ++i) {
            Scene scene({.step = step});
            scene.Floor();
            std::vector<TYVDynRigidBody*> boxes;
            // Half a metre between centres lets them land one by one, every other one 2 cm aside.
            // Raising all of them by i centimetres makes the impacts fall at different moments
            // within a step.
            for (int k = 0; k < nbBoxes; ++k)
                boxes.push_back(scene.Box({half, half, half}, 1.0, {0.02 * (k % 2), 0, 0.3 + 0.01 * i + 0.5 * k}));
            scene.Run(3.0);
            EXPECT_NEAR(scene.Position(boxes.back()).z, (2 * nbBoxes - 1) * half, 0.01) << step << " s, " << i;
        }
    }
}

/// Each coin weighs 8 g.
TEST(Stack, HeavyWeightsStandOnPilesOfCoins) {
    constexpr int nbCoins = 12;
    constexpr double half = 0.001, radius = 0.012, ofWeight = 0.02;
    for (const double weight : {0.1, 0.3, 1.0}) {
        Scene scene({.step = 0.001});
        scene.Floor();
        for (int i = 0; i < nbCoins; ++i)
            scene.Cylinder(radius, half, 0.008, {0, 0, (2 * i + 1) * half});
        const double top = 2 * nbCoins * half;
        // The weight is wider than the coins, 0.02 against 0.012, and up to 125 times as heavy as
        // each. It should rest with its centre at 0.024 + 0.02 = 0.044.
        const TYVDynRigidBody* load = scene.Cylinder(ofWeight, ofWeight, weight, {0, 0, top + ofWeight});
        scene.Run(3.0);
        EXPECT_NEAR(scene.Position(load).z, top + ofWeight, half) << weight << " kg";
    }
}

/// Each lies a little beside the one below. Weight takes them farther in such a step than they are thick.
TEST(Stack, LeaningPilesOfCoinsStandInLongSteps) {
    constexpr int nbCoins = 10;
    constexpr double half = 0.001, radius = 0.012, aside = 0.0008;
    for (const double step : {0.01, 0.014, 1.0 / 60.0, 0.02}) {
        Scene scene({.friction = 0.4, .step = step});
        scene.Floor();
        const TYVDynRigidBody* top = nullptr;
        // The pile leans by 7.2 mm in all, yet can stand: the nine coins above the lowest have
        // their common centre 5 * 0.8 = 4 mm off its middle, within the radius of 12 mm.
        for (int i = 0; i < nbCoins; ++i)
            top = scene.Cylinder(radius, half, 0.008, {aside * i, 0, (2 * i + 1) * half});
        scene.Run(3.0);
        const Vector place{aside * (nbCoins - 1), 0, (2 * nbCoins - 1) * half};
        EXPECT_LT((scene.Position(top) - place).Norm(), 0.5 * half) << step << " s";
        // It must also come to rest; a pile that creeps on slowly could still be near its place
        // after three seconds.
        EXPECT_FALSE(top->IsAwakeDynamic()) << step << " s";
    }
}

/// Each lies a little aside. They sink in together at first, which is no stir, and a host's own limit for the rounds of
/// the solver takes none away. Coins bear what is as deep in them as others are after a blow.
TEST(Stack, HighPilesOfPlatesChipsAndCoinsStand) {
    struct Case {
        double radius, half, density;  // m, kg/m³
        int nb;
        double step;
        int rounds;  // 0: left to the library
    };
    for (const auto& [radius, half, density, nb, step, rounds] :
         {Case{0.13, 0.008, 2400, 24, 0.01, 0}, Case{0.13, 0.008, 2400, 24, 0.004, 0},
          Case{0.0195, 0.00165, 2500, 20, 0.01, 100}, Case{0.012, 0.001, 8000, 20, 1.0 / 60.0, 0},
          Case{0.012, 0.001, 8000, 20, 1.0 / 30.0, 0}}) {
        Scene scene({.friction = 0.3, .restitution = 0.1, .step = step});
        if (rounds > 0) scene.solver->SetMaxIterations(rounds);
        scene.Floor();
        std::vector<TYVDynRigidBody*> pile;
        std::vector<Vector> starts;
        for (int i = 0; i < nb; ++i) {
            // Sine and cosine of whole multiples scatter the pieces the same way in every run, by
            // no more than 3 % of the radius in x and in y, 0.36 mm for the coins.
            const double aside = 0.03 * radius;
            starts.push_back({aside * std::sin(7.0 * i), aside * std::cos(4.0 * i), (2 * i + 1) * half});
            // Density times the volume of a cylinder, whose height is 2 * half. For the coins this
            // is 8000 * 0.002 * 3.1416 * 0.012² = 0.0072 kg.
            const double mass = density * 2.0 * half * std::numbers::pi * radius * radius;
            pile.push_back(scene.Cylinder(radius, half, mass, starts.back()));
        }
        scene.Run(3.0);
        for (int i = 0; i < nb; ++i)
            EXPECT_LT((scene.Position(pile[i]) - starts[i]).Norm(), 0.15 * radius) << i << ", " << step << " s";
    }
}

/// Thin ones tumble by many radians in a step where others throw them back.
TEST(Stack, CoinsGetNoFasterInAHeap) {
    for (const double step : {0.02, 0.025}) {
        Scene scene({.friction = 0.4, .restitution = 0.3, .step = step});
        scene.Floor();
        // Each pass sets two walls, facing along x and along y. Their inner faces are 0.08 from
        // the middle, and the coins start within 0.062 of it.
        for (const double side : {-0.1, 0.1}) {  // of a crate
            scene.Box({0.02, 0.12, 0.1}, 1.0, {side, 0, 0.1})->SetFixed(true);
            scene.Box({0.12, 0.02, 0.1}, 1.0, {0, side, 0.1})->SetFixed(true);
        }
        std::vector<TYVDynRigidBody*> coins;
        for (int i = 0; i < 60; ++i) {
            // The coins start one above the other in a loose column up to 0.52, higher than the
            // walls, at scattered places and angles that repeat in every run.
            const Vector at{0.05 * std::sin(1.7 * i + 3.0), 0.05 * std::cos(2.3 * i), 0.05 + 0.008 * i};
            coins.push_back(scene.Cylinder(0.012, 0.001, 0.008, at));
            coins.back()->RotateAroundAxis(at.x, at.y, at.z, 0.3 * i, 1, 0.3, 0);
        }
        const auto measure = [&] {
            double energy = 0.0;
            for (const TYVDynRigidBody* coin : coins)
                energy += scene.Energy(coin);
            return energy;
        };
        const double first = measure();
        while (scene.solver->GetTime() < 1.0) {
            scene.Run(step);
            // Impacts and friction can only use up the energy the coins began with, so the sum
            // over all of them may not exceed it by more than 1 %. A single coin may well gain
            // from others.
            ASSERT_LT(measure(), 1.01 * first) << "step " << step << ", at " << scene.solver->GetTime();
        }
    }
}

/// Loads press it together from both ends, which stand on posts, or to a wall. It slipped, and burst apart.
TEST(Stack, FrictionAloneHoldsARowOfPlates) {
    constexpr double half = 0.01, height = 1.0, mass = 0.2;
    for (const double step : {0.005, 0.01, 0.02}) {
        for (const auto& [nbPlates, share] :
             {std::pair(5, 10.0), {18, 3.0}, {18, 10.0}}) {  // of the force that it takes
            for (const bool hasWall : {false, true}) {
                Scene scene({.step = step});
                std::vector<TYVDynRigidBody*> plates;
                for (int i = 0; i < nbPlates; ++i)
                    plates.push_back(scene.Box({half, 0.1, 0.1}, mass, {2 * half * i, 0, height}));
                // Scaled by the weight of the whole row: 18 plates of 0.2 kg weigh 35.3 N, so a
                // share of 3 presses with 106 N and one of 10 with 353 N.
                const double end = scene.Position(plates.back()).x, force = share * nbPlates * mass * 9.81;
                for (const bool isLast : {false, true}) {
                    if (hasWall && !isLast) {
                        // The wall takes the place of the push and the post at the first end. The
                        // first plate then has nothing below it and hangs by friction on the wall.
                        scene.Box({0.1, 0.2, 0.2}, 1.0, {-half - 0.1, 0, height})->SetFixed(true);
                        continue;
                    }
                    // The post reaches up to height - 0.1, where the lower edge of the end plate
                    // is. It carries that plate only; those in between are held by the pressure
                    // from their neighbours.
                    scene.Box({half, 0.1, 0.1}, 1.0, {isLast ? end : 0.0, 0, height - 0.2})->SetFixed(true);
                    TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(isLast ? plates.back() : plates[0]));
                    // Both pushes point inwards: the first plate is pressed towards +x, the last
                    // towards -x.
                    push->SetForce(isLast ? -force : force, 0, 0);
                    scene.solver->AddForce(push);
                }
                scene.Run(4.0);
                for (const TYVDynRigidBody* plate : plates)
                    EXPECT_NEAR(scene.Position(plate).z, height, 0.002)
                        << step << " s, " << nbPlates << ", " << share << ", " << hasWall;
            }
        }
    }
}

}  // namespace
