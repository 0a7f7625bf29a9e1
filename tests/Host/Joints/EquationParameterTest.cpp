#include <gtest/gtest.h>

#include <algorithm>

#include "tests/Host/Scene.h"

namespace {

/// Slider and hinge of different bodies: the slider goes 0.3 m for each radian, in any unit and from where both stand.
TEST(EquationParameterJoint, TiesASlideToATurn) {
    for (const double metre : {1.0, 1000.0}) {
        for (const double scale : {0.0, 10.0}) {
            Scene scene({.gravity = {0, 0, 0}, .metre = metre, .scaleDistance = scale});
            TYVDynRigidBody* ground = scene.Rod(1.0, {0, 0, 3});
            ground->SetFixed(true);
            TYVDynRigidBody *wheel = scene.Body(nullptr, 1.0, {1, 1, 2}, {0, 0, 0}), *slide = scene.Rod(2.0, {2, 0, 0});
            wheel->SetAngularDamping(0.0);
            TYVDynHingeJoint* hinge = scene.Hinge(ground, wheel, {0, 0, 0}, {0, 0, 1});
            TYVDynSliderJoint* slider =
                scene.Join(scene.Factory()->CreateSliderJoint(ground, slide), {2, 0, 0}, {1, 0, 0});
            auto* equation = scene.Keep(scene.Factory()->CreateEquationParameterJoint(wheel, slide));
            equation->SetCoupledDofs(slider, hinge, 0, 0);
            equation->SetCoefficient(0.3 * metre);
            scene.solver->AddJoint(equation);
            scene.SetVelocity(wheel, {}, {0, 0, 1.0});
            scene.SetVelocity(slide, {0.3, 0, 0});
            scene.Run(1.0);
            EXPECT_NEAR(scene.Position(slide).x, 2.3, 1e-6);
            EXPECT_NEAR(equation->GetCoefficient(), 0.3 * metre, 1e-9);
        }
    }
}

/// A ball turns freely, so none of its turns is a coordinate.
TEST(EquationParameterJoint, TellsWhatItCannotTie) {
    for (const bool isBall : {false, true}) {
        Scene scene({.gravity = {}});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Floor(), *wheel = scene.Rod(1.0, {0, 0, 2}), *slide = scene.Rod(1.0, {2, 0, 2});
        TYVDynJoint* turn = nullptr;
        if (isBall) {
            TYVDynPointToPointJoint* ball = scene.Keep(scene.Factory()->CreatePointToPointJoint(ground, wheel));
            scene.solver->AddJoint(ball);
            turn = ball;
        } else {
            turn = scene.Hinge(ground, wheel, {0, 0, 2}, {0, 0, 1});
        }
        TYVDynSliderJoint* slider = scene.Join(scene.Factory()->CreateSliderJoint(ground, slide), {2, 0, 2}, {1, 0, 0});
        auto* equation = scene.Keep(scene.Factory()->CreateEquationParameterJoint(wheel, slide));
        equation->SetCoupledDofs(turn, slider, 0, 0);
        scene.solver->AddJoint(equation);
        scene.Run(0.01);
        const auto isAboutIt = [](const auto& message) { return message.id == TYVDynMessageID_BAD_INPUT_DOF_INDEX; };
        EXPECT_EQ(std::ranges::any_of(scene.messages.entries, isAboutIt), isBall);
    }
}

}  // namespace
