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
/// In joint coordinates the impact and the area model are forces, as soon as they have a stiffness or a damping; an
/// area comes from a detector of the host. Everything else is answered as a constraint, with the restitution and
/// friction of the rule's model, whatever its kind; penalty models have no restitution. Contacts without a rule take
/// both from the materials. The speeds of a restitution or an impact model count in both modes.
class TYVDynCollisionModel : public TYVDynObject {
public:
    virtual TYVDynCollisionModelType GetType() const;
    VEQDynCollisionModel& GetTYVDynCollisionModelImpl() const;

protected:
    TYVDynCollisionModel(VEQDynCollisionModel& implementation, TYVDynFactory& factory);
};

// What several kinds have in common. `Model` is the implementation of the kind.

template <class Model>
class TYVDynFrictionModel : public TYVDynCollisionModel {
public:
    using Implementation = Model;

    /// Coefficient at rest; 0.4 at first.
    virtual double GetDynamicFriction() const;
    virtual void SetDynamicFriction(double friction);
    /// Coefficient of sliding; 0.4 at first.
    virtual double GetFriction() const;
    virtual void SetFriction(double friction);

protected:
    TYVDynFrictionModel(Model& implementation, TYVDynFactory& factory);
    Model& GetModel() const;
    /// For changes: they wake what rests on the model.
    Model& ChangeModel();
};

template <class Model>
class TYVDynSlidingModel : public TYVDynFrictionModel<Model> {
public:
    void ScaleDistance(double factor) override;

    /// Sliding speeds between which the coefficient at rest gives way to that of sliding; 0 at first. With an impact
    /// model, friction also rises smoothly from nothing at rest up to the first one, so that what it holds creeps.
    virtual double GetDynamicFrictionSpeed() const;
    virtual void SetDynamicFrictionSpeed(double speed);
    virtual double GetFrictionSpeed() const;
    virtual void SetFrictionSpeed(double speed);

protected:
    using TYVDynFrictionModel<Model>::TYVDynFrictionModel;
};

template <class Model>
class TYVDynPenaltyModel : public TYVDynSlidingModel<Model> {
public:
    void ScaleMass(double factor) override;
    void ScaleDistance(double factor) override;

    /// Force per length and force per speed; 0 at first.
    virtual double GetStiffness() const;
    virtual void SetStiffness(double stiffness);
    virtual double GetDamping() const;
    virtual void SetDamping(double damping);
    /// Unless 0, as it is at first, the damping is the stiffness divided by this.
    virtual double GetDampingCoefficient() const;
    virtual void SetDampingCoefficient(double coefficient);
    /// Depth at which a damping that grows with the depth is fully there; 0.1 at first.
    virtual double GetContactDistance() const;
    virtual void SetContactDistance(double distance);
    /// Which terms push bodies that part: a `TYVDynForceModeEnum`.
    virtual int GetFrictionMode() const;
    virtual void SetFrictionMode(int mode);

protected:
    using TYVDynSlidingModel<Model>::TYVDynSlidingModel;
};

/// Contact as a constraint, solved together with all others. What every solver begins with.
class TYVDynConstraintCollisionModel final : public TYVDynFrictionModel<VEQDynConstraintCollisionModel> {
public:
    TYVDynConstraintCollisionModel(VEQDynConstraintCollisionModel& implementation, TYVDynFactory& factory);

    /// 0.5 at first.
    virtual double GetRestitution() const;
    virtual void SetRestitution(double restitution);
};

/// Contact as an impulse, of which collision events tell.
class TYVDynRestitutionCollisionModel final : public TYVDynSlidingModel<VEQDynRestitutionCollisionModel> {
public:
    TYVDynRestitutionCollisionModel(VEQDynRestitutionCollisionModel& implementation, TYVDynFactory& factory);

    /// 0.5 at first.
    virtual double GetRestitution() const;
    virtual void SetRestitution(double restitution);
};

/// Contact as a penalty force that grows with the penetration depth. So does its damping.
///
/// It does not feel surface motors (`TYVDynMaterial`).
class TYVDynImpactCollisionModel final : public TYVDynPenaltyModel<VEQDynImpactCollisionModel> {
public:
    TYVDynImpactCollisionModel(VEQDynImpactCollisionModel& implementation, TYVDynFactory& factory);

    /// Power of the depth in the force; 1 at first.
    virtual double GetForceExponent() const;
    virtual void SetForceExponent(double exponent);
};

/// Contact as a penalty force that grows with the volume of the penetration. Stiffness and damping count per area of
/// contact: pressure per length and pressure per speed.
class TYVDynAreaCollisionModel final : public TYVDynPenaltyModel<VEQDynAreaCollisionModel> {
public:
    TYVDynAreaCollisionModel(VEQDynAreaCollisionModel& implementation, TYVDynFactory& factory);

    /// Whether the damping grows with the depth, up to the contact distance; not at first.
    virtual void SetAreaFlag(bool growing);
    virtual bool GetAreaFlag() const;
    /// Here the friction is the coefficient of sliding, in full from the friction speed on. The dynamic friction takes
    /// its place from the first time that it is set; the speed that goes with it is 1 at first.
    void SetDynamicFriction(double friction) override;
};
