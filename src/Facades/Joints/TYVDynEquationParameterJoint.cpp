/*
 * Host side of a joint that couples one degree of freedom of each of two other joints by a
 * coefficient. The factory makes the implementation joint and publishes this wrapper over it,
 * which then checks numbers, converts units and swaps host joints for implementation joints. The
 * coefficient is converted by the implementation joint itself, in one direction on writing and the
 * other on reading.
 */
#include <TYVDynamics/TYVDynEquationParameterJoint.h>

#include "Facades/Joints/HostJoints.h"
#include "Joint/Couplings/VEQDynEquationParameterJoint.h"

TYVDynEquationParameterJoint* TYVDynFactory::CreateEquationParameterJoint(TYVDynPhysical* a, TYVDynPhysical* b) {
    return Publish<TYVDynEquationParameterJoint>(MakeJoint<VEQDynEquationParameterJoint>(*this, a, b));
}

TYVDynEquationParameterJoint::TYVDynEquationParameterJoint(VEQDynEquationParameterJoint& implementation,
                                                           TYVDynFactory& factory)
    : TYVDynJoint(implementation, factory) {}

VEQDynEquationParameterJoint& TYVDynEquationParameterJoint::GetTYVDynEquationParameterJointImpl() const {
    return static_cast<VEQDynEquationParameterJoint&>(*GetImplementation());
}

void TYVDynEquationParameterJoint::SetCoupledDofs(TYVDynJoint* first, TYVDynJoint* second, int firstDof,
                                                  int secondDof) {
    // Both joints are needed; with either one null the earlier coupling stays as it was.
    if (!first || !second) return;
    // Read in host units before the pair changes and set again afterwards, so the host keeps its
    // number while the stored one is converted afresh for the new pair.
    const double coefficient = GetCoefficient();
    GetTYVDynEquationParameterJointImpl().SetCoupledDofs(GetJoint(first), GetJoint(second), firstDof, secondDof);
    SetCoefficient(coefficient);
}

void TYVDynEquationParameterJoint::GetCoupledDofs(TYVDynJoint** first, TYVDynJoint** second, int* firstDof,
                                                  int* secondDof) const {
    // An unset joint comes back as null. All four pointers are written without a test, so none may
    // be null.
    VEQDynJoint* joints[2];
    GetTYVDynEquationParameterJointImpl().GetCoupledDofs(joints[0], joints[1], *firstDof, *secondDof);
    *first = joints[0] ? static_cast<TYVDynJoint*>(joints[0]->GetPublicObject()) : nullptr;
    *second = joints[1] ? static_cast<TYVDynJoint*>(joints[1]->GetPublicObject()) : nullptr;
}

void TYVDynEquationParameterJoint::SetCoefficient(double coefficient) {
    if (RefuseBadNumbers(*this, coefficient)) return;
    VEQDynEquationParameterJoint& joint = GetTYVDynEquationParameterJointImpl();
    // Works in place on the local value: false converts from host to implementation, true in
    // GetCoefficient converts back.
    joint.ConvertCoefficient(ToImplDistance(*GetTYVDynFactory(), 1.0), coefficient, false);
    joint.StoreCoefficient(coefficient);
}

double TYVDynEquationParameterJoint::GetCoefficient() const {
    const VEQDynEquationParameterJoint& joint = GetTYVDynEquationParameterJointImpl();
    double coefficient = joint.GetCoefficient();
    joint.ConvertCoefficient(ToImplDistance(*GetTYVDynFactory(), 1.0), coefficient, true);
    return coefficient;
}
