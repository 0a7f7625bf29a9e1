#pragma once

#include <TYVDynamics/TYVDynHRESULT.h>
#include <TYVDynamics/TYVDynObject.h>

class VEQDynInertia;

/// Mass properties, in the frame of the body. Several bodies may share one; they follow its changes. At first the mass
/// and the three moments are 1 and the centre of gravity is the origin.
class TYVDynInertia final : public TYVDynObject {
public:
    /// Code of operations that change nothing: the quaternion has (almost) no length.
    static constexpr TYVDynHRESULT noOrientation = 7;

    using Implementation = VEQDynInertia;
    TYVDynInertia(VEQDynInertia& implementation, TYVDynFactory& factory);

    void ScaleMass(double factor) override;
    void ScaleDistance(double factor) override;

    virtual void SetMass(double mass);
    virtual double GetMass() const;
    virtual void SetCenterOfGravity(double x, double y, double z);
    virtual void GetCenterOfGravity(double* x, double* y, double* z) const;
    /// Moments about the principal axes through the centre of gravity, and the orientation of these axes as a
    /// quaternion in the order of `TYVDynPositionable::SetOrientation`.
    virtual TYVDynHRESULT SetPrincipalInertia(const double moments[3], const double axes[4]);
    virtual void GetPrincipalInertia(double moments[3], double axes[4]) const;
    virtual VEQDynInertia& GetTYVDynInertiaImpl() const;
};
