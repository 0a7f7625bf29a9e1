#pragma once

#include <TYVDynamics/TYVDynPhysical.h>

class TYVDynFlexibleDescriptor;
class VEQDynRigidBody;

/// Body whose shape does not change, or that bends and stretches a little about it.
class TYVDynRigidBody final : public TYVDynPhysical {
public:
    using Implementation = VEQDynRigidBody;
    TYVDynRigidBody(VEQDynRigidBody& implementation, TYVDynFactory& factory);

    TYVDynRigidBody* AsRigidBody() override { return this; }

    /// Makes the body flexible; null: it is rigid. The body carries the descriptor's nodes. Only joint coordinates know
    /// flexible bodies: without `TYVDynSolver::EnableRRMode` they move as rigid ones.
    virtual void SetFlexibleDescriptor(TYVDynFlexibleDescriptor* descriptor);
    virtual TYVDynFlexibleDescriptor* GetFlexibleDescriptor() const;
    virtual VEQDynRigidBody& GetTYVDynRigidBodyImpl() const;
};
