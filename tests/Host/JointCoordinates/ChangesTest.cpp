#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "tests/Host/Scene.h"

// The host changes mechanisms between steps, and they go on.

namespace {

struct Host {
    double metre = 1.0;
    double scaleDistance = 0.0;
};

struct Chain : Scene {
    explicit Chain(const Host& host) : Scene({.step = 1e-3, .metre = host.metre, .scaleDistance = host.scaleDistance}) {
        solver->EnableRRMode();
        solver->SetIntegratorType(TYVDyn_RK4);
        rods.push_back(Rod(1.0, {-0.5, 0, 0}));
        rods[0]->SetFixed(true);
        for (int i = 0; i < 3; ++i) {
            rods.push_back(Rod(1.0, {i + 0.5, 0, 0}));
            hinges.push_back(Hinge(rods[rods.size() - 2], rods.back(), {1.0 * i, 0, 0}, {0, 1, 0}));
        }
    }
    double MeasureEnergy() const { return Energy(rods[1]) + Energy(rods[2]) + Energy(rods[3]); }
    /// The end of the last rod, which points away from the others.
    Vector GetEnd() const {
        double r[3][3];
        rods.back()->GetRotationMatrix(r);
        return Position(rods.back()) + 0.5 * Vector{r[0][0], r[1][0], r[2][0]};
    }

    std::vector<TYVDynRigidBody*> rods;
    std::vector<TYVDynHingeJoint*> hinges;
};

const std::vector<Host> hosts = {{}, {1000.0}, {1.0, 10.0}};

TEST(ChangedMechanism, FliesOnWhereAJointIsTakenAway) {
    for (const Host& host : hosts) {
        Chain chain(host);
        chain.Run(0.5);
        const double energy = chain.MeasureEnergy();
        const Vector p = chain.Position(chain.rods[3]), v = chain.Velocity(chain.rods[3]);
        chain.solver->RemoveJoint(chain.hinges[2]);
        chain.Run(0.2);
        const Vector fallen = p + 0.2 * v + Vector{0, 0, -0.5 * 9.81 * 0.04};
        EXPECT_LT((chain.Position(chain.rods[3]) - fallen).Norm(), 1e-9);
        EXPECT_NEAR(chain.MeasureEnergy(), energy, 1e-6);
    }
}

/// A host turns a crank by next to nothing, which opens its loop, and throws it: the momentum goes over into all parts.
TEST(ChangedMechanism, KeepsTheSpeedsOfALoopThatIsPosedAnew) {
    for (const Host& host : hosts) {
        Chain chain(host);
        TYVDynRigidBody* const fixed = chain.rods[0];
        TYVDynRigidBody *left = chain.Rod(1.0, {5, 0, 0}), *right = chain.Rod(1.0, {5, 2, 0}),
                        *bar = chain.Rod(1.0, {5.5, 1, 0});
        for (TYVDynRigidBody* crank : {left, right}) {
            chain.Hinge(fixed, crank, chain.Position(crank) - Vector{0.5, 0, 0}, {0, 0, 1});
            chain.Hinge(crank, bar, chain.Position(crank) + Vector{0.5, 0, 0}, {0, 0, 1});
        }
        left->RotateAroundAxis(4.5 * host.metre, 0, 0, 1e-6, 0, 0, 1);
        chain.SetVelocity(left, {0, 1, 0});
        chain.Run(0.001);
        const double crank = (1.0 + 0.01) / 12.0 + 0.25;  // moment of inertia about its hinge
        double w[3];
        right->GetAngularVelocity(w[0], w[1], w[2]);
        EXPECT_NEAR(w[2], 0.5 / (2.0 * crank + 1.0), 1e-4);
    }
}

/// A ball joint from the end of the chain to the ground closes a loop in full swing: the end stops dead, and the rest
/// swings on with what is left of the energy.
TEST(ChangedMechanism, IsCaughtByANewJoint) {
    for (const Host& host : hosts) {
        Chain chain(host);
        chain.Run(0.5);
        const Vector end = chain.GetEnd();
        const double before = chain.MeasureEnergy();
        auto* ball = chain.Keep(chain.Factory()->CreatePointToPointJoint(chain.rods[0], chain.rods[3]));
        ball->SetAnchorPoint(host.metre * end.x, host.metre * end.y, host.metre * end.z);
        chain.solver->AddJoint(ball);
        chain.Run(1e-3);
        const double after = chain.MeasureEnergy();
        EXPECT_LT(after, before - 0.1);
        chain.Run(1.0);
        EXPECT_NEAR(chain.MeasureEnergy(), after, 1e-5);
        EXPECT_LT((chain.GetEnd() - end).Norm(), 1e-9);
    }
}

TEST(ChangedMechanism, FollowsWhatTheHostSets) {
    for (const Host& host : hosts) {
        Chain chain(host);
        chain.Run(0.3);
        // Another mass: the equations have to be written anew.
        chain.rods[3]->GetInertia()->SetMass(5.0);
        const double energy = chain.MeasureEnergy();
        chain.Run(0.3);
        EXPECT_NEAR(chain.MeasureEnergy(), energy, 1e-5);
        // Stopped by hand, then held.
        for (TYVDynRigidBody* rod : chain.rods) {
            if (!rod->IsFixed()) chain.SetVelocity(rod, {}, {});
        }
        const Vector held = chain.Position(chain.rods[2]);
        chain.rods[2]->SetFixed(true);
        chain.Run(0.3);
        EXPECT_EQ((chain.Position(chain.rods[2]) - held).Norm(), 0.0);
        EXPECT_GT(chain.Velocity(chain.rods[3]).Norm(), 0.5);
        chain.rods[2]->SetFixed(false);
        chain.Run(0.3);
        EXPECT_GT((chain.Position(chain.rods[2]) - held).Norm(), 0.1);
    }
}

/// A grain that has lain on a rotor for a moment, and weighs nothing, leaves no trace.
TEST(ChangedMechanism, ForgetsWhatHasTouchedIt) {
    Vector ends[2];
    for (const bool isTouched : {false, true}) {
        Scene scene({.friction = 0.0, .step = 0.02});
        scene.solver->EnableRRMode();
        TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}), *rotor = scene.Box({0.5, 0.05, 0.05}, 1.0, {0.5, 0, 0});
        ground->SetFixed(true);
        scene.Hinge(ground, rotor, {}, {0, 1, 0})->SetMotor(20.0, 5.0);
        TYVDynRigidBody* grain = scene.Ball(0.01, 1e-9, {0.5, 0, isTouched ? 0.0599 : 3.0});
        scene.Run(0.06);
        scene.solver->RemovePhysical(grain);
        scene.Run(1.0);
        ends[isTouched] = scene.Position(rotor);
    }
    EXPECT_LT((ends[1] - ends[0]).Norm(), 1e-6);
}

TEST(ChangedMechanism, TurnsOnEvenlyInAWorldWithoutGravity) {
    Scene scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody *ground = scene.Rod(1.0, {-0.5, 0, 0}), *rod = scene.Rod(1.0, {0.5, 0, 0});
    ground->SetFixed(true);
    scene.Hinge(ground, rod, {0, 0, 0}, {0, 1, 0});
    scene.Run(0.2);
    const double speed = scene.Velocity(rod).Norm();
    TYVDynWorld* space = scene.Keep(scene.Factory()->CreateWorld());
    space->SetGravity(0, 0, 0);
    scene.solver->SetWorld(space);
    scene.Run(1.0);
    EXPECT_NEAR(scene.Velocity(rod).Norm(), speed, 1e-9);
}

}  // namespace
