// A cloth falls over a ball. The result goes to "Cloth.obj", a mesh file that common viewers open.

#include <TYVDynamics/TYVDynamics.h>

#include <cstdio>
#include <fstream>
#include <vector>

int main() {
    VEQMemAllocator* allocator = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    int error = 0;
    TYVDynFactory* factory = TYVDynCreateFactory(allocator, GetTYVDynInterfaceLevel(), &error);
    if (!factory) return 1;

    TYVDynSolverConfig* configuration = factory->CreateSolverConfig();
    TYVDynSolver* solver = factory->CreateSolver(configuration);
    TYVDynWorld* world = factory->CreateWorld();
    solver->SetWorld(world);
    solver->SetTimeStep(0.01);

    // No position is set for the ball. With its centre at the origin its top is at 0.25, just
    // under the cloth, which starts level at 0.3.
    TYVDynSphere* sphere = factory->CreateSphere(0.25);
    TYVDynRigidBody* ball = factory->CreateRigidBody(sphere);
    ball->SetFixed(true);
    solver->AddPhysical(ball);

    // A level square of a metre, as triangles.
    constexpr int n = 40;  // cells along a side
    std::vector<double> vertices;
    std::vector<int> triangles;
    // Vertices are stored row by row, n + 1 to a row, so the one at (i, j) has the index 41 i + j.
    // For i = 1, j = 2, a is 43 and b is 84, and the cell becomes the triangles 43, 84, 85 and 43,
    // 85, 44, both wound the same way. The last row and column add vertices but begin no cell,
    // hence the test.
    for (int i = 0; i <= n; ++i) {
        for (int j = 0; j <= n; ++j) {
            vertices.insert(vertices.end(), {static_cast<double>(i) / n - 0.5, static_cast<double>(j) / n - 0.5, 0.3});
            const int a = i * (n + 1) + j, b = a + n + 1;
            if (i < n && j < n) triangles.insert(triangles.end(), {a, b, b + 1, a, b + 1, a + 1});
        }
    }
    // Must match what the loops produced: 41 x 41 = 1681 vertices and 2 x 1600 = 3200 triangles.
    const int nbVertices = (n + 1) * (n + 1), nbTriangles = 2 * n * n;
    TYVDynMesh* mesh = factory->CreateMesh(nbVertices, nbTriangles, vertices.data(), triangles.data());

    // 300 grams a square metre; stiffness and damping along edges, across cells and for bending.
    TYVDynClothProperties* linen = factory->CreateClothProperties(0.3, 500.0, 2.0, 200.0, 0.0, 0.1, 0.0);
    TYVDynCloth* cloth = factory->CreateCloth(mesh, linen);
    cloth->SetGravityFromWorld(world);
    solver->AddCloth(cloth);

    std::puts("   time   lowest point");
    // Each pass prints first and then simulates 100 steps of 0.01 s. The table therefore shows 0
    // to 4 s, while the file written afterwards holds the state after 5 s.
    for (int second = 0; second <= 4; ++second) {
        // Starts above the initial height of 0.3, so that the first vertices replace it.
        double lowest = 1.0;
        for (int i = 0; i < nbVertices; ++i) {
            double position[3];
            bool fixed;
            cloth->GetVertex(i, position, &fixed);
            if (position[2] < lowest) lowest = position[2];
        }
        std::printf("%5d s   %8.3f m\n", second, lowest);
        for (int i = 0; i < 100; ++i)
            solver->Simulate();
    }

    std::ofstream file("Cloth.obj");
    for (int i = 0; i < nbVertices; ++i) {
        double position[3];
        bool fixed;
        cloth->GetVertex(i, position, &fixed);
        file << "v " << position[0] << ' ' << position[1] << ' ' << position[2] << '\n';
    }
    // Faces in this format count vertices from 1, the array from 0. Reusing the original triangles
    // relies on the cloth numbering its vertices like the mesh it was made from.
    for (std::size_t t = 0; t < triangles.size(); t += 3)
        file << "f " << triangles[t] + 1 << ' ' << triangles[t + 1] + 1 << ' ' << triangles[t + 2] + 1 << '\n';

    // All eight objects are released before the factory and the allocator they depend on are
    // removed.
    TYVDynObject* const objects[] = {configuration, solver, world, sphere, ball, mesh, linen, cloth};
    for (TYVDynObject* object : objects)
        factory->Release(object);
    TYVDynRemoveFactory(factory);
    TYVDynRemoveMemAllocator(allocator);
}
