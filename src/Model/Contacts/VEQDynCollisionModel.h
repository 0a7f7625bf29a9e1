#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include "Frame/Revision.h"
#include "Frame/VEQDynImplClass.h"
#include "Frame/VEQDynPublicRef.h"

class TYVDynFactory;

/// What happens on contact, with its parameters. The solver has a default model; every collision rule owns a copy of
/// its own. Implementation units.
class VEQDynCollisionModel : public VEQDynImplClass {
public:
    virtual TYVDynCollisionModelType GetType() const = 0;
    /// Same kind and every parameter exactly equal; NaN equals nothing.
    virtual bool HasSameParameters(const VEQDynCollisionModel& other) const = 0;
    /// A model of the same kind with the same parameters and with a public object of its own; null when there is no
    /// memory.
    VEQDynPublicRef<VEQDynCollisionModel> Clone(TYVDynFactory& factory) const;

    /// Of the changes by the host: what rests under the model's rule wakes in the next step.
    Revision revision;

protected:
    explicit VEQDynCollisionModel(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, true) {}
};

/// A model is its type and a plain record of parameters, which the public object reads and writes.
template <TYVDynCollisionModelType type, class Parameters>
class VEQDynCollisionModelOf : public VEQDynCollisionModel, public Parameters {
public:
    explicit VEQDynCollisionModelOf(VEQMemAllocator& allocator, const Parameters& parameters = {})
        : VEQDynCollisionModel(allocator), Parameters(parameters) {}

    TYVDynCollisionModelType GetType() const override { return type; }
    bool HasSameParameters(const VEQDynCollisionModel& other) const override {
        return other.GetType() == type &&
               static_cast<const Parameters&>(static_cast<const VEQDynCollisionModelOf&>(other)) ==
                   static_cast<const Parameters&>(*this);
    }
};

struct VEQDynConstraintParameters {
    double restitution = 0.5;
    double friction = 0.4;
    double dynamicFriction = 0.4;
    bool operator==(const VEQDynConstraintParameters&) const = default;
};

struct VEQDynRestitutionParameters {
    double restitution = 0.5;
    double friction = 0.4;
    double dynamicFriction = 0.4;
    double frictionSpeed = 0.0;
    double dynamicFrictionSpeed = 0.0;
    bool operator==(const VEQDynRestitutionParameters&) const = default;
};

struct VEQDynImpactParameters {
    double stiffness = 0.0;
    double damping = 0.0;
    double dampingCoefficient = 0.0;
    double forceExponent = 1.0;
    double contactDistance = 0.1;
    int frictionMode = 0;
    double friction = 0.4;
    double dynamicFriction = 0.4;
    double frictionSpeed = 0.0;
    double dynamicFrictionSpeed = 0.0;
    bool operator==(const VEQDynImpactParameters&) const = default;
};

struct VEQDynAreaParameters {
    double stiffness = 0.0;
    double damping = 0.0;
    double dampingCoefficient = 0.0;
    bool areaFlag = false;  // the damping grows with the depth
    double contactDistance = 0.1;
    int frictionMode = 0;
    double friction = 0.4;
    double dynamicFriction = 0.4;
    double frictionSpeed = 0.0;
    double dynamicFrictionSpeed = 1.0;
    bool dynamicFrictionSet = false;
    bool operator==(const VEQDynAreaParameters&) const = default;
};

/// Contact as a constraint, solved with all others.
class VEQDynConstraintCollisionModel final
    : public VEQDynCollisionModelOf<CollisionModelConstraint, VEQDynConstraintParameters> {
    using VEQDynCollisionModelOf::VEQDynCollisionModelOf;
};
/// Contact as a penalty force.
class VEQDynImpactCollisionModel final : public VEQDynCollisionModelOf<CollisionModelImpact, VEQDynImpactParameters> {
    using VEQDynCollisionModelOf::VEQDynCollisionModelOf;
};
/// Contact as an impulse.
class VEQDynRestitutionCollisionModel final
    : public VEQDynCollisionModelOf<CollisionModelRestitution, VEQDynRestitutionParameters> {
    using VEQDynCollisionModelOf::VEQDynCollisionModelOf;
};
/// Contact as a force that grows with the contact area.
class VEQDynAreaCollisionModel final : public VEQDynCollisionModelOf<CollisionModelArea, VEQDynAreaParameters> {
    using VEQDynCollisionModelOf::VEQDynCollisionModelOf;
};

/// Restitution and frictions that contacts read from a model of any kind; penalty models have no restitution.
VEQDynConstraintParameters GetRestitutionAndFriction(const VEQDynCollisionModel& model);
/// Whether friction may change with the sliding as it says.
bool HasFrictionSpeeds(const VEQDynCollisionModel& model);
