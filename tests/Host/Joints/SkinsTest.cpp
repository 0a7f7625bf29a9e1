/*
 * Holds bodies on curved surfaces by joints that ask a skin object for points and derivatives, and
 * compares the motion with mechanics that can be worked out by hand: a pendulum, a helix, free
 * fall, kept energy and momentum. Scenes place their bodies in metres, whereas joints and skins
 * count in the host's unit, so lengths pass through the scene's metre wherever a test varies it.
 * The joints refer to the skins by pointer, and the tests declare each skin before the scene so
 * that it outlives this. A skin gets its metre before SetSkin; afterwards the joint joins the
 * solver and time runs.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "tests/Host/HostSkin.h"
#include "tests/Host/Scene.h"

namespace {

using std::numbers::pi;

// Holds the centre of `body` on a skin that belongs to `carrier`. The skin's coordinates are those
// of the world at the time of assembly: the tests measure from the world's origin, although the
// carrier stands elsewhere.
struct Bowl : Scene {
    Bowl(const Setup& setup, HostSkin& skin, const Vector& at) : Scene(setup) {
        solver->EnableRRMode();
        skin.metre = GetMetre();
        carrier = Body(nullptr, 3.0, {0.5, 0.5, 0.5}, {0.3, 0.1, -0.2});
        carrier->SetFixed(true);
        // Turned about the origin, the carrier matches the world in neither place nor direction. A
        // mix-up of the two frames would thus show in the positions that the tests check.
        carrier->RotateAroundAxis(0.0, 0.0, 0.0, 0.7, 1.0, 2.0, 3.0);
        carrier->SetAutoSleep(false);
        carrier->SetAngularDamping(0.0);
        body = Body(nullptr, 2.0, {0.01, 0.02, 0.03}, at);
        body->SetAutoSleep(false);
        body->SetAngularDamping(0.0);
        joint = Keep(Factory()->CreatePointSkinJoint(body, carrier));
        // The body was placed in metres but the joint wants the host's unit: 0.5 m becomes 500 at
        // 1000 to the metre.
        const Vector p = GetMetre() * at;
        joint->SetAnchorPoint(p.x, p.y, p.z);
        joint->SetSkin(&skin, nullptr);
        solver->AddJoint(joint);
    }
    TYVDynRigidBody *carrier, *body;
    TYVDynPointSkinJoint* joint;
};

// The same motions in coarser steps and other units. Positions read through Scene are compared in
// metres, while values taken from a joint still have to be divided by `metre`, and forces by
// `kilogram` as well.
const Scene::Setup setups[] = {
    {.step = 0.001},
    {.step = 0.01},
    {.step = 0.01, .metre = 1000.0},
    {.step = 0.01, .metre = 1000.0, .kilogram = 0.001, .scaleDistance = 10.0},
};

/// Through the pole and beside it, where the surface's parameters turn at once.
TEST(PointSkin, ABodyInASphereIsAPendulum) {
    constexpr double radius = 0.5, angle = 0.2;
    for (const Scene::Setup& setup : setups) {
        for (const double speedAcross : {0.0, 1e-3}) {
            SCOPED_TRACE(testing::Message()
                         << "step " << setup.step << ", metre " << setup.metre << ", speed across " << speedAcross);
            HostSphere sphere(radius);
            // The anchor is the body's centre, so the surface's force does not turn the body, and
            // it swings as a mere point would. It starts 0.2 rad from the lowest point, at x = 0.5
            // · sin 0.2 = 0.099.
            Bowl bowl(setup, sphere, {radius * std::sin(angle), 0.0, -radius * std::cos(angle)});
            bowl.SetVelocity(bowl.body, {0.0, speedAcross, 0.0});
            double first = 0.0, last = 0.0;
            // The first passage just starts the clock and counts as number 0, so the counter
            // equals the whole periods between `first` and `last`: 6 within the 10 s. `before`
            // starts positive, like the body's x, so that the start itself is not taken for a
            // passage.
            int nbPassages = -1;
            for (double before = 1.0; bowl.solver->GetTime() < 10.0;) {
                ASSERT_EQ(bowl.solver->Simulate(), TYVDynSolver::done);
                const Vector p = bowl.Position(bowl.body);
                ASSERT_NEAR(p.Norm(), radius, 1e-9);
                if (before < 0.0 && p.x >= 0.0) {
                    // x rises through zero once per period, and the moment is interpolated within
                    // the step. If x goes from −0.003 to 0.001, it lies 0.001 / 0.004, a quarter
                    // of a step, before the present time. The condition above keeps the divisor
                    // positive.
                    last = bowl.solver->GetTime() - setup.step * p.x / (p.x - before);
                    if (++nbPassages == 0) first = last;
                }
                before = p.x;
            }
            // The period of small swings with the first correction for their width: 1.4185 s · (1
            // + 0.04 / 16) = 1.4220 s. Dividing by the number of passages also divides the error
            // of the two interpolated times.
            const double period = 2.0 * pi * std::sqrt(radius / 9.81) * (1.0 + angle * angle / 16.0);
            EXPECT_NEAR((last - first) / nbPassages, period, 2e-4);
        }
    }
}

/// Without gravity it winds evenly around a cylinder, which holds it by the force that the turn needs.
TEST(PointSkin, ABodyOnACylinderRunsAlongAHelix) {
    constexpr double radius = 0.5;
    for (Scene::Setup setup : setups) {
        for (const bool isLoose : {false, true}) {
            setup.gravity = {};
            HostCylinder cylinder(radius);
            Bowl bowl(setup, cylinder, {radius, 0.0, 0.0});
            // Replaces the fixing done by Bowl: a loose carrier is pushed away by the body that it
            // guides.
            bowl.carrier->SetFixed(!isLoose);
            bowl.SetVelocity(bowl.body, {0.0, 2.0, 3.0});
            bowl.joint->SetReactionForceComputed(true);
            // The carrier is still at rest here, so the body's share is the whole angular
            // momentum.
            const Vector spin = bowl.AngularMomentum(bowl.body);
            bowl.Run(2.0);
            double onBody[6], onCarrier[6], relative[6];
            bowl.joint->GetReactionForces(onBody, onCarrier);
            bowl.joint->GetRelativePosition(relative);
            EXPECT_LT(std::abs(relative[0]), 1e-9 * setup.metre);
            if (isLoose) {
                // With a loose carrier the body's path in the world is no longer a helix about a
                // fixed line. The kept sum of both angular momenta therefore takes the place of
                // the checks further down.
                const Vector after = bowl.AngularMomentum(bowl.body) + bowl.AngularMomentum(bowl.carrier);
                EXPECT_LT((after - spin).Norm(), 0.5 * setup.step);
                continue;
            }
            const Vector p = bowl.Position(bowl.body);
            // 2 m/s at a radius of 0.5 m make 4 rad/s, thus 8 rad in 2 s. atan2 reports this as 8
            // − 2π = 1.717, and the remainder takes the whole turn off the difference again.
            EXPECT_NEAR(std::remainder(std::atan2(p.y, p.x) - 8.0, 2.0 * pi), 0.0, 3e-3);
            EXPECT_NEAR(p.z, 6.0, 1e-9);
            // Just the speed around the axis needs a force, m v² / r = 2 · 2² / 0.5 = 16 N; the 3
            // m/s along the axis need none. In host units a force carries the factor metre ·
            // kilogram.
            EXPECT_NEAR(std::hypot(onBody[0], onBody[1], onBody[2]) / (setup.metre * setup.kilogram), 16.0, 0.01);
        }
    }
}

/// Around a cylinder and along it, each by its own parameter, which a motor drives evenly.
TEST(PointSkin, ABodyIsDrivenAlongTheParametersOfTheSurface) {
    constexpr double radius = 0.5, target = 0.3;
    for (const int parameter : {0, 1}) {
        HostCylinder cylinder(radius);
        Bowl bowl({.gravity = {}, .step = 0.001}, cylinder, {radius, 0.0, 0.0});
        TYVDynDofMotorController* motor = bowl.Keep(bowl.Factory()->CreateDofMotorController());
        // The joint's freedoms 3 and 4 are the two parameters of the surface, here angle and
        // height. The target is a rate of the parameter, so 0.3 means 0.3 rad/s, or 0.15 m/s on
        // the surface, for the angle, but 0.3 m/s for the height.
        motor->SetJoint(bowl.joint, 3 + parameter);
        motor->SetTargetAndMaxForce(target, 20.0);
        bowl.solver->AddDofController(motor);
        double values[2], ways[2], rate, acceleration;
        // The first half second gives the motor time to reach its speed. The difference of the two
        // readings leaves out this start, and also the value at which the parameter began: 0.5 ·
        // 0.3 = 0.15 remains, for the joint's value as for the body's way.
        for (const int i : {0, 1}) {
            bowl.Run(0.5);
            bowl.joint->GetDofValues(3 + parameter, values[i], rate, acceleration);
            EXPECT_NEAR(rate, target, 1e-3) << parameter;
            const Vector p = bowl.Position(bowl.body);
            ways[i] = parameter == 0 ? std::atan2(p.y, p.x) : p.z;
        }
        EXPECT_NEAR(values[1] - values[0], 0.5 * target, 1e-3) << parameter;
        EXPECT_NEAR(ways[1] - ways[0], 0.5 * target, 1e-3) << parameter;
    }
}

/// It pushes the body where this stands, and so does not turn it.
TEST(PointSkin, AForceAlongAParameterActsOnTheBody) {
    constexpr double radius = 0.5;
    for (const int parameter : {0, 1}) {
        HostCylinder cylinder(radius);
        Bowl bowl({.gravity = {}, .step = 0.001}, cylinder, {radius, 0.0, 0.0});
        bowl.joint->SetDofActiveForce(3 + parameter, 4.0);
        bowl.Run(0.5);
        // 4 N on 2 kg for 0.5 s give 1 m/s, for either parameter. Along the angle the value thus
        // counts as a force on the body and not as a torque about the axis: 4 N m at 0.5 m would
        // be 8 N and lead to 2 m/s.
        EXPECT_NEAR(bowl.Velocity(bowl.body).Norm(), 1.0, 1e-3) << parameter;
        Vector spin;
        bowl.body->GetAngularVelocity(spin.x, spin.y, spin.z);
        EXPECT_LT(spin.Norm(), 1e-6) << parameter;
    }
}

/// A skin that gives no places lets the body go, like one that is taken away.
TEST(PointSkin, WhatIsNotThereHoldsNothing) {
    // Evaluate leaves its outputs as they were, so the null places are the one sign by which the
    // joint can tell that there is no surface.
    struct Torn : TYVDynUserSkin {
        std::unique_ptr<TYVDynSkinParam> ProjectPoint(const double*) override { return nullptr; }
        void Evaluate(const TYVDynSkinParam&, double*, double*, double*, double*, double*, double*) override {}
        std::unique_ptr<TYVDynSkinParam> GetClosePoint(const TYVDynSkinParam&, double, double,
                                                       VEQCSStopCommand) override {
            return nullptr;
        }
    };
    HostSphere sphere(0.5);
    Torn torn;
    // The casts give both entries one type; a bare nullptr beside &torn would leave the type of
    // the braced list undeduced.
    for (TYVDynUserSkin* skin : {static_cast<TYVDynUserSkin*>(nullptr), static_cast<TYVDynUserSkin*>(&torn)}) {
        // At rest in the lowest point, the body is carried by the sphere and stays. Once the skin
        // is exchanged it falls freely from rest, and reaches 4.9 m/s after half a second.
        Bowl bowl({}, sphere, {0.0, 0.0, -0.5});
        bowl.Run(0.5);
        EXPECT_LT(bowl.Velocity(bowl.body).Norm(), 1e-5);
        bowl.joint->SetSkin(skin, nullptr);
        bowl.Run(0.5);
        EXPECT_NEAR(bowl.Velocity(bowl.body).z, -0.5 * 9.81, 1e-3);
    }
}

/// A blade of a propeller, u around its axis and v away from that: the border is a helix, and the blade twisted there.
class Propeller final : public HostSkin {
public:
    Propeller() {
        vMin = 0.2;
        vMax = 1.0;
    }
    // Looks for the point (v cos u, v sin u, rise · u) nearest to p. For a given u the best v is
    // the part of p along the arm, clamped to the blade, so just u has to be searched. The start
    // is the angle at which the blade passes p's height, which picks the right winding; u is not
    // reduced to one turn, because a turn further the blade is rise · 2π = 3.14 higher.
    std::unique_ptr<TYVDynSkinParam> ProjectPoint(const double p[3]) override {
        double u = p[2] / rise, v = 0.0;
        for (int i = 0; i < 50; ++i) {  // Newton's method for the angle
            const double c = std::cos(u), s = std::sin(u), away = p[0] * c + p[1] * s, across = p[1] * c - p[0] * s;
            v = std::clamp(away, vMin, vMax);
            // While v is free it follows the angle at the rate `across`, which takes across² off
            // the second derivative. At a border v stands still and there is nothing to take off.
            const double ofV = v == away ? across * across : 0.0;
            // The numerator is the part along du of the way from the surface point to p, the
            // divisor half the second derivative of the squared distance. Held at 0.1 or more, the
            // divisor can neither vanish nor send the step towards a maximum. For p = (0.5, 0, 0)
            // the numerator is 0 at once and u stays 0.
            u += (v * across + rise * (p[2] - rise * u)) / std::max(v * away + rise * rise - ofV, 0.1);
        }
        return std::make_unique<Place>(u, v);
    }
    void Evaluate(const TYVDynSkinParam& place, double point[3], double du[3], double dv[3], double duu[3],
                  double duv[3], double dvv[3]) override {
        // The base class turns the profile about the axis. The twist adds a height that is linear
        // in u, so it changes the point and du, but none of the second derivatives. Outputs may be
        // null.
        HostSkin::Evaluate(place, point, du, dv, duu, duv, dvv);
        if (point) point[2] = rise * static_cast<const Place&>(place).u;
        if (du) du[2] = rise;
    }
    // The distance from the axis is v itself, with first derivative 1 and second derivative 0; the
    // height is left to Evaluate.
    Profile GetProfile(double v) const override { return {{v, 1.0, 0.0}, {}}; }
    double Project(double, double) const override { return 0.0; }

private:
    static constexpr double rise = 0.5;
};

/// Beyond its border the surface goes on flat, and carries what slides on.
TEST(PointSkin, WhatSlidesOffATwistedSurfaceKeepsItsSpeed) {
    for (const double along : {0.0, 1.0, -2.0}) {
        Propeller blade;
        Scene scene({.gravity = {}, .step = 0.005});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *axle = scene.Rod(1.0, {}), *bead = scene.Rod(1.0, {0.5, 0, 0});
        axle->SetFixed(true);
        auto* joint = scene.Keep(scene.Factory()->CreatePointSkinJoint(bead, axle));
        joint->SetAnchorPoint(0.5, 0, 0);
        joint->SetSkin(&blade, nullptr);
        scene.solver->AddJoint(joint);
        // At (0.5, 0, 0) the blade has du = (0, 0.5, 0.5) and dv = (1, 0, 0), so this is dv plus
        // `along` times du. Being tangent to the surface, it gives the joint nothing to take away,
        // and the speed read next can serve as the reference.
        scene.SetVelocity(bead, {1.0, 0.5 * along, 0.5 * along});
        const double speed = scene.Velocity(bead).Norm();
        scene.Run(2.0);
        const Vector p = scene.Position(bead);
        // The blade ends at 1.0, so this shows that the bead has gone well past the border.
        // Straight outwards it gets to 0.5 + 2 · 1 = 2.5.
        EXPECT_GT(std::hypot(p.x, p.y), 1.5);
        EXPECT_NEAR(scene.Velocity(bead).Norm(), speed, 1e-4);
    }
}

/// The host may delete the place that it told.
TEST(PointSkin, KeepsItsOwnCopyOfThePlace) {
    HostSphere sphere(0.5);
    Bowl bowl({}, sphere, {0.0, 0.0, -0.5});
    auto place = std::make_unique<HostSkin::Place>(0.3, -1.4);
    bowl.joint->SetSkin(&sphere, place.get());
    EXPECT_NE(bowl.joint->GetSkinParameter(), place.get());
    place.reset();
    bowl.Run(0.1);
    // The original is gone by now, and time has run. The comparison is exact, since the joint has
    // to give back the very v that it was told, not one worked out from the body's position.
    EXPECT_EQ(static_cast<HostSkin::Place*>(bowl.joint->GetSkinParameter())->v, -1.4);
    EXPECT_EQ(bowl.joint->GetSkin(), &sphere);
}

/// A board slides and tilts down from a ball, which pushes it from its centre: energy and the spin about the vertical
/// stay. The plane touches the ball all the way.
TEST(PlaneSkin, ABoardSlidesDownFromABall) {
    constexpr double radius = 1.0, height = 0.1;
    for (const Scene::Setup& setup : setups) {
        SCOPED_TRACE(testing::Message() << "step " << setup.step << ", metre " << setup.metre);
        HostSphere sphere(radius);
        sphere.metre = setup.metre;
        Scene scene(setup);
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ball = scene.Body(nullptr, 1.0, {1, 1, 1}, {}),
                        *board = scene.Body(nullptr, 2.0, {0.3, 0.4, 0.5}, {0.0, 0.05, radius + height});
        ball->SetFixed(true);
        board->SetAutoSleep(false);
        board->SetAngularDamping(0.0);
        TYVDynPlaneSkinTangencyJoint* joint = scene.Keep(scene.Factory()->CreatePlaneSkinTangencyJoint(board, ball));
        // Any point of the plane will do: this one is 0.3 m beside the place where plane and ball
        // touch. Nor does the normal need unit length.
        joint->SetFirstPoint(0.0, 0.3 * setup.metre, radius * setup.metre);
        joint->SetNormal(0.0, 0.0, 2.0);
        joint->SetSkin(&sphere, nullptr);
        scene.solver->AddJoint(joint);
        scene.SetVelocity(board, {0.5, 0.0, 0.0}, {0.0, 0.5, 0.3});
        // The reference is read after one step, so whatever that step does to the given velocities
        // does not count as drift.
        scene.Run(setup.step);
        const double energy = scene.Energy(board), spin = scene.AngularMomentum(board).z;
        double lowest = 1.0;
        for (int i = 0; i < 12; ++i) {
            scene.Run(0.1);
            double r[3][3];
            board->GetRotationMatrix(r);
            const Vector p = scene.Position(board);
            // The third column of r is the board's own z axis in the world, and so the normal of
            // its plane. As long as the plane touches the ball, the centre's distance from the
            // ball's centre along that normal stays 1.0 + 0.1.
            EXPECT_NEAR(r[0][2] * p.x + r[1][2] * p.y + r[2][2] * p.z, radius + height, 1e-9);
            lowest = std::min(lowest, r[2][2]);
            double errors[6];
            joint->GetRelativePosition(errors);
            EXPECT_LT(std::abs(errors[0]) / setup.metre + std::abs(errors[3]), 1e-6);
        }
        // r[2][2] is the cosine of the tilt, so the board must have leaned by more than 60°. The
        // bounds below grow with the step: the energy may drift by 0.1 at 0.001 s and by 1 at 0.01
        // s.
        EXPECT_LT(lowest, 0.5);
        EXPECT_NEAR(scene.Energy(board), energy, 100.0 * setup.step);
        EXPECT_NEAR(scene.AngularMomentum(board).z, spin, 5.0 * setup.step);
    }
}

/// The board touches it with its right face, at x = 1 m.
TYVDynRigidBody* LayOnRoller(Scene& scene, HostCylinder& roller, TYVDynRigidBody* board) {
    TYVDynRigidBody* ground = scene.Body(nullptr, 1.0, {1, 1, 1}, {});
    ground->SetFixed(true);
    board->SetAutoSleep(false);
    board->SetAngularDamping(0.0);
    TYVDynPlaneSkinTangencyJoint* joint = scene.Keep(scene.Factory()->CreatePlaneSkinTangencyJoint(board, ground));
    // The point goes to the joint without a factor, so this helper is for scenes that count in
    // metres. The joint refers to the roller by pointer, so the roller has to outlive the scene.
    joint->SetFirstPoint(1.0, 0.2, 0.0);
    joint->SetNormal(1.0, 0.0, 0.0);
    joint->SetSkin(&roller, nullptr);
    scene.solver->AddJoint(joint);
    return board;
}

/// Whatever the other freedoms make of it: B's slides and its rolling move it alike.
TEST(PlaneSkin, EveryFreedomFollowsItsMotor) {
    for (const Scene::Setup& setup : setups) {
        for (int dof = 0; dof < 5; ++dof) {
            SCOPED_TRACE(testing::Message() << "step " << setup.step << ", metre " << setup.metre << ", dof " << dof);
            HostSphere sphere(0.5);
            Scene scene(setup);
            scene.solver->EnableRRMode();
            sphere.metre = setup.metre;
            TYVDynRigidBody *board = scene.Body(nullptr, 1.0, {0.1, 0.1, 0.1}, {0.2, 0.1, 0.8}),
                            *ball = scene.Body(nullptr, 1.0, {1, 1, 1}, {});
            ball->SetFixed(true);
            auto* joint = scene.Keep(scene.Factory()->CreatePlaneSkinTangencyJoint(board, ball));
            joint->SetFirstPoint(0, 0, 0.5 * setup.metre);
            joint->SetNormal(0, 0, 1);
            joint->SetSkin(&sphere, nullptr);
            scene.solver->AddJoint(joint);
            // Freedoms 1 and 2 are slides and take the host's unit of length: at 1000 to the metre
            // the target is 300 per second. The others are angles and stay at 0.3.
            const double speed = dof == 1 || dof == 2 ? 0.3 * setup.metre : 0.3;
            auto* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
            motor->SetJoint(joint, dof);
            // The factor is that of a torque in host units. For a slide, whose force would need
            // metre · kilogram, the limit is at least as high.
            motor->SetTargetAndMaxForce(speed, 1e3 * setup.metre * setup.metre * setup.kilogram);
            scene.solver->AddDofController(motor);
            double before, value, rate, acceleration;
            // The first 0.1 s lets the motor come up to speed. In the 0.2 s after that an angle
            // has to grow by 0.2 · 0.3 = 0.06.
            scene.Run(0.1);
            joint->GetDofValues(dof, before, rate, acceleration);
            scene.Run(0.2);
            joint->GetDofValues(dof, value, rate, acceleration);
            EXPECT_NEAR(rate, speed, 0.01 * speed);
            EXPECT_NEAR(value - before, 0.2 * speed, 2e-3 * speed);
        }
    }
}

/// A corrugated sheet, with waves along x. The parameters are x and y.
class HostWaves final : public TYVDynUserSkin {
public:
    // The height is −0.3 · cos x, whose derivative is 0.3 · sin x. The amplitude is thus also the
    // greatest slope, found at x = ±π/2.
    static constexpr double steepest = 0.3;

    // The sheet is the same for every y, so just x is searched, from straight below or above p.
    // The root is where the line to p stands upright on the wave, (x − p.x) + above · slope = 0,
    // and the divisor is the derivative of this. High over a trough that turns negative: 5 m up it
    // is about 1 − 5 · 0.3 = −0.5, and the bound of 0.3 keeps the step from going the wrong way.
    std::unique_ptr<TYVDynSkinParam> ProjectPoint(const double p[3]) override {
        double x = p[0];
        for (int i = 0; i < 50; ++i) {  // Newton's method
            const double c = steepest * std::cos(x), slope = steepest * std::sin(x), above = -c - p[2];
            x -= (x - p[0] + above * slope) / std::max(1.0 + slope * slope + above * c, 0.3);
        }
        return std::make_unique<HostSkin::Place>(x, p[1]);
    }
    // The parameters are lengths and the sheet has no border, so a move is a plain addition and
    // the stop command has nothing to decide.
    std::unique_ptr<TYVDynSkinParam> GetClosePoint(const TYVDynSkinParam& start, double du, double dv,
                                                   VEQCSStopCommand) override {
        const auto& from = static_cast<const HostSkin::Place&>(start);
        return std::make_unique<HostSkin::Place>(from.u + du, from.v + dv);
    }
    void Evaluate(const TYVDynSkinParam& place, double point[3], double du[3], double dv[3], double duu[3],
                  double duv[3], double dvv[3]) override {
        const auto& at = static_cast<const HostSkin::Place&>(place);
        const double c = steepest * std::cos(at.u), s = steepest * std::sin(at.u);
        // A null output is one that the caller does not want. The copy relies on x, y and z lying
        // one behind the other in Vector.
        const auto write = [](double* out, const Vector& v) {
            if (out) std::copy_n(&v.x, 3, out);
        };
        write(point, {at.u, at.v, -c});
        write(du, {1, 0, s});
        write(dv, {0, 1, 0});
        write(duu, {0, 0, c});
        write(duv, {});
        write(dvv, {});
    }
};

/// No plane that touches the waves is steeper than they are between a crest and a trough.
TEST(PlaneSkin, ABoardRocksBetweenTheSlopesOfWaves) {
    for (const double step : {0.002, 0.01}) {
        HostWaves waves;
        Scene scene({.gravity = {}, .step = step});
        scene.solver->EnableRRMode();
        const Vector trough = {0.0, 0.0, -HostWaves::steepest};
        TYVDynRigidBody *sea = scene.Rod(1.0, {}), *board = scene.Body(nullptr, 1.0, {0.3, 0.3, 0.3}, trough);
        sea->SetFixed(true);
        auto* joint = scene.Keep(scene.Factory()->CreatePlaneSkinTangencyJoint(board, sea));
        joint->SetFirstPoint(trough.x, trough.y, trough.z);
        joint->SetNormal(0.0, 0.0, 1.0);
        joint->SetSkin(&waves, nullptr);
        scene.solver->AddJoint(joint);
        scene.SetVelocity(board, {}, {0.3, 1.0, 0.2});
        scene.Run(step);
        const double energy = scene.Energy(board);
        double least = 0.0, most = 0.0;
        while (scene.solver->GetTime() < 3.0) {
            scene.Run(step);
            double r[3][3];
            board->GetRotationMatrix(r);
            // The touching plane is level along y, and the board's x axis lies in it. The ratio of
            // that axis's z and x parts is therefore the plane's slope along the waves, even after
            // the board has turned somewhat about its normal. The reading after each step keeps
            // the extremes from being missed.
            least = std::min(least, -r[2][0] / r[0][0]);
            most = std::max(most, -r[2][0] / r[0][0]);
        }
        // At the steepest place the curvature is zero, and beyond it the slope falls off again.
        // The board's tilt has to turn back just there, on both sides.
        EXPECT_NEAR(least, -HostWaves::steepest, 0.02);
        EXPECT_NEAR(most, HostWaves::steepest, 0.02);
        EXPECT_NEAR(scene.Energy(board), energy, 1e-3 * energy);
    }
}

/// Along a roller's axis the place where they touch is anybody's guess.
TEST(PlaneSkin, ABoardRocksOnARoller) {
    for (const double step : {0.001, 0.01}) {
        HostCylinder roller(1.0);
        Scene scene({.gravity = {-9.81, 0.0, 0.0}, .step = step});
        scene.solver->EnableRRMode();
        // Gravity points along −x, towards the roller's axis. The centre lies 0.1 m behind the
        // touching face on that side, so a tilt raises it and the board rocks back instead of
        // toppling.
        TYVDynRigidBody* board = LayOnRoller(scene, roller, scene.Body(nullptr, 2.0, {0.5, 0.5, 0.5}, {0.9, 0.0, 0.0}));
        scene.SetVelocity(board, {0.0, 0.0, 0.4}, {0.0, 0.0, 0.1});
        const double energy = scene.Energy(board);
        for (int i = 0; i < 30; ++i) {
            scene.Run(0.1);
            double r[3][3];
            board->GetRotationMatrix(r);
            const Vector p = scene.Position(board);
            // The first column of r is the normal of the face. A plane that touches the roller
            // contains the direction of its axis, so the normal has no z part, and x and y alone
            // give the distance 1.0 − 0.1.
            EXPECT_NEAR(r[0][0] * p.x + r[1][0] * p.y, 0.9, 1e-9);
            EXPECT_NEAR(r[2][0], 0.0, 1e-9);
            // Neither gravity nor the roller pushes along z, so the 0.4 m/s from the start go on
            // unchanged.
            EXPECT_NEAR(p.z, 0.4 * scene.solver->GetTime(), 1e-3);
        }
        EXPECT_NEAR(scene.Energy(board), energy, 150.0 * step);
    }
}

/// It turns about its normal as well, past where it lies along the roller and across.
TEST(PlaneSkin, ABoardSpinsOnARoller) {
    for (const double step : {0.001, 0.02}) {
        HostCylinder roller(1.0);
        Scene scene({.gravity = {}, .step = step});
        scene.solver->EnableRRMode();
        TYVDynRigidBody* board = LayOnRoller(scene, roller, scene.Body(nullptr, 2.0, {0.5, 0.4, 0.3}, {0.9, 0.1, 0.0}));
        // 5 rad/s about the normal make 10 rad in the 2 s, more than one and a half turns, so the
        // board passes both the positions along the axis and those across it.
        scene.SetVelocity(board, {0.0, 0.3, 0.4}, {5.0, 0.0, 0.3});
        scene.Run(step);
        const double energy = scene.Energy(board);
        scene.Run(2.0);
        EXPECT_NEAR(scene.Energy(board), energy, 1e-5);
    }
}

/// A weight that is a ball outside tumbles on a board: every place of the ball comes to touch it.
TEST(PlaneSkin, ABallTumblesOnABoard) {
    constexpr double radius = 0.5;
    for (const Scene::Setup& setup : setups) {
        for (const Vector& spin : {Vector{3, 1, -1}, Vector{-2, 4, 2}, Vector{1, -3, 5}}) {
            SCOPED_TRACE(testing::Message() << "step " << setup.step << ", metre " << setup.metre << spin.x);
            HostSphere sphere(radius);
            sphere.metre = setup.metre;
            Scene scene(setup);
            scene.solver->EnableRRMode();
            const Vector weight = {0.1, 0.2, -0.1};  // the ball is around the origin
            TYVDynRigidBody *ball = scene.Body(nullptr, 1.0, {0.05, 0.06, 0.08}, weight),
                            *board = scene.Body(nullptr, 1.0, {1, 1, 1}, {0, 0, -1});
            // The plane's body is held here and the skin's body moves, the other way round from
            // the tests above.
            board->SetFixed(true);
            ball->SetAutoSleep(false);
            ball->SetAngularDamping(0.0);
            TYVDynPlaneSkinTangencyJoint* joint =
                scene.Keep(scene.Factory()->CreatePlaneSkinTangencyJoint(board, ball));
            joint->SetFirstPoint(0.0, 0.0, -radius * setup.metre);
            joint->SetNormal(0.0, 0.0, 1.0);
            joint->SetSkin(&sphere, nullptr);
            scene.solver->AddJoint(joint);
            scene.SetVelocity(ball, {}, spin);
            scene.Run(setup.step);
            const double energy = scene.Energy(ball);
            for (int i = 0; i < 20; ++i) {
                scene.Run(0.1);
                double r[3][3];
                ball->GetRotationMatrix(r);
                // −weight, turned by the ball's rotation, leads from the centre of mass to the
                // centre of the sphere. On a level board that centre keeps its height, z = 0: at
                // the start the mass is at −0.1 and this adds 0.1.
                const double toCenter = -(r[2][0] * weight.x + r[2][1] * weight.y + r[2][2] * weight.z);
                ASSERT_NEAR(scene.Position(ball).z + toCenter, 0.0, 1e-6);
                ASSERT_NEAR(scene.Energy(ball), energy, 1e-3);
            }
        }
    }
}

/// A post on a ball, and a ring that slides on the post's line as the ball saw it first; either the ball or the ring is
/// held.
TEST(LineSkin, StandsUprightAndGuidesAThirdBody) {
    for (const Scene::Setup& setup : setups) {
        for (const bool isBallFixed : {true, false}) {
            SCOPED_TRACE(testing::Message() << "step " << setup.step << ", metre " << setup.metre << isBallFixed);
            constexpr double radius = 0.5;
            HostSphere sphere(radius);
            Scene scene(setup);
            scene.solver->EnableRRMode();
            sphere.metre = scene.GetMetre();
            const auto part = [&](const Vector& at) {
                TYVDynRigidBody* body = scene.Body(nullptr, 2.0, {0.1, 0.1, 0.1}, at);
                body->SetAutoSleep(false);
                body->SetLinearDamping(0.0);
                return body;
            };
            TYVDynRigidBody *ball = part({0, 0, 0}), *post = part({0, 0, 0.6}), *ring = part({0, 0, 2});
            (isBallFixed ? ball : ring)->SetFixed(true);
            TYVDynLineSkinAntitangencyJoint* joint =
                scene.Keep(scene.Factory()->CreateLineSkinAntitangencyJoint(post, ball));
            joint->SetFirstPoint(0, 0, radius * scene.GetMetre());
            joint->SetFirstDirection(0, 0, 1);
            joint->SetSkin(&sphere, nullptr);
            // The third body is guided by the line that the ball carries with it, not by the post,
            // which moves away over the sphere.
            joint->SetSkinBody(ring);
            EXPECT_EQ(joint->GetSkinBody(), ring);
            scene.solver->AddJoint(joint);
            scene.SetVelocity(post, {0.5, 0, 0});
            scene.Run(0.5);
            double rotation[3][3];
            post->GetRotationMatrix(rotation);
            const Vector up = {rotation[0][2], rotation[1][2], rotation[2][2]};
            // The post stays perpendicular to the sphere if its centre remains 0.6 from the ball's
            // centre, measured along its own axis. The bound on arm.x shows that it has moved: 0.5
            // m/s for 0.5 s would give 0.25.
            const Vector arm = scene.Position(post) - scene.Position(ball);
            EXPECT_GT(arm.x, 0.2);
            EXPECT_NEAR(arm.x * up.x + arm.y * up.y + arm.z * up.z, 0.6, 1e-5);
            // Whichever of the two is not held falls along the line, which keeps the world's z
            // direction. The ring slides down it, or the ball sinks with the line still running
            // through the held ring, so x and y stay at zero.
            const TYVDynRigidBody* falling = isBallFixed ? ring : ball;
            EXPECT_NEAR(std::hypot(scene.Position(falling).x, scene.Position(falling).y), 0.0, 1e-6);
            EXPECT_LT(scene.Velocity(falling).z, -1.0);
            // The third body is taken away between two runs, with the joint still in the solver,
            // so the steps that follow have to get by without it.
            joint->SetSkinBody(nullptr);
            scene.Run(0.1);
            EXPECT_EQ(joint->GetSkinBody(), nullptr);
        }
    }
}

}  // namespace
