#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>
#include <TYVDynamics/TYVDynObject.h>

class VEQDynAreaCollisionModel;
class VEQDynCollisionModel;
class VEQDynConstraintCollisionModel;
class VEQDynImpactCollisionModel;
class VEQDynRestitutionCollisionModel;

/// How touching bodies answer each other, with the parameters of the answer. Every collision rule has a model of its
/// own; the solver's default one is copied into new rules. Values are stored as they are given.
///
/// So far solvers answer every contact as a constraint, with the restitution and friction of the rule's model, whatever
/// its kind; penalty models have no restitution. Contacts without a rule take both from the materials.
class TYVDynCollisionModel : public TYVDynObject {
public:
    virtual TYVDynCollisionModelType GetType() const;
    VEQDynCollisionModel& GetTYVDynCollisionModelImpl() const;

protected:
    TYVDynCollisionModel(VEQDynCollisionModel& implementation, TYVDynFactory& factory);
};

/// Contact as a constraint, solved together with all others. What every solver begins with.
class TYVDynConstraintCollisionModel final : public TYVDynCollisionModel {
public:
    using Implementation = VEQDynConstraintCollisionModel;
    TYVDynConstraintCollisionModel(VEQDynConstraintCollisionModel& implementation, TYVDynFactory& factory);

    /// 0.5 at first.
    virtual double GetRestitution() const;
    virtual void SetRestitution(double restitution);
    /// Coefficient at rest; 0.4 at first.
    virtual double GetDynamicFriction() const;
    virtual void SetDynamicFriction(double friction);
    /// Coefficient of sliding; 0.4 at first.
    virtual double GetFriction() const;
    virtual void SetFriction(double friction);
};

/// Contact as an impulse.
class TYVDynRestitutionCollisionModel final : public TYVDynCollisionModel {
public:
    using Implementation = VEQDynRestitutionCollisionModel;
    TYVDynRestitutionCollisionModel(VEQDynRestitutionCollisionModel& implementation, TYVDynFactory& factory);

    void ScaleDistance(double factor) override;

    /// 0.5 at first.
    virtual double GetRestitution() const;
    virtual void SetRestitution(double restitution);
    /// Coefficients at rest and of sliding; 0.4 at first.
    virtual double GetDynamicFriction() const;
    virtual void SetDynamicFriction(double friction);
    virtual double GetFriction() const;
    virtual void SetFriction(double friction);
    /// Sliding speeds between which the first coefficient gives way to the second; 0 at first.
    virtual double GetDynamicFrictionSpeed() const;
    virtual void SetDynamicFrictionSpeed(double speed);
    virtual double GetFrictionSpeed() const;
    virtual void SetFrictionSpeed(double speed);
};

/// Contact as a penalty force that grows with the penetration depth.
class TYVDynImpactCollisionModel final : public TYVDynCollisionModel {
public:
    using Implementation = VEQDynImpactCollisionModel;
    TYVDynImpactCollisionModel(VEQDynImpactCollisionModel& implementation, TYVDynFactory& factory);

    void ScaleMass(double factor) override;
    void ScaleDistance(double factor) override;

    /// Force per length and force per speed; 0 at first.
    virtual double GetStiffness() const;
    virtual void SetStiffness(double stiffness);
    virtual double GetDamping() const;
    virtual void SetDamping(double damping);
    /// Power of the depth in the force; 1 at first.
    virtual double GetForceExponent() const;
    virtual void SetForceExponent(double exponent);
    /// Unless 0, as it is at first, the damping is the stiffness divided by this.
    virtual double GetDampingCoefficient() const;
    virtual void SetDampingCoefficient(double coefficient);
    /// Depth at which the damping is fully there; 0.1 at first.
    virtual double GetContactDistance() const;
    virtual void SetContactDistance(double distance);
    /// Which terms push bodies that part: a `TYVDynForceModeEnum`.
    virtual int GetFrictionMode() const;
    virtual void SetFrictionMode(int mode);
    /// As in `TYVDynRestitutionCollisionModel`.
    virtual double GetDynamicFriction() const;
    virtual void SetDynamicFriction(double friction);
    virtual double GetFriction() const;
    virtual void SetFriction(double friction);
    virtual double GetDynamicFrictionSpeed() const;
    virtual void SetDynamicFrictionSpeed(double speed);
    virtual double GetFrictionSpeed() const;
    virtual void SetFrictionSpeed(double speed);
};

/// Contact as a penalty force that grows with the volume of the penetration.
class TYVDynAreaCollisionModel final : public TYVDynCollisionModel {
public:
    using Implementation = VEQDynAreaCollisionModel;
    TYVDynAreaCollisionModel(VEQDynAreaCollisionModel& implementation, TYVDynFactory& factory);

    void ScaleMass(double factor) override;
    void ScaleDistance(double factor) override;

    /// Per area of contact: pressure per length and pressure per speed; 0 at first.
    virtual double GetStiffness() const;
    virtual void SetStiffness(double stiffness);
    virtual double GetDamping() const;
    virtual void SetDamping(double damping);
    /// Unless 0, as it is at first, the damping is the stiffness divided by this.
    virtual double GetDampingCoefficient() const;
    virtual void SetDampingCoefficient(double coefficient);
    /// Whether the damping grows with the depth, up to the contact distance; not at first.
    virtual void SetAreaFlag(bool growing);
    virtual bool GetAreaFlag() const;
    virtual double GetContactDistance() const;
    virtual void SetContactDistance(double distance);
    /// Which terms push bodies that part: a `TYVDynForceModeEnum`.
    virtual int GetFrictionMode() const;
    virtual void SetFrictionMode(int mode);
    /// Coefficient of sliding, and the speed from which it holds in full.
    virtual void SetFriction(double friction);
    virtual double GetFriction() const;
    virtual void SetFrictionSpeed(double speed);
    virtual double GetFrictionSpeed() const;
    /// Takes the place of the friction from the first time that it is set.
    virtual void SetDynamicFriction(double friction);
    virtual double GetDynamicFriction() const;
    virtual void SetDynamicFrictionSpeed(double speed);
    virtual double GetDynamicFrictionSpeed() const;
};
