#include "Model/StateEvent.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "Driver/VEQDynSolver.h"
#include "tests/Host/Scene.h"

namespace {

struct Event : StateEvent {
    double Measure() override { return function(); }
    double GetTolerance() const override { return tolerance; }
    Consequence Happen() override {
        ++count;
        return happen();
    }

    std::function<double()> function;
    std::function<Consequence()> happen = [] { return eStop; };
    double tolerance = 0.5;
    int count = 0;
};

/// A ball that falls past a mark, where somebody stops the simulation or throws the ball back up.
TEST(StateEvent, IsMetWithinItsTolerance) {
    struct Case {
        TYVDynIntegratorType integrator;
        bool isFree;  // the step
        double error;
    };
    for (const Case& c : {Case{TYVDyn_DASSL, false, 1e-6}, {TYVDyn_RK4, true, 0.05 + 1e-9}, {TYVDyn_RK4, false, 0.5}}) {
        Scene scene({.step = 0.1});
        scene.solver->EnableRRMode();
        scene.solver->SetIntegratorType(c.integrator);
        if (c.isFree) scene.solver->SetMinVariableTimeStep(1e-6);
        TYVDynRigidBody* ball = scene.Ball(0.1, 1.0, {0, 0, 2});
        Event event;
        event.function = [&] { return (1.0 - scene.Position(ball).z) / 0.1; };  // met within 5 cm
        scene.solver->GetTYVDynSolverImpl().AddStateEvent(event);
        while (event.count == 0 && scene.solver->GetTime() < 1.0)
            scene.solver->Simulate();
        EXPECT_NEAR(scene.Position(ball).z, 1.0, c.error);
        EXPECT_NEAR(scene.solver->GetTime(), std::sqrt(2.0 / 9.81), c.error);
        EXPECT_EQ(scene.messages.entries.back().text, "Stop event");

        event.happen = [&] {
            scene.SetVelocity(ball, {0, 0, 3});
            return StateEvent::eGoOn;
        };
        scene.SetVelocity(ball, {0, 0, 3});
        for (int i = 0; i < 20; ++i)
            scene.Run(0.1);
        EXPECT_GT(event.count, 2);
        EXPECT_GT(scene.Position(ball).z, 0.5);
        scene.solver->GetTYVDynSolverImpl().RemoveStateEvent(event);
    }
}

}  // namespace
