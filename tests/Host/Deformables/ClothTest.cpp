/*
 * Drops, hangs, drags and squeezes square cloths in small simulated scenes, and compares where
 * their vertices end up or how fast they move with what simple mechanics predicts. The usual path
 * is to make a Scene, then its bodies, then a Sheet, whose constructor puts the cloth into the
 * scene's solver; the test then fixes vertices or changes properties, runs the scene and reads
 * vertices back. Sheet takes and returns lengths in metres and converts them by scene.GetMetre(),
 * so the same expected values serve scenes in metres and in millimetres. Vertices are numbered row
 * by row, n + 1 to a row, and many tests address them by bare numbers such as 40 or 220.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <vector>

#include "tests/Host/Scene.h"

namespace {

/// Level square of cloth, 1 m wide and of 0.5 kg, with its middle at a height.
struct Sheet {
    // The sheet keeps a reference to the scene, which therefore has to be declared first and
    // outlive it. Height and side are in metres. The density is fixed per area, so another side
    // changes the mass: 0.35 m gives 0.5 * 0.35 * 0.35, about 0.06 kg.
    Sheet(Scene& scene, int n, double height, double stiffness = 500.0, double bending = 0.2, double side = 1.0)
        : scene(scene), n(n) {
        std::vector<double> vertices;
        std::vector<int> triangles;
        for (int i = 0; i <= n; ++i) {
            for (int j = 0; j <= n; ++j) {
                // Subtracting 0.5 centres the square on the origin. An even n puts a vertex
                // exactly in the middle: with n = 8 it is i = j = 4, number 4 * 9 + 4 = 40.
                for (const double c : {static_cast<double>(i) / n - 0.5, static_cast<double>(j) / n - 0.5, 0.0})
                    vertices.push_back(side * scene.GetMetre() * c);
                // Here a is the vertex (i, j) and b its neighbour at i + 1. Both triangles of a
                // cell run anticlockwise seen from above, so their normals point to +z. The last
                // row and column add vertices but no cells: n = 8 gives 81 vertices and 128
                // triangles.
                const int a = i * (n + 1) + j, b = a + n + 1;
                if (i < n && j < n) triangles.insert(triangles.end(), {a, b, b + 1, a, b + 1, a + 1});
            }
        }
        TYVDynMesh* mesh = scene.Keep(scene.Factory()->CreateMesh(static_cast<int>(vertices.size() / 3),
                                                                  static_cast<int>(triangles.size() / 3),
                                                                  vertices.data(), triangles.data()));
        // Density is mass per area, so it is divided by the square of the metre. At 1000 units to
        // the metre 0.5 becomes 5e-7, and the square metre, now 1e6 units, still weighs 0.5 kg.
        const double unit = scene.GetMetre() * scene.GetMetre();
        properties =
            scene.Keep(scene.Factory()->CreateClothProperties(0.5 / unit, stiffness, 2.0, 200.0, 0.0, bending, 0.0));
        cloth = scene.Keep(scene.Factory()->CreateCloth(mesh, properties));
        // A resting cloth is expected this far above the surface that carries it, which is where
        // the 0.01 in many expected heights comes from.
        cloth->SetThickness(0.01 * scene.GetMetre());
        // The height goes into the position of the cloth and not into its vertices, which keep z =
        // 0. GetVertex has to add the two.
        cloth->SetPosition(0, 0, height * scene.GetMetre());
        cloth->SetGravityFromWorld(scene.world);
        scene.solver->AddCloth(cloth);
    }

    // The coordinates that the cloth returns are relative to its position, so that is added before
    // the sum is turned into metres. A rotation is not applied here, so this does not give places
    // in the world for a cloth that has been turned.
    Vector GetVertex(int i) const {
        double x[3], p[3];
        cloth->GetVertex(i, x, nullptr);
        cloth->GetPosition(p[0], p[1], p[2]);
        return 1.0 / scene.GetMetre() * Vector{x[0] + p[0], x[1] + p[1], x[2] + p[2]};
    }
    // Bit 0 of the number chooses the far end in x and bit 1 the far end in y. With n = 8 the
    // corners 0, 1, 2, 3 are the vertices 0, 72, 8, 80.
    int GetCorner(int i) const { return (i & 1 ? n : 0) * (n + 1) + (i & 2 ? n : 0); }
    /// Speed of the fastest vertex over a step.
    double MeasureSpeed(double step) const {
        // Measuring moves the simulation on by one Simulate call. The argument merely divides the
        // distance, so it has to be the scene's own step in seconds: 1 mm in a step of 0.01 s is
        // 0.1 m/s.
        std::vector<Vector> before;
        for (int i = 0; i < cloth->GetNbVertices(); ++i)
            before.push_back(GetVertex(i));
        scene.solver->Simulate();
        double fastest = 0.0;
        for (int i = 0; i < cloth->GetNbVertices(); ++i)
            fastest = std::max(fastest, (GetVertex(i) - before[static_cast<std::size_t>(i)]).Norm() / step);
        return fastest;
    }

    Scene& scene;
    int n;
    TYVDynClothProperties* properties;
    TYVDynCloth* cloth;
};

TEST(Cloth, FallsFreely) {
    for (const double metre : {1.0, 1000.0}) {
        for (const double step : {1e-3, 1e-2}) {
            Scene scene({.step = step, .metre = metre});
            Sheet sheet(scene, 8, 0.0);
            scene.Run(1.0);
            // After one second the fall is 9.81 / 2 = 4.905 m. The tolerance grows with the step
            // because a first-order integration errs by about g * t * step / 2, which is 0.049 m
            // at 10 ms, where 0.1 m is allowed.
            for (int i = 0; i < sheet.cloth->GetNbVertices(); ++i)
                ASSERT_NEAR(sheet.GetVertex(i).z, -9.81 / 2, 10 * step);
        }
    }
}

/// Hung by two corners the cloth reaches down as far as it is long, whatever the fineness of its mesh.
TEST(Cloth, HangsByTwoCornersAndSagsTheSameInAnyMesh) {
    double lowest[2];
    for (const int fine : {0, 1}) {
        Scene scene;
        Sheet sheet(scene, fine ? 20 : 10, 0.0, 2000.0);
        // Corners 0 and 1 are the two ends of the edge at y = -0.5, so the opposite edge, with
        // corner 2, swings down below them.
        sheet.cloth->FixVertex(sheet.GetCorner(0));
        sheet.cloth->FixVertex(sheet.GetCorner(1));
        scene.Run(20.0);
        lowest[fine] = sheet.GetVertex(sheet.GetCorner(2)).z;
        EXPECT_EQ(sheet.GetVertex(sheet.GetCorner(0)).z, 0.0);
    }
    // The cloth is 1 m long, so the free corner has to get nearly that far down, and may stretch
    // and sag beyond it by a quarter at most. The two meshes then have to agree within 5 cm.
    EXPECT_LT(lowest[0], -0.95);
    EXPECT_GT(lowest[0], -1.25);
    EXPECT_NEAR(lowest[0], lowest[1], 0.05);
}

/// Its mesh is perfectly flat, and upright.
TEST(Cloth, DroopsFromAPoleAndHangsFlatFromARail) {
    for (const double metre : {1.0, 1000.0}) {
        for (const bool isFlag : {true, false}) {
            // With gravity along -x the flat sheet stands upright from the start: x is the height
            // and z points out of its plane. Nothing in the geometry prefers one side of that
            // plane, which makes this a special case for folding.
            Scene scene({.gravity = {-9.81, 0, 0}, .metre = metre});
            constexpr int n = 10;
            Sheet sheet(scene, n, 0.0);
            // The flag is held at j = 0, an edge that runs up and down like a pole. Otherwise the
            // row i = n is held, which is the top edge at x = 0.5.
            for (int i = 0; i <= n; ++i)
                sheet.cloth->FixVertex(isFlag ? i * (n + 1) : n * (n + 1) + i);
            scene.Run(5.0);
            double out = 0.0;
            for (int i = 0; i < sheet.cloth->GetNbVertices(); ++i)
                out = std::max(out, std::abs(sheet.GetVertex(i).z));
            // Corner 3 is the upper free corner of the flag and begins at x = 0.5, so it has to
            // droop by more than 0.4 m. Under a rail the sheet already hangs as it should, and any
            // motion out of its plane beyond 0.01 mm would be spurious.
            if (isFlag) {
                EXPECT_LT(sheet.GetVertex(sheet.GetCorner(3)).x, 0.1) << "metre " << metre;
            } else {
                EXPECT_LT(out, 1e-5) << "metre " << metre;
            }
        }
    }
}

/// It comes to rest on whatever it falls on, without passing through it.
TEST(Cloth, CoversWhatItFallsOn) {
    // The lambdas capture nothing, so they convert to plain function pointers. The field top is
    // the height of the body's highest point in metres, without the thickness of the cloth.
    struct Case {
        const char* name;
        TYVDynRigidBody* (*make)(Scene&);
        double top;
    };
    const Case cases[] = {
        {"ball",
         [](Scene& s) {
             return s.Ball(0.2, 1.0, {0, 0, 0.2});
         },
         0.4},
        {"box",
         [](Scene& s) {
             return s.Box({0.2, 0.2, 0.2}, 1.0, {0, 0, 0.2});
         },
         0.4},
        {"mesh",
         [](Scene& s) {
             return s.Prism(8, 0.2, 0.2, 1.0, {0, 0, 0.2});
         },
         0.4},
    };
    for (const Case& c : cases) {
        for (const double metre : {1.0, 1000.0}) {
            Scene scene({.metre = metre});
            scene.Floor();
            // Fixing the body keeps its top where the case says it is while the cloth settles on
            // it.
            c.make(scene)->SetFixed(true);
            Sheet sheet(scene, 20, 0.5);
            scene.Run(8.0);
            EXPECT_LT(sheet.MeasureSpeed(0.01), 0.1) << c.name;
            // With n = 20 a row has 21 vertices, so i = j = 10 is number 220, right above the
            // centre of the body.
            const int middle = 10 * 21 + 10;
            EXPECT_NEAR(sheet.GetVertex(middle).z, c.top + 0.01, 0.006) << c.name;
            // The parts that hang past the body reach the floor at z = 0. They may sink in by 2 mm
            // at most.
            for (int i = 0; i < sheet.cloth->GetNbVertices(); ++i)
                ASSERT_GT(sheet.GetVertex(i).z, -0.002) << c.name;
        }
    }
}

/// Of 25°, a coefficient of 0.466 just holds it, however exactly the solution is wanted.
TEST(Cloth, StaysOnASlopeOrSlidesDownByItsFriction) {
    // The tangent of 25° is 0.466, so the cloth has to slide with the first two coefficients below
    // and stay with 0.5.
    const double angle = Degrees(25), g = 9.81;
    for (const int scheme : {1, 2}) {
        for (const double friction : {0.2, 0.43, 0.5}) {
            for (const double tolerance : {1e-2, 1e-8}) {
                // Gravity is tilted instead of the ground, so the slope is level in coordinates
                // and sliding down it is motion along +x.
                Scene scene({.gravity = {g * std::sin(angle), 0, -g * std::cos(angle)}, .step = 0.01});
                scene.Box({20, 20, 0.5}, 1.0, {0, 0, -0.5})->SetFixed(true);
                // The extra 0.1 mm above the thickness lets the cloth begin just clear of the
                // slope, with next to no fall before it touches.
                Sheet sheet(scene, 8, 0.0101);
                sheet.properties->SetFriction(friction);
                sheet.properties->SetIntegrationScheme(scheme);
                sheet.properties->SetConjugateGradientControl(2000, tolerance, 0);
                scene.Run(0.5);
                const double start = sheet.GetVertex(40).x;
                scene.Run(0.5);
                const double middle = sheet.GetVertex(40).x;
                scene.Run(0.5);
                // The difference between the ways covered in two successive half seconds is a *
                // 0.5², whatever speed the cloth had before. That removes the influence of the
                // landing from the measurement.
                const double more = sheet.GetVertex(40).x - middle - (middle - start);
                // With friction 0.2 this is 9.81 * (0.4226 - 0.2 * 0.9063) = 2.37 m/s², so the
                // expected difference is 0.59 m. With 0.43 it is 0.32 m/s² and 0.08 m. With 0.5
                // the bracket is negative, and the maximum turns it into no motion at all.
                const double pull = std::max(0.0, g * (std::sin(angle) - friction * std::cos(angle)));
                EXPECT_NEAR(more, 0.25 * pull, 0.02 * pull + 1e-4) << friction << ' ' << scheme << ' ' << tolerance;
            }
        }
    }
}

TEST(Cloth, RidesOnABeltAsSoftBodiesDo) {
    Scene scene({.metre = 1000.0});
    TYVDynRigidBody* floor = scene.Floor();
    // These go to the solver directly and so are in its units: 500 mm/s, or half a metre per
    // second.
    const double velocity[] = {500, 0, 0}, origin[] = {0, 0, 0};
    floor->SetMaterial(scene.Keep(scene.Factory()->CreateMaterial(0.0, 0.5)));
    floor->GetMaterial()->SetMotor(velocity, origin, origin, /*force limit*/ 1e8, nullptr, /*active*/ true);
    const Sheet sheet(scene, 8, 0.011);
    TYVDynSoftBody* cube = scene.SoftCube(100.0, 5.0);
    cube->SetSelfCollisionThickness(5.0);
    // Two metres to the side in y the cube is clear of the cloth, so each of them is carried by
    // the belt alone.
    cube->SetPosition(0, 2000, 106);
    cube->AddCollidable(floor, /*from outside*/ 1);
    scene.solver->AddSoftBody(cube);
    // The first second gives both time to come up to the speed of the belt. The way is measured
    // over the next one.
    scene.Run(1.0);
    const double start = sheet.GetVertex(40).x;
    double before, after, y, z;
    cube->ComputeCenterOfMass(&before, &y, &z);
    scene.Run(1.0);
    cube->ComputeCenterOfMass(&after, &y, &z);
    // Both go half a metre in that second. The sheet reports it in metres as 0.5, the cube in
    // solver units as 500.
    EXPECT_NEAR(sheet.GetVertex(40).x - start, 0.5, 0.01);
    EXPECT_NEAR(after - before, 500.0, 10.0);
}

TEST(Cloth, IsNeitherPushedNorPulledByTheEndsOfABelt) {
    for (const double speed : {-0.5, 0.5}) {  // down into the floor, and up out of it
        Scene scene;
        TYVDynRigidBody* floor = scene.Floor();
        // The surface velocity points along the normal of the floor and has no part along it. Were
        // it passed on to the cloth, that would amount to 0.5 m in the second that follows,
        // whereas 2 mm is allowed.
        const double velocity[] = {0, 0, speed}, origin[] = {0, 0, 0};
        floor->SetMaterial(scene.Keep(scene.Factory()->CreateMaterial(0.0, 0.5)));
        floor->GetMaterial()->SetMotor(velocity, origin, origin, /*force limit*/ 1e8, nullptr, /*active*/ true);
        const Sheet sheet(scene, 8, 0.011);
        scene.Run(1.0);
        EXPECT_NEAR(sheet.GetVertex(40).z, 0.01, 0.002) << speed;
    }
}

TEST(Cloth, FollowsTheBodyThatItIsFixedTo) {
    Scene scene;
    TYVDynRigidBody* rail = scene.Rod(1.0, {0, -0.5, 0});
    rail->SetFixed(true);
    Sheet sheet(scene, 10, 0.0);
    // With 11 vertices to a row, i * 11 is the edge at y = -0.5, where the rail lies.
    for (int i = 0; i <= 10; ++i)
        ASSERT_EQ(sheet.cloth->FixVertex(i * 11, rail), 0);
    // The sheet has 121 vertices, numbered 0 to 120, so this is the first number that does not
    // exist. It has to be refused with an error code.
    EXPECT_EQ(sheet.cloth->FixVertex(121), TYVDynCloth::noSuchVertex);
    // The rail is fixed, so the host moves it: 100 times 1 cm takes the held edge from x = -0.5 to
    // 0.5. The following 15 seconds let the swinging die down.
    for (int i = 0; i < 100; ++i) {
        rail->Translate(0.01, 0, 0);
        scene.solver->Simulate();
    }
    scene.Run(15.0);
    EXPECT_NEAR(sheet.GetVertex(0).x, 0.5, 1e-9);
    // Vertex 10 is at the free end of the row that vertex 0 holds, so it has to hang about a metre
    // straight below it.
    EXPECT_NEAR(sheet.GetVertex(10).x, 0.5, 0.05);
    EXPECT_LT(sheet.GetVertex(10).z, -0.9);
    sheet.cloth->ReleaseAllVertices();
    // Half a second of free fall is 9.81 * 0.25 / 2 = 1.23 m, so an edge that has really been let
    // go is below -1.
    scene.Run(0.5);
    EXPECT_LT(sheet.GetVertex(0).z, -1.0);
}

TEST(Cloth, HangsByVerticesThatAreFixedToItself) {
    Scene scene;  // sees that the cloth is freed
    Sheet sheet(scene, 4, 0.0);
    ASSERT_EQ(sheet.cloth->FixVertex(sheet.GetCorner(0), sheet.cloth), 0);
    double before[3], after[3];
    sheet.cloth->GetVertex(sheet.GetCorner(0), before, nullptr, nullptr);
    scene.Run(0.1);
    sheet.cloth->GetVertex(sheet.GetCorner(0), after, nullptr, nullptr);
    // The frame of the cloth does not fall with its vertices, so a vertex that is fixed to the
    // cloth itself must not move at all. That is why the comparison is exact.
    EXPECT_EQ(after[2], before[2]);
}

/// A block that is held in the air, as a soft body that keeps its form.
TEST(Cloth, LiesOnSoftBodies) {
    for (const double step : {2e-3, 2e-2}) {
        Scene scene({.step = step});
        std::vector<double> vertices;
        // The bits of i choose the side in x, y and z, as in GetCorner. The top of the block is at
        // z = 0, where the vertices 4 to 7 are.
        for (int i = 0; i < 8; ++i)
            vertices.insert(vertices.end(), {i & 1 ? 0.3 : -0.3, i & 2 ? 0.3 : -0.3, i & 4 ? 0.0 : -0.2});
        const int triangles[] = {0, 2, 3, 0, 3, 1, 4, 5, 7, 4, 7, 6, 0, 1, 5, 0, 5, 4,
                                 2, 6, 7, 2, 7, 3, 0, 4, 6, 0, 6, 2, 1, 3, 7, 1, 7, 5};
        TYVDynSoftBody* block = scene.Keep(scene.Factory()->CreateSoftBody(
            scene.Keep(scene.Factory()->CreateMesh(8, 12, vertices.data(), triangles)), 1.0));
        block->AddEdgeConstraints(1e4);
        scene.solver->AddSoftBody(block);  // without gravity
        Sheet sheet(scene, 10, 0.1);
        scene.Run(2.0);
        // Vertex 60 is i = j = 5. Vertex 0 is a corner at 0.5 m in x and y, beyond the block that
        // ends at 0.3, so it has to hang down past the edge.
        EXPECT_NEAR(sheet.GetVertex(60).z, 0.01, 0.005) << step;  // the middle
        EXPECT_LT(sheet.GetVertex(0).z, -0.1) << step;
    }
}

TEST(Cloth, HangsOnAnotherThatHangsOnIt) {
    Scene scene;  // sees that both are freed
    Sheet sheet(scene, 4, 0.0), other(scene, 4, 1.0);
    const int corner = sheet.GetCorner(0);
    // Each cloth now refers to the other, a cycle that must neither keep them from being freed nor
    // let the two corners drift. Both corners hold because the positions of the cloths stay put
    // while their vertices fall.
    ASSERT_EQ(sheet.cloth->FixVertex(corner, other.cloth), 0);
    ASSERT_EQ(other.cloth->FixVertex(corner, sheet.cloth), 0);
    scene.Run(0.1);
    EXPECT_NEAR(sheet.GetVertex(corner).z, 0.0, 1e-9);
    EXPECT_NEAR(other.GetVertex(corner).z, 1.0, 1e-9);
}

TEST(Cloth, TakesPartOnceThereIsMemoryForIt) {
    Scene scene;
    Sheet sheet(scene, 4, 0.0);
    scene.solver->RemoveCloth(sheet.cloth);
    CountingAllocator& allocator = scene.Factory().allocator;
    // Each round lets one more allocation succeed before the next one fails, until adding the
    // cloth works. So every allocation on the way gets its turn to fail, and after each failure
    // the solver must still count no body and accept another try. The limit of 1000 ends the loop
    // if that never happens.
    for (int available = 0; scene.solver->GetNbPhysicals() == 0; ++available) {
        ASSERT_LT(available, 1000);
        allocator.FailAfter(available);
        scene.solver->AddPhysical(sheet.cloth);
        allocator.FailAfter(-1);
    }
    // Being counted is not enough: a cloth that was added halfway might not move. Half a second of
    // fall takes it 1.23 m down.
    scene.Run(0.5);
    EXPECT_LT(sheet.GetVertex(0).z, -1.0);
}

TEST(Cloth, KeepsFoldedLayersApart) {
    Scene scene;
    scene.Floor();
    Sheet sheet(scene, 16, 0.3);
    sheet.properties->SetSelfCollision(true, 500.0, 2.0, 0.05);
    // One half lies over the other.
    for (int i = 0; i <= 16; ++i) {
        // The column j = 8 is at y = 0 and becomes the fold. The columns beyond it are mirrored to
        // -y and raised by 0.1: j = 14 goes from y = 0.375 to -0.375.
        for (int j = 9; j <= 16; ++j) {
            const double x[] = {i / 16.0 - 0.5, -(j / 16.0 - 0.5), 0.1};
            sheet.cloth->SetVertexPosition(i * 17 + j, x);
        }
    }
    scene.Run(5.0);
    EXPECT_GT(sheet.cloth->GetNbExtraSprings(), 0);
    // After folding, the columns 14 and 2 share y = -0.375, and both vertices are in row 8, so one
    // begins right above the other. They have to stay more than the thickness of the cloth apart.
    const int upper = 8 * 17 + 14, lower = 8 * 17 + 2;
    EXPECT_GT(sheet.GetVertex(upper).z, sheet.GetVertex(lower).z + 0.01);
}

/// Whatever it is and however fast the cloth comes, also where a step takes it through something thin.
TEST(Cloth, LandsOnEveryShape) {
    struct Case {
        const char* name;
        TYVDynRigidBody* (*make)(Scene&);
        double height;  // of the cloth's middle in the end
    };
    const Case cases[] = {
        {"plate",
         [](Scene& s) {
             return s.Box({1, 1, 0.01}, 1.0, {0, 0, -0.01});
         },
         0.0},
        {"open surface", [](Scene& s) { return s.TiledFloor(1.0, 10); }, 0.0},
        {"terrain", [](Scene& s) { return s.Terrain(1.0, 11, [](double x, double) { return 0.1 * x; }); }, 0.0},
        {"spheres",
         [](Scene& s) {
             return s.Trefoil(0.4, 1.0, {-0.8 / std::sqrt(3.0), 0, -0.4});  // the middle is over one of them
         },
         0.0},
    };
    for (const Case& c : cases) {
        // From 2 m the cloth arrives at sqrt(2 * 9.81 * 2) = 6.3 m/s and covers 12.5 cm in a step
        // of 0.02 s, while the plate is 2 cm thick. From 0.1 m it is 1.4 m/s, or about 3 cm a
        // step.
        for (const double height : {0.1, 2.0}) {
            Scene scene({.step = 0.02, .metre = 1000.0});
            c.make(scene)->SetFixed(true);
            Sheet sheet(scene, 10, height);
            scene.Run(1.5);
            // The shapes are placed so that their surface is at height 0 under the middle of the
            // cloth, vertex 60. The tolerance includes the thickness of 1 cm.
            EXPECT_NEAR(sheet.GetVertex(60).z, c.height, 0.03) << c.name << " from " << height;
        }
    }
}

TEST(Cloth, HangsOnAPendulumWhoseInertiaIsIgnored) {
    for (const bool inJointCoordinates : {false, true}) {
        Scene scene({.step = 0.02});
        if (inJointCoordinates) scene.solver->EnableRRMode();
        scene.solver->SetInertiaIgnored(true);
        TYVDynRigidBody *frame = scene.Rod(1.0, {}), *rod = scene.Rod(50.0, {0.5, 0, 0});
        frame->SetFixed(true);
        // The rod begins level with the hinge at the origin and 0.5 m from it, so hanging straight
        // down puts it at z = -0.5.
        scene.Hinge(frame, rod, {}, {0, 1, 0});
        Sheet sheet(scene, 10, 0.0, /*stiffness*/ 1e6);
        sheet.cloth->FixVertex(0, rod);
        scene.Run(20.0);
        EXPECT_NEAR(scene.Position(rod).z, -0.5, 0.05) << inJointCoordinates;
    }
}

TEST(Cloth, HangsStraightFromARailInSteadyMotion) {
    Scene scene;
    TYVDynRigidBody* rail = scene.Rod(1.0, {0, -0.5, 0});
    rail->SetFixed(true);
    Sheet sheet(scene, 10, 0.0);
    for (int i = 0; i <= 10; ++i)
        sheet.cloth->FixVertex(i * 11, rail);
    // The rail goes 100 m in equal moves. After that the swinging has died out, and the cloth must
    // hang as if at rest, since steady motion alone exerts no force.
    for (int i = 0; i < 2000; ++i) {
        rail->Translate(0.05, 0, 0);
        scene.solver->Simulate();
    }
    // These are the held and the free end of the middle row. A cloth that lagged behind the rail
    // would show as a difference in x.
    EXPECT_NEAR(sheet.GetVertex(5 * 11 + 10).x, sheet.GetVertex(5 * 11).x, 0.01);
}

/// The cloth weighs half a kilogram. Bodies that are lighter and heavier than it hang on it.
TEST(Cloth, CarriesBodies) {
    for (const double step : {5e-3, 2e-2}) {
        for (const double mass : {0.01, 5.0}) {
            Scene scene({.step = step, .metre = 1000.0});
            Sheet sheet(scene, 10, 0.0, 5000.0);
            TYVDynRigidBody* bar = scene.Box({0.5, 0.01, 0.05}, mass, {0, 0.5, 0});
            for (int i = 0; i <= 10; ++i) {
                // The edge at y = -0.5 is fixed in the world and the opposite one to the bar, so
                // the bar hangs by the cloth and swings down from level.
                sheet.cloth->FixVertex(i * 11);
                sheet.cloth->FixVertex(i * 11 + 10, bar);
            }
            for (int second = 0; second < 4; ++second) {
                scene.Run(1.0);
                const Vector p = scene.Position(bar);
                // The bar begins 1 m from the middle of the held edge, so this allows a stretch of
                // 5 %. The speed may not exceed that of a free fall through the same 1.05 m, about
                // 4.5 m/s.
                EXPECT_LT((p - Vector{0, -0.5, 0}).Norm(), 1.05);
                EXPECT_LT(scene.Velocity(bar).Norm(), std::sqrt(2 * 9.81 * 1.05));
            }
        }
    }
}

/// The cloth hangs by two corners, with a plate below its middle that it also lies on. Both can only fall.
TEST(Cloth, IsFeltByLightBodiesWhereItTouchesThem) {
    for (const double mass : {0.03, 0.1}) {
        for (const double step : {1e-3, 5e-3, 1e-2}) {
            Scene scene({.step = step});
            Sheet sheet(scene, 8, 0.0, 2000.0);
            sheet.cloth->FixVertex(sheet.GetCorner(0));
            sheet.cloth->FixVertex(sheet.GetCorner(1));
            // The plate reaches 0.01 above its centre, so its top is at -0.011, 1 mm below the
            // place where the cloth would touch it. Vertex 40 holds it, and the vertices around
            // that one can press on it.
            TYVDynRigidBody* plate = scene.Box({0.2, 0.2, 0.01}, mass, {0, 0, -0.021});
            sheet.cloth->FixVertex(40, plate);
            double fastest = 0.0;
            // Running a single step at a time catches a jump in speed that lasts no longer than
            // one step.
            for (int i = 0; i * step < 2.0; ++i) {
                scene.Run(step);
                fastest = std::max(fastest, scene.Velocity(plate).Norm());
            }
            // Falling through the whole length of the cloth gives 4.4 m/s. More than that could
            // not come from gravity.
            EXPECT_LT(fastest, std::sqrt(2 * 9.81 * 1.0)) << mass << " kg, step " << step;
        }
    }
}

/// A driven frame, two bars on hinges, a light flap with the cloth in its middle, and a plate that spins under the
/// cloth, which touches it. Nothing adds energy.
TEST(Cloth, ThrowsNothingAboutThatHoldsIt) {
    enum Kind { eFrame, eBars, eFlap, ePlate };
    for (const Kind kind : {eFrame, eBars, eFlap, ePlate}) {
        for (const bool inJointCoordinates : {false, true}) {
            for (const double step : {5e-3, 1e-2, 2e-2}) {
                SCOPED_TRACE(testing::Message() << kind << ' ' << inJointCoordinates << ' ' << step);
                Scene::Setup setup{.step = step};
                if (kind == ePlate) setup.gravity = {};
                Scene scene(setup);
                if (inJointCoordinates) scene.solver->EnableRRMode();
                TYVDynRigidBody* ground = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, -3});
                ground->SetFixed(true);
                const double stiffness = kind == ePlate ? 2000.0 : kind == eFlap ? 20000.0 : 5000.0;
                Sheet sheet(scene, 8, kind == ePlate ? 0.05 : 0.0, stiffness);
                // Calls isThere with the row and column of each of the 81 vertices and fixes those
                // for which it holds.
                const auto fix = [&](TYVDynRigidBody* body, auto isThere) {
                    for (int i = 0; i < 81; ++i) {
                        if (isThere(i / 9, i % 9)) sheet.cloth->FixVertex(i, body);
                    }
                };
                // Each kind below sets the bound that its energy source allows: the speed of the
                // motor or that of a fall through a given height. The checks at the end add a
                // little slack for the body, and more for the cloth, which can flutter.
                double most = 0.0;  // speed of the bodies
                TYVDynRigidBody* body = nullptr;
                if (kind == eFrame) {
                    body = scene.Box({0.6, 0.6, 0.01}, 0.5, {0, 0, -1});
                    auto* slider = scene.Join(scene.Factory()->CreateSliderJoint(ground, body), {}, {1, 0, 0});
                    // The assignment within the call makes the driving speed of 0.5 m/s also the
                    // bound for the frame.
                    slider->SetMotor(most = 0.5, 1e5);
                    // The rows and columns 0 and 8 are the border, so the cloth spans the frame
                    // and is free within it.
                    fix(body, [](int i, int j) { return i % 8 == 0 || j % 8 == 0; });
                } else if (kind == eBars) {
                    for (const int side : {0, 8}) {
                        // The bars are at x = -0.5 and 0.5, along the two edges that they hold.
                        // Their hinges are at twice that x and 0.6 higher, about 0.78 m away,
                        // which the fall of 0.8 m in the bound covers. After the loop the variable
                        // body is the second bar, and that is the one whose speed is checked.
                        const double x = side / 8.0 - 0.5;
                        body = scene.Box({0.02, 0.5, 0.02}, 10.0, {x, 0, 0});
                        scene.Hinge(ground, body, {2 * x, 0, 0.6}, {0, 1, 0});
                        fix(body, [&](int i, int) { return i == side; });
                    }
                    most = std::sqrt(2 * 9.81 * 0.8);
                } else if (kind == eFlap) {
                    body = scene.Box({0.5, 0.5, 0.01}, 0.02, {});
                    scene.Hinge(ground, body, {-0.5, 0, 0}, {0, 1, 0});
                    fix(body, [](int i, int j) { return i % 8 == 0 || j % 8 == 0; });
                    // The hinge is at one edge of the flap, so its centre can get no lower than
                    // 0.5 m below where it begins.
                    most = std::sqrt(2 * 9.81 * 0.5);
                } else {
                    body = scene.Box({0.5, 0.5, 0.01}, 5.0, {});
                    // Without gravity the plate merely spins, and its centre begins at rest. What
                    // speed the centre gains comes from the cloth at its four corners, and has to
                    // remain small.
                    body->SetAngularVelocity(2, 1, 3);
                    fix(body, [](int i, int j) { return i % 8 == 0 && j % 8 == 0; });
                    most = 0.2;
                }
                for (int k = 0; k < 20; ++k) {
                    scene.Run(0.2);
                    EXPECT_LT(scene.Velocity(body).Norm(), 1.01 * most);
                    EXPECT_LT(sheet.MeasureSpeed(step), 1.5 * most + 3.0);
                }
            }
        }
    }
}

/// A rod of 20 g gives way to half a kilogram of cloth only as far as what holds it does, and so do two pegs on it.
TEST(Cloth, HangsOnALightRodThatIsHeldAsOnAFixedOne) {
    enum Hold { eFixed, eWelded, eDriven, ePegged };
    for (const double step : {5e-3, 2e-2}) {
        // Filled in the round with eFixed, which has to come first: the other ways of holding the
        // rod are compared with these places vertex by vertex. It is made anew for each step size,
        // as that may change the shape a little.
        std::vector<Vector> places;
        for (const Hold hold : {eFixed, eWelded, eDriven, ePegged}) {
            Scene scene({.gravity = {0, -9.81, 0}, .step = step, .metre = 1000.0});
            TYVDynRigidBody* ground = scene.Rod(1.0, {0, 0, 1});
            ground->SetFixed(true);
            TYVDynRigidBody* rod = scene.Rod(0.02, {0, 0.5, 0});
            rod->SetFixed(hold == eFixed);
            const auto weld = [&](TYVDynRigidBody* a, TYVDynRigidBody* b) {
                scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(a, b)));
            };
            if (hold == eWelded || hold == ePegged) weld(ground, rod);
            // A motor with a wanted speed of zero and a large force limit acts as a brake, so the
            // rod is held along y by a force rather than by the joint itself.
            if (hold == eDriven)
                scene.Join(scene.Factory()->CreateSliderJoint(ground, rod), {}, {0, 1, 0})->SetMotor(0.0, 1e6);
            Sheet sheet(scene, 10, 0.0, 1000.0);
            // With gravity along -y the corners 2 and 3, at y = 0.5, are the upper ones. When
            // pegged, each hangs on a peg of its own, so its weight passes through two light
            // bodies before it reaches the ground.
            for (const int upper : {2, 3}) {
                TYVDynRigidBody* peg = hold == ePegged ? scene.Rod(0.02, {0, 0.5, 0}) : rod;
                if (hold == ePegged) weld(rod, peg);
                sheet.cloth->FixVertex(sheet.GetCorner(upper), peg);
            }
            scene.Run(10.0);
            EXPECT_LT(sheet.MeasureSpeed(step), 0.01) << hold << ", step " << step;
            for (int i = 0; i < sheet.cloth->GetNbVertices(); ++i) {
                if (hold == eFixed) places.push_back(sheet.GetVertex(i));
                EXPECT_LT((sheet.GetVertex(i) - places[static_cast<std::size_t>(i)]).Norm(), 1e-3)
                    << hold << ", step " << step << ", vertex " << i;
            }
        }
    }
}

/// It is fixed to the block by a corner, with its middle within, until the host takes it out and lays it on top.
TEST(Cloth, LiesOnTheBodyThatHoldsItOnceItHasBeenTakenOut) {
    Scene scene;
    TYVDynRigidBody* block = scene.Box({0.4, 0.4, 0.2}, 1.0, {});
    block->SetFixed(true);
    Sheet sheet(scene, 8, 0.0);
    sheet.cloth->FixVertex(0, block);
    scene.Run(0.1);
    // Vertex 0 is left out because the block holds it. The division i / 9 is done in integers and
    // gives the row, and dividing by 8.0 then gives the same spacing as in Sheet.
    for (int i = 1; i < sheet.cloth->GetNbVertices(); ++i) {
        const double place[] = {i / 9 / 8.0 - 0.5, i % 9 / 8.0 - 0.5, 0.22};
        sheet.cloth->SetVertexPosition(i, place);
    }
    scene.Run(1.0);
    // The top of the block is at 0.2, so the thickness puts the middle at 0.21. Contact with the
    // body that holds the cloth must therefore work again after the vertices have been inside it.
    EXPECT_NEAR(sheet.GetVertex(40).z, 0.21, 0.005);
}

/// The host lifts a thin plate, at once or step by step, farther than the cloth is thick.
TEST(Cloth, GoesAlongWithGroundThatTheHostPutsHigher) {
    for (const int nbMoves : {1, 20}) {
        Scene scene({.step = 0.02});
        TYVDynRigidBody* plate = scene.Box({0.6, 0.6, 0.001}, 1.0, {0, 0, -0.001});
        plate->SetFixed(true);
        Sheet sheet(scene, 8, 0.01);
        scene.Run(0.1);
        for (int i = 1; i <= nbMoves; ++i) {
            // Each move raises the top of the plate by 5 cm, five times the thickness of the
            // cloth, and one step of the simulation follows. After 20 moves the top is at 1 m and
            // the middle of the cloth is expected at 1.01.
            plate->SetPosition(0, 0, 0.05 * i - 0.001);
            scene.Run(0.02);
        }
        scene.Run(0.5);
        EXPECT_NEAR(sheet.GetVertex(40).z, 0.05 * nbMoves + 0.01, 0.005);
    }
}

/// The host goes on lifting the plate, but wants nothing of the two any more.
TEST(Cloth, FallsThroughGroundThatIsLiftedOnceItMay) {
    Scene scene;
    TYVDynRigidBody* plate = scene.Box({0.6, 0.6, 0.001}, 1.0, {0, 0, -0.001});
    plate->SetFixed(true);
    Sheet sheet(scene, 4, 0.01);
    scene.Run(0.1);
    for (int i = 1; i <= 100; ++i) {
        plate->SetPosition(0, 0, 0.02 * i - 0.001);
        // From here on the two ignore each other. After the 49th lift the top was at 0.98 and the
        // cloth at 0.99.
        if (i == 50) scene.Keep(scene.solver->CreateCollisionRule(NoCollisionNoReaction, plate, sheet.cloth));
        scene.Run(0.01);
        ASSERT_TRUE(i >= 50 || sheet.GetVertex(12).z > 0.02 * i);
    }
    // The remaining half second is a free fall of 9.81 / 8 = 1.23 m from 0.99, to about -0.24. It
    // begins from rest: had the cloth taken on the 2 m/s at which the plate was lifted, it would
    // end a metre higher.
    EXPECT_NEAR(sheet.GetVertex(12).z, 0.99 - 9.81 / 8.0, 0.1);
}

/// With its border held, it is in the way of those who go farther in a step than they are thick.
TEST(Cloth, LetsNobodyThroughHoweverFast) {
    enum Kind { eBall, eBox, eMesh };
    for (const Kind kind : {eBall, eBox, eMesh}) {
        for (const double speed : {2.0, 10.0, 30.0}) {
            // The distances differ so that the first contact comes at different moments within a
            // step.
            for (const double distance : {0.5, 0.6, 0.7}) {
                SCOPED_TRACE(testing::Message() << kind << ' ' << speed << ' ' << distance);
                Scene scene({.gravity = {}, .metre = 1000.0});
                Sheet sheet(scene, 20, 0.0);
                for (int i = 0; i <= 20; ++i) {
                    // These are the four edges of the mesh with 21 vertices to a row: i = 0, i =
                    // 20, j = 0 and j = 20. Corners occur in two of them and are fixed twice, to
                    // no other effect.
                    for (const int v : {i, 420 + i, 21 * i, 21 * i + 20})
                        sheet.cloth->FixVertex(v);
                }
                const Vector from = {0.01, 0.02, -distance};
                TYVDynRigidBody* thrown = kind == eBall  ? scene.Ball(0.12, 1.0, from)
                                          : kind == eBox ? scene.Box({0.12, 0.12, 0.1}, 1.0, from)
                                                         : scene.Prism(12, 0.1, 0.12, 1.0, from);
                thrown->SetLinearVelocity(0, 0, speed * scene.GetMetre());
                // At 30 m/s the body goes 30 cm in each of these runs, farther than its own 20 to
                // 24 cm. It comes from below, and counts as caught when the middle of the cloth is
                // still in front of it, about half its height farther up.
                while (scene.Position(thrown).z < 0.1)
                    scene.Run(0.01);
                EXPECT_NEAR(sheet.GetVertex(220).z, scene.Position(thrown).z + 0.12, 0.05);
            }
        }
    }
}

TEST(Cloth, ComesOutOfAMeshHoweverDeepItBegins) {
    Scene scene({.gravity = {}});
    // The prism reaches 0.5 above its centre and is 2 m in radius, so it covers the whole sheet.
    // The nearest way out is up, through the top.
    scene.Prism(12, 0.5, 2.0, 1.0, {})->SetFixed(true);
    Sheet sheet(scene, 8, 0.2);  // up to 30 cm deep
    scene.Run(1.0);
    for (int i = 0; i < 81; ++i)
        EXPECT_GT(sheet.GetVertex(i).z, 0.5);
}

/// The sledge of 1 m/s stops at once: by friction the cloth slides on, by v²/2µg.
TEST(Cloth, SlidesOnWhenGroundStopsAtOnce) {
    for (const int scheme : {1, 2}) {
        for (const bool isFixed : {false, true}) {
            Scene scene({.friction = 0.0});
            scene.Floor();
            TYVDynRigidBody* sledge = scene.Box({3, 3, 0.1}, 1000.0, {0, 0, 0.1});
            sledge->SetLinearVelocity(1, 0, 0);
            Sheet sheet(scene, 8, 0.21);
            sheet.properties->SetIntegrationScheme(scheme);
            sheet.properties->SetFriction(0.4);
            // Friction gives the cloth 0.4 * 9.81 = 3.9 m/s², so it has reached the 1 m/s of the
            // sledge after about a quarter of this second.
            scene.Run(1.0);
            const double start = sheet.GetVertex(40).x;
            // Nothing tells the cloth of the change. It has to keep its own speed and lose it by
            // friction, over 1 / (2 * 0.4 * 9.81) = 0.127 m. Whether the sledge is then fixed or
            // just at rest must make no difference.
            sledge->SetLinearVelocity(0, 0, 0);
            sledge->SetFixed(isFixed);
            scene.Run(1.0);
            EXPECT_NEAR(sheet.GetVertex(40).x - start, 1.0 / (2 * 0.4 * 9.81), 0.015) << scheme << ' ' << isFixed;
        }
    }
}

/// Friction bears four times the acceleration of the turning table there.
TEST(Cloth, KeepsItsPlaceOnATurntable) {
    Scene scene({.gravity = {}, .step = 0.02});
    TYVDynRigidBody* table = scene.Cylinder(1.5, 0.05, 1000.0, {0, 0, -0.05});
    Sheet sheet(scene, 8, 0.0101);
    // There is no gravity here, so these forces alone press the cloth onto the table.
    for (int i = 0; i < 81; ++i)
        sheet.cloth->AddVertexForce(i, 0, 0, -0.1);
    for (int i = 0; i < 200; ++i) {
        // The table is brought up to 2 rad/s over 40 runs, or 0.8 s. Starting at full speed would
        // ask far more of friction than the turning itself does.
        scene.SetVelocity(table, {}, {0, 0, std::min(0.05 * i, 2.0)});
        scene.Run(0.02);
    }
    // Half the diagonal of the square is sqrt(0.5) = 0.707 m. The first check sees that the cloth
    // keeps its size, the second that its corner has not crept away from the axis.
    EXPECT_NEAR((sheet.GetVertex(0) - sheet.GetVertex(40)).Norm(), std::sqrt(0.5), 1e-3);
    EXPECT_NEAR(std::hypot(sheet.GetVertex(0).x, sheet.GetVertex(0).y), std::sqrt(0.5), 1e-3);
}

/// A drum of 16 sides, seen from inside, that takes the cloth round by half a radian in a step.
TEST(Cloth, StaysInADrumThatSpins) {
    Scene scene({.step = 0.02});
    constexpr int nbSides = 16;
    constexpr double radius = 0.3, half = 0.25;
    // The vertices 0 and 1 are the centres of the two ends. The rim follows from number 2 on, in
    // pairs for the two values of y, and the modulo below joins the last side to the first.
    std::vector<double> vertices = {0, -half, 0, 0, half, 0};
    std::vector<int> triangles;
    for (int i = 0; i < nbSides; ++i) {
        const double angle = Degrees(360.0 * i / nbSides);
        for (const double y : {-half, half})
            vertices.insert(vertices.end(), {radius * std::cos(angle), y, radius * std::sin(angle)});
        const int a = 2 + 2 * i, b = 2 + 2 * ((i + 1) % nbSides);
        // The two triangles of a side and one for each end are wound so that their normals point
        // inwards, to where the cloth is.
        triangles.insert(triangles.end(), {a, b, b + 1, a, b + 1, a + 1, 0, b, a, 1, a + 1, b + 1});
    }
    TYVDynMesh* mesh = scene.Factory()->CreateMesh(2 + 2 * nbSides, 4 * nbSides, vertices.data(), triangles.data());
    // A convex body would be solid, with no room within. The mesh has to be taken as the surface
    // that it is.
    mesh->SetConvex(false);
    TYVDynRigidBody* drum = scene.Body(mesh, 10.0, {1, 1, 1}, {});
    TYVDynRigidBody* ground = scene.Box({0.01, 0.01, 0.01}, 1.0, {0, 0, 3});
    ground->SetFixed(true);
    // At 26 rad/s a step of 0.02 s turns the drum by 0.52 radians, more than one of its sides,
    // which spans 0.39.
    scene.Hinge(ground, drum, {}, {0, 1, 0})->SetMotor(26.0, 1e9);
    Sheet sheet(scene, 6, 0.0, 500.0, 0.2, 0.35);
    scene.Run(2.0);
    int nbOutside = 0;
    for (int step = 0; step < 100; ++step) {
        scene.Run(0.02);
        for (int i = 0; i < 49; ++i) {
            const Vector x = sheet.GetVertex(i);
            // The limit is the circle through the corners of the drum. In the middle of a side the
            // wall is at 0.3 * cos(11.25°) = 0.294, so a vertex up to 6 mm behind it is not
            // counted.
            nbOutside += std::hypot(x.x, x.z) > radius || std::abs(x.y) > half;
        }
    }
    EXPECT_LT(nbOutside, 0.1 * 100 * 49);  // where layers are pushed into each other, for a step
}

/// The block does not feel the cloth, and lies on the floor with it in between.
TEST(Cloth, RestsWhereItIsSqueezed) {
    for (const double step : {1e-3, 2e-2}) {
        Scene scene({.step = step});
        scene.Floor();
        Sheet sheet(scene, 12, 0.011);
        // The underside of the block begins at 0.2, so it falls onto a cloth that already lies on
        // the floor.
        scene.Box({0.15, 0.15, 0.1}, 5.0, {0, 0, 0.3});
        scene.Run(1.0);
        EXPECT_LT(sheet.MeasureSpeed(step), 0.1) << step;
    }
}

/// Folds that give way under pressure come to rest, also where springs only pull.
TEST(Cloth, RestsWithFoldsThatBuckle) {
    Scene scene({.step = 0.02});
    scene.Ball(0.3, 1.0, {0, 0, -0.35})->SetFixed(true);
    // This is a hundred times the bending stiffness that Sheet uses by default, so folds resist
    // strongly before they buckle.
    Sheet sheet(scene, 14, 0.0, 500.0, /*bending*/ 20.0);
    sheet.properties->SetBucklingBending(true);
    sheet.properties->SetUnilateralSprings(true);
    scene.Run(4.0);
    // Checking 25 steps in a row, half a second, also catches a fold that snaps back and forth and
    // is slow at some moments.
    for (int i = 0; i < 25; ++i)
        EXPECT_LT(sheet.MeasureSpeed(0.02), 1.5);
}

/// Its collar is tight on the shoulders, where vertices bear a hundred times their own weight.
TEST(Cloth, HangsStillAsAShirtOnAMannequin) {
    constexpr int nbAround = 28;
    constexpr double profile[][2] = {{0.09, 0.45}, {0.15, 0.43}, {0.2, 0.4}};  // radius and height of the collar
    std::vector<double> vertices;
    std::vector<int> triangles;
    // Appends a closed ring of 28 vertices and joins it to the one before by two triangles a
    // segment. The first ring has nothing to join. The vertices below a and b in number are those
    // at the same angles in the previous ring, hence the subtraction of nbAround.
    const auto addRing = [&](double radius, double height) {
        const int first = static_cast<int>(vertices.size() / 3);
        for (int i = 0; i < nbAround; ++i) {
            const double angle = Degrees(360.0 * i / nbAround);
            vertices.insert(vertices.end(), {radius * std::cos(angle), radius * std::sin(angle), height});
            const int a = first + i, b = first + (i + 1) % nbAround;
            if (first > 0) triangles.insert(triangles.end(), {a - nbAround, a, b, a - nbAround, b, b - nbAround});
        }
    };
    for (const auto& [radius, height] : profile)
        addRing(radius, height);
    // Below the three rings of the collar 13 more make a body that widens a little downwards, from
    // 0.2 to 0.22 in radius, and ends at z = -0.25. In all there are 16 rings, or 448 vertices.
    for (int i = 1; i <= 13; ++i)
        addRing(0.2 + 0.0015 * i, 0.4 - 0.05 * i);
    for (const double girth : {0.15, 0.17}) {
        constexpr double step = 0.02;
        Scene scene({.step = step});
        scene.Capsule(0.25, girth, 1.0, {0, 0, 0})->SetFixed(true);
        scene.Capsule(0.1, 0.05, 1.0, {0, 0, 0.5})->SetFixed(true);
        TYVDynMesh* mesh = scene.Keep(scene.Factory()->CreateMesh(static_cast<int>(vertices.size() / 3),
                                                                  static_cast<int>(triangles.size() / 3),
                                                                  vertices.data(), triangles.data()));
        TYVDynCloth* shirt = scene.Keep(scene.Factory()->CreateCloth(
            mesh, scene.Keep(scene.Factory()->CreateClothProperties(0.2, 500, 2, 200, 0, 2, 0))));
        shirt->SetGravityFromWorld(scene.world);
        scene.solver->AddCloth(shirt);
        scene.Run(5.0);
        // Each vertex is written through the address of x, so y and z have to follow it directly
        // within Vector. The shirt is never given a position, and no offset is added.
        const auto getVertices = [&] {
            std::vector<Vector> places(static_cast<std::size_t>(shirt->GetNbVertices()));
            for (int i = 0; i < shirt->GetNbVertices(); ++i)
                shirt->GetVertex(i, &places[static_cast<std::size_t>(i)].x, nullptr);
            return places;
        };
        double fastest = 0.0;
        for (int i = 0; i < 50; ++i) {
            const std::vector<Vector> before = getVertices();
            scene.Run(step);
            const std::vector<Vector> now = getVertices();
            for (std::size_t v = 0; v < now.size(); ++v)
                fastest = std::max(fastest, (now[v] - before[v]).Norm() / step);
        }
        // At 0.03 m/s a vertex moves 0.6 mm in a step. The second check sees that the shirt has
        // not come to rest by slipping off: vertex 0 is on the collar and began at 0.45.
        EXPECT_LT(fastest, 0.03) << "girth " << girth;
        EXPECT_GT(getVertices()[0].z, 0.3);
    }
}

TEST(Cloth, IsPulledDownHoweverItIsTurned) {
    Scene scene;
    Sheet sheet(scene, 4, 0.0);
    // Gravity has to be turned into the frame of the cloth, which a quarter turn about y makes
    // differ from the world's.
    sheet.cloth->RotateAroundAxis(0, 0, 0, Degrees(90), 0, 1, 0);
    // Ten times the density must not alter the fall, since weight and mass grow together.
    sheet.cloth->SetSurfaceDensity(5.0);
    scene.Run(1.0);
    double x[3];
    // Read from the cloth itself, because the fall is expected along an axis of its own frame, and
    // Sheet::GetVertex knows nothing of rotation.
    sheet.cloth->GetVertex(12, x, nullptr);
    EXPECT_NEAR(x[0], 9.81 / 2, 0.1);  // its x axis points down
}

/// Exports of other programs hold such triangles. Cloths that are made of nothing else just hang in the air.
TEST(Cloth, BearsLooseVerticesAndTrianglesWithoutArea) {
    struct Case {
        const char* name;
        std::vector<double> vertices;
        std::vector<int> triangles;
    };
    // The vertices 4 and 5 lie where 2 and 0 are, and 6 is on the edge from 1 to 2. A split edge
    // thus has two pairs of vertices in the same places, and the triangle 1, 6, 4 is a sliver
    // without area. Vertices that a case leaves out of its triangles are loose.
    const std::vector<double> square = {0, 0, 0, 1, 0, 0, 1,   1, 0, 0, 1, 0, /* in the places of others */ 1,
                                        1, 0, 0, 0, 0, 1, 0.8, 0};
    const Case cases[] = {
        {"a loose vertex", square, {0, 1, 2, 0, 2, 3}},   {"split edge", square, {0, 1, 2, 5, 4, 3}},
        {"slivers", square, {0, 1, 2, 0, 2, 3, 1, 6, 4}}, {"single triangle", {0, 0, 0, 1, 0, 0, 0, 1, 0}, {0, 1, 2}},
        {"line", {0, 0, 0, 1, 0, 0, 2, 0, 0}, {0, 1, 2}}, {"point", {0, 0, 0, 0, 0, 0, 0, 0, 0}, {0, 1, 2}},
    };
    // The variable belongs to the whole process, so the round without it has to come first. It is
    // removed at the end for the tests that follow.
    for (const bool isProjective : {false, true}) {
        if (isProjective) setenv("VEQDynClothFSM", "", 1);
        for (const Case& c : cases) {
            SCOPED_TRACE(c.name);
            Scene scene({.step = 0.02});
            scene.Floor();
            TYVDynMesh* mesh = scene.Keep(scene.Factory()->CreateMesh(static_cast<int>(c.vertices.size() / 3),
                                                                      static_cast<int>(c.triangles.size() / 3),
                                                                      c.vertices.data(), c.triangles.data()));
            TYVDynClothProperties* properties =
                scene.Keep(scene.Factory()->CreateClothProperties(0.5, 500, 2, 200, 0, 2, 0));
            TYVDynCloth* cloth = scene.Keep(scene.Factory()->CreateCloth(mesh, properties));
            cloth->SetPosition(0, 0, 0.5);
            cloth->SetThickness(0.01);
            cloth->SetGravityFromWorld(scene.world);
            cloth->FixVertex(0);
            scene.solver->AddCloth(cloth);
            for (int step = 0; step < 100; ++step) {
                scene.Run(0.02);
                // For the first half one vertex is held, then it is let go, so both states are
                // tried with each mesh.
                if (step == 50) cloth->ReleaseVertex(0);
                for (int i = 0; i < cloth->GetNbVertices(); ++i) {
                    double p[3];
                    cloth->GetVertex(i, p, nullptr);
                    // A comparison with a value that is not a number is false, so this also fails
                    // when a division by an area or length of zero has spoilt a vertex. The extra
                    // parentheses keep the macro from taking the commas within the braces for its
                    // own.
                    ASSERT_LT((Vector{p[0], p[1], p[2]}.Norm()), 10);
                }
            }
        }
    }
    unsetenv("VEQDynClothFSM");
}

TEST(Cloth, PassesThroughWhatARuleTellsItToAndIsAddedLikeAnyBody) {
    Scene scene;
    TYVDynRigidBody* floor = scene.Floor();
    Sheet sheet(scene, 4, 0.1);
    scene.solver->RemoveCloth(sheet.cloth);
    // The cloth was added as a cloth by Sheet. Added again by the general call, it has to fall and
    // obey rules just the same.
    scene.solver->AddPhysical(sheet.cloth);
    scene.Keep(scene.solver->CreateCollisionRule(CollisionNoReaction, floor, sheet.cloth));
    scene.Run(1.0);
    // One second of free fall from 0.1 ends at -4.8, so the floor at 0 has not held it.
    EXPECT_NEAR(sheet.GetVertex(12).z, 0.1 - 9.81 / 2, 0.1);
    double x[3];
    sheet.cloth->GetPosition(x[0], x[1], x[2]);
    EXPECT_EQ(x[2], 0.1);  // its vertices fall, not its frame
}

/// It hangs as far down as it is long, also by the scheme that the environment may ask for.
TEST(Cloth, HangsAlikeWhateverItWeighsFromNowOn) {
    for (const bool isProjective : {false, true}) {
        if (isProjective) setenv("VEQDynClothFSM", "", 1);
        for (const double density : {0.25, 5.0}) {
            Scene scene;
            Sheet sheet(scene, 4, 0.0, /*stiffness*/ 5000.0);
            for (const int corner : {0, 1})
                sheet.cloth->FixVertex(sheet.GetCorner(corner));
            // The cloth first simulates with its original density, so the change meets a solver
            // that has already been running. The new values are half and ten times the old one.
            scene.Run(1.0);
            sheet.cloth->SetSurfaceDensity(density);
            scene.Run(10.0);
            // Corner 3 hangs below corner 1, which is held at height 0.
            EXPECT_NEAR(sheet.GetVertex(sheet.GetCorner(3)).z, -1.0, 0.1) << isProjective << ", " << density;
        }
    }
    unsetenv("VEQDynClothFSM");
}

TEST(Cloth, NeedsNoMemoryInASteadyStep) {
    Scene scene;
    scene.Floor();
    Sheet sheet(scene, 10, 0.05);
    sheet.properties->SetSelfCollision(true, 500.0, 2.0, 0.05);
    // Within this second the cloth comes to lie on the floor, and buffers for contacts and
    // self-collision can grow to the size they need. After that further steps must allocate
    // nothing, so the counter has to stay exactly the same.
    scene.Run(1.0);
    const int nbAllocations = scene.Factory().allocator.GetNbAllocations();
    scene.Run(0.2);
    EXPECT_EQ(scene.Factory().allocator.GetNbAllocations(), nbAllocations);
}

}  // namespace
