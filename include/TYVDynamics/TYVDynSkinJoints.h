#pragma once

#include <TYVDynamics/TYVDynCurveJoints.h>
#include <TYVDynamics/TYVDynSkinInterface.h>

class VEQDynLineSkinAntitangencyJoint;
class VEQDynPlaneSkinTangencyJoint;
class VEQDynPointSkinJoint;
class VEQDynSkinJoint;

/// Joint that holds A on a surface of B. It works in joint coordinates alone.
///
/// The surface is told in the world as body B stands when it is set, and moves with B from then on. The host keeps it
/// alive while it is set, and may take it away by setting null. Where it gives no finite numbers, the joint holds
/// nothing.
class TYVDynSkinJoint : public TYVDynJoint {
public:
    /// The place on the surface, of which the joint keeps a copy, says where to begin; null: at the nearest one.
    virtual void SetSkin(TYVDynUserSkin* skin, TYVDynSkinParam* place);
    virtual TYVDynUserSkin* GetSkin() const;
    /// The joint's copy, which lives until the next one is set.
    virtual TYVDynSkinParam* GetSkinParameter() const;

protected:
    using TYVDynJoint::TYVDynJoint;

private:
    VEQDynSkinJoint& GetSkinJoint() const;
};

/// A point of A, the anchor, stays on the surface, and A turns freely about it.
class TYVDynPointSkinJoint final : public TYVDynSkinJoint {
public:
    using Implementation = VEQDynPointSkinJoint;
    TYVDynPointSkinJoint(VEQDynPointSkinJoint& implementation, TYVDynFactory& factory);

    virtual void SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetAnchorPoint(double& x, double& y, double& z) const;
    virtual VEQDynPointSkinJoint& GetTYVDynPointSkinJointImpl() const;
};

/// A plane of A stays tangent to the surface, wherever they touch: it may roll, slide and spin on it.
class TYVDynPlaneSkinTangencyJoint final : public TYVDynSkinJoint {
public:
    using Implementation = VEQDynPlaneSkinTangencyJoint;
    TYVDynPlaneSkinTangencyJoint(VEQDynPlaneSkinTangencyJoint& implementation, TYVDynFactory& factory);

    /// A point of the plane.
    virtual void SetFirstPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetFirstPoint(double& x, double& y, double& z) const;
    /// In the world, as A stands now; the y axis of A at first. The getter answers what was set.
    virtual void SetNormal(double x, double y, double z);
    virtual void GetNormal(double& x, double& y, double& z) const;
    virtual VEQDynPlaneSkinTangencyJoint& GetTYVDynPlaneSkinTangencyJointImpl() const;
};

/// A line of A stands upright on the surface of B: the plane of A across the line stays tangent to it. The skin body, a
/// third one, turns about the line and slides along it, as B sees it.
class TYVDynLineSkinAntitangencyJoint final : public TYVDynSkinJoint {
public:
    using Implementation = VEQDynLineSkinAntitangencyJoint;
    TYVDynLineSkinAntitangencyJoint(VEQDynLineSkinAntitangencyJoint& implementation, TYVDynFactory& factory);

    /// A point of the line.
    virtual void SetFirstPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetFirstPoint(double& x, double& y, double& z) const;
    virtual void SetFirstDirection(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    /// Null, as at first: none. It has to be a member of the solver as the other two.
    virtual void SetSkinBody(TYVDynPhysical* body);
    virtual TYVDynPhysical* GetSkinBody() const;
    virtual VEQDynLineSkinAntitangencyJoint& GetTYVDynLineSkinAntitangencyJointImpl() const;
};
