#pragma once

#include <algorithm>

#include "Collision/VEQDynCollisionDetectionOp.h"

// Operators for pairs that are decided in closed form. They make their contacts right away and measure no distance.
// Planes bound half-spaces: what lies below them touches, however deep.

/// Common frame: a pair says where it touches.
class VEQDynAnalyticCDOp : public VEQDynCollisionDetectionOp {
public:
    using VEQDynCollisionDetectionOp::VEQDynCollisionDetectionOp;

protected:
    /// Reports one contact; false when no more are wanted. A gap counts as no depth: a corner that a body at rest
    /// hardly lifts off still carries its share, else it would rock.
    bool Touch(const VEQTYV3Point& point, const VEQTYV3Vector& normal, double depth, int elementA, int elementB) {
        intersecting_ = inProximity_ = true;
        if (collisionMode == eFlagsOnly) return false;
        AddContact(point, normal, std::max(depth, 0.0), elementA, elementB);
        return true;
    }
    /// The same in B's frame.
    bool TouchInB(const VEQTYV3Point& point, const VEQTYV3Vector& normal, double depth, int elementA, int elementB) {
        return Touch(placementB_ * point, placementB_ * normal, depth, elementA, elementB);
    }
    /// Centre of A in B's frame.
    VEQTYV3Point GetCenterInB() const {
        return placementB_.GetMatrix().MultTranspose(placementA_.GetVector() - placementB_.GetVector());
    }
    template <class Shape>
    const Shape& A() const {
        return static_cast<const Shape&>(*a_);
    }
    template <class Shape>
    const Shape& B() const {
        return static_cast<const Shape&>(*b_);
    }
};

// A sphere against ...

class VEQDynCDOpSphereSphere final : public VEQDynAnalyticCDOp {
public:
    using VEQDynAnalyticCDOp::VEQDynAnalyticCDOp;

private:
    void ComputeProximity() override;
};

class VEQDynCDOpSpherePlane final : public VEQDynAnalyticCDOp {
public:
    using VEQDynAnalyticCDOp::VEQDynAnalyticCDOp;

private:
    void ComputeProximity() override;
};

class VEQDynCDOpSphereBox final : public VEQDynAnalyticCDOp {
public:
    using VEQDynAnalyticCDOp::VEQDynAnalyticCDOp;

private:
    void ComputeProximity() override;
};

class VEQDynCDOpSphereCapsule final : public VEQDynAnalyticCDOp {
public:
    using VEQDynAnalyticCDOp::VEQDynAnalyticCDOp;

private:
    void ComputeProximity() override;
};

class VEQDynCDOpSphereCylinder final : public VEQDynAnalyticCDOp {
public:
    using VEQDynAnalyticCDOp::VEQDynAnalyticCDOp;

private:
    void ComputeProximity() override;
};

/// Two capsules, with ends of any radii.
class VEQDynCDOpCapsuleCapsule final : public VEQDynAnalyticCDOp {
public:
    using VEQDynAnalyticCDOp::VEQDynAnalyticCDOp;

private:
    void ComputeProximity() override;
};

// ... against a plane. A body gets as many contacts as it needs to rest.

class VEQDynCDOpBoxPlane final : public VEQDynAnalyticCDOp {
public:
    using VEQDynAnalyticCDOp::VEQDynAnalyticCDOp;

private:
    void ComputeProximity() override;
};

class VEQDynCDOpCapsulePlane final : public VEQDynAnalyticCDOp {
public:
    using VEQDynAnalyticCDOp::VEQDynAnalyticCDOp;

private:
    void ComputeProximity() override;
};

class VEQDynCDOpCylinderPlane final : public VEQDynAnalyticCDOp {
public:
    using VEQDynAnalyticCDOp::VEQDynAnalyticCDOp;

private:
    void ComputeProximity() override;
};

/// Any other convex shape, by the face, edge or point that looks down most.
class VEQDynCDOpConvexPlane final : public VEQDynAnalyticCDOp {
public:
    using VEQDynAnalyticCDOp::VEQDynAnalyticCDOp;

private:
    void ComputeProximity() override;

    VEQDynSupportFace lowest_;
};

class VEQDynCDOpSpheresetPlane final : public VEQDynAnalyticCDOp {
public:
    using VEQDynAnalyticCDOp::VEQDynAnalyticCDOp;

private:
    void ComputeProximity() override;
};

/// Contact of a sphere with a capsule, in the capsule's frame.
struct VEQDynCapsuleContact {
    VEQTYV3Point point;    // on the capsule
    VEQTYV3Vector normal;  // out of the capsule
    double depth;
    int region;  // 0: side; 1: end at −h; 2: end at +h
};
class VEQDynCapsule;
/// False when they do not touch.
bool ComputeCapsuleSphereContact(const VEQDynCapsule& capsule, const VEQTYV3Point& center, double radius,
                                 VEQDynCapsuleContact& contact);
