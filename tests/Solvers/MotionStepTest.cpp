/*
 * Moves two equal scenes side by side, of which one tries a longer step before each real one and
 * takes it back. Anything that the trial leaves behind in contacts, springs, motors or joints
 * would carry over into the following steps and drive the two apart. Four models provide such
 * memories. A separate test checks that bodies made by a joint are released when their mechanism
 * ends.
 */
#include "Solvers/MotionStep.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <ostream>
#include <string>

#include "Driver/VEQDynSolver.h"
#include "Joint/VEQDynJoint.h"
#include "tests/Host/Car.h"

namespace {

struct Model {
    std::string name;
    std::function<void(Scene&)> build;

    // Lets a failure name the model instead of printing its bytes.
    friend std::ostream& operator<<(std::ostream& out, const Model& model) { return out << model.name; }
};

/// Contacts that open for a step have to hold on.
void AddRockingBoxes(Scene& scene) {
    scene.Floor();
    // Turned by 0.1 to 0.4, the boxes have their lowest edge between 0.01095 and 0.0131 below
    // their centres. All centres start at 0.013, so the boxes meet the floor at different moments.
    for (int i = 0; i < 4; ++i)
        scene.Box({0.01, 0.01, 0.01}, 0.01, {0.1 * i, 0.0, 0.013})
            ->RotateAroundAxis(0.1 * i, 0.0, 0.013, 0.1 + 0.1 * i, 0.0, 1.0, 0.0);
}

void AddLoadedCar(Scene& scene) {
    scene.Terrain(20, 41, [](double x, double y) { return 0.05 * std::sin(2 * x + y); });
    // This object ends with the function, while what it has built goes on in the scene.
    Car car(scene, {}, {0, 0, 0.6});
    car.Drive(600);
    car.Steer(0.1);
    car.AddSoftLoad(scene);
}

/// Turns of more than half a round, stops, friction, and springs of any stiffness.
void AddMachine(Scene& scene) {
    TYVDynRigidBody* frame = scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0});
    frame->SetFixed(true);
    TYVDynRigidBody *crank = scene.Rod(1.0, {0.5, 0, 0}), *ball = scene.Rod(0.5, {1.5, 0, 0}),
                    *slide = scene.Rod(2.0, {0, 1, 0});
    scene.Hinge(frame, crank, {0, 0, 0}, {0, 1, 0})->SetMotor(20.0, 8.0);
    scene.Hinge(crank, ball, {1, 0, 0}, {0, 0, 1});
    TYVDynCylindricalJoint* guide =
        scene.Join(scene.Factory()->CreateCylindricalJoint(frame, slide), {0, 1, 0}, {0, 0, 1});
    guide->SetLowerLimit(-0.2, 0.5);
    guide->SetUpperLimit(0.2, 0.5);
    // Both springs tie the same two bodies, one 500 times as stiff as the other, so that soft and
    // stiff treatment work side by side.
    for (const double stiffness : {20.0, 1e4}) {
        TYVDynSpring* spring = scene.Keep(scene.Factory()->CreateSpring(crank, slide));
        spring->SetStiffness(stiffness);
        spring->SetRestLength(1.0);
        scene.solver->AddSpring(spring);
    }
    TYVDynTorsionSpring* torsion = scene.Keep(scene.Factory()->CreateTorsionSpring(crank, ball));
    torsion->SetStiffness(5.0);
    scene.solver->AddSpring(torsion);
}

/// A turntable, a motor between two bodies that no joint ties, and a crate that a belt carries.
void AddBeltAndTurntable(Scene& scene) {
    TYVDynRigidBody* belt = scene.Floor(0.1);
    TYVDynMaterial* moving = scene.Keep(scene.Factory()->CreateMaterial(0.0, 0.5));
    const double speed[] = {1, 0, 0};
    // The belt itself stays where it is. Its material moves at speed 1 along x and carries the
    // crate by friction.
    moving->SetMotor(speed, nullptr, nullptr, 1e3, nullptr, true);
    belt->SetMaterial(moving);
    scene.Box({0.1, 0.1, 0.1}, 1.0, {0, 0, 0.1});
    TYVDynRigidBody *a = scene.Rod(1.0, {0, 0, 5}), *b = scene.Rod(3.0, {0, 0, 6});
    TYVDynPhysicalMotorController* motor = scene.Keep(scene.Factory()->CreatePhysicalMotorController());
    const double point[] = {0, 0, 5}, direction[] = {0, 1, 0};
    // Turns a about y relative to b. No joint ties these two, so only the motor makes them depend
    // on each other.
    motor->SetControlledPhysical(a, eDofType_Ry, point, direction, b);
    motor->SetMotorType(TYVDyn_PositionMotor);
    // The target is more than three rounds away (20 / 6.28 = 3.18), so the motor pushes on instead
    // of settling at once.
    motor->SetTargetAndMaxForce(20.0, 50.0);
    scene.solver->AddPhysicalController(motor);
}

class StepTakenBack : public testing::TestWithParam<Model> {};

TEST_P(StepTakenBack, LeavesNothingBehind) {
    constexpr double h = 0.02;
    Scene straight({.step = h}), hesitant({.step = h});
    for (Scene* scene : {&straight, &hesitant}) {
        scene->solver->EnableRRMode();
        GetParam().build(*scene);
        // Both make one ordinary step first, so that the solvers are set up before their parts are
        // called by hand below.
        scene->solver->Simulate();
    }
    const auto step = [](Scene& scene, bool triesFirst) {
        VEQDynSolver& solver = scene.solver->GetTYVDynSolverImpl();
        if (triesFirst) {
            // Half as long again as the real step, so that whatever is left of it differs from
            // what the real step would find.
            TakenStep trial = solver.TryStep(1.5 * h, true);
            solver.DetectCollisions();  // who looks where it has led to
            // Taking back uses up the trial, which must not be touched afterwards.
            std::move(trial).TakeBack();
        }
        // Only an accepted step counts. The time is moved on by hand, and the substep is completed
        // after that, in the same order for both scenes.
        solver.Accept(solver.TryStep(h, false));
        solver.SetTime(solver.GetTime() + h);
        solver.CompleteSubstep(h);
    };
    for (int i = 0; i < 100; ++i) {
        step(straight, false);
        step(hesitant, true);
        // Bodies are compared by index, which works because both scenes were built by the same
        // calls.
        const auto& bodies = straight.solver->GetTYVDynSolverImpl().GetMotionSolver().GetPhysicals();
        const auto& others = hesitant.solver->GetTYVDynSolverImpl().GetMotionSolver().GetPhysicals();
        for (std::size_t k = 0; k < bodies.size(); ++k) {
            const VEQDynBodyState &expected = bodies[k]->GetState(), &found = others[k]->GetState();
            // Not exactly equal, since going there and back may cost some last digits.
            constexpr double rounding = 1e-9;
            ASSERT_LT((found.comPosition - expected.comPosition).Norm(), rounding) << "body " << k << ", step " << i;
            ASSERT_LT((found.angularVelocity - expected.angularVelocity).Norm(), rounding);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Models, StepTakenBack,
                         testing::Values(Model{"rocking boxes", AddRockingBoxes}, Model{"loaded car", AddLoadedCar},
                                         Model{"machine", AddMachine}, Model{"belt", AddBeltAndTurntable}));

/// Bodies that a joint has made between its parts belong to a mechanism only as long as there is one.
TEST(Mechanisms, LetGoOfAllTheirBodies) {
    Scene scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody *post = scene.Rod(1.0, {0, 0, 0}), *bob = scene.Rod(1.0, {2, 0, 0});
    post->SetFixed(true);
    auto* rope = scene.Keep(scene.Factory()->CreatePointPointDistanceJoint(post, bob, false));
    scene.solver->AddJoint(rope);
    // The mechanism exists only after a step has been made.
    scene.Run(0.1);
    // A reference to the joint's own list, so the later count looks at the same parts.
    const auto& parts = rope->GetTYVDynJointImpl().GetElementaryJoints();
    ASSERT_FALSE(parts.empty());
    const auto countMembers = [&] {
        return std::ranges::count_if(parts,
                                     [](const auto& part) { return part->GetBodyA().tree || part->GetBodyB().tree; });
    };
    // Without members here, the zero at the end would prove nothing.
    EXPECT_GT(countMembers(), 0);
    // With both ends fixed nothing is left to move, so the next step dissolves the mechanism. A
    // body that still named a tree would name one that is gone.
    bob->SetFixed(true);
    scene.solver->Simulate();
    EXPECT_EQ(countMembers(), 0);
}

}  // namespace
