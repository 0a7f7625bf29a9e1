#include <TYVDynamics/TYVDynOptimizer.h>

#include <TYVDynamics/TYVDynJoint.h>

#include "Driver/Optimizers/VEQDynOptimizerRemodeling.h"
#include "Driver/Optimizers/VEQDynOptimizerRigidification.h"
#include "Driver/VEQDynSolver.h"
#include "Facades/MemoryGuard.h"
#include "Frame/EnumerationTexts.h"
#include "Frame/PublishObject.h"

TYVDYN_DEFINE_ENUMERATION_TEXTS(TYVDynOptimizerRemodelingTypeEnum, eHeuristic, eOptimal)

TYVDynOptimizerRedundantConstraints* TYVDynFactory::CreateOptimizerRedundantConstraints() {
    return Create<TYVDynOptimizerRedundantConstraints>(allocator_, *this);
}

TYVDynOptimizerRigidification* TYVDynFactory::CreateOptimizerRigidification() {
    return Create<TYVDynOptimizerRigidification>(allocator_, *this);
}

TYVDynOptimizerRemodeling* TYVDynFactory::CreateOptimizerRemodeling() {
    return Create<TYVDynOptimizerRemodeling>(allocator_, *this);
}

// What they have in common

namespace {

template <class List>
auto* Find(const List& list, int i) {
    return i >= 0 && i < std::ssize(list) ? &list[i] : nullptr;
}

TYVDynJoint* GetJoint(const VEQDynOptimizer::Joints& joints, int i) {
    const VEQDynOptimizer::JointRef* joint = Find(joints, i);
    return joint ? static_cast<TYVDynJoint*>((*joint)->GetPublicObject()) : nullptr;
}

}  // namespace

TYVDynOptimizer::TYVDynOptimizer(VEQDynOptimizer& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

VEQDynOptimizer& TYVDynOptimizer::GetTYVDynOptimizerImpl() const {
    return static_cast<VEQDynOptimizer&>(*GetImplementation());
}

void TYVDynOptimizer::Run(TYVDynSolver* solver) {
    if (!solver) return;
    const ShortageGuard guard(ShortageGuard::eGoOn);  // or the model could be left without some of its joints
    solver->GetModelDofInfo();                        // chooses the units that are still open
    WithinMemory(*this, [&] { GetTYVDynOptimizerImpl().Run(solver->GetTYVDynSolverImpl()); });
}

void TYVDynOptimizer::AddFixedJoint(TYVDynJoint* joint) {
    if (joint) GetTYVDynOptimizerImpl().AddFixedJoint(joint->GetTYVDynJointImpl());
}

int TYVDynOptimizer::GetNbFixedJoints() const {
    return GetTYVDynOptimizerImpl().GetFixedJoints().size();
}

TYVDynJoint* TYVDynOptimizer::GetFixedJoint(int i) const {
    return GetJoint(GetTYVDynOptimizerImpl().GetFixedJoints(), i);
}

int TYVDynOptimizer::GetNbReplacements() const {
    return GetTYVDynOptimizerImpl().GetReplacements().size();
}

TYVDynJoint* TYVDynOptimizer::GetReplacementEntry(int i, int& count) const {
    const VEQDynOptimizer::Replacement* entry = Find(GetTYVDynOptimizerImpl().GetReplacements(), i);
    count = entry ? static_cast<int>(entry->replaced.size()) : 0;
    return entry ? static_cast<TYVDynJoint*>(entry->joint->GetPublicObject()) : nullptr;
}

TYVDynJoint* TYVDynOptimizer::GetReplacementJointOfEntry(int i, int k) const {
    const VEQDynOptimizer::Replacement* entry = Find(GetTYVDynOptimizerImpl().GetReplacements(), i);
    return entry ? GetJoint(entry->replaced, k) : nullptr;
}

int TYVDynOptimizer::GetNbAddedJoints() const {
    return GetTYVDynOptimizerImpl().GetAddedJoints().size();
}

TYVDynJoint* TYVDynOptimizer::GetAddedJoint(int i) const {
    return GetJoint(GetTYVDynOptimizerImpl().GetAddedJoints(), i);
}

int TYVDynOptimizer::GetNbRemovedJoints() const {
    return GetTYVDynOptimizerImpl().GetRemovedJoints().size();
}

TYVDynJoint* TYVDynOptimizer::GetRemovedJoint(int i) const {
    return GetJoint(GetTYVDynOptimizerImpl().GetRemovedJoints(), i);
}

const TYVDynSolver::ModelDofInfo* TYVDynOptimizer::ApplyResult(TYVDynSolver* solver) {
    if (!solver) return nullptr;
    GetTYVDynOptimizerImpl().ApplyResult(solver->GetTYVDynSolverImpl());
    return &solver->GetModelDofInfo();
}

void TYVDynOptimizer::AddIndex(int kind) {
    GetTYVDynOptimizerImpl().AddKind(kind);
}

int TYVDynOptimizer::RemoveIndex(int kind) {
    return GetTYVDynOptimizerImpl().RemoveKind(kind);
}

int TYVDynOptimizer::GetIndex(int i) const {
    const int* kind = Find(GetTYVDynOptimizerImpl().GetKinds(), i);
    return kind ? *kind : 0;
}

// The kinds

TYVDynOptimizerRedundantConstraints::TYVDynOptimizerRedundantConstraints(
    VEQDynOptimizerRedundantConstraints& implementation, TYVDynFactory& factory)
    : TYVDynOptimizer(implementation, factory) {}

VEQDynOptimizerRedundantConstraints& TYVDynOptimizerRedundantConstraints::GetTYVDynOptimizerRedundantConstraintsImpl()
    const {
    return static_cast<VEQDynOptimizerRedundantConstraints&>(*GetImplementation());
}

void TYVDynOptimizerRedundantConstraints::AddCandidateJoint(TYVDynJoint* joint) {
    if (joint) GetTYVDynOptimizerRedundantConstraintsImpl().AddCandidateJoint(joint->GetTYVDynJointImpl());
}

int TYVDynOptimizerRedundantConstraints::RemoveCandidateJoint(TYVDynJoint* joint) {
    return joint ? GetTYVDynOptimizerRedundantConstraintsImpl().RemoveCandidateJoint(joint->GetTYVDynJointImpl())
                 : GetNbCandidateJoints();
}

int TYVDynOptimizerRedundantConstraints::GetNbCandidateJoints() const {
    return GetTYVDynOptimizerRedundantConstraintsImpl().GetCandidateJoints().size();
}

TYVDynJoint* TYVDynOptimizerRedundantConstraints::GetCandidateJoint(int i) const {
    return GetJoint(GetTYVDynOptimizerRedundantConstraintsImpl().GetCandidateJoints(), i);
}

TYVDynOptimizerRigidification::TYVDynOptimizerRigidification(VEQDynOptimizerRigidification& implementation,
                                                             TYVDynFactory& factory)
    : TYVDynOptimizer(implementation, factory) {}

VEQDynOptimizerRigidification& TYVDynOptimizerRigidification::GetTYVDynOptimizerRigidificationImpl() const {
    return static_cast<VEQDynOptimizerRigidification&>(*GetImplementation());
}

TYVDynOptimizerRemodeling::TYVDynOptimizerRemodeling(VEQDynOptimizerRemodeling& implementation, TYVDynFactory& factory)
    : TYVDynOptimizer(implementation, factory) {}

VEQDynOptimizerRemodeling& TYVDynOptimizerRemodeling::GetTYVDynOptimizerRemodelingImpl() const {
    return static_cast<VEQDynOptimizerRemodeling&>(*GetImplementation());
}

TYVDynOptimizerRemodelingTypeEnum TYVDynOptimizerRemodeling::GetRemodelingType() const {
    return GetTYVDynOptimizerRemodelingImpl().onlyProposes ? eOptimal : eHeuristic;
}

void TYVDynOptimizerRemodeling::SetRemodelingType(TYVDynOptimizerRemodelingTypeEnum type) {
    GetTYVDynOptimizerRemodelingImpl().onlyProposes = type == eOptimal;
}
