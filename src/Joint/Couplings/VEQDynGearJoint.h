#pragma once

#include "Joint/Couplings/VEQDynDualAxisJoint.h"

/// Whether a joint only ties others together. It carries no wheels, and two that held each other would never be freed.
bool IsCoupling(const VEQDynJoint* joint);

/// Base of gears, racks and cables: the motion of A about or along the first axis goes with that of B about or along
/// the second one.
///
/// Hosts name the two joints that carry the bodies, such as the hinges of two wheels. Without them the coupling also
/// holds its bodies together, apart from the one motion that it allows.
///
/// It ties the degrees of freedom of the coupled joints, also where these move along with something else; where they
/// stand on fixed bodies, its rows do so by speeds in the world. In joint coordinates it also keeps the places in which
/// the joints stand when it takes hold of them: at the beginning, after a change of the ratio, or when it comes back.
class VEQDynAxisCoupling : public VEQDynDualAxisJoint {
public:
    /// How far the second axis goes for one of the first; a rack's ratio is its way for one turn.
    void SetRatio(double ratio);
    double GetRatio() const { return ratio_; }

    /// Those that carry A and B; null: none.
    void SetCoupledJoints(VEQDynJoint* first, VEQDynJoint* second);
    void GetCoupledJoints(VEQDynJoint*& first, VEQDynJoint*& second) const {
        first = coupledJoints_[0].Get();
        second = coupledJoints_[1].Get();
    }
    std::span<const VEQDynPublicRef<VEQDynJoint>> GetCoupledJoints() const override;
    bool GetRelation(DofRelation& relation) override;
    bool TiesSpeeds(DofRelation& relation) const override;
    void CoupleAnew() override { isEngaged_ = false; }
    bool HoldsPlaces() const override { return false; }
    void VisitReferences(const ReferenceVisitor& visit) override { visit(offset_); }
    void ConvertUnits(const UnitChange& units) override {
        VEQDynDualAxisJoint::ConvertUnits(units);
        if (kinds_[1] == DOF_TRANSLATE) units.Length(offset_);
    }

protected:
    VEQDynAxisCoupling(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b, TYVDynJointTypeEnum type,
                       VEQDynDofKind first, VEQDynDofKind second)
        : VEQDynDualAxisJoint(allocator, a, b, type), kinds_{first, second} {}
    ~VEQDynAxisCoupling() override = default;

    /// Motion of A (0) or B (1), as the world sees it.
    struct Motion {
        int side;
        VEQDynDofKind kind;
        VEQTYV3Vector axis;
        VEQTYV3Point point;
    };

    void AddTies(JointRows& rows) const final;
    /// Holds what the coupling leaves no freedom, for bodies that no other joints carry.
    virtual void HoldBodies(JointRows& rows) const = 0;
    /// The second motion is the first one times a factor.
    static VEQDynConstraintRow& Tie(JointRows& rows, const Motion& first, const Motion& second, double factor);
    double GetFactor() const;
    /// Two directions across the relative motion that is left to the bodies.
    void FindHeldDirections(VEQTYV3Vector& u, VEQTYV3Vector& w) const;

    double ratio_ = 1.0;

private:
    /// Motion of one of the bodies, as a degree of freedom of the joint that carries it.
    struct TiedDof {
        VEQDynJoint* joint;
        int dof;
        double sign;  // of the motion for a positive rate
        Motion motion;
    };
    void Engage(const DofRelation& relation);
    TiedDof FindDof(int side, VEQDynJoint& joint, VEQDynDofKind kind) const;
    bool FindDofs(TiedDof (&dofs)[2]) const;
    bool FindRelation(DofRelation& relation) const;

    VEQDynDofKind kinds_[2];
    VEQDynPublicRef<VEQDynJoint> coupledJoints_[2];
    double offset_ = 0.0;     // of the second degree of freedom where the first one is at 0
    bool isEngaged_ = false;  // the offset is that of the wheels as they stood when the coupling took hold of them
};

/// B turns `ratio` times as fast as A.
class VEQDynGearJoint final : public VEQDynAxisCoupling {
public:
    VEQDynGearJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynAxisCoupling(allocator, a, b, eGear, DOF_ROTATE, DOF_ROTATE) {}
    const char* GetClassName() const override { return "VEQDynGearJoint"; }

private:
    ~VEQDynGearJoint() override = default;
    void HoldBodies(JointRows& rows) const override;
};

/// B slides `ratio` times as fast as A.
class VEQDynCableJoint final : public VEQDynAxisCoupling {
public:
    VEQDynCableJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynAxisCoupling(allocator, a, b, eCable, DOF_TRANSLATE, DOF_TRANSLATE) {}
    const char* GetClassName() const override { return "VEQDynCableJoint"; }

private:
    ~VEQDynCableJoint() override = default;
    void HoldBodies(JointRows& rows) const override;
};

/// B slides by `ratio` while A turns once.
class VEQDynRackJoint final : public VEQDynAxisCoupling {
public:
    VEQDynRackJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynAxisCoupling(allocator, a, b, eRack, DOF_ROTATE, DOF_TRANSLATE) {}
    const char* GetClassName() const override { return "VEQDynRackJoint"; }
    void ConvertUnits(const UnitChange& units) override {
        VEQDynAxisCoupling::ConvertUnits(units);
        units.Length(ratio_);
    }

private:
    ~VEQDynRackJoint() override = default;
    void HoldBodies(JointRows& rows) const override;
};
