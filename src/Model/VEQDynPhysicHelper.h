#pragma once

#include "Model/VEQDynWrench.h"
#include "Support/VEQTYVTransformation.h"

class VEQDynPhysical;

/// Kinematics of rigid bodies that joints, force elements and contacts share. World axes.
class VEQDynPhysicHelper {
public:
    // The same load or motion, taken at another point of the body
    static VEQDynWrench MoveForce(const VEQTYV3Point& from, const VEQDynWrench& wrench, const VEQTYV3Point& to);
    static VEQDynTwist MoveVelocity(const VEQTYV3Point& from, const VEQDynTwist& velocity, const VEQTYV3Point& to);
    static VEQDynTwist MoveAcceleration(const VEQTYV3Point& from, const VEQDynTwist& acceleration,
                                        const VEQTYV3Point& to, const VEQTYV3Vector& angularVelocity);
    /// A load at the origin of frame A, moved to the origin of frame B and turned by the rotation Aᵀ B.
    static VEQDynWrench TransformForce(const VEQTYVTransformation& a, const VEQDynWrench& wrench,
                                       const VEQTYVTransformation& b);
};

VEQDynWrench RotateForce(const VEQTYV3x3Matrix& rotation, const VEQDynWrench& wrench);
VEQDynWrench RotateForceTransposed(const VEQTYV3x3Matrix& rotation, const VEQDynWrench& wrench);

// Two bodies at a common point p. Fixed bodies neither move nor push.

/// Motion of A relative to B at p, with or without what the surface motors of their materials add.
VEQDynTwist ComputeRelativeContactVelocity(const VEQDynPhysical& a, const VEQDynPhysical& b, const VEQTYV3Point& p,
                                           bool withMotors);
/// Load on A less that on B, both with their weight and about p. For B that of the last step, when asked.
VEQDynWrench ComputeRelativeContactForce(const VEQDynPhysical& a, const VEQDynPhysical& b, const VEQTYV3Point& p,
                                         bool useStepForceOfB);

/// Friction coefficient that changes between two speeds.
struct FrictionLaw {
    /// As the high speed: the static coefficient at any speed.
    static constexpr double speedIndependent = 1e13;

    double staticCoefficient = 0.0;   // up to the low speed
    double dynamicCoefficient = 0.0;  // from the high speed on
    double lowSpeed = 0.0;
    double highSpeed = speedIndependent;

    double GetCoefficient(double speed) const;
    friend bool operator==(const FrictionLaw&, const FrictionLaw&) = default;
};
/// Makes negative values zero and the low speed no larger than the high one; false when anything had to be changed.
bool ValidateFrictionLaw(FrictionLaw& law);

enum VEQDynSlidingKind { eSliding, eTurning };
/// Coefficient for the present relative speed of the bodies at p; with a normal, for its tangential part.
double ComputeSpeedDependentFriction(const VEQDynPhysical& a, const VEQDynPhysical& b, const FrictionLaw& law,
                                     const VEQTYV3Point& p, VEQDynSlidingKind kind = eSliding,
                                     const VEQTYV3Vector* normal = nullptr);

/// Bounds that friction in joints takes from the loads on their bodies, as impulses of one step: moment about an axis n
/// through p, and force along the second and third row of a frame.
double ComputeTangentialMomentBound(const VEQDynPhysical& a, const VEQDynPhysical& b, double step,
                                    const VEQTYV3Vector& n, const VEQTYV3Point& p);
double ComputeTangentialForceBound(const VEQDynPhysical& a, const VEQDynPhysical& b, double step,
                                   const VEQTYV3x3Matrix& frame);
