/*
 * Checks the single degrees of freedom of joints: their values, and the motors, springs, loads and
 * stops that act on them. Nearly all scenes are weightless and hold lumps of mass 1 with the same
 * moment about any axis, so the expected angles and speeds follow from short formulas. A test
 * joins the bodies, turns or pushes them, attaches what acts on the joint, runs the solver and
 * compares angles, spin or total energy. Bodies are turned before motors and springs are attached
 * where the start pose matters. Several tests go through poses where two of three turning axes
 * coincide.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "Joint/Springs/VEQDynSpringBase.h"
#include "tests/Host/HostCurve.h"
#include "tests/Host/HostSkin.h"
#include "tests/Host/Scene.h"

// Joints with several degrees of freedom: what acts on one of them acts along it as it stands, wherever the others are.

namespace {

// With equal moments a tumbling body has no gyroscopic torque, so its angular acceleration is the
// torque divided by 0.1 in whatever direction it acts.
constexpr double moment = 0.1;  // of all bodies, about any axis

double Dot(const Vector& a, const Vector& b) {
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

struct Weightless : Scene {
    explicit Weightless(double step = 0.001, double scale = 0.0)
        : Scene({.gravity = {}, .step = step, .scaleDistance = scale}) {}

    // Without damping or sleep, a change in a lump's energy comes from the joint, the spring or
    // the integration alone.
    TYVDynRigidBody* Lump(const Vector& at) {
        TYVDynRigidBody* body = Body(nullptr, 1.0, {moment, moment, moment}, at);
        body->SetAutoSleep(false);
        body->SetLinearDamping(0.0);
        body->SetAngularDamping(0.0);
        return body;
    }
    // Locks whichever of the six freedoms are not listed in free and adds the joint to the solver,
    // so callers must not add it again. The turns are numbers 3 to 5.
    TYVDyn6DoFJoint* Turns(TYVDynRigidBody* a, TYVDynRigidBody* b, std::initializer_list<int> free) {
        TYVDyn6DoFJoint* joint = Keep(Factory()->Create6DoFJoint(a, b));
        joint->SetAnchorPoint(0, 0, 0);
        joint->SetOrientation(1, 0, 0, 0, 1, 0);
        for (int i = 0; i < 6; ++i) {
            if (std::ranges::find(free, i) == free.end()) joint->ConstrainDof(i);
        }
        solver->AddJoint(joint);
        return joint;
    }
};

/// Two free turns of a 6-DoF joint, and the axis of the second one while the first stands at 0.
struct Pair {
    int first, second;
    Vector axis, next;
};
// The entries hold the pairs x-y, y-z and x-z, with the axis nearer to the first body in front.
// Both axes are unit vectors at right angles, which the formula in TurnSecond relies on.
constexpr Pair pairs[] = {{3, 4, {1, 0, 0}, {0, 1, 0}}, {4, 5, {0, 1, 0}, {0, 0, 1}}, {3, 5, {1, 0, 0}, {0, 0, 1}}};

// Turns the body by 1.4 rad about the first axis, lets act drive or push the second turn, and then
// expects the whole spin to lie along the second axis as the first turn has carried it.
template <class Act>
void TurnSecond(const Pair& pair, double seconds, double expected, Act act) {
    constexpr double before = 1.4;
    Weightless scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody *ground = scene.Floor(), *body = scene.Lump({});
    TYVDyn6DoFJoint* joint = scene.Turns(ground, body, {pair.first, pair.second});
    body->RotateAroundAxis(0, 0, 0, before, pair.axis.x, pair.axis.y, pair.axis.z);
    act(scene, *joint);
    scene.Run(seconds);
    Vector spin, axis;
    body->GetAngularVelocity(spin.x, spin.y, spin.z);
    const Vector& n = pair.next;
    // This turns n about an axis at right angles to it. For x and y it gives (0, 0.17, 0.985), so
    // a joint that still used the y axis itself would show only 0.17 of the expected spin here.
    axis = std::cos(before) * n + std::sin(before) * Cross(pair.axis, n);
    EXPECT_NEAR(Dot(spin, axis), expected, 0.003) << pair.first << pair.second;
    // The part along the axis and the full length are both compared with the same value, which
    // leaves no room for spin in another direction.
    EXPECT_NEAR(spin.Norm(), expected, 0.003) << pair.first << pair.second;
}

TEST(Turns, AreDrivenAboutTheAxisThatTheFormerOneHasTurned) {
    for (const Pair& pair : pairs) {
        TurnSecond(pair, 0.1, 0.3, [&](Scene& scene, TYVDynJoint& joint) {
            TYVDynDofMotorController* motor = scene.Keep(scene.Factory()->CreateDofMotorController());
            motor->SetJoint(&joint, pair.second);
            motor->SetTargetAndMaxForce(0.3, 100.0);
            scene.solver->AddDofController(motor);
        });
        TurnSecond(pair, 0.2, 0.1, [&](Scene&, TYVDynJoint& joint) {
            joint.EnableActiveForces();
            // A torque of 0.5 * moment gives 0.5 rad/s per second, and thus 0.1 rad/s after 0.2 s.
            joint.SetDofActiveForce(pair.second, 0.5 * moment);
            EXPECT_NEAR(joint.GetDofActiveForce(pair.second), 0.5 * moment, 1e-12);
        });
    }
}

// Three free turns are those of three hinges in a row: of a 6-DoF joint about x, y and z, of a ball joint about z, y
// and x.

constexpr bool kinds[] = {false, true};  // whether it is a ball joint

// A lump on the floor's body with three free turns, as either kind of joint, so that one test body
// serves both. Elsewhere axis 0, 1 or 2 means x, y or z for either kind, and GetDof translates it.
struct FreeTurns : Weightless {
    explicit FreeTurns(bool isBall, double step = 0.005, bool isInJointCoordinates = true)
        : Weightless(step), isBall(isBall) {
        if (isInJointCoordinates) solver->EnableRRMode();
        TYVDynRigidBody* ground = Floor();
        body = Lump({});
        if (isBall) {
            joint = Keep(Factory()->CreatePointToPointJoint(ground, body));
            solver->AddJoint(joint);
        } else {
            joint = Turns(ground, body, {3, 4, 5});
        }
    }

    // The ball joint numbers its turns from 0, the 6-DoF joint places them after its three shifts.
    int GetDof(int axis) const { return isBall ? axis : 3 + axis; }
    double GetTurn(int axis) const {
        double value, rate, acceleration;
        joint->GetDofValues(GetDof(axis), value, rate, acceleration);
        return value;
    }
    // Takes the three hinge angles and builds the pose from turns about the fixed axes. It adds to
    // the present pose, so it expects a body that has not been turned yet.
    void Place(const Vector& angles) {
        const double turns[] = {angles.x, angles.y, angles.z};
        for (const int i : {0, 1, 2}) {
            // Turns about fixed axes have to start with the hinge nearest to the body: x, y, z for
            // the ball joint and z, y, x for the other. In the reverse order the angles would not
            // be those of the hinges.
            const int axis = isBall ? i : 2 - i;
            body->RotateAroundAxis(0, 0, 0, turns[axis], axis == 0, axis == 1, axis == 2);
            // The joint is told after each part, so that it sees a single angle change at a time.
            joint->UpdateDofValues();
        }
    }
    // Adds a position motor that holds the turn at 0 until the caller gives it another target. For
    // a pose away from 0 the target must be set before the next step, or the motor pulls the body
    // back.
    TYVDynDofMotorController* Lead(int axis) {
        TYVDynDofMotorController* motor = Keep(Factory()->CreateDofMotorController());
        motor->SetJoint(joint, GetDof(axis));
        motor->SetMotorType(TYVDyn_PositionMotor);
        motor->SetTargetAndMaxForce(0.0, 1000.0);
        solver->AddDofController(motor);
        return motor;
    }
    void Load(const Vector& torque) {
        TYVDynForce* force = Keep(Factory()->CreateForce(body));
        force->SetTorque(torque.x, torque.y, torque.z, nullptr);
        solver->AddForce(force);
    }
    void Pull(int axis, double stiffness, double damping, double rest) {
        TYVDynDofSpring* spring = Keep(Factory()->CreateDofSpring(joint, GetDof(axis)));
        spring->SetStiffness(stiffness);
        spring->SetDamping(damping);
        spring->SetRestDof(rest);
        solver->AddSpring(spring);
    }
    // The direction of the hinge as it stands now; for the two hinges further from the ground it
    // changes with the angles before them.
    Vector GetAxis(int axis) const {
        double origin[3], direction[3];
        joint->GetDofInfo(GetDof(axis), origin, direction, nullptr);
        return {direction[0], direction[1], direction[2]};
    }
    Vector GetSpin() const {
        Vector spin;
        body->GetAngularVelocity(spin.x, spin.y, spin.z);
        return spin;
    }

    const bool isBall;
    TYVDynRigidBody* body;
    TYVDynJoint* joint;
};

TEST(FreeTurns, AreToldAndPushedAsThoseOfHinges) {
    // The last pose has its middle turn at -1.3, near a right angle, where the outer and the inner
    // axis are almost parallel: the size of their dot product is sin(1.3) = 0.96.
    const Vector poses[] = {{0.3, 0.4, -0.5}, {-0.6, 0.0, 1.4}, {2.5, -1.3, 1.0}};
    for (const bool isBall : kinds) {
        for (const Vector& pose : poses) {
            const double wanted[] = {pose.x, pose.y, pose.z};
            for (const int axis : {0, 1, 2}) {
                SCOPED_TRACE(testing::Message()
                             << (isBall ? "ball joint, " : "6-DoF joint, ") << axis << ", " << pose.x);
                FreeTurns scene(isBall, 0.001);
                scene.Place(pose);
                EXPECT_NEAR(scene.GetTurn(axis), wanted[axis], 1e-9);
                double origin[3], direction[3];
                scene.joint->GetDofInfo(scene.GetDof(axis), origin, direction, nullptr);
                // To turn a little more about the hinge changes its own angle alone.
                scene.body->RotateAroundAxis(0, 0, 0, 0.01, direction[0], direction[1], direction[2]);
                scene.joint->UpdateDofValues();
                for (const int other : {0, 1, 2})
                    EXPECT_NEAR(scene.GetTurn(other), wanted[other] + (other == axis ? 0.01 : 0.0), 1e-3) << other;
                scene.joint->EnableActiveForces();
                scene.joint->SetDofActiveForce(scene.GetDof(axis), 1.0);
                scene.Run(0.01);
                // The spin gained in 0.01 s gives back the torque, which must be the unit vector
                // of the hinge itself. The direction read before the small turn still holds, as a
                // turn about an axis leaves that axis in place.
                const Vector torque = moment / 0.01 * scene.GetSpin();
                EXPECT_LT((torque - Vector{direction[0], direction[1], direction[2]}).Norm(), 0.02);
            }
        }
    }
}

/// Where the middle turn is a right angle, the two others are the same.
TEST(FreeTurns, AreLedPastARightAngleWhileMotorsHoldTheOthers) {
    constexpr double seconds = 2.0, step = 0.005;
    for (const bool isBall : kinds) {
        // The 500 degrees are more than a whole turn, so the value has to be counted on past it.
        // The -150 degrees take the middle turn through the right angle.
        for (const auto& [axis, degrees] : {std::pair(0, 500.0), {1, -150.0}, {2, 100.0}}) {
            SCOPED_TRACE(testing::Message() << (isBall ? "ball joint, " : "6-DoF joint, ") << axis);
            FreeTurns scene(isBall, step);
            TYVDynDofMotorController* motors[] = {scene.Lead(0), scene.Lead(1), scene.Lead(2)};
            // The target grows for two seconds and then stands for half a second, in which the
            // body has to come to rest. At 500 degrees it moves by 0.022 rad a step, so a motor
            // that lagged a step behind would fail the check of 0.01.
            for (double time = step; time < seconds + 0.5; time += step) {
                const double wanted = Degrees(degrees) * std::min(time / seconds, 1.0);
                motors[axis]->SetTargetAndMaxForce(wanted, 1000.0);
                scene.Run(step);
                for (const int i : {0, 1, 2})
                    ASSERT_NEAR(scene.GetTurn(i), i == axis ? wanted : 0.0, 0.01) << i << ", " << time;
            }
            EXPECT_LT(scene.GetSpin().Norm(), 0.01);
        }
    }
}

/// The hinge that is fixed to the ground turns the body against a spring, whatever the angle between it and the others.
TEST(FreeTurns, SwingOnSpringsNextToARightAngle) {
    constexpr double stiffness = 10.0, swing = 0.3;
    for (const bool isBall : kinds) {
        for (const double middle : {0.0, 1.0, 1.45}) {
            FreeTurns scene(isBall, 0.001);
            // The hinge next to the ground is z for the ball joint and x for the other.
            const int outer = isBall ? 2 : 0;
            scene.Place({isBall ? 0.0 : swing, middle, isBall ? swing : 0.0});
            scene.Lead(1)->SetTargetAndMaxForce(middle, 1000.0);
            // The innermost turn is held at 0, so just the outer one is left to the spring.
            scene.Lead(2 - outer);
            TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(scene.joint, scene.GetDof(outer)));
            spring->SetStiffness(stiffness);
            scene.solver->AddSpring(spring);
            // This is pi * sqrt(0.1 / 10) = 0.314 s. The moment is the same about any axis, so the
            // middle angle must not change the time, and the body is then at the other end of its
            // swing.
            scene.Run(std::numbers::pi * std::sqrt(moment / stiffness));  // half a period
            EXPECT_NEAR(scene.GetTurn(outer), -swing, 0.01) << isBall << ", " << middle;
        }
    }
}

/// Each spring is stretched by what the load does about its own hinge. Where the body begins, two of these are the
/// same.
TEST(FreeTurns, RestOnSpringsBesideARightAngle) {
    constexpr double stiffness = 15.0;
    // The middle turn rests at exactly -90 degrees, where the outer and the inner hinge share one
    // line.
    constexpr Vector load{0.5, 1.5, -1.0}, rest{-1.2, -std::numbers::pi / 2.0, 2.5};
    const double rests[] = {rest.x, rest.y, rest.z};
    for (const bool isBall : kinds) {
        for (const bool isInJointCoordinates : {false, true}) {
            for (const double step : {0.001, 0.01}) {
                FreeTurns scene(isBall, step, isInJointCoordinates);
                scene.Place(rest);
                scene.Load(load);
                for (const int axis : {0, 1, 2})
                    scene.Pull(axis, stiffness, 1.5, rests[axis]);
                scene.Run(4.0);
                EXPECT_LT(scene.GetSpin().Norm(), 1e-3) << isBall << isInJointCoordinates << step;
                for (const int axis : {0, 1, 2}) {
                    // At rest a hinge carries the part of the load that lies along its own axis,
                    // taken where the axis has ended up. The load is 1.87 N m long, so no stretch
                    // can exceed 1.87 / 15 = 0.125 rad.
                    const double stretch = Dot(load, scene.GetAxis(axis)) / stiffness;
                    EXPECT_NEAR(scene.GetTurn(axis) - rests[axis], stretch, 1e-3) << axis;
                }
            }
        }
    }
}

/// Springs let the two others turn where the right angle is passed, and a motor does not get stuck there.
TEST(FreeTurns, AreLedPastARightAngleWhileSpringsHoldTheOthers) {
    // The motor takes the middle turn from -0.9 to -0.9 - 0.7 * 1.7 = -2.09, and passes the right
    // angle at -1.57 after about 0.96 s.
    constexpr double stiffness = 15.0, speed = -0.7, seconds = 1.7;
    constexpr Vector load{0.5, 1.5, -1.0}, rest{-1.2, -0.9, 2.5};
    for (const bool isBall : kinds) {
        for (const double step : {0.001, 0.005, 0.02}) {
            FreeTurns scene(isBall, step);
            scene.Place(rest);
            scene.Load(load);
            scene.Pull(0, stiffness, 1.5, rest.x);
            scene.Pull(2, stiffness, 1.5, rest.z);
            TYVDynDofMotorController* motor = scene.Lead(1);
            motor->SetMotorType(TYVDyn_VelocityMotor);
            motor->SetTargetAndMaxForce(speed, 100.0);
            scene.Run(seconds);
            // A target speed of 0 makes the motor a brake. The springs then get three seconds to
            // settle before their stretch is compared with the load.
            motor->SetTargetAndMaxForce(0.0, 100.0);
            scene.Run(3.0);
            EXPECT_LT(scene.GetSpin().Norm(), 1e-3) << isBall << ", " << step;
            EXPECT_NEAR(scene.GetTurn(0) - rest.x, Dot(load, scene.GetAxis(0)) / stiffness, 1e-3);
            // The motor controls speed and not place, so one and a half steps of travel are
            // allowed: 0.021 rad for the longest step.
            EXPECT_NEAR(scene.GetTurn(1), rest.y + speed * seconds, 1.5 * step * std::abs(speed));
            EXPECT_NEAR(scene.GetTurn(2) - rest.z, Dot(load, scene.GetAxis(2)) / stiffness, 1e-3);
        }
    }
}

TEST(FreeTurns, AreHeldStillAtARightAngle) {
    for (const bool isBall : kinds) {
        for (const double middle : {-std::numbers::pi / 2.0, std::numbers::pi / 2.0}) {
            // The load of 1.87 N m is below both limits, but 3 leaves little to spare. Two motors
            // act about the same line in this pose and must not use up their strength against each
            // other.
            for (const double strength : {100.0, 3.0}) {
                FreeTurns scene(isBall);
                const double wanted[] = {-1.2, middle, 2.5};
                scene.Place({wanted[0], wanted[1], wanted[2]});
                scene.Load({0.5, 1.5, -1.0});
                for (const int axis : {0, 1, 2})
                    scene.Lead(axis)->SetTargetAndMaxForce(wanted[axis], strength);
                scene.Run(2.0);
                EXPECT_LT(scene.GetSpin().Norm(), 1e-3) << isBall << ", " << middle << ", " << strength;
                for (const int axis : {0, 1, 2})
                    EXPECT_NEAR(scene.GetTurn(axis), wanted[axis], 1e-2) << axis;
            }
        }
    }
}

/// However far a body turns in a step of the host. The spring winds up by ten radians.
TEST(FreeTurns, WindUpSpringsThatAreFollowed) {
    constexpr double farthest = 10.0, frequency = 4.0;
    for (const bool isBall : kinds) {
        for (const double step : {0.01, 0.1}) {
            FreeTurns scene(isBall, step);
            scene.solver->SetIntegratorType(TYVDyn_DASSL);
            // A stiffness of 0.1 * 4 * 4 = 1.6 makes the body swing at 4 rad/s. Started at 40
            // rad/s, its angle is then 10 * sin(4 * t).
            scene.Pull(0, moment * frequency * frequency, 0.0, 0.0);
            scene.SetVelocity(scene.body, {}, {farthest * frequency, 0, 0});
            for (int i = 1; i <= 10; ++i) {
                scene.Run(0.1);
                // In the first 0.1 s the body turns by 10 * sin(0.4) = 3.9 rad. That is more than
                // half a turn within a single long step, so the pose at its end doesn't tell which
                // way it went.
                EXPECT_NEAR(scene.GetTurn(0), farthest * std::sin(0.1 * i * frequency), 0.01) << isBall << ", " << step;
            }
        }
    }
}

/// Two lumps fly and turn about each other, pulled back by a spring on one turn.
TEST(Turns, KeepTheEnergyOfTheirSprings) {
    constexpr double stiffness = 5.0, rest = 0.2;
    // Runs one scene for one joint and one of its freedoms. The function join must create the
    // joint, add it to the solver and return it; the type of what it returns may differ from kind
    // to kind.
    const auto check = [](const char* kind, int dof, auto join) {
        Weightless scene(0.0005);
        TYVDynRigidBody *a = scene.Lump({-0.3, -0.1, 0.2}), *b = scene.Lump({0.2, 0.1, 0.3});
        TYVDynJoint* joint = join(scene, a, b);
        scene.SetVelocity(b, {}, {0, 0.8, 0});
        TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(joint, dof));
        spring->SetStiffness(stiffness);
        spring->SetRestDof(rest);
        scene.solver->AddSpring(spring);
        // The start velocities don't fit the joint: b spins about y while its centre stands still,
        // so its point at the origin would move away from a's. The first step settles that and
        // changes the energy, and thus the count begins after it.
        scene.Run(0.0005);
        const auto measure = [&] {
            double value, rate, acceleration;
            // The values are brought up to date with the poses first, or the stored energy could
            // belong to an earlier moment than the speeds.
            joint->UpdateDofValues();
            joint->GetDofValues(dof, value, rate, acceleration);
            return scene.Energy(a) + scene.Energy(b) + 0.5 * stiffness * (value - rest) * (value - rest);
        };
        const double begin = measure();
        for (int i = 0; i < 30; ++i) {
            scene.Run(0.1);
            ASSERT_NEAR(measure(), begin, 0.05 * begin) << kind << ", turn " << dof << ", after " << 0.1 * (i + 1);
        }
    };
    for (const int turn : {3, 4}) {
        // With two free turns number 5 is locked, with three it is free as well. The spring is put
        // on 3 and 4 in both.
        check("two turns", turn, [](Weightless& scene, auto* a, auto* b) { return scene.Turns(a, b, {3, 4}); });
        check("three turns", turn, [](Weightless& scene, auto* a, auto* b) { return scene.Turns(a, b, {3, 4, 5}); });
    }
    for (const int turn : {0, 1, 2}) {
        check("ball", turn, [](Weightless& scene, auto* a, auto* b) {
            TYVDynPointToPointJoint* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(a, b));
            joint->SetAnchorPoint(0, 0, 0);
            scene.solver->AddJoint(joint);
            return joint;
        });
    }
    // The first freedom of a bead is its way along the wire.
    HostCurve wire;
    // The curve is a straight line, long enough that the bead doesn't reach an end. It is handed
    // over by address and outlives the scenes that check builds.
    wire.along = {1, 0.2, 0};
    wire.begin = -10.0;
    wire.end = 10.0;
    for (const int turn : {1, 2, 3}) {
        check("bead", turn, [&](Weightless& scene, auto* a, auto* b) {
            TYVDynPointCurveJoint* joint = scene.Keep(scene.Factory()->CreatePointCurveJoint(a, b));
            joint->SetAnchorPoint(0, 0, 0);
            joint->SetCurve(&wire);
            scene.solver->AddJoint(joint);
            return joint;
        });
    }
    // Its inner joints are placed anew every now and then.
    for (const int turn : {1, 2, 4}) {
        check("on a ball", turn, [&](Weightless& scene, auto* a, auto* b) {
            scene.solver->EnableRRMode();
            auto* joint = scene.Keep(scene.Factory()->CreatePointSphereCoincidenceJoint(a, b));
            joint->SetFirstPoint(0.1, 0.1, -0.2);
            joint->SetSphere(0.4, 0.3, 0.2);
            scene.solver->AddJoint(joint);
            return joint;
        });
    }
}

/// A torsion spring that turns the body's x axis to an angle in the plane of x and y.
void Twist(Scene& scene, TYVDynRigidBody* ground, TYVDynRigidBody* body, double stiffness, double rest) {
    TYVDynTorsionSpring* spring = scene.Keep(scene.Factory()->CreateTorsionSpring(ground, body));
    // Both frames are the same, so a body that has not been turned stands at an angle of 0. The
    // spring is then wound by rest from the start, which the energy sums of the callers count on.
    spring->SetAxisFrameA(0, 0, 0, 1, 0, 0, 0, 1, 0);
    spring->SetAxisFrameB(0, 0, 0, 1, 0, 0, 0, 1, 0);
    spring->SetStiffness(stiffness);
    spring->SetRestAngle(rest);
    scene.solver->AddSpring(spring);
}

/// Nothing damps it, so after many turns there is as much as at first.
TEST(Turns, LoseNothingToTorsionSpringsOnWhichTheyTumble) {
    constexpr double rest = 0.4;
    for (const bool isBetweenAxes : {false, true}) {
        for (const double stiffness : {5.0, 50.0}) {
            for (const double step : {0.005, 0.02}) {
                // The first spin is 22 rad/s in size, which is 0.44 rad in a step of 0.02.
                for (const Vector& spin : {Vector{5, -8, 20}, {12, 9, -7}}) {
                    Weightless scene(step);
                    TYVDynRigidBody *ground = scene.Floor(), *body = scene.Lump({});
                    scene.solver->AddJoint(scene.Keep(scene.Factory()->CreatePointToPointJoint(ground, body)));
                    TYVDynTorsionSpring* spring = scene.Keep(scene.Factory()->CreateTorsionSpring(ground, body));
                    if (isBetweenAxes) {
                        spring->SetAxisA(0, 0, 0, 1, 0, 0);
                        // The second axis starts about 0.1 rad away from the first one, since two
                        // parallel axes have no single common normal to turn about.
                        spring->SetAxisB(0, 0, 0, 1, 0.1, 0);
                    } else {
                        spring->SetAxisFrameA(0, 0, 0, 1, 0, 0, 0, 1, 0);
                        spring->SetAxisFrameB(0, 0, 0, 1, 0, 0, 0, 1, 0);
                    }
                    spring->SetStiffness(stiffness);
                    spring->SetRestAngle(rest);
                    scene.solver->AddSpring(spring);
                    scene.SetVelocity(body, {}, spin);
                    const auto measure = [&] {
                        return scene.Energy(body) + spring->GetTYVDynSpringBaseImpl().MeasureElasticEnergy();
                    };
                    const double energy = measure();
                    scene.Run(3.0);
                    // The sum is compared in both directions, so losses count as much as gains.
                    // The 7 percent leave room for the longest step with the stiffest spring.
                    EXPECT_NEAR(measure(), energy, 0.07 * energy)
                        << isBetweenAxes << ", " << stiffness << " N m, " << step << " s";
                }
            }
        }
    }
}

/// Where a body tumbles, one part of its turn after the other may be any angle for a moment.
TEST(Turns, GainNothingFromSpringsHoweverTheBodyTumbles) {
    constexpr double rest = 0.2;
    struct {
        double step, stiffness;
        // The fastest spin, (60, 60, 60), is 104 rad/s and covers about 2.1 rad in a step of 0.02.
        Vector spin;
    } const cases[] = {{0.001, 5.0, {50, 0.1, -0.2}}, {0.002, 500.0, {60, 60, 60}}, {0.005, 500.0, {31, 29, -37}},
                       {0.02, 50.0, {3, -45, 20}},    {0.02, 500.0, {60, 60, 60}},  {0.02, 500.0, {30, -30, 5}}};
    for (const auto& [step, stiffness, spin] : cases) {
        for (int turn = 0; turn < 7; ++turn) {
            // Numbers 0 to 2 are the turns of a ball joint and 3 to 5 those of the 6-DoF joint.
            // Number 6 stands for a torsion spring around a ball joint, for which no freedom is
            // chosen.
            const bool isTorsion = turn == 6, isBall = turn < 3 || isTorsion;
            Weightless scene(step);
            TYVDynRigidBody *ground = scene.Floor(), *body = scene.Lump({});
            TYVDynJoint* joint = nullptr;
            if (isBall) {
                joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(ground, body));
                scene.solver->AddJoint(joint);
            } else {
                joint = scene.Turns(ground, body, {3, 4, 5});
            }
            if (isTorsion) {
                Twist(scene, ground, body, stiffness, rest);
            } else {
                TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(joint, turn));
                spring->SetStiffness(stiffness);
                spring->SetRestDof(rest);
                scene.solver->AddSpring(spring);
            }
            scene.SetVelocity(body, {}, spin);
            // What is stored is never negative, so the body alone can't have more than this total.
            // For (60, 60, 60) and 500 N m it is 540 + 10 = 550 J.
            const double energy = scene.Energy(body) + 0.5 * stiffness * rest * rest;
            for (int i = 0; i < 60; ++i) {
                scene.solver->Simulate();
                // Only the upper side is checked, after each single step, so that a short burst of
                // energy is noticed too. Losses are allowed.
                ASSERT_LT(scene.Energy(body), 1.1 * energy) << (isTorsion ? "torsion spring, "
                                                                : isBall  ? "ball, "
                                                                          : "6-DoF joint, ")
                                                            << turn << ", " << step << " s, " << stiffness << " N m";
            }
        }
    }
}

/// A wheel winds up the torsion spring on its shaft until nothing is left of its speed, and is turned back as fast.
TEST(Turns, WindUpTorsionSprings) {
    constexpr double rest = 0.2;
    for (const auto& [stiffness, speed] : {std::pair(0.5, 30.0), {50.0, 30.0}}) {
        for (const double step : {0.001, 0.01}) {
            SCOPED_TRACE(testing::Message() << stiffness << " N m, step " << step);
            Weightless scene(step);
            TYVDynRigidBody *ground = scene.Floor(), *wheel = scene.Lump({});
            TYVDynHingeJoint* hinge = scene.Hinge(ground, wheel, {}, {0, 0, 1});
            Twist(scene, ground, wheel, stiffness, rest);
            scene.SetVelocity(wheel, {}, {0, 0, speed});
            // The energy 0.5 * k * rest^2 + 0.5 * I * speed^2 is all in the spring at the end of
            // the swing. For 0.5 N m that gives sqrt(0.04 + 180) = 13.4 rad, more than two turns,
            // and for 50 N m 1.36 rad.
            const double swing = std::sqrt(rest * rest + moment * speed * speed / stiffness),
                         period = 2 * std::numbers::pi * std::sqrt(moment / stiffness);
            for (int i = 0; i < 5; ++i) {
                // The maximum starts anew in each of the five periods, so a swing that fades or
                // grows with time shows up.
                double farthest = 0.0;
                while (scene.solver->GetTime() < (i + 1) * period) {
                    scene.Run(step);
                    double angle = 0.0;
                    hinge->ComputeAngle(angle);
                    farthest = std::max(farthest, angle - rest);
                }
                EXPECT_NEAR(farthest, swing, 0.05 * swing) << i;
            }
        }
    }
}

/// A load and a damper on a turn know nothing of where a spring there would rest, also where it fades.
TEST(Turns, AreLoadedAndDampedWhereverTheirSpringRests) {
    constexpr double step = 1e-4;
    // A tilt about y is the middle turn of the ball joint. Two of the three lie beyond the right
    // angle at 1.57, close to a half turn.
    for (const double tilt : {1.0, 2.8, 3.0}) {
        for (const bool isDamper : {false, true}) {
            const auto turn = [&](double rest) {
                Weightless scene(step);
                TYVDynRigidBody *ground = scene.Floor(), *body = scene.Lump({});
                auto* joint = scene.Keep(scene.Factory()->CreatePointToPointJoint(ground, body));
                scene.solver->AddJoint(joint);
                body->RotateAroundAxis(0, 0, 0, tilt, 0, 1, 0);
                TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(joint, 0));
                // No stiffness is set, so the rest angle must have no say in what the damper or
                // the actuator does.
                spring->SetRestDof(rest);
                isDamper ? spring->SetDamping(1.0) : spring->SetActuator(1.0);
                scene.solver->AddSpring(spring);
                scene.SetVelocity(body, {}, {1, 1, 1});
                scene.Run(step);
                Vector spin;
                body->GetAngularVelocity(spin.x, spin.y, spin.z);
                double onA[6], onB[6];
                spring->GetForces(onA, onB);
                // The change of spin in one step, times 0.1 / 0.0001 = 1000, is the torque that
                // acted. It has to agree with the torque that the spring reports for the second
                // body.
                const Vector change = spin - Vector{1, 1, 1}, told = {onB[3], onB[4], onB[5]};
                EXPECT_LT((moment / step * change - told).Norm(), 0.02 * told.Norm()) << tilt << ", " << isDamper;
                return change;
            };
            const Vector change = turn(0.0);
            // The same scene with another rest angle must give the same change of spin.
            EXPECT_LT((turn(3.0) - change).Norm(), 1e-3 * change.Norm()) << tilt << ", " << isDamper;
        }
    }
}

/// In a chain of joints that all turn about one point.
TEST(Turns, AreLoadedAboutAPointThatSlides) {
    constexpr double torque = 0.2, seconds = 0.3;
    Weightless scene(0.01);
    scene.solver->EnableRRMode();
    TYVDynRigidBody *ground = scene.Lump({0, 0, -1}), *body = scene.Lump({0.3, 0, 0});
    // The first body is a lump made fast, with its centre away from the point of the joint.
    ground->SetFixed(true);
    auto* joint = scene.Keep(scene.Factory()->CreatePointLineCoincidenceJoint(ground, body));
    joint->SetFirstPoint(0, 0, 0);
    joint->SetFirstDirection(1, 0.2, 0.1);
    scene.solver->AddJoint(joint);
    TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(joint, 0));
    spring->SetActuator(torque);
    scene.solver->AddSpring(spring);
    scene.Run(seconds);
    Vector spin;
    body->GetAngularVelocity(spin.x, spin.y, spin.z);
    // The spin is 0.2 * 0.3 / 0.1 = 0.6 rad/s, backwards about x as this joint counts its turn.
    // The body's centre lies on the x axis, so that turn doesn't move it and no part of the torque
    // is spent on its mass.
    EXPECT_LT((spin - Vector{-torque * seconds / moment, 0, 0}).Norm(), 1e-6);
}

/// A host places a lid beyond half a turn; its hinge has not been there before.
TEST(Turns, AreWhereTheirStopsAllowThemToBe) {
    struct {
        double lower, upper, angle;
    } const cases[] = {{0.0, 3.8, 3.5}, {-4.0, 1.0, -3.6}, {0.0, 3.8, 2.0}, {-3.2, 3.2, -3.1}};
    for (const auto& [lower, upper, angle] : cases) {
        Weightless scene;
        TYVDynRigidBody *ground = scene.Floor(), *lid = scene.Lump({});
        TYVDynHingeJoint* hinge = scene.Hinge(ground, lid, {}, {0, 0, 1});
        // The stops are set before the first step. With the wrong angle the hinge would be outside
        // of them and be driven back, away from where the host has put the lid.
        hinge->SetLowerLimit(lower, 0.0);
        hinge->SetUpperLimit(upper, 0.0);
        lid->RotateAroundAxis(0, 0, 0, angle, 0, 0, 1);
        scene.Run(0.3);
        double value = 0.0;
        hinge->ComputeAngle(value);
        EXPECT_NEAR(value, angle, 1e-3) << lower << " to " << upper;
    }
}

/// A point that slides on a plane, far from both bodies, and turns freely.
TEST(Slides, KeepTheEnergyOfTheirSpringsInAChainOfJoints) {
    constexpr double stiffness = 50.0, rest = 0.2;
    Weightless scene(0.0005);
    scene.solver->EnableRRMode();
    TYVDynRigidBody *a = scene.Lump({}), *b = scene.Lump({0.5, 0.2, 0.1});
    TYVDynPointPlaneCoincidenceJoint* joint = scene.Keep(scene.Factory()->CreatePointPlaneCoincidenceJoint(a, b));
    joint->SetFirstPoint(0.3, 0.1, -0.2);
    joint->SetPlaneParameters(1, 2, -1);
    scene.solver->AddJoint(joint);
    TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(joint, 0));
    spring->SetStiffness(stiffness);
    spring->SetRestDof(rest);
    scene.solver->AddSpring(spring);
    // The bodies start at rest with the joint's value at 0, so the total is what the spring holds:
    // 0.5 * 50 * 0.2 * 0.2 = 1 J.
    const double begin = 0.5 * stiffness * rest * rest;
    double least = begin;
    for (int i = 0; i < 30; ++i) {
        scene.Run(0.1);
        double value, rate, acceleration;
        joint->GetDofValues(0, value, rate, acceleration);
        const double stored = 0.5 * stiffness * (value - rest) * (value - rest);
        least = std::min(least, stored);
        ASSERT_NEAR(scene.Energy(a) + scene.Energy(b) + stored, begin, 0.02 * begin) << 0.1 * (i + 1);
    }
    // A spring that did nothing would keep the energy as well. So at some check it must have given
    // more than 70 percent of it to the bodies.
    EXPECT_LT(least, 0.3 * begin);
}

/// A spring stores half its stiffness times the square of how far the joint's value is from rest, and gives it back:
/// also where that value is the parameter of a curve or a surface, or a place on a sphere whose poles are passed, and
/// where the turn is held, so that the spring does nothing.
TEST(Springs, GiveBackWhatTheyStoreAlongAnyDegreeOfFreedom) {
    // The curve and the sphere stand outside the loops because the joints get their addresses. A
    // closed curve lets the point run past pi and come in again at -pi.
    HostCurve wire;
    wire.start = {-0.5, 0, 0};
    wire.cosine = {0.5, 0, 0};
    wire.sine = {0, 0.3, 0.1};
    wire.begin = -std::numbers::pi;
    wire.end = std::numbers::pi;
    wire.closed = true;
    HostSphere globe(0.5);
    HostSphere::Place place(0.0, 0.9);
    using Make = std::function<TYVDynJoint*(Weightless&, TYVDynRigidBody*, TYVDynRigidBody*)>;
    const struct {
        const char* name;
        std::vector<int> dofs;
        Make make;
    } cases[] = {{"point on a wire",
                  {0},
                  [&](Weightless& scene, auto* a, auto* b) {
                      auto* joint = scene.Factory()->CreatePointCurveJoint(a, b);
                      joint->SetAnchorPoint(0, 0, 0);
                      joint->SetCurve(&wire);
                      return joint;
                  }},
                 {"point on a globe",
                  {3, 4},
                  [&](Weightless& scene, auto* a, auto* b) {
                      auto* joint = scene.Factory()->CreatePointSkinJoint(a, b);
                      // This is the point of a sphere of radius 0.5 for the numbers 0 and 0.9 that
                      // place holds: (0.311, 0, 0.392).
                      joint->SetAnchorPoint(0.5 * std::cos(0.9), 0, 0.5 * std::sin(0.9));
                      joint->SetSkin(&globe, &place);
                      return joint;
                  }},
                 {"plane on a globe",
                  {0, 1, 2, 3, 4},
                  [&](Weightless& scene, auto* a, auto* b) {
                      auto* joint = scene.Factory()->CreatePlaneSkinTangencyJoint(a, b);
                      joint->SetFirstPoint(0.5, 0, 0);
                      joint->SetNormal(1, 0, 0);
                      joint->SetSkin(&globe, nullptr);
                      return joint;
                  }},
                 {"point at a distance",
                  {0, 1},
                  [](Weightless& scene, auto* a, auto* b) {
                      auto* joint = scene.Factory()->CreatePointSphereCoincidenceJoint(a, b);
                      joint->SetFirstPoint(0.3, 0.2, 0.1);
                      joint->SetSphere(-0.4, 0.5, -0.3);
                      return joint;
                  }},
                 {"two turns", {3, 4, 5}, [](Weightless& scene, auto* a, auto* b) {
                      auto* joint = scene.Factory()->Create6DoFJoint(a, b);
                      // Number 3 is held and yet is in the list of freedoms to test. Its value
                      // stays where it is, so its spring must leave the motion alone.
                      for (const int held : {0, 1, 2, 3})
                          joint->ConstrainDof(held);
                      return joint;
                  }}};
    constexpr double stiffness = 5.0, way = 0.3;
    for (const auto& [name, dofs, make] : cases) {
        for (const int dof : dofs) {
            for (const TYVDynIntegratorType integrator : {TYVDyn_RK4, TYVDyn_DASSL}) {
                SCOPED_TRACE(testing::Message() << name << ", " << dof << ", integrator " << integrator);
                Weightless scene(0.002);
                scene.solver->EnableRRMode();
                scene.solver->SetIntegratorType(integrator);
                TYVDynRigidBody *a = scene.Lump({0.1, 0.4, 0}), *b = scene.Lump({0, -0.2, 0.3});
                // The functions in the table only create the joint and set it up. Keeping it and
                // adding it to the solver is done here.
                TYVDynJoint* joint = scene.Keep(make(scene, a, b));
                scene.solver->AddJoint(joint);
                scene.SetVelocity(a, {0.2, -0.4, 0.6}, {0.4, 1.0, -0.6});
                scene.SetVelocity(b, {-0.2, 0.6, 0.2}, {-1.2, 0.2, 0.4});
                // The velocities are chosen freely and need not fit the joint. One step lets the
                // joint correct them before the energy is taken, and gives it a value to read.
                scene.Run(0.002);
                const auto getValue = [&] {
                    double value, rate, acceleration;
                    joint->GetDofValues(dof, value, rate, acceleration);
                    return value;
                };
                TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(joint, dof));
                spring->SetStiffness(stiffness);
                // The rest is set relative to the present value, so in each case the spring starts
                // with 0.5 * 5 * 0.3 * 0.3 = 0.225 J, whatever the value means.
                const double rest = getValue() + way;
                spring->SetRestDof(rest);
                scene.solver->AddSpring(spring);
                const auto measure = [&] {
                    return scene.Energy(a) + scene.Energy(b) + 0.5 * stiffness * std::pow(getValue() - rest, 2);
                };
                const double begin = measure();
                for (int i = 0; i < 20; ++i) {
                    scene.Run(0.1);
                    ASSERT_NEAR(measure(), begin, 0.03 * begin) << scene.solver->GetTime();
                }
            }
        }
    }
}

/// A joint that works in joint coordinates alone holds no spring up in the default mode.
TEST(Slides, HaveNoSpringsWhereTheirJointDoesNotAct) {
    Weightless scene;
    // The check concerns the mode without joint coordinates. Where the solver starts in the other
    // one there is nothing to test.
    if (scene.solver->IsRRModeEnabled()) return;
    TYVDynRigidBody *ground = scene.Floor(), *body = scene.Lump({});
    TYVDynPointPlaneCoincidenceJoint* joint =
        scene.Keep(scene.Factory()->CreatePointPlaneCoincidenceJoint(body, ground));
    joint->SetFirstPoint(0.3, 0.1, -0.2);
    joint->SetPlaneParameters(0, 0, 1);
    scene.solver->AddJoint(joint);
    TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(joint, 0));
    spring->SetStiffness(10.0);
    spring->SetRestDof(1.0);
    scene.solver->AddSpring(spring);
    scene.Run(0.5);
    // The body starts at rest and without weight, so an exact 0 is expected: the spring, stretched
    // by 1, must not move it at all.
    EXPECT_EQ(scene.Velocity(body).Norm(), 0.0);
}

/// Whatever unit the parameter of the curve has, and the library works in: a spring that stores 5 J for one of it.
TEST(Slides, SwingOnASpringAlongACurve) {
    // The unit is how many metres the bead moves for one of the parameter. The last case repeats
    // the second one with another scale of the library, which must not change the result.
    for (const auto& [unit, scale] : {std::pair(1.0, 1.0), {2.0, 1.0}, {2.0, 10.0}}) {
        HostCurve wire;
        wire.along = {unit, 0, 0};
        wire.begin = -10.0;
        wire.end = 10.0;
        Weightless scene(0.001, scale);
        TYVDynRigidBody *ground = scene.Floor(), *bead = scene.Lump({});
        TYVDynPointCurveJoint* joint = scene.Keep(scene.Factory()->CreatePointCurveJoint(bead, ground));
        joint->SetAnchorPoint(0, 0, 0);
        joint->SetCurve(&wire);
        scene.solver->AddJoint(joint);
        TYVDynDofSpring* spring = scene.Keep(scene.Factory()->CreateDofSpring(joint, 0));
        spring->SetStiffness(10.0);
        spring->SetRestDof(0.2);
        scene.solver->AddSpring(spring);
        // In terms of the parameter p the energies are 0.5 * unit^2 * p'^2 and 5 * p^2, so the
        // rate is sqrt(10) / unit. Half a period takes p from 0 to 0.4, twice the rest value; for
        // a unit of 2 that is 0.8 m after 1.99 s.
        scene.Run(std::numbers::pi * unit / std::sqrt(10.0));  // half a period
        EXPECT_NEAR(scene.Position(bead).x, unit * 0.4, 0.005) << unit << ", scale " << scale;
    }
}

TEST(Joints, HaveMotorsThatWereSetBefore) {
    Weightless scene;
    TYVDynRigidBody *ground = scene.Floor(), *sledge = scene.Lump({});
    TYVDynSliderJoint* slider = scene.Keep(scene.Factory()->CreateSliderJoint(ground, sledge));
    slider->SetAxis(0, 1, 0);
    // The motor is set while the joint is not yet in the solver, and must still work after
    // AddJoint. With 10 N on 1 kg it needs 0.03 s to reach its speed, well within the run.
    slider->SetMotor(0.3, 10.0);
    scene.solver->AddJoint(slider);
    scene.Run(0.1);
    EXPECT_NEAR(scene.Velocity(sledge).y, 0.3, 1e-4);
}

TEST(Joints, GetTheirFirstFramesBack) {
    Scene scene;
    TYVDynRigidBody *ground = scene.Floor(), *rod = scene.Rod(1.0, {0.5, 0, 2});
    TYVDynHingeJoint* hinge = scene.Hinge(ground, rod, {0, 0, 2}, {0, 1, 0});
    TYVDynPositionableNode *first = hinge->GetFrameB(), *other = scene.Keep(scene.Factory()->CreatePositionableNode());
    double orientation[4], x, y, z;
    first->GetOrientation(orientation);
    first->GetPosition(x, y, z);
    // The new frame gets the same place and orientation as the hinge's own, so changing between
    // them must not move the rod.
    other->SetOrientation(orientation);
    other->SetPosition(x, y, z);
    // The other frame goes first, so that giving back the first one is a real change. The rod's
    // centre has to stay half a metre from the hinge both times.
    for (TYVDynPositionableNode* frame : {other, first}) {
        hinge->SetFrameB(frame);
        EXPECT_EQ(hinge->GetFrameB(), frame);
        scene.Run(0.1);
        EXPECT_NEAR((scene.Position(rod) - Vector{0, 0, 2}).Norm(), 0.5, 1e-4);
    }
}

}  // namespace
