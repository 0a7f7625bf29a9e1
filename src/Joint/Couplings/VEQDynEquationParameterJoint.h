#pragma once

#include "Joint/VEQDynJoint.h"

/// Ties a degree of freedom of one joint to one of another: q1 − r1 = coefficient · (q2 − r2), where r1 and r2 are the
/// values that they had when they were coupled, or when the coupling was switched on again. Outside joint coordinates
/// it ties their speeds.
class VEQDynEquationParameterJoint final : public VEQDynJoint {
public:
    VEQDynEquationParameterJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynJoint(allocator, a, b, eEquationParameter) {}
    const char* GetClassName() const override { return "VEQDynEquationParameterJoint"; }

    /// Takes down the present values, too, when both joints are given.
    void SetCoupledDofs(VEQDynJoint* first, VEQDynJoint* second, int firstDof, int secondDof);
    void GetCoupledDofs(VEQDynJoint*& first, VEQDynJoint*& second, int& firstDof, int& secondDof) const;
    void SetReferenceValues(double first, double second);
    void GetReferenceValues(double& first, double& second) const;

    void StoreCoefficient(double coefficient);
    double GetCoefficient() const { return coefficient_; }
    /// Brings a coefficient for these two degrees of freedom into a length unit that is so many times smaller or, the
    /// other way round, back from it.
    void ConvertCoefficient(double scale, double& coefficient, bool back) const;

    std::span<const VEQDynPublicRef<VEQDynJoint>> GetCoupledJoints() const override;
    bool GetRelation(DofRelation& relation) override;
    bool TiesSpeeds(DofRelation& relation) const override;
    void CoupleAnew() override { SetCoupledDofs(joints_[0].Get(), joints_[1].Get(), dofs_[0], dofs_[1]); }
    void VisitReferences(const ReferenceVisitor& visit) override { std::ranges::for_each(references_, visit); }
    bool HoldsPlaces() const override { return false; }
    void ConvertUnits(const UnitChange& units) override;

private:
    ~VEQDynEquationParameterJoint() override = default;
    bool FindRelation(DofRelation& relation) const;
    bool IsCoupled() const { return joints_[0] && joints_[1]; }
    bool Slides(int end) const { return joints_[end]->GetDofKind(dofs_[end]) == DOF_TRANSLATE; }

    VEQDynPublicRef<VEQDynJoint> joints_[2];
    int dofs_[2] = {};
    double references_[2] = {};
    double coefficient_ = 1.0;
};
