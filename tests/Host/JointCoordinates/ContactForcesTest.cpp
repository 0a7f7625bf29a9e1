/*
 * Checks contacts that act as springs and dampers against values worked out by hand: depth of
 * sinking, height of bounce, speed lost, creep and friction. Each test builds a ForceScene, gives
 * a pair of bodies a collision model through a rule, runs the solver and compares positions,
 * speeds or energies with the formula. Models take their numbers in the units of the scene, so
 * inputs are scaled by its metre and kilogram, while positions and speeds are read back in metres.
 * Bodies, rule and model have to be in place before the first run, as the expected values count
 * from there.
 */
#include <TYVDynamics/VEQKJExpression.h>
#include <TYVDynamics/VEQKJFactory.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "tests/Host/GroundDetector.h"

// Rules whose model is a force: bodies sink in as far as it takes, as on paper.

namespace {

// A scene with RR mode switched on before any body exists, so that the tests here share that mode
// whether or not their bodies have joints. It makes models from SI numbers and ties them to pairs
// of bodies.
struct ForceScene : Scene {
    explicit ForceScene(const Setup& setup) : Scene(setup), unit(setup.kilogram) { solver->EnableRRMode(); }

    /// N/m and N s/m.
    TYVDynImpactCollisionModel* MakeModel(double stiffness, double damping) {
        TYVDynImpactCollisionModel* model = Keep(Factory()->CreateImpactCollisionModel());
        // N/m is kg/s² and N s/m is kg/s: the length cancels, and only the unit of mass scales
        // them. That holds for a force linear in depth; with another exponent the caller has to
        // correct the stiffness for the length first.
        model->SetStiffness(stiffness * unit);
        model->SetDamping(damping * unit);
        model->SetContactDistance(0.0);  // the damping is there from the beginning
        return model;
    }
    TYVDynCollisionRule* MakeRule(TYVDynRigidBody* a, TYVDynRigidBody* b, TYVDynCollisionModel* model) {
        // The order of the bodies matters to whoever reads forces from the rule: the first is A
        // and the second is B in its output parameters.
        TYVDynCollisionRule* rule = Keep(solver->CreateCollisionRule(CollisionReaction, a, b));
        rule->SetCollisionModel(model);
        return rule;
    }

    // How many mass units of the scene make a kilogram, 1000 where it counts in grams.
    double unit;
};

/// A box of 2 kg on four springs of 10 kN/m, by itself or with a lid, so that it belongs to a mechanism. Friction that
/// grows with the speed lets it creep down a slope.
TEST(ContactForces, HoldABoxAsDeepAsItPressesThemIn) {
    // A fine step, one a hundred times as long, a scene in millimetres and grams, and one with
    // another distance scale: the resting depth must not depend on any of them.
    const Scene::Setup setups[] = {
        {.step = 0.001}, {.step = 0.1}, {.step = 0.02, .metre = 1000.0, .kilogram = 1000.0}, {.scaleDistance = 10.0}};
    for (const Scene::Setup& setup : setups) {
        for (const bool hasLid : {false, true}) {
            for (const double speed : {0.0, 0.1}) {
                SCOPED_TRACE(testing::Message() << "step " << setup.step << ", " << setup.metre << " units a metre"
                                                << (hasLid ? ", with a lid" : "") << ", full friction at " << speed);
                ForceScene scene(setup);
                constexpr double slope = 0.2;
                // The sizes are half extents: with its centre at 0.1 the box just touches the
                // plane through the origin. Turning it about the origin by the slope then lays it
                // flush on the floor, so that its four corners share the load.
                TYVDynRigidBody *floor = scene.Floor(slope), *box = scene.Box({0.2, 0.2, 0.1}, 2.0, {0, 0, 0.1});
                box->RotateAroundAxis(0, 0, 0, slope, 0, 1, 0);
                box->SetAutoSleep(false);
                if (hasLid) {
                    // The lid has no shape and weighs a millionth of a kilogram. It brings in a
                    // joint, yet adds only about 1e-5 N, far below what the checks can tell.
                    TYVDynRigidBody* lid = scene.Body(nullptr, 1e-6, {1e-8, 1e-8, 1e-8}, scene.Position(box));
                    scene.solver->AddJoint(scene.Keep(scene.Factory()->CreateRigidJoint(box, lid)));
                }
                TYVDynImpactCollisionModel* model = scene.MakeModel(1e4, 200.0);
                model->SetDynamicFriction(0.5);
                model->SetFriction(0.5);
                // A speed carries a length, so it scales with the metre, unlike stiffness and
                // damping.
                model->SetDynamicFrictionSpeed(speed * setup.metre);
                TYVDynCollisionRule* rule = scene.MakeRule(floor, box, model);
                VEQKJFactory formulas;
                VEQKJVariable* push = formulas.CreateVariable();
                rule->MapOuputParamValue(O_Fz_FromB_InA, push);
                // Two seconds let the springs settle and the creep become steady. The next run
                // lasts one second, so the distance covered in it equals the speed in m/s.
                scene.Run(2.0);
                const Vector start = scene.Position(box);
                scene.Run(1.0);
                const Vector end = scene.Position(box);
                const double weight = 2.0 * 9.81 * std::cos(slope);
                // The left side is the half height less the distance of the centre from the plane,
                // measured along the normal (sin, 0, cos). The load is 2 · 9.81 · cos 0.2 = 19.23
                // N on 4 · 1e4 N/m, which gives 0.48 mm.
                EXPECT_NEAR(0.1 - end.z * std::cos(slope) - end.x * std::sin(slope), weight / 4e4, 1e-6);
                // Negative because the box, as B, presses down on the floor, as A. A newton is kg
                // m/s², so the expected force scales with both units.
                EXPECT_NEAR(push->GetValue(), -weight * setup.kilogram * setup.metre,
                            1e-3 * setup.kilogram * setup.metre);
                // Where 0.5 t² (3 − 2 t) is the slope's tangent, t = speed / 0.1 m/s.
                EXPECT_NEAR((end - start).Norm(), speed == 0.0 ? 0.0 : 0.04366, 3e-5);
            }
        }
    }
}

/// Falls half a metre onto a spring.
TEST(ContactForces, LetABallBounceAsHighAsItFell) {
    for (const Scene::Setup& setup :
         {Scene::Setup{.step = 0.001}, {.step = 0.001, .metre = 1000.0, .kilogram = 0.001}, {.step = 0.02}}) {
        for (const auto integrator : {TYVDyn_Symplectic_Euler, TYVDyn_RK4, TYVDyn_DASSL}) {
            for (const double exponent : {1.0, 1.5}) {
                for (const bool onRail : {false, true}) {
                    SCOPED_TRACE(testing::Message() << "step " << setup.step << ", exponent " << exponent
                                                    << (onRail ? ", on a rail" : "") << ", integrator " << integrator);
                    ForceScene scene(setup);
                    scene.solver->SetIntegratorType(integrator);
                    TYVDynRigidBody *floor = scene.Floor(), *ball = scene.Ball(0.1, 1.0, {0, 0, 0.6});
                    ball->SetLinearDamping(0.0);
                    // The slider leaves the ball its vertical motion only, so the same bounce is
                    // expected when it is computed as part of a mechanism.
                    if (onRail) scene.Join(scene.Factory()->CreateSliderJoint(floor, ball), {0, 0, 0.6}, {0, 0, 1});
                    // With force = k · depth^e, k contains metre^(1 − e). For e = 1.5 and 1000
                    // units a metre that makes 1e4 / √1000 = 316; for e = 1 the factor is 1.
                    // MakeModel adds the factor for mass.
                    TYVDynImpactCollisionModel* model =
                        scene.MakeModel(1e4 * std::pow(setup.metre, 1.0 - exponent), 0.0);
                    model->SetForceExponent(exponent);
                    scene.MakeRule(floor, ball, model);
                    double lowest = 1.0, highest = 0.0;
                    for (int bounces = 0; scene.solver->GetTime() < 3.0;) {
                        const bool fell = scene.Velocity(ball).z < 0.0;
                        scene.Run(setup.step);
                        // A bounce is a step that begins downwards and ends at rest or upwards.
                        // The height counts only from the first one on, or else the start at 0.6
                        // would pass for a rebound.
                        bounces += fell && scene.Velocity(ball).z >= 0.0;
                        lowest = std::min(lowest, scene.Position(ball).z);
                        if (bounces > 0) highest = std::max(highest, scene.Position(ball).z);
                    }
                    // ½ k d² = m g (0.5 + d), or 1 / 2.5 k d^2.5
                    const double depth = exponent == 1.0 ? 0.03231 : 0.07228;
                    // Positions are seen only at the ends of steps. The ball arrives at about 3.1
                    // m/s and covers some 6 cm in 0.02 s, so the deepest point may fall between
                    // two samples; hence the wide tolerance for long steps.
                    EXPECT_NEAR(0.1 - lowest, depth, setup.step < 0.01 ? 5e-4 : 0.04);
                    EXPECT_GT(highest, 0.59);
                    EXPECT_LT(highest, 0.61) << "it gains nothing";
                }
            }
        }
    }
}

/// As a damped oscillator does in half a swing, however long that is beside a step.
TEST(ContactForces, TakeFromABallWhatTheirDampingTakes) {
    constexpr double speed = 3.0, share = 0.2;  // of the critical damping
    // The speed left after half a damped swing: 3 · exp(−0.2 π / 0.98) = 1.58 m/s. Stiffness does
    // not appear in it, so one value serves the whole table.
    const double left = speed * std::exp(-share * std::numbers::pi / std::sqrt(1.0 - share * share));
    for (const double stiffness : {1e4, 1e6, 1e8}) {
        for (const double step : {0.001, 0.01, 0.02}) {
            for (const auto integrator : {TYVDyn_Symplectic_Euler, TYVDyn_RK4, TYVDyn_DASSL}) {
                ForceScene scene({.gravity = {}, .step = step});
                scene.solver->SetIntegratorType(integrator);
                // The gap is 0.3 m, so at 3 m/s the ball touches after 0.1 s. The 0.2 s that
                // remain are ample for the longest contact, 32 ms at 1e4 N/m; at 1e8 N/m it lasts
                // 0.32 ms, a small part of even the shortest step. Without gravity and damping in
                // flight, the contact alone changes the speed.
                TYVDynRigidBody *floor = scene.Floor(), *ball = scene.Ball(0.1, 1.0, {0, 0, 0.4});
                ball->SetLinearDamping(0.0);
                // Critical damping is 2 √(k m) with m = 1 kg, so it has to grow with the stiffness
                // to keep the share at 0.2: 40 N s/m for 1e4 N/m, 4000 for 1e8.
                scene.MakeRule(floor, ball, scene.MakeModel(stiffness, 2.0 * share * std::sqrt(stiffness)));
                scene.SetVelocity(ball, {0, 0, -speed});
                scene.Run(0.3);
                EXPECT_NEAR(scene.Velocity(ball).z, left, 0.02 * speed)
                    << stiffness << " N/m, step " << step << ", integrator " << integrator;
            }
        }
    }
}

/// A push holds it there without any weight. What is left of its speed is nothing but rounding, and no blow to follow.
TEST(ContactForces, TakeNoLongerWhereABoxHasComeToRest) {
    for (const double gravity : {0.0, 9.81}) {
        ForceScene scene({.gravity = {0, 0, -gravity}, .step = 0.02});
        TYVDynRigidBody *floor = scene.Floor(), *box = scene.Box({0.1, 0.1, 0.1}, 0.1, {0, 0, 0.1});
        // The box is kept from falling asleep, so that the count below is taken from a box that is
        // still being simulated.
        box->SetAutoSleep(false);
        scene.MakeRule(floor, box, scene.MakeModel(1e7, 500.0));
        TYVDynForce* push = scene.Keep(scene.Factory()->CreateForce(box));
        push->SetForce(0, 0, -2.0);
        scene.solver->AddForce(push);
        scene.Run(1.0);
        // Only the third counter matters; the variable others merely takes the rest. The counter
        // is read after a second of settling and again a second later, so the landing is left out.
        // The limit of 150 over 50 steps allows three searches a step.
        unsigned before = 0, after = 0, others = 0;
        scene.solver->GetCounters(others, others, before, others);
        scene.Run(1.0);
        scene.solver->GetCounters(others, others, after, others);
        EXPECT_LE(after - before, 150u) << "looks for contacts in 50 steps, gravity " << gravity;
    }
}

/// It falls askew and rocks from corner to corner, several of them in a step. None gives back more than it has taken.
TEST(ContactForces, LetABoxTumbleWithoutGainingEnergy) {
    for (const auto& [step, stiffness] :
         {std::pair(0.002, 3e4), std::pair(0.01, 3e4), std::pair(0.02, 3e4), std::pair(0.02, 3e7)}) {
        for (const auto integrator : {TYVDyn_Symplectic_Euler, TYVDyn_RK4, TYVDyn_DASSL}) {
            for (const double lean : {0.0, 0.01, 0.3}) {
                for (const bool onSlab : {false, true}) {
                    ForceScene scene({.step = step});
                    scene.solver->SetIntegratorType(integrator);
                    // The slab is 1 m in half height and centred at −1, so its top lies at zero
                    // just like the plane. The box meets the same ground by two kinds of shape.
                    TYVDynRigidBody *floor = onSlab ? scene.Box({3, 3, 1}, 1.0, {0, 0, -1}) : scene.Floor(),
                                    *box = scene.Box({0.2, 0.2, 0.2}, 0.8, {0, 0, 0.5});
                    floor->SetFixed(true);
                    box->SetLinearDamping(0.0);
                    box->SetAngularDamping(0.0);
                    // Turned about its own centre on a skew axis, so that corners land one after
                    // another; a lean of 0 brings it down flat.
                    box->RotateAroundAxis(0, 0, 0.5, lean, 0.3, 1, 0.1);
                    TYVDynImpactCollisionModel* model = scene.MakeModel(stiffness, 0.0);
                    // Neither damping nor friction may take energy out, as that could hide a gain
                    // made elsewhere.
                    model->SetFriction(0.0);
                    model->SetDynamicFriction(0.0);
                    scene.MakeRule(floor, box, model);
                    const double start = scene.Energy(box);
                    double most = start;
                    while (scene.solver->GetTime() < 3.0) {
                        scene.Run(step);
                        // The peak over the run is kept, not the last value, so a gain that is
                        // lost again later still fails the test.
                        most = std::max(most, scene.Energy(box));
                    }
                    EXPECT_LT(most, 1.1 * start)
                        << "step " << step << ", " << stiffness << " N/m, integrator " << integrator << ", leaning by "
                        << lean << (onSlab ? ", on a slab" : "");
                }
            }
        }
    }
}

/// Pressure by the area that a detector of the host tells: 4 × 0.01 m², 1e6 N/m³. The materials rub at 0.5, the model
/// at 0.2.
TEST(ContactForces, CountByTheAreaOfContactAndRubAsTheMaterialsDo) {
    for (const bool usesModel : {false, true}) {
        // The solver is given a pointer to the detector. Declared before the scene, the detector
        // is destroyed after it.
        GroundDetector detector;
        // In square millimetres, as the scene has 1000 units a metre: 1e4 mm² are 0.01 m².
        detector.area = 1e4;
        ForceScene scene({.metre = 1000.0});
        // The ball stands in for the ground as a body only. It lies far below the box, so its own
        // shape never meets it, and the contacts come from the detector.
        detector.ground = scene.Ball(0.1, 1.0, {0, 0, -10});
        detector.ground->SetFixed(true);
        detector.box = scene.Box({0.5, 0.5, 0.5}, 20.0, {0, 0, 0.5});
        detector.box->SetAutoSleep(false);
        scene.solver->AddCollisionDetector(&detector);
        TYVDynAreaCollisionModel* model = scene.Keep(scene.Factory()->CreateAreaCollisionModel());
        model->SetStiffness(1e6 * 1e-6);  // kg s⁻² mm⁻²
        model->SetDamping(1e5 * 1e-6);
        model->SetFriction(0.2);
        scene.MakeRule(detector.ground, detector.box, model)->SetUseModelParameters(usesModel);
        scene.Run(5.0);
        // Four areas of 0.01 m² at 1e6 N/m³ act as 4e4 N/m, and 196.2 N press them in by 4.9 mm.
        EXPECT_NEAR(scene.Position(detector.box).z, 0.5 - 20.0 * 9.81 / 4e4, 1e-6);
        scene.SetVelocity(detector.box, {1, 0, 0});
        scene.Run(0.1);
        // Friction slows the box by µ g for 0.1 s: from 1 m/s to 0.80 with the model's 0.2, to
        // 0.51 with the material's 0.5. The flag on the rule decides which of the two counts.
        EXPECT_NEAR(scene.Velocity(detector.box).x, 1.0 - (usesModel ? 0.2 : 0.5) * 9.81 * 0.1, 0.01);
    }
}

/// A belt runs at 1 m/s under a box of 20 kg, and pushes it by the area in which they touch.
TYVDynAreaCollisionModel* MakeBelt(ForceScene& scene, GroundDetector& detector, double height, double strength,
                                   bool usesModel) {
    const double metre = scene.GetMetre(), velocity[] = {metre, 0, 0};
    detector.area = 1e4;
    detector.ground = scene.Ball(0.1, 1.0, {0, 0, -10});
    detector.ground->SetFixed(true);
    detector.box = scene.Box({0.5, 0.5, 0.5}, 20.0, {0, 0, height});
    scene.solver->AddCollisionDetector(&detector);
    TYVDynMaterial* belt = scene.Keep(scene.Factory()->CreateMaterial(0.0, 0.5));
    belt->SetMotor(velocity, nullptr, nullptr, strength, nullptr, true);
    detector.ground->SetMaterial(belt);
    TYVDynAreaCollisionModel* model = scene.Keep(scene.Factory()->CreateAreaCollisionModel());
    // Stiffness and damping by area contain 1/m², so both are divided by the square of the metre.
    // The friction of the model is left to the caller, who gets the model back for that.
    model->SetStiffness(1e6 / (metre * metre));
    model->SetDamping(1e5 / (metre * metre));
    scene.MakeRule(detector.ground, detector.box, model)->SetUseModelParameters(usesModel);
    return model;
}

// Friction of 0.5 speeds the box up by 4.9 m/s², so it reaches the belt's 1 m/s after about 0.2 s.
// Two seconds leave time for it to ride along steadily and settle at its depth.
TEST(ContactForces, CarryWhatLiesOnABeltWhereTheyCountByArea) {
    GroundDetector detector;
    ForceScene scene({.metre = 1000.0});
    MakeBelt(scene, detector, 0.5, 1e6, false);
    scene.Run(2.0);
    EXPECT_NEAR(scene.Velocity(detector.box).x, 1.0, 1e-3);
    EXPECT_NEAR(scene.Position(detector.box).z, 0.5 - 20.0 * 9.81 / 4e4, 1e-6);
}

/// A belt runs under a box at 1 m/s: a force feels the sliding of the bodies alone.
TEST(ContactForces, DoNotFeelThatASurfaceMoves) {
    for (const bool isForce : {false, true}) {
        ForceScene scene({});
        TYVDynRigidBody *belt = scene.Floor(), *box = scene.Box({0.2, 0.2, 0.1}, 2.0, {0, 0, 0.1});
        TYVDynMaterial* material = scene.Keep(scene.Factory()->CreateMaterial(0.0, 0.5));
        const double velocity[] = {1, 0, 0};
        material->SetMotor(velocity, nullptr, nullptr, 1e3, nullptr, true);
        belt->SetMaterial(material);
        // With stiffness and damping both zero the box is expected to be carried at the belt's
        // speed; with a spring and damper it has to stay where it is.
        scene.MakeRule(belt, box, scene.MakeModel(isForce ? 1e4 : 0.0, isForce ? 200.0 : 0.0));
        scene.Run(2.0);
        EXPECT_NEAR(scene.Velocity(box).x, isForce ? 0.0 : 1.0, 1e-3);
    }
}

/// A belt with a strong motor pulls a box along by no more than its friction of 0.3.
TEST(ContactForces, LetABeltPullByTheLoad) {
    GroundDetector detector;
    ForceScene scene({.metre = 1000.0});
    // The box starts at its resting depth, so its full weight presses from the first step and
    // friction acts at once. After 0.2 s it moves at 0.3 · 9.81 · 0.2 = 0.59 m/s, still slower
    // than the belt, so friction is what limits it.
    MakeBelt(scene, detector, 0.5 - 20.0 * 9.81 / 4e4, 1e9, true)->SetFriction(0.3);
    scene.Run(0.2);
    EXPECT_NEAR(scene.Velocity(detector.box).x, 0.3 * 9.81 * 0.2, 0.01);
}

/// A pad reaches 1 mm into a wheel of 0.1 kg m², whose axle does not let it give way: 100 N press there, and 30 N rub.
TEST(ContactForces, BrakeAWheelThatCannotGiveWay) {
    for (const TYVDynIntegratorType type : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        for (const double step : {0.002, 0.01}) {
            ForceScene scene({.gravity = {}, .step = step});
            scene.solver->SetIntegratorType(type);
            // Two radii of 0.1 at a distance of 0.199 overlap by 1 mm. The post is far from both
            // and only carries the hinge.
            TYVDynRigidBody *post = scene.Ball(0.1, 1.0, {0, 0, -10}), *pad = scene.Ball(0.1, 1.0, {0.199, 0, 0}),
                            *wheel = scene.Body(scene.Factory()->CreateSphere(0.1), 1.0, {0.1, 0.1, 0.1}, {});
            post->SetFixed(true);
            pad->SetFixed(true);
            wheel->SetAngularDamping(0.0);
            TYVDynImpactCollisionModel* model = scene.MakeModel(1e5, 0.0);
            model->SetFriction(0.3);
            model->SetDynamicFriction(0.3);
            scene.MakeRule(wheel, pad, model);
            scene.Hinge(post, wheel, {}, {0, 0, 1});
            scene.SetVelocity(wheel, {}, {0, 0, 10});
            scene.Run(0.1);
            Vector spin;
            wheel->GetAngularVelocity(spin.x, spin.y, spin.z);
            // 30 N at a radius of 0.1 m make 3 N m, which slow 0.1 kg m² by 30 rad/s². In 0.1 s
            // the spin drops from 10 to 7 rad/s, whatever the step.
            EXPECT_NEAR(spin.z, 7.0, 0.05) << "integrator " << type << ", step " << step;
        }
    }
}

}  // namespace
