#pragma once

#include <TYVDynamics/TYVDynObject.h>

class TYVDynJoint;
class VEQDynStaticAnalysisSolver;

/// Moves the mechanisms of a solver to where they would come to rest under their loads and springs. It works in joint
/// coordinates (`TYVDynSolver::EnableRRMode`). Contacts and force fields, such as water, take no part. Damping counts
/// at the speeds that bodies have: where they are to rest without it, set these to 0 first.
class TYVDynStaticAnalysisSolver final : public TYVDynObject {
public:
    using Implementation = VEQDynStaticAnalysisSolver;
    TYVDynStaticAnalysisSolver(VEQDynStaticAnalysisSolver& implementation, TYVDynFactory& factory);

    /// 0, or 1 with a message when a mechanism finds no place to rest; the model is as it was before then.
    virtual int Run();
    virtual void SetMethod(TYVDynStaticEquilibriumMethodEnum method);
    virtual TYVDynStaticEquilibriumMethodEnum GetMethod() const;

    // What the search may change of each degree of freedom: its position, unless told otherwise.

    virtual void SetDefaultJointState(TYVDynStaticEquilibriumJointStateEnum state);
    virtual TYVDynStaticEquilibriumJointStateEnum GetDefaultJointState() const;
    virtual void SetJointState(TYVDynJoint* joint, int dof, TYVDynStaticEquilibriumJointStateEnum state);
    virtual TYVDynStaticEquilibriumJointStateEnum GetJointState(TYVDynJoint* joint, int dof) const;
    virtual VEQDynStaticAnalysisSolver& GetTYVDynStaticAnalysisSolverImpl() const;
};
