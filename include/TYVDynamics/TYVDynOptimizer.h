#pragma once

#include <TYVDynamics/TYVDynSolver.h>

class VEQDynOptimizer;
class VEQDynOptimizerRedundantConstraints;
class VEQDynOptimizerRemodeling;
class VEQDynOptimizerRigidification;

/// Exchanges joints of a model for fewer or cheaper ones. The model keeps its degrees of freedom and its motion; what
/// the joints carry is spread anew.
///
/// Optimizers work in joint coordinates, and find nothing to do in the default mode. A run changes the solver at once;
/// the lists then say what has to be done to go back, and `ApplyResult` does it. Further runs add to the lists.
///
/// An index outside a list gives null or 0.
class TYVDynOptimizer : public TYVDynObject {
public:
    /// Null is ignored.
    virtual void Run(TYVDynSolver* solver);
    virtual VEQDynOptimizer& GetTYVDynOptimizerImpl() const;

    /// Joints that no run may touch. Every run adds those with motors and controllers, those that gears and their like
    /// tie together, and all between two bodies of which one may break or is switched by a formula: what is left holds
    /// without that one. Null is ignored.
    virtual void AddFixedJoint(TYVDynJoint* joint);
    virtual int GetNbFixedJoints() const;
    virtual TYVDynJoint* GetFixedJoint(int i) const;

    // Joints that have taken the place of others

    virtual int GetNbReplacements() const;
    /// The joint in the model, and how many others it stands for.
    virtual TYVDynJoint* GetReplacementEntry(int i, int& count) const;
    /// One of these others.
    virtual TYVDynJoint* GetReplacementJointOfEntry(int i, int k) const;

    /// Joints that the runs have taken out: to go back, they are added.
    virtual int GetNbAddedJoints() const;
    virtual TYVDynJoint* GetAddedJoint(int i) const;
    /// Joints that the runs have put in: to go back, they are removed.
    virtual int GetNbRemovedJoints() const;
    virtual TYVDynJoint* GetRemovedJoint(int i) const;

    /// Gives a solver on which the optimizer has run its former joints back. Null for no solver.
    virtual const TYVDynSolver::ModelDofInfo* ApplyResult(TYVDynSolver* solver);

    /// Kinds of joints (`TYVDynJointTypeEnum`) that may take the place of others: rigid joints, sliders, hinges, planar
    /// and cylindrical joints.
    virtual void AddIndex(int kind);
    /// Returns how many are left.
    virtual int RemoveIndex(int kind);
    /// The same as `GetNbRemovedJoints`.
    virtual int GetNbRemovedJointsAlias() const { return GetNbRemovedJoints(); }
    virtual int GetIndex(int i) const;

protected:
    TYVDynOptimizer(VEQDynOptimizer& implementation, TYVDynFactory& factory);
};

/// Takes joints out between bodies that cannot move against each other, where others hold these as well. Of two hinges
/// on one axis it takes none.
class TYVDynOptimizerRedundantConstraints final : public TYVDynOptimizer {
public:
    using Implementation = VEQDynOptimizerRedundantConstraints;
    TYVDynOptimizerRedundantConstraints(VEQDynOptimizerRedundantConstraints& implementation, TYVDynFactory& factory);

    virtual VEQDynOptimizerRedundantConstraints& GetTYVDynOptimizerRedundantConstraintsImpl() const;

    /// Joints to try, in this order; without any, a run tries all. Afterwards the list holds those that move.
    virtual void AddCandidateJoint(TYVDynJoint* joint);
    /// Returns how many are left.
    virtual int RemoveCandidateJoint(TYVDynJoint* joint);
    virtual int GetNbCandidateJoints() const;
    virtual TYVDynJoint* GetCandidateJoint(int i) const;
};

/// Replaces all joints between two bodies by one: a rigid joint, unless further kinds are allowed. They stay where end
/// stops, friction, springs or loads act along the motion that is left.
class TYVDynOptimizerRigidification final : public TYVDynOptimizer {
public:
    using Implementation = VEQDynOptimizerRigidification;
    TYVDynOptimizerRigidification(VEQDynOptimizerRigidification& implementation, TYVDynFactory& factory);

    virtual VEQDynOptimizerRigidification& GetTYVDynOptimizerRigidificationImpl() const;
};

enum TYVDynOptimizerRemodelingTypeEnum : int {
    eHeuristic = 0,
    eOptimal = 1,  ///< only proposes joints, as those to be removed, and leaves the model alone
};

/// Joins bodies directly that hang together over others, by rigid joints or sliders, and takes out what has become
/// redundant. It reports its progress on standard output.
class TYVDynOptimizerRemodeling final : public TYVDynOptimizer {
public:
    using Implementation = VEQDynOptimizerRemodeling;
    TYVDynOptimizerRemodeling(VEQDynOptimizerRemodeling& implementation, TYVDynFactory& factory);

    virtual VEQDynOptimizerRemodeling& GetTYVDynOptimizerRemodelingImpl() const;

    virtual TYVDynOptimizerRemodelingTypeEnum GetRemodelingType() const;
    virtual void SetRemodelingType(TYVDynOptimizerRemodelingTypeEnum type);
};

extern "C" {
/// 0 when no enumerator has exactly this name.
TYVDynOptimizerRemodelingTypeEnum TYVDynOptimizerRemodelingTypeEnumFromString(const char* text);
const char* TYVDynGetStringTYVDynOptimizerRemodelingTypeEnum(TYVDynOptimizerRemodelingTypeEnum value);
}
