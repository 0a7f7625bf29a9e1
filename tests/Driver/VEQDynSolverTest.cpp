#include "Driver/VEQDynSolver.h"

#include <TYVDynamics/TYVDynFactory.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "Model/VEQDynPhysical.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynPlane.h"
#include "Shapes/VEQDynSphere.h"
#include "tests/CountingAllocator.h"
#include "tests/Support/EnvironmentVariable.h"

namespace {

class Factory : public TYVDynFactory {
public:
    explicit Factory(VEQMemAllocator& allocator) : TYVDynFactory(allocator) {}
};

/// A floor at z = 0 and whatever is put on it; metres, kilograms, seconds.
class Scene {
public:
    Scene() {
        auto world = Make<VEQDynWorld>(1.0);
        world->SetGravity({0, 0, -9.81});
        solver_->SetWorld(world.Get());
        auto configuration = Make<VEQDynSolverConfig>();
        configuration->maxPenetrationDepth = 0.01;
        solver_->SetConfiguration(configuration.Get());
    }

    VEQDynRigidBody& AddFloor() {
        auto plane = Make<VEQDynPlane>();
        VEQDynRigidBody& floor = Add(plane.Get(), 0, {0, 0, 0}, {1, 1, 1});
        floor.SetFixed(true);
        return floor;
    }
    VEQDynRigidBody& AddBox(const VEQTYV3Vector& half, double mass, const VEQTYV3Vector& at) {
        auto box = Make<VEQDynBox>(half.x, half.y, half.z);
        const auto moment = [&](double a, double b) { return mass / 3 * (a * a + b * b); };
        return Add(box.Get(), mass, at, {moment(half.y, half.z), moment(half.x, half.z), moment(half.x, half.y)});
    }
    VEQDynRigidBody& AddBall(double radius, double mass, const VEQTYV3Vector& at) {
        auto ball = Make<VEQDynSphere>(radius);
        const double moment = 0.4 * mass * radius * radius;
        return Add(ball.Get(), mass, at, {moment, moment, moment});
    }

    void Run(double seconds) {
        for (double end = solver_->GetTime() + seconds - 1e-9; solver_->GetTime() < end;) {
            ASSERT_EQ(solver_->Simulate(), VEQDynSolver::eDone);
        }
    }
    VEQDynSolver& Solver() { return *solver_; }
    /// Of everything in the scene.
    VEQDynMaterial& Material() { return *material_; }

private:
    template <class T, class... Arguments>
    VEQDynRef<T> Make(Arguments&&... arguments) {
        return VEQDynRef<T>::Adopt(new (allocator_) T(allocator_, std::forward<Arguments>(arguments)...));
    }
    VEQDynRigidBody& Add(VEQDynShape* shape, double mass, const VEQTYV3Vector& at, const VEQTYV3Vector& moments) {
        auto body = Make<VEQDynRigidBody>(shape, material_.Get());
        auto inertia = Make<VEQDynInertia>();
        inertia->SetMass(mass);
        inertia->SetPrincipalInertia(moments, {});
        body->SetInertia(inertia.Get());
        body->SetPosition(at.x, at.y, at.z);
        body->SetAngularDamping(0.0);
        solver_->AddPhysical(body.Get());
        return *body;
    }

    CountingAllocator allocator_;
    Factory factory_{allocator_};
    VEQDynRef<VEQDynMaterial> material_ = Make<VEQDynMaterial>(0.0, 0.5);
    VEQDynRef<VEQDynSolver> solver_ = Make<VEQDynSolver>(static_cast<TYVDynFactory&>(factory_));
};

TEST(Solver, LetsAStackStand) {
    Scene scene;
    scene.AddFloor();
    std::vector<VEQDynRigidBody*> boxes;
    for (int i = 0; i < 10; ++i)
        boxes.push_back(&scene.AddBox({0.5, 0.5, 0.5}, 1, {0, 0, 0.5 + i}));
    scene.Run(3.0);
    for (int i = 0; i < 10; ++i) {
        const VEQTYV3Vector& p = boxes[static_cast<std::size_t>(i)]->GetState().comPosition;
        EXPECT_LT((p - VEQTYV3Vector(0, 0, 0.5 + i)).Norm(), 0.02)
            << "box " << i << " at " << p.x << " " << p.y << " " << p.z;
        EXPECT_FALSE(boxes[static_cast<std::size_t>(i)]->IsAwake());
    }
}

TEST(Solver, LetsABoxStayOnASlopeOrSlide) {
    struct Case {
        double degrees, friction;
        bool slides;
    };
    for (const Case& c : {Case{20, 0.5, false}, Case{35, 0.5, true}, Case{20, 0.0, true}, Case{44, 1.0, false}}) {
        Scene scene;
        const double angle = c.degrees / 180 * std::numbers::pi;
        scene.AddFloor();
        // A tilted gravity instead of a tilted floor.
        const VEQTYV3Vector gravity = 9.81 * VEQTYV3Vector(std::sin(angle), 0, -std::cos(angle));
        scene.Solver().GetWorld()->SetGravity(gravity);
        scene.Material().friction = c.friction;
        VEQDynRigidBody& box = scene.AddBox({0.5, 0.5, 0.25}, 2, {0, 0, 0.25});
        box.SetSleepParameters(0, -1, -1);
        scene.Run(1.0);
        const double acceleration = 9.81 * (std::sin(angle) - c.friction * std::cos(angle));
        const double expected = c.slides ? 0.5 * acceleration : 0.0;
        EXPECT_NEAR(box.GetState().comPosition.x, expected, 0.02 * expected + 1e-3) << c.degrees << " degrees";
        EXPECT_NEAR(box.GetState().comPosition.z, 0.25, 0.005);
    }
}

TEST(Solver, LetsABallBounce) {
    Scene scene;
    scene.AddFloor();
    scene.Material().restitution = 0.5;
    VEQDynRigidBody& ball = scene.AddBall(0.1, 1, {0, 0, 1.1});
    double top = 0.0, previous = 1.1;
    bool hasHit = false;
    for (int i = 0; i < 100; ++i) {
        scene.Run(0.01);
        const double z = ball.GetState().comPosition.z;
        hasHit |= z > previous;
        if (hasHit) top = std::max(top, z);
        previous = z;
    }
    EXPECT_NEAR(top, 0.1 + 0.25, 0.03);
}

TEST(Solver, KeepsMomentumInCollisions) {
    Scene scene;
    scene.Solver().GetWorld()->SetGravity({});
    scene.Material().restitution = 0.7;
    scene.Material().friction = 0.3;
    VEQDynRigidBody& ball = scene.AddBall(0.2, 2, {-1, 0.1, 0.05});
    VEQDynRigidBody& box = scene.AddBox({0.2, 0.3, 0.1}, 3, {0, 0, 0});
    ball.SetVelocity({2, 0, 0}, {0, 5, 0});
    const auto momentum = [&] { return 2 * ball.GetState().linearVelocity + 3 * box.GetState().linearVelocity; };
    const auto spin = [&](const VEQDynRigidBody& body, const VEQTYV3Vector& moments) {
        const VEQTYV3x3Matrix r = body.GetState().comOrientation.GetMatrix();
        const VEQTYV3Vector w = r.MultTranspose(body.GetState().angularVelocity);
        return r * VEQTYV3Vector(moments.x * w.x, moments.y * w.y, moments.z * w.z) +
               body.GetInertia()->GetMass() * Cross(body.GetState().comPosition, body.GetState().linearVelocity);
    };
    const VEQTYV3Vector ballMoments = ball.GetInertia()->GetPrincipalMoments();
    const VEQTYV3Vector boxMoments = box.GetInertia()->GetPrincipalMoments();
    const VEQTYV3Vector before = momentum(), spinBefore = spin(ball, ballMoments) + spin(box, boxMoments);
    while (box.GetState().linearVelocity == VEQTYV3Vector())
        scene.Run(0.01);
    EXPECT_LT((momentum() - before).Norm(), 1e-12);
    // The bodies move on within the step of the impact, after their impulses were found.
    EXPECT_LT((spin(ball, ballMoments) + spin(box, boxMoments) - spinBefore).Norm(), 0.05);
    EXPECT_LT(ball.GetState().linearVelocity.x, box.GetState().linearVelocity.x);
}

TEST(Solver, WakesAStackThatIsHit) {
    Scene scene;
    scene.AddFloor();
    VEQDynRigidBody& lower = scene.AddBox({0.5, 0.5, 0.5}, 1, {0, 0, 0.5});
    VEQDynRigidBody& upper = scene.AddBox({0.5, 0.5, 0.5}, 1, {0, 0, 1.5});
    scene.Run(1.0);
    ASSERT_FALSE(lower.IsAwake());
    ASSERT_FALSE(upper.IsAwake());
    VEQDynRigidBody& ball = scene.AddBall(0.3, 5, {-3, 0, 1.5});
    ball.SetVelocity({6, 0, 1}, {});
    scene.Run(0.5);
    EXPECT_TRUE(upper.IsAwake());
    scene.Run(5.0);
    EXPECT_GT(upper.GetState().comPosition.x, 0.5);
    EXPECT_FALSE(upper.IsAwake()) << "at rest again";
}

TEST(Solver, LetsAllFallThroughEachOtherWithoutADetector) {
    const EnvironmentVariable method("VEQDYN_BROADPHASEMETHOD", "RUVClash");
    Scene scene;
    scene.AddFloor();
    scene.AddBox({0.5, 0.5, 0.1}, 1, {0, 0, 1});
    const VEQDynRigidBody& ball = scene.AddBall(0.1, 1, {0, 0, 2});
    scene.Run(2.0);
    EXPECT_NEAR(ball.GetState().comPosition.z, 2.0 - 0.5 * 9.81 * 4.0, 0.2);
}

TEST(Solver, LetsGoOfWhateverIsRemoved) {
    Scene scene;
    scene.AddFloor();
    std::vector<VEQDynRigidBody*> boxes;
    for (int i = 0; i < 6; ++i)
        boxes.push_back(&scene.AddBox({0.5, 0.5, 0.5}, 1, {0, 0, 0.5 + i}));
    scene.Run(0.2);
    scene.Solver().CreateCollisionRule(CollisionReaction, *boxes[1], *boxes[2]);
    scene.Solver().RemovePhysical(boxes[1]);
    scene.Run(2.0);  // the boxes above fall down by one and go to sleep
    EXPECT_NEAR(boxes[5]->GetState().comPosition.z, 4.5, 0.05);
    scene.Solver().RemovePhysical(boxes[0]);
    scene.Run(2.0);
    EXPECT_NEAR(boxes[5]->GetState().comPosition.z, 3.5, 0.05);
}

}  // namespace
