#pragma once

#include <TYVDynamics/TYVDynJoint.h>
#include <TYVDynamics/TYVDynPhysical.h>

#include "Facades/HostValues.h"
#include "Frame/PublishObject.h"
#include "Joint/VEQDynJoint.h"

class VEQDynDofMotorController;

// What the public joints share: how hosts make them, and give them points and loads.

/// Implementation of a body; null for null.
inline VEQDynPhysical* GetBody(const TYVDynPhysical* body) {
    return body ? &body->GetTYVDynPhysicalImpl() : nullptr;
}

/// The same of a joint.
inline VEQDynJoint* GetJoint(const TYVDynJoint* joint) {
    return joint ? &joint->GetTYVDynJointImpl() : nullptr;
}

/// Implementation of a host's joint; null when a body is missing or memory runs out.
template <class Joint, class... Arguments>
Joint* MakeJoint(const HostCall& call, const TYVDynPhysical* a, const TYVDynPhysical* b, Arguments&&... arguments) {
    if (IsBodyMissing(call, a, b)) return nullptr;
    return MakeJoint<Joint>(*call.factory.GetMemAllocator(), GetBody(a), GetBody(b),
                            std::forward<Arguments>(arguments)...);
}

/// Whether a host's axis has no direction, which it is told.
inline bool RefuseAxis(const HostCall& call, const VEQTYV3Vector& axis) {
    if (RefuseBadNumbers(call, axis)) return true;
    constexpr double shortest = 1e-6;  // that joints take
    if (axis.Norm() > shortest) return false;
    Report(call, "an axis has no length; nothing has been changed");
    return true;
}

/// A host's point, in the frame of a body or in the world, for a setter that takes both.
inline VEQTYV3Point ToImplPoint(TYVDynFactory& factory, const VEQTYV3Vector& point, const TYVDynPhysical* relativeTo) {
    return relativeTo ? VEQTYV3Point(ToImplDistanceVector(factory, point)) : ToImplPosition(factory, point);
}

/// Where a joint is anchored, for a host.
inline void SetJointPoint(const TYVDynJoint& joint, const VEQTYV3Vector& point, const TYVDynPhysical* relativeTo) {
    joint.GetTYVDynJointImpl().SetAnchorPoint(ToImplPoint(*joint.GetTYVDynFactory(), point, relativeTo),
                                              GetBody(relativeTo));
}
inline VEQTYV3Vector GetJointPoint(const TYVDynJoint& joint) {
    return FromImplPosition(*joint.GetTYVDynFactory(), joint.GetTYVDynJointImpl().GetAnchorPoint());
}

inline void WriteWrench(TYVDynFactory& factory, const VEQDynWrench& wrench, double* values) {
    WriteVector(FromImplForce(factory, wrench.force), values);
    WriteVector(FromImplTorque(factory, wrench.torque), values + 3);
}
inline VEQDynWrench ReadWrench(TYVDynFactory& factory, const double* values) {
    return {ToImplForce(factory, ReadVector(values)), ToImplTorque(factory, ReadVector(values + 3))};
}

/// Motor of one degree of freedom of a joint, in the host's units. In joint coordinates it is a controller of the
/// solver, unless it was set before the joint came there.
class HostMotor {
public:
    HostMotor(const TYVDynJoint& joint, VEQDynDofMotor& motor, int dof = 0)
        : factory_(*joint.GetTYVDynFactory()), joint_(joint.GetTYVDynJointImpl()), dof_(dof), motor_(motor) {}

    void SetMotor(double target, double maximum) const;
    void GetMotor(double& target, double& maximum) const;
    void RemoveMotor() const;

protected:
    /// Implementation units for one of the host's: of a value or a speed, and of a force or a torque.
    double GetLength() const { return GetKind() == DOF_TRANSLATE ? ToImplDistance(factory_, 1.0) : 1.0; }
    double GetForce() const {
        return GetKind() == DOF_ROTATE ? ToImplTorque(factory_, 1.0) : ToImplForce(factory_, 1.0);
    }

    TYVDynFactory& factory_;
    VEQDynJoint& joint_;

private:
    VEQDynDofMotorController* FindMotorController() const;
    VEQDynDofKind GetKind() const { return joint_.GetFreedom().GetKind(dof_); }

    int dof_;
    VEQDynDofMotor& motor_;
};

/// End stops, motor and friction of one degree of freedom of a joint, in the host's units.
class HostDofLaw : public HostMotor {
public:
    explicit HostDofLaw(const TYVDynJoint& joint, int dof = 0)
        : HostMotor(joint, joint.GetTYVDynJointImpl().GetLaw(dof).motor, dof), law_(joint_.GetLaw(dof)) {}

    void SetLimit(bool upper, double value, double restitution) const {
        VEQDynDofLimit limit;
        limit.Set(value * GetLength(), restitution);
        Change(joint_, GetLimit(upper), limit);
    }
    double GetFrictionCoefficient() const { return law_.friction.staticCoefficient; }
    bool GetLimit(bool upper, double& value, double& restitution) const {
        value = GetLimit(upper).value / GetLength();
        restitution = GetLimit(upper).restitution;
        return GetLimit(upper).isOn;
    }
    void RemoveLimit(bool upper) const { Change(joint_, GetLimit(upper), {false, GetLimit(upper).value, 0.0}); }

    /// False when a value had to be corrected.
    bool SetFriction(double staticCoefficient, double lowSpeed, double dynamicCoefficient, double highSpeed) const {
        return SetFrictionLaw(joint_, law_.friction, staticCoefficient, lowSpeed * GetLength(), dynamicCoefficient,
                              highSpeed == FrictionLaw::speedIndependent ? highSpeed : highSpeed * GetLength());
    }

private:
    VEQDynDofLimit& GetLimit(bool upper) const { return upper ? law_.limits.upper : law_.limits.lower; }

    VEQDynDofLaw& law_;
};
