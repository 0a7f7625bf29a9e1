/*
 * Random mechanisms and a few exactly known ones are simulated, and their speeds or energies are
 * compared with what gravity, springs and motors can account for. RestlessHost draws its bodies,
 * joints and changes from one seeded generator and adds to a running sum whatever energy a change
 * may bring in; its Simulate weighs the motion after each step against that sum. The other tests
 * build a single scene each time and compare it with a formula: the energy stored in a twisted
 * spring, the loss by damping, or the acceleration of a rolling wheel.
 */
#include <gtest/gtest.h>

#include <random>

#include "tests/Host/Scene.h"

namespace {

/// Builds mechanisms of all kinds and changes them while they move: bodies are fixed and let go, joints, springs and
/// motors come and go. It keeps account of the energy that it has put in.
class RestlessHost {
public:
    // Bodies come first because joints pick from them, and the joints must be there before the
    // first change because AddMotor picks one without asking whether there are any. The heights
    // are summed last, when all the bodies exist, as the level from which the fall is measured.
    RestlessHost(unsigned seed, double step) : scene_({.step = step}), step_(step), dice_(seed) {
        scene_.solver->SetCollisionDetectionEnabled(false);
        ground_ = scene_.Box({0.1, 0.1, 0.1}, 1.0, {});
        ground_->SetFixed(true);
        for (int i = 0; i < 4; ++i)
            AddBody();
        for (int i = 0; i < 3; ++i)
            AddJoint();
        for (const TYVDynRigidBody* body : bodies_)
            height_ += body->GetGravityPotentialEnergy();
    }

    void ChangeSomething() {
        // AddJoint stands here twice and so comes up in two of eight draws, twice as often as
        // RemoveJoint, which keeps the mechanisms from falling apart too soon.
        static constexpr void (RestlessHost::*changes[])() = {&RestlessHost::AddJoint,     &RestlessHost::AddJoint,
                                                              &RestlessHost::RemoveJoint,  &RestlessHost::AddSpring,
                                                              &RestlessHost::RemoveSpring, &RestlessHost::AddMotor,
                                                              &RestlessHost::SwitchMotor,  &RestlessHost::FixOrLetGo};
        (this->*changes[Below(std::size(changes))])();
    }

    /// Returns the share of the energy that comes from nowhere.
    double Simulate() {
        // A motor is credited with its full strength at its target speed for the whole step,
        // whether or not it gets there. With 2 rad/s, 100 N m and a step of 0.005 s that is 1 J.
        // This has to be a generous bound, since the result counts anything above it as energy
        // from nowhere.
        for (const TYVDynDofMotorController* motor : motors_) {
            double speed, strength;
            motor->GetTargetAndMaxForce(&speed, &strength);
            if (motor->IsEnabled()) given_ += step_ * std::abs(speed) * strength;
        }
        scene_.solver->Simulate();
        double moving = 0.0, fallen = height_;
        for (const TYVDynRigidBody* body : bodies_) {
            moving += body->GetKineticEnergy();
            fallen -= body->GetGravityPotentialEnergy();
        }
        // Zero means that the motion has used up the whole account, and less than zero that it
        // stays within it. With 3 J given and 4 J from falling the account is 3 + 4 + 1 = 8 J, so
        // 12 J of motion return 0.5. The extra joule keeps the quotient sensible while hardly
        // anything has happened, and bodies that have risen count as zero instead of shrinking the
        // account.
        return moving / (given_ + std::max(fallen, 0.0) + 1.0) - 1.0;
    }

private:
    double Between(double least, double most) { return std::uniform_real_distribution<double>(least, most)(dice_); }
    // The distribution includes both ends, hence n - 1. An n of zero would wrap round to a huge
    // number, so callers need at least one thing to choose from.
    std::size_t Below(std::size_t n) { return std::uniform_int_distribution<std::size_t>(0, n - 1)(dice_); }
    Vector Somewhere(double size) { return {Between(-size, size), Between(-size, size), Between(-size, size)}; }
    TYVDynRigidBody* PickBody() { return bodies_[Below(bodies_.size())]; }
    /// Or the ground.
    TYVDynRigidBody* PickOther(const TYVDynRigidBody* body) {
        // Drawing the same body again yields the ground, so the two ends of a joint or spring
        // always differ.
        TYVDynRigidBody* other = PickBody();
        return other == body ? ground_ : other;
    }

    void AddBody() {
        const Vector half = {Between(0.05, 0.3), Between(0.05, 0.3), Between(0.05, 0.3)};
        // The exponent spreads the masses evenly by ratio, from about 0.22 to 4.5 kg.
        bodies_.push_back(scene_.Box(half, std::exp(Between(-1.5, 1.5)), Somewhere(1.5)));
    }

    void AddJoint() {
        TestFactory& factory = scene_.Factory();
        TYVDynRigidBody *b = PickBody(), *a = PickOther(b);
        const Vector p = scene_.Position(b) + Somewhere(0.4);
        // The cross product makes the second axis perpendicular to the first, as the six-axis and
        // universal joints below use them. Neither has unit length.
        const Vector axis = Somewhere(1.0), across = Cross(axis, Somewhere(1.0));
        // Both helpers hand back the joint in its own type, so that the calls can be nested and
        // the setters of that type remain within reach.
        const auto place = [&](auto* joint) {
            joint->SetAnchorPoint(p.x, p.y, p.z);
            return joint;
        };
        const auto turn = [&](auto* joint) {
            joint->SetAxis(axis.x, axis.y, axis.z);
            return joint;
        };
        TYVDynJoint* joint = nullptr;
        switch (Below(10)) {
            case 0:
                joint = turn(place(factory->CreateHingeJoint(a, b)));
                break;
            case 1:
                joint = turn(place(factory->CreateSliderJoint(a, b)));
                break;
            case 2: {
                auto* cylindrical = turn(place(factory->CreateCylindricalJoint(a, b)));
                cylindrical->SetLowerLimit(-0.3, 0.5);
                cylindrical->SetUpperLimit(0.3, 0.5);
                joint = cylindrical;
                break;
            }
            case 3:
                joint = place(factory->CreatePointToPointJoint(a, b));
                break;
            case 4: {
                auto* planar = place(factory->CreatePlanarJoint(a, b));
                planar->SetNormal(axis.x, axis.y, axis.z);
                joint = planar;
                break;
            }
            case 5: {
                auto* any = place(factory->Create6DoFJoint(a, b));
                any->SetOrientation(axis.x, axis.y, axis.z, across.x, across.y, across.z);
                // Each direction is locked with a chance of one half, so anything from a free pair
                // of bodies to a fully locked one can come out.
                for (int i = 0; i < 6; ++i) {
                    if (Below(2) == 0) any->ConstrainDof(i);
                }
                joint = any;
                break;
            }
            case 6: {
                auto* screw = factory->CreateScrewJoint(a, b);
                screw->SetAxisPoint(p.x, p.y, p.z);
                screw->SetAxisDirection(axis.x, axis.y, axis.z);
                screw->SetPitch(0.3);
                joint = screw;
                break;
            }
            case 7: {
                auto* shoulder = place(factory->CreateConeJoint(a, b));
                shoulder->SetConeAxis(axis.x, axis.y, axis.z);
                shoulder->SetConeAngles(0.8, 0.5);
                joint = shoulder;
                break;
            }
            case 8: {
                auto* cross = place(factory->CreateUniversalJoint(a, b));
                cross->SetFirstAxis(axis.x, axis.y, axis.z);
                cross->SetSecondAxis(across.x, across.y, across.z);
                joint = cross;
                break;
            }
            // Below(10) ends at 9, so this is the tenth kind, as likely as the others. It needs no
            // anchor, because it holds the bodies as they lie.
            default:
                joint = factory->CreateRigidJoint(a, b);
        }
        scene_.solver->AddJoint(scene_.Keep(joint));
        joints_.push_back(joint);
    }
    void RemoveJoint() {
        // The joint stays in joints_ after it has left the solver, so the list never shrinks. A
        // later draw may pick it again, which is why AddMotor asks whether its joint is still in
        // the solver.
        if (!joints_.empty()) scene_.solver->RemoveJoint(joints_[Below(joints_.size())]);
    }

    void AddSpring() {
        TYVDynRigidBody *a = PickBody(), *b = PickOther(a);
        const double stiffness = std::pow(10.0, Between(1.0, 5.0));
        if (Below(2) == 0) {
            TYVDynSpring* spring = scene_.Keep(scene_.Factory()->CreateSpring(a, b));
            const double length = (scene_.Position(a) - scene_.Position(b)).Norm(), stretch = Between(-1.0, 1.0);
            spring->SetStiffness(stiffness);
            // The rest length is chosen so that the spring starts out stretched by exactly this
            // much, or compressed if it is negative. The energy it brings along is then known:
            // 1000 N/m and 0.5 m give 125 J.
            spring->SetRestLength(length - stretch);
            given_ += 0.5 * stiffness * stretch * stretch;
            springs_.push_back(spring);
        } else {
            TYVDynTorsionSpring* spring = scene_.Keep(scene_.Factory()->CreateTorsionSpring(a, b));
            const Vector axis = Somewhere(1.0);
            // Both bodies get the same axis, so the spring starts at angle zero and the whole rest
            // angle counts as twist.
            spring->SetAxisA(0, 0, 0, axis.x, axis.y, axis.z);
            spring->SetAxisB(0, 0, 0, axis.x, axis.y, axis.z);
            const double twist = Between(0.0, 1.5);
            spring->SetStiffness(0.01 * stiffness);
            spring->SetRestAngle(twist);
            // This is half the stiffness times the twist squared, with the factor 0.01 from above
            // worked in: for a drawn stiffness of 1000 and a twist of 1 rad it comes to 5 J.
            given_ += 0.005 * stiffness * twist * twist;
            springs_.push_back(spring);
        }
        scene_.solver->AddSpring(springs_.back());
    }
    void RemoveSpring() {
        // What the spring has brought in stays in given_, because the bodies may already have
        // turned it into motion.
        if (!springs_.empty()) scene_.solver->RemoveSpring(springs_[Below(springs_.size())]);
    }

    void AddMotor() {
        TYVDynJoint* joint = joints_[Below(joints_.size())];
        // A joint without freedom has nothing to drive, and Below could not choose from zero
        // directions. In either case the draw passes without a change.
        if (joint->GetNbDof() == 0 || !joint->IsInSolver()) return;
        TYVDynDofMotorController* motor = scene_.Keep(scene_.Factory()->CreateDofMotorController());
        motor->SetJoint(joint, static_cast<int>(Below(static_cast<std::size_t>(joint->GetNbDof()))));
        motor->SetTargetAndMaxForce(Between(-2.0, 2.0), std::pow(10.0, Between(0.0, 3.0)));
        scene_.solver->AddDofController(motor);
        motors_.push_back(motor);
    }
    void SwitchMotor() {
        if (motors_.empty()) return;
        TYVDynDofMotorController* motor = motors_[Below(motors_.size())];
        motor->SetEnabled(!motor->IsEnabled());
    }

    void FixOrLetGo() {
        TYVDynRigidBody* body = PickBody();
        body->SetFixed(!body->IsFixed());
    }

    Scene scene_;
    double step_;
    std::mt19937 dice_;
    TYVDynRigidBody* ground_;
    std::vector<TYVDynRigidBody*> bodies_;
    std::vector<TYVDynJoint*> joints_;
    std::vector<TYVDynSpringBase*> springs_;
    std::vector<TYVDynDofMotorController*> motors_;
    double given_ = 0.0, height_ = 0.0;  // energies
};

}  // namespace

// Each host gets 20 changes in its 80 steps, the first before it has moved at all. The limit of
// 1.0 lets the motion reach just under twice the energy accounted for.
TEST(RestlessHosts, ThrowNothingAbout) {
    constexpr double most = 1.0;  // long steps do not follow what whirls on stiff springs exactly
    for (const double step : {0.005, 0.02}) {
        for (unsigned seed = 1; seed <= 55; ++seed) {
            RestlessHost host(seed, step);
            for (int i = 0; i < 80; ++i) {
                if (i % 4 == 0) host.ChangeSomething();
                ASSERT_LT(host.Simulate(), most) << "host " << seed << ", step " << i << " of " << step << " s";
            }
        }
    }
}

// A plate without gravity can take its motion only from the spring, so its kinetic energy is
// checked after each step against what the spring held at the start, with 30 percent to spare.
TEST(RestlessHosts, SpringsGiveNoMoreThanTheyHold) {
    const Vector axes[] = {{1, 0, 0}, {0, 1, 0}, {0.3, -0.5, 0.8}}, half = {0.1, 0.2, 0.05};
    for (const double step : {0.005, 0.02}) {
        for (const double stiffness : {5.0, 50.0, 500.0}) {
            for (const Vector& axis : axes) {
                Scene scene({.gravity = {}, .step = step});
                TYVDynRigidBody *ground = scene.Floor(), *plate = scene.Box(half, 1.0, {0.0, 0.0, 5.0});
                TYVDynTorsionSpring* spring = scene.Keep(scene.Factory()->CreateTorsionSpring(ground, plate));
                spring->SetAxisA(0, 0, 0, 0, 0, 1);
                spring->SetAxisB(0, 0, 0, axis.x, axis.y, axis.z);
                spring->SetStiffness(stiffness);
                spring->SetRestAngle(2.5);
                scene.solver->AddSpring(spring);
                // The spring starts at the angle between its two axes. For the x axis that is
                // 1.571 rad, which is 0.929 short of the rest angle 2.5, so with 50 N m it holds
                // 0.5 * 50 * 0.929² = 21.6 J.
                const double angle = std::acos(axis.z / axis.Norm());
                const double held = 0.5 * stiffness * std::pow(2.5 - angle, 2);
                for (int i = 0; i < 200; ++i) {
                    scene.solver->Simulate();
                    ASSERT_LT(plate->GetKineticEnergy(), 1.3 * held)
                        << stiffness << " N m, " << step << " s, step " << i;
                }
            }
        }
    }
}

/// A spring that only turns its bodies leaves alone how they fly, however long the steps in which they tumble.
TEST(RestlessHosts, WhatTumblesOnASpringIsDampedLikeEverythingElse) {
    for (const double step : {0.005, 0.02}) {
        Scene scene({.gravity = {}, .step = step});
        TYVDynRigidBody *ground = scene.Floor(), *plate = scene.Box({0.1, 0.2, 0.05}, 1.0, {0.0, 0.0, 5.0});
        TYVDynTorsionSpring* spring = scene.Keep(scene.Factory()->CreateTorsionSpring(ground, plate));
        spring->SetAxisA(0, 0, 0, 0, 0, 1);
        spring->SetAxisB(0, 0, 0, 0.3, -0.5, 0.8);
        spring->SetStiffness(500.0);
        spring->SetRestAngle(2.5);
        scene.solver->AddSpring(spring);
        plate->SetLinearDamping(0.5);
        scene.SetVelocity(plate, {1.0, 0.0, 0.0});
        scene.Run(1.0);
        // A damping of 0.5 takes half the speed in one second, where a decay by e^-0.5 would leave
        // 0.607. Both steps must come to the same value although the stiff spring makes the plate
        // tumble.
        EXPECT_NEAR(scene.Velocity(plate).x, 0.5, 1e-3) << step << " s";
    }
}

/// A roller carries a heavy lump on its axle down a slope, and turns by a third of a radian in a step. It gets faster
/// by the weight of both, whatever the host changes a little meanwhile, and also after he has stopped it.
TEST(RestlessHosts, LeaveRollersTheirWeight) {
    constexpr double slope = 0.1, g = 9.81, radius = 0.1, wheelMass = 1.0, lumpMass = 10.0, step = 0.02;
    enum Change { eMass, eOrientation, eSpeed, ePart };
    for (const Change change : {eMass, eOrientation, eSpeed, ePart}) {
        // Gravity is tilted instead of the floor, so that downhill is simply x.
        Scene scene({.gravity = {g * std::sin(slope), 0, -g * std::cos(slope)}, .friction = 0.8, .step = step});
        scene.solver->EnableRRMode();
        scene.Floor();
        TYVDynRigidBody *wheel = scene.Cylinder(radius, 0.2, wheelMass, {0, 0, radius}),
                        *lump = scene.Body(nullptr, lumpMass, {0.1, 0.1, 0.1}, {0, 0, radius}),
                        *part = scene.Body(nullptr, 1e-6, {1e-9, 1e-9, 1e-9}, {0, 0, radius});
        // A quarter turn about x lays the wheel's axle along y, the axis of the hinge. Damping of
        // its spin would take away from the speed worked out below.
        wheel->SetOrientationValues(std::sqrt(0.5), std::sqrt(0.5), 0, 0);
        wheel->SetAngularDamping(0.0);
        scene.Hinge(wheel, lump, {0, 0, radius}, {0, 1, 0});
        TYVDynRigidJoint* weld = scene.Keep(scene.Factory()->CreateRigidJoint(lump, part));
        double speeds[2];
        for (double& speed : speeds) {
            for (int i = 0; i < 50; ++i) {
                // The sign alternates, so that the changes of mass and speed cancel over two steps
                // and the weld is added in even steps and removed in odd ones. After 50 steps it
                // is out again.
                const double sign = i % 2 == 0 ? 1.0 : -1.0;
                const Vector v = scene.Velocity(lump);
                double orientation[4];
                wheel->GetOrientation(orientation);
                if (change == eMass) lump->GetInertia()->SetMass(lumpMass * (1.0 + 1e-6 * sign));
                if (change == eOrientation) wheel->SetOrientation(orientation);
                if (change == eSpeed) lump->SetLinearVelocity(v.x * (1.0 + 1e-9 * sign), v.y, v.z);
                if (change == ePart) sign > 0.0 ? scene.solver->AddJoint(weld) : scene.solver->RemoveJoint(weld);
                scene.solver->Simulate();
            }
            speed = scene.Velocity(lump).x;
        }
        // Rolling adds half the wheel's mass to what must be accelerated, since a solid cylinder
        // has the inertia 0.5 m r². That gives 11 * 9.81 * sin(0.1) / 11.5 = 0.937 m/s². Fifty
        // steps of 0.02 s last one second, so the gain in speed between the two rounds is the
        // acceleration itself.
        const double mass = wheelMass + lumpMass, wanted = mass * g * std::sin(slope) / (mass + 0.5 * wheelMass);
        EXPECT_NEAR(speeds[1] - speeds[0], wanted, 0.02 * wanted) << "change " << change;
        // All three bodies are stopped together, so that no joint passes on leftover motion. Ten
        // steps from rest should then give 0.937 * 0.2 = 0.187 m/s.
        for (TYVDynRigidBody* body : {wheel, lump, part}) {
            body->SetLinearVelocity(0, 0, 0);
            body->SetAngularVelocity(0, 0, 0);
        }
        scene.Run(10 * step);
        EXPECT_NEAR(scene.Velocity(lump).x, wanted * 10 * step, 0.01 * wanted * 10 * step) << "stopped, " << change;
    }
}
