/*
 * Tests state machines that switch motor goals when a measured value passes a threshold. Press
 * builds the common scene: solver and rail write time and way into variables, the transitions read
 * them, and the state decides the speed of the motor. Nothing of a machine takes effect until
 * BuildController binds it to the solver, so many tests leave the machine of the press unbuilt and
 * use its scene for one of their own. They run under a fixed step integrator and, in part, under
 * DASSL, and check the state, the time of the last change and the way of the ram.
 */
#include <gtest/gtest.h>

#include <TYVDynamics/VEQKJFactory.h>

#include "tests/Host/Scene.h"

// Machines that go through states: when they change, what depends on the state, and where they stop.

namespace {

enum State { eClosing = 1, eWaiting, eOpening, eOpen };

/// A ram on a rail, driven by a motor: it closes until it has gone 0.2 m, waits until 1 s, and opens again to 0.05 m.
struct Press {
    // The cycle in numbers: closing at 0.5 m/s covers 0.2 m by 0.4 s, waiting lasts until 1 s, and
    // opening at -0.25 m/s needs 0.15 / 0.25 = 0.6 s, so it ends at 1.6 s.
    explicit Press(TYVDynIntegratorType integrator, double step = 0.01) : scene({.step = step}) {
        TYVDynFactory& factory = scene.Factory();
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(integrator);
        TYVDynRigidBody* frame = scene.Rod(1.0, {0, 0, 0});
        frame->SetFixed(true);
        ram = scene.Rod(1.0, {0, 0, 1});
        rail = scene.Join(factory.CreateSliderJoint(frame, ram), {0, 0, 1}, {1, 0, 0});
        motor = factory.CreateDofMotorController();
        motor->SetJoint(rail, 0);
        // The goal is zero until a built machine sets another; with 1e5 N the ram of 1 kg follows
        // a new speed practically at once.
        motor->SetTargetAndMaxForce(0.0, 1e5);
        scene.solver->AddDofController(motor);

        scene.solver->MapOuputParamValue(O_Time, time);
        rail->MapOuputParamValue(O_Dof0, way);
        machine = factory.CreateStateMachine();
        machine->SetInitialState(eClosing);
        // The last argument tells the side: true waits for the value to rise above the threshold,
        // false for it to fall below, as on the way back to 0.05 m.
        machine->AddThresholdTransition(eClosing, eWaiting, way, 0.2, 1e-4, true);
        machine->AddThresholdTransition(eWaiting, eOpening, time, 1.0, 1e-4, true);
        machine->AddThresholdTransition(eOpening, eOpen, way, 0.05, 1e-4, false);
        // Waiting and open have no goal of their own, and the ram is to stand still there.
        machine->AddStateParameter(eClosing, motor, P_Target, formulas.CreateRealConstant(0.5));
        machine->AddStateParameter(eOpening, motor, P_Target, formulas.CreateRealConstant(-0.25));
        // Takes the time at a change of state and keeps it until the next one, so tests can ask
        // afterwards when it happened.
        machine->AddOutput(lastChange, time);
    }
    // Runs before the members go, so machine and motor are released while the scene still exists.
    ~Press() { LetGo(); }
    /// The solver keeps what it needs.
    void LetGo() {
        // May be called again, by the destructor or by a listener that hears several messages.
        // Afterwards GetState must not be called, as it goes through the machine; GetWay asks the
        // scene and still works.
        if (!machine) return;
        scene.Factory()->Release(machine);
        scene.Factory()->Release(motor);
        machine = nullptr;
    }
    double GetWay() const { return scene.Position(ram).x; }
    int GetState() const { return static_cast<int>(machine->GetStateVariable()->Eval()); }

    VEQKJFactory formulas;  // outlives the solver
    // Created from the factory above, so they have to stay below it.
    VEQKJVariable *time = formulas.CreateVariable(), *way = formulas.CreateVariable(),
                  *lastChange = formulas.CreateVariable();
    Scene scene;
    TYVDynRigidBody* ram;
    TYVDynJoint* rail;
    TYVDynDofMotorController* motor;
    TYVDynStateMachine* machine;
};

// DASSL has to meet each change to 1 ms even with steps of 0.1 s, while the fixed step method may
// be two steps off.
TEST(StateMachine, TakesAPressThroughItsCycleAndStops) {
    struct Case {
        TYVDynIntegratorType integrator;
        double step, accuracy;  // seconds
    };
    for (const Case& c :
         {Case{TYVDyn_Symplectic_Euler, 0.01, 0.02}, Case{TYVDyn_DASSL, 0.01, 1e-3}, Case{TYVDyn_DASSL, 0.1, 1e-3}}) {
        SCOPED_TRACE(c.step);
        Press press(c.integrator, c.step);
        press.machine->SetFinalState(eOpen);
        // The controller exists only once the machine is built.
        EXPECT_EQ(press.machine->GetStateController(), nullptr);
        ASSERT_EQ(press.machine->BuildController(press.scene.solver), 0);
        EXPECT_TRUE(press.machine->GetStateController()->HasFinalState());
        const auto runTo = [&](double time) {
            // The margin keeps rounding in the summed time from causing one step too many.
            while (press.scene.solver->GetTime() < time - 1e-9)
                press.scene.solver->Simulate();
        };
        EXPECT_EQ(press.GetState(), eClosing);
        runTo(0.8);
        EXPECT_EQ(press.GetState(), eWaiting);
        EXPECT_NEAR(press.lastChange->Eval(), 0.4, c.accuracy);
        EXPECT_NEAR(press.GetWay(), 0.2, c.accuracy);
        runTo(1.2);
        EXPECT_EQ(press.GetState(), eOpening);
        EXPECT_NEAR(press.lastChange->Eval(), 1.0, c.accuracy);
        // The bound ends the loop should the last state never come. 100 steps are at least 1 s,
        // and the press needs another 0.4 s.
        for (int i = 0; i < 100 && press.GetState() != eOpen; ++i)
            press.scene.solver->Simulate();
        EXPECT_EQ(press.GetState(), eOpen);
        // The change itself may be late and so may the start of opening before it, hence twice the
        // accuracy.
        EXPECT_NEAR(press.scene.solver->GetTime(), 1.6, 2.0 * c.accuracy);
        EXPECT_NEAR(press.GetWay(), 0.05, c.accuracy);
    }
}

/// A motor whose state is over stands still from the end of that step on.
TEST(StateMachine, StopsAMotorAtOnce) {
    Press press(TYVDyn_Symplectic_Euler, 0.02);
    ASSERT_EQ(press.machine->BuildController(press.scene.solver), 0);
    // Leaves the loop right after the step in which the state changed. One more step at 0.5 m/s
    // would carry the ram 0.01 m on, far beyond the tolerance. The 0.2 s that follow lie within
    // the wait.
    while (press.GetState() == eClosing)
        press.scene.solver->Simulate();
    const double there = press.GetWay();
    press.scene.Run(0.2);
    EXPECT_NEAR(press.GetWay(), there, 1e-6);
}

TEST(StateMachine, GivesParametersTheirValueWithoutTransitions) {
    Press press(TYVDyn_Symplectic_Euler);
    TYVDynStateMachine* machine = press.scene.Keep(press.scene.Factory()->CreateStateMachine());
    machine->SetInitialState(7);
    // Each state gives its own number as the speed, so the speed of the ram tells which one was
    // used. The neighbours 6 and 8 must have no effect.
    for (const int state : {6, 7, 8})
        machine->AddStateParameter(state, press.motor, P_Target, press.formulas.CreateRealConstant(state));
    EXPECT_EQ(machine->BuildController(press.scene.solver), 0);
    // With no transitions there is nothing to watch, so no controller is made, yet the build
    // succeeds.
    EXPECT_EQ(machine->GetStateController(), nullptr);
    press.scene.Run(0.1);
    EXPECT_NEAR(press.scene.Velocity(press.ram).x, 7.0, 1e-6);
}

/// Of two ways out that are open at once, the one to the higher state is taken; where only one is open, that one.
TEST(StateMachine, ChoosesAmongTransitions) {
    for (const double second : {0.05, 0.5}) {
        Press press(TYVDyn_Symplectic_Euler);
        TYVDynStateMachine* machine = press.scene.Keep(press.scene.Factory()->CreateStateMachine());
        // No initial state is set here; the machine starts in 0. After 0.1 s both ways are open if
        // second is 0.05, which gives 5; if it is 0.5, the way to 3 alone is open.
        machine->AddThresholdTransition(0, 5, press.time, second, 1e-4, true);
        machine->AddThresholdTransition(0, 3, press.time, 0.05, 1e-4, true);
        // As the highest state, 9 would win if this way counted.
        machine->AddTransition(0, 9, press.time, 0.0);  // no scale: ignored
        ASSERT_EQ(machine->BuildController(press.scene.solver), 0);
        press.scene.Run(0.1);
        EXPECT_EQ(machine->GetStateVariable()->Eval(), second < 0.1 ? 5 : 3);
    }
}

/// The second machine waits for the state of the first one, and the third one for that of the second.
TEST(StateMachine, ChangesWithTheStateOfAnother) {
    for (const TYVDynIntegratorType integrator : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        Press press(integrator);
        TYVDynStateMachine* machines[3];
        VEQKJVariable* changes[3];
        VEQKJExpression* awaited = press.time;
        for (int i = 0; i < 3; ++i) {
            machines[i] = press.scene.Keep(press.scene.Factory()->CreateStateMachine());
            // 0.105 s lies between two steps of 0.01 s. The others wait for a state to go from 0
            // to 1, so 0.5 is halfway.
            machines[i]->AddThresholdTransition(0, 1, awaited, i == 0 ? 0.105 : 0.5, 1e-4, true);
            changes[i] = press.formulas.CreateVariable();
            machines[i]->AddOutput(changes[i], press.time);
            ASSERT_EQ(machines[i]->BuildController(press.scene.solver), 0);
            // The next machine reads this variable, so the machines are built in the order in
            // which they depend on each other.
            awaited = machines[i]->GetStateVariable();
        }
        press.scene.Run(0.2);
        for (const int i : {0, 1, 2}) {
            EXPECT_EQ(machines[i]->GetStateVariable()->Eval(), 1.0) << i;
            // Compared exactly: all three have to change at the same moment, not one step after
            // another.
            EXPECT_EQ(changes[i]->Eval(), changes[0]->Eval()) << i;
        }
    }
}

/// What waits for a time meets it as exactly as what waits for a place, where steps may get shorter.
TEST(StateMachine, ChangesBetweenStepsWhereTheyMayVary) {
    for (const bool waitsForTime : {true, false}) {
        Press press(TYVDyn_Symplectic_Euler);
        press.scene.solver->SetMinVariableTimeStep(1e-6);
        // At 1 m/s the way in metres equals the time in seconds, so one threshold serves both
        // cases. 0.0577 falls between the steps at 0.05 and 0.06.
        press.motor->SetTargetAndMaxForce(1.0, 1e5);
        TYVDynStateMachine* machine = press.scene.Keep(press.scene.Factory()->CreateStateMachine());
        machine->AddThresholdTransition(0, 1, waitsForTime ? press.time : press.way, 0.0577, 1e-4, true);
        machine->AddOutput(press.lastChange, press.time);
        ASSERT_EQ(machine->BuildController(press.scene.solver), 0);
        press.scene.Run(0.1);
        EXPECT_EQ(machine->GetStateVariable()->Eval(), 1);
        // Hardly more than the 1e-4 given to the transition, and far less than a step of 0.01 s.
        EXPECT_NEAR(press.lastChange->Eval(), 0.0577, 1.1e-4);
    }
}

/// The host reads state and outputs after a step: both have to be of that step.
TEST(StateMachine, TellsStateAndOutputsTogether) {
    for (const auto integrator : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        Press press(integrator);
        ASSERT_EQ(press.machine->BuildController(press.scene.solver), 0);
        // Stops at the first step that shows the new state, so an output one step behind would
        // still hold its old value. The limit of 1 s ends the loop if no change comes.
        while (press.GetState() == eClosing && press.scene.solver->GetTime() < 1.0)
            press.scene.solver->Simulate();
        EXPECT_EQ(press.GetState(), eWaiting);
        EXPECT_NEAR(press.lastChange->Eval(), 0.4, 0.02);
    }
}

/// A condition may read what the machine keeps itself, such as the time of the last change.
TEST(StateMachine, WaitsForADuration) {
    for (const auto integrator : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        Press press(integrator);
        TYVDynStateMachine* machine = press.scene.Keep(press.scene.Factory()->CreateStateMachine());
        machine->AddOutput(press.lastChange, press.time);
        machine->AddThresholdTransition(0, 1, press.time, 0.1, 1e-4, true);
        // The difference starts anew at the first change: 0.1 + 0.3 = 0.4 s. Were lastChange still
        // zero, state 2 would come at 0.3 s and the check at 0.39 s would fail.
        machine->AddThresholdTransition(1, 2, press.formulas.CreateDifference(press.time, press.lastChange), 0.3, 1e-4,
                                        true);
        ASSERT_EQ(machine->BuildController(press.scene.solver), 0);
        press.scene.Run(0.39);
        EXPECT_EQ(machine->GetStateVariable()->Eval(), 1);
        press.scene.Run(0.03);
        EXPECT_EQ(machine->GetStateVariable()->Eval(), 2);
    }
}

/// A light barrier lets the ball pass, and the machine sees it.
TEST(StateMachine, WaitsForAPartToArrive) {
    for (const auto integrator : {TYVDyn_Symplectic_Euler, TYVDyn_DASSL}) {
        Press press(integrator);
        // The barrier reaches up to 0.1 m and the ball down to 1.1 m, so it falls 1 m before they
        // touch, in sqrt(2 / 9.81) = 0.45 s.
        TYVDynRigidBody *barrier = press.scene.Box({0.1, 0.1, 0.1}, 1.0, {5, 0, 0}),
                        *ball = press.scene.Ball(0.1, 1.0, {5, 0, 1.2});
        barrier->SetFixed(true);
        TYVDynCollisionRule* rule =
            press.scene.Keep(press.scene.solver->CreateCollisionRule(CollisionNoReaction, barrier, ball));
        VEQKJVariable* nbContacts = press.formulas.CreateVariable();
        rule->MapOuputParamValue(O_NbCollision, nbContacts);
        TYVDynStateMachine* machine = press.scene.Keep(press.scene.Factory()->CreateStateMachine());
        // The threshold lies between no contact and one.
        machine->AddThresholdTransition(0, 1, nbContacts, 0.5, 0.1, true);
        machine->AddOutput(press.lastChange, press.time);
        ASSERT_EQ(machine->BuildController(press.scene.solver), 0);
        press.scene.Run(0.7);
        EXPECT_EQ(machine->GetStateVariable()->Eval(), 1);
        EXPECT_NEAR(press.lastChange->Eval(), std::sqrt(2.0 / 9.81), integrator == TYVDyn_DASSL ? 1e-4 : 0.02);
        // By 0.7 s the ball has fallen 2.4 m and is through. The count is zero again, but the
        // machine stays in state 1, as no way leads back.
        EXPECT_LT(press.scene.Position(ball).z, -0.5);
        EXPECT_EQ(nbContacts->Eval(), 0);
    }
}

TEST(StateMachine, SaysWhatItCannotBind) {
    Press press(TYVDyn_Symplectic_Euler);
    // The motor has no such parameter. The build tells so by its result and binds the rest.
    press.machine->AddStateParameter(eOpen, press.motor, P_Stiffness, press.formulas.CreateRealConstant(1.0));
    EXPECT_EQ(press.machine->BuildController(press.scene.solver), 1);
    press.machine->AddTransition(eOpen, eClosing, press.formulas.CreateVariable(), 1.0);
    // Building a second time is allowed, and the added transition, whose variable nothing sets,
    // leaves the result at 1.
    EXPECT_EQ(press.machine->BuildController(press.scene.solver), 1);
    press.scene.Run(0.5);
    // After 0.5 s the ram has closed, at 0.4 s, and is waiting.
    EXPECT_EQ(press.GetState(), eWaiting);  // all else works
}

TEST(StateMachine, WorksOnWhenTheHostHasLetGo) {
    Press press(TYVDyn_Symplectic_Euler);
    press.machine->BuildController(press.scene.solver);
    // Machine and motor are released here, yet the built parts have to go on: the ram closes and
    // stands at 0.2 m, as the wait lasts until 1 s.
    press.LetGo();
    press.scene.Run(0.9);
    EXPECT_NEAR(press.GetWay(), 0.2, 0.02);
}

/// It hears of a parameter that a material does not have.
TEST(StateMachine, MayBeReleasedWhereTheHostHearsOfIt) {
    // Releases the machine from within its own BuildController, which has to finish its work and
    // still return its result. Declared before the press, the listener outlives it.
    struct Listener : MessageLog {
        void ReceiveMessage(const TYVDynMessage* message) override {
            MessageLog::ReceiveMessage(message);
            press->LetGo();
        }
        Press* press = nullptr;
    } listener;
    Press press(TYVDyn_Symplectic_Euler);
    listener.press = &press;
    press.scene.Factory()->SetTYVDynMessageReceiver(&listener);
    TYVDynMaterial* material = press.scene.Keep(press.scene.Factory()->CreateMaterial(0.0, 0.0));
    press.machine->AddStateParameter(eClosing, material, P_Stiffness, press.formulas.CreateRealConstant(1.0));
    // Added after the parameter that fails, so the machine still has something to bind once the
    // host has let go.
    press.machine->AddStateParameter(eWaiting, press.motor, P_Target, press.formulas.CreateRealConstant(0.0));
    EXPECT_EQ(press.machine->BuildController(press.scene.solver), 1);
    EXPECT_FALSE(listener.entries.empty());
    // Later messages go to the log of the scene again.
    press.scene.Factory()->SetTYVDynMessageReceiver(&press.scene.messages);
    press.scene.Run(0.9);
    EXPECT_NEAR(press.GetWay(), 0.2, 0.02);
}

}  // namespace
