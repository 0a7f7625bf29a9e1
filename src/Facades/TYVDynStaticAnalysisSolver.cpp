/*
 * Lets a host run a static analysis on a solver's model and choose its method and joint states.
 * The object is a thin front: settings are kept in a VEQDynStaticAnalysisSolver built on the given
 * solver. Joint states are set per joint and dof, beside one default state.
 */
#include <TYVDynamics/TYVDynStaticAnalysisSolver.h>

#include <TYVDynamics/TYVDynJoint.h>
#include <TYVDynamics/TYVDynSolver.h>

#include "Driver/VEQDynStaticAnalysisSolver.h"
#include "Facades/MemoryGuard.h"
#include "Frame/PublishObject.h"

TYVDynStaticAnalysisSolver* TYVDynFactory::CreateStaticAnalysisSolver(TYVDynSolver* solver) {
    // Without a solver there is nothing to analyse, so the result is null.
    return solver ? Create<TYVDynStaticAnalysisSolver>(allocator_, solver->GetTYVDynSolverImpl()) : nullptr;
}

TYVDynStaticAnalysisSolver::TYVDynStaticAnalysisSolver(VEQDynStaticAnalysisSolver& implementation,
                                                       TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

VEQDynStaticAnalysisSolver& TYVDynStaticAnalysisSolver::GetTYVDynStaticAnalysisSolverImpl() const {
    return static_cast<VEQDynStaticAnalysisSolver&>(*GetImplementation());
}

int TYVDynStaticAnalysisSolver::Run() {
    // The 1 belongs to the memory guard; the analysis itself reports through the implementation's
    // own result.
    return WithinMemory(*this, 1, [&] { return GetTYVDynStaticAnalysisSolverImpl().Run(); });
}

void TYVDynStaticAnalysisSolver::SetMethod(TYVDynStaticEquilibriumMethodEnum method) {
    GetTYVDynStaticAnalysisSolverImpl().method = method;
}

TYVDynStaticEquilibriumMethodEnum TYVDynStaticAnalysisSolver::GetMethod() const {
    return GetTYVDynStaticAnalysisSolverImpl().method;
}

void TYVDynStaticAnalysisSolver::SetDefaultJointState(TYVDynStaticEquilibriumJointStateEnum state) {
    GetTYVDynStaticAnalysisSolverImpl().defaultState = state;
}

TYVDynStaticEquilibriumJointStateEnum TYVDynStaticAnalysisSolver::GetDefaultJointState() const {
    return GetTYVDynStaticAnalysisSolverImpl().defaultState;
}

void TYVDynStaticAnalysisSolver::SetJointState(TYVDynJoint* joint, int dof,
                                               TYVDynStaticEquilibriumJointStateEnum state) {
    // A null joint is ignored and does not change the default state. The dof is passed on as
    // given.
    if (joint) GetTYVDynStaticAnalysisSolverImpl().SetJointState(joint->GetTYVDynJointImpl(), dof, state);
}

TYVDynStaticEquilibriumJointStateEnum TYVDynStaticAnalysisSolver::GetJointState(TYVDynJoint* joint, int dof) const {
    // A null joint is answered with the default state.
    return joint ? GetTYVDynStaticAnalysisSolverImpl().GetJointState(joint->GetTYVDynJointImpl(), dof)
                 : GetDefaultJointState();
}
