/*
 * Builds whole scenes of rigid bodies through the public classes and times their steps. Scene owns
 * the factory, the solver and everything made for a scene; each benchmark fills one and hands it
 * to Run, which steps the solver and works out the counters from its own clock. Some scenes pass a
 * function that changes bodies or motors between steps. Bodies are kept in a list of their own,
 * apart from the other objects, because scenes exchange them while they run.
 */
#include <TYVDynamics/TYVDynamics.h>
#include <benchmark/benchmark.h>

#include <chrono>
#include <cmath>
#include <initializer_list>
#include <numbers>
#include <random>
#include <vector>

// Whole scenes as hosts build them, in steps of 10 ms, with one thread and with four: what a step costs, and how much
// faster than the world outside the scene runs. Bodies weigh a kilogram unless told otherwise; friction is 0.5.

namespace {

struct Vector {
    double x, y, z;
};

class Scene {
public:
    Scene() {
        solver->SetWorld(Keep(factory->CreateWorld()));
        solver->SetTimeStep(step);
    }
    // Releases the bodies first and then the kept objects, newest first, so that joints and rules
    // go before the solver, which was kept near the start. Factory and allocator must outlast them
    // all.
    ~Scene() {
        for (TYVDynRigidBody* body : bodies)
            factory->Release(body);
        for (std::size_t i = objects_.size(); i-- > 0;)
            factory->Release(objects_[i]);
        TYVDynRemoveFactory(factory);
        TYVDynRemoveMemAllocator(allocator_);
    }

    // Takes over the caller's reference, to be released once by the destructor, and returns the
    // object so that calls can be nested. Bodies must not pass through here, because they are
    // released from their own list.
    template <class Object>
    Object* Keep(Object* object) {
        objects_.push_back(object);
        return object;
    }

    TYVDynRigidBody* Add(TYVDynShape* shape, const Vector& at, double mass = 1.0) {
        TYVDynInertia* inertia = factory->CreateInertia();  // its own: bodies that share one weigh the same
        // The moment depends on the mass alone, not on the shape: 0.03 for 1 kg, 1.5 for the ball
        // of 50 kg.
        const double moment = 0.03 * mass, moments[] = {moment, moment, moment}, axes[] = {0, 0, 0, 1};
        inertia->SetMass(mass);
        inertia->SetPrincipalInertia(moments, axes);
        TYVDynRigidBody* body = factory->CreateRigidBody(shape, material, inertia);
        factory->Release(inertia);
        body->SetPosition(at.x, at.y, at.z);
        solver->AddPhysical(body);
        bodies.push_back(body);
        return body;
    }
    TYVDynRigidBody* AddFloor() {
        TYVDynRigidBody* floor = Add(Keep(factory->CreatePlane()), {});
        floor->SetFixed(true);
        return floor;
    }
    /// Square, open above.
    void AddBin(double half) {
        // Floor and walls put five entries at the front of bodies.
        AddFloor();
        for (int side = 0; side < 4; ++side) {
            // Each wall is a floor plane moved out and tipped by a right angle to face the middle.
            // For side 0, x = 1 and y = 0: the plane goes to (-half, 0, 0) and turns about the y
            // axis, which swings its upward normal towards +x.
            const double angle = std::numbers::pi / 2 * side, x = std::cos(angle), y = std::sin(angle);
            TYVDynRigidBody* wall = Add(Keep(factory->CreatePlane()), {-half * x, -half * y, 0});
            wall->RotateAroundAxis(-half * x, -half * y, 0, std::numbers::pi / 2, -y, x, 0);
            wall->SetFixed(true);
        }
    }
    /// Turned anyhow, in layers of `width` × `width`; they stay awake.
    void Pour(const std::vector<TYVDynShape*>& shapes, int nb, int width, double gap, double height) {
        for (int i = 0; i < nb; ++i) {
            // Counts columns first, then rows, then layers, centred on the z axis. For i = 300,
            // width 16, gap 1.2 and height 3.5 this is column 12, row 2, layer 1, hence (5.4,
            // -6.6, 4.7).
            const double middle = 0.5 * (width - 1);
            const Vector at{gap * (i % width - middle), gap * (i / width % width - middle),
                            height + gap * (i / width / width)};
            TYVDynRigidBody* body = Add(shapes[static_cast<std::size_t>(i) % shapes.size()], at);
            // Angle and axis follow from i, so every run pours alike. The 0.5 keeps the axis from
            // ever being zero.
            body->RotateAroundAxis(at.x, at.y, at.z, i, std::cos(i), std::sin(i), 0.5);
            body->SetAutoSleep(false);
        }
    }
    /// Boxes, balls, capsules, cylinders and prisms, about half a metre wide.
    std::vector<TYVDynShape*> MakeAllKinds() {
        // Corners 0 to 2 are the lower end of the prism and 3 to 5 the upper one. The lower end is
        // listed as 0, 2, 1, the other way round from the upper one, so that both face outwards;
        // the sides take two triangles each.
        const double h = 0.2, r = 0.25, corners[] = {r, 0, -h, -r, r, -h, -r, -r, -h, r, 0, h, -r, r, h, -r, -r, h};
        const int triangles[] = {0, 2, 1, 3, 4, 5, 0, 1, 4, 0, 4, 3, 1, 2, 5, 1, 5, 4, 2, 0, 3, 2, 3, 5};
        TYVDynMesh* prism = Keep(factory->CreateMesh(6, 8, corners, triangles));
        return {Keep(factory->CreateBox(0.3, 0.2, 0.25)), Keep(factory->CreateSphere(0.25)),
                Keep(factory->CreateCapsule(0.25, 0.15, 0.15)), Keep(factory->CreateCylinder(0.2, 0.25)), prism};
    }

    /// Convex, with 50 corners on a flat ellipsoid.
    TYVDynMesh* MakeStone(double radius) {
        std::vector<double> corners;
        for (int i = 0; i < 50; ++i) {  // on a spiral
            // The heights are evenly spaced from -0.98 to 0.98 and so miss the poles, where r
            // would be 0 and corners would crowd. The factor 0.7 flattens the ball but leaves each
            // point a corner of the hull.
            const double z = (2 * i + 1) / 50.0 - 1, r = radius * std::sqrt(1 - z * z), angle = 2.4 * i;
            corners.insert(corners.end(), {r * std::cos(angle), r * std::sin(angle), 0.7 * radius * z});
        }
        // The points have no triangles yet; the hull operation supplies the faces.
        TYVDynMesh* cloud = Keep(factory->CreateMesh(50, 0, corners.data(), nullptr));
        TYVDynConvexHullOp* tool =
            TYVDynCreateConvexHullOp(*factory->GetMemAllocator(), *factory, *cloud, TYVDynConvexHullMode_Exact);
        tool->Run();
        // Kept by the scene, because the stone is used long after the tool is gone.
        TYVDynMesh* stone = Keep(tool->GetResultMesh());
        TYVDynRemoveToolOp(tool);
        return stone;
    }
    /// Three bars that cross in the middle.
    TYVDynCompound* MakeJack() {
        TYVDynCompound* jack = Keep(factory->CreateCompound(3));
        const double middle[] = {0, 0, 0}, straight[] = {0, 0, 0, 1}, a = 0.5, b = 0.12;
        // The sizes are halves, so each bar is 1 m long and 0.24 m thick, and the three lie along
        // x, y and z.
        for (TYVDynBox* bar : {factory->CreateBox(a, b, b), factory->CreateBox(b, a, b), factory->CreateBox(b, b, a)})
            jack->AddPart(Keep(bar), middle, straight, nullptr);
        return jack;
    }

    /// After each step `then(i)` may change something.
    template <class Function>
    void Run(benchmark::State& state, int nbSteps, Function then) {
        // Takes the thread count from the benchmark argument, so anything simulated before Run
        // uses the solver's default.
        solver->SetNbThreads(static_cast<int>(state.range()));
        const auto start = std::chrono::steady_clock::now();
        for (auto _ : state) {
            for (int i = 0; i < nbSteps; ++i) {
                solver->Simulate();
                // Runs inside the timed span, so the changes a scene makes count towards its
                // steps.
                then(i);
            }
        }
        const std::chrono::duration<double> passed = std::chrono::steady_clock::now() - start;
        // Divides by the steps of one pass, which is right only because SetUp fixes the passes at
        // one. For example, 300 steps in 0.6 s give 2 ms a step, five times real time.
        const double seconds = passed.count() / nbSteps;
        state.counters["ms_a_step"] = 1e3 * seconds;
        state.counters["times_real_time"] = step / seconds;
    }
    void Run(benchmark::State& state, int nbSteps) {
        Run(state, nbSteps, [](int) {});
    }

    static constexpr double step = 0.01;

private:
    VEQMemAllocator* allocator_ = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    // Must stay above solver and material, whose initialisers call Keep and so append to it.
    std::vector<TYVDynObject*> objects_;

public:
    TYVDynFactory* factory = TYVDynCreateFactory(allocator_, GetTYVDynInterfaceLevel(), nullptr);
    TYVDynSolver* solver = Keep(factory->CreateSolver(Keep(factory->CreateSolverConfig())));
    TYVDynMaterial* material = Keep(factory->CreateMaterial(/*restitution*/ 0.0, /*friction*/ 0.5));
    std::vector<TYVDynRigidBody*> bodies;
};

/// 500 bodies of five kinds on hills of 20,000 triangles.
void MixedBodiesOnHills(benchmark::State& state) {
    Scene scene;
    // 101 points a side make 100 × 100 cells of two triangles.
    constexpr int n = 101;
    std::vector<double> vertices;
    std::vector<int> triangles;
    for (int i = 0; i < n * n; ++i) {
        const double x = 0.5 * (i % n) - 25, y = 0.5 * (i / n) - 25;
        // The squared term bends the hills into a shallow bowl that rises by 6.25 in the middle of
        // each edge, which leads bodies back inwards.
        vertices.insert(vertices.end(), {x, y, 0.5 * std::sin(0.9 * x) * std::cos(0.8 * y) + 0.01 * (x * x + y * y)});
        if (i % n < n - 1 && i / n < n - 1)
            triangles.insert(triangles.end(), {i, i + 1, i + n + 1, i, i + n + 1, i + n});
    }
    TYVDynMesh* hills = scene.Keep(
        scene.factory->CreateMesh(n * n, static_cast<int>(triangles.size() / 3), vertices.data(), triangles.data()));
    // The hollows count here, so the mesh must not be treated as convex.
    hills->SetConvex(false);
    scene.Add(hills, {})->SetFixed(true);
    // The lowest layer reaches out to 9 m in x and y, where the ground is at most 1.62 + 0.5 high,
    // so 3.5 is clear of it.
    scene.Pour(scene.MakeAllKinds(), 500, 16, 1.2, 3.5);
    scene.Run(state, 300);
}

/// 200 capsules and cylinders fall into a bin and settle.
void RoundBodiesInABin(benchmark::State& state) {
    Scene scene;
    scene.AddBin(2.5);
    // Nine bodies a layer make 23 layers, the highest starting at 1.0 + 22 * 1.4 = 31.8 m.
    scene.Pour({scene.Keep(scene.factory->CreateCapsule(0.4, 0.25, 0.25)),
                scene.Keep(scene.factory->CreateCylinder(0.5, 0.25))},
               200, 3, 1.4, 1.0);
    scene.Run(state, 500);
}

/// 50 stones with 50 corners each.
void StonesInABin(benchmark::State& state) {
    Scene scene;
    scene.AddBin(1.5);
    // Stones of two sizes alternate. The gap of 1.1 exceeds the 1.0 m width of the larger one, so
    // none overlap at the start however they are turned.
    scene.Pour({scene.MakeStone(0.5), scene.MakeStone(0.4)}, 50, 2, 1.1, 1.0);
    scene.Run(state, 500);
}

/// 200 jacks, which hook into each other.
void JacksInABin(benchmark::State& state) {
    Scene scene;
    scene.AddBin(2.0);
    // A jack reaches about 0.53 m from its middle, so with a gap of 1.3 they start apart and get
    // entangled only as they fall.
    scene.Pour({scene.MakeJack()}, 200, 3, 1.3, 1.0);
    scene.Run(state, 500);
}

/// 5,000 bodies of five kinds fall on a floor, each by itself.
void BodiesSideBySide(benchmark::State& state) {
    Scene scene;
    scene.AddFloor();
    // A width of 71 has room for 5,041 bodies, so all lie in a single layer and none lands on
    // another.
    scene.Pour(scene.MakeAllKinds(), 5000, 71, 2.0, 0.6);
    scene.Run(state, 300);
}

/// A ball of 50 kg flies into a wall of 200 bricks.
void BallThroughAWall(benchmark::State& state) {
    Scene scene;
    scene.AddFloor();
    TYVDynBox* brick = scene.Keep(scene.factory->CreateBox(0.5, 0.25, 0.25));
    for (int i = 0; i < 200; ++i) {
        const int row = i / 20;
        // Ten rows of twenty bricks, each 1 m long and 0.5 m high. Odd rows are shifted by half a
        // brick: brick 20 stands at x = 0.5, z = 0.75, across the joint between two below.
        scene.Add(brick, {i % 20 + 0.5 * (row % 2), 0, 0.25 + 0.5 * row})->SetAutoSleep(false);
    }
    // Starts 5 m in front of the middle of the wall and reaches it after about a fifth of a
    // second.
    scene.Add(scene.Keep(scene.factory->CreateSphere(0.5)), {10, -5, 2}, 50.0)->SetLinearVelocity(0, 20, 2);
    scene.Run(state, 300);
}

/// 1,000 bodies of five kinds in a bin; in each step the two oldest leave it, and fall in from above again as new ones.
void BodiesThatComeAndGo(benchmark::State& state) {
    Scene scene;
    scene.AddBin(5.0);
    const std::vector<TYVDynShape*> shapes = scene.MakeAllKinds();
    // Skips the floor and the walls, which must stay.
    const std::size_t first = scene.bodies.size();
    scene.Pour(shapes, 1000, 10, 0.9, 1.0);
    std::size_t oldest = 0;
    scene.Run(state, 500, [&](int i) {
        for (const double y : {-4.0, 1.0}) {
            TYVDynRigidBody* old = scene.bodies[first + oldest];
            // The body has to leave the solver before its reference is given up, or the solver
            // would go on with a body the scene no longer owns.
            scene.solver->RemovePhysical(old);
            scene.factory->Release(old);
            // Add also appends the new body to the list. It moves into the slot of the old one and
            // the extra entry is dropped, or the destructor would release it twice. The shape is
            // that of the old body, since Pour chose by the same index.
            scene.bodies[first + oldest] = scene.Add(shapes[oldest % shapes.size()], {i % 8 - 3.5, y, 9.0});
            scene.bodies.pop_back();
            // Two a step for 500 steps is 1,000, so each poured body is exchanged exactly once.
            oldest = (oldest + 1) % 1000;
        }
    });
}

/// Boxes and balls lie on each other, ten layers deep.
template <int nb>
void Heap(benchmark::State& state) {
    Scene scene;
    scene.AddFloor();
    scene.Pour({scene.Keep(scene.factory->CreateBox(0.5, 0.5, 0.5)), scene.Keep(scene.factory->CreateSphere(0.5)),
                scene.Keep(scene.factory->CreateBox(0.4, 0.5, 0.6))},
               nb, static_cast<int>(std::lround(std::sqrt(nb / 10))), 1.3, 1.0);
    for (int i = 0; i < 150; ++i)  // until they have fallen
        scene.solver->Simulate();
    scene.Run(state, 100);
}

/// A hundred rows of a hundred boxes, which have fallen asleep.
struct SleepingBoxes : Scene {
    // Adds the floor first, so box i is entry i + 1 of bodies. The boxes start at rest on the
    // floor, 1 m apart, and unlike poured bodies they may fall asleep during the 400 steps, which
    // are not timed.
    SleepingBoxes() {
        solver->GetWorld()->SetBoxSize(500, 500, 500);  // the last box lies at 198 m, 198 m
        AddFloor();
        for (int i = 0; i < 10000; ++i)
            Add(box, GetPlace(i));
        for (int i = 0; i < 400; ++i)
            solver->Simulate();
    }
    // Box 137 is in column 37 of row 1, at (74, 2, 0.5).
    static Vector GetPlace(int i) { return {2.0 * (i % 100), 2.0 * (i / 100), 0.5}; }

    TYVDynBox* box = Keep(factory->CreateBox(0.5, 0.5, 0.5));
};

/// A ball rolls past 10,000 sleepers.
void SleepersAndOneBall(benchmark::State& state) {
    SleepingBoxes scene;
    // Rolls along y = -4, clear of the first row of boxes, whose sides are at y = -0.5, so it
    // wakes none by touching them.
    TYVDynRigidBody* ball = scene.Add(scene.Keep(scene.factory->CreateSphere(0.4)), {0, -4, 0.4});
    ball->SetLinearVelocity(2, 0, 0);
    ball->SetAutoSleep(false);
    scene.Run(state, 300);
}

/// 10,000 boxes sleep, and one of them is exchanged in each step.
void SleepersOfWhichOneIsExchanged(benchmark::State& state) {
    SleepingBoxes scene;
    scene.Run(state, 300, [&](int i) {
        // 37 has no factor in common with 10,000, so the 300 steps pick 300 different boxes,
        // spread over the rows: step 299 takes box 1,063.
        const int k = i * 37 % 10000;
        TYVDynRigidBody* body = scene.bodies[static_cast<std::size_t>(k) + 1];
        scene.solver->RemovePhysical(body);
        scene.factory->Release(body);
        // The new box takes over the place and the entry of the old one, so that entry k + 1 still
        // belongs to box k.
        scene.bodies[static_cast<std::size_t>(k) + 1] = scene.Add(scene.box, SleepingBoxes::GetPlace(k));
        scene.bodies.pop_back();
    });
}

/// 100 arms with six hinges, whose motors change their speeds twice a second.
void RobotArms(benchmark::State& state) {
    Scene scene;
    // Leaves the joints and motors as the work to be measured.
    scene.solver->SetCollisionDetectionEnabled(false);
    TYVDynBox* link = scene.Keep(scene.factory->CreateBox(0.05, 0.05, 0.2));
    std::vector<TYVDynHingeJoint*> hinges;
    for (int arm = 0; arm < 100; ++arm) {
        const double x = 2.0 * (arm % 10), y = 2.0 * (arm / 10);
        TYVDynRigidBody* last = scene.Add(link, {x, y, -0.2});
        last->SetFixed(true);
        for (int k = 0; k < 6; ++k) {
            // Links get lighter towards the tip, from 6 kg down to 1 kg. Each is 0.4 m long, so
            // hinge k lies where two of them meet, at 0.4 k.
            TYVDynRigidBody* next = scene.Add(link, {x, y, 0.4 * k + 0.2}, 6.0 - k);
            TYVDynHingeJoint* hinge = scene.Keep(scene.factory->CreateHingeJoint(last, next));
            hinge->SetAnchorPoint(x, y, 0.4 * k);
            // The comparisons give 0 or 1, so the axes go round in the order z, x, y.
            hinge->SetAxis(k % 3 == 1, k % 3 == 2, k % 3 == 0);
            scene.solver->AddJoint(hinge);
            hinges.push_back(hinge);
            last = next;
        }
    }
    scene.Run(state, 600, [&](int i) {
        if (i % 50 != 0) return;
        for (std::size_t k = 0; k < hinges.size(); ++k)
            hinges[k]->SetMotor((k + static_cast<std::size_t>(i) / 50) % 2 ? 0.5 : -0.5, /*torque*/ 2000.0);
    });
}

/// 60 figures of ten parts fall on the floor, with stops at every joint.
void FallingFigures(benchmark::State& state) {
    Scene scene;
    scene.AddFloor();
    TYVDynFactory& factory = *scene.factory;
    TYVDynCapsule* trunk = scene.Keep(factory.CreateCapsule(0.17, 0.14, 0.14));
    TYVDynCapsule* limb = scene.Keep(factory.CreateCapsule(0.1, 0.05, 0.05));
    TYVDynSphere* head = scene.Keep(factory.CreateSphere(0.1));
    // Joins two parts by a hinge about the y axis that turns only between the two stops. The rule
    // takes the contact between this pair away, so that the stops alone limit the bend; other
    // parts still collide.
    const auto join = [&](TYVDynRigidBody* a, TYVDynRigidBody* b, const Vector& at, double from, double to) {
        TYVDynHingeJoint* hinge = scene.Keep(factory.CreateHingeJoint(a, b));
        hinge->SetAnchorPoint(at.x, at.y, at.z);
        hinge->SetAxis(0, 1, 0);
        hinge->SetLowerLimit(from, 0);
        hinge->SetUpperLimit(to, 0);
        scene.solver->AddJoint(hinge);
        scene.Keep(scene.solver->CreateCollisionRule(NoCollisionNoReaction, a, b));
    };
    for (int figure = 0; figure < 60; ++figure) {
        const double x = 1.5 * (figure % 8), y = 1.5 * (figure / 8), z = 0.5;
        TYVDynRigidBody* body = scene.Add(trunk, {x, y, z + 1.2}, 30.0);
        body->SetLinearVelocity(0.5, 0, 0);
        join(body, scene.Add(head, {x, y, z + 1.65}, 4.0), {x, y, z + 1.52}, -0.5, 0.5);
        for (const double side : {-1.0, 1.0}) {
            for (const double top : {1.4, 0.9}) {  // shoulder and hip
                // Shoulders are 0.22 m from the middle and hips 0.1 m; the height tells which is
                // meant.
                const double beside = y + (top > 1.0 ? 0.22 : 0.1) * side;
                TYVDynRigidBody* upper = scene.Add(limb, {x, beside, z + top - 0.2}, 4.0);
                TYVDynRigidBody* lower = scene.Add(limb, {x, beside, z + top - 0.6}, 3.0);
                join(body, upper, {x, beside, z + top}, -1.0, 1.0);
                // Elbows and knees bend one way only, and opposite to each other: from -2.5 to 0
                // below a shoulder, from 0 to 2.5 below a hip.
                join(upper, lower, {x, beside, z + top - 0.4}, top > 1.0 ? -2.5 : 0.0, top > 1.0 ? 0.0 : 2.5);
            }
        }
    }
    scene.Run(state, 500);
}

void SetUp(benchmark::internal::Benchmark* scene) {
    // One pass only, because a scene cannot be rewound and Run counts the steps of one. Real time
    // is needed as well, since the CPU time of the main thread would leave out the work of the
    // other threads.
    scene->ArgName("threads")->Arg(1)->Arg(4)->Iterations(1)->Unit(benchmark::kMillisecond)->UseRealTime();
}

BENCHMARK(MixedBodiesOnHills)->Apply(SetUp);
BENCHMARK(RoundBodiesInABin)->Apply(SetUp);
BENCHMARK(StonesInABin)->Apply(SetUp);
BENCHMARK(JacksInABin)->Apply(SetUp);
BENCHMARK(BodiesSideBySide)->Apply(SetUp);
BENCHMARK(BallThroughAWall)->Apply(SetUp);
BENCHMARK(BodiesThatComeAndGo)->Apply(SetUp);
BENCHMARK(Heap<1000>)->Apply(SetUp);
BENCHMARK(Heap<10000>)->Apply(SetUp);
BENCHMARK(SleepersAndOneBall)->Apply(SetUp);
BENCHMARK(SleepersOfWhichOneIsExchanged)->Apply(SetUp);
BENCHMARK(RobotArms)->Apply(SetUp);
BENCHMARK(FallingFigures)->Apply(SetUp);

}  // namespace
