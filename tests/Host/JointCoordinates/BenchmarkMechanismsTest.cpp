#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "tests/Host/Scene.h"

// Mechanisms that the literature on multibody dynamics compares methods by, in joint coordinates.

namespace {

struct Mechanism : Scene {
    explicit Mechanism(bool inJointCoordinates = true, double scale = 0.0)
        : Scene({.gravity = {0.0, -9.81, 0.0}, .step = 1e-3, .scaleDistance = scale}) {
        if (inJointCoordinates) {
            solver->EnableRRMode();
            solver->SetIntegratorType(TYVDyn_RK4);
        }
        ground = Body(nullptr, 1.0, {1, 1, 1}, {});
        ground->SetFixed(true);
    }
    /// Rod of 1 m and 1 kg between two points that lie along an axis from each other.
    TYVDynRigidBody* RodBetween(const Vector& from, const Vector& to, double along, double across) {
        const Vector d = to - from;
        const auto moment = [&](double part) { return std::abs(part) > 0.5 ? along : across; };
        return Body(nullptr, 1.0, {moment(d.x), moment(d.y), moment(d.z)}, 0.5 * (from + to));
    }

    /// Follows the motion to a relative tolerance, in steps that are only there for the host.
    void Follow(double tolerance, double step) {
        solver->SetIntegratorType(TYVDyn_DASSL);
        solver->SetTimeStep(step);
        TYVDynSolverConfig* configuration = solver->GetConfiguration();
        configuration->SetRotationPositionTolerances(tolerance, tolerance);
        configuration->SetRotationVelocityTolerances(tolerance, tolerance);
        configuration->SetTranslationPositionTolerances(tolerance, tolerance);
        configuration->SetTranslationVelocityTolerances(tolerance, tolerance);
    }

    TYVDynRigidBody* ground;
};

void ExpectAt(const Vector& position, const Vector& expected, double error = 1e-4) {
    EXPECT_NEAR(position.x, expected.x, error);
    EXPECT_NEAR(position.y, expected.y, error);
    EXPECT_NEAR(position.z, expected.z, error);
}

/// Cranks whose tips are joined by couplers. Each time they lie level, the couplers could fold either way.
struct Windows : Mechanism {
    explicit Windows(int n, bool inJointCoordinates = true, double scale = 0.0) : Mechanism(inJointCoordinates, scale) {
        for (int i = 0; i <= n; ++i) {
            const Vector foot = {static_cast<double>(i), 0, 0}, tip = foot + Vector{0, 1, 0};
            cranks.push_back(RodBetween(foot, tip, 1e-4, 1.0 / 12.0));
            SetVelocity(cranks.back(), {0.5, 0, 0}, {0, 0, -1});
            Hinge(ground, cranks.back(), foot, {0, 0, 1});
            if (i == 0) continue;
            const Vector before = tip - Vector{1, 0, 0};
            TYVDynRigidBody* coupler = RodBetween(before, tip, 1e-4, 1.0 / 12.0);
            SetVelocity(coupler, {1, 0, 0});
            Hinge(cranks[static_cast<std::size_t>(i - 1)], coupler, before, {0, 0, 1});
            Hinge(coupler, cranks.back(), tip, {0, 0, 1});
        }
    }
    Vector GetFirstTip() { return 2.0 * Position(cranks[0]); }

    std::vector<TYVDynRigidBody*> cranks;
};

/// Six hinges that should hold five rods still, and do not: one of the thirty equations follows from the others.
struct BricardsLoop : Mechanism {
    BricardsLoop() {
        const Vector points[] = {{0, 0, 0}, {1, 0, 0}, {1, -1, 0}, {1, -1, 1}, {0, -1, 1}, {0, 0, 1}};
        const Vector axes[] = {{0, 1, 0}, {0, 0, 1}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 0, 0}};
        std::vector<TYVDynRigidBody*> bodies = {ground};
        for (int i = 0; i < 5; ++i)
            bodies.push_back(RodBetween(points[i], points[i + 1], 0.01 / 6.0, 1.01 / 12.0));
        bodies.push_back(ground);
        for (std::size_t i = 0; i < 6; ++i)
            Hinge(bodies[i], bodies[i + 1], points[i], axes[i]);
        third_ = bodies[3];
    }
    /// The end of the third rod, which is 0.5 m along its z axis from its centre.
    Vector GetMark() {
        double r[3][3];
        third_->GetRotationMatrix(r);
        return Position(third_) + 0.5 * Vector{r[0][2], r[1][2], r[2][2]};
    }

private:
    TYVDynRigidBody* third_;
};

TEST(BenchmarkMechanisms, ARowOfFourBarWindowsPassesItsSingularPositions) {
    struct Case {
        int nbWindows;
        Vector firstTip;
    };
    for (const Case& c : {Case{2, {-0.19502030, -0.98079921}}, Case{10, {-0.12930602, -0.99160474}}}) {
        Windows m(c.nbWindows);
        m.Run(1.0);
        ExpectAt(m.GetFirstTip(), c.firstTip);
        for (int i = 0; i <= c.nbWindows; ++i) {
            ExpectAt(m.Position(m.cranks[static_cast<std::size_t>(i)]) - Vector{1.0 * i, 0, 0}, 0.5 * c.firstTip);
        }
    }
}

/// The default mode follows the motion less closely, but takes the same way where the couplers could fold.
TEST(BenchmarkMechanisms, PassSingularPositionsInAnyUnitOfLength) {
    for (const bool inJointCoordinates : {false, true}) {
        for (const double scale : {0.05, 20.0}) {
            Windows m(2, inJointCoordinates, scale);
            m.Run(1.0);
            ExpectAt(m.GetFirstTip(), {-0.19502030, -0.98079921}, 0.05);
        }
    }
}

TEST(BenchmarkMechanisms, BricardsLoopMoves) {
    BricardsLoop m;
    m.Run(1.0);
    ExpectAt(m.GetMark(), {0.51050146, -1.64916760, 0.14012311});
    m.Run(1.0);
    ExpectAt(m.GetMark(), {-0.96934034, -1.22124689, 0.75427801});
}

TEST(BenchmarkMechanisms, AreFollowedToTheToleranceAskedFor) {
    for (const double step : {0.01, 0.1}) {
        Windows windows(2);
        windows.Follow(1e-8, step);
        windows.Run(10.0);
        ExpectAt(windows.GetFirstTip(), {0.32845811, 0.94451854, 0.0}, 1e-5);
        BricardsLoop loop;
        loop.Follow(1e-8, step);
        loop.Run(10.0);
        ExpectAt(loop.GetMark(), {0.99999996, -1.00026901, 0.99973095}, 1e-5);
    }
}

}  // namespace
