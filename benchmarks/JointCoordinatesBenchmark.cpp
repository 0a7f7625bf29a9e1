// Mechanisms in joint coordinates: rods of 1 m and 1 kg on hinges.

#include <benchmark/benchmark.h>

#include <TYVDynamics/TYVDynamics.h>

#include <vector>

#include "Driver/VEQDynSolver.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"

namespace {

/// A mechanism in the xy plane, through the public classes; the factory takes everything along at its end.
class Mechanism {
public:
    Mechanism() {
        TYVDynWorld* world = factory_->CreateWorld();
        world->SetGravity(0.0, -9.81, 0.0);
        solver = factory_->CreateSolver(factory_->CreateSolverConfig());
        solver->SetWorld(world);
        solver->SetTimeStep(1e-3);
        solver->SetIntegratorType(TYVDyn_RK4);
        ground = AddRod(0, 0, 1, 0);
        ground->SetFixed(true);
    }
    // The factory goes first, as it was made with the allocator.
    ~Mechanism() {
        TYVDynRemoveFactory(factory_);
        allocator_->Release();
    }

    // For rods along x or y only. A thin rod of 1 m and 1 kg has a moment of 1/12 across its
    // length; along it, 1e-4 stands in for a value near zero.
    TYVDynRigidBody* AddRod(double x0, double y0, double x1, double y1) {
        const double moments[] = {y0 == y1 ? 1e-4 : 1.0 / 12.0, y0 == y1 ? 1.0 / 12.0 : 1e-4, 1.0 / 12.0};
        return AddBody(moments, 0.5 * (x0 + x1), 0.5 * (y0 + y1), 0.0);
    }
    TYVDynRigidBody* AddBody(const double* moments, double x, double y, double z) {
        // A quaternion without rotation, real part last: the principal axes are those of the body.
        const double axes[] = {0.0, 0.0, 0.0, 1.0};
        TYVDynInertia* inertia = factory_->CreateInertia();
        inertia->SetPrincipalInertia(moments, axes);
        TYVDynRigidBody* rod = factory_->CreateRigidBody(nullptr, nullptr, inertia);
        rod->SetPosition(x, y, z);
        solver->AddPhysical(rod);
        return rod;
    }
    void Hinge(TYVDynRigidBody* a, TYVDynRigidBody* b, double x, double y) {
        const double point[] = {x, y, 0.0};
        Hinge(a, b, point, 2);
    }
    void Hinge(TYVDynRigidBody* a, TYVDynRigidBody* b, const double* point, int axis) {
        TYVDynHingeJoint* hinge = factory_->CreateHingeJoint(a, b);
        hinge->SetAnchorPoint(point[0], point[1], point[2]);
        // The comparisons become 1 or 0, so axis 2 gives (0, 0, 1).
        hinge->SetAxis(axis == 0, axis == 1, axis == 2);
        solver->AddJoint(hinge);
    }
    // Call it only after EnableRRMode and a first Simulate, as ComputeAccelerations does: the cast
    // is not checked, and `front` needs at least one tree.
    VEQDynRRTree& GetTree() {
        auto& motion = static_cast<VEQDynMotionSolverImpSC&>(solver->GetTYVDynSolverImpl().GetMotionSolver());
        return *motion.GetTrees().front();
    }

private:
    VEQMemAllocator* allocator_ = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    int error_ = 0;
    TYVDynFactory* factory_ = TYVDynCreateFactory(allocator_, GetTYVDynInterfaceLevel(), &error_);

public:
    TYVDynSolver* solver;
    TYVDynRigidBody* ground;
};

// Rod i lies from x = i to i + 1 and hangs on the former one at its left end, the first on the
// ground, so n hinges leave n degrees of freedom.
void MakeChain(Mechanism& m, int n) {
    TYVDynRigidBody* former = m.ground;
    for (int i = 0; i < n; ++i) {
        TYVDynRigidBody* rod = m.AddRod(i, 0, i + 1, 0);
        m.Hinge(former, rod, i, 0);
        former = rod;
    }
}

/// Cranks on the ground whose tips are joined by couplers.
void MakeWindows(Mechanism& m, int n) {
    TYVDynRigidBody* former = nullptr;
    for (int i = 0; i <= n; ++i) {
        TYVDynRigidBody* crank = m.AddRod(i, 0, i, 1);
        // The velocities must fit the hinges. A crank turning at -1 about its foot moves its
        // centre, 0.5 higher, at 0.5 and its tip at 1; the couplers therefore move at 1 without
        // turning.
        crank->SetLinearVelocity(0.5, 0.0, 0.0);
        crank->SetAngularVelocity(0.0, 0.0, -1.0);
        m.Hinge(m.ground, crank, i, 0);
        // The first crank has no neighbour on its left to be joined to.
        if (former) {
            TYVDynRigidBody* coupler = m.AddRod(i - 1, 1, i, 1);
            coupler->SetLinearVelocity(1.0, 0.0, 0.0);
            m.Hinge(former, coupler, i - 1, 1);
            m.Hinge(coupler, crank, i, 1);
        }
        former = crank;
    }
}

/// Five rods between six hinges, with one redundant equation.
void MakeBricardsLoop(Mechanism& m, int n) {
    // Corners of a path along the edges of a cube, each step along one axis. With six points, n
    // may be 5 at most, and only 5 closes the loop: the ground then stands for the sixth rod, from
    // the last point to the first.
    const double points[6][3] = {{0, 0, 0}, {1, 0, 0}, {1, -1, 0}, {1, -1, 1}, {0, -1, 1}, {0, 0, 1}};
    TYVDynRigidBody* former = m.ground;
    for (int i = 0; i <= n; ++i) {
        const double *from = points[i], *to = points[(i + 1) % 6];
        TYVDynRigidBody* next = m.ground;
        if (i < n) {
            double moments[3], center[3];
            for (int k = 0; k < 3; ++k) {
                // Moments of a bar of 1 kg, 1 m long and 0.1 m thick: (1 + 0.01) / 12 across it
                // and (0.01 + 0.01) / 12 along it. The ends differ only in the coordinate along
                // the bar.
                moments[k] = from[k] == to[k] ? 1.01 / 12.0 : 0.01 / 6.0;
                center[k] = 0.5 * (from[k] + to[k]);
            }
            next = m.AddBody(moments, center[0], center[1], center[2]);
        }
        // Each axis is at right angles to both rods that meet at the point: at the second one,
        // rods along x and y meet and the hinge turns about z.
        const int axis = (i + 1) % 3;  // y, z, x, y, z, x
        m.Hinge(former, next, from, axis);
        former = next;
    }
}

void ComputeAccelerations(benchmark::State& state, void (*make)(Mechanism&, int)) {
    Mechanism m;
    make(m, static_cast<int>(state.range(0)));
    m.solver->EnableRRMode();
    // The step makes the tree exist, which GetTree relies on.
    m.solver->Simulate();
    VEQDynRRTree& tree = m.GetTree();
    VEQDynRRDataForIntegrator at = tree.GetState();
    std::vector<double> accelerations;
    const std::vector<VEQDynWrench> noLoads;
    for (auto _ : state) {
        // The loop goes round the solver and drives the equations directly. The positions advance
        // with the velocities and the first velocity is nudged at the end, so no two passes
        // compute the same state; the accelerations are not fed back.
        at.Move(1e-3, at.velocities);
        tree.GetDynamics().SetState(at.positions, at.velocities);
        tree.GetDynamics().ComputeAccelerations(noLoads, accelerations);
        benchmark::DoNotOptimize(accelerations.data());
        at.velocities[0] += 1e-6;
    }
}
BENCHMARK_CAPTURE(ComputeAccelerations, Chain, MakeChain)->Arg(10)->Arg(50)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(ComputeAccelerations, Windows, MakeWindows)->Arg(10)->Unit(benchmark::kMicrosecond);

/// From the model to the end of the first step.
void BuildEquations(benchmark::State& state) {
    for (auto _ : state) {
        // Only the first Simulate is timed. The block ends while the clock is paused, so neither
        // making nor destroying the mechanism counts.
        state.PauseTiming();
        {
            Mechanism m;
            MakeChain(m, static_cast<int>(state.range(0)));
            m.solver->EnableRRMode();
            state.ResumeTiming();
            m.solver->Simulate();
            state.PauseTiming();
        }
        state.ResumeTiming();
    }
}
BENCHMARK(BuildEquations)->Arg(50)->Unit(benchmark::kMillisecond);

void Step(benchmark::State& state, void (*make)(Mechanism&, int)) {
    Mechanism m;
    make(m, static_cast<int>(state.range(0)));
    m.solver->EnableRRMode();
    for (auto _ : state)
        m.solver->Simulate();
}
BENCHMARK_CAPTURE(Step, Chain, MakeChain)->Arg(10)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Step, Windows, MakeWindows)->Arg(10)->Unit(benchmark::kMicrosecond);

/// Motion to a tolerance: the time is that of all seconds together, without building the equations.
void Follow(benchmark::State& state, void (*make)(Mechanism&, int), double seconds) {
    for (auto _ : state) {
        state.PauseTiming();
        {
            Mechanism m;
            make(m, static_cast<int>(state.range(0)));
            m.solver->EnableRRMode();
            // Replaces the RK4 that Mechanism sets, so that the tolerances below decide the
            // accuracy.
            m.solver->SetIntegratorType(TYVDyn_DASSL);
            TYVDynSolverConfig* configuration = m.solver->GetConfiguration();
            configuration->SetRotationPositionTolerances(1e-6, 1e-6);
            configuration->SetRotationVelocityTolerances(1e-6, 1e-6);
            // A tiny step builds the equations before the clock starts and hardly moves the
            // mechanism. The real step is set afterwards: 2 s then take 20 calls, and 10 s take
            // 100.
            m.solver->SetTimeStep(1e-6);
            m.solver->Simulate();
            m.solver->SetTimeStep(0.1);
            state.ResumeTiming();
            while (m.solver->GetTime() < seconds)
                m.solver->Simulate();
            state.PauseTiming();
        }
        state.ResumeTiming();
    }
}
BENCHMARK_CAPTURE(Follow, Chain, MakeChain, 2.0)->Arg(10)->Arg(50)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Follow, Windows, MakeWindows, 2.0)->Arg(10)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Follow, Bricard, MakeBricardsLoop, 10.0)->Arg(5)->Unit(benchmark::kMillisecond);

}  // namespace
