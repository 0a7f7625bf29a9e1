#pragma once

#include "Model/Contacts/VEQDynCollisionByForce.h"

/// Contact answered by a force that grows with the contact area, by the area model of the pair's rule.
class VEQDynArealCollisionReaction final : public VEQDynCollisionByForce {
public:
    using VEQDynCollisionByForce::VEQDynCollisionByForce;

    TYVDynCollisionModelType GetCollisionModelType() const override { return CollisionModelArea; }
    /// The forces on the two bodies become the reactions of this contact. Both must be bodies.
    void DistributeContactForces() override;

    /// Friction coefficient, and the sliding speed from which on it holds in full.
    struct Friction {
        double coefficient = 0.0;
        double speed = 0.0;
    };
    /// Of a rule with an area model; zeros for any other.
    static Friction GetFrictionParameters(const VEQDynCollisionRule& rule);

private:
    ~VEQDynArealCollisionReaction() override = default;
};
