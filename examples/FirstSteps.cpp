// The first program of a host: a ball falls on the ground and bounces.

#include <TYVDynamics/TYVDynamics.h>

#include <cstdio>

int main() {
    VEQMemAllocator* allocator = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    int error = 0;
    TYVDynFactory* factory = TYVDynCreateFactory(allocator, GetTYVDynInterfaceLevel(), &error);
    if (!factory) return 1;

    TYVDynSolverConfig* configuration = factory->CreateSolverConfig();
    TYVDynSolver* solver = factory->CreateSolver(configuration);
    TYVDynWorld* world = factory->CreateWorld();
    world->SetGravity(0.0, 0.0, -9.81);
    solver->SetWorld(world);

    TYVDynPlane* plane = factory->CreatePlane();
    TYVDynRigidBody* ground = factory->CreateRigidBody(plane);
    ground->SetFixed(true);
    solver->AddPhysical(ground);

    const double radius = 0.1;
    TYVDynSphere* sphere = factory->CreateSphere(radius);
    TYVDynRigidBody* ball = factory->CreateRigidBody(sphere);
    ball->SetPosition(0.0, 0.0, 1.0 + radius);
    solver->AddPhysical(ball);

    solver->SetOutputTimeStep(0.1);
    for (int i = 0; i <= 10; ++i) {
        double x, y, z;
        ball->GetPosition(x, y, z);
        std::printf("after %.1f s the ball is %.2f m above the ground\n", solver->GetTime(), z - radius);
        solver->Simulate();
    }

    // The host gives back what it has created; the order does not matter.
    TYVDynObject* const objects[] = {configuration, solver, world, plane, ground, sphere, ball};
    for (TYVDynObject* object : objects)
        factory->Release(object);
    TYVDynRemoveFactory(factory);
    TYVDynRemoveMemAllocator(allocator);
}
