// A robot arm with two motors reaches down to a box, hooks it and puts it on a table.
//
//                __o elbow
//    shoulder o‾‾   |
//             |  __  v
//             | |  | box
//            ─┴─┴──┴─□───

#include <TYVDynamics/TYVDynamics.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <numbers>
#include <vector>

constexpr double upperArm = 0.5, forearm = 0.5, shoulderHeight = 0.6;  // metres

struct Angles {
    double shoulder, elbow;  // from the x axis down, and how far the forearm bends on
};

/// For the hand to be at this place: the triangle of both parts of the arm and the way to the hand.
Angles Reach(double x, double z) {
    const double down = shoulderHeight - z, distance = std::hypot(x, down);
    const double bend =
        std::acos((upperArm * upperArm + forearm * forearm - distance * distance) / (2.0 * upperArm * forearm));
    const double lift =
        std::acos((upperArm * upperArm + distance * distance - forearm * forearm) / (2.0 * upperArm * distance));
    return {std::atan2(down, x) - lift, std::numbers::pi - bend};
}

int main() {
    VEQMemAllocator* allocator = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    TYVDynFactory* factory = TYVDynCreateFactory(allocator, GetTYVDynInterfaceLevel(), nullptr);
    if (!factory) return 1;
    std::vector<TYVDynObject*> objects;  // that the host has to give back
    const auto keep = [&](auto* object) {
        objects.push_back(object);
        return object;
    };

    // Motors of single joints work in joint coordinates. `TYVDynPhysicalMotorController` turns one body against another
    // to an angle in the default mode, too.
    TYVDynSolver* solver = keep(factory->CreateSolver(keep(factory->CreateSolverConfig())));
    solver->SetWorld(keep(factory->CreateWorld()));
    solver->EnableRRMode();
    solver->SetTimeStep(0.005);

    const auto addBox = [&](double mass, double hx, double hy, double hz, double x, double z) {
        TYVDynInertia* inertia = keep(factory->CreateInertia());
        const double third = mass / 3.0, axes[] = {0.0, 0.0, 0.0, 1.0};
        const double moments[] = {third * (hy * hy + hz * hz), third * (hx * hx + hz * hz),
                                  third * (hx * hx + hy * hy)};
        inertia->SetMass(mass);
        inertia->SetPrincipalInertia(moments, axes);
        TYVDynRigidBody* body = keep(factory->CreateRigidBody(keep(factory->CreateBox(hx, hy, hz)), nullptr, inertia));
        body->SetPosition(x, 0.0, z);
        solver->AddPhysical(body);
        return body;
    };
    TYVDynRigidBody* ground = keep(factory->CreateRigidBody(keep(factory->CreatePlane())));
    ground->SetFixed(true);
    solver->AddPhysical(ground);
    addBox(1.0, 0.12, 0.2, 0.15, 0.4, 0.15)->SetFixed(true);  // table
    TYVDynRigidBody* load = addBox(2.0, 0.05, 0.05, 0.05, 0.75, 0.05);
    TYVDynRigidBody* upper = addBox(3.0, upperArm / 2, 0.04, 0.04, upperArm / 2, shoulderHeight);
    TYVDynRigidBody* lower = addBox(2.0, forearm / 2, 0.03, 0.03, upperArm + forearm / 2, shoulderHeight);
    // The parts of the arm overlap at the elbow, and the hand touches what it holds.
    keep(solver->CreateCollisionRule(NoCollisionNoReaction, upper, lower));
    keep(solver->CreateCollisionRule(NoCollisionNoReaction, lower, load));

    const auto addMotor = [&](TYVDynRigidBody* a, TYVDynRigidBody* b, double x, double strongest) {
        TYVDynHingeJoint* hinge = keep(factory->CreateHingeJoint(a, b));
        hinge->SetAnchorPoint(x, 0.0, shoulderHeight);
        hinge->SetAxis(0.0, 1.0, 0.0);
        solver->AddJoint(hinge);
        TYVDynDofMotorController* motor = keep(factory->CreateDofMotorController());
        motor->SetJoint(hinge, 0);
        motor->SetMotorType(TYVDyn_PositionMotor);
        motor->SetTargetAndMaxForce(0.0, strongest);
        solver->AddDofController(motor);
        return motor;
    };
    TYVDynDofMotorController* shoulder = addMotor(ground, upper, 0.0, 200.0);
    TYVDynDofMotorController* elbow = addMotor(upper, lower, upperArm, 100.0);

    // The targets move on evenly from one pose to the next.
    Angles pose = {0.0, 0.0};
    const auto moveTo = [&](const char* what, const Angles& target, double seconds) {
        const Angles start = pose;
        const double begin = solver->GetTime();
        for (double share = 0.0; share < 1.0;) {
            share = std::min((solver->GetTime() - begin + 0.005) / seconds, 1.0);
            const double eased = share * share * (3.0 - 2.0 * share);
            pose = {std::lerp(start.shoulder, target.shoulder, eased), std::lerp(start.elbow, target.elbow, eased)};
            shoulder->SetTargetAndMaxForce(pose.shoulder, 200.0);
            elbow->SetTargetAndMaxForce(pose.elbow, 100.0);
            solver->Simulate();
        }
        double x, y, z;
        load->GetPosition(x, y, z);
        std::printf("%5.1f s  %-14s box at %5.2f m, %4.2f m high; shoulder %6.1f N m, elbow %6.1f N m\n",
                    solver->GetTime(), what, x, z, shoulder->GetForceUsed(), elbow->GetForceUsed());
    };

    moveTo("reaches down", Reach(0.75, 0.1), 1.0);
    TYVDynHingeJoint* hook = keep(factory->CreateHingeJoint(lower, load));
    hook->SetAnchorPoint(0.75, 0.0, 0.1);
    hook->SetAxis(0.0, 1.0, 0.0);
    solver->AddJoint(hook);
    moveTo("lifts", Reach(0.75, 0.55), 1.0);
    moveTo("goes back", Reach(0.4, 0.55), 1.5);
    moveTo("puts down", Reach(0.4, 0.41), 1.0);
    solver->RemoveJoint(hook);
    moveTo("lets go", Reach(0.4, 0.6), 1.0);

    double x, y, z;
    load->GetPosition(x, y, z);
    for (TYVDynObject* object : objects)
        factory->Release(object);
    TYVDynRemoveFactory(factory);
    TYVDynRemoveMemAllocator(allocator);
    return std::abs(z - 0.35) < 0.001 ? 0 : 1;  // it stands on the table
}
