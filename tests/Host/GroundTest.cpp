#include <gtest/gtest.h>

#include <numbers>
#include <string>

#include "tests/Host/Scene.h"

// Bodies of every kind on hilly ground.

namespace {

enum Kind { ball, block, can, pill, prism, plate, table, trefoil, nbKinds };
constexpr const char* names[] = {"ball", "block", "can", "pill", "prism", "plate", "table", "trefoil"};

/// About `size` high.
TYVDynRigidBody* MakeBody(Scene& scene, int kind, double size, const Vector& at) {
    const double r = size / 2.0;
    switch (kind) {
        case ball:
            return scene.Ball(r, 1.0, at);
        case block:
            return scene.Box({r, 0.8 * r, 0.6 * r}, 1.0, at);
        case can:
            return scene.Cylinder(0.7 * r, r, 1.0, at);
        case pill:
            return scene.Capsule(r, 0.5 * r, 1.0, at);
        case prism:
            return scene.Prism(5, r, r, 1.0, at);
        case plate:
            return scene.Box({2 * r, 2 * r, 0.1 * r}, 1.0, at);
        case table:
            return scene.Table(size, 1.0, at);
        default:
            return scene.Trefoil(0.5 * r, 1.0, at);
    }
}

double GetHills(double x, double y) {
    const double bowl = 0.04 * (x * x + y * y);  // nothing rolls over the border
    return bowl + 0.3 * std::sin(1.3 * x) * std::cos(0.9 * y);
}

TEST(Ground, HoldsWhateverFallsOnHills) {
    for (const double speed : {0.0, 15.0}) {
        Scene scene;
        scene.Terrain(10.0, 101, GetHills);
        std::vector<TYVDynRigidBody*> bodies;
        for (int i = 0; i < 6 * nbKinds; ++i) {
            const Vector at = {1.5 * (i % nbKinds) - 5.0, 1.5 * (i / nbKinds) - 4.0, 4.0 + 0.1 * i};
            bodies.push_back(MakeBody(scene, i % nbKinds, 0.1 + 0.1 * (i / nbKinds % 3), at));
            bodies.back()->RotateAroundAxis(at.x, at.y, at.z, i, 0.3, 0.5, 0.8);
            scene.SetVelocity(bodies.back(), {0, 0, -speed});
        }
        scene.Run(15.0);
        for (std::size_t i = 0; i < bodies.size(); ++i) {
            const Vector p = scene.Position(bodies[i]);
            const double above = p.z - GetHills(p.x, p.y);
            EXPECT_TRUE(above > 0.0 && above < 0.5) << names[i % nbKinds] << ' ' << i << ": " << above;
            EXPECT_LT(scene.Energy(bodies[i]), 9.81 * 4.0) << names[i % nbKinds] << ' ' << i << " gets over the border";
        }
    }
}

TEST(Ground, CatchesScrewsThatFallOnAFlatField) {
    Scene scene;
    scene.Terrain(2.0, 21, [](double, double) { return 0.0; });
    std::vector<TYVDynRigidBody*> screws;
    for (int i = 0; i < 10; ++i)
        screws.push_back(scene.Cylinder(0.003, 0.01, 0.01, {0.1 * i, 0, 1.0 + 0.01 * i}));
    scene.Run(3.0);
    for (const TYVDynRigidBody* screw : screws)
        EXPECT_NEAR(scene.Position(screw).z, 0.0065, 0.0045);
}

/// Whatever is flat below glides from one slab to the next of the same height, however little of it is over there at
/// the end of a step.
TEST(Ground, HasNoBumpsWhereSlabsMeet) {
    const struct {
        int kind;
        double reach, height;
    } cases[] = {{block, 0.1, 0.06}, {can, 0.07, 0.1}, {prism, 0.1, 0.1}};
    const auto addSlab = [](Scene& scene, double x, bool isMesh) {
        if (!isMesh) return scene.Box({1, 1, 0.5}, 1.0, {x, 0, -0.5})->SetFixed(true);
        std::vector<double> vertices;
        std::vector<int> triangles;
        Scene::AddBlock({x - 1, -1, -1}, {x + 1, 1, 0}, vertices, triangles);
        scene.Surface(vertices, triangles);
    };
    for (const auto& [kind, reach, height] : cases) {
        for (int i = 0; i < 40; ++i) {
            Scene scene({.friction = 0.0});
            for (const double x : {-1.0, 1.0})
                addSlab(scene, x, i % 2);
            TYVDynRigidBody* body = MakeBody(scene, kind, 0.2, {1e-6 * i - reach - 0.2, 0, height});
            scene.SetVelocity(body, {0.5, 0, 0});
            for (int k = 0; k < 80; ++k) {
                scene.Run(0.01);
                ASSERT_LT(scene.Position(body).z, height + 1e-4) << names[kind] << ' ' << i;
                ASSERT_GT(scene.Velocity(body).x, 0.499) << names[kind] << ' ' << i;
            }
        }
    }
}

/// As from a floor to a ramp or to a flap that hangs down a little: edge meets edge, and nothing is in the way.
TEST(Ground, LetsCratesGlideOverFolds) {
    for (const double step : {1e-3, 5e-3, 0.02}) {
        for (const double slope : {-0.02, 0.03, 0.3}) {
            for (const int kind : {block, can, prism}) {
                for (int i = 0; i < 10; ++i) {
                    SCOPED_TRACE(testing::Message() << names[kind] << ' ' << i << ", slope " << slope << ", " << step);
                    Scene scene({.friction = 0.0, .step = step});
                    const double gap = i % 2 * 0.01,
                                 reach = kind == block ? 0.1
                                         : kind == can ? 0.07
                                                       : 0.1,
                                 height = kind == block ? 0.06 : 0.1, speed = 0.5 + 0.1 * i;
                    scene.Box({1, 1, 0.1}, 1.0, {-1, 0, -0.1})->SetFixed(true);
                    TYVDynRigidBody* ramp = scene.Box({1, 1, 0.1}, 1.0, {1 + gap, 0, -0.1});
                    ramp->RotateAroundAxis(gap, 0, 0, slope, 0, 1, 0);
                    ramp->SetFixed(true);
                    TYVDynRigidBody* body = MakeBody(scene, kind, 0.2, {3e-3 * i - reach - 0.1, 0, height});
                    scene.SetVelocity(body, {speed, 0, 0});
                    while (scene.Position(body).x < 0.0) {
                        scene.Run(step);
                        // The ramp up takes some of it.
                        ASSERT_GT(scene.Velocity(body).x, (slope < 0.0 ? 0.9 : 0.99) * speed);
                    }
                }
            }
        }
    }
}

/// They meet the next slab with another place of their surface than the one that is near it now.
TEST(Ground, LetsWheelsRollFromSlabToSlabInLongSteps) {
    for (const bool isBall : {true, false}) {
        for (const double bend : {0.0, 0.03}) {
            for (int i = 0; i < 12; ++i) {
                SCOPED_TRACE(testing::Message() << (isBall ? "ball " : "cylinder ") << i << ", bend " << bend);
                Scene scene({.step = 0.02});
                const double r = 0.05 + 0.01 * i, speed = 0.5 + 0.25 * i, length = 0.45;
                double x = 0.0, z = 0.0, slope = 8 * bend;
                const Vector at = {0.1 * std::cos(slope) + r * std::sin(slope), 0,
                                   r * std::cos(slope) - 0.1 * std::sin(slope)};
                TYVDynRigidBody* wheel = isBall ? scene.Ball(r, 2, at) : scene.Cylinder(r, 0.1, 2, at);
                wheel->RotateAroundAxis(at.x, at.y, at.z, Degrees(90), 1, 0, 0);
                wheel->SetAngularDamping(0.0);
                scene.SetVelocity(wheel, {speed * std::cos(slope), 0, -speed * std::sin(slope)}, {0, speed / r, 0});
                for (int k = 0; k < 10; ++k, slope -= bend) {  // down into a valley
                    TYVDynRigidBody* slab = scene.Box({0.5 * length, 0.5, 0.05}, 1, {x + 0.5 * length, 0, z - 0.05});
                    slab->RotateAroundAxis(x, 0, z, slope, 0, 1, 0);
                    slab->SetFixed(true);
                    x += length * std::cos(slope);
                    z -= length * std::sin(slope);
                }
                const double energy = scene.Energy(wheel);
                while (scene.solver->GetTime() < 4.0 && scene.Position(wheel).x < 3.8)
                    scene.Run(0.02);
                const double kinetic = scene.Energy(wheel) - 2 * 9.81 * scene.Position(wheel).z;
                EXPECT_NEAR(scene.Energy(wheel), energy, 0.05 * kinetic);
            }
        }
    }
}

/// One that has sunk in a little comes over the edge of the next tile, which threw it up and aside.
TEST(Ground, DoesNotThrowUpWheelsAtSeams) {
    constexpr double radius = 0.1;
    for (const double step : {1.0 / 60.0, 0.02}) {
        for (int i = 0; i < 15; ++i) {
            Scene scene({.friction = 0.7, .step = step});
            for (int k = 0; k < 15; ++k)
                scene.Box({0.1, 0.5, 0.05}, 1.0, {0.2 * k - 0.3, 0, -0.05})->SetFixed(true);
            TYVDynRigidBody* wheel = scene.Cylinder(radius, 0.1, 1.0, {0, 0, radius});
            wheel->RotateAroundAxis(0, 0, radius, Degrees(90), 1, 0, 0);
            wheel->SetAngularDamping(0.0);
            const double speed = 1.5 + 0.1 * i;
            scene.SetVelocity(wheel, {speed, 0, 0}, {0, speed / radius, 0});
            while (scene.Position(wheel).x < 2.0 && scene.solver->GetTime() < 3.0) {
                scene.Run(step);
                ASSERT_LT(scene.Position(wheel).z, radius + 5e-4) << speed << ", " << step;
            }
            EXPECT_GT(scene.Velocity(wheel).x, 0.99 * speed) << step;
        }
    }
}

/// Their rear corners come over another slab within a step, while they hardly touch.
TEST(Ground, HoldsCratesOverSeamsAndEdgesInLongSteps) {
    for (const double metre : {1.0, 1000.0}) {
        for (int i = 0; i < 40; ++i) {
            SCOPED_TRACE(testing::Message() << "metre " << metre << ", crate " << i);
            Scene scene({.friction = i % 2 ? 0.0 : 0.1, .step = 0.02, .metre = metre});
            const double length = 0.5 + 0.005 * (i % 20), speed = 1.0 + 0.02 * i;
            for (int k = 0; k < 6; ++k)
                scene.Box({0.5 * length, 0.6, 0.1}, 1.0, {length * k, 0, -0.1})->SetFixed(true);
            const Vector half = {0.1 + 0.001 * (7 * i % 60), 0.07, 0.1};
            TYVDynRigidBody* crate = scene.Box(half, 3.0, {0, 0, half.z});
            crate->RotateAroundAxis(0, 0, half.z, 0.02 * (i - 20), 0, 0, 1);
            scene.SetVelocity(crate, {speed, 0, 0});
            while (scene.Position(crate).x < 4.5 * length && scene.Velocity(crate).x > 0.1) {
                scene.Run(0.02);
                ASSERT_NEAR(scene.Position(crate).z, half.z, 5e-4) << scene.Position(crate).x / length;
            }
        }
    }
}

/// When the middle of a cube is just over a seam, it may stand on that edge for a moment. It tipped over so far in a
/// step that it ran into the next tile.
TEST(Ground, LetsCubesGlideOverTilesOfTheirOwnSize) {
    constexpr double half = 0.1, friction = 0.05;
    constexpr struct {
        double x, y, speed, step;
    } cases[] = {{0.0680, -0.0429, 1.8033, 0.02},
                 {0.0183, 0.0314, 1.7775, 0.02},
                 {-0.0135, -0.0424, 2.1114, 0.02},
                 {0.0663, -0.0445, 2.4093, 0.0167}};
    for (const auto& [x, y, speed, step] : cases) {
        for (int i = 0; i < 20; ++i) {
            Scene scene({.friction = friction, .step = step});
            for (int k = 0; k < 60; ++k)
                scene.Box({half, half, 0.05}, 1.0, {0.2 * (k / 3) - 0.4, 0.2 * (k % 3) - 0.2, -0.05})->SetFixed(true);
            TYVDynRigidBody* cube = scene.Box({half, half, half}, 1.0, {x, y, half});
            const double first = speed + 1e-3 * i;
            scene.SetVelocity(cube, {first, 0, 0});
            while (scene.Position(cube).x < x + 2.0 && scene.solver->GetTime() < 3.0)
                scene.Run(step);
            EXPECT_NEAR(scene.Velocity(cube).x, first - friction * 9.81 * scene.solver->GetTime(), 0.02)
                << x << ", " << i;
        }
    }
}

/// Along the seam they lie on the edge of one slab and on the top of the other.
TEST(Ground, DoesNotPushAsideWhatGlidesAlongASeam) {
    for (const int kind : {ball, pill}) {
        for (const double beside : {0.0, 1e-4, 2e-3, -2e-3}) {
            Scene scene({.friction = 0.0});
            TYVDynCompound* slabs = scene.Factory()->CreateCompound(2);
            TYVDynBox* slab = scene.Keep(scene.Factory()->CreateBox(2, 1, 0.1));
            for (const double y : {-1.0, 1.0}) {
                const double at[] = {0, y, -0.1}, straight[] = {0, 0, 0, 1};
                slabs->AddPart(slab, at, straight, nullptr);
            }
            scene.Body(slabs, 1.0, {1, 1, 1}, {})->SetFixed(true);
            const Vector from{-1, beside, kind == ball ? 0.1 : 0.05};
            TYVDynRigidBody* body = MakeBody(scene, kind, 0.2, from);
            body->RotateAroundAxis(from.x, from.y, from.z, Degrees(90), 0, 1, 0);
            scene.SetVelocity(body, {1, 0, 0});
            scene.Run(1.0);
            EXPECT_NEAR(scene.Position(body).y, beside, 1e-5) << names[kind];
            EXPECT_NEAR(scene.Position(body).x, 0.0, 1e-4) << names[kind];
        }
    }
}

/// They sink in over many triangles at once.
TEST(Ground, GivesBackWhatFallsFastOnSmallTriangles) {
    for (int i = 0; i < 20; ++i) {
        Scene scene({.step = 0.02});
        scene.TiledFloor(1.4, 40);
        TYVDynRigidBody* box = scene.Box({0.2, 0.2, 0.2}, 1.0, {0, 0, 0.6});
        box->RotateAroundAxis(0, 0, 0.6, i, std::cos(i), std::sin(i), 0.5);
        scene.SetVelocity(box, {0, 0, -5});
        scene.Run(2.0);
        EXPECT_GT(scene.Position(box).z, 0.195) << i;
    }
}

/// Parts are often exported as several closed blocks that touch or overlap. The faces between them are no obstacle.
TEST(Ground, HasNoFacesWhereBlocksAreStuckTogether) {
    for (const double overlap : {0.0, 0.01, 0.1}) {
        std::vector<double> vertices;
        std::vector<int> triangles;
        const double ends[] = {-4.0, -0.3, 0.02, 4.0}, thickness[] = {0.5, 0.3, 0.4};
        for (int i = 0; i < 3; ++i) {
            const double more = i < 2 ? overlap : 0.0;
            Scene::AddBlock({ends[i], -1, -thickness[i]}, {ends[i + 1] + more, 0.2 + overlap, 0}, vertices, triangles);
            Scene::AddBlock({ends[i], 0.2, -0.35}, {ends[i + 1] + more, 1, 0}, vertices, triangles);
        }
        for (const int kind : {ball, block, can, prism}) {
            const double height = kind == block ? 0.06 : 0.1;
            for (int i = 0; i < 12; ++i) {
                SCOPED_TRACE(std::string(names[kind]) + ", overlap " + std::to_string(overlap) + ", " +
                             std::to_string(i));
                const Vector at = {0.01 * i - 0.06, 0.17, height};
                Scene falling;
                falling.Surface(vertices, triangles);
                TYVDynRigidBody* body = MakeBody(falling, kind, 0.2, at + Vector{0, 0, 0.3 + 0.07 * i});
                falling.Run(1.5);
                EXPECT_LT((falling.Position(body) - at).Norm(), 0.005);

                Scene gliding({.friction = 0.0});
                gliding.Surface(vertices, triangles);
                body = MakeBody(gliding, kind, 0.2, at + Vector{-0.7, 0, 0});
                gliding.SetVelocity(body, {2, 0, 0});
                gliding.Run(0.7);
                EXPECT_LT((gliding.Position(body) - at - Vector{0.7, 0, 0}).Norm(), 0.005);
            }
        }
    }
}

/// Wherever it gets from one triangle to the next.
TEST(Ground, LetsBallsRollOnWithoutAHop) {
    for (int i = 0; i < 20; ++i) {
        Scene scene;
        scene.TiledFloor(1.4, 4);
        TYVDynRigidBody* body = scene.Ball(0.1, 1.0, {-1.2, 0.02 * i, 0.1});
        scene.SetVelocity(body, {2, 0, 0}, {0, 20, 0});
        for (int k = 0; k < 100; ++k) {
            scene.Run(0.01);
            ASSERT_NEAR(scene.Position(body).z, 0.1, 0.0015) << i;
        }
    }
}

/// Sheets that have been bent and flattened again come as strips from end to end. Rollers stumbled over their edges.
TEST(Ground, LetsRollersPassFineStrips) {
    constexpr double radius = 0.1, speed = 1.0;
    for (const double width : {0.002, 0.01}) {
        std::vector<double> vertices;
        std::vector<int> triangles;
        const int nbStrips = static_cast<int>(2.0 / width);
        for (int i = 0; i <= nbStrips; ++i) {
            for (const double y : {-1.0, 1.0})
                vertices.insert(vertices.end(), {i * width - 0.5, y, 0.0});
            const int a = 2 * i, b = a + 2;
            if (i < nbStrips) triangles.insert(triangles.end(), {a, b, b + 1, a, b + 1, a + 1});
        }
        for (const double step : {0.001, 0.01, 0.02}) {
            Scene scene({.friction = 0.7, .step = step});
            scene.Surface(vertices, triangles);
            TYVDynRigidBody* roller = scene.Cylinder(radius, 0.05, 1.0, {0, 0, radius});
            roller->RotateAroundAxis(0, 0, radius, Degrees(90), 1, 0, 0);
            roller->SetAngularDamping(0.0);
            scene.SetVelocity(roller, {speed, 0, 0}, {0, speed / radius, 0});
            scene.Run(1.0);
            EXPECT_NEAR(scene.Velocity(roller).x, speed, 0.01) << width << " m, " << step << " s";
        }
    }
}

/// About the y axis, up to an angle on each side of the lowest line, and seen from inside.
void AddPipe(double radius, double widest, int nbFaces, std::vector<double>& vertices, std::vector<int>& triangles) {
    for (int i = 0; i <= nbFaces; ++i) {
        const double angle = (2.0 * i / nbFaces - 1.0) * widest;
        for (const double y : {-1.0, 1.0})
            vertices.insert(vertices.end(), {radius * std::sin(angle), y, -radius * std::cos(angle)});
        const int a = 2 * i, b = a + 2;
        if (i < nbFaces) triangles.insert(triangles.end(), {a, b, b + 1, a, b + 1, a + 1});
    }
}

/// In long steps the face from which it had come held it back, so it lost three quarters of its swing in six of them.
TEST(Ground, LetsABallRollToAndFroInAHalfPipe) {
    constexpr double radius = 0.1, start = 0.15;  // of a pipe of 1 m
    std::vector<double> vertices;
    std::vector<int> triangles;
    AddPipe(1.0, Degrees(30.0), 120, vertices, triangles);
    for (const double step : {0.005, 1.0 / 60.0, 0.02}) {
        Scene scene({.friction = 0.8, .step = step});
        scene.Surface(vertices, triangles);
        const double way = 1.0 - radius;
        TYVDynRigidBody* ball = scene.Ball(radius, 1.0, {way * std::sin(start), 0, -way * std::cos(start)});
        ball->SetAutoSleep(false);
        scene.Run(12.0);
        double farthest = 0.0;
        for (int i = 0; i * step < 3.0; ++i) {
            scene.Run(step);
            farthest = std::max(farthest, std::abs(scene.Position(ball).x));
        }
        EXPECT_NEAR(farthest, way * std::sin(start), 0.1 * way * start) << step;
    }
}

/// The way presses it on the wall as it turns it: where only its weight did so, friction did not hold it on its way up.
/// It went on spinning, got slower than it should, and fell off.
TEST(Ground, LetsAMarbleRollThroughALoop) {
    constexpr double radius = 0.02, way = 0.3, tolerance = 0.05;
    std::vector<double> vertices;
    std::vector<int> triangles;
    AddPipe(way + radius, std::numbers::pi, 600, vertices, triangles);
    for (const double restitution : {0.0, 0.5}) {
        double sum = 0.0;
        int nbRuns = 0;
        for (const double step : {0.002, 0.005, 0.01}) {
            for (const double speed : {3.7, 3.8, 3.9, 4.0}) {
                Scene scene({.friction = 0.6, .restitution = restitution, .step = step});
                scene.Surface(vertices, triangles);
                TYVDynRigidBody* marble = scene.Ball(radius, 0.1, {0, 0, -way});
                scene.SetVelocity(marble, {speed, 0, 0}, {0, speed / radius, 0});
                while (scene.Position(marble).x >= 0.0 && scene.solver->GetTime() < 1.0)
                    scene.Run(step);
                EXPECT_GT(scene.Position(marble).z, 0.95 * way) << step << " s, " << speed << " m/s";
                const double atTop = std::sqrt(speed * speed - 10.0 / 7.0 * 9.81 * 2.0 * way),
                             share = scene.Velocity(marble).Norm() / atTop;
                // Rounding decides whether a lively one takes off, and small bounces cost it some of its speed.
                EXPECT_NEAR(share, 1.0, (restitution > 0.0 ? 2.0 : 1.0) * tolerance) << step << " s, " << speed;
                sum += share;
                ++nbRuns;
            }
        }
        EXPECT_NEAR(sum / nbRuns, 1.0, tolerance) << restitution;
    }
}

/// On two rails that lean towards each other and bend upwards. Each of them alone would turn it to one side.
TEST(Ground, LeadsAMarbleOnTwoRailsAsOnOneTrack) {
    constexpr double radius = 0.02, way = 0.3, bottom = way + std::numbers::sqrt2 * radius, speed = 3.0;
    constexpr int nbFaces = 400;
    for (const double step : {0.002, 0.01, 0.02}) {
        Scene scene({.gravity = {}, .friction = 0.0, .step = step});
        for (const double side : {-1.0, 1.0}) {
            std::vector<double> vertices;
            std::vector<int> triangles;
            for (int i = 0; i <= nbFaces; ++i) {
                const double angle = 2.0 * std::numbers::pi * i / nbFaces;
                for (const double y : {std::min(side, 0.0), std::max(side, 0.0)}) {
                    const double distance = bottom - radius * std::abs(y);
                    vertices.insert(vertices.end(),
                                    {distance * std::sin(angle), radius * y, -distance * std::cos(angle)});
                }
                const int a = 2 * i, b = a + 2;
                if (i < nbFaces) triangles.insert(triangles.end(), {a, b, b + 1, a, b + 1, a + 1});
            }
            scene.Surface(vertices, triangles);
        }
        TYVDynRigidBody* marble = scene.Ball(radius, 0.05, {0, 0, -way + 1e-5});
        marble->SetLinearVelocity(speed, 0, 0);
        scene.Run(0.8);
        EXPECT_GT(scene.Velocity(marble).Norm(), 0.95 * speed) << step;
        EXPECT_NEAR(std::hypot(scene.Position(marble).x, scene.Position(marble).z), way, 0.01 * way) << step;
    }
}

/// It slides at first, and rolls as soon as friction has turned it: that depends on how hard its way presses it on the
/// wall. The height is that of its equations of motion in steps of 10 µs.
TEST(Ground, RubsOnAMarbleInAHalfPipeAsHardAsThatTurnsIt) {
    constexpr double radius = 0.02, way = 0.3, start = 1.2, height = 0.1721;
    std::vector<double> vertices;
    std::vector<int> triangles;
    AddPipe(way + radius, 1.45, 600, vertices, triangles);
    for (const double step : {0.002, 0.005, 0.01, 0.02}) {
        Scene scene({.friction = 0.3, .step = step});
        scene.Surface(vertices, triangles);
        TYVDynRigidBody* marble = scene.Ball(radius, 0.05, {-way * std::sin(start), 0, -way * std::cos(start)});
        marble->SetAngularDamping(0.0);
        double highest = 0.0;
        while (scene.solver->GetTime() < 1.0) {
            scene.Run(step);
            if (scene.Position(marble).x > 0.0) highest = std::max(highest, way + scene.Position(marble).z);
        }
        EXPECT_NEAR(highest, height, 0.015 * height) << step;
    }
}

/// In long steps they felt the other board a step too early, and lost a third of their swing in ten.
TEST(Ground, LetsMarblesAndRollersSwingBetweenTwoBoards) {
    constexpr double slope = 0.03, radius = 0.03, start = 0.3;
    for (const bool isBall : {true, false}) {
        double reference = 0.0;
        for (const double step : {0.001, 0.01, 0.02}) {
            Scene scene({.friction = 0.6, .step = step});
            for (const double side : {-1.0, 1.0}) {
                TYVDynRigidBody* board = scene.Box({2, 1, 0.1}, 1.0, {2 * side, 0, -0.1});
                board->RotateAroundAxis(0, 0, 0, -side * slope, 0, 1, 0);
                board->SetFixed(true);
            }
            const Vector at{start, 0, start * std::tan(slope) + radius / std::cos(slope)};
            TYVDynRigidBody* body = isBall ? scene.Ball(radius, 1.0, at) : scene.Cylinder(radius, 0.1, 1.0, at);
            if (!isBall) body->RotateAroundAxis(at.x, at.y, at.z, Degrees(90), 1, 0, 0);
            scene.Run(30.0);
            double farthest = 0.0;
            for (int i = 0; i * step < 7.0; ++i) {
                scene.Run(step);
                farthest = std::max(farthest, std::abs(scene.Position(body).x));
            }
            if (step == 0.001) reference = farthest;
            EXPECT_GT(farthest, 0.5 * start);
            EXPECT_NEAR(farthest, reference, 0.1 * reference) << (isBall ? "ball, " : "roller, ") << step;
        }
    }
}

/// One side carries much more than the other.
TEST(Ground, LetsBodiesRestInUnevenValleys) {
    for (const int kind : {ball, block, can, prism}) {
        SCOPED_TRACE(names[kind]);
        Scene scene({.friction = 0.0});
        scene.Surface({-2, -2, 0.35, -2, 2, 0.35, 0, -2, 0, 0, 2, 0, 2, -2, 1.7, 2, 2, 1.7},
                      {0, 2, 3, 0, 3, 1, 2, 4, 5, 2, 5, 3});
        TYVDynRigidBody* body = MakeBody(scene, kind, 0.2, {0.1, 0, 0.3});
        scene.Run(6.0);
        for (int i = 0; i < 100; ++i) {
            scene.Run(0.01);
            ASSERT_LT(scene.Velocity(body).Norm(), 0.01);
        }
    }
}

}  // namespace
