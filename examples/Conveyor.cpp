// A conveyor takes a box along and presses it against a buffer, which is a spring.
//
//     □ →      |/\/\/|=
//   ‾‾‾‾‾‾‾‾‾‾‾‾‾‾‾‾‾‾‾‾
//      → → → → → →

#include <TYVDynamics/TYVDynamics.h>

#include <cmath>
#include <cstdio>
#include <vector>

int main() {
    VEQMemAllocator* allocator = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    TYVDynFactory* factory = TYVDynCreateFactory(allocator, GetTYVDynInterfaceLevel(), nullptr);
    if (!factory) return 1;
    std::vector<TYVDynObject*> objects;  // that the host has to give back
    const auto keep = [&](auto* object) {
        objects.push_back(object);
        return object;
    };
    TYVDynSolver* solver = keep(factory->CreateSolver(keep(factory->CreateSolverConfig())));
    solver->SetWorld(keep(factory->CreateWorld()));

    // The belt stands still, but its surface moves: that is a matter of its material. It pushes at each of the box's
    // four corners, as hard as friction lets it when the limit is a quarter of the weight.
    const double friction = 0.3, mass = 10.0, weight = 9.81 * mass, half = 0.1;
    const double velocity[] = {1.0, 0.0, 0.0};  // metres a second
    TYVDynMaterial* rubber = keep(factory->CreateMaterial(0.0, friction));
    TYVDynMaterial* wood = keep(factory->CreateMaterial(0.0, friction));
    rubber->SetMotor(velocity, nullptr, nullptr, weight / 4.0, nullptr, true);
    TYVDynRigidBody* belt = keep(factory->CreateRigidBody(keep(factory->CreateBox(2.0, 0.3, 0.05)), rubber));
    belt->SetPosition(2.0, 0.0, -0.05);
    belt->SetFixed(true);
    solver->AddPhysical(belt);

    TYVDynBox* shape = keep(factory->CreateBox(half, half, half));
    TYVDynInertia* inertia = keep(factory->CreateInertia());
    TYVDynInertiaComputer* scales =
        TYVDynCreateInertiaComputer(*allocator, nullptr, shape, mass / (8.0 * half * half * half));
    scales->Run();
    scales->ApplyToInertiaObject(inertia);
    TYVDynRemoveToolOp(scales);
    TYVDynRigidBody* box = keep(factory->CreateRigidBody(shape, wood, inertia));
    box->SetPosition(0.2, 0.0, half);
    solver->AddPhysical(box);
    box->SetAutoSleep(false);  // or it would tell nothing once it rests

    // Springs that only push, from the box to a post: they act as soon as it is nearer than their length.
    const double post = 3.0, length = 1.0, stiffness = 500.0;
    TYVDynSpring* buffer = keep(factory->CreateSpring(belt, box));
    buffer->SetPointA(post, 0.0, half);
    buffer->SetPointB(0.2, 0.0, half);
    buffer->SetRestLength(length);
    buffer->SetStiffness(stiffness);
    buffer->SetDamping(100.0);
    buffer->SetSpringState(eCompression);
    solver->AddSpring(buffer);

    std::puts("   time       box      speed    buffer");
    double x, y, z, vx, vy, vz, onBelt[6], onBox[6];
    for (int row = 1; row <= 12; ++row) {
        while (solver->GetTime() < 0.5 * row - 1e-9)
            solver->Simulate();
        box->GetPosition(x, y, z);
        box->GetLinearVelocity(vx, vy, vz);
        buffer->GetForces(onBelt, onBox);
        std::printf("%5.2f s  %6.3f m  %5.2f m/s  %6.2f N\n", solver->GetTime(), x, vx, onBelt[0]);
    }
    std::printf("by paper the belt pushes with %.2f N\n", friction * weight);
    for (TYVDynObject* object : objects)
        factory->Release(object);
    TYVDynRemoveFactory(factory);
    TYVDynRemoveMemAllocator(allocator);
    return std::abs(onBelt[0] - friction * weight) < 1e-3 * weight ? 0 : 1;
}
