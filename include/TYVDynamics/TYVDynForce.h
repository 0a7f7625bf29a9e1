#pragma once

#include <TYVDynamics/TYVDynObject.h>

class TYVDynPhysical;
class TYVDynPositionable;
class TYVDynPositionableNode;
class TYVDynRigidBody;
class VEQDynForce;

/// Force and torque that push one body in every step, from `TYVDynSolver::AddForce` until it is removed. It begins
/// without a load, at the body's origin.
///
/// Values that are given relative to a body are in its frame; null stands for the world.
class TYVDynForce final : public TYVDynObject {
public:
    using Implementation = VEQDynForce;
    TYVDynForce(VEQDynForce& implementation, TYVDynFactory& factory);

    void ScaleMass(double factor) override;
    void ScaleDistance(double factor) override;

    /// Null for a body that is not rigid, or has been destroyed.
    virtual TYVDynRigidBody* GetRigidBody() const;
    virtual TYVDynPhysical* GetPhysical() const;

    /// A load that is fixed to the body turns with it. To be chosen before the load is set: that is not converted.
    /// Formulas tell such a load along the world's axes as they stood to the body when this force was made.
    virtual void SetBodyFixed(bool fixed);
    virtual bool IsBodyFixed() const;
    /// Equations of motion take the load as a constant: faster, but they must be built again after a change.
    virtual void SetConstantValues(bool constant);
    virtual bool HasConstantValues() const;

    virtual void SetApplicationPoint(double x, double y, double z, TYVDynPhysical* relativeTo = nullptr);
    /// Lets the load apply at the origin of a frame. Another body may carry it: then both sleep and wake together. One
    /// that no body of the solver carries keeps this body awake, since it may move at any time.
    virtual void SetApplicationNode(TYVDynPositionableNode* node);
    /// Frame at which the load applies; it belongs to the force.
    virtual TYVDynPositionableNode* GetApplicationNode() const;
    virtual void GetApplicationPoint(double* x, double* y, double* z) const;

    virtual void SetForce(double fx, double fy, double fz, TYVDynPhysical* relativeTo = nullptr);
    /// Stores the load in the axes of the body that it acts on, whether it is fixed to it or not.
    virtual void SetForceInBodyFrame(double fx, double fy, double fz, TYVDynPhysical* relativeTo = nullptr);
    virtual void SetTorque(double tx, double ty, double tz, TYVDynPhysical* relativeTo = nullptr);
    virtual void SetTorqueInBodyFrame(double tx, double ty, double tz, TYVDynPhysical* relativeTo = nullptr);
    virtual void GetForce(double* fx, double* fy, double* fz, TYVDynPositionable* frame = nullptr) const;
    virtual void GetTorque(double* tx, double* ty, double* tz, TYVDynPositionable* frame = nullptr) const;

    /// Two positionables that belong together with the body through this force: what they hang on sleeps and wakes with
    /// it. The force does not keep them alive, and gives null once they are gone.
    virtual void SetRelatedPositionableA(TYVDynPositionable* positionable);
    virtual TYVDynPositionable* GetRelatedPositionableA() const;
    virtual void SetRelatedPositionableB(TYVDynPositionable* positionable);
    virtual TYVDynPositionable* GetRelatedPositionableB() const;
    virtual VEQDynForce& GetTYVDynForceImpl() const;
};
