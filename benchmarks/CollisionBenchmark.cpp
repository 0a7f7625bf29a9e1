/*
 * Times collision detection at three scales: one pair of shapes, one body on a mesh of about
 * 200,000 triangles, and a settled heap of 1,000 bodies. The pair and terrain benchmarks build
 * their shapes with the helpers at the top, get an operator for the two shapes, and then set
 * placements and run it in the timed loop, with a placement that changes from pass to pass. The
 * heap goes through the public factory and solver instead, and its detection is timed alone.
 * Shapes, meshes and the heap are built outside the timed loops.
 */
#include <TYVDynamics/TYVDynamics.h>
#include <benchmark/benchmark.h>

#include <chrono>
#include <cmath>
#include <limits>
#include <random>

#include "Collision/VEQDynCDOpGJK.h"
#include "Collision/VEQDynCollisionDetectionOpCreator.h"
#include "Driver/VEQDynSolver.h"
#include "GeometryOps/Bounds/ConvexHull.h"
#include "Shapes/Meshes/VEQDynMesh.h"
#include "Shapes/VEQDynBox.h"
#include "Shapes/VEQDynCapsule.h"
#include "Shapes/VEQDynCylinder.h"
#include "Shapes/VEQDynHeightField.h"
#include "Shapes/VEQDynPlane.h"
#include "Shapes/VEQDynSphere.h"
#include "Shapes/VEQDynSphereSet.h"

// Time for one pair of shapes, in contact or apart, for a body that rolls over a large mesh, and for a heap of bodies.

namespace {

// Has to be defined before the benchmarks are registered: AddPairs makes shapes during
// registration, before main, and the objects of one source file are initialised in the order of
// their definition.
VEQMemAllocator& allocator = *VEQMemAllocator::Create(TYVDynMemAllocatorType_Heap, nullptr);

// Arguments are taken by value, so the local arrays of a sphere set reach the constructor as plain
// pointers.
template <class Shape, class... Arguments>
VEQDynRef<VEQDynShape> Make(Arguments... arguments) {
    return VEQDynRef<VEQDynShape>::Adopt(new (allocator) Shape(allocator, arguments...));
}

// The triangles are indices into `vertices`; they stay right because the vertices are added in the
// same order.
VEQDynRef<VEQDynShape> MakeMesh(const std::vector<VEQTYV3Vector>& vertices,
                                const std::vector<std::array<int, 3>>& triangles, bool isConvex) {
    const VEQIPolyMeshCreator creator{&allocator};
    const auto polyMesh = VEQDynRef<VEQDynIPolyMesh>::Adopt(
        creator.CreatePolyMesh(static_cast<int>(vertices.size()), static_cast<int>(triangles.size())));
    for (const VEQTYV3Vector& vertex : vertices)
        polyMesh->AddVertex(vertex);
    for (const auto& [a, b, c] : triangles)
        polyMesh->AddTriangle(a, b, c);
    const auto mesh = VEQDynRef<VEQDynMesh>::Adopt(new (allocator) VEQDynMesh(allocator, *polyMesh, true));
    mesh->SetConvex(isConvex);
    mesh->OptimizeSupportMapping();
    return VEQDynRef<VEQDynShape>(mesh);
}

/// Points on a ball of radius 1, cut off at the bottom so that it has a face to lie on.
VEQDynRef<VEQDynShape> MakeHull(int nbVertices) {
    // The fixed seed gives the same hull on every call, so that runs can be compared.
    std::mt19937 random(1);
    std::normal_distribution<double> normal;
    std::vector<VEQTYV3Vector> vertices(static_cast<std::size_t>(nbVertices));
    for (VEQTYV3Vector& vertex : vertices) {
        // Three independent normal deviates favour no direction, so the points are spread evenly
        // over the ball once they are normalized.
        vertex = {normal(random), normal(random), normal(random)};
        vertex.Normalize();
        // Points below the cut, about a quarter of them, are lifted straight up into the plane z =
        // -0.5: (0.6, 0, -0.8) becomes (0.6, 0, -0.5).
        vertex.z = std::max(vertex.z, -0.5);
    }
    return MakeMesh(vertices, ComputeConvexHull(vertices), true);
}

// A square grid from -size to size in x and y, with n * n cells of two triangles each. The wanted
// number is rounded down: 200,000 gives n = 316 and thus 199,712 triangles, in cells 0.127 wide if
// size is 20. Ask for at least 2 triangles, or n is 0 and the coordinates are divided by it.
VEQDynRef<VEQDynShape> MakeTerrain(double size, double height, int nbTriangles) {
    const int n = static_cast<int>(std::sqrt(nbTriangles / 2.0));
    std::vector<VEQTYV3Vector> vertices;
    std::vector<std::array<int, 3>> triangles;
    for (int i = 0; i <= n; ++i) {
        for (int j = 0; j <= n; ++j) {
            const double x = size * (2.0 * i / n - 1.0), y = size * (2.0 * j / n - 1.0);
            vertices.push_back({x, y, height * std::sin(x) * std::cos(y)});
            // b is the neighbour of a in x and a + 1 the one in y, so both triangles run
            // counterclockwise seen from above.
            const int a = i * (n + 1) + j, b = a + n + 1;
            // The last row and column add their vertices but begin no cell.
            if (i == n || j == n) continue;
            triangles.push_back({a, b, b + 1});
            triangles.push_back({a, b + 1, a + 1});
        }
    }
    return MakeMesh(vertices, triangles, false);
}

// `eMesh` has no case of its own: it gets the hull of 30 points through the default.
VEQDynRef<VEQDynShape> MakeShape(int kind) {
    switch (kind) {
        case eSphere:
            return Make<VEQDynSphere>(0.7);
        case eBox:
            return Make<VEQDynBox>(0.7, 0.7, 0.7);
        case eCylinder:
            return Make<VEQDynCylinder>(0.7, 0.7);
        case eCapsule:
            return Make<VEQDynCapsule>(0.5, 0.2, 0.2);
        case eSphereSet: {
            // Four balls at the corners of a square 0.6 wide; with radii of 0.4, neighbours
            // overlap by 0.2.
            const double x[] = {-0.3, 0.3, 0.3, -0.3}, y[] = {-0.3, -0.3, 0.3, 0.3}, z[4] = {},
                         r[] = {0.4, 0.4, 0.4, 0.4};
            return Make<VEQDynSphereSet>(4, x, y, z, r);
        }
        case ePlane:
            return Make<VEQDynPlane>();
        case eHeightField: {
            // The vector fills itself with zeros, so the field is flat at height 0.
            const std::vector<double> heights(101 * 101);
            return Make<VEQDynHeightField>(101, 101, 5.0, 5.0, heights.data());
        }
        default:
            return MakeHull(30);
    }
}

/// Turned about the vertical, at a height.
VEQTYVTransformation Place(double height, double angle) {
    VEQTYVTransformation placement({0.1, 0.05, height}, {});
    // A quaternion with the real part first, hence the half angles.
    placement.SetOrientation(std::cos(angle / 2), 0, 0, std::sin(angle / 2));
    return placement;
}

/// Upside down, so that the flat side of a hull is on top.
const VEQTYVTransformation overturned({}, VEQTYV3x3Matrix::Diagonal(1, -1, -1));

/// Two bodies that move a little from call to call; the upper one rests on the lower one.
void RestingPair(benchmark::State& state) {
    const auto a = MakeShape(static_cast<int>(state.range(0))), b = MakeShape(static_cast<int>(state.range(1)));
    const auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *a, *b);
    // A plane or height field stays unturned at the origin with its surface at height 0; any other
    // second body is overturned.
    const bool isGround = b->GetKind() == ePlane || b->GetKind() == eHeightField;
    const auto isRound = [](const VEQDynShape& shape) {
        return shape.GetKind() == eSphere || shape.GetKind() == eCapsule;
    };
    // Place shifts the upper body sideways by 0.1 and 0.05. For two spheres of 0.7, a depth of
    // 1e-4 would leave the centres 1.4044 apart, more than the 1.4 at which they touch; with 0.1
    // the distance is 1.305 and they meet.
    const double depth = isRound(*a) || isRound(*b) ? 0.1 : 1e-4;  // round bodies touch beside their poles
    // The lower end of both bodies counts, because the second one is upside down and has its lower
    // side on top. Two boxes give 0.7 + 0.7 = 1.4.
    const double height = -a->GetExtent({0, 0, 1}, 0).lower - (isGround ? 0.0 : b->GetExtent({0, 0, 1}, 0).lower);
    double angle = 0.3;
    for (auto _ : state) {
        angle = angle > 0.4 ? 0.3 : angle + 1e-4;  // further round, the lower sides of two hulls miss each other
        op->SetPlacements(Place(height - depth, angle), isGround ? VEQTYVTransformation() : overturned);
        op->Run();
        // Keeps the compiler from dropping the work whose result nobody reads.
        benchmark::DoNotOptimize(op->GetContacts().data());
    }
    // The count is that of the last placement only; 0 tells that the bodies missed each other
    // there.
    state.counters["contacts"] = static_cast<double>(op->GetContacts().size());
}
/// All pairs of kinds that have an operator.
void AddPairs(benchmark::internal::Benchmark* benchmark) {
    // Both orders of a pair are tried, and each one that has an operator becomes a benchmark of
    // its own.
    const int kinds[] = {eSphere, eBox, eCylinder, eCapsule, eMesh, eSphereSet, ePlane, eHeightField};
    for (const int a : kinds) {
        for (const int b : kinds) {
            if (VEQDynCollisionDetectionOpCreator::CanOperatorBeCreated(*MakeShape(a), *MakeShape(b))) {
                benchmark->Args({a, b});
            }
        }
    }
}
BENCHMARK(RestingPair)->ArgNames({"a", "b"})->Apply(AddPairs);

/// Distance of two bodies that move a little from call to call, begun where the last search ended or anew.
void Distance(benchmark::State& state) {
    const auto a = MakeShape(static_cast<int>(state.range(0))), b = MakeShape(static_cast<int>(state.range(1)));
    VEQDynCDOpGJK op(allocator, *a, *b);
    op.proximityMode = VEQDynCollisionDetectionOp::eExactDistance;
    double angle = 0.3;
    for (auto _ : state) {
        angle += 1e-4;
        // Without `warm`, the direction kept from the last search is cleared, so each search
        // starts anew.
        if (state.range(2) == 0) op.SetSearchDirection({});
        // At a height of 2.5 the bodies stay apart at any angle, by 1.1 for two boxes, so the
        // angle may grow without a limit.
        op.SetPlacements(Place(2.5, angle), {});
        op.Run();
        benchmark::DoNotOptimize(op.GetDistance());
    }
}
BENCHMARK(Distance)->ArgNames({"a", "b", "warm"})->ArgsProduct({{eBox, eCylinder, eMesh}, {eBox, eMesh}, {0, 1}});

void RollOverTerrain(benchmark::State& state) {
    const auto terrain = MakeTerrain(20.0, 0.2, 200'000);
    // For `eMesh` a far finer hull takes the place of the one with 30 points.
    const auto body = state.range(0) == eMesh ? MakeHull(25'000) : MakeShape(static_cast<int>(state.range(0)));
    const auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *body, *terrain);
    // 1 cm less than the radius of either body, so that the round side sinks into the ground a
    // little.
    const double radius = state.range(0) == eMesh ? 0.99 : 0.69;
    op->Run();  // builds the mesh's tree
    double x = -15.0;
    for (auto _ : state) {
        // Turning back at 15 keeps the body well inside the terrain, which ends at 20.
        x = x > 15.0 ? -15.0 : x + 0.01;
        // The path runs along y = 0, where cos(y) is 1, so this is the height of the terrain right
        // below the centre.
        const double height = 0.2 * std::sin(x) + radius;
        VEQTYVTransformation placement({x, 0, height}, {});
        // Half of the angle x / 0.7, by which a ball of radius 0.7 turns when it rolls the
        // distance x without slipping.
        placement.SetOrientation(std::cos(x / 1.4), 0, std::sin(x / 1.4), 0);
        op->SetPlacements(placement, {});
        op->Run();
        benchmark::DoNotOptimize(op->GetContacts().data());
    }
    state.counters["contacts"] = static_cast<double>(op->GetContacts().size());
}
BENCHMARK(RollOverTerrain)->ArgName("body")->Arg(eSphere)->Arg(eMesh)->Unit(benchmark::kMicrosecond);

/// A cube on about 250 triangles of a flat floor.
void SlideOverTiles(benchmark::State& state) {
    const auto floor = MakeTerrain(20.0, 0.0, 200'000), body = MakeShape(eBox);
    const auto op = VEQDynCollisionDetectionOpCreator::CreateOperator(allocator, *body, *floor);
    op->Run();  // builds the mesh's tree
    double x = -15.0;
    for (auto _ : state) {
        x = x > 15.0 ? -15.0 : x + 0.01;
        // The lower face lies 1e-4 below the floor. It covers 1.4 * 1.4 = 1.96, and a cell 0.016,
        // which makes about 122 cells or 245 triangles.
        VEQTYVTransformation placement = Place(0.7 - 1e-4, 0.3);
        placement.SetVector(placement.GetVector() + VEQTYV3Vector(x, 0, 0));
        op->SetPlacements(placement, {});
        op->Run();
        benchmark::DoNotOptimize(op->GetContacts().data());
    }
    state.counters["contacts"] = static_cast<double>(op->GetContacts().size());
}
BENCHMARK(SlideOverTiles)->Unit(benchmark::kMicrosecond);

/// 1,000 convex bodies of all kinds that have fallen on each other.
class Heap {
public:
    Heap() {
        TYVDynSolverConfig* configuration = factory_->CreateSolverConfig();
        TYVDynWorld* world = factory_->CreateWorld();
        solver_ = factory_->CreateSolver(configuration);
        solver_->SetWorld(world);
        solver_->SetTimeStep(0.01);
        Add(factory_->CreatePlane(), 0, 0, 0)->SetFixed(true);
        // Ten layers of 10 by 10 bodies: number 237 is a cylinder at x = 7.7, y = 3.3, z = 2.8. As
        // 5 divides 10, the kind depends on the column in x alone.
        for (int i = 0; i < 1000; ++i)
            Add(MakeBody(i % 5), 1.1 * (i % 10), 1.1 * (i / 10 % 10), 0.6 + 1.1 * (i / 100))->SetAutoSleep(false);
        // Two seconds for the bodies to fall and pile up before their contacts are timed.
        for (int i = 0; i < 200; ++i)
            solver_->Simulate();
    }
    VEQDynCollisionDetection& GetDetection() { return solver_->GetTYVDynSolverImpl().GetCollisionDetection(); }

private:
    TYVDynShape* MakeBody(int kind) {
        switch (kind) {
            case 0:
                return factory_->CreateSphere(0.5);
            case 1:
                return factory_->CreateBox(0.5, 0.4, 0.3);
            case 2:
                return factory_->CreateCylinder(0.4, 0.4);
            case 3:
                return factory_->CreateCapsule(0.3, 0.25, 0.25);
            default:
                return MakeGem();
        }
    }
    /// 30 vertices.
    TYVDynShape* MakeGem() {
        // Seeded anew on each call, so all gems have the same form.
        std::mt19937 random(3);
        std::normal_distribution<double> normal;
        std::vector<VEQTYV3Vector> vertices(30);
        std::vector<double> coordinates;
        for (VEQTYV3Vector& vertex : vertices) {
            vertex = {normal(random), normal(random), normal(random)};
            vertex.Normalize();
            // The hull is computed at radius 1 and the mesh made at half that size; scaling all
            // points alike leaves the triangles valid.
            for (const double c : {vertex.x, vertex.y, vertex.z})
                coordinates.push_back(0.5 * c);
        }
        std::vector<int> triangles;
        for (const std::array<int, 3>& triangle : ComputeConvexHull(vertices))
            triangles.insert(triangles.end(), triangle.begin(), triangle.end());
        return factory_->CreateMesh(30, static_cast<int>(triangles.size() / 3), coordinates.data(), triangles.data());
    }
    TYVDynRigidBody* Add(TYVDynShape* shape, double x, double y, double z) {
        TYVDynRigidBody* body = factory_->CreateRigidBody(shape);
        body->SetPosition(x, y, z);
        solver_->AddPhysical(body);
        return body;
    }

    // Declared before `factory_`, whose initialiser writes to it; in the other order the 0 would
    // overwrite the result.
    int error_ = 0;
    TYVDynFactory* factory_ = TYVDynCreateFactory(&allocator, GetTYVDynInterfaceLevel(), &error_);
    TYVDynSolver* solver_;
};

/// One pass of collision detection. `fastest_us` is the best of all passes, which tells more on a busy machine; the CPU
/// time is that of all threads.
void DetectHeap(benchmark::State& state) {
    // Static, because the library calls this function several times, for each thread count and to
    // find the number of iterations. The 200 steps are thus paid once, and all thread counts work
    // on the same heap.
    static Heap heap;
    VEQDynCollisionDetection& detection = heap.GetDetection();
    detection.SetNbThreads(static_cast<int>(state.range(0)));
    double fastest = std::numeric_limits<double>::infinity();
    for (auto _ : state) {
        const auto start = std::chrono::steady_clock::now();
        detection.ComputeCollisions(false);
        const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
        fastest = std::min(fastest, time.count());
    }
    state.counters["fastest_us"] = fastest;
    state.counters["contacts"] = static_cast<double>(detection.GetCollisions().size());
}
// With several threads the number of iterations has to follow from elapsed time, not from the
// summed CPU time.
BENCHMARK(DetectHeap)
    ->ArgName("threads")
    ->Arg(1)
    ->Arg(2)
    ->Arg(4)
    ->Arg(8)
    ->Unit(benchmark::kMicrosecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();

}  // namespace
