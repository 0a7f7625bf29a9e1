#pragma once

#include "Joint/Springs/VEQDynSpringBase.h"

/// Spring, damper and actuator that turn two bodies against each other. It measures an angle in one of two ways,
/// chosen by the last direction that was set:
/// - between two axes, one on each body, from 0 to π; the torque acts about the normal of both;
/// - in a plane of body A that an axis and a reference direction span: the direction of body B's axis there, from −π to
///   π and positive towards the reference direction. The spring winds up when it goes on beyond half a turn. Away from
///   the plane it pulls the axis back along the way on which the angle grows, so that it gives back what it has stored.
class VEQDynTorsionSpring final : public VEQDynSpringBase {
public:
    VEQDynTorsionSpring(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
        : VEQDynSpringBase(allocator, a, b) {}

    /// What the spring holds on to on one body. Body axes, of unit length or zero.
    struct Side {
        VEQTYV3Vector axis;
        VEQTYV3Vector reference;

        friend bool operator==(const Side&, const Side&) = default;
    };
    struct Geometry {
        Side a, b;
        bool isBetweenAxes = false;

        friend bool operator==(const Geometry&, const Geometry&) = default;
    };
    const Geometry& GetGeometry() const { return geometry_; }
    /// Directions in the axes of a positionable, null for the world. A reference direction, even zero, chooses the
    /// second way to measure; none chooses the first.
    void SetSideA(const VEQTYV3Vector& axis, const VEQTYV3Vector* reference, const VEQDynPositionable* relativeTo);
    void SetSideB(const VEQTYV3Vector& axis, const VEQTYV3Vector* reference, const VEQDynPositionable* relativeTo);

    TYVDynSpringTypeEnum GetSpringType() const override { return eTorsionSpring; }
    void ComputeForces() override;
    VEQDynElasticLaw ComputeLaw() const override;
    double ComputePotentialEnergy() const override;
    void CountOn() const override { SetCountedTurn(MeasureAngle().turned); }
    void CountFromHere() const override { turned_ = GetTurned(); }
    double GetCountedTurn() const override { return turn_; }
    void SetCountedTurn(double turn) const override;
    /// How fast it counts on.
    double MeasureTurnRate() const;
    /// Where axis B leaves the plane.
    bool IsOnPartOfTurn() const override;
    std::span<VEQDynElementParameter> GetParameters() override { return parameters_; }

private:
    ~VEQDynTorsionSpring() override = default;
    std::optional<Output> ComputeOutput(TYVDynOutputParamEnum id) const override;

    struct Angle {
        double value;
        double turned;       // the same, but counted on over many turns
        VEQTYV3Vector axis;  // world; a load turns A about it so that the angle shrinks
    };
    Angle MeasureAngle() const;
    /// How far B has turned about an axis, for the torque and the energy of the spring to be those of a plain one
    /// there.
    struct Twist {
        double angle;
        VEQTYV3Vector axis;  // unit vector, or zero
        double share;        // of the stiffness
    };
    Twist MeasureTwist(const Angle& angle) const;
    VEQTYV3Vector ComputeElasticTorque(const Twist& twist);

    VEQTYV3Vector GetTurned() const { return GetBodyB().GetTurned() - GetBodyA().GetTurned(); }

    Geometry geometry_;
    mutable double turn_ = 0.0;
    mutable VEQTYV3Vector turned_;  // how far its bodies had turned against each other then
    std::array<VEQDynElementParameter, 4> parameters_{
        {{P_Stiffness, 2, 1}, {P_Damping, 2, 1}, {P_RestAngle, 0, 0}, {P_Actuator, 2, 1}}};
};
