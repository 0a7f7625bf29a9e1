#include <gtest/gtest.h>

#include "tests/Host/Scene.h"

// Bodies in water and in fields of force, seen by a host.

namespace {

constexpr double pi = std::numbers::pi;

TEST(Water, CarriesBodiesAtTheirDraught) {
    struct Case {
        const char* what;
        TYVDynRigidBody* (*make)(Scene&);
        double height;  // of the centre at rest
    };
    const Case cases[] = {
        {"box, half as dense",
         [](Scene& s) {
             return s.Box({0.2, 0.2, 0.1}, 16, {0, 0, 0.03});
         },
         0.0},
        {"box, a quarter as dense",
         [](Scene& s) {
             return s.Box({0.2, 0.2, 0.1}, 8, {0, 0, 0});
         },
         0.05},
        {"ball, half as dense",
         [](Scene& s) {
             return s.Ball(0.1, 2000 * pi / 3 * 1e-3, {0, 0, 0.05});
         },
         0.0},
        {"flat cylinder, 0.8 as dense",
         [](Scene& s) {
             return s.Cylinder(0.2, 0.05, 800 * pi * 0.04 * 0.1, {0, 0, 0});
         },
         -0.03},
    };
    for (const Case& c : cases) {
        Scene scene;
        scene.Sea(1.0);
        TYVDynRigidBody* body = c.make(scene);
        body->SetLinearDamping(0.7);
        scene.Run(10.0);
        EXPECT_NEAR(scene.Position(body).z, c.height, 1e-4) << c.what;
        EXPECT_LT(scene.Velocity(body).Norm(), 1e-3) << c.what;
    }
}

/// Prism that floats on its edge: the edge is 0.2 below the base, and the centre of mass 0.2/3.
TYVDynRigidBody* MakeWedge(Scene& scene) {
    const double z = 0.2 / 3,
                 vertices[] = {-0.5, -0.3, z, 0.5, -0.3, z, 0.5, 0.3, z, -0.5, 0.3, z, -0.5, 0, -2 * z, 0.5, 0, -2 * z};
    const int triangles[] = {0, 1, 2, 0, 2, 3, 0, 4, 5, 0, 5, 1, 3, 2, 5, 3, 5, 4, 0, 3, 4, 1, 5, 2};
    TYVDynMesh* mesh = scene.Factory()->CreateMesh(6, 8, vertices, triangles);
    mesh->SetConvex(true);
    return scene.Body(mesh, 500 * 0.06, {0.3, 2.5, 2.5}, {0, 2, 0});
}

TEST(Water, FillsBasins) {
    Scene scene;
    scene.Sea(1.0, scene.Factory()->CreateBox(5, 5, 2), -2.0);
    TYVDynRigidBody* box = scene.Box({0.2, 0.2, 0.1}, 8, {1, 0, -1.2});
    TYVDynRigidBody* ball = scene.Ball(0.1, 2000 * pi / 3 * 1e-3, {-1, 0, -1.5});
    TYVDynRigidBody* wedge = MakeWedge(scene);
    for (TYVDynRigidBody* body : {box, ball, wedge})
        body->SetLinearDamping(0.7);
    scene.Run(15.0);
    EXPECT_LT((scene.Position(box) - Vector{1, 0, 0.05}).Norm(), 1e-3);
    EXPECT_LT((scene.Position(ball) - Vector{-1, 0, 0}).Norm(), 1e-3);
    EXPECT_LT((scene.Position(wedge) - Vector{0, 2, 0.2 * 2 / 3 - 0.2 * std::sqrt(0.5)}).Norm(), 1e-3);
}

/// Times at which a body passes a height upwards.
std::vector<double> FindPassages(Scene& scene, const TYVDynRigidBody* body, double height, int nb) {
    std::vector<double> times;
    double before = scene.Position(body).z - height;
    while (static_cast<int>(times.size()) < nb && scene.solver->GetTime() < 60.0) {
        const double start = scene.solver->GetTime();
        scene.solver->Simulate();
        const double after = scene.Position(body).z - height;
        if (before < 0.0 && after >= 0.0) {
            times.push_back(start + before / (before - after) * (scene.solver->GetTime() - start));
        }
        before = after;
    }
    return times;
}

TEST(Water, LetsABoxBobWithThePeriodOfItsDraught) {
    for (double metre : {1.0, 1000.0}) {
        Scene scene({.step = 0.002, .metre = metre});
        scene.Sea(0.0);
        const double draught = 0.12;
        TYVDynRigidBody* box = scene.Box({0.2, 0.2, 0.1}, 1000 * 0.16 * draught, {0, 0, -0.01});
        const std::vector<double> passages = FindPassages(scene, box, 0.1 - draught, 11);
        ASSERT_EQ(passages.size(), 11u);
        EXPECT_NEAR((passages[10] - passages[0]) / 10, 2 * pi * std::sqrt(draught / 9.81), 1e-3);
    }
}

/// What it felt of the water came a little late, so it began to rock by itself after ten seconds, and never stopped.
TEST(Water, LetsARaftLieStill) {
    for (const double step : {0.001, 0.02}) {
        Scene scene({.step = step});
        scene.Sea(1.0);
        TYVDynRigidBody* raft = scene.Box({1.2, 1.0, 0.1}, 480, {0, 0, 0});
        raft->SetAngularDamping(0.05);
        scene.Run(40.0);
        double x, y, z;
        raft->GetAngularVelocity(x, y, z);
        EXPECT_LT(std::hypot(x, y), 1e-3) << step;
    }
}

/// Nothing brakes it, up and down nor from side to side.
TEST(Water, LetsAShipWithAMastSwingForEver) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const double step : {5e-3, 0.02}) {
            SCOPED_TRACE(testing::Message() << inJointCoordinates << ", step " << step);
            Scene scene({.step = step});
            if (inJointCoordinates) scene.solver->EnableRRMode();
            scene.Sea(0.0);
            TYVDynRigidBody *hull = scene.Box({1.0, 0.8, 0.3}, 470, {0, 0, 0.05}),
                            *mast = scene.Box({0.05, 0.05, 0.5}, 10, {0, 0, 0.85});
            for (TYVDynRigidBody* part : {hull, mast}) {
                part->RotateAroundAxis(0, 0, 0, 0.1, 1, 0, 0);
                part->SetAngularDamping(0.0);
                part->SetAutoSleep(false);
            }
            scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(hull, mast)));
            double highest = 0.0, fastest = 0.0;
            const auto watch = [&](double seconds) {
                highest = fastest = 0.0;
                for (double end = scene.solver->GetTime() + seconds; scene.solver->GetTime() < end;) {
                    scene.Run(step);
                    double x, y, z;
                    hull->GetAngularVelocity(x, y, z);
                    highest = std::max(highest, scene.Position(hull).z);
                    fastest = std::max(fastest, std::abs(x));
                }
            };
            watch(4.0);
            const double firstHeight = highest, firstSpin = fastest;
            scene.Run(8.0);
            watch(4.0);
            EXPECT_NEAR(highest, firstHeight, 0.01);
            EXPECT_NEAR(fastest, firstSpin, 0.05 * firstSpin);
        }
    }
}

TEST(Water, FollowsShapesThatChange) {
    Scene scene;
    scene.Sea(1.0);
    TYVDynRigidBody* box = scene.Box({0.2, 0.2, 0.1}, 16, {0, 0, 0});
    box->SetLinearDamping(0.7);
    scene.Run(0.1);
    static_cast<TYVDynBox*>(box->GetShape())->SetHalfExtents(0.2, 0.4, 0.1);
    scene.Run(10.0);
    EXPECT_NEAR(scene.Position(box).z, 0.05, 1e-4);
}

TEST(Water, RightsABoxThatLeans) {
    Scene scene;
    scene.Sea(1.0);
    TYVDynRigidBody* raft = scene.Box({0.5, 0.5, 0.05}, 25, {0, 0, 0});
    raft->RotateAroundAxis(0, 0, 0, Degrees(20), 1, 0, 0);
    raft->SetAngularDamping(0.9);
    raft->SetLinearDamping(0.7);
    scene.Run(10.0);
    double r[3][3];
    raft->GetRotationMatrix(r);
    EXPECT_GT(r[2][2], std::cos(Degrees(0.1)));
}

TEST(Water, StopsLightBodiesThatFallIntoIt) {
    Scene scene;
    scene.Sea(1.0);
    TYVDynRigidBody* box = scene.Box({0.05, 0.05, 0.05}, 0.1, {0, 0, 20});
    for (int i = 0; i < 1000; ++i) {
        scene.Run(0.01);
        ASSERT_LT(scene.Position(box).z, 20.0);
        if (scene.solver->GetTime() > 2.2) {
            ASSERT_LT(std::abs(scene.Position(box).z), 1.0);
        }
    }
}

TEST(Water, LetsHeavyBodiesSinkAndLightOnesOnlyWhileItIsThere) {
    Scene scene;
    TYVDynCollidable* sea = scene.Sea(1.0);
    TYVDynRigidBody* stone = scene.Ball(0.1, 10, {1, 0, 0});
    TYVDynRigidBody* cork = scene.Ball(0.1, 1, {0, 0, 0});
    scene.Run(3.0);
    // Falls with the speed at which drag, lift and weight agree.
    const double volume = 4 * pi / 3 * 1e-3, speed = std::sqrt((10 - 1000 * volume) * 9.81 / (500 * 4 * pi * 0.01));
    EXPECT_NEAR(scene.Velocity(stone).z, -speed, 1e-3);
    EXPECT_GT(scene.Position(cork).z, 0.0);
    EXPECT_NE(sea->GetForceField(), nullptr);

    sea->SetForceField(nullptr);
    EXPECT_EQ(sea->GetForceField(), nullptr);
    scene.Run(1.0);
    EXPECT_LT(scene.Position(cork).z, -4.0);
}

/// A box has four contacts with the ground below it, and still gets the force once.
TEST(Water, LetsGoOfWhatItHasLiftedToACeilingWhenItGoes) {
    struct Case {
        const char* what;
        void (*change)(Scene&, TYVDynCollidable* basin, TYVDynBuoyancy* water);
    };
    const Case cases[] = {
        {"drained", [](Scene& s, auto* basin, auto*) { s.solver->RemoveCollidable(basin); }},
        {"carried away", [](Scene&, auto* basin, auto*) { basin->SetPosition(0, 0, -5); }},
        {"shallow",
         [](Scene&, auto* basin, auto*) { static_cast<TYVDynBox*>(basin->GetShape())->SetHalfExtents(2, 2, 0.01); }},
        {"without its field", [](Scene&, auto* basin, auto*) { basin->SetForceField(nullptr); }},
        {"thin", [](Scene&, auto*, auto* water) { water->SetFluidDensity(0.01); }},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        Scene scene;
        scene.Box({1, 1, 0.1}, 1.0, {0, 0, 1.1})->SetFixed(true);
        TYVDynRigidBody* box = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.9});
        TYVDynCollidable* basin =
            scene.Keep(scene.Factory()->CreateCollidable(scene.Keep(scene.Factory()->CreateBox(2, 2, 1))));
        basin->SetPosition(0, 0, 1);
        TYVDynBuoyancy* water = scene.Keep(scene.Factory()->CreateBuoyancy(1.0, 1.0));
        basin->SetForceField(water);
        scene.solver->AddCollidable(basin);
        scene.Run(2.0);
        ASSERT_FALSE(box->IsAwakeDynamic());
        c.change(scene, basin, water);
        scene.Run(0.5);
        EXPECT_LT(scene.Position(box).z, 0.8);
    }
}

TEST(ForceField, PushesWhatTouchesItsCollidable) {
    for (double scale : {1.0, 10.0}) {
        Scene scene({.gravity = {}, .scaleDistance = scale, .scaleMass = 2.0});
        TYVDynForceField* wind = scene.Keep(scene.Factory()->CreateForceField());
        wind->SetForce(3, 0, 0);
        wind->SetPositionCoefficients(0.5, 2.0);
        wind->SetForceRate(0, 4, 0);
        TYVDynCollidable* zone =
            scene.Keep(scene.Factory()->CreateCollidable(scene.Keep(scene.Factory()->CreatePlane())));
        zone->SetForceField(wind);
        scene.solver->AddCollidable(zone);
        TYVDynRigidBody* inside = scene.Box({0.5, 0.5, 0.5}, 2, {6, 0, 0.25});
        TYVDynRigidBody* outside = scene.Box({0.5, 0.5, 0.5}, 2, {0, 0, 1});
        scene.Run(0.01);
        // 0.25 deep below a surface that looks up: (3, 0.25 · 4, 0.5 + 0.25 · 2) on 2 kg.
        const Vector v = scene.Velocity(inside);
        EXPECT_NEAR((v - Vector{0.015, 0.005, 0.005}).Norm(), 0.0, 1e-9);
        EXPECT_EQ(scene.Velocity(outside).Norm(), 0.0);
    }
}

/// A block bobs up and down without any drag, by whatever method, alone or with something that moves it otherwise.
TEST(Water, TakesNoEnergyFromWhatBobsWithOthers) {
    enum Company { eNone, eSpring, eWeld, eRider };
    for (const Company company : {eNone, eSpring, eWeld, eRider}) {
        for (const auto type : {TYVDyn_Euler, TYVDyn_Symplectic_Euler, TYVDyn_RK4, TYVDyn_DASSL}) {
            SCOPED_TRACE(testing::Message() << "company " << company << ", method " << type);
            Scene scene;
            scene.solver->SetIntegratorType(type);
            scene.Sea(0.0);
            constexpr double start = 0.05;
            const auto makeBlock = [&](double x) {
                TYVDynRigidBody* block = scene.Box({0.2, 0.2, 0.1}, 16.0, {x, 0, start});
                block->SetLinearDamping(0.0);
                return block;
            };
            TYVDynRigidBody* block = makeBlock(0.0);
            if (company == eSpring) {
                TYVDynRigidBody* post = scene.Ball(0.01, 1.0, {0, 0, 2});
                post->SetFixed(true);
                TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(post, block));
                spring->SetStiffness(300.0);
                spring->SetRestLength(2.0);
                scene.solver->AddSpring(spring);
            }
            if (company == eWeld)
                scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(block, makeBlock(0.5))));
            if (company == eRider) scene.Box({0.05, 0.05, 0.05}, 0.1, {0, 0, start + 0.15});
            scene.Run(9.0);
            double highest = 0.0;
            for (int i = 0; i < 100; ++i) {
                scene.Run(0.01);
                highest = std::max(highest, scene.Position(block).z);
            }
            EXPECT_NEAR(highest, start, 0.1 * start);
        }
    }
}

/// Over a cushion of air, by whatever method and in long steps.
TEST(ForceField, ThrowsNothingHigherThanItHasFallen) {
    for (const auto type : {TYVDyn_Euler, TYVDyn_Symplectic_Euler, TYVDyn_MidPoint, TYVDyn_RK4, TYVDyn_DASSL}) {
        Scene scene({.step = 0.005});
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(type);
        TYVDynForceField* cushion = scene.Keep(scene.Factory()->CreateForceField());
        cushion->SetPositionCoefficients(0.0, 100.0);
        TYVDynCollidable* zone =
            scene.Keep(scene.Factory()->CreateCollidable(scene.Keep(scene.Factory()->CreatePlane())));
        zone->SetForceField(cushion);
        scene.solver->AddCollidable(zone);
        TYVDynRigidBody* ball = scene.Ball(0.1, 1.0, {0, 0, 0.2});
        double highest = 0.0;
        scene.Run(7.0);
        for (int i = 0; i < 200; ++i) {
            scene.Run(0.005);
            highest = std::max(highest, scene.Position(ball).z);
        }
        EXPECT_NEAR(highest, 0.2, 0.005) << type;
    }
}

TEST(ForceField, PushesAsHardAsTheDeepestPointIsDeep) {
    for (const double lean : {0.3, -0.3}) {
        Scene scene({.gravity = {}});
        TYVDynForceField* field = scene.Keep(scene.Factory()->CreateForceField());
        field->SetPositionCoefficients(0.0, 2.0);
        TYVDynCollidable* zone =
            scene.Keep(scene.Factory()->CreateCollidable(scene.Keep(scene.Factory()->CreatePlane())));
        zone->SetForceField(field);
        scene.solver->AddCollidable(zone);
        TYVDynRigidBody* cube = scene.Box({0.1, 0.1, 0.1}, 1, {0, 0, 0.05});
        cube->RotateAroundAxis(0, 0, 0.05, lean, 0, 1, 0);
        scene.Run(0.01);
        const double depth = 0.1 * (std::cos(lean) + std::abs(std::sin(lean))) - 0.05;
        EXPECT_NEAR(scene.Velocity(cube).z, 0.01 * 2.0 * depth, 1e-9);
    }
}

}  // namespace
