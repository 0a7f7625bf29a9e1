#include "Joint/Couplings/VEQDynEquationParameterJoint.h"

#include "Joint/Couplings/VEQDynGearJoint.h"

void VEQDynEquationParameterJoint::SetCoupledDofs(VEQDynJoint* first, VEQDynJoint* second, int firstDof,
                                                  int secondDof) {
    if (IsCoupling(first) || IsCoupling(second)) return;
    bool isSame = joints_[0] == first && joints_[1] == second && dofs_[0] == firstDof && dofs_[1] == secondDof;
    joints_[0] = VEQDynPublicRef<VEQDynJoint>(first);
    joints_[1] = VEQDynPublicRef<VEQDynJoint>(second);
    dofs_[0] = firstDof;
    dofs_[1] = secondDof;
    for (const int end : {0, 1}) {
        if (!IsCoupled()) break;
        joints_[end]->UpdateDofValues(true);
        VEQDynDofValues values;
        joints_[end]->GetDofValues(dofs_[end], values);
        isSame &= references_[end] == values.value;
        references_[end] = values.value;
    }
    if (!isSame) WakeBodies();
}

void VEQDynEquationParameterJoint::GetCoupledDofs(VEQDynJoint*& first, VEQDynJoint*& second, int& firstDof,
                                                  int& secondDof) const {
    first = joints_[0].Get();
    second = joints_[1].Get();
    firstDof = dofs_[0];
    secondDof = dofs_[1];
}

std::span<const VEQDynPublicRef<VEQDynJoint>> VEQDynEquationParameterJoint::GetCoupledJoints() const {
    if (!IsCoupled()) return {};
    return joints_;
}

void VEQDynEquationParameterJoint::SetReferenceValues(double first, double second) {
    Change(*this, references_[0], first);
    Change(*this, references_[1], second);
}

void VEQDynEquationParameterJoint::GetReferenceValues(double& first, double& second) const {
    first = references_[0];
    second = references_[1];
}

void VEQDynEquationParameterJoint::StoreCoefficient(double coefficient) {
    Change(*this, coefficient_, coefficient);
}

void VEQDynEquationParameterJoint::ConvertCoefficient(double scale, double& coefficient, bool back) const {
    if (!IsCoupled() || Slides(0) == Slides(1)) return;
    coefficient = Slides(0) == back ? coefficient / scale : coefficient * scale;
}

bool VEQDynEquationParameterJoint::TiesSpeeds(DofRelation& relation) const {
    return HasActingJoints() && FindRelation(relation);
}

bool VEQDynEquationParameterJoint::GetRelation(DofRelation& relation) {
    relation.coupling = this;
    return FindRelation(relation);
}

bool VEQDynEquationParameterJoint::FindRelation(DofRelation& relation) const {
    if (!IsCoupled()) return false;
    relation = {{joints_[1].Get(), joints_[0].Get()},
                {dofs_[1], dofs_[0]},
                coefficient_,
                references_[0] - coefficient_ * references_[1],
                relation.coupling};
    return true;
}

void VEQDynEquationParameterJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    if (!IsCoupled()) return;
    ConvertCoefficient(units.distance, coefficient_, false);
    for (const int end : {0, 1}) {
        if (Slides(end)) units.Length(references_[end]);
    }
}
