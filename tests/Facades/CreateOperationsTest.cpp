/*
 * Tests how the library's factory and tools behave when memory runs out or an argument is wrong.
 * Creations and tools are repeated with a growing number of permitted allocations until they
 * succeed, and after each try the host's allocator must hold as many blocks as before. Two limits
 * are used in turn, one in the allocator of the TestFactory and one, nbNewsLeft, on the
 * allocations of the process. Other tests measure that large arrays come from the host's
 * allocator, and that a refused request sends exactly one message to the host.
 */
#include <TYVDynamics/TYVDynamics.h>
#include <gtest/gtest.h>

#include "tests/CountingNew.h"
#include "tests/Support/TestFactory.h"
#include "tests/Support/TestMeshes.h"

namespace {

/// The same as `ExpectNoLeakWithoutMemory` for what the library takes from the process: an exception would end the
/// test.
template <class Create>
void ExpectNullWithoutHeap(Create create) {
    TestFactory factory;
    for (int available = 0; available < 1000; ++available) {
        // Counted anew in each round, before the limit is set, so a block left behind is reported
        // for the round that lost it.
        const int nbBlocks = factory.allocator.GetNbBlocksOut();
        nbNewsLeft = available;
        TYVDynObject* object = create(static_cast<TYVDynFactory&>(factory));
        // The limit has to be lifted before the release and the check, because a failing EXPECT
        // allocates memory for its own message.
        nbNewsLeft = -1;
        factory->Release(object);
        EXPECT_EQ(factory.allocator.GetNbBlocksOut(), nbBlocks) << "with memory for " << available << " allocations";
        // The first object that comes out ends the search; with fewer allocations the result was
        // null, and Release was called with that null as well.
        if (object) return;
    }
    FAIL() << "no success with any number of allocations";
}

TEST(CreateOperations, LeaveNothingBehindWithoutMemory) {
    using Factory = TYVDynFactory;
    // Static, so that the lambdas below can use the arrays without a capture; only a lambda that
    // captures nothing converts to a plain function pointer. The sphere set takes its fourth array
    // from heights + 1, which gives it 1 and 2 where the others have 0 and 1.
    static constexpr double heights[] = {0, 1, 2, 3};
    static constexpr double corners[] = {0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1};
    // The four faces of a tetrahedron. Neighbours run along their common edge in opposite
    // directions, for example 0 to 2 in the first face and 2 to 0 in the third, so the surface is
    // closed and evenly oriented.
    static constexpr int triangles[] = {0, 2, 1, 0, 1, 3, 0, 3, 2, 1, 2, 3};
    const std::pair<const char*, TYVDynObject* (*)(Factory&)> operations[] = {
        {"solver configuration", [](Factory& f) -> TYVDynObject* { return f.CreateSolverConfig(); }},
        {"solver",
         [](Factory& f) -> TYVDynObject* {
             // With little memory this may be null and is passed on as it is. It is released here
             // in either case, because the caller releases only the solver it gets back, and a
             // configuration still held would count as left behind.
             TYVDynSolverConfig* configuration = f.CreateSolverConfig();
             TYVDynSolver* solver = f.CreateSolver(configuration);
             f.Release(configuration);
             return solver;
         }},
        {"world", [](Factory& f) -> TYVDynObject* { return f.CreateWorld(); }},
        {"height field", [](Factory& f) -> TYVDynObject* { return f.CreateHeightField(2, 2, 1, 1, heights); }},
        {"sphere set",
         [](Factory& f) -> TYVDynObject* { return f.CreateSphereSet(2, heights, heights, heights, heights + 1); }},
        {"mesh", [](Factory& f) -> TYVDynObject* { return f.CreateMesh(4, 4, corners, triangles); }},
        {"matrix", [](Factory& f) -> TYVDynObject* { return f.CreateRealMatrix(2, 2, heights); }},
        {"quad mesh", [](Factory& f) -> TYVDynObject* { return f.CreateSquareQuadMesh(1, 2); }},
        {"compound", [](Factory& f) -> TYVDynObject* { return f.CreateCompound(3); }},
        {"material", [](Factory& f) -> TYVDynObject* { return f.CreateMaterial(0.5, 0.5); }},
        {"node", [](Factory& f) -> TYVDynObject* { return f.CreatePositionableNode(); }},
        {"flexible node", [](Factory& f) -> TYVDynObject* { return f.CreateFlexibleNode(); }},
        {"flexible descriptor", [](Factory& f) -> TYVDynObject* { return f.CreateFlexibleDescriptor(); }},
        {"body with its inertia", [](Factory& f) -> TYVDynObject* { return f.CreateRigidBody(nullptr); }},
        {"collidable", [](Factory& f) -> TYVDynObject* { return f.CreateCollidable(nullptr); }},
        {"spring",
         [](Factory& f) -> TYVDynObject* {
             // One body serves as both ends of the spring. The reference to it is given up before
             // returning, so releasing the spring must be enough to free everything.
             TYVDynRigidBody* body = f.CreateRigidBody(nullptr);
             TYVDynSpring* spring = f.CreateSpring(body, body);
             f.Release(body);
             return spring;
         }},
        {"optimizer", [](Factory& f) -> TYVDynObject* { return f.CreateOptimizerRemodeling(); }},
        {"force",
         [](Factory& f) -> TYVDynObject* {
             TYVDynRigidBody* body = f.CreateRigidBody(nullptr);
             TYVDynForce* force = f.CreateForce(body);
             f.Release(body);
             return force;
         }},
        {"joint",
         [](Factory& f) -> TYVDynObject* {
             // Memory can run out between the two, so the joint may be asked for with one body and
             // one null. Both are released whatever came out.
             TYVDynRigidBody *a = f.CreateRigidBody(nullptr), *b = f.CreateRigidBody(nullptr);
             TYVDynHingeJoint* joint = f.CreateHingeJoint(a, b);
             f.Release(a);
             f.Release(b);
             return joint;
         }},
        {"joint made of others",
         [](Factory& f) -> TYVDynObject* {
             TYVDynRigidBody *a = f.CreateRigidBody(nullptr), *b = f.CreateRigidBody(nullptr);
             TYVDynLineLineDistanceJoint* joint = f.CreateLineLineDistanceJoint(a, b, true);
             f.Release(a);
             f.Release(b);
             return joint;
         }},
        {"water", [](Factory& f) -> TYVDynObject* { return f.CreateBuoyancy(1000, 1); }},
        {"force field", [](Factory& f) -> TYVDynObject* { return f.CreateForceField(); }},
        {"layer", [](Factory& f) -> TYVDynObject* { return f.CreateCollisionLayer(); }},
        {"constraint model", [](Factory& f) -> TYVDynObject* { return f.CreateConstraintCollisionModel(); }},
        {"restitution model", [](Factory& f) -> TYVDynObject* { return f.CreateRestitutionCollisionModel(); }},
        {"area model", [](Factory& f) -> TYVDynObject* { return f.CreateAreaCollisionModel(); }},
        {"impact model", [](Factory& f) -> TYVDynObject* { return f.CreateImpactCollisionModel(); }},
    };
    for (const auto& [what, create] : operations) {
        SCOPED_TRACE(what);
        // The same creation runs against both limits: first the host's allocator, then the heap of
        // the process.
        ExpectNoLeakWithoutMemory(create);
        ExpectNullWithoutHeap(create);
    }
}

/// Runs a tool with memory for more and more allocations, of the host's allocator or of the process, until it succeeds.
/// Before that it must give nothing, leave nothing behind, and throw nothing.
void ExpectNothingWithoutMemory(const char* what, bool (*use)(TYVDynFactory&, TYVDynMesh&)) {
    TestFactory factory;
    const TestMesh torus = TestMesh::Torus(1.0, 0.4, 60);
    // The vectors are handed over as flat arrays from their first element on, which relies on
    // vertices and triangles being packed without gaps.
    TYVDynMesh* ring =
        factory->CreateMesh(static_cast<int>(torus.vertices.size()), static_cast<int>(torus.triangles.size()),
                            &torus.vertices[0].x, torus.triangles[0].data());
    ring->GetTYVDynMeshImpl().GetTopology();  // stays with the mesh once somebody has asked for it
    // Taken after the topology exists, so that the mesh and what stays with it belong to the
    // baseline.
    const int nbBlocks = factory.allocator.GetNbBlocksOut();
    for (const bool isOfHost : {true, false}) {
        bool isDone = false;
        // The steps grow with the number: 0, 1, 2, 3, 4, 6, 8, 11, 14, 18 and so on, by about a
        // quarter each. Small numbers are tried one by one, and the bound of 100000 is reached in
        // about fifty runs instead of 100000. Numbers in between are not tried.
        for (int available = 0; !isDone && available < 100000; available += 1 + available / 4) {
            // The store is written out because both arms must have the same type, here void; an
            // assignment would yield a value.
            isOfHost ? factory.allocator.FailAfter(available) : nbNewsLeft.store(available);
            isDone = use(factory, *ring);
            // Both limits are lifted whichever was set, before the assertion needs memory for its
            // message.
            factory.allocator.FailAfter(-1);
            nbNewsLeft = -1;
            ASSERT_EQ(factory.allocator.GetNbBlocksOut(), nbBlocks) << what << " with " << available;
        }
        EXPECT_TRUE(isDone) << what;
    }
    factory->Release(ring);
}

TEST(CreateOperations, LetToolsGiveNothingWithoutMemory) {
    ExpectNothingWithoutMemory("inertia", [](TYVDynFactory& factory, TYVDynMesh& mesh) {
        auto* tool = TYVDynCreateInertiaComputer(*factory.GetMemAllocator(), nullptr, &mesh, 1.0);
        const bool isDone = tool && tool->Run();
        // Also called with null, when the tool itself could not be created.
        TYVDynRemoveToolOp(tool);
        return isDone;
    });
    ExpectNothingWithoutMemory("hull", [](TYVDynFactory& factory, TYVDynMesh& mesh) {
        auto* tool =
            TYVDynCreateConvexHullOp(*factory.GetMemAllocator(), factory, mesh, TYVDynConvexHullMode_Approximated);
        const bool isDone = tool && tool->Run() == TYVDynSuccess;
        // The result is fetched before the tool is removed and released by itself afterwards,
        // since it belongs to the caller.
        TYVDynMesh* hull = tool ? tool->GetResultMesh() : nullptr;
        // A run that failed must not offer a result.
        EXPECT_TRUE(isDone || !hull);
        TYVDynRemoveToolOp(tool);
        factory.Release(hull);
        // Success means that a mesh came out, not just that the run said so; otherwise the search
        // goes on with more memory.
        return hull != nullptr;
    });
    ExpectNothingWithoutMemory("balls", [](TYVDynFactory& factory, TYVDynMesh& mesh) {
        auto* tool = TYVDynCreateSphereSetDecompOp(*factory.GetMemAllocator(), factory, mesh);
        if (tool) tool->SetDepth(2);
        const bool isDone = tool && tool->Run() == TYVDynSuccess;
        TYVDynShape* balls = tool ? tool->GetResultShape() : nullptr;
        EXPECT_TRUE(isDone || !balls);
        TYVDynRemoveToolOp(tool);
        factory.Release(balls);
        return balls != nullptr;
    });
    ExpectNothingWithoutMemory("convex parts", [](TYVDynFactory& factory, TYVDynMesh& mesh) {
        auto* tool = TYVDynCreateApproxConvexDecompOp(*factory.GetMemAllocator(), factory, mesh);
        const bool isDone = tool && tool->Run() == TYVDynSuccess;
        // After a failed run there must be no parts, not even those finished before memory ran
        // out.
        EXPECT_TRUE(isDone || !tool || tool->GetNbParts() == 0);
        TYVDynShape* body = tool ? tool->GetResultShape(true) : nullptr;
        TYVDynRemoveToolOp(tool);
        factory.Release(body);
        return body != nullptr;
    });
    ExpectNothingWithoutMemory("mesh of a shape", [](TYVDynFactory& factory, TYVDynMesh&) {
        // The sphere is made inside the tool's run, so its own creation is put under the limit
        // too. If it fails, no mesh is asked for, and both releases get null.
        TYVDynSphere* ball = factory.CreateSphere(1.0);
        TYVDynMesh* mesh = ball ? CreateTYVDynMeshFromTYVDynShape(factory, *ball, 0.1, 0.0) : nullptr;
        factory.Release(ball);
        factory.Release(mesh);
        return mesh != nullptr;
    });
}

TEST(CreateOperations, TakeLargeArraysFromTheHost) {
    constexpr int n = 1000;
    std::vector<double> numbers(3 * n);
    std::vector<int> triangles(3 * n);
    for (int i = 0; i < n; ++i) {
        for (int k = 0; k < 3; ++k) {
            // The values lie between 1 and 9, so they are positive wherever they are used below:
            // as coordinates, heights, matrix entries or the numbers of a sphere set.
            numbers[static_cast<std::size_t>(3 * i + k)] = 1.0 + i % (7 + k);
            // Three different indices per triangle, wrapping at the end: the last one is 999, 0,
            // 1.
            triangles[static_cast<std::size_t>(3 * i + k)] = (i + k) % n;
        }
    }
    const auto expect = [](const char* what, std::size_t least, auto create) {
        TestFactory factory;
        // Read after the factory has been made, so that its own needs do not count. The difference
        // is taken after the object is released, so it relies on GetNbBytes being a running total
        // and not what is held at the moment.
        const std::size_t before = factory.allocator.GetNbBytes();
        // The arrow operator gives the plain factory, so the generic lambdas work with its own
        // Create methods and not with the TestFactory around it.
        factory->Release(create(*factory.operator->()));
        EXPECT_GE(factory.allocator.GetNbBytes() - before, least) << what;
    };
    // With doubles of 8 bytes and ints of 4 these are 24000 and 12000 bytes, so the mesh has to
    // take at least 36000 from the host. The quad mesh, with room for 2000 triangles, has to take
    // 48000.
    constexpr std::size_t vertices = 3 * n * sizeof(double), indices = 3 * n * sizeof(int);
    expect("mesh", vertices + indices, [&](auto& f) { return f.CreateMesh(n, n, numbers.data(), triangles.data()); });
    expect("quad mesh", vertices + 2 * indices, [](auto& f) { return f.CreateSquareQuadMesh(1.0, 5); });
    expect("height field", n * sizeof(double),
           [&](auto& f) { return f.CreateHeightField(n / 2, 2, 1, 1, numbers.data()); });
    expect("matrix", n * sizeof(double), [](auto& f) { return f.CreateRealMatrix(n, 1); });
    const double* x = numbers.data();
    // One array is passed four times, yet the bound asks for room for four separate ones.
    expect("sphere set", 4 * n * sizeof(double), [&](auto& f) { return f.CreateSphereSet(n, x, x, x, x); });
}

TEST(Refusals, TellTheHostOnceWhatWasWrong) {
    const struct {
        // The start of the expected message; what follows it is left open.
        const char* text;
        // Makes one mistake and puts the objects it created into made, where they are released
        // after the check. A refused creation may put a null there.
        void (*ask)(TYVDynFactory&, std::vector<TYVDynObject*>& made);
    } requests[] = {
        {"TYVDynFactory::CreateMaterial: a coefficient is negative, or a friction or restitution above 1",
         [](auto& f, auto& made) { made.push_back(f.CreateMaterial(0.2, 1.2)); }},
        {"TYVDynFactory::CreateBox: a dimension is too small",
         [](auto& f, auto& made) { made.push_back(f.CreateBox(0.1, 0.1, 0.0)); }},
        {"TYVDynFactory::CreateSoftBody: an object or array is missing",
         [](auto& f, auto& made) { made.push_back(f.CreateSoftBody(nullptr, 1.0)); }},
        {"TYVDynFactory::CreateClothProperties: a coefficient is negative",
         [](auto& f, auto& made) { made.push_back(f.CreateClothProperties(-1, 1, 1, 1, 1, 1, 1)); }},
        {"TYVDynFactory::CreateHingeJoint: a body is missing",
         [](auto& f, auto& made) {
             made.push_back(f.CreateRigidBody(nullptr));
             // The null is checked here because it is not put into made.
             EXPECT_EQ(f.CreateHingeJoint(nullptr, static_cast<TYVDynRigidBody*>(made.back())), nullptr);
         }},
        {"TYVDynMaterial::SetFriction: a coefficient is negative or above 1",
         [](auto& f, auto& made) {
             auto* material = f.CreateMaterial(0.2, 0.5);
             made.push_back(material);
             EXPECT_EQ(material->SetFriction(1.2), TYVDynMaterial::badCoefficient);
         }},
        {"TYVDynBeamSectionRectangular::SetDimensions: the section is wider than high: swap its sides",
         [](auto& f, auto& made) {
             auto* section = f.CreateBeamSectionRectangular();
             made.push_back(section);
             EXPECT_FALSE(section->SetDimensions(0.03, 0.005));
             // The same two numbers the other way round are accepted. As one message in total is
             // allowed, this call must also be silent.
             EXPECT_TRUE(section->SetDimensions(0.005, 0.03));
         }},
        {"TYVDynAxisJoint::SetAxis: an axis has no length",
         [](auto& f, auto& made) {
             TYVDynRigidBody* body = f.CreateRigidBody(nullptr);
             auto* hinge = f.CreateHingeJoint(body, body);
             made.insert(made.end(), {body, hinge});
             hinge->SetAxis(0, 0, 0);
         }},
        {"TYVDynSolver::Simulate: the solver has no world",
         [](auto& f, auto& made) {
             TYVDynSolverConfig* configuration = f.CreateSolverConfig();
             TYVDynSolver* solver = f.CreateSolver(configuration);
             made.insert(made.end(), {configuration, solver});
             // Three refusals for the same reason may produce only one message.
             for (int i = 0; i < 3; ++i)
                 EXPECT_EQ(solver->Simulate(), TYVDynSolver::noWorld);
         }},
    };
    for (const auto& [text, ask] : requests) {
        SCOPED_TRACE(text);
        // A new factory and log for each request keep the message of one from being counted for
        // another.
        TestFactory factory;
        MessageLog messages;
        factory->SetTYVDynMessageReceiver(&messages);
        std::vector<TYVDynObject*> made;
        ask(factory, made);
        // Stops before entries[0] is read if nothing was reported, and also catches a second
        // report of the same mistake.
        ASSERT_EQ(messages.entries.size(), 1u);
        EXPECT_TRUE(messages.entries[0].text.starts_with(text)) << messages.entries[0].text;
        EXPECT_EQ(messages.entries[0].level, TYVDynMessageLevel_ERROR);
        for (TYVDynObject* object : made)
            factory->Release(object);
    }
}

}  // namespace
