#pragma once

#include "Frame/Revision.h"
#include "Frame/VEQDynImplClass.h"
#include "Support/VEQTYVQuaternion.h"

/// Mass, centre of gravity, principal moments and axes of a body, in the body's frame and implementation units. Several
/// bodies may share one.
class VEQDynInertia final : public VEQDynImplClass {
public:
    explicit VEQDynInertia(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, true) {}

    double GetMass() const { return mass_; }
    void SetMass(double mass);
    const VEQTYV3Vector& GetCenterOfGravity() const { return centerOfGravity_; }
    void SetCenterOfGravity(const VEQTYV3Vector& center);
    const VEQTYV3Vector& GetPrincipalMoments() const { return moments_; }
    const VEQTYVQuaternion& GetPrincipalAxes() const { return axes_; }
    void SetPrincipalInertia(const VEQTYV3Vector& moments, const VEQTYVQuaternion& axes);

    /// Null when a body may have such mass and moments.
    const char* FindFault() const;

    /// A mass too small to be inverted keeps the inverse it had (1 at first).
    double GetInverseMass() const { return inverseMass_; }

    const Revision& GetRevision() const { return revision_; }

private:
    ~VEQDynInertia() override = default;

    double mass_ = 1.0;
    double inverseMass_ = 1.0;
    VEQTYV3Vector centerOfGravity_;
    VEQTYV3Vector moments_{1, 1, 1};
    VEQTYVQuaternion axes_;
    Revision revision_;
};
