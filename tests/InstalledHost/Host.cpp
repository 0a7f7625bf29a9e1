#include <TYVDynamics/TYVDynamics.h>

int main() {
    VEQMemAllocator* allocator = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    TYVDynFactory* factory = TYVDynCreateFactory(allocator, GetTYVDynInterfaceLevel(), nullptr);
    TYVDynSolver* solver = factory->CreateSolver(factory->CreateSolverConfig());
    solver->SetWorld(factory->CreateWorld());
    solver->AddPhysical(factory->CreateRigidBody(factory->CreateSphere(0.1)));
    return solver->Simulate() == TYVDynSolver::done ? 0 : 1;
}
