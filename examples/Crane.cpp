// A crane lifts a load: a ram pulls in the rope, which runs over a pulley at the tip of the jib. A strut holds the jib.
// What it bears goes to Crane.csv, for a spreadsheet or a plotting program.
//
//   hinge o==[ram]=====o pulley
//         |    /       |
//    mast |  / strut   |
//         |/           □ load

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

    // Bodies without a shape do not collide.
    const auto addBody = [&](double mass, double x, double z) {
        const double moment = mass / 3.0, moments[] = {moment, moment, moment}, axes[] = {0.0, 0.0, 0.0, 1.0};
        TYVDynInertia* inertia = keep(factory->CreateInertia());
        inertia->SetMass(mass);
        inertia->SetPrincipalInertia(moments, axes);
        TYVDynRigidBody* body = keep(factory->CreateRigidBody(nullptr, nullptr, inertia));
        body->SetPosition(x, 0.0, z);
        solver->AddPhysical(body);
        return body;
    };
    const double jibMass = 60.0, ramMass = 5.0, loadMass = 100.0;
    TYVDynRigidBody* mast = addBody(1.0, 0.0, 0.0);
    TYVDynRigidBody* jib = addBody(jibMass, 1.0, 3.0);
    TYVDynRigidBody* ram = addBody(ramMass, 1.5, 3.0);
    TYVDynRigidBody* load = addBody(loadMass, 2.0, 0.5);
    mast->SetFixed(true);

    TYVDynHingeJoint* hinge = keep(factory->CreateHingeJoint(mast, jib));
    hinge->SetAnchorPoint(0.0, 0.0, 3.0);
    hinge->SetAxis(0.0, 1.0, 0.0);
    solver->AddJoint(hinge);

    // A strut is a stiff spring between two points: a steel tube of 2 cm², so long as it is.
    const double length = std::sqrt(2.0);
    TYVDynSpring* strut = keep(factory->CreateSpring(mast, jib));
    strut->SetPointA(0.0, 0.0, 2.0);
    strut->SetPointB(1.0, 0.0, 3.0);
    strut->SetRestLength(length);
    strut->SetStiffness(2.1e11 * 2e-4 / length);
    strut->SetDamping(1e5);  // its joints rub
    solver->AddSpring(strut);

    // The rope ties two slides: the load rises as the ram goes back.
    const auto addSlider = [&](TYVDynRigidBody* body, double x, double z, double ax, double az) {
        TYVDynSliderJoint* slider = keep(factory->CreateSliderJoint(jib, body));
        slider->SetAnchorPoint(x, 0.0, z);
        slider->SetAxis(ax, 0.0, az);
        solver->AddJoint(slider);
        return slider;
    };
    TYVDynSliderJoint* cylinder = addSlider(ram, 1.5, 3.0, 1.0, 0.0);
    TYVDynSliderJoint* way = addSlider(load, 2.0, 0.5, 0.0, 1.0);
    TYVDynCableJoint* rope = keep(factory->CreateCableJoint(ram, load));
    rope->SetFirstAxisDirection(1.0, 0.0, 0.0);
    rope->SetSecondAxisDirection(0.0, 0.0, 1.0);
    rope->SetRatio(-1.0);
    rope->SetCoupledJoints(cylinder, way);
    rope->SetReactionForceComputed(true);
    solver->AddJoint(rope);
    cylinder->SetMotor(-0.5, 5000.0);  // metres a second, newtons

    std::FILE* file = std::fopen("Crane.csv", "w");
    if (!file) return 1;
    std::fputs("time (s),height of the load (m),rope (N),strut (N)\n", file);
    double x = 0.0, z = 0.0, inRope = 0.0, inStrut = 0.0;
    while (solver->GetTime() < 1.0) {
        double y, onA[6], onB[6];
        solver->Simulate();
        load->GetPosition(x, y, z);
        rope->GetReactionForces(onA, onB);
        inRope = onB[2];
        strut->GetForces(onA, onB);
        inStrut = std::hypot(onB[0], onB[2]);
        std::fprintf(file, "%.2f,%.4f,%.1f,%.1f\n", solver->GetTime(), z, inRope, inStrut);
    }
    std::fclose(file);

    // By paper: moments about the hinge. The strut pushes with an arm of half its length.
    const double moment = 9.81 * (jibMass * 1.0 + ramMass * 1.0 + loadMass * 2.0), expected = moment / (0.5 * length);
    std::printf("load at %.3f m; rope %.0f N, strut %.0f N, by paper %.0f N\n", z, inRope, inStrut, expected);
    for (TYVDynObject* object : objects)
        factory->Release(object);
    TYVDynRemoveFactory(factory);
    TYVDynRemoveMemAllocator(allocator);
    return std::abs(inStrut - expected) < 1e-3 * expected ? 0 : 1;
}
