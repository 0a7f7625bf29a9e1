#include <gtest/gtest.h>

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <optional>
#include <string>

#include "tests/Host/Car.h"

namespace {

struct Host {
    const char* name;
    Scene::Setup setup;

    friend std::ostream& operator<<(std::ostream& out, const Host& host) { return out << host.name; }
};

class Vehicle : public testing::TestWithParam<Host> {};

TEST_P(Vehicle, StandsAcceleratesAndBrakes) {
    const Scene::Setup& setup = GetParam().setup;
    Scene scene(setup);
    scene.Floor();
    Car car(scene, setup, {0, 0, 0.5});
    scene.Run(3);
    EXPECT_NEAR(car.GetPosition().z, 0.5 - sag, 1e-3);
    EXPECT_LT(car.GetSpeed(), 1e-3);

    car.Drive(600);  // 2 m/s²
    scene.Run(3);
    EXPECT_NEAR(car.GetSpeed(), 6, 0.05);
    EXPECT_NEAR(car.GetPosition().x, 9, 0.1);
    EXPECT_NEAR(car.GetPosition().y, 0, 1e-3);
    for (const TYVDynWheel* wheel : car.wheels) {
        EXPECT_TRUE(wheel->IsInContact());
        EXPECT_FALSE(wheel->IsSliding());
        EXPECT_NEAR(wheel->GetAngularSpeed(), 6 / wheelRadius, 0.2);
        EXPECT_NEAR(car.GetPosition(wheel->GetBody()).z, wheelRadius, 1e-3);
    }

    car.Drive(0);
    car.Brake(900);  // 3 m/s², less below 1 m/s
    scene.Run(4);
    EXPECT_NEAR(car.GetPosition().x, 9 + 35 / 6.0 + 1 / 3.0, 0.1);
    EXPECT_LT(car.GetSpeed(), 0.01);
}

INSTANTIATE_TEST_SUITE_P(Units, Vehicle,
                         testing::Values(Host{"metres", {}}, Host{"short steps", {.step = 0.002}},
                                         Host{"millimetres", {.metre = 1000}},
                                         Host{"scaled distances", {.scaleDistance = 10}}));

TEST(VehicleOnTheRoad, FollowsItsFrontWheelsThroughACurve) {
    Scene scene;
    scene.Floor();
    Car car(scene, {}, {0, 0, 0.5});
    car.Drive(600);
    scene.Run(2);
    car.Drive(0);
    car.Steer(0.1);
    scene.Run(1);
    for (int i = 0; i < 10; ++i) {
        scene.Run(0.5);
        Vector w;
        car.vehicle->GetAngularVelocity(w.x, w.y, w.z);
        EXPECT_NEAR(w.z, car.GetSpeed() * std::tan(0.1) / Car::wheelbase, 0.005);
        EXPECT_GT(car.GetSpeed(), 3.5);
    }
}

/// In a curve and under way, on another copy of the road.
TEST(VehicleOnTheRoad, DrivesOnFromASnapshot) {
    for (const auto integrator : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        Scene first, second;
        std::optional<Car> cars[2];
        for (const int i : {0, 1}) {
            Scene& scene = i == 0 ? first : second;
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(integrator);
            scene.Floor();
            cars[i].emplace(scene, Scene::Setup{}, Vector{0, 0, 0.5});
            cars[i]->Drive(600);
            cars[i]->Steer(0.05);
        }
        first.Run(1.5);
        const std::string file = testing::TempDir() + "vehicle" + std::to_string(::getpid());
        first.solver->SaveState(file.c_str());
        second.solver->LoadState(file.c_str());
        std::remove(file.c_str());
        EXPECT_TRUE(second.messages.entries.empty());
        for (int i = 0; i < 20; ++i) {
            EXPECT_LT((cars[0]->GetPosition() - cars[1]->GetPosition()).Norm(), 1e-10) << integrator << ", " << i;
            for (const int k : {0, 1, 2, 3}) {
                const TYVDynWheel *a = cars[0]->wheels[k], *b = cars[1]->wheels[k];
                EXPECT_EQ(a->IsInContact(), b->IsInContact());
                EXPECT_NEAR(a->GetAngularSpeed(), b->GetAngularSpeed(), 1e-8);
                EXPECT_LT((cars[0]->GetPosition(a->GetBody()) - cars[1]->GetPosition(b->GetBody())).Norm(), 1e-10);
            }
            first.Run(0.05);
            second.Run(0.05);
        }
    }
}

/// Whichever of the two bodies their mechanism begins with.
TEST(VehicleOnTheRoad, StandsOnItsSpringsWithATrailer) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const bool carFirst : {false, true}) {
            SCOPED_TRACE(testing::Message() << inJointCoordinates << carFirst);
            Scene scene;
            if (inJointCoordinates) scene.solver->EnableRRMode();
            scene.Floor();
            TYVDynRigidBody* trailer = carFirst ? nullptr : scene.Box({0.5, 0.5, 0.05}, 20, {-3, 0, 0.3});
            Car car(scene, {}, {0, 0, 0.5});
            if (carFirst) trailer = scene.Box({0.5, 0.5, 0.05}, 20, {-3, 0, 0.3});
            TYVDynPointToPointJoint* hitch = scene.Keep(scene.Factory()->CreatePointToPointJoint(car.vehicle, trailer));
            hitch->SetAnchorPoint(-2.4, 0, 0.3);
            scene.solver->AddJoint(hitch);
            scene.Run(3);
            EXPECT_NEAR(car.GetPosition().z, 0.5 - sag, 0.01);  // the trailer presses on its end
            EXPECT_LT(car.GetSpeed(), 1e-3);
        }
    }
}

TEST(VehicleOnTheRoad, StandsOnSpringsOfAnyStiffness) {
    for (const double stiffness : {4e3, 4e5, 4e8}) {
        Scene scene({.step = 0.03});
        scene.Floor();
        Car car(scene, {}, {0, 0, 0.5});
        for (TYVDynWheel* wheel : car.wheels)
            wheel->SetSuspensionStiffness(stiffness);
        scene.Run(2);
        EXPECT_NEAR(car.GetPosition().z, 0.5 - 50 * 9.81 / stiffness, 1e-3) << stiffness;
        EXPECT_LT(car.GetSpeed(), 1e-3);
    }
}

/// A platform beside the wheels belongs to the mesh, whose coordinates are far from its origin.
TEST(VehicleOnTheRoad, FindsTheGroundByItsRays) {
    constexpr double far = 1e5;
    Scene scene;
    scene.world->SetBoxSize(4 * far, 4 * far, 4 * far);
    std::vector<double> vertices;
    for (const double x : {far - 40, far + 40}) {
        for (const auto& [y, z] : {std::pair(-40, 0.0), {1, 0.0}, {1, 0.2}, {40, 0.2}})
            vertices.insert(vertices.end(), {x, static_cast<double>(y), z});
    }
    scene.Surface(vertices, {0, 4, 5, 0, 5, 1, 1, 5, 6, 1, 6, 2, 2, 6, 7, 2, 7, 3})->SetPosition(-far, 0, 0);
    Car car(scene, {}, {0, 0, 0.5}, 0.3 * wheelRadius);
    scene.Run(2);
    car.Drive(600);
    scene.Run(3);
    EXPECT_NEAR(car.GetSpeed(), 6, 0.05);
    EXPECT_NEAR(car.GetPosition().z, 0.5 - sag, 1e-3);
}

TEST(VehicleOnTheRoad, PushesBackWhatItDrivesOn) {
    Scene scene({.friction = 0.0});
    scene.Floor();
    TYVDynRigidBody* raft = scene.Box({10, 5, 0.5}, 4000, {0, 0, 0.5});
    Car car(scene, {}, {0, 0, 1.5});
    scene.Run(1);
    car.Drive(600);
    scene.Run(2);
    EXPECT_NEAR(1000 * car.GetSpeed(), 4000 * scene.Velocity(raft).Norm(), 20);
    EXPECT_NEAR(car.GetSpeed(), 4, 0.05);
    for (const TYVDynWheel* wheel : car.wheels)
        EXPECT_NEAR(wheel->GetAngularSpeed(), 5 / wheelRadius, 0.2);
}

TEST(VehicleOnTheRoad, RollsOnABeltAndIsCarriedOnlyWhileItBrakes) {
    Scene scene;
    const double velocity[] = {1.5, 0, 0}, origin[] = {0, 0, 0};
    auto* belt = scene.Keep(scene.Factory()->CreateMaterial(0.0, 0.5));
    belt->SetMotor(velocity, origin, origin, /*force limit*/ 1e5, nullptr, /*active*/ true);
    scene.Floor()->SetMaterial(belt);
    Car car(scene, {}, {0, 0, 0.5 - sag});
    scene.Run(2);
    EXPECT_LT(car.GetSpeed(), 0.01);
    EXPECT_NEAR(car.wheels[0]->GetAngularSpeed(), -1.5 / wheelRadius, 0.05);
    car.Brake(900);
    scene.Run(4);
    EXPECT_NEAR(car.GetSpeed(), 1.5, 0.02);
    EXPECT_NEAR(car.wheels[0]->GetAngularSpeed(), 0, 0.05);
}

/// Its tyres rub there as they do anywhere: it rolls on when nothing drives it.
TEST(VehicleOnTheRoad, DrivesOnGroundThatGivesWayByAForce) {
    Scene scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody* floor = scene.Floor();
    Car car(scene, {}, {0, 0, 0.5});
    TYVDynImpactCollisionModel* model = scene.Keep(scene.Factory()->CreateImpactCollisionModel());
    model->SetStiffness(1e6);
    model->SetDamping(1e4);
    model->SetContactDistance(0.0);
    scene.Keep(scene.solver->CreateCollisionRule(CollisionReaction, floor, car.vehicle))->SetCollisionModel(model);
    car.Drive(600);
    scene.Run(3);
    EXPECT_NEAR(car.GetSpeed(), 6, 0.05);
    EXPECT_NEAR(car.GetPosition().z, 0.5 - sag - 1080 * 9.81 / 4e6, 1e-3);
    car.Drive(0);
    scene.Run(2);
    EXPECT_NEAR(car.GetSpeed(), 6, 0.05);
}

/// Rays see no boxes: the wheels feel the bridge by their shape.
TEST(VehicleOnTheRoad, DrivesOverABridgeAsOnTheGround) {
    Scene scene;
    scene.Box({20, 5, 0.5}, 1, {0, 0, -0.5})->SetFixed(true);
    Car car(scene, {}, {0, 0, 0.5});
    car.Drive(600);
    scene.Run(3);
    EXPECT_NEAR(car.GetSpeed(), 6, 0.05);
    EXPECT_NEAR(car.GetPosition().z, 0.5 - sag, 1e-3);
}

TEST(VehicleOnTheRoad, ClimbsARampOnAnyGround) {
    const auto height = [](double x, double) { return std::clamp(0.2 * (x - 6), 0.0, 1.0); };
    for (const bool isMesh : {false, true}) {
        SCOPED_TRACE(isMesh ? "mesh" : "height field");
        Scene scene;
        if (isMesh) {
            std::vector<double> vertices;
            for (const double x : {-40.0, 6.0, 11.0, 40.0})
                vertices.insert(vertices.end(), {x, -40, height(x, 0), x, 40, height(x, 0)});
            scene.Surface(vertices, {0, 2, 3, 0, 3, 1, 2, 4, 5, 2, 5, 3, 4, 6, 7, 4, 7, 5});
        } else {
            scene.Terrain(40, 81, height);
        }
        Car car(scene, {}, {0, 0, 0.5});
        car.Drive(600);
        scene.Run(3);
        EXPECT_NEAR(car.GetPosition().z, height(car.GetPosition().x, 0) + 0.5 - sag, 0.05);
        scene.Run(3);
        EXPECT_GT(car.GetPosition().x, 15);
        EXPECT_NEAR(car.GetPosition().z, 1.5 - sag, 1e-3);
    }
}

/// A wheel whose part has gone does not find the ground; the others go on.
/// Hosts should not add these bodies, which only show where the parts are.
TEST(VehicleOnTheRoad, IsNotPushedByTheBodiesOfItsWheels) {
    const Scene::Setup setup;
    Scene scene(setup);
    scene.Floor();
    Car car(scene, setup, {0, 0, 0.5});
    for (TYVDynWheel* wheel : car.wheels)
        scene.solver->AddPhysical(wheel->GetBody());
    scene.Run(3);
    EXPECT_NEAR(car.GetPosition().z, 0.5 - sag, 1e-3);
    EXPECT_LT(car.GetSpeed(), 1e-3);
}

TEST(Vehicle, BearsChangesOfItsShape) {
    Scene scene;
    scene.Floor();
    const Car car(scene, Scene::Setup(), {0, 0, 0.6});
    scene.Run(0.5);
    static_cast<TYVDynCompound*>(car.vehicle->GetShape())->RemovePart(1);
    const auto countWheels = [&] {
        return std::ranges::count_if(car.wheels, [](const TYVDynWheel* wheel) { return wheel->IsInContact(); });
    };
    EXPECT_EQ(countWheels(), 4);
    scene.Run(0.1);
    EXPECT_EQ(countWheels(), 3);
    car.vehicle->SetShape(scene.Keep(scene.Factory()->CreateCompound(1)));
    scene.Run(0.1);
    EXPECT_EQ(countWheels(), 0);
}

/// It lies on the car like any other load, and does not make it bounce.
TEST(VehicleOnTheRoad, CarriesASoftLoad) {
    Scene scene;
    scene.Floor();
    Car car(scene, {}, {0, 0, 0.5});
    car.AddSoftLoad(scene);
    scene.Run(3);
    for (int i = 0; i < 10; ++i) {
        scene.Run(0.05);
        EXPECT_NEAR(car.GetPosition().z, 0.5 - sag, 3e-3);
    }
}

}  // namespace
