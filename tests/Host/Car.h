#pragma once

#include <vector>

#include "tests/Host/Scene.h"

inline constexpr double wheelRadius = 0.3;
inline constexpr double sag = 50 * 9.81 / 4000;  // of the springs

/// Car of 1,000 kg that drives along +x, with the wheels at its corners; metres, as in the scene.
struct Car {
    static constexpr double wheelbase = 2.6;

    /// The bodies of the wheels may be smaller than these.
    Car(Scene& scene, const Scene::Setup& setup, const Vector& at, double bodyRadius = wheelRadius)
        : metre(setup.metre), kilogram(setup.kilogram) {
        TYVDynFactory& factory = scene.Factory();
        const auto makeBody = [&](TYVDynShape* shape, double mass, const Vector& moments, const Vector& p) {
            TYVDynInertia* inertia = scene.Keep(factory.CreateInertia());
            const double unit = kilogram * metre * metre;
            const double hostMoments[] = {unit * moments.x, unit * moments.y, unit * moments.z}, axes[] = {0, 0, 0, 1};
            inertia->SetMass(kilogram * mass);
            inertia->SetPrincipalInertia(hostMoments, axes);
            TYVDynRigidBody* body = scene.Keep(factory.CreateRigidBody(scene.Keep(shape), scene.material, inertia));
            body->SetPosition(metre * p.x, metre * p.y, metre * p.z);
            return body;
        };
        TYVDynRigidBody* chassis =
            makeBody(factory.CreateBox(2 * metre, 0.8 * metre, 0.2 * metre), 1000, {300, 1400, 1500}, at);
        vehicle = scene.Keep(factory.CreateVehicle(chassis));
        for (int i = 0; i < 4; ++i) {
            const Vector place{(i < 2 ? 0.5 : -0.5) * wheelbase, i % 2 == 0 ? 0.9 : -0.9, -0.2};
            TYVDynRigidBody* body = makeBody(factory.CreateSphere(bodyRadius * metre), 20, {1, 1, 1}, at + place);
            wheels[i] = scene.Keep(factory.CreateWheel(body));
            wheels[i]->SetAttachmentPoint(metre * place.x, metre * place.y, metre * place.z);
            wheels[i]->SetAxle(0, 1, 0, 1);
            wheels[i]->SetRadius(wheelRadius * metre);
            const double origin[] = {0, 0, 0}, down[] = {0, 0, -1};
            wheels[i]->SetRay(origin, down);
            vehicle->AddWheel(wheels[i]);
        }
        vehicle->Initialize(scene.solver);
        scene.solver->AddPhysical(vehicle);
    }

    Vector GetPosition(const TYVDynPhysical* body) const {
        Vector p;
        body->GetPosition(p.x, p.y, p.z);
        return (1 / metre) * p;
    }
    Vector GetPosition() const { return GetPosition(vehicle); }
    double GetSpeed() const {
        Vector v;
        vehicle->GetLinearVelocity(v.x, v.y, v.z);
        return v.Norm() / metre;
    }
    void Drive(double torque) {
        for (TYVDynWheel* wheel : wheels)
            wheel->SetDriveTorque(kilogram * metre * metre * torque / 4);
    }
    void Brake(double torque) {
        for (TYVDynWheel* wheel : wheels)
            wheel->SetBrakeTorque(kilogram * metre * metre * torque / 4);
    }
    void Steer(double angle) {
        wheels[0]->SetSteeringAngle(angle);
        wheels[1]->SetSteeringAngle(angle);
    }

    /// A soft cube of 200 kg on its roof.
    void AddSoftLoad(Scene& scene) {
        TYVDynSoftBody* load = scene.SoftCube(0.25, 200.0);
        const Vector at = GetPosition();
        load->SetPosition(at.x, at.y, at.z + 0.46);
        load->AddCollidable(vehicle, /*from outside*/ 1);
        scene.solver->AddSoftBody(load);
    }

    double metre, kilogram;
    TYVDynVehicle* vehicle;
    TYVDynWheel* wheels[4];
};
