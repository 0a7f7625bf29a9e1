// A motor drives a fan by a belt and a pair of gears. The fan's bearing rubs, and the motor feels it six times weaker.
//
//   motor (o)=========(  o  )  belt, 3 : 1
//                     ( gear ) gears, 2 : 1
//                     (  fan  )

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

    // Three shafts along y, each in a bearing of the frame. Bodies without a shape do not collide.
    TYVDynRigidBody* frame = keep(factory->CreateRigidBody(nullptr));
    frame->SetFixed(true);
    solver->AddPhysical(frame);
    struct Shaft {
        TYVDynRigidBody* body;
        TYVDynHingeJoint* bearing;
    };
    const auto addShaft = [&](double mass, double radius, double x) {
        const double moment = 0.5 * mass * radius * radius, moments[] = {0.5 * moment, moment, 0.5 * moment};
        const double axes[] = {0.0, 0.0, 0.0, 1.0};
        TYVDynInertia* inertia = keep(factory->CreateInertia());
        inertia->SetMass(mass);
        inertia->SetPrincipalInertia(moments, axes);
        TYVDynRigidBody* body = keep(factory->CreateRigidBody(nullptr, nullptr, inertia));
        body->SetPosition(x, 0.0, 0.0);
        body->SetAngularDamping(0.0);  // no air
        solver->AddPhysical(body);
        TYVDynHingeJoint* bearing = keep(factory->CreateHingeJoint(frame, body));
        bearing->SetAnchorPoint(x, 0.0, 0.0);
        bearing->SetAxis(0.0, 1.0, 0.0);
        solver->AddJoint(bearing);
        return Shaft{body, bearing};
    };
    const Shaft motor = addShaft(1.0, 0.05, 0.0), gear = addShaft(2.0, 0.1, 0.4), fan = addShaft(20.0, 0.2, 0.7);

    // B turns `ratio` times as fast as A: the same way on a belt, the other way where gears mesh.
    const auto couple = [&](const Shaft& a, const Shaft& b, double ratio) {
        TYVDynGearJoint* joint = keep(factory->CreateGearJoint(a.body, b.body));
        joint->SetFirstAxisDirection(0.0, 1.0, 0.0);
        joint->SetSecondAxisDirection(0.0, 1.0, 0.0);
        joint->SetRatio(ratio);
        joint->SetCoupledJoints(a.bearing, b.bearing);
        solver->AddJoint(joint);
    };
    couple(motor, gear, 1.0 / 3.0);
    couple(gear, fan, -1.0 / 2.0);

    // Friction needs the size of the pin: arm of the axial load, radius, length, and the torque of a preload.
    const double friction = 0.1, pinRadius = 0.02, pin[] = {0.0, pinRadius, 0.1, 0.0};
    fan.bearing->SetFrictionParameters(friction, 0.001, friction, 0.01);
    fan.bearing->SetSpringParameters(pin);
    motor.bearing->SetMotor(150.0, 5.0);  // radians a second, newton metres
    motor.bearing->SetReactionForceComputed(true);

    std::puts("   time      motor        fan    torque of the motor");
    double speed = 0.0, torque = 0.0;
    for (int row = 1; row <= 8; ++row) {
        double x, motorSpeed, z, onFrame[6], onMotor[6];
        while (solver->GetTime() < 0.25 * row - 1e-9)
            solver->Simulate();
        motor.body->GetAngularVelocity(x, motorSpeed, z);
        fan.body->GetAngularVelocity(x, speed, z);
        motor.bearing->GetReactionForces(onFrame, onMotor);  // three forces, then three torques
        torque = onMotor[4];
        std::printf("%5.2f s  %5.1f rad/s  %5.1f rad/s  %7.4f N m\n", solver->GetTime(), motorSpeed, speed, torque);
    }

    const double expected = friction * 20.0 * 9.81 * pinRadius / 6.0;
    std::printf("by paper it takes %.4f N m to keep the fan turning\n", expected);
    for (TYVDynObject* object : objects)
        factory->Release(object);
    TYVDynRemoveFactory(factory);
    TYVDynRemoveMemAllocator(allocator);
    return std::abs(speed + 25.0) < 0.01 && std::abs(torque - expected) < 1e-3 * expected ? 0 : 1;
}
