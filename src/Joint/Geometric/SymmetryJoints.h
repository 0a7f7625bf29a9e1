#pragma once

#include "Joint/Geometric/VEQDynGeometricJoint.h"

/// Base of the joints that keep an element of body B the mirror image of one of body A. A third body, the reference,
/// carries the plane of symmetry, which lies midway between the points of A and B when the joint is set up. Without one
/// the joint does nothing.
class VEQDynSymmetryJoint : public VEQDynGeometricJoint {
public:
    void SetReferenceBody(VEQDynPhysical* body);
    VEQDynPhysical* GetReferenceBody() const override { return reference_.Get(); }

    /// How far the point of B is from the mirror image of that of A.
    void GetRelativePosition(double (&position)[6]) const override;

protected:
    /// What the direction of the reference is: the normal of the plane, or its trace in the xy plane, in which all
    /// bodies then move.
    enum Space : char { eNormal, eTrace };
    /// How the bodies turn about their points: each for itself, or about one axis as mirror images or both the same
    /// way.
    enum Turns : char { eFreely, eMirrored, eAlike };

    VEQDynSymmetryJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b, TYVDynJointTypeEnum type,
                        Space space, Turns turns)
        : VEQDynGeometricJoint(allocator, a, b, type), space_(space), turns_(turns) {}
    ~VEQDynSymmetryJoint() override = default;

private:
    JointChain PlanChain() const override;
    VEQTYV3Vector GetNormal() const;

    Space space_;
    Turns turns_;
    VEQDynPublicRef<VEQDynPhysical> reference_;
};

/// Two points.
class VEQDynPointPointSymmetryJoint final : public VEQDynSymmetryJoint {
public:
    VEQDynPointPointSymmetryJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynSymmetryJoint(allocator, a, b, ePointPointSymmetry, eNormal, eFreely) {}
    const char* GetClassName() const override { return "VEQDynPointPointSymmetryJoint"; }
};

/// Two lines, by their points and directions: the bodies only tilt them towards the plane and away from it.
class VEQDynLineLineSymmetryJoint final : public VEQDynSymmetryJoint {
public:
    VEQDynLineLineSymmetryJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynSymmetryJoint(allocator, a, b, eLineLineSymmetry, eNormal, eMirrored) {}
    const char* GetClassName() const override { return "VEQDynLineLineSymmetryJoint"; }
};

/// Two axes, which count as lines; their second directions are only remembered.
class VEQDynAxisAxisSymmetryJoint final : public VEQDynSymmetryJoint {
public:
    VEQDynAxisAxisSymmetryJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynSymmetryJoint(allocator, a, b, eAxisAxisSymmetry, eNormal, eMirrored) {}
    const char* GetClassName() const override { return "VEQDynAxisAxisSymmetryJoint"; }
};

/// Two points in the plane.
class VEQDynPointPointSymmetryJoint2D final : public VEQDynSymmetryJoint {
public:
    VEQDynPointPointSymmetryJoint2D(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynSymmetryJoint(allocator, a, b, ePointPointSymmetry2D, eTrace, eFreely) {}
    const char* GetClassName() const override { return "VEQDynPointPointSymmetryJoint2D"; }
};

/// Two lines in the plane.
class VEQDynLineLineSymmetryJoint2D final : public VEQDynSymmetryJoint {
public:
    VEQDynLineLineSymmetryJoint2D(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynSymmetryJoint(allocator, a, b, eLineLineSymmetry2D, eTrace, eMirrored) {}
    const char* GetClassName() const override { return "VEQDynLineLineSymmetryJoint2D"; }
};

/// Two circles in the plane, by their centres.
class VEQDynCircleCircleSymmetryJoint2D final : public VEQDynSymmetryJoint {
public:
    VEQDynCircleCircleSymmetryJoint2D(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynSymmetryJoint(allocator, a, b, eCircleCircleSymmetry2D, eTrace, eAlike) {}
    const char* GetClassName() const override { return "VEQDynCircleCircleSymmetryJoint2D"; }
};
