#pragma once

#include <ostream>
#include <vector>

#include "tests/Host/Scene.h"

// What the tests of couplings and bending joints run: each machine in both modes, with its joints made in either order,
// for hosts of different units.

struct Case {
    bool inJointCoordinates = false;
    bool groundFirst = true;  // in the joints that carry the bodies
    bool namesJoints = true;  // to the coupling
    double metre = 1.0, kilogram = 1.0;
    double scaleDistance = 0.0;
    double step = 0.001;

    friend std::ostream& operator<<(std::ostream& out, const Case& c) {
        return out << (c.inJointCoordinates ? "joint coordinates, " : "") << (c.groundFirst ? "ground first, " : "")
                   << (c.namesJoints ? "joints named, " : "") << c.metre << " units a metre, scale " << c.scaleDistance
                   << ", step " << c.step;
    }
};

inline const std::vector<Case> cases = [] {
    std::vector<Case> all;
    for (const bool inJointCoordinates : {false, true}) {
        for (const Case& c : {Case(),
                              {.groundFirst = false},
                              {.namesJoints = false},
                              {.metre = 1000.0},
                              {.groundFirst = false, .metre = 1000.0, .kilogram = 1e-3},
                              {.scaleDistance = 10.0},
                              {.groundFirst = false, .step = 0.01},
                              {.namesJoints = false, .step = 0.01}}) {
            all.push_back(c);
            all.back().inJointCoordinates = inJointCoordinates;
        }
    }
    return all;
}();

/// A fixed body, and two that hinges or sliders hold to it.
struct Machine : Scene {
    explicit Machine(const Case& c, const Vector& gravity = {})
        : Scene({.gravity = gravity,
                 .step = c.step,
                 .metre = c.metre,
                 .kilogram = c.kilogram,
                 .scaleDistance = c.scaleDistance}),
          testCase(c) {
        ground = Part(1.0, {0, 0, 5});
        ground->SetFixed(true);
        if (c.inJointCoordinates) solver->EnableRRMode();
    }
    /// Its moment of inertia about any axis is a tenth of its mass.
    TYVDynRigidBody* Part(double mass, const Vector& at) {
        TYVDynRigidBody* part = Body(nullptr, mass, {0.1 * mass, 0.1 * mass, 0.1 * mass}, at);
        part->SetAutoSleep(false);
        part->SetAngularDamping(0.0);
        return part;
    }
    template <class Joint>
    Joint* Carry(Joint* (TYVDynFactory::*create)(TYVDynPhysical*, TYVDynPhysical*), TYVDynRigidBody* part,
                 const Vector& axis) {
        TYVDynFactory& factory = *Factory().operator->();
        return Join(testCase.groundFirst ? (factory.*create)(ground, part) : (factory.*create)(part, ground),
                    Position(part), axis);
    }
    template <class Joint>
    Joint* Carry(Joint* (TYVDynFactory::*create)(TYVDynPhysical*, TYVDynPhysical*), TYVDynRigidBody* part) {
        TYVDynFactory& factory = *Factory().operator->();
        return Keep(testCase.groundFirst ? (factory.*create)(ground, part) : (factory.*create)(part, ground));
    }
    TYVDynHingeJoint* Pivot(TYVDynRigidBody* part, const Vector& axis) {
        return Carry(&TYVDynFactory::CreateHingeJoint, part, axis);
    }
    TYVDynSliderJoint* Guide(TYVDynRigidBody* part, const Vector& axis) {
        return Carry(&TYVDynFactory::CreateSliderJoint, part, axis);
    }
    template <class Coupling>
    Coupling* Couple(Coupling* coupling, double ratio, const Vector& axisA, const Vector& axisB, TYVDynJoint* jointA,
                     TYVDynJoint* jointB) {
        Keep(coupling)->SetFirstAxisDirection(axisA.x, axisA.y, axisA.z);
        coupling->SetSecondAxisDirection(axisB.x, axisB.y, axisB.z);
        const Vector a = GetMetre() * Position(coupling->GetRigidBodyA()),
                     b = GetMetre() * Position(coupling->GetRigidBodyB());
        coupling->SetFirstAxisPoint(a.x, a.y, a.z);
        coupling->SetSecondAxisPoint(b.x, b.y, b.z);
        coupling->SetRatio(ratio);
        if (testCase.namesJoints) coupling->SetCoupledJoints(jointA, jointB);
        solver->AddJoint(coupling);
        return coupling;
    }
    /// Turns a part by a constant torque (N m) about the axis of its hinge.
    void Drive(TYVDynHingeJoint* hinge, double torque) const {
        const double way = testCase.groundFirst ? 1.0 : -1.0;
        hinge->SetMotor(way * 1e6, torque * testCase.kilogram * testCase.metre * testCase.metre);
    }
    /// Turns it with this speed, whatever that takes.
    void Turn(TYVDynHingeJoint* hinge, double speed) const {
        hinge->SetMotor(testCase.groundFirst ? speed : -speed,
                        1e6 * testCase.kilogram * testCase.metre * testCase.metre);
    }
    static double Spin(const TYVDynRigidBody* part, const Vector& axis) {
        Vector w;
        part->GetAngularVelocity(w.x, w.y, w.z);
        return w.x * axis.x + w.y * axis.y + w.z * axis.z;
    }

    Case testCase;
    testing::ScopedTrace trace{__FILE__, __LINE__, testing::Message() << testCase};
    TYVDynRigidBody* ground;
};
