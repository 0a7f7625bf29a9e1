#pragma once

#include <array>

#include "Joint/Curves/CurveFollower.h"
#include "Joint/VEQDynJoint.h"

/// A curve of body A slides on a curve of body B: they touch where both have the same tangent, and B may turn about it.
/// The degrees of freedom are the parameters of the two curves. It works in joint coordinates alone.
class VEQDynSlideCurveOnCurveJoint final : public VEQDynJoint {
public:
    VEQDynSlideCurveOnCurveJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynJoint(allocator, a, b, eSlideCurveOnCurve,
                      {JointStep::eOntoCurve, JointStep::eOffCurve, JointStep::eTurnX}, 2) {}
    const char* GetClassName() const override { return "VEQDynSlideCurveOnCurveJoint"; }

    // The first curve (0) belongs to A, the second (1) to B. A curve is told in the world as its body stands now.

    void SetCurve(int i, VEQDynCurve* curve);
    VEQDynCurve* GetCurve(int i) const { return At(i).follower.GetCurve(); }
    /// The side of the curve that stays up, as for `VEQDynSlideJoint`.
    void SetCurveDirection(int i, const VEQTYV3Vector& direction);
    const VEQTYV3Vector& GetCurveDirection(int i) const { return At(i).direction; }
    const CurveFollower& GetFollower(int i) const { return At(i).follower; }

    /// Whether the second parameter grows by a multiple of the first one, the curve value: with curves told by their
    /// length and a value of ±1 the one rolls on the other.
    void SetCurveOption(bool coupled);
    bool GetCurveOption() const { return isCoupled_; }
    void SetCurveValue(double ratio);
    double GetCurveValue() const { return ratio_; }

    /// B goes forwards along A's curve, and backwards along its own.
    VEQDynDofPath GetOwnDofPath(const JointPose& pose, int i) const override;
    VEQDynDofMotion GetOwnDofMotion(int i) const override;
    bool MixesDofs() const override { return true; }
    void SetAnchorPoint(const VEQTYV3Point& point, const VEQDynPositionable* relativeTo = nullptr) override;
    void ConvertUnits(const UnitChange& units) override;
    std::optional<JointKind> Describe() const override;
    bool GetRelation(DofRelation& relation) override;
    void HoldAnew() override;
    void VisitReferences(const ReferenceVisitor& visit) override {
        visit(offset_);
        for (Curve& curve : curves_)
            curve.follower.VisitPlace(visit);
    }
    /// From the place on the first curve to that on the second, in world axes.
    void GetRelativePosition(double (&position)[6]) const override;

    bool AsksHost() const override { return true; }

private:
    ~VEQDynSlideCurveOnCurveJoint() override = default;
    /// The ends of open curves are stops.
    void AddActions(JointRows& rows) const override;
    VEQDynDofInfo GetOwnDofInfo(int i) const override;
    /// Only the equations know where the curves touch.
    VEQDynDofValues MeasureOwnDof(const JointPose& /*pose*/, int i) const override { return GetOwnDofValues(i); }
    void TakeHold();

    struct Curve {
        CurveFollower follower;
        VEQTYV3Vector direction;
    };
    Curve& At(int i) { return curves_[i]; }
    const Curve& At(int i) const { return curves_[i]; }

    std::array<Curve, 2> curves_;
    bool isCoupled_ = false;
    double ratio_ = 1.0;
    double offset_ = 0.0;  // of the second parameter where the first one is 0
};
