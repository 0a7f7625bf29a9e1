// A car of a ton starts, drives a bend and brakes.

#include <TYVDynamics/TYVDynamics.h>

#include <cmath>
#include <cstdio>
#include <numbers>
#include <vector>

// The exit code doubles as a test: 0 only if the car has come to rest, below 0.1 m/s, after the
// last phase; 1 if it still moves or no factory could be made.
int main() {
    VEQMemAllocator* allocator = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    TYVDynFactory* factory = TYVDynCreateFactory(allocator, GetTYVDynInterfaceLevel(), nullptr);
    if (!factory) return 1;
    std::vector<TYVDynObject*> objects;  // that the host has to give back
    // Returns the pointer with its own type, so that a creation can be wrapped in place and
    // nested, while the list remembers it for the release at the end. Each created object must
    // pass through here exactly once.
    const auto keep = [&](auto* object) {
        objects.push_back(object);
        return object;
    };

    TYVDynSolver* solver = keep(factory->CreateSolver(keep(factory->CreateSolverConfig())));
    solver->SetWorld(keep(factory->CreateWorld()));
    TYVDynMaterial* road = keep(factory->CreateMaterial(/*restitution*/ 0.0, /*friction*/ 0.9));
    TYVDynRigidBody* ground = keep(factory->CreateRigidBody(keep(factory->CreatePlane()), road));
    ground->SetFixed(true);
    solver->AddPhysical(ground);

    // Bodies show where chassis and wheels are. Only the vehicle that they make goes into the solver.
    constexpr double mass = 1000.0, halfLength = 2.0, halfWidth = 0.8, halfHeight = 0.3, wheelRadius = 0.3;
    TYVDynInertia* inertia = keep(factory->CreateInertia());
    // Close to a solid box of 4 x 1.6 x 0.6 m and 1000 kg, whose moments are about 243, 1363 and
    // 1547 kg m².
    const double moments[] = {300.0, 1400.0, 1500.0}, axes[] = {0.0, 0.0, 0.0, 1.0};
    inertia->SetMass(mass);
    inertia->SetPrincipalInertia(moments, axes);
    TYVDynBox* body = keep(factory->CreateBox(halfLength, halfWidth, halfHeight));
    TYVDynRigidBody* chassis = keep(factory->CreateRigidBody(body, road, inertia));
    chassis->SetPosition(0.0, 0.0, 0.5);

    TYVDynVehicle* car = keep(factory->CreateVehicle(chassis));
    TYVDynSphere* tyre = keep(factory->CreateSphere(wheelRadius));
    TYVDynWheel* wheels[4];  // the front ones first
    for (int i = 0; i < 4; ++i) {
        // Gives i = 0 to 3 the places front left, front right, rear left and rear right, relative
        // to the chassis. The body's position adds the chassis height: 0.5 - 0.2 = 0.3, exactly
        // the wheel radius above z = 0.
        const double x = i < 2 ? 1.3 : -1.3, y = i % 2 == 0 ? 0.9 : -0.9, z = -0.2;
        TYVDynRigidBody* place = keep(factory->CreateRigidBody(tyre, road));
        place->SetPosition(x, y, 0.5 + z);
        const double centre[] = {0.0, 0.0, 0.0}, down[] = {0.0, 0.0, -1.0};
        wheels[i] = keep(factory->CreateWheel(place));
        wheels[i]->SetAttachmentPoint(x, y, z);
        wheels[i]->SetAxle(0.0, 1.0, 0.0, 1);
        wheels[i]->SetRadius(wheelRadius);
        wheels[i]->SetRay(centre, down);
        car->AddWheel(wheels[i]);
    }
    // Comes after the loop, so that all four wheels belong to the car by then.
    car->Initialize(solver);
    car->SetMaterial(road);
    solver->AddVehicle(car);

    // Runs one phase and returns the speed at its end. Torques are totals, shared equally by four
    // wheels. Each call sets torque, brake and steering afresh, so nothing carries over from the
    // phase before.
    const auto drive = [&](const char* what, double seconds, double torque, double brake, double degrees) {
        for (int i = 0; i < 4; ++i) {
            wheels[i]->SetDriveTorque(torque / 4.0);
            wheels[i]->SetBrakeTorque(brake / 4.0);
            if (i < 2) wheels[i]->SetSteeringAngle(degrees * std::numbers::pi / 180.0);
        }
        // The small margin absorbs rounding in the summed time; without it, a sum just short of
        // the end would cost an extra step.
        for (const double end = solver->GetTime() + seconds - 1e-6; solver->GetTime() < end;)
            solver->Simulate();
        double x, y, z, vx, vy, vz;
        car->GetPosition(x, y, z);
        car->GetLinearVelocity(vx, vy, vz);
        const double speed = std::hypot(vx, vy);
        std::printf("%4.0f s  %-8s %5.1f km/h at (%5.1f m, %5.1f m)\n", solver->GetTime(), what, 3.6 * speed, x, y);
        return speed;
    };
    drive("stands", 1.0, 0.0, 0.0, 0.0);
    // 600 Nm at a radius of 0.3 m push with 2000 N, which is 2 m/s² for a ton, or roughly 8 m/s
    // after four seconds. Braking with 1500 Nm gives 5000 N, below the 8800 N or so that friction
    // 0.9 allows, and needs under two of its four seconds.
    drive("starts", 4.0, 600.0, 0.0, 0.0);
    drive("turns", 5.0, 0.0, 0.0, 5.0);
    const double speed = drive("brakes", 4.0, 0.0, 1500.0, 0.0);

    // Must precede the removal of the factory, which does the releasing; the allocator goes last.
    for (TYVDynObject* object : objects)
        factory->Release(object);
    TYVDynRemoveFactory(factory);
    TYVDynRemoveMemAllocator(allocator);
    return speed < 0.1 ? 0 : 1;
}
