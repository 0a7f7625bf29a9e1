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
/// turns about the axes of frame A, then the surface's parameters, of which only the rates are known.
class VEQDynPointSkinJoint final : public VEQDynSkinJoint {
public:
    VEQDynPointSkinJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynSkinJoint(allocator, a, b, ePointSkin, 5) {}
    const char* GetClassName() const override { return "VEQDynPointSkinJoint"; }

    void UpdateDofValues(bool withPositions) override;

private:
    ~VEQDynPointSkinJoint() override = default;
    VEQDynDofInfo GetOwnDofInfo(int i) const override;
};
