// An arm whose motors the host controls by their torques. It stays where it is, also when somebody hangs a weight on
// it.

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
    solver->EnableRRMode();
    solver->SetTimeStep(0.001);

    // Two rods of 2 kg and half a metre, straight out from a post.
    TYVDynRigidBody* last = keep(factory->CreateRigidBody(nullptr));
    last->SetFixed(true);
    solver->AddPhysical(last);
    std::vector<TYVDynHingeJoint*> hinges;
    for (const double start : {0.0, 0.5}) {
        const double moments[] = {1e-3, 0.042, 0.042}, axes[] = {0.0, 0.0, 0.0, 1.0};
        TYVDynInertia* inertia = keep(factory->CreateInertia());
        inertia->SetMass(2.0);
        inertia->SetPrincipalInertia(moments, axes);
        TYVDynRigidBody* rod = keep(factory->CreateRigidBody(nullptr, nullptr, inertia));
        rod->SetPosition(start + 0.25, 0.0, 0.0);
        solver->AddPhysical(rod);
        hinges.push_back(keep(factory->CreateHingeJoint(last, rod)));
        hinges.back()->SetAnchorPoint(start, 0.0, 0.0);
        hinges.back()->SetAxis(0.0, -1.0, 0.0);
        solver->AddJoint(hinges.back());
        last = rod;
    }

    for (int step = 0; step < 2000; ++step) {
        if (step == 1000) {
            TYVDynForce* weight = keep(factory->CreateForce(last));
            weight->SetApplicationPoint(1.0, 0.0, 0.0);
            weight->SetForce(0.0, 0.0, -50.0);
            solver->AddForce(weight);
        }
        // Tells what is still missing, on top of all that acts: the torques of the last step are a part of that.
        solver->UpdateMatrices();
        for (TYVDynHingeJoint* hinge : hinges)
            hinge->SetDofActiveForce(0, hinge->GetDofActiveForce(0) + hinge->GetDofLockValue(0));
        solver->Simulate();
        if (step % 500 != 499) continue;
        std::printf("%3.1f s  shoulder %5.1f N m, elbow %5.1f N m\n", solver->GetTime(),
                    hinges[0]->GetDofActiveForce(0), hinges[1]->GetDofActiveForce(0));
    }

    double x, y, z;
    last->GetPosition(x, y, z);
    for (TYVDynObject* object : objects)
        factory->Release(object);
    TYVDynRemoveFactory(factory);
    TYVDynRemoveMemAllocator(allocator);
    return std::hypot(x - 0.75, z) < 1e-3 ? 0 : 1;
}
