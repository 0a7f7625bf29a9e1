/*
 * Runs an island for two steps with a simulator that gives the last body a velocity that is not a
 * number. The test makes two bodies from a counting allocator, adds them to the island and lets
 * the island call the simulator's Advance. Each step must tell a false outcome although Advance
 * itself returns true. The first body must move on as usual, while the lost one must keep its
 * place and end with no velocity.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "Model/MotionSettings.h"
#include "Model/VEQDynPhysical.h"
#include "Solvers/VEQDynConstraintSolverSimulator.h"
#include "Solvers/VEQDynMSSimuIsland.h"
#include "tests/CountingAllocator.h"

namespace {

/// Moves all bodies at one speed, and throws the last one where no number reaches.
class Thrower final : public VEQDynConstraintSolverSimulator {
public:
    explicit Thrower(const MotionSettings& settings) : VEQDynConstraintSolverSimulator(settings) {}
    bool Advance(VEQDynMSSimuIsland& island, double step) override {
        for (VEQDynPhysical* body : island.GetBodies()) {
            body->BeginStep();
            // The order of the AddBody calls thus decides which body gets NaN.
            const bool isLost = body == island.GetBodies().back();
            const VEQTYV3Vector velocity(isLost ? std::nan("") : 1.0, 0.0, 0.0);
            body->SetVelocity(velocity, velocity);
            body->ApplyCenterOfMassPlacement({velocity, velocity}, step);
        }
        return true;
    }
};

TEST(SimuIsland, LeavesABodyWhereItWasThatWouldBeNowhere) {
    // Declared first and so destroyed last, after the handles to the bodies whose memory comes
    // from it.
    CountingAllocator allocator;
    const auto makeBody = [&](double x) {
        const auto inertia = VEQDynRef<VEQDynInertia>::Adopt(new (allocator) VEQDynInertia(allocator));
        inertia->SetMass(2.0);
        inertia->SetPrincipalInertia({1, 1, 1}, {});
        auto body = VEQDynRef<VEQDynRigidBody>::Adopt(new (allocator) VEQDynRigidBody(allocator, nullptr, nullptr));
        body->SetInertia(inertia.Get());
        body->SetPosition(x, 0, 1);
        return body;
    };
    const auto sound = makeBody(3.0), lost = makeBody(5.0);
    VEQDynMSSimuIsland island;
    island.AddBody(*sound);
    island.AddBody(*lost);
    const MotionSettings settings;
    Thrower simulator(settings);
    // The second step starts from what the first one left, so a NaN that had stayed in a body
    // would show.
    for (int i = 0; i < 2; ++i) {
        island.Advance(simulator, 0.5);
        EXPECT_FALSE(island.TellOutcome());
    }
    // Two steps of 0.5 at speed 1 along x lead from 3 to 4.
    EXPECT_EQ(sound->GetTransformationRef().GetVector(), VEQTYV3Vector(4, 0, 1));
    EXPECT_EQ(lost->GetTransformationRef().GetVector(), VEQTYV3Vector(5, 0, 1));
    EXPECT_EQ(lost->GetVelocity().linear, VEQTYV3Vector());
}

}  // namespace
