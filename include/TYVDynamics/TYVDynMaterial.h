#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>
#include <TYVDynamics/TYVDynHRESULT.h>
#include <TYVDynamics/TYVDynObject.h>

class TYVDynRigidBody;
class VEQDynMaterial;

/// How a surface behaves in contact. Each value is combined with that of the other surface; of the two materials'
/// operators, the one later in `TYVDynMaterialOperator` counts. A body without a material has a restitution and a
/// friction of 0.5.
class TYVDynMaterial final : public TYVDynObject {
public:
    /// Codes of operations that change nothing.
    static constexpr TYVDynHRESULT badCoefficient = 5;
    static constexpr TYVDynHRESULT noMotor = 11;

    using Implementation = VEQDynMaterial;
    TYVDynMaterial(VEQDynMaterial& implementation, TYVDynFactory& factory);

    void ScaleMass(double factor) override;
    void ScaleDistance(double factor) override;

    /// From 0 (no rebound) to 1 (all of the speed), or above when that is allowed.
    virtual TYVDynHRESULT SetRestitution(double restitution, bool allowAboveOne = false);
    virtual double GetRestitution() const;
    /// `TYVDynArithmeticAverage` at first.
    virtual TYVDynHRESULT SetRestitutionOperator(TYVDynMaterialOperator how);
    virtual TYVDynMaterialOperator GetRestitutionOperator() const;

    /// Coulomb's coefficient, from 0 to 1.
    virtual TYVDynHRESULT SetFriction(double friction);
    virtual double GetFriction() const;
    /// Coefficient at rest, in spite of its name, which for joints and collision models means the one in motion. It
    /// counts when it is enabled, else the plain friction holds there too.
    virtual TYVDynHRESULT SetDynamicFriction(double friction);
    virtual double GetDynamicFriction() const;
    virtual TYVDynHRESULT SetDynamicFrictionEnabled(bool enabled);
    virtual bool IsDynamicFrictionEnabled() const;
    /// Coefficient of wheels across their rolling direction.
    virtual TYVDynHRESULT SetSecondFriction(double friction);
    virtual double GetSecondFriction() const;
    /// `TYVDynGeometricAverage` at first.
    virtual TYVDynHRESULT SetFrictionOperator(TYVDynMaterialOperator how);
    virtual TYVDynMaterialOperator GetFrictionOperator() const;

    /// Surface motor: the surface moves although the body does not, like a conveyor belt. Its velocity is v at the
    /// point a and turns about it with w (radians a second); null counts as zero. With a body these are given in the
    /// world, as the body stands now; without one, in the frame of whatever body carries the material. An active motor
    /// holds with its force limit also across its motion.
    ///
    /// The surface pushes with its force limit times the coefficient of friction, however heavy the load is, and that
    /// at each contact: a box that lies on four corners can be pushed four times as hard. A belt that lets go as a real
    /// one does has a limit of the load's weight over the number of its contacts.
    virtual void SetMotor(const double v[3], const double a[3], const double w[3], double forceLimit,
                          TYVDynRigidBody* body, bool active);
    virtual TYVDynHRESULT GetMotor(double v[3], double a[3], double w[3], double* forceLimit, TYVDynRigidBody* body,
                                   bool* active) const;
    virtual bool IsMotorActive() const;
    virtual VEQDynMaterial& GetTYVDynMaterialImpl() const;
};
