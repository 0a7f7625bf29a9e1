#include "Driver/VEQDynSolver.h"

#include <TYVDynamics/TYVDynFactory.h>
#include <gtest/gtest.h>

#include <cmath>

#include "Model/VEQDynPhysical.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynPlane.h"
#include "Shapes/VEQDynSphere.h"
#include "tests/CountingAllocator.h"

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
        model_.restitution = 0.0;
        model_.friction = model_.dynamicFriction = 0.5;
        SetModel();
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
    VEQDynConstraintParameters& Model() { return model_; }
    void SetModel() {
        auto model = VEQDynRef<VEQDynConstraintCollisionModel>::Adopt(
            new (allocator_) VEQDynConstraintCollisionModel(allocator_, model_));
        solver_->SetDefaultCollisionModel(model.Get());
        for (const auto& rule : solver_->GetCollisionRules())
            rule->SetCollisionModel(model.Get());
    }

private:
    template <class T, class... Arguments>
    VEQDynRef<T> Make(Arguments&&... arguments) {
        return VEQDynRef<T>::Adopt(new (allocator_) T(allocator_, std::forward<Arguments>(arguments)...));
    }
    VEQDynRigidBody& Add(VEQDynShape* shape, double mass, const VEQTYV3Vector& at, const VEQTYV3Vector& moments) {
        auto body = Make<VEQDynRigidBody>(shape, nullptr);
        auto inertia = Make<VEQDynInertia>();
        inertia->SetMass(mass);
        inertia->SetPrincipalInertia(moments, {});
        body->SetInertia(inertia.Get());
        body->SetPosition(at.x, at.y, at.z);
        body->SetDamping(0, 0);
        solver_->AddPhysical(body.Get());
        return *body;
    }

    CountingAllocator allocator_;
    Factory factory_{allocator_};
    VEQDynConstraintParameters model_;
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

TEST(Solver, LetsABallBounce) {
    Scene scene;
    scene.AddFloor();
    scene.Model().restitution = 0.5;
    scene.SetModel();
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

}  // namespace
