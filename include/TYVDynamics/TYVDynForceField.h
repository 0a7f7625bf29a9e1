#pragma once

#include <TYVDynamics/TYVDynObject.h>

class VEQDynBuoyancy;
class VEQDynForceField;

/// Pushes every rigid body that touches the collidable it is attached to (`TYVDynCollidable::SetForceField`). That must
/// not be a body itself, or others only lie on it: `TYVDynFactory::CreateCollidable` makes one.
///
/// With n the unit normal of the collidable's surface where the body has entered, pointing out, and t how deep it has,
/// the force is F₀ + k₁ n + t (F₁ + k₂ n), at the centre of mass, and the torque T₀ + t T₁. All are zero at first.
class TYVDynForceField : public TYVDynObject {
public:
    using Implementation = VEQDynForceField;
    TYVDynForceField(VEQDynForceField& implementation, TYVDynFactory& factory);

    void ScaleMass(double factor) override;
    void ScaleDistance(double factor) override;

    virtual VEQDynForceField& GetTYVDynForceFieldImpl() const;
    /// F₀
    virtual void SetForce(double fx, double fy, double fz);
    /// k₁, a force along the normal, and k₂, a force for each unit of depth. The name is an old one: where the contact
    /// lies plays no part.
    virtual void SetPositionCoefficients(double k1, double k2);
    /// F₁
    virtual void SetForceRate(double gx, double gy, double gz);
    /// T₀
    virtual void SetTorque(double tx, double ty, double tz);
    /// T₁
    virtual void SetTorqueRate(double tx, double ty, double tz);
};

/// Water, or any other fluid at rest, that fills the collidable it is attached to; a plane makes a sea, a box a basin.
/// Bodies in it lose the weight of what they displace, and are braked up and down. What a plain field gives plays no
/// part. Compounds and sphere sets do not float.
class TYVDynBuoyancy final : public TYVDynForceField {
public:
    using Implementation = VEQDynBuoyancy;
    TYVDynBuoyancy(VEQDynBuoyancy& implementation, TYVDynFactory& factory, double fluidDensity, double factor);

    void ScaleMass(double factor) override;
    void ScaleDistance(double factor) override;

    /// In thousands of mass units per volume unit: 1 is water where the host counts in kilograms and metres.
    virtual void SetFluidDensity(double density);
    virtual double GetFluidDensity() const;
    /// Drag coefficient c: the drag is c/2 · density · wetted surface · speed².
    virtual void SetFactor(double factor);
    virtual double GetFactor() const;
    virtual VEQDynBuoyancy& GetTYVDynBuoyancyImpl() const;
};
