#pragma once

#include "Joint/Curves/SkinFollower.h"
#include "Joint/VEQDynJoint.h"

/// Base of the joints with a surface that body B carries. They work in joint coordinates alone.
class VEQDynSkinJoint : public VEQDynJoint {
public:
    /// The surface is told in the world as body B stands now; null removes it.
    virtual void SetSkin(VEQDynSkin* skin);
    VEQDynSkin* GetSkin() const { return follower_.GetSkin(); }
    /// Where on the surface to begin, as the host told it.
    virtual void SetSkinParameter(std::unique_ptr<TYVDynSkinParam> place);
    TYVDynSkinParam* GetSkinParameter() const { return start_.get(); }
    const SkinFollower& GetFollower() const { return follower_; }

    bool AsksHost() const override { return true; }
    /// The distance of the anchor from the surface.
    void GetRelativePosition(double (&position)[6]) const override;
    void ConvertUnits(const UnitChange& units) override {
        VEQDynJoint::ConvertUnits(units);
        follower_.ConvertUnits();
    }

protected:
    using VEQDynJoint::VEQDynJoint;

    SkinFollower follower_;

private:
    std::unique_ptr<TYVDynSkinParam> start_;
};

/// A point of body A, the anchor, stays on the surface, and A turns freely about it. The degrees of freedom are the
/// turns about the axes of frame A, then the surface's parameters, whose values only tell how they change.
class VEQDynPointSkinJoint final : public VEQDynSkinJoint {
public:
    VEQDynPointSkinJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynSkinJoint(
              allocator, a, b, ePointSkin,
              {JointStep::eTurnX, JointStep::eTurnY, JointStep::eTurnZ, JointStep::eOffSkin, JointStep::eOffSkin}) {}
    const char* GetClassName() const override { return "VEQDynPointSkinJoint"; }
    void Resume() override;
    VEQDynDofPath GetOwnDofPath(const JointPose& pose, int i) const override;
    std::optional<JointKind> Describe() const override;

private:
    ~VEQDynPointSkinJoint() override = default;
    VEQDynDofValues MeasureOwnDof(const JointPose& pose, int i) const override;
};

/// A plane of body A stays tangent to the surface, wherever they touch. The degrees of freedom are a turn about the
/// normal, two slides in the plane and two on the surface. Where this begins to bend the other way, the plane turns
/// back; on a surface with waves both ways, as an egg box, it may get stuck there.
class VEQDynPlaneSkinTangencyJoint final : public VEQDynSkinJoint {
public:
    VEQDynPlaneSkinTangencyJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);
    const char* GetClassName() const override { return "VEQDynPlaneSkinTangencyJoint"; }

    void SetSkin(VEQDynSkin* skin) override;
    void SetSkinParameter(std::unique_ptr<TYVDynSkinParam> place) override;
    /// A point of the plane.
    void SetAnchorPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo = nullptr) override;
    /// In the world, as A stands now.
    void SetNormal(const VEQTYV3Vector& normal);
    /// As it was set.
    const VEQTYV3Vector& GetNormal() const { return normal_; }

    void ConvertUnits(const UnitChange& units) override {
        VEQDynSkinJoint::ConvertUnits(units);
        plane_.origin = plane_.origin * units.distance;
        units.Length(plane_.unit);
        follower_.IncrementVersion();
    }
    void RenewInternalJoints() override;
    void VisitReferences(const ReferenceVisitor& visit) override;
    void Resume() override { follower_.IncrementVersion(); }
    void AddActions(JointRows& rows) const override;
    VEQDynDofPath GetOwnDofPath(const JointPose& pose, int i) const override;
    VEQDynDofTwist GetOwnDofTwist(const JointPose& pose, int i) const override;
    std::optional<JointKind> Describe() const override;
    VEQDynDofMotion GetOwnDofMotion(int i) const override { return GetSkin() ? FindLoneMotion(i) : VEQDynDofMotion(); }
    bool MixesDofs() const override { return true; }
    /// How far the place where they touch is from the plane, and fourth, the angle between them.
    void GetRelativePosition(double (&position)[6]) const override;

private:
    ~VEQDynPlaneSkinTangencyJoint() override = default;
    /// Only the equations know where plane and surface touch.
    VEQDynDofValues MeasureOwnDof(const JointPose& /*pose*/, int i) const override { return GetOwnDofValues(i); }
    void Remember(const JointPose& /*pose*/, double /*h*/) override {}
    VEQDynDofInfo GetOwnDofInfo(int i) const override;
    VEQTYV3Point GetPlaceInPlane() const;
    bool IsAboutToTurnBack(const VEQDynDofValues& a, const VEQDynDofValues& b, double h) const;
    void TakeHold();
    void LayOnPlane(const VEQTYV3Point& origin, const VEQTYV3Vector& normal, const VEQTYV3Vector& along);

    VEQTYV3Vector normal_;
    VEQTYV3Vector normalOfA_ = {0.0, 1.0, 0.0};  // in the frame of A
    TangentPlane plane_;
    /// Stop of this step, where the surface begins to bend the other way.
    struct Turn {
        int dof = 0;  // of the place; 0: none
        VEQDynDofLimits limits{};
    } turn_;
};

/// A line of body A stands upright on the surface of body B, wherever the plane across it touches. A third body, if
/// there is one, turns about the line and slides along it, as B sees it.
///
/// It is made of a plane on the surface and a cylindrical joint, with B between them.
class VEQDynLineSkinAntitangencyJoint final : public VEQDynSkinJoint {
public:
    VEQDynLineSkinAntitangencyJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b);
    const char* GetClassName() const override { return "VEQDynLineSkinAntitangencyJoint"; }
    bool IsComplete() const { return VEQDynSkinJoint::IsComplete() && !GetElementaryJoints().empty(); }

    void SetSkin(VEQDynSkin* skin) override;
    void SetSkinParameter(std::unique_ptr<TYVDynSkinParam> place) override;
    /// A point of the line.
    void SetAnchorPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo = nullptr) override;
    void SetFirstDirection(const VEQTYV3Vector& direction, const VEQDynPositionable* relativeTo = nullptr);

    /// The third body; null: none.
    void SetSkinBody(VEQDynPhysical* body);
    VEQDynPhysical* GetReferenceBody() const override;

    void RenewInternalJoints() override { GetPlane().RenewInternalJoints(); }
    void GetRelativePosition(double (&position)[6]) const override { GetPlane().GetRelativePosition(position); }

private:
    ~VEQDynLineSkinAntitangencyJoint() override = default;
    VEQDynPlaneSkinTangencyJoint& GetPlane() const {
        return static_cast<VEQDynPlaneSkinTangencyJoint&>(*elementaryJoints_[0]);
    }
    VEQDynJoint* GetCylinder() const { return elementaryJoints_.size() > 1 ? elementaryJoints_[1].Get() : nullptr; }
    void PlaceCylinder();
};
