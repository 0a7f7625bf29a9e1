#pragma once

#include "Model/Contacts/VEQDynCollision.h"
#include "Model/VEQDynPhysicHelper.h"

/// Contact answered by an impulse, for the articulated-tree motion solver. It gives no rows; the solver asks it for the
/// velocity that the two bodies are to have afterwards. Joint limits and motors are answered in the same way.
class VEQDynImpulseBasedCollision final : public VEQDynCollision {
public:
    VEQDynImpulseBasedCollision(VEQMemAllocator& allocator, VEQDynCollidable& a, VEQDynCollidable& b,
                                const VEQDynContactData& contact, const VEQDynContactLaw& law);

    TYVDynCollisionModelType GetCollisionModelType() const override { return CollisionModelRestitution; }
    void UpdateContact() override;
    VEQTYV3Vector GetImpulse() const override { return impulse_; }
    void ReportImpulse(double step) override;

    /// Makes the contact drive the bodies apart with a speed, by no more than an impulse.
    void SetTargetVelocity(double velocity, double maxImpulse);
    bool HasTargetVelocity() const { return hasTarget_; }
    double GetMaxImpulse() const { return maxImpulse_; }

    /// In contact coordinates: along the sliding, across it, along the normal.
    struct Response {
        VEQTYV3Vector targetVelocity;  // by which the relative velocity has to change, with the sign turned
        double friction = 0.0;
        VEQTYV3Vector impulse;  // world axes; of contacts that decide it alone
    };
    /// `response` is the velocity that an impulse of one gives the contact, `acceleration` the relative one of the two
    /// bodies without the contact, both in contact coordinates. False when neither body can move.
    bool ComputeImpulse(const VEQTYV3x3Matrix& response, double step, const VEQTYV3Vector& acceleration,
                        Response& result);

private:
    ~VEQDynImpulseBasedCollision() override = default;

    FrictionLaw frictionLaw_;
    VEQTYV3Vector impulse_;
    bool hasTarget_ = false;
    double targetVelocity_ = 0.0;
    double maxImpulse_ = 0.0;
};
