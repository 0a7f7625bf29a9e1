#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "tests/Host/Scene.h"

// Drums that turn keep what is in them, and long steps cost no more than many short ones.

namespace {

/// Staves between two ends, around the y axis, turned by a motor.
struct Drum {
    static constexpr double radius = 0.26, half = 0.18, thick = 0.01;

    Drum(const Scene::Setup& setup, double speed) : scene(setup), step(setup.step) {
        constexpr int nbStaves = 24;
        TYVDynCompound* shape = scene.Factory()->CreateCompound(nbStaves + 2);
        const auto add = [&](const Vector& size, const Vector& at, double angle) {
            const double place[] = {at.x, at.y, at.z}, turn[] = {0, -std::sin(0.5 * angle), 0, std::cos(0.5 * angle)};
            shape->AddPart(scene.Keep(scene.Factory()->CreateBox(size.x, size.y, size.z)), place, turn, nullptr);
        };
        for (int i = 0; i < nbStaves; ++i) {
            const double angle = 2.0 * std::numbers::pi * i / nbStaves, r = radius + thick;
            add({thick, half, 1.02 * radius * std::tan(std::numbers::pi / nbStaves)},
                {r * std::cos(angle), 0, r * std::sin(angle)}, angle);
        }
        for (const double side : {-1.0, 1.0})
            add({radius, thick, radius}, {0, side * (half + thick), 0}, 0.0);
        TYVDynRigidBody *shell = scene.Body(shape, 8.0, {0.3, 0.5, 0.3}, {}),
                        *frame = scene.Body(nullptr, 1.0, {1, 1, 1}, {});
        frame->SetFixed(true);
        scene.Hinge(frame, shell, {}, {0, 1, 0})->SetMotor(speed, 100.0);
    }
    void Add(TYVDynRigidBody* body) {
        body->SetAutoSleep(false);
        contents.push_back(body);
    }
    /// Four strings of three balls.
    void AddStrings() {
        for (int i = 0; i < 12; ++i) {
            TYVDynRigidBody* former = i % 3 == 0 ? nullptr : contents.back();
            const Vector at = {0.06 * (i % 3) - 0.06, 0.06 * (i / 3) - 0.09, -0.1};
            Add(scene.Ball(0.025, 0.08, at));
            if (!former) continue;
            TYVDynPointToPointJoint* joint =
                scene.Keep(scene.Factory()->CreatePointToPointJoint(former, contents.back()));
            joint->SetAnchorPoint(at.x - 0.03, at.y, at.z);
            scene.solver->AddJoint(joint);
        }
    }
    /// For each step, over so many.
    double CountTrials(int nbSteps) {
        unsigned jacobians, residuals, before, after, withContacts;
        scene.solver->GetCounters(jacobians, residuals, before, withContacts);
        scene.Run(nbSteps * step);
        scene.solver->GetCounters(jacobians, residuals, after, withContacts);
        return static_cast<double>(after - before) / nbSteps;
    }
    int CountLost() const {
        return static_cast<int>(std::ranges::count_if(contents, [this](const TYVDynRigidBody* body) {
            const Vector p = scene.Position(body);
            return !(std::hypot(p.x, p.z) < radius + thick && std::abs(p.y) < half + thick);
        }));
    }

    Scene scene;
    double step;
    std::vector<TYVDynRigidBody*> contents;
};

/// They lie on its wall by many times their weight, each hanging on the one before.
TEST(Drums, KeepWhatTheyPressToTheirWall) {
    for (const double step : {0.001, 0.005, 0.02}) {
        for (const double restitution : {0.0, 0.05, 0.2}) {
            Drum drum({.friction = 0.4, .restitution = restitution, .step = step}, 26.0);
            drum.AddStrings();
            drum.scene.Run(1.5);
            EXPECT_EQ(drum.CountLost(), 0) << "step " << step << ", restitution " << restitution;
        }
    }
}

/// What tumbles in them sinks into what it meets no deeper than whatever falls in such a step.
TEST(Drums, TakeTheirStepsInFewTrials) {
    Drum drum({.friction = 0.4, .restitution = 0.2, .step = 0.02}, std::numbers::pi);
    for (int i = 0; i < 40; ++i)
        drum.Add(
            drum.scene.Ball(0.025, 0.1, {0.06 * (i % 5) - 0.12, 0.06 * (i / 5 % 4) - 0.09, 0.06 * (i / 20) - 0.1}));
    drum.scene.Run(0.5);
    EXPECT_LE(drum.CountTrials(100), 4.0);
    EXPECT_EQ(drum.CountLost(), 0);
}

/// What lies on the wall goes round with it, however far that turns in a step.
TEST(Drums, TakeTheirStepsInFewTrialsWhileTheySpin) {
    Drum drum({.friction = 0.4, .step = 0.02}, 26.0);
    drum.AddStrings();
    drum.scene.Run(1.0);
    EXPECT_LE(drum.CountTrials(50), 6.0);
    EXPECT_EQ(drum.CountLost(), 0);
}

}  // namespace
