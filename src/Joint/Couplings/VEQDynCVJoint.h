#pragma once

#include "Joint/Couplings/VEQDynUniversalJoint.h"

/// Double Cardan joint: two universal joints in a row, with a body of the host between them. The first one joins A to
/// that body by the first and third axes, the second one that body to B by the fourth and second axes.
///
/// The universal joints do all the work, as soon as the body between them is known.
class VEQDynCVJoint final : public VEQDynJoint {
public:
    VEQDynCVJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynJoint(allocator, a, b, eConstantVelocity) {}
    const char* GetClassName() const override { return "VEQDynCVJoint"; }

    // Setters take values relative to something or in the world; getters tell what was set, in the world.

    /// Centres of both universal joints.
    void SetFirstPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo = nullptr) {
        SetPoint(0, point, relativeTo);
    }
    void SetSecondPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo = nullptr) {
        SetPoint(1, point, relativeTo);
    }
    const VEQTYV3Point& GetFirstPoint() const { return points_[0]; }
    const VEQTYV3Point& GetSecondPoint() const { return points_[1]; }

    /// Direction of a shaft, and the arm across it about which it turns in the joint.
    struct Axis {
        VEQTYV3Vector direction, arm;
    };
    void SetFirstAxis(const Axis& axis, const VEQDynPositionable* relativeTo = nullptr) {
        SetAxis(0, axis, relativeTo);
    }
    void SetSecondAxis(const Axis& axis, const VEQDynPositionable* relativeTo = nullptr) {
        SetAxis(1, axis, relativeTo);
    }
    void SetThirdAxis(const Axis& axis, const VEQDynPositionable* relativeTo = nullptr) {
        SetAxis(2, axis, relativeTo);
    }
    void SetFourthAxis(const Axis& axis, const VEQDynPositionable* relativeTo = nullptr) {
        SetAxis(3, axis, relativeTo);
    }
    const Axis& GetFirstAxis() const { return axes_[0]; }
    const Axis& GetSecondAxis() const { return axes_[1]; }
    const Axis& GetThirdAxis() const { return axes_[2]; }
    const Axis& GetFourthAxis() const { return axes_[3]; }

    /// The body between. With null, or with one of the joined bodies, there is none, and the joint holds nothing.
    void SetReferenceBody(VEQDynPhysical* body);

    VEQDynPhysical* GetReferenceBody() const override;

    VEQTYVTransformation GetFrameAPlacement() const override;
    VEQTYVTransformation GetFrameBPlacement() const override;
    void GetRelativePosition(double (&position)[6]) const override;
    bool ActsThroughParts() const override { return true; }
    void TranslateOrigin(const VEQTYV3Vector& shift) override;
    void ConvertUnits(const UnitChange& units) override;

private:
    ~VEQDynCVJoint() override = default;
    using VEQDynJoint::SetAxis;
    void SetPoint(int i, const VEQTYV3Point& point, const VEQDynPositionable* relativeTo);
    void SetAxis(int i, const Axis& axis, const VEQDynPositionable* relativeTo);
    VEQDynUniversalJoint& GetPart(int i) const { return static_cast<VEQDynUniversalJoint&>(*elementaryJoints_[i]); }
    void PlaceAxis(int i);

    VEQTYV3Point points_[2];
    Axis axes_[4];
};
