// A figure of ten parts falls down a flight of stairs.

#include <TYVDynamics/TYVDynamics.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <vector>

// Builds fixed stairs and a ground plane, then hangs capsule bodies together with cone joints and
// hinges, starting from the trunk. The lambdas put what they create into the solver and record it
// in one list, which is released at the end. The figure starts upright on the top step with a push
// along x. The exit code depends on the height of the trunk in the last printed row.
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
    for (int i = 0; i < 8; ++i) {
        // The tops go down from 1.6 m at x = 0 to 0.2 m at x = 2.1. Boxes take half sizes, so a
        // middle at height / 2 puts each base on the ground.
        const double height = 0.2 * (8 - i), depth = 0.3;
        TYVDynRigidBody* step = keep(factory->CreateRigidBody(keep(factory->CreateBox(depth / 2, 1.0, height / 2))));
        step->SetPosition(depth * i, 0.0, height / 2);
        step->SetFixed(true);
        solver->AddPhysical(step);
    }
    TYVDynRigidBody* ground = keep(factory->CreateRigidBody(keep(factory->CreatePlane())));
    ground->SetFixed(true);
    solver->AddPhysical(ground);

    // Capsules as heavy as water, upright, by the height of their middle above the feet.
    std::vector<TYVDynRigidBody*> parts;
    const auto addPart = [&](double y, double height, double halfLength, double radius) {
        TYVDynCapsule* shape = keep(factory->CreateCapsule(halfLength, radius, radius));
        TYVDynInertia* inertia = keep(factory->CreateInertia());
        TYVDynInertiaComputer computer(*allocator, shape, /*density*/ 1000.0);
        computer.Run();
        computer.ApplyToInertiaObject(inertia);
        parts.push_back(keep(factory->CreateRigidBody(shape, nullptr, inertia)));
        // 1.6 is the top of the first step. The shins end at 0.26 - 0.18 - 0.06 = 0.02, so the
        // figure starts 2 cm above it, without touching.
        parts.back()->SetPosition(0.0, y, 1.6 + height);
        solver->AddPhysical(parts.back());
        return parts.back();
    };
    // Jointed parts overlap where they meet, and a rule lets them.
    const auto let = [&](TYVDynRigidBody* a, TYVDynRigidBody* b) {
        keep(solver->CreateCollisionRule(NoCollisionNoReaction, a, b));
    };
    // `down` is the z direction of the cone axis and points from a to b: 1 for the head, -1 for
    // limbs that hang.
    const auto addBallJoint = [&](TYVDynRigidBody* a, TYVDynRigidBody* b, double y, double height, double down) {
        TYVDynConeJoint* joint = keep(factory->CreateConeJoint(a, b));
        joint->SetAnchorPoint(0.0, y, 1.6 + height);
        joint->SetConeAxis(0.0, 0.0, down);
        joint->SetConeAngles(1.0, 1.0);
        joint->SetFirstLimit(-0.5, 0.0);
        joint->SetSecondLimit(0.5, 0.0);
        solver->AddJoint(joint);
        let(a, b);
    };
    // Turning about +y by a positive angle swings a hanging part towards -x. So the knees, 0 to
    // 2.5, bend backwards, and the elbows, -2.5 to 0, bend forwards, the way the figure moves.
    const auto addHinge = [&](TYVDynRigidBody* a, TYVDynRigidBody* b, double y, double height, double from, double to) {
        TYVDynHingeJoint* joint = keep(factory->CreateHingeJoint(a, b));
        joint->SetAnchorPoint(0.0, y, 1.6 + height);
        joint->SetAxis(0.0, 1.0, 0.0);
        joint->SetLowerLimit(from, 0.0);
        joint->SetUpperLimit(to, 0.0);
        solver->AddJoint(joint);
        let(a, b);
    };

    TYVDynRigidBody* trunk = addPart(0.0, 1.2, 0.17, 0.14);
    addBallJoint(trunk, addPart(0.0, 1.65, 0.03, 0.1), 0.0, 1.52, 1.0);
    for (const double side : {-1.0, 1.0}) {
        TYVDynRigidBody* upperArm = addPart(0.22 * side, 1.25, 0.11, 0.05);
        TYVDynRigidBody* forearm = addPart(0.22 * side, 0.95, 0.11, 0.04);
        TYVDynRigidBody* thigh = addPart(0.1 * side, 0.68, 0.15, 0.08);
        TYVDynRigidBody* shin = addPart(0.1 * side, 0.26, 0.18, 0.06);
        addBallJoint(trunk, upperArm, 0.2 * side, 1.4, -1.0);
        addHinge(upperArm, forearm, 0.22 * side, 1.1, -2.5, 0.0);
        addBallJoint(trunk, thigh, 0.1 * side, 0.9, -1.0);
        addHinge(thigh, shin, 0.1 * side, 0.47, 0.0, 2.5);
    }
    // All parts get the same speed, so the joints are not pulled apart at the start.
    for (TYVDynRigidBody* part : parts)
        part->SetLinearVelocity(1.5, 0.0, 0.0);

    double lowest = 0.0;
    std::puts("  time   trunk at          fastest part");
    for (int row = 0; row <= 12; ++row) {
        double x, y, z, fastest = 0.0;
        trunk->GetPosition(x, y, z);
        for (const TYVDynRigidBody* part : parts) {
            double vx, vy, vz;
            part->GetLinearVelocity(vx, vy, vz);
            fastest = std::max(fastest, std::hypot(vx, vy, vz));
        }
        // Overwritten in each row: what remains is the height after 600 steps, since the 50 steps
        // after the last row are not looked at.
        lowest = z;
        std::printf("%4.1f s  %4.1f m, %3.1f m high  %4.1f m/s\n", solver->GetTime(), x, z, fastest);
        for (int step = 0; step < 50; ++step)
            solver->Simulate();
    }
    for (TYVDynObject* object : objects)
        factory->Release(object);
    TYVDynRemoveFactory(factory);
    TYVDynRemoveMemAllocator(allocator);
    // A trunk lying on the lowest step has its middle at 0.2 + 0.14 = 0.34 m and passes; one step
    // higher, at 0.54 m, it does not.
    return lowest < 0.5 ? 0 : 1;  // it has arrived at the bottom
}
