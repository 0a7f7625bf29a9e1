#pragma once

#include <TYVDynamics/TYVDynJoint.h>

class VEQDynEquationParameterJoint;

/// Ties a degree of freedom of one joint to one of another: from where they stand when they are coupled, the first one
/// goes `coefficient` times as far as the second one. A message says so where joint coordinates know no equation for
/// one of them, as for the parameters of a surface.
class TYVDynEquationParameterJoint final : public TYVDynJoint {
public:
    using Implementation = VEQDynEquationParameterJoint;
    TYVDynEquationParameterJoint(VEQDynEquationParameterJoint& implementation, TYVDynFactory& factory);

    /// Nothing happens when a joint is null. The coefficient keeps its value.
    virtual void SetCoupledDofs(TYVDynJoint* first, TYVDynJoint* second, int firstDof, int secondDof);
    virtual void GetCoupledDofs(TYVDynJoint** first, TYVDynJoint** second, int* firstDof, int* secondDof) const;
    virtual void SetCoefficient(double coefficient);
    virtual double GetCoefficient() const;
    virtual VEQDynEquationParameterJoint& GetTYVDynEquationParameterJointImpl() const;
};
