/*
 * Ties one degree of freedom of a joint to one of another joint and measures that the first goes
 * the coefficient times as far as the second. Each scene gets its two joints first and then the
 * equation, which names them by pointer and index. One test varies the unit of length and the
 * distance scale, and one goes through several joint types under both integrators. The last checks
 * the message about an index that a joint does not have.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <vector>

#include "tests/Host/HostCurve.h"
#include "tests/Host/HostSkin.h"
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
            // Damping would slow the wheel, and with it the slide that is tied to it, so that
            // neither would cover its full way in the second.
            wheel->SetAngularDamping(0.0);
            TYVDynHingeJoint* hinge = scene.Hinge(ground, wheel, {0, 0, 0}, {0, 0, 1});
            TYVDynSliderJoint* slider =
                scene.Join(scene.Factory()->CreateSliderJoint(ground, slide), {2, 0, 0}, {1, 0, 0});
            auto* equation = scene.Keep(scene.Factory()->CreateEquationParameterJoint(wheel, slide));
            // The value of the first joint follows that of the second: slide = coefficient * turn.
            // The bodies given to the factory are the ones that these two joints move.
            equation->SetCoupledDofs(slider, hinge, 0, 0);
            // The coefficient is a length per radian and goes in as the host counts lengths, 300
            // where a metre is 1000. The scene's helpers take and give metres, so the 2.3 below
            // holds for both.
            equation->SetCoefficient(0.3 * metre);
            scene.solver->AddJoint(equation);
            // Both speeds already fulfil the equation, 0.3 m/s for 1 rad/s, so nothing has to jerk
            // into place: after one second the slide stands at 2 + 0.3 = 2.3.
            scene.SetVelocity(wheel, {}, {0, 0, 1.0});
            scene.SetVelocity(slide, {0.3, 0, 0});
            scene.Run(1.0);
            EXPECT_NEAR(scene.Position(slide).x, 2.3, 1e-6);
            EXPECT_NEAR(equation->GetCoefficient(), 0.3 * metre, 1e-9);
        }
    }
}

/// Whatever the degree of freedom is: a wheel takes it along by half a radian for each of its own.
TEST(EquationParameterJoint, TiesWhatHasANumber) {
    // The curve and the two skins are shared by all cases and must outlive the scenes: the makers
    // hold them by reference, and the joints get their addresses.
    HostCurve wire;
    wire.along = {1, 0, 0};
    wire.begin = -50.0;
    wire.end = 50.0;
    using Make = std::function<TYVDynJoint*(Scene&, TYVDynRigidBody*, TYVDynRigidBody*)>;
    const Make makeBall = [](Scene& scene, auto* ground, auto* body) {
        auto* joint = scene.Factory()->CreatePointToPointJoint(ground, body);
        joint->SetAnchorPoint(0, 0, 2);
        return joint;
    };
    const Make makeFree = [](Scene& scene, auto* ground, auto* body) {
        return scene.Factory()->Create6DoFJoint(ground, body);
    };
    const Make makeShaft = [](Scene& scene, auto* ground, auto* body) {
        auto* joint = scene.Factory()->CreateConstantVelocityJoint(ground, body);
        joint->SetAnchorPoint(0, 0, 2);
        joint->SetFirstAxisDirection(1, 0, 0);
        joint->SetSecondAxisDirection(1, 0, 0);
        return joint;
    };
    const Make makeBead = [&](Scene& scene, auto* ground, auto* body) {
        auto* joint = scene.Factory()->CreatePointCurveJoint(body, ground);
        joint->SetAnchorPoint(0, 0, 2);
        joint->SetCurve(&wire);
        return joint;
    };
    const Make makeFlatBead = [&](Scene& scene, auto* ground, auto* body) {
        auto* joint = scene.Factory()->CreatePointCurveJoint2D(body, ground);
        joint->SetAnchorPoint(0, 0, 2);
        joint->SetCurve(&wire);
        return joint;
    };
    HostCylinder pipe(0.5);
    HostSphere globe(2.5);
    // The anchor has to lie on the skin: x = 0.5 is that far from the z axis for the cylinder, and
    // for the sphere (1.5, 0, 2) is 2.5 from the origin.
    const auto makeMagnet = [](HostSkin& skin, double x) -> Make {
        return [&skin, x](Scene& scene, auto* ground, auto* body) {
            auto* joint = scene.Factory()->CreatePointSkinJoint(body, ground);
            joint->SetAnchorPoint(x, 0, 2);
            joint->SetSkin(&skin, nullptr);
            return joint;
        };
    };
    const struct {
        const char* name;
        Make make;
        std::vector<int> dofs;
    } cases[] = {{"ball joint", makeBall, {0, 1, 2}},
                 {"6-DoF joint", makeFree, {0, 3, 4, 5}},
                 {"constant-velocity joint", makeShaft, {0, 1}},
                 {"point on a curve", makeBead, {0, 2}},
                 {"point on a curve in the plane", makeFlatBead, {0, 1}},
                 {"point on a cylinder", makeMagnet(pipe, 0.5), {0, 3, 4}},
                 {"point on a sphere", makeMagnet(globe, 1.5), {1, 3, 4}}};
    for (const TYVDynIntegratorType integrator : {TYVDyn_RK4, TYVDyn_DASSL}) {
        for (const auto& [name, make, dofs] : cases) {
            for (const int dof : dofs) {
                SCOPED_TRACE(testing::Message() << name << ", " << dof << ", integrator " << integrator);
                Scene scene({.gravity = {}});
                scene.solver->EnableRRMode();
                scene.solver->SetIntegratorType(integrator);
                wire.start = {0, 0, 2};
                TYVDynRigidBody *ground = scene.Floor(), *wheel = scene.Rod(1.0, {0, 5, 2}),
                                *body = scene.Body(nullptr, 1.0, {1, 1, 1}, {0, 0, 2});
                TYVDynHingeJoint* hinge = scene.Hinge(ground, wheel, {0, 5, 2}, {0, 0, 1});
                TYVDynJoint* joint = scene.Keep(make(scene, ground, body));
                scene.solver->AddJoint(joint);
                // The hinge has a single degree of freedom, number 0, whatever index the case
                // takes for the other joint.
                const auto measure = [&, dof = dof](TYVDynJoint* of) {
                    double value, rate, acceleration;
                    of->GetDofValues(of == hinge ? 0 : dof, value, rate, acceleration);
                    return value;
                };
                // The tied value need not begin at zero, so it is read after a first short run,
                // and only its change from there is compared. The hinge stands still until its
                // motor starts, so its value is the whole turn.
                scene.Run(0.01);
                const double start = measure(joint);
                auto* equation = scene.Keep(scene.Factory()->CreateEquationParameterJoint(body, wheel));
                equation->SetCoupledDofs(joint, hinge, dof, 0);
                equation->SetCoefficient(0.5);
                scene.solver->AddJoint(equation);
                // 2 rad/s for 0.5 s turn the wheel by about 1 rad, and the tied value goes 0.5.
                // The second check compares with the turn as measured, so it can be far narrower
                // than the first, which leaves room for the motor to get up to speed.
                hinge->SetMotor(2.0, 1000.0);
                scene.Run(0.5);
                EXPECT_NEAR(measure(hinge), 1.0, 0.05);
                EXPECT_NEAR(measure(joint) - start, 0.5 * measure(hinge), 1e-4);
            }
        }
    }
}

// An index that the hinge lacks is reported when the solver runs, not only when the equation is
// set up; index 0, which it has, must not bring that message.
TEST(EquationParameterJoint, TellsWhatItCannotTie) {
    for (const int dof : {0, 3}) {  // a hinge has one
        Scene scene({.gravity = {}});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Floor(), *door = scene.Rod(1.0, {0.5, 0, 0}),
                        *slide = scene.Rod(1.0, {2, 0, 2});
        TYVDynHingeJoint* hinge = scene.Hinge(ground, door, {}, {0, 0, 1});
        TYVDynSliderJoint* slider = scene.Join(scene.Factory()->CreateSliderJoint(ground, slide), {2, 0, 2}, {1, 0, 0});
        auto* equation = scene.Keep(scene.Factory()->CreateEquationParameterJoint(door, slide));
        equation->SetCoupledDofs(hinge, slider, dof, 0);
        scene.solver->AddJoint(equation);
        // Drops what building the scene has said, so that only messages of the run count.
        scene.messages.entries.clear();
        scene.Run(0.01);
        const auto isAboutIt = [](const auto& message) { return message.id == TYVDynMessageID_BAD_INPUT_DOF_INDEX; };
        EXPECT_EQ(std::ranges::any_of(scene.messages.entries, isAboutIt), dof == 3);
    }
}

}  // namespace
