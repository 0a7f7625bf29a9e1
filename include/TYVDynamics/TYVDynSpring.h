#pragma once

#include <TYVDynamics/TYVDynObject.h>

class TYVDynJoint;
class TYVDynPositionableNode;
class TYVDynRigidBody;
class VEQDynBushing;
class VEQDynDofSpring;
class VEQDynSpring;
class VEQDynSpringBase;
class VEQDynTorsionSpring;

/// Element that pushes two bodies against each other, from `TYVDynSolver::AddSpring` until it is removed. It holds the
/// bodies alive.
///
/// Points and directions that are given relative to a body are in its frame; null stands for the world.
///
/// Elements hold at any stiffness. One that is slow against the step swings as it should; in joint coordinates these
/// forces follow the bodies throughout a step. What is too fast for it comes to rest: to see a mass m swing on a
/// stiffness k, take steps below 0.2 √(m/k). That goes for the lighter of its bodies alone, also where it carries heavy
/// ones: in longer steps they lose some of their swing, as cars do on light sprung bumpers.
class TYVDynSpringBase : public TYVDynObject {
public:
    void ScaleMass(double factor) override;
    void ScaleDistance(double factor) override;

    /// Null for a body that is not rigid.
    virtual TYVDynRigidBody* GetRigidBodyA() const;
    virtual TYVDynRigidBody* GetRigidBodyB() const;
    virtual TYVDynSpringTypeEnum GetSpringType() const;
    virtual TYVDynSpringStateEnum GetSpringState() const;
    /// Force, then torque, on either body in the last step, or in joint coordinates at its end; world axes.
    virtual void GetForces(double onA[6], double onB[6]) const;
    /// Lets springs act on one side of their rest value only: with `eExtension` they only pull, when they are longer
    /// than at rest, and with `eCompression` they only push, when they are shorter. Bushings and beams always act.
    virtual void SetSpringState(TYVDynSpringStateEnum state);
    virtual VEQDynSpringBase& GetTYVDynSpringBaseImpl() const;
    /// Frames in which the element holds on to the bodies; they belong to it.
    virtual void SetFrameA(TYVDynPositionableNode* node);
    virtual TYVDynPositionableNode* GetFrameA() const;
    virtual void SetFrameB(TYVDynPositionableNode* node);
    virtual TYVDynPositionableNode* GetFrameB() const;

protected:
    TYVDynSpringBase(VEQDynSpringBase& implementation, TYVDynFactory& factory);

    /// Converts units. A change wakes the bodies.
    void SetParameter(TYVDynOutputParamEnum id, double value);
    double GetParameter(TYVDynOutputParamEnum id) const;
};

/// Spring and damper between two points, at first the origins of the bodies. With a changing rest length it is a winch.
class TYVDynSpring final : public TYVDynSpringBase {
public:
    using Implementation = VEQDynSpring;
    TYVDynSpring(VEQDynSpring& implementation, TYVDynFactory& factory);

    virtual void SetPointA(double x, double y, double z, TYVDynRigidBody* relativeTo = nullptr);
    virtual void SetPointB(double x, double y, double z, TYVDynRigidBody* relativeTo = nullptr);
    virtual void GetPointA(double* x, double* y, double* z) const;
    virtual void GetPointB(double* x, double* y, double* z) const;
    virtual void SetStiffness(double stiffness);
    virtual double GetStiffness() const;
    virtual void SetRestLength(double length);
    virtual double GetRestLength() const;
    virtual void SetDamping(double damping);
    virtual double GetDamping() const;
    /// Constant pull between the points; it acts in every spring state.
    virtual void SetActuatorForce(double force);
    virtual double GetActuatorForce() const;
    virtual VEQDynSpring& GetTYVDynSpringImpl() const;
};

/// Spring and damper that turn two bodies against each other. The last of the four setters of directions chooses what
/// is measured:
/// - `SetAxisA`, `SetAxisB`: the angle between the two axes, from 0 to π;
/// - `SetAxisFrameA`, `SetAxisFrameB`: the direction of axis B in the plane of body A's axis and reference direction,
///   from −π to π, 0 along the axis and positive towards the reference direction. The spring winds up when axis B goes
///   on beyond half a turn. It pulls least where axis B stands across the plane; there it unwinds.
class TYVDynTorsionSpring final : public TYVDynSpringBase {
public:
    using Implementation = VEQDynTorsionSpring;
    TYVDynTorsionSpring(VEQDynTorsionSpring& implementation, TYVDynFactory& factory);

    virtual void SetAxisA(double x, double y, double z, double ax, double ay, double az,
                          TYVDynRigidBody* relativeTo = nullptr);
    virtual void SetAxisB(double x, double y, double z, double ax, double ay, double az,
                          TYVDynRigidBody* relativeTo = nullptr);
    virtual void SetAxisFrameA(double x, double y, double z, double ax, double ay, double az, double rx, double ry,
                               double rz, TYVDynRigidBody* relativeTo = nullptr);
    virtual void SetAxisFrameB(double x, double y, double z, double ax, double ay, double az, double rx, double ry,
                               double rz, TYVDynRigidBody* relativeTo = nullptr);
    virtual void GetAxisFrameA(double* x, double* y, double* z, double* ax, double* ay, double* az, double* rx,
                               double* ry, double* rz) const;
    virtual void GetAxisFrameB(double* x, double* y, double* z, double* ax, double* ay, double* az, double* rx,
                               double* ry, double* rz) const;
    virtual void SetStiffness(double stiffness);
    virtual double GetStiffness() const;
    /// Radians.
    virtual void SetRestAngle(double angle);
    virtual double GetRestAngle() const;
    virtual void SetDamping(double damping);
    virtual double GetDamping() const;
    virtual void SetActuatorTorque(double torque);
    virtual double GetActuatorTorque() const;
    virtual VEQDynTorsionSpring& GetTYVDynTorsionSpringImpl() const;
};

/// Spring and damper along or about one degree of freedom of a joint, which it holds alive. It acts while the joint is
/// in a solver, too. What it pulls back is the joint's value (`TYVDynJoint::GetDofValues`), of B relative to A. Values
/// are lengths and forces, or radians and torques.
///
/// It stores half the stiffness times the square of the stretch, also where the value is the parameter of a curve or a
/// surface, whatever that measures. Constant loads along these are forces.
///
/// Where a joint lets its bodies turn in any direction, they can stand so that one of the three turns may be any angle:
/// those of a 6-DoF joint within 18 degrees of a right angle of another one. There the spring fades away.
class TYVDynDofSpring final : public TYVDynSpringBase {
public:
    using Implementation = VEQDynDofSpring;
    TYVDynDofSpring(VEQDynDofSpring& implementation, TYVDynFactory& factory);
    void ScaleDistance(double factor) override;

    virtual void GetJointAndDof(TYVDynJoint** joint, int* dof) const;
    virtual void SetStiffness(double stiffness);
    virtual double GetStiffness() const;
    virtual void SetRestDof(double value);
    virtual double GetRestDof() const;
    virtual void SetDamping(double damping);
    virtual double GetDamping() const;
    /// Constant load that pulls back; it acts in every spring state.
    virtual void SetActuator(double load);
    virtual double GetActuator() const;
    virtual VEQDynDofSpring& GetTYVDynDofSpringImpl() const;
};

/// Elastic and damping connection of two frames along and about the axes of frame A, for turns below a right angle.
/// Values come in sixes: for x, y and z, then for turns about x, y and z. Quaternions are in the order of
/// `TYVDynPositionable`.
class TYVDynBushing final : public TYVDynSpringBase {
public:
    using Implementation = VEQDynBushing;
    TYVDynBushing(VEQDynBushing& implementation, TYVDynFactory& factory);

    /// Put both frames at one point, or give both one orientation.
    virtual void SetFramesPosition(double x, double y, double z, TYVDynRigidBody* relativeTo = nullptr);
    virtual void SetFramesOrientation(const double quaternion[4], TYVDynRigidBody* relativeTo = nullptr);
    virtual void SetFrames(double xA, double yA, double zA, const double quaternionA[4], double xB, double yB,
                           double zB, const double quaternionB[4], TYVDynRigidBody* relativeToA = nullptr,
                           TYVDynRigidBody* relativeToB = nullptr);
    /// That of frame A.
    virtual void GetPosition(double* x, double* y, double* z) const;
    virtual void GetFrameAPosition(double* x, double* y, double* z) const;
    virtual void GetFrameAOrientation(double quaternion[4]) const;
    virtual void GetFrameAPositionInBody(double* x, double* y, double* z) const;
    virtual void GetFrameAOrientationInBody(double quaternion[4]) const;
    virtual void GetFrameBPosition(double* x, double* y, double* z) const;
    virtual void GetFrameBOrientation(double quaternion[4]) const;
    virtual void GetFrameBPositionInBody(double* x, double* y, double* z) const;
    virtual void GetFrameBOrientationInBody(double quaternion[4]) const;
    virtual void SetStiffnessValues(const double stiffness[6]);
    virtual void GetStiffnessValues(double stiffness[6]) const;
    virtual void SetDampingValues(const double damping[6]);
    virtual void GetDampingValues(double damping[6]) const;
    /// Constant load on body A, and its opposite on body B, in world axes.
    virtual void SetActuatorValues(const double actuator[6]);
    virtual void GetActuatorValues(double actuator[6]) const;
    virtual VEQDynBushing& GetTYVDynBushingImpl() const;

private:
    void SetParameters(TYVDynOutputParamEnum first, const double* values);
    void GetParameters(TYVDynOutputParamEnum first, double* values) const;
};
