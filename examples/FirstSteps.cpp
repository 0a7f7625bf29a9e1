// The first program of a host: six boxes and six balls slide over the ground, hit each other and come to rest.

#include <TYVDynamics/TYVDynamics.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <vector>

/// Hears why something does not move, or not as it should.
class Listener : public TYVDynMessageReceiverInterface {
    bool IsMessageLevelActive(TYVDynMessageLevel level) override { return level <= TYVDynMessageLevel_WARNING; }
    void ReceiveMessage(const TYVDynMessage* message) override { std::fprintf(stderr, "%s\n", message->text); }
};

int main() {
    VEQMemAllocator* allocator = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    int error = 0;
    TYVDynFactory* factory = TYVDynCreateFactory(allocator, GetTYVDynInterfaceLevel(), &error);
    if (!factory) return 1;
    Listener listener;
    factory->SetTYVDynMessageReceiver(&listener);

    // A simulation is a solver with a world. Everything here is in metres, kilograms and seconds.
    TYVDynSolverConfig* configuration = factory->CreateSolverConfig();
    TYVDynSolver* solver = factory->CreateSolver(configuration);
    TYVDynWorld* world = factory->CreateWorld();
    world->SetGravity(0.0, 0.0, -9.81);
    solver->SetWorld(world);

    // A body is a shape, a material and an inertia. Bodies may share them.
    const double half = 0.1, restitution = 0.3, friction = 0.4;
    TYVDynPlane* plane = factory->CreatePlane();
    TYVDynBox* cube = factory->CreateBox(half, half, half);
    TYVDynSphere* sphere = factory->CreateSphere(half);
    TYVDynMaterial* wood = factory->CreateMaterial(restitution, friction);
    TYVDynInertia* inertia = factory->CreateInertia();
    const double mass = 2.0, moment = mass * half * half / 2.0;
    const double moments[] = {moment, moment, moment}, axes[] = {0.0, 0.0, 0.0, 1.0};
    inertia->SetMass(mass);
    inertia->SetPrincipalInertia(moments, axes);

    TYVDynRigidBody* ground = factory->CreateRigidBody(plane, wood);
    ground->SetFixed(true);
    solver->AddPhysical(ground);

    // Two rows that fly towards each other, balls from the left and boxes from the right.
    std::vector<TYVDynRigidBody*> bodies;
    for (int i = 0; i < 12; ++i) {
        const bool isBall = i % 2 == 0;
        const double side = isBall ? -1.0 : 1.0;
        TYVDynRigidBody* body =
            factory->CreateRigidBody(isBall ? static_cast<TYVDynShape*>(sphere) : cube, wood, inertia);
        body->SetPosition(side * (0.5 + 0.1 * i), 0.02 * i, 0.3 + 0.1 * i);
        solver->AddPhysical(body);
        body->SetAngularDamping(0.99);  // nothing rolls for ever
        body->SetLinearVelocity(-2.0 * side, 0.0, 0.0);
        bodies.push_back(body);
    }

    TYVDynEventManager* events = solver->GetEventManager();
    solver->SetOutputTimeStep(0.25);
    std::puts("   time   highest   fastest   energy   contacts");
    for (int row = 0; row <= 16; ++row) {
        double highest = 0.0, fastest = 0.0, energy = 0.0;
        for (const TYVDynRigidBody* body : bodies) {
            double x, y, z, vx, vy, vz;
            body->GetPosition(x, y, z);
            body->GetLinearVelocity(vx, vy, vz);
            highest = std::max(highest, z);
            fastest = std::max(fastest, std::hypot(vx, vy, vz));
            energy += body->GetKineticEnergy() + body->GetGravityPotentialEnergy();
        }
        std::printf("%5.2f s   %5.2f m  %4.2f m/s  %5.1f J   %8d\n", solver->GetTime(), highest, fastest, energy,
                    events->GetNbCollisionEvents());
        solver->Simulate();
    }

    // The host gives back what it has created; the order does not matter.
    for (TYVDynRigidBody* body : bodies)
        factory->Release(body);
    TYVDynObject* const others[] = {configuration, solver, world, plane, cube, sphere, wood, inertia, ground, events};
    for (TYVDynObject* object : others)
        factory->Release(object);
    TYVDynRemoveFactory(factory);
    TYVDynRemoveMemAllocator(allocator);
}
