#pragma once

#include "Joint/VEQDynJoint.h"

/// Any combination of six degrees of freedom: slides of frame B along the x, y and z axes of frame A (0 to 2) and turns
/// about them (3 to 5). Each is constrained, or free with end stops, a motor and friction. Two free turns follow each
/// other, in the order x, y, z: the second one is about the axis that the first one has turned. Three are measured each
/// for itself, by where an axis of B stands across its own axis of A.
class VEQDyn6DoFJoint final : public VEQDynJoint {
public:
    VEQDyn6DoFJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);

    const char* GetClassName() const override { return "VEQDyn6DoFJoint"; }
    int GetNbDof(bool freeOnly = false) const override;
    int GetLocks() const override;

    // They answer −1 for a wrong number.
    int ConstrainDof(int i) { return SetConstrained(i, true); }
    int ReleaseDof(int i) { return SetConstrained(i, false); }
    int IsDofConstrained(int i) const { return IsDof(i) ? dofs_[i].isConstrained : -1; }

    /// Turns both frames: their x and y axes follow two directions. −1 unless these are perpendicular.
    int SetOrientation(VEQTYV3Vector x, VEQTYV3Vector y, const VEQDynPositionable* relativeTo = nullptr);
    /// The same with a y axis of the joint's choice.
    int SetMainAxis(const VEQTYV3Vector& x, const VEQDynPositionable* relativeTo = nullptr);
    VEQTYV3x3Matrix GetFrameAOrientation() const { return JointPose(*this).axesA; }
    VEQTYV3x3Matrix GetFrameBOrientation() const { return JointPose(*this).axesB; }

    /// Turns count on past a half turn. −1 for a wrong number.
    int ComputeDofValue(int i, double& value) const;

    /// End stops, motor and friction of a free degree of freedom. Whoever changes them wakes the bodies.
    VEQDynDofLaw& GetLaw(int i) { return dofs_[i].law; }
    const VEQDynDofLaw& GetLaw(int i) const { return dofs_[i].law; }
    bool IsDriving() const override;

    VEQDynDofPath GetOwnDofPath(const JointPose& pose, int i) const override;
    void GetRelativePosition(double (&position)[6]) const override;
    void ConvertUnits(const UnitChange& units) override;

    static bool IsDof(int i) { return i >= 0 && i < 6; }
    static VEQDynDofKind GetKind(int i) { return i < 3 ? DOF_TRANSLATE : DOF_ROTATE; }

private:
    ~VEQDyn6DoFJoint() override = default;
    int SetConstrained(int i, bool constrained);
    void AddRows(JointRows& rows) const override;
    void Remember(const JointPose& pose, double h) override;
    VEQDynDofValues MeasureOwnDof(const JointPose& pose, int i) const override;
    void HoldTurns(JointRows& rows) const;
    double MeasureDof(const JointPose& pose, int i) const;
    /// Where two turns are free, they follow each other.
    struct TurnPair {
        int first, second;  // axes; −1: there is no such pair
    };
    TurnPair GetTurnPair() const;
    double ComputeFriction(const JointPose& pose, int i) const;
    VEQDynDofInfo GetOwnDofInfo(int i) const override;

    struct Dof {
        bool isConstrained = false;
        VEQDynDofLaw law;
    };
    Dof dofs_[6];
};
