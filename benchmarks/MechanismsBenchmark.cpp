/*
 * Measures what long chains of hinged rods cost a step and how far their hinges drift apart. Each
 * pass builds its chains with the clock stopped, simulates 300 steps with the clock running, and
 * then stops it again to find the widest gap. The chains are rebuilt for each pass, so that it
 * starts level and at rest.
 */
#include <TYVDynamics/TYVDynamics.h>
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <vector>

// Chains of rods (1 m, 1 kg, nothing collides) that are hinged to each other and to the ground, through the public
// classes. They swing from level for three seconds.

namespace {

class Chains {
public:
    Chains(int nbChains, int nbRods) {
        TYVDynSolverConfig* configuration = factory_->CreateSolverConfig();
        TYVDynWorld* world = factory_->CreateWorld();
        world->SetBoxSize(2500, 2500, 2500);  // the longest chain has a kilometre
        solver_ = factory_->CreateSolver(configuration);
        solver_->SetWorld(world);
        solver_->SetTimeStep(0.01);
        // From here on the code depends on the solver to keep the world alive.
        factory_->Release(configuration);
        factory_->Release(world);
        inertia_ = factory_->CreateInertia();
        // A thin rod of 1 kg and 1 m has a moment of 1/12 across its length. Along it the moment
        // is tiny, but not zero.
        const double moments[] = {1e-3, 1.0 / 12.0, 1.0 / 12.0}, axes[] = {0.0, 0.0, 0.0, 1.0};
        inertia_->SetPrincipalInertia(moments, axes);
        for (int chain = 0; chain < nbChains; ++chain) {
            // The first rod is fixed and ends at x = 0, where the first hinge holds the chain to
            // it.
            TYVDynRigidBody* last = AddRod(-0.5, chain);
            last->SetFixed(true);
            for (int i = 0; i < nbRods; ++i) {
                TYVDynRigidBody* rod = AddRod(i + 0.5, chain);
                TYVDynHingeJoint* hinge = factory_->CreateHingeJoint(last, rod);
                // Rods are centred at i - 0.5 and i + 0.5, so their ends meet at x = i; chains lie
                // side by side, 1 m apart in y.
                hinge->SetAnchorPoint(i, chain, 0.0);
                hinge->SetAxis(0.0, 1.0, 0.0);
                solver_->AddJoint(hinge);
                hinges_.push_back(hinge);
                last = rod;
            }
        }
    }
    // The factory goes after the objects made with it, and the allocator last, because the factory
    // was created on it.
    ~Chains() {
        for (TYVDynObject* hinge : hinges_)
            factory_->Release(hinge);
        factory_->Release(inertia_);
        factory_->Release(solver_);
        TYVDynRemoveFactory(factory_);
        TYVDynRemoveMemAllocator(allocator_);
    }

    void Simulate() { solver_->Simulate(); }
    double MeasureGap() const {
        double largest = 0.0, relative[6];
        for (const TYVDynHingeJoint* hinge : hinges_) {
            hinge->GetRelativePosition(relative);
            // Only the first three of the six numbers enter the gap.
            largest = std::max(largest, std::hypot(relative[0], relative[1], relative[2]));
        }
        return largest;
    }

private:
    TYVDynRigidBody* AddRod(double x, double y) {
        TYVDynRigidBody* rod = factory_->CreateRigidBody(nullptr, nullptr, inertia_);
        rod->SetPosition(x, y, 0.0);
        rod->SetAutoSleep(false);
        solver_->AddPhysical(rod);
        factory_->Release(rod);
        // The local reference is already given up, so the pointer is good only as long as the
        // solver holds the rod.
        return rod;
    }

    // Must stay above factory_, whose initialiser uses it.
    VEQMemAllocator* allocator_ = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    TYVDynFactory* factory_ = TYVDynCreateFactory(allocator_, GetTYVDynInterfaceLevel(), nullptr);
    TYVDynSolver* solver_ = nullptr;
    TYVDynInertia* inertia_ = nullptr;
    std::vector<TYVDynHingeJoint*> hinges_;
};

void SwingingChains(benchmark::State& state) {
    constexpr int nbSteps = 300;
    double gap = 0.0;
    for (auto _ : state) {
        state.PauseTiming();
        Chains chains(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
        state.ResumeTiming();
        for (int i = 0; i < nbSteps; ++i)
            chains.Simulate();
        state.PauseTiming();
        gap = std::max(gap, chains.MeasureGap());
        state.ResumeTiming();
    }
    // A rate divides by the time and the inversion turns that over, which leaves time / (0.3 *
    // passes). One pass of 0.6 s gives 0.6 / 0.3 = 2 ms a step.
    state.counters["ms_a_step"] = benchmark::Counter(1e-3 * nbSteps * static_cast<double>(state.iterations()),
                                                     benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
    state.counters["gap_mm"] = 1e3 * gap;
}
BENCHMARK(SwingingChains)->Args({100, 20})->Args({1, 1000})->Unit(benchmark::kMillisecond);

}  // namespace
