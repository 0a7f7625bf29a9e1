// The mouse catches a wrecking ball, draws it back, swings it forward and lets go. It knocks a tower over.
//
//       o
//        \            □
//         \           □
//    <-  mouse  ->    □
//          ( )        □
//    ─────────────────────

#include <TYVDynamics/TYVDynamics.h>

#include <algorithm>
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

    constexpr double frame = 1.0 / 60.0;  // seconds from one picture to the next
    TYVDynSolver* solver = keep(factory->CreateSolver(keep(factory->CreateSolverConfig())));
    solver->SetWorld(keep(factory->CreateWorld()));
    solver->SetOutputTimeStep(frame);

    const auto add = [&](TYVDynShape* shape, double density, double x, double z) {
        TYVDynInertia* inertia = keep(factory->CreateInertia());
        TYVDynInertiaComputer scales(*allocator, keep(shape), density);
        scales.Run();
        scales.ApplyToInertiaObject(inertia);
        TYVDynRigidBody* body = keep(factory->CreateRigidBody(shape, nullptr, inertia));
        body->SetPosition(x, 0.0, z);
        solver->AddPhysical(body);
        return body;
    };
    TYVDynRigidBody* ground = keep(factory->CreateRigidBody(keep(factory->CreatePlane())));
    ground->SetFixed(true);
    solver->AddPhysical(ground);
    TYVDynRigidBody* ball = add(factory->CreateSphere(0.12), 2500.0, 0.0, 0.4);
    TYVDynHingeJoint* hinge = keep(factory->CreateHingeJoint(ground, ball));
    hinge->SetAnchorPoint(0.0, 0.0, 1.6);
    hinge->SetAxis(0.0, 1.0, 0.0);
    solver->AddJoint(hinge);
    TYVDynRigidBody* top = nullptr;
    for (const double z : {0.1, 0.3, 0.5, 0.7})
        top = add(factory->CreateBox(0.1, 0.1, 0.1), 500.0, 0.6, z);

    // What is under the mouse, and where, the host's picture tells. A frame on the body remembers that place.
    TYVDynPositionableNode* caught = keep(factory->CreatePositionableNode());
    ball->AddChild(caught);
    caught->SetWorldPosition(0.0, -0.12, 0.4);

    TYVDynKeyframedController* hand = keep(solver->GetKeyframedController());
    constexpr double maxForce = 1000.0;  // about ten times the weight of the ball
    const auto drag = [&](double x, double z, double speed) {
        double mouse[] = {0.0, 0.0, 0.0};
        caught->GetWorldPosition(mouse[0], mouse[1], mouse[2]);
        const double start[] = {mouse[0], mouse[2]}, seconds = std::abs(x - start[0]) / speed;
        for (double time = 0.0; time < seconds; time += frame) {
            const double share = std::min((time + frame) / seconds, 1.0);
            double now[3];
            caught->GetWorldPosition(now[0], now[1], now[2]);
            mouse[0] = std::lerp(start[0], x, share);
            mouse[2] = std::lerp(start[1], z, share);
            hand->AddPointToPointMove(ball, now, mouse, true, maxForce, -1.0);
            solver->Simulate();
        }
    };
    const auto report = [&](const char* what) {
        double x, y, z, ofTop;
        top->GetPosition(x, y, ofTop);
        ball->GetPosition(x, y, z);
        std::printf("%4.1f s  %-11s ball at %5.2f m, %4.2f m high; top of the tower %4.2f m high\n", solver->GetTime(),
                    what, x, z, ofTop);
        return ofTop;
    };

    report("at rest");
    drag(-0.7, 0.6, 0.7);
    report("drawn back");
    drag(-0.1, 0.4, 2.5);
    ball->SetLinearVelocity(2.5, 0.0, 0.0);  // as the mouse has gone: without this, the ball would stop dead
    report("let go");
    while (solver->GetTime() < 3.0)
        solver->Simulate();
    const double left = report("a while on");

    for (TYVDynObject* object : objects)
        factory->Release(object);
    TYVDynRemoveFactory(factory);
    TYVDynRemoveMemAllocator(allocator);
    return left < 0.4 ? 0 : 1;  // it has fallen
}
