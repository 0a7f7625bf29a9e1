#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "tests/Host/Scene.h"

// What lies on things that motors lead. In long steps it may lift from them by a hair, and still lies there.

namespace {

struct Carrier : Scene {
    using Scene::Scene;

    /// Moves a part against another one, about or along an axis through an anchor.
    TYVDynPhysicalMotorController* Drive(TYVDynRigidBody* part, TYVDynRigidBody* reference, int motions,
                                         const Vector& anchor, const Vector& axis) {
        TYVDynPhysicalMotorController* motor = Keep(Factory()->CreatePhysicalMotorController());
        const double point[] = {anchor.x, anchor.y, anchor.z}, direction[] = {axis.x, axis.y, axis.z};
        motor->SetReferenceFrame(reference);
        motor->SetControlledPhysical(part, motions, point, direction, reference);
        motor->SetMotorType(TYVDyn_PositionMotor);
        solver->AddPhysicalController(motor);
        return motor;
    }
    static double MeasureSpin(const std::vector<TYVDynRigidBody*>& bodies) {
        double fastest = 0.0;
        for (const TYVDynRigidBody* body : bodies) {
            Vector spin;
            body->GetAngularVelocity(spin.x, spin.y, spin.z);
            fastest = std::max(fastest, spin.Norm());
        }
        return fastest;
    }
};

/// From 0 to 1, smoothly.
double Rise(double x) {
    const double t = std::clamp(x, 0.0, 1.0);
    return t - std::sin(2.0 * std::numbers::pi * t) / (2.0 * std::numbers::pi);
}

/// An arm takes a level tray over an arc, on top of which 60 % of their weight are left to the tins. They touched it by
/// one side of their rims alone, and tipped over that.
TEST(Carried, TinsStandStillOnATrayThatAnArmSwings) {
    constexpr double reach = 1.0, from = -0.8, to = 0.8, time = 1.6, most = 1e4;
    for (const double step : {0.005, 0.01, 1.0 / 60.0, 0.02}) {
        for (const double radius : {0.02, 0.04, 0.06}) {
            SCOPED_TRACE(testing::Message() << "step " << step << ", radius " << radius);
            Carrier scene({.friction = 0.9, .step = step});
            const Vector hand{reach * std::sin(from), 0, reach * std::cos(from)};
            TYVDynRigidBody *base = scene.Rod(1.0, {}), *arm = scene.Rod(5.0, 0.5 * hand),
                            *tray = scene.Box({0.2, 0.2, 0.01}, 1.0, hand);
            base->SetFixed(true);
            scene.Hinge(base, arm, {}, {0, 1, 0});
            scene.Hinge(arm, tray, hand, {0, 1, 0});
            TYVDynPhysicalMotorController *shoulder = scene.Drive(arm, base, eDofType_AllRotation, {}, {0, 1, 0}),
                                          *wrist = scene.Drive(tray, arm, eDofType_AllRotation, hand, {0, 1, 0});
            std::vector<TYVDynRigidBody*> tins;
            for (const double x : {-0.1, 0.05})
                tins.push_back(scene.Cylinder(radius, radius, 0.5, hand + Vector{x, 0.03, 0.01 + radius}));
            double fastest = 0.0;
            for (double t = step; t < time + 0.5; t += step) {
                const double angle = (to - from) * Rise((t - 0.3) / time);
                shoulder->SetTargetAndMaxForce(angle, most);
                wrist->SetTargetAndMaxForce(-angle, most);
                scene.Run(step);
                fastest = std::max(fastest, Carrier::MeasureSpin(tins));
            }
            EXPECT_LT(fastest, 0.1);
        }
    }
}

/// Pallets of welded parts on a cart that speeds up and brakes. One end of them fell for a step, as all contacts there
/// had come loose by some micrometres.
TEST(Carried, PalletsLieStillOnACart) {
    constexpr double most = 1e5;
    for (const double step : {0.01, 1.0 / 60.0, 0.02}) {
        for (const double way : {1.75, 2.0, 2.5}) {
            SCOPED_TRACE(testing::Message() << "step " << step << ", " << way << " m");
            Carrier scene({.step = step});
            scene.solver->EnableRRMode();
            TYVDynRigidBody *ground = scene.Rod(1.0, {}), *cart = scene.Box({0.8, 0.5, 0.05}, 100.0, {});
            ground->SetFixed(true);
            scene.Join(scene.Factory()->CreateSliderJoint(ground, cart), {}, {1, 0, 0});
            TYVDynPhysicalMotorController* motor = scene.Drive(cart, ground, eDofType_AllTranslation, {}, {1, 0, 0});
            std::vector<TYVDynRigidBody*> carried;
            for (const double height : {0.05, 0.17, 0.29}) {
                TYVDynRigidBody* top = scene.Box({0.6, 0.4, 0.01}, 15.0, {0, 0, height + 0.11});
                for (const double side : {-0.35, 0.0, 0.35}) {
                    TYVDynRigidBody* runner = scene.Box({0.6, 0.05, 0.05}, 3.0, {0, side, height + 0.05});
                    scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(top, runner)));
                    scene.Keep(scene.solver->CreateCollisionRule(NoCollisionNoReaction, top, runner));
                }
                carried.push_back(top);
            }
            carried.push_back(scene.Box({0.5, 0.35, 0.3}, 80.0, {0, 0, 0.71}));
            scene.Run(1.0);
            double fastest = 0.0;
            for (double t = step; t < 3.5; t += step) {
                motor->SetTargetAndMaxForce(way * Rise(t / 3.0), most);
                scene.Run(step);
                fastest = std::max(fastest, Carrier::MeasureSpin(carried));
            }
            EXPECT_LT(fastest, 0.05);
        }
    }
}

}  // namespace
