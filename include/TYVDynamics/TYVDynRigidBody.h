#pragma once

#include <TYVDynamics/TYVDynPhysical.h>

class VEQDynRigidBody;

/// Body whose shape does not change.
class TYVDynRigidBody final : public TYVDynPhysical {
public:
    using Implementation = VEQDynRigidBody;
    TYVDynRigidBody(VEQDynRigidBody& implementation, TYVDynFactory& factory);

    TYVDynRigidBody* AsRigidBody() override { return this; }

    virtual VEQDynRigidBody& GetTYVDynRigidBodyImpl() const;
};
