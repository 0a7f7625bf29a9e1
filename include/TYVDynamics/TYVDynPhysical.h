#pragma once

#include <TYVDynamics/TYVDynCollidable.h>

class TYVDynInertia;
class TYVDynMaterial;
class VEQDynPhysical;

/// Collidable with a mass, which the solver moves. Vectors are in world axes; velocities are those of the centre of
/// mass, angular ones in radians a second.
class TYVDynPhysical : public TYVDynCollidable {
public:
    /// Code of operations that change nothing.
    static constexpr TYVDynHRESULT bodyIsFixed = 8;

    void ScaleMass(double factor) override;
    TYVDynPhysical* AsPhysical() override { return this; }

    /// Null: the body touches others as if it had restitution 0.5 and friction 0.5.
    virtual void SetMaterial(TYVDynMaterial* material);
    virtual TYVDynMaterial* GetMaterial() const;
    virtual void SetInertia(TYVDynInertia* inertia);
    virtual TYVDynInertia* GetInertia() const;

    // Motion. Setting a velocity wakes the body. In the default mode bodies go each step by one speed, which is told
    // afterwards; where springs or joints have made the solver take the step in parts, it is that of the last part.

    virtual TYVDynHRESULT SetLinearVelocity(double vx, double vy, double vz);
    virtual void GetLinearVelocity(double& vx, double& vy, double& vz) const;
    virtual TYVDynHRESULT SetAngularVelocity(double wx, double wy, double wz);
    virtual void GetAngularVelocity(double& wx, double& wy, double& wz) const;
    /// Linear, then angular, over the last step.
    virtual void GetAcceleration(double acceleration[6]) const;
    /// Position of the centre of mass, then orientation of the principal axes, always w, x, y, z.
    virtual void GetCenterOfMassPlacement(double placement[7]) const;
    /// The same with the velocities before the last step, and the acceleration of that step.
    virtual void GetPreviousState(double placement[7], double velocity[6], double acceleration[6]) const;
    /// The origin of the host's coordinates for a body without inertia.
    virtual void GetCenterOfMassPosition(double& x, double& y, double& z) const;

    /// Share of the velocity that is lost in a second, from 0 to 1. Linear 0 and angular 0.05 at first. Cloth and soft
    /// bodies only have the damping of their own properties.
    virtual void SetLinearDamping(double damping);
    virtual double GetLinearDamping() const;
    virtual void SetAngularDamping(double damping);
    virtual double GetAngularDamping() const;

    // Sleep. Bodies that have rested together on something fixed for their sleep times are no longer computed until
    // something happens to them. What a load speeds up does not rest, however slow it still is.

    /// Off: the thresholds become 0 and 1,000,000 s. On again: the defaults, unless they have been set meanwhile.
    virtual void SetAutoSleep(bool enabled);
    virtual bool IsAutoSleep() const;
    /// Seconds. Setting either threshold switches automatic sleep on.
    virtual void SetSleepTimeThreshold(double seconds);
    virtual double GetSleepTimeThreshold() const;
    /// Speed below which the body counts as resting; a tenth of its size a second until it is set, and again after a
    /// change of shape. Without a shape, its inertia tells its size, up to a metre.
    virtual void SetSleepVelocityThreshold(double speed);
    virtual double GetSleepVelocityThreshold() const;

    /// Force, then torque, that act on the body without contacts and joints; the weight included.
    virtual void GetAppliedForce(double force[6]) const;
    /// Forces and springs that push the body in every step. Null for a spring's, which belong to the spring.
    virtual int GetNbForceElements() const;
    virtual TYVDynObject* GetForceElement(int i) const;
    virtual double GetKineticEnergy() const;
    /// Counted from the origin of the host's coordinates.
    virtual double GetGravityPotentialEnergy() const;
    virtual VEQDynPhysical& GetTYVDynPhysicalImpl() const;

protected:
    TYVDynPhysical(VEQDynPhysical& implementation, TYVDynFactory& factory);
};
