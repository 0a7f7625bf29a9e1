/*
 * Checks that a motor takes its body to a target that changes from step to step. Gantry builds a
 * rail along x, one body on it and a motor without strength. A test then repeats the same moves
 * until its time is up: it sets the target for the end of the coming call, simulates, and looks
 * where the body is. In the second test a formula of the time, tied to the motor's target
 * parameter, replaces the first of these moves. Integrator 0 means a motor between bodies, and
 * higher numbers mean joint coordinates with a motor on the joint.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "tests/Host/Scene.h"

// Motors whose target moves: the host leads them step by step, or a formula does.

namespace {

/// A body on a rail along x, with a motor that leads it: between bodies in the default mode (integrator 0), on the
/// joint in joint coordinates.
struct Gantry : Scene {
    Gantry(int integrator, const Setup& setup, double mass, TYVDynExpressionType type) : Scene(setup) {
        if (integrator > 0 && !solver->IsRRModeEnabled()) solver->EnableRRMode();
        if (integrator > 0) solver->SetIntegratorType(static_cast<TYVDynIntegratorType>(integrator));
        TYVDynRigidBody* ground = Body(nullptr, 1.0, {1, 1, 1}, {});
        ground->SetFixed(true);
        body = Body(nullptr, mass, {1, 1, 1}, {});
        // Damping would load the motor with a force that the sums in the tests leave out, and a
        // sleeping body could miss a target that sets out slowly.
        body->SetLinearDamping(0.0);
        body->SetAutoSleep(false);
        TYVDynSliderJoint* rail = Join(Factory()->CreateSliderJoint(ground, body), {}, {1, 0, 0});
        if (integrator > 0) {
            ofJoint = Keep(Factory()->CreateDofMotorController());
            ofJoint->SetJoint(rail, 0);
            ofJoint->SetMotorType(type);
            solver->AddDofController(ofJoint);
        } else {
            ofBody = Keep(Factory()->CreatePhysicalMotorController());
            const double point[] = {0, 0, 0}, direction[] = {1, 0, 0};
            ofBody->SetControlledPhysical(body, eDofType_Tx, point, direction, ground);
            ofBody->SetMotorType(type);
            solver->AddPhysicalController(ofBody);
        }
        // The motor is in the solver from here on but has no force until a test leads it.
        Lead(0.0, 0.0);
    }
    void Lead(double target, double strength) {
        ofJoint ? ofJoint->SetTargetAndMaxForce(target, strength) : ofBody->SetTargetAndMaxForce(target, strength);
    }
    TYVDynObject* Motor() const { return ofJoint ? static_cast<TYVDynObject*>(ofJoint) : ofBody; }
    double Place() const { return Position(body).x; }

    TYVDynRigidBody* body;
    // The constructor sets one of the two motors and leaves the other one null. Lead and Motor
    // choose by ofJoint.
    TYVDynDofMotorController* ofJoint = nullptr;
    TYVDynPhysicalMotorController* ofBody = nullptr;
};

/// 1 m there in a second, and back, which takes 99 N.
double GetPlace(double time) {
    // The speed changes by at most 0.5 π² = 4.93 m/s², which times 20 kg gives the 99 N. At 0, 1
    // and 2 s the speed is zero.
    return 0.5 - 0.5 * std::cos(std::numbers::pi * time);
}

/// Calls of 20 ms take several steps as a rule, unless the host allows longer ones.
TEST(MovingTarget, IsWhereAStrongMotorIsAtTheEndOfEachStep) {
    for (int integrator = 0; integrator <= TYVDyn_DASSL; ++integrator) {
        // The third pair splits the call: 20 ms in steps of at most 8 ms need at least three,
        // although the host gives a single target for them.
        for (const auto& [call, step] : {std::pair(0.001, 0.001), {0.02, 0.02}, {0.02, 0.008}}) {
            SCOPED_TRACE(testing::Message() << "integrator " << integrator << ", " << call << " s in " << step);
            Gantry gantry(integrator, {.gravity = {}, .step = call}, 20.0, TYVDyn_PositionMotor);
            gantry.solver->SetMaxTimeStep(step);
            double farthest = 0.0;
            // The margin keeps a time that adds up to a little less than 2 s from starting one
            // more call.
            while (gantry.solver->GetTime() < 2.0 - 1e-9) {
                // The target belongs to the end of the call. Taken at its beginning, it would lag
                // by up to 1.57 m/s · 0.02 s = 31 mm, against a limit of 1e-6 m.
                const double target = GetPlace(gantry.solver->GetTime() + call);
                gantry.Lead(target, 500.0);
                ASSERT_EQ(gantry.solver->Simulate(), TYVDynSolver::done);
                farthest = std::max(farthest, std::abs(gantry.Place() - target));
            }
            EXPECT_LT(farthest, 1e-6);
        }
    }
}

TEST(MovingTarget, ThatAFormulaTellsIsReachedAsWell) {
    for (int integrator = 0; integrator <= TYVDyn_DASSL; ++integrator) {
        for (const bool isSpeed : {false, true}) {
            SCOPED_TRACE(testing::Message() << "integrator " << integrator << ", speed " << isSpeed);
            // Declared before the gantry and so destroyed after it, because the model's expression
            // is made from formulas of this factory.
            VEQKJFactory f;
            Gantry gantry(integrator, {.gravity = {}}, 20.0, isSpeed ? TYVDyn_VelocityMotor : TYVDyn_PositionMotor);
            gantry.Lead(0.0, 500.0);
            VEQKJVariable* time = f.CreateVariable();
            gantry.solver->MapOuputParamValue(O_Time, time);
            const auto number = [&](double value) { return f.CreateRealConstant(value); };
            const auto angle = f.CreateProduct(number(std::numbers::pi), time);
            const auto place = f.CreateDifference(number(0.5), f.CreateProduct(number(0.5), f.CreateCos(angle)));
            // The derivative of the place, 0.5 π sin(π t), so both kinds of motor describe the
            // same way.
            const auto speed = f.CreateProduct(number(0.5 * std::numbers::pi), f.CreateSin(angle));
            TYVDynParamController* formula = gantry.Keep(gantry.Factory()->CreateParamController());
            gantry.Motor()->MapOuputParamValue(P_Target, nullptr);
            formula->SetParameter(gantry.Motor()->GetParamVarForExpression(P_Target));
            formula->SetExpression(gantry.Keep(gantry.Factory()->CreateExpression(isSpeed ? speed : place)));
            gantry.solver->AddParamController(formula);
            double farthest = 0.0;
            while (gantry.solver->GetTime() < 2.0 - 1e-9) {
                ASSERT_EQ(gantry.solver->Simulate(), TYVDynSolver::done);
                // A speed motor is judged by its place, too, so errors of its speed add up.
                farthest = std::max(farthest, std::abs(gantry.Place() - GetPlace(gantry.solver->GetTime())));
            }
            EXPECT_LT(farthest, isSpeed ? 3e-4 : 1e-6);  // it sets out with the speed of the first step
        }
    }
}

/// It would take 115 N. A motor that is a little too weak falls behind, and comes to rest at the end of the way without
/// having passed it.
TEST(MovingTarget, DrawsNoWeakMotorPastItsEnd) {
    for (const int integrator : {0, static_cast<int>(TYVDyn_RK4), static_cast<int>(TYVDyn_DASSL)}) {
        for (const double step : {0.001, 0.01}) {
            for (const double strength : {30.0, 60.0, 100.0}) {
                SCOPED_TRACE(testing::Message()
                             << "integrator " << integrator << ", step " << step << ", " << strength);
                Gantry gantry(integrator, {.gravity = {}, .step = step}, 20.0, TYVDyn_PositionMotor);
                double farthest = 0.0;
                while (gantry.solver->GetTime() < 4.0 - 1e-9) {
                    // The polynomial 10 s³ − 15 s⁴ + 6 s⁵ starts and ends at rest: 0.5 gives 0.125
                    // · (10 − 7.5 + 1.5) = 0.5. From one second on s stays at 1, and a motor that
                    // has fallen behind gets three more seconds.
                    const double s = std::min(gantry.solver->GetTime() + step, 1.0);
                    gantry.Lead(s * s * s * (10.0 - 15.0 * s + 6.0 * s * s), strength);
                    gantry.solver->Simulate();
                    farthest = std::max(farthest, gantry.Place());
                }
                EXPECT_LT(farthest, 1.005);
                EXPECT_NEAR(gantry.Place(), 1.0, 1e-4);
            }
        }
    }
}

/// A target that runs away at 0.5 m/s is caught up with.
TEST(MovingTarget, ThatSetsOutAtOnceIsCaughtUpWith) {
    for (const int integrator : {0, static_cast<int>(TYVDyn_RK4), static_cast<int>(TYVDyn_DASSL)}) {
        SCOPED_TRACE(integrator);
        Gantry gantry(integrator, {.gravity = {}}, 20.0, TYVDyn_PositionMotor);
        while (gantry.solver->GetTime() < 1.0 - 1e-9) {
            // The first step asks for 5 mm in 10 ms, far more than 100 N can do with 20 kg. At 5
            // m/s² the body needs 0.1 s to reach 0.5 m/s, is 25 mm behind by then, and has to go
            // faster than the target for a while. The 0.01 s must match the step, so that the last
            // target, set at 0.99 s, is 0.5 m.
            gantry.Lead(0.5 * (gantry.solver->GetTime() + 0.01), 100.0);
            gantry.solver->Simulate();
        }
        EXPECT_NEAR(gantry.Place(), 0.5, 1e-6);
    }
}

}  // namespace
