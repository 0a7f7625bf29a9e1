#include <gtest/gtest.h>

#include "tests/Host/Scene.h"

// Where mechanisms rest.

namespace {

TEST(StaticAnalysis, FindsWhereAChainHangs) {
    for (const double metre : {1.0, 1000.0}) {
        for (const auto method : {eSEDefault, eSENewton, eSESymplecticEuler}) {
            SCOPED_TRACE(testing::Message() << "method " << method << ", " << metre);
            Scene scene({.metre = metre});
            scene.solver->EnableRRMode();
            TYVDynRigidBody* last = scene.Rod(1.0, {0, 0, 0});
            last->SetFixed(true);
            for (int i = 0; i < 4; ++i) {
                TYVDynRigidBody* rod = scene.Rod(1.0, {0.5 + i, 0, 0});
                scene.Hinge(last, rod, {1.0 * i, 0, 0}, {0, 1, 0});
                last = rod;
            }
            TYVDynStaticAnalysisSolver* analysis =
                scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver));
            analysis->SetMethod(method);
            ASSERT_EQ(analysis->Run(), 0);
            EXPECT_LT((scene.Position(last) - Vector{0, 0, -3.5}).Norm(), 1e-4);
            EXPECT_EQ(scene.solver->GetTime(), 0.0);
            const Vector rest = scene.Position(last);
            scene.Run(0.5);
            EXPECT_LT((scene.Position(last) - rest).Norm(), 1e-4);
        }
    }
}

/// The first hinge is told to stay as it is; a default told later does not count for it.
TEST(StaticAnalysis, LeavesAloneWhatItIsTold) {
    Scene scene;
    scene.solver->EnableRRMode();
    TYVDynRigidBody *post = scene.Rod(1.0, {0, 0, 0}), *upper = scene.Rod(1.0, {0.5, 0, 0}),
                    *lower = scene.Rod(1.0, {1.5, 0, 0});
    post->SetFixed(true);
    TYVDynJoint* first = scene.Hinge(post, upper, {0, 0, 0}, {0, 1, 0});
    TYVDynJoint* second = scene.Hinge(upper, lower, {1, 0, 0}, {0, 1, 0});
    TYVDynStaticAnalysisSolver* analysis = scene.Keep(scene.Factory()->CreateStaticAnalysisSolver(scene.solver));
    EXPECT_EQ(analysis->GetJointState(first, 0), sSEPosition);
    analysis->SetJointState(first, 0, sSEVelocity);
    analysis->SetJointState(first, 0, sSENone);
    analysis->SetDefaultJointState(sSEPositionVelocity);
    EXPECT_EQ(analysis->GetJointState(first, 0), sSENone);
    EXPECT_EQ(analysis->GetJointState(second, 0), sSEPositionVelocity);
    analysis->SetDefaultJointState(sSEPosition);
    ASSERT_EQ(analysis->Run(), 0);
    EXPECT_LT((scene.Position(upper) - Vector{0.5, 0, 0}).Norm(), 1e-6);
    EXPECT_LT((scene.Position(lower) - Vector{1, 0, -0.5}).Norm(), 1e-4);
    analysis->SetMethod(eSESymplecticEuler);
    analysis->SetDefaultJointState(sSEVelocity);  // which this method cannot change
    EXPECT_EQ(analysis->Run(), 1);
}

}  // namespace
