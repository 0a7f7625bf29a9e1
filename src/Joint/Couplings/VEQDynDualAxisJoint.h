#pragma once

#include "Joint/VEQDynJoint.h"

/// Base of joints that relate an axis of body A, the first one, to an axis of body B, the second one. An axis has a
/// direction, a second vector across it, and a point.
class VEQDynDualAxisJoint : public VEQDynJoint {
public:
    // Setters take values relative to something or in the world; getters answer in the world. Without a second vector
    // the joint chooses one. A direction without length, or a second vector that is not perpendicular to it, leaves the
    // axis without direction and the joint invalid.

    void SetFirstAxis(const VEQTYV3Vector& direction, const VEQTYV3Vector& second,
                      const VEQDynPositionable* relativeTo = nullptr) {
        SetAxisOf(0, direction, second, relativeTo);
    }
    void SetSecondAxis(const VEQTYV3Vector& direction, const VEQTYV3Vector& second,
                       const VEQDynPositionable* relativeTo = nullptr) {
        SetAxisOf(1, direction, second, relativeTo);
    }
    void SetFirstAxisDirection(const VEQTYV3Vector& direction, const VEQDynPositionable* relativeTo = nullptr) {
        SetAxisOf(0, direction, {}, relativeTo);
    }
    void SetSecondAxisDirection(const VEQTYV3Vector& direction, const VEQDynPositionable* relativeTo = nullptr) {
        SetAxisOf(1, direction, {}, relativeTo);
    }
    void GetFirstAxis(VEQTYV3Vector& direction, VEQTYV3Vector& second) const { GetAxisOf(0, direction, second); }
    void GetSecondAxis(VEQTYV3Vector& direction, VEQTYV3Vector& second) const { GetAxisOf(1, direction, second); }
    VEQTYV3Vector GetFirstAxisDirection() const { return GetDirection(0); }
    VEQTYV3Vector GetSecondAxisDirection() const { return GetDirection(1); }

    void SetFirstAxisPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo = nullptr) {
        SetPointOf(0, point, relativeTo);
    }
    void SetSecondAxisPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo = nullptr) {
        SetPointOf(1, point, relativeTo);
    }
    VEQTYV3Point GetFirstAxisPoint() const { return GetPoint(0); }
    VEQTYV3Point GetSecondAxisPoint() const { return GetPoint(1); }

    void ConvertUnits(const UnitChange& units) override;

protected:
    VEQDynDualAxisJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b, TYVDynJointTypeEnum type,
                        const JointFreedom& freedom = {}, int nbDof = 0);
    ~VEQDynDualAxisJoint() override = default;

    const VEQDynPhysical& GetCarrier(int axis) const { return axis == 0 ? GetBodyA() : GetBodyB(); }
    VEQTYV3Vector GetDirection(int axis) const { return GetVector(axis, axes_[axis].direction); }
    VEQTYV3Vector GetSecondVector(int axis) const { return GetVector(axis, axes_[axis].second); }
    VEQTYV3Point GetPoint(int axis) const { return GetCarrier(axis).GetTransformationRef() * axes_[axis].point; }
    bool HasDirection(int axis) const { return axes_[axis].direction.SquareNorm() > 0.0; }

    /// Turns the frames for an axis that has just been set. Both take its orientation in the world, so that they stand
    /// alike while the bodies stand as they do now.
    virtual void TurnFrames(const VEQTYV3x3Matrix& world) { SetFrameOrientation(world); }

private:
    void SetAxisOf(int axis, VEQTYV3Vector direction, VEQTYV3Vector second, const VEQDynPositionable* relativeTo);
    void GetAxisOf(int axis, VEQTYV3Vector& direction, VEQTYV3Vector& second) const {
        direction = GetDirection(axis);
        second = GetSecondVector(axis);
    }
    void SetPointOf(int axis, const VEQTYV3Point& point, const VEQDynPositionable* relativeTo);
    VEQTYV3Vector GetVector(int axis, const VEQTYV3Vector& v) const {
        return GetCarrier(axis).GetTransformationRef().GetMatrix() * v;
    }

    struct Axis {
        VEQTYV3Vector direction, second;
        VEQTYV3Point point;
        bool operator==(const Axis&) const = default;
    } axes_[2];  // each in the frame of the body that carries it
};
