// How long does a pendulum take for one swing? The integrator follows the motion to a tolerance, however long the steps
// of the host are, so the answer can be held against the formula.

#include <TYVDynamics/TYVDynamics.h>

#include <cmath>
#include <cstdio>
#include <numbers>
#include <vector>

/// Of a pendulum that starts at this angle: four times the quarter that an elliptic integral gives, by the
/// arithmetic-geometric mean.
double ComputePeriod(double length, double gravity, double angle) {
    double a = 1.0, b = std::cos(0.5 * angle);
    while (a - b > 1e-15) {
        const double mean = 0.5 * (a + b);
        b = std::sqrt(a * b);
        a = mean;
    }
    return 2.0 * std::numbers::pi / a * std::sqrt(length / gravity);
}

int main() {
    VEQMemAllocator* allocator = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    TYVDynFactory* factory = TYVDynCreateFactory(allocator, GetTYVDynInterfaceLevel(), nullptr);
    if (!factory) return 1;
    std::puts("  start     period   by the formula");
    bool isExact = true;
    for (const double degrees : {5.0, 45.0, 90.0, 135.0, 175.0}) {
        std::vector<TYVDynObject*> objects;  // that the host has to give back
        const auto keep = [&](auto* object) {
            objects.push_back(object);
            return object;
        };
        TYVDynSolver* solver = keep(factory->CreateSolver(keep(factory->CreateSolverConfig())));
        solver->SetWorld(keep(factory->CreateWorld()));
        solver->EnableRRMode();
        solver->SetIntegratorType(TYVDyn_DASSL);
        solver->SetOutputTimeStep(0.02);

        // A mass of 1 kg at the end of a rod without mass. It is nearly a point, so that turning takes no energy.
        constexpr double length = 1.0, gravity = 9.81;
        const double start = degrees * std::numbers::pi / 180.0;
        const double moments[] = {1e-9, 1e-9, 1e-9}, axes[] = {0.0, 0.0, 0.0, 1.0};
        TYVDynInertia* inertia = keep(factory->CreateInertia());
        inertia->SetPrincipalInertia(moments, axes);
        TYVDynRigidBody* post = keep(factory->CreateRigidBody(nullptr));
        TYVDynRigidBody* bob = keep(factory->CreateRigidBody(nullptr, nullptr, inertia));
        post->SetFixed(true);
        bob->SetPosition(length * std::sin(start), 0.0, -length * std::cos(start));
        solver->AddPhysical(post);
        solver->AddPhysical(bob);
        TYVDynHingeJoint* hinge = keep(factory->CreateHingeJoint(post, bob));
        hinge->SetAnchorPoint(0.0, 0.0, 0.0);
        hinge->SetAxis(0.0, 1.0, 0.0);
        solver->AddJoint(hinge);

        // It swings through the lowest point after a quarter and after three quarters of the period.
        double passages[2], x = 1.0;
        for (double& passage : passages) {
            for (double former = x; former * x > 0.0;) {
                former = x;
                double y, z, vx, vy, vz;
                solver->Simulate();
                bob->GetPosition(x, y, z);
                bob->GetLinearVelocity(vx, vy, vz);
                passage = solver->GetTime() + std::atan2(x, -z) * length / std::hypot(vx, vz) * (vx > 0.0 ? -1.0 : 1.0);
            }
        }
        const double period = 2.0 * (passages[1] - passages[0]), exact = ComputePeriod(length, gravity, start);
        std::printf("%5.0f °  %7.4f s  %7.4f s\n", degrees, period, exact);
        isExact &= std::abs(period - exact) < 1e-3 * exact;
        for (TYVDynObject* object : objects)
            factory->Release(object);
    }
    TYVDynRemoveFactory(factory);
    TYVDynRemoveMemAllocator(allocator);
    return isExact ? 0 : 1;
}
