#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <string>
#include <vector>

#include "tests/Host/Scene.h"

// Geometric joints keep what they find between two bodies while these move freely otherwise: one table for all kinds,
// and every kind in all the ways in which a host may use it.

namespace {

double Dot(const Vector& a, const Vector& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

/// Something that a body carries along.
struct Carried {
    Carried(const Scene& scene, const TYVDynRigidBody* body, const Vector& at, const Vector& direction)
        : scene_(scene), body_(body) {
        const Vector arm = at - scene.Position(body);
        double r[3][3];
        body->GetRotationMatrix(r);
        for (int i = 0; i < 3; ++i) {
            const Vector axis = {r[0][i], r[1][i], r[2][i]};
            arm_[i] = Dot(arm, axis);
            direction_[i] = Dot(direction, axis);
        }
    }
    Vector Point() const { return scene_.Position(body_) + Turn(arm_); }
    Vector Direction() const { return Turn(direction_); }

private:
    Vector Turn(const double (&v)[3]) const {
        double r[3][3];
        body_->GetRotationMatrix(r);
        const auto row = [&](int i) { return r[i][0] * v[0] + r[i][1] * v[1] + r[i][2] * v[2]; };
        return {row(0), row(1), row(2)};
    }

    const Scene& scene_;
    const TYVDynRigidBody* body_;
    double arm_[3], direction_[3];
};

// The elements of all cases, at the start.
const Vector pointOfA = {0.3, 0.2, 0.1}, pointOfB = {-0.4, 0.5, -0.3};
const Vector directionOfA = {0.6, 0.0, 0.8}, directionOfB = {2.0 / 3.0, -1.0 / 3.0, 2.0 / 3.0};

struct Bodies {
    Scene& scene;
    TYVDynRigidBody *a, *b;
    Carried ofA{scene, a, pointOfA, directionOfA}, ofB{scene, b, pointOfB, directionOfB};
    Carried pointOnB{scene, b, pointOfA, directionOfA};  // of B, where A's is at the start
};

struct Kind {
    std::string name;
    int nbDof;
    std::function<TYVDynJoint*(TYVDynFactory&, const Bodies&)> make;
    /// What the joint keeps.
    std::function<std::vector<double>(const Bodies&)> measure;
    bool hasStop = false;  // and may lose energy there
};

template <class Joint>
void SetPoint(Joint* joint, void (Joint::*set)(double, double, double, TYVDynPhysical*), const Scene& scene,
              const Vector& p) {
    (joint->*set)(scene.GetMetre() * p.x, scene.GetMetre() * p.y, scene.GetMetre() * p.z, nullptr);
}

const std::vector<Kind> kinds = {
    {"a point on a plane", 2 + 3,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePointPlaneCoincidenceJoint(bodies.a, bodies.b);
         SetPoint(joint, &TYVDynPointPlaneCoincidenceJoint::SetFirstPoint, bodies.scene, pointOfA);
         joint->SetPlaneParameters(directionOfB.x, directionOfB.y, directionOfB.z);
         return joint;
     },
     [](const Bodies& bodies) {
         return std::vector{Dot(bodies.ofA.Point() - bodies.pointOnB.Point(), bodies.ofB.Direction())};
     }},
    {"a point on a line", 1 + 3,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePointLineCoincidenceJoint(bodies.a, bodies.b);
         SetPoint(joint, &TYVDynPointLineCoincidenceJoint::SetFirstPoint, bodies.scene, pointOfA);
         joint->SetFirstDirection(directionOfB.x, directionOfB.y, directionOfB.z);
         return joint;
     },
     [](const Bodies& bodies) {
         return std::vector{Cross(bodies.ofA.Point() - bodies.pointOnB.Point(), bodies.ofB.Direction()).Norm()};
     }},
    {"a point on a circle", 1 + 3,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePointCircleCoincidenceJoint(bodies.a, bodies.b);
         SetPoint(joint, &TYVDynPointCircleCoincidenceJoint::SetFirstPoint, bodies.scene, pointOfA);
         joint->SetCircle(bodies.scene.GetMetre() * pointOfB.x, bodies.scene.GetMetre() * pointOfB.y,
                          bodies.scene.GetMetre() * pointOfB.z);
         joint->SetFirstDirection(directionOfB.x, directionOfB.y, directionOfB.z);
         return joint;
     },
     [](const Bodies& bodies) {
         const Vector arm = bodies.ofA.Point() - bodies.ofB.Point();
         return std::vector{arm.Norm(), Dot(arm, bodies.ofB.Direction())};
     }},
    {"a point on a sphere", 2 + 3,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePointSphereCoincidenceJoint(bodies.a, bodies.b);
         SetPoint(joint, &TYVDynPointSphereCoincidenceJoint::SetFirstPoint, bodies.scene, pointOfA);
         joint->SetSphere(bodies.scene.GetMetre() * pointOfB.x, bodies.scene.GetMetre() * pointOfB.y,
                          bodies.scene.GetMetre() * pointOfB.z);
         return joint;
     },
     [](const Bodies& bodies) { return std::vector{(bodies.ofA.Point() - bodies.ofB.Point()).Norm()}; }},
    {"a point on a cone", 1 + 1 + 3,
     [](TYVDynFactory& factory, const Bodies& bodies) {
         auto* joint = factory.CreatePointConeCoincidenceJoint(bodies.a, bodies.b);
         SetPoint(joint, &TYVDynPointConeCoincidenceJoint::SetFirstPoint, bodies.scene, pointOfA);
         joint->SetConeParameters(bodies.scene.GetMetre() * pointOfB.x, bodies.scene.GetMetre() * pointOfB.y,
                                  bodies.scene.GetMetre() * pointOfB.z);
         joint->SetFirstDirection(directionOfB.x, directionOfB.y, directionOfB.z);
         return joint;
     },
     [](const Bodies& bodies) {
         const Vector side = bodies.ofA.Point() - bodies.ofB.Point();
         return std::vector{Dot(side, bodies.ofB.Direction()) / side.Norm()};
     },
     true},
};

struct Setting {
    bool groundIsB = true;  // else A
    bool inLoop = false;
    double metre = 1.0;
    double scaleDistance = 0.0;
};

TEST(GeometricJoint, KeepsItsRelationWhileTheBodiesMove) {
    for (const Kind& kind : kinds) {
        for (const Setting& setting : {Setting{}, Setting{.groundIsB = false}, Setting{.inLoop = true},
                                       Setting{.groundIsB = false, .inLoop = true}, Setting{.metre = 1000.0},
                                       Setting{.groundIsB = false, .metre = 1000.0}, Setting{.scaleDistance = 10.0}}) {
            SCOPED_TRACE(kind.name + (setting.groundIsB ? ", B fixed" : ", A fixed") +
                         (setting.inLoop ? ", in a loop" : "") + ", metre " + std::to_string(setting.metre));
            Scene scene({.step = 2e-3, .metre = setting.metre, .scaleDistance = setting.scaleDistance});
            scene.solver->EnableRRMode();
            scene.solver->SetIntegratorType(TYVDyn_RK4);
            const auto makeBody = [&](double mass, const Vector& at) {
                TYVDynRigidBody* body = scene.Body(nullptr, mass, {0.05 * mass, 0.06 * mass, 0.08 * mass}, at);
                body->SetAutoSleep(false);
                body->SetAngularDamping(0.0);
                return body;
            };
            const Bodies bodies{scene, makeBody(1.0, {0.1, 0.4, 0}), makeBody(2.0, {0, -0.2, 0.3})};
            TYVDynRigidBody* moving = setting.groundIsB ? bodies.a : bodies.b;
            (setting.groundIsB ? bodies.b : bodies.a)->SetFixed(true);
            if (setting.inLoop) {  // the moving body hangs on a rope of two rods, too
                TYVDynRigidBody* ground = scene.Rod(1.0, {0, 0, 2});
                ground->SetFixed(true);
                TYVDynRigidBody* upper = scene.Rod(0.5, {0, 0.5, 1.5});
                const auto link = [&](TYVDynRigidBody* from, TYVDynRigidBody* to, const Vector& at) {
                    auto* ball = scene.Keep(scene.Factory()->CreatePointToPointJoint(from, to));
                    SetPoint(ball, &TYVDynPointToPointJoint::SetAnchorPoint, scene, at);
                    scene.solver->AddJoint(ball);
                };
                link(ground, upper, {0, 0.3, 2});
                link(upper, moving, scene.Position(moving) + Vector{0.2, 0.1, 0.3});
            }
            TYVDynJoint* joint = scene.Keep(kind.make(scene.Factory(), bodies));
            scene.solver->AddJoint(joint);
            EXPECT_EQ(joint->GetNbDof(), kind.nbDof);
            const std::vector<double> kept = kind.measure(bodies);
            const Vector start = scene.Position(moving);
            const double energy = scene.Energy(moving);
            for (int i = 0; i < 20; ++i) {
                scene.Run(0.1);
                const std::vector<double> now = kind.measure(bodies);
                for (std::size_t k = 0; k < kept.size(); ++k)
                    ASSERT_NEAR(now[k], kept[k], 1e-6) << "measure " << k << " after " << scene.solver->GetTime();
                if (!setting.inLoop && !kind.hasStop) {
                    EXPECT_NEAR(scene.Energy(moving), energy, 0.05);
                }
            }
            EXPECT_GT((scene.Position(moving) - start).Norm(), 0.01);
        }
    }
}

}  // namespace
