/*
 * Checks the search for a static equilibrium on an arm of two hinged rods. Search packs a method
 * and one answer for all joints into a request, and Arm builds the scene and passes the request to
 * the solver's mechanisms. The tests look at whether the search succeeds and where the lower rod
 * then is, and run the solver afterwards to see whether it stays there.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "Driver/VEQDynSolver.h"
#include "Solvers/JointCoordinates/EquilibriumSearch.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"
#include "tests/Host/Scene.h"

namespace {

EquilibriumSearch Search(TYVDynStaticEquilibriumMethodEnum method,
                         TYVDynStaticEquilibriumJointStateEnum state = sSEPosition) {
    // The lambda keeps its own copy of state, so the search may outlive this call.
    return {method, [state](const VEQDynJoint&, int) { return state; }};
}

/// Two rods of 1 m that start level, hinged to each other and to the ground about y.
struct Arm : Scene {
    Arm() {
        solver->EnableRRMode();
        ground = Rod(1.0, {-0.5, 0, 0});
        ground->SetFixed(true);
        upper = Rod(1.0, {0.5, 0, 0});
        lower = Rod(1.0, {1.5, 0, 0});
        shoulder = Hinge(ground, upper, {0, 0, 0}, {0, 1, 0});
        // The rod farther from the ground comes first here but second in the shoulder, so both
        // orders of bodies occur.
        elbow = Hinge(lower, upper, {1, 0, 0}, {0, 1, 0});
    }
    bool Find(const EquilibriumSearch& search) {
        return solver->GetTYVDynSolverImpl().GetMechanisms()->PreSolvePositions(search);
    }
    TYVDynRigidBody *ground, *upper, *lower;
    TYVDynHingeJoint *shoulder, *elbow;
};

TEST(StaticEquilibrium, HangsDownAndStaysThere) {
    for (const auto method : {eSEDefault, eSENewton, eSESymplecticEuler}) {
        Arm arm;
        ASSERT_TRUE(arm.Find(Search(method)));
        // Hanging straight, the upper rod reaches from 0 to -1 and the lower one from -1 to -2,
        // which puts its centre at -1.5.
        EXPECT_NEAR(arm.Position(arm.lower).z, -1.5, 1e-6);
        arm.Run(0.5);
        EXPECT_NEAR(arm.Position(arm.lower).x, 0.0, 1e-6);
    }
}

TEST(StaticEquilibrium, WeighsSpringsStopsAndWhatIsHeld) {
    Arm arm;
    arm.elbow->SetLowerLimit(0.0, 0.0);  // the lower rod cannot hang deeper than the upper one
    const double start = arm.Position(arm.lower).x;
    EXPECT_FALSE(arm.Find(Search(eSESymplecticEuler, sSEVelocity)));
    EXPECT_TRUE(arm.Find(Search(eSEDefault, sSENone)));
    // start was read before both searches, so the failed one must not have left the arm displaced
    // either.
    EXPECT_NEAR(arm.Position(arm.lower).x, start, 1e-12);

    TYVDynSpring* spring = arm.Keep(arm.Factory()->CreateSpring(arm.ground, arm.upper));
    spring->SetStiffness(1000.0);
    spring->SetRestLength(0.5);
    arm.solver->AddSpring(spring);
    ASSERT_TRUE(arm.Find(Search(eSEDefault)));
    // The place found is itself the reference: 0.2 s of motion under weight, spring and stop may
    // shift it by less than 1e-5.
    const Vector tip = arm.Position(arm.lower);
    arm.Run(0.2);
    EXPECT_LT((arm.Position(arm.lower) - tip).Norm(), 1e-5);
}

}  // namespace
