/*
 * Times whole simulation runs of many cubes. A Cubes object owns the allocator, the factory, the
 * solver and the shape, material and inertia that the cubes share. Each iteration builds a new one
 * with the clock paused, fills it through Add and then calls Run with the clock on, so it starts
 * from the same scene as the others. Counters are overwritten each time, so those reported come
 * from the last iteration.
 */
#include <TYVDynamics/TYVDynamics.h>
#include <benchmark/benchmark.h>

#include <cmath>
#include <vector>

// Unit cubes of mass 1 on a floor, through the public classes: friction 0.5, no rebound, no sleep.

namespace {

class Cubes {
public:
    Cubes() {
        TYVDynSolverConfig* configuration = factory_->CreateSolverConfig();
        TYVDynWorld* world = factory_->CreateWorld();
        solver_ = factory_->CreateSolver(configuration);
        solver_->SetWorld(world);
        solver_->SetTimeStep(0.01);
        // The host gives up its own references as soon as the solver has been handed both objects;
        // from here on they are the solver's concern.
        factory_->Release(configuration);
        factory_->Release(world);

        material_ = factory_->CreateMaterial(/*restitution*/ 0.0, /*friction*/ 0.5);
        cube_ = factory_->CreateBox(0.5, 0.5, 0.5);
        inertia_ = factory_->CreateInertia();
        // A solid cube of side 1 and mass 1 has the moment (1² + 1²) / 12 = 1/6 about each axis.
        // The box is created with half that side, 0.5.
        const double moments[] = {1.0 / 6.0, 1.0 / 6.0, 1.0 / 6.0}, axes[] = {0.0, 0.0, 0.0, 1.0};
        inertia_->SetPrincipalInertia(moments, axes);
        TYVDynPlane* plane = factory_->CreatePlane();
        Add(plane, 0.0, 0.0, 0.0)->SetFixed(true);
        factory_->Release(plane);
    }
    // The objects go back to the factory first, then the factory is removed, and last the
    // allocator that it was created with.
    ~Cubes() {
        for (TYVDynObject* object : std::vector<TYVDynObject*>{solver_, material_, cube_, inertia_})
            factory_->Release(object);
        TYVDynRemoveFactory(factory_);
        TYVDynRemoveMemAllocator(allocator_);
    }

    /// The solver keeps the cube alive.
    TYVDynRigidBody* Add(double x, double y, double z) { return Add(cube_, x, y, z); }

    /// Reports milliseconds a step: in all, and for each of the three tasks.
    void Run(benchmark::State& state, int nbSteps) {
        double preparation, detection, solving, advance;
        for (int i = 0; i < nbSteps; ++i)
            solver_->Simulate();
        solver_->GetComputationTimes(preparation, detection, solving, advance);
        // Converts seconds to milliseconds and spreads the time over the steps: for 300 steps the
        // factor is 1000 / 300 = 3.33. A count of zero steps is not allowed.
        const double milliseconds = 1e3 / nbSteps;
        state.counters["detect_ms"] = milliseconds * detection;
        state.counters["contacts_ms"] = milliseconds * (preparation + advance);
        state.counters["solve_ms"] = milliseconds * solving;
        state.counters["steps"] = nbSteps;
    }

private:
    // Serves the floor as well as the cubes. The body's own reference is released before the
    // return, so the pointer is good only while the solver holds the body, and callers must not
    // release it.
    TYVDynRigidBody* Add(TYVDynShape* shape, double x, double y, double z) {
        TYVDynRigidBody* body = factory_->CreateRigidBody(shape, material_, inertia_);
        body->SetPosition(x, y, z);
        body->SetAutoSleep(false);
        solver_->AddPhysical(body);
        factory_->Release(body);
        return body;
    }

    int error_;
    // Members are initialised in the order of declaration, so the allocator has to stand before
    // the factory, which takes it as an argument. Both exist before the constructor's body runs.
    VEQMemAllocator* allocator_ = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    TYVDynFactory* factory_ = TYVDynCreateFactory(allocator_, GetTYVDynInterfaceLevel(), &error_);
    TYVDynSolver* solver_;
    TYVDynMaterial* material_;
    TYVDynBox* cube_;
    TYVDynInertia* inertia_;
};

/// A block of n x n x n cubes with gaps falls on the floor.
void Heap(benchmark::State& state) {
    const int n = static_cast<int>(state.range(0));
    for (auto _ : state) {
        state.PauseTiming();
        Cubes cubes;
        // Splits i into column, row and layer. With n = 10, i = 234 gives 4, 3 and 2, so the cube
        // is placed at (4.4, 3.3, 2.8). Spacing of 1.1 leaves gaps of 0.1, and the lowest layer
        // starts 0.1 above the floor.
        for (int i = 0; i < n * n * n; ++i)
            cubes.Add(1.1 * (i % n), 1.1 * (i / n % n), 0.6 + 1.1 * (i / n / n));
        state.ResumeTiming();
        cubes.Run(state, static_cast<int>(state.range(1)));
    }
}
BENCHMARK(Heap)->Args({10, 300})->Args({16, 100})->ArgNames({"edge", "steps"})->Unit(benchmark::kMillisecond);

/// 210 cubes with a base of 20 stand; `top_moved` in metres.
void Pyramid(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        Cubes cubes;
        TYVDynRigidBody* top = nullptr;
        // Each row is shifted by half a cube and has one cube fewer. The last one added, in row 19
        // with i = 0, stays in `top`: it starts at x = 9.5, z = 19.5, which is the point its
        // movement is measured from.
        for (int row = 0; row < 20; ++row) {
            for (int i = 0; i < 20 - row; ++i)
                top = cubes.Add(i + 0.5 * row, 0.0, 0.5 + row);
        }
        state.ResumeTiming();
        cubes.Run(state, 500);
        double x, y, z;
        top->GetCenterOfMassPosition(x, y, z);
        state.counters["top_moved"] = std::hypot(x - 9.5, y, z - 19.5);
    }
}
BENCHMARK(Pyramid)->Unit(benchmark::kMillisecond);

}  // namespace
