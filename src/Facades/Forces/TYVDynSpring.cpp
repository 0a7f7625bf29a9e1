/*
 * Creates springs between two bodies or on a joint's degree of freedom, and gives the host access
 * to their parameters, frames and loads. The base class reaches the model through two forces, one
 * per side, whose application frames are the attachment frames. Scalar settings go through one
 * checked pair of calls that takes a parameter id, so the named setters merely choose the id.
 * Points, axes and placements may be given relative to a body or without one. Methods that take
 * several numbers check them together before changing anything, so a refused call leaves no
 * half-set spring.
 */
#include <TYVDynamics/TYVDynSpring.h>

#include <TYVDynamics/TYVDynJoint.h>
#include <TYVDynamics/TYVDynRigidBody.h>

#include "Facades/ForceFrame.h"
#include "Joint/Springs/VEQDynBushing.h"
#include "Joint/Springs/VEQDynDofSpring.h"
#include "Joint/Springs/VEQDynTorsionSpring.h"

namespace {

// Null stays null, so a missing body reaches the model as no reference object.
const VEQDynPositionable* GetBody(const TYVDynRigidBody* body) {
    return body ? &body->GetTYVDynPhysicalImpl() : nullptr;
}

}  // namespace

TYVDynSpring* TYVDynFactory::CreateSpring(TYVDynPhysical* a, TYVDynPhysical* b) {
    // The test has to come first, as both pointers are dereferenced right after it.
    if (IsBodyMissing(*this, a, b)) return nullptr;
    return Create<TYVDynSpring>(allocator_, a->GetTYVDynPhysicalImpl(), b->GetTYVDynPhysicalImpl());
}

TYVDynTorsionSpring* TYVDynFactory::CreateTorsionSpring(TYVDynPhysical* a, TYVDynPhysical* b) {
    if (IsBodyMissing(*this, a, b)) return nullptr;
    return Create<TYVDynTorsionSpring>(allocator_, a->GetTYVDynPhysicalImpl(), b->GetTYVDynPhysicalImpl());
}

TYVDynBushing* TYVDynFactory::CreateBushing(TYVDynPhysical* a, TYVDynPhysical* b) {
    if (IsBodyMissing(*this, a, b)) return nullptr;
    return Create<TYVDynBushing>(allocator_, a->GetTYVDynPhysicalImpl(), b->GetTYVDynPhysicalImpl());
}

// A null joint gives null. The dof index is passed on without a range check here.
TYVDynDofSpring* TYVDynFactory::CreateDofSpring(TYVDynJoint* joint, int dof) {
    return joint ? Create<TYVDynDofSpring>(allocator_, joint->GetTYVDynJointImpl(), dof) : nullptr;
}

// What they have in common

TYVDynSpringBase::TYVDynSpringBase(VEQDynSpringBase& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

// Each derived class has a cast like this to its own model type. It holds because each constructor
// accepts only that type.
VEQDynSpringBase& TYVDynSpringBase::GetTYVDynSpringBaseImpl() const {
    return static_cast<VEQDynSpringBase&>(*GetImplementation());
}

void TYVDynSpringBase::ScaleMass(double factor) {
    GetTYVDynSpringBaseImpl().ConvertParameters(1.0, factor);
}

// Parameters are converted once for the whole spring, but each side has its own frame, so both
// forces need the frame step. TYVDynDofSpring replaces this version.
void TYVDynSpringBase::ScaleDistance(double factor) {
    const VEQDynSpringBase& spring = GetTYVDynSpringBaseImpl();
    GetTYVDynSpringBaseImpl().ConvertParameters(factor, 1.0);
    ConvertFrame(spring.GetForceA(), factor);
    ConvertFrame(spring.GetForceB(), factor);
}

namespace {

TYVDynRigidBody* GetRigidBody(const VEQDynPhysical& body) {
    TYVDynObject* object = body.GetPublicObject();
    // A body without a public object gives null, and so may AsRigidBody, so callers of
    // GetRigidBodyA and GetRigidBodyB must expect it.
    return object ? static_cast<TYVDynCollidable*>(object)->AsRigidBody() : nullptr;
}

}  // namespace

// The one entrance for scalar parameters. The value is checked here, which is why the named
// setters below have no check of their own, and it is handed on in the host's terms together with
// its id.
void TYVDynSpringBase::SetParameter(TYVDynOutputParamEnum id, double value) {
    if (RefuseBadNumbers(*this, value)) return;
    GetTYVDynSpringBaseImpl().SetHostValue(id, value);
}

double TYVDynSpringBase::GetParameter(TYVDynOutputParamEnum id) const {
    return GetTYVDynSpringBaseImpl().GetHostValue(id);
}

TYVDynRigidBody* TYVDynSpringBase::GetRigidBodyA() const {
    return GetRigidBody(GetTYVDynSpringBaseImpl().GetBodyA());
}

TYVDynRigidBody* TYVDynSpringBase::GetRigidBodyB() const {
    return GetRigidBody(GetTYVDynSpringBaseImpl().GetBodyB());
}

TYVDynSpringTypeEnum TYVDynSpringBase::GetSpringType() const {
    return GetTYVDynSpringBaseImpl().GetSpringType();
}

TYVDynSpringStateEnum TYVDynSpringBase::GetSpringState() const {
    return GetTYVDynSpringBaseImpl().GetSpringState();
}

void TYVDynSpringBase::SetSpringState(TYVDynSpringStateEnum state) {
    GetTYVDynSpringBaseImpl().SetSpringState(state);
}

// Each array holds the force in elements 0 to 2 and the torque in 3 to 5, in host units. A force
// (1, 2, 3) with a torque (4, 5, 6) is written as 1, 2, 3, 4, 5, 6. Both arrays need room for six
// values.
void TYVDynSpringBase::GetForces(double onA[6], double onB[6]) const {
    const auto write = [&](const VEQDynForce& force, double* values) {
        WriteVector(FromImplForce(*GetTYVDynFactory(), force.GetForce()), values);
        WriteVector(FromImplTorque(*GetTYVDynFactory(), force.GetTorque()), values + 3);
    };
    write(GetTYVDynSpringBaseImpl().GetForceA(), onA);
    write(GetTYVDynSpringBaseImpl().GetForceB(), onB);
}

void TYVDynSpringBase::SetFrameA(TYVDynPositionableNode* node) {
    // A null node leaves the present frame in place.
    if (node) GetTYVDynSpringBaseImpl().GetForceA().SetApplicationNode(node->GetTYVDynPositionableNodeImpl());
}

TYVDynPositionableNode* TYVDynSpringBase::GetFrameA() const {
    // The suffix keeps the names of the two sides apart: a spring "S" hands over "SInA" here and
    // "SInB" for the other side.
    return GetPublicFrame(GetTYVDynSpringBaseImpl().GetForceA(), *GetTYVDynFactory(), GetUniqueStringId() + "InA");
}

void TYVDynSpringBase::SetFrameB(TYVDynPositionableNode* node) {
    if (node) GetTYVDynSpringBaseImpl().GetForceB().SetApplicationNode(node->GetTYVDynPositionableNodeImpl());
}

TYVDynPositionableNode* TYVDynSpringBase::GetFrameB() const {
    return GetPublicFrame(GetTYVDynSpringBaseImpl().GetForceB(), *GetTYVDynFactory(), GetUniqueStringId() + "InB");
}

// Spring between two points

TYVDynSpring::TYVDynSpring(VEQDynSpring& implementation, TYVDynFactory& factory)
    : TYVDynSpringBase(implementation, factory) {}

VEQDynSpring& TYVDynSpring::GetTYVDynSpringImpl() const {
    return static_cast<VEQDynSpring&>(*GetImplementation());
}

// The point belongs to the force on side A, so moving it leaves side B where it is. The
// coordinates are read relative to the given body.
void TYVDynSpring::SetPointA(double x, double y, double z, TYVDynRigidBody* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    SetApplicationPoint(GetTYVDynSpringImpl().GetForceA(), *GetTYVDynFactory(), {x, y, z}, relativeTo);
}

void TYVDynSpring::SetPointB(double x, double y, double z, TYVDynRigidBody* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    SetApplicationPoint(GetTYVDynSpringImpl().GetForceB(), *GetTYVDynFactory(), {x, y, z}, relativeTo);
}

void TYVDynSpring::GetPointA(double* x, double* y, double* z) const {
    GetApplicationPoint(GetTYVDynSpringImpl().GetForceA(), *GetTYVDynFactory(), x, y, z);
}

void TYVDynSpring::GetPointB(double* x, double* y, double* z) const {
    GetApplicationPoint(GetTYVDynSpringImpl().GetForceB(), *GetTYVDynFactory(), x, y, z);
}

void TYVDynSpring::SetStiffness(double stiffness) {
    // The check for bad numbers happens in SetParameter, so a refused value leaves the old
    // stiffness.
    SetParameter(P_Stiffness, stiffness);
}

double TYVDynSpring::GetStiffness() const {
    return GetParameter(P_Stiffness);
}

void TYVDynSpring::SetRestLength(double length) {
    SetParameter(P_RestLength, length);
}

double TYVDynSpring::GetRestLength() const {
    return GetParameter(P_RestLength);
}

void TYVDynSpring::SetDamping(double damping) {
    SetParameter(P_Damping, damping);
}

double TYVDynSpring::GetDamping() const {
    return GetParameter(P_Damping);
}

void TYVDynSpring::SetActuatorForce(double force) {
    // The actuator id is shared with the torsion and dof springs; the kind of spring decides
    // whether the value acts as a force or a torque.
    SetParameter(P_Actuator, force);
}

double TYVDynSpring::GetActuatorForce() const {
    return GetParameter(P_Actuator);
}

// Torsion spring

TYVDynTorsionSpring::TYVDynTorsionSpring(VEQDynTorsionSpring& implementation, TYVDynFactory& factory)
    : TYVDynSpringBase(implementation, factory) {}

VEQDynTorsionSpring& TYVDynTorsionSpring::GetTYVDynTorsionSpringImpl() const {
    return static_cast<VEQDynTorsionSpring&>(*GetImplementation());
}

void TYVDynTorsionSpring::SetAxisA(double x, double y, double z, double ax, double ay, double az,
                                   TYVDynRigidBody* relativeTo) {
    // All six numbers are checked before the first change, so a bad axis cannot leave a moved
    // point behind.
    if (RefuseBadNumbers(*this, x, y, z, ax, ay, az)) return;
    VEQDynTorsionSpring& spring = GetTYVDynTorsionSpringImpl();
    SetApplicationPoint(spring.GetForceA(), *GetTYVDynFactory(), {x, y, z}, relativeTo);
    // The axis is a direction and is passed without a unit conversion, unlike the point. The null
    // stands for a missing reference direction; SetAxisFrameA supplies one.
    spring.SetSideA({ax, ay, az}, nullptr, GetBody(relativeTo));
}

void TYVDynTorsionSpring::SetAxisB(double x, double y, double z, double ax, double ay, double az,
                                   TYVDynRigidBody* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z, ax, ay, az)) return;
    VEQDynTorsionSpring& spring = GetTYVDynTorsionSpringImpl();
    SetApplicationPoint(spring.GetForceB(), *GetTYVDynFactory(), {x, y, z}, relativeTo);
    // Side B mirrors side A, with the same order of point and then axis. The two sides may be
    // given relative to different bodies.
    spring.SetSideB({ax, ay, az}, nullptr, GetBody(relativeTo));
}

void TYVDynTorsionSpring::SetAxisFrameA(double x, double y, double z, double ax, double ay, double az, double rx,
                                        double ry, double rz, TYVDynRigidBody* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z, ax, ay, az, rx, ry, rz)) return;
    VEQDynTorsionSpring& spring = GetTYVDynTorsionSpringImpl();
    // A named variable is needed because SetSideA takes the reference by address.
    const VEQTYV3Vector reference(rx, ry, rz);
    SetApplicationPoint(spring.GetForceA(), *GetTYVDynFactory(), {x, y, z}, relativeTo);
    spring.SetSideA({ax, ay, az}, &reference, GetBody(relativeTo));
}

void TYVDynTorsionSpring::SetAxisFrameB(double x, double y, double z, double ax, double ay, double az, double rx,
                                        double ry, double rz, TYVDynRigidBody* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z, ax, ay, az, rx, ry, rz)) return;
    VEQDynTorsionSpring& spring = GetTYVDynTorsionSpringImpl();
    const VEQTYV3Vector reference(rx, ry, rz);
    SetApplicationPoint(spring.GetForceB(), *GetTYVDynFactory(), {x, y, z}, relativeTo);
    // The axis and its reference are both read relative to the same body as the point.
    spring.SetSideB({ax, ay, az}, &reference, GetBody(relativeTo));
}

void TYVDynTorsionSpring::GetAxisFrameA(double* x, double* y, double* z, double* ax, double* ay, double* az, double* rx,
                                        double* ry, double* rz) const {
    const VEQDynTorsionSpring& spring = GetTYVDynTorsionSpringImpl();
    // The geometry keeps axis and reference in the body's coordinates. Multiplying by the body's
    // present transformation turns them into world directions, so the result follows the body as
    // it moves. Only the point goes through a unit conversion.
    const VEQTYVTransformation& body = spring.GetBodyA().GetTransformationRef();
    GetApplicationPoint(spring.GetForceA(), *GetTYVDynFactory(), x, y, z);
    WriteVector(body * spring.GetGeometry().a.axis, *ax, *ay, *az);
    WriteVector(body * spring.GetGeometry().a.reference, *rx, *ry, *rz);
}

void TYVDynTorsionSpring::GetAxisFrameB(double* x, double* y, double* z, double* ax, double* ay, double* az, double* rx,
                                        double* ry, double* rz) const {
    const VEQDynTorsionSpring& spring = GetTYVDynTorsionSpringImpl();
    // Side B has to use the transformation of body B, as its directions are stored relative to
    // that body.
    const VEQTYVTransformation& body = spring.GetBodyB().GetTransformationRef();
    GetApplicationPoint(spring.GetForceB(), *GetTYVDynFactory(), x, y, z);
    WriteVector(body * spring.GetGeometry().b.axis, *ax, *ay, *az);
    WriteVector(body * spring.GetGeometry().b.reference, *rx, *ry, *rz);
}

void TYVDynTorsionSpring::SetStiffness(double stiffness) {
    SetParameter(P_Stiffness, stiffness);
}

double TYVDynTorsionSpring::GetStiffness() const {
    return GetParameter(P_Stiffness);
}

void TYVDynTorsionSpring::SetRestAngle(double angle) {
    // The torsion spring has its own id for the rest position, while the linear and dof springs
    // both use P_RestLength.
    SetParameter(P_RestAngle, angle);
}

double TYVDynTorsionSpring::GetRestAngle() const {
    return GetParameter(P_RestAngle);
}

void TYVDynTorsionSpring::SetDamping(double damping) {
    SetParameter(P_Damping, damping);
}

double TYVDynTorsionSpring::GetDamping() const {
    return GetParameter(P_Damping);
}

void TYVDynTorsionSpring::SetActuatorTorque(double torque) {
    SetParameter(P_Actuator, torque);
}

double TYVDynTorsionSpring::GetActuatorTorque() const {
    return GetParameter(P_Actuator);
}

// Spring on a degree of freedom

TYVDynDofSpring::TYVDynDofSpring(VEQDynDofSpring& implementation, TYVDynFactory& factory)
    : TYVDynSpringBase(implementation, factory) {}

VEQDynDofSpring& TYVDynDofSpring::GetTYVDynDofSpringImpl() const {
    return static_cast<VEQDynDofSpring&>(*GetImplementation());
}

/// The frames are the joint's.
void TYVDynDofSpring::ScaleDistance(double factor) {
    // The base version would go on to convert both frames as well; this one stops after the
    // parameters.
    GetTYVDynDofSpringImpl().ConvertParameters(factor, 1.0);
}

// Both pointers are written without a test and must be valid. The joint comes back null if it has
// no public object.
void TYVDynDofSpring::GetJointAndDof(TYVDynJoint** joint, int* dof) const {
    *joint = static_cast<TYVDynJoint*>(GetTYVDynDofSpringImpl().GetJoint().GetPublicObject());
    *dof = GetTYVDynDofSpringImpl().GetDofIndex();
}

void TYVDynDofSpring::SetStiffness(double stiffness) {
    SetParameter(P_Stiffness, stiffness);
}

double TYVDynDofSpring::GetStiffness() const {
    return GetParameter(P_Stiffness);
}

void TYVDynDofSpring::SetRestDof(double value) {
    // P_RestLength is used whichever degree of freedom the spring sits on, so the value may stand
    // for an angle too.
    SetParameter(P_RestLength, value);
}

double TYVDynDofSpring::GetRestDof() const {
    return GetParameter(P_RestLength);
}

void TYVDynDofSpring::SetDamping(double damping) {
    SetParameter(P_Damping, damping);
}

double TYVDynDofSpring::GetDamping() const {
    return GetParameter(P_Damping);
}

void TYVDynDofSpring::SetActuator(double load) {
    SetParameter(P_Actuator, load);
}

double TYVDynDofSpring::GetActuator() const {
    return GetParameter(P_Actuator);
}

// Bushing

TYVDynBushing::TYVDynBushing(VEQDynBushing& implementation, TYVDynFactory& factory)
    : TYVDynSpringBase(implementation, factory) {}

VEQDynBushing& TYVDynBushing::GetTYVDynBushingImpl() const {
    return static_cast<VEQDynBushing&>(*GetImplementation());
}

namespace {

/// Placement that a host gives relative to a body or in the world; the world one.
VEQTYVTransformation ReadPlacement(TYVDynFactory& factory, const VEQTYV3Vector& position, const double* quaternion,
                                   const TYVDynRigidBody* relativeTo) {
    VEQTYVQuaternion orientation;
    ReadQuaternion(quaternion, orientation);
    const VEQTYVTransformation placement(position, orientation.GetMatrix());
    // Without a body the placement is already a world one and needs only the conversion of units.
    if (!relativeTo) return ToImplPlacement(factory, placement);
    // Units are converted before the product, because the body's transformation is already in
    // model units. The body stands on the left as the placement is given in its coordinates. With
    // equal units, a body at (10, 0, 0) turned 90 degrees about z puts a local (1, 0, 0) at (10,
    // 1, 0).
    return relativeTo->GetTYVDynPhysicalImpl().GetTransformationRef() * ToImplTransformation(factory, placement);
}

void WritePosition(const VEQTYV3Vector& position, double* x, double* y, double* z) {
    WriteVector(position, *x, *y, *z);
}

/// Placement of a frame in its body.
VEQTYVTransformation GetInBody(const VEQDynForce& force) {
    // A world placement is the body's times the local one, so the inverse of the body's placement
    // on the left leaves the local one. For an unturned body at (10, 0, 0), a node at (11, 0, 0)
    // gives (1, 0, 0). The force needs both a body and a node, as neither pointer is tested.
    return force.GetPhysical()->GetTransformationRef().Inverse() * force.GetApplicationNode()->GetTransformation();
}

}  // namespace

// Both frames receive the same point, so they coincide afterwards wherever they were before.
void TYVDynBushing::SetFramesPosition(double x, double y, double z, TYVDynRigidBody* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    const VEQDynBushing& bushing = GetTYVDynBushingImpl();
    SetApplicationPoint(bushing.GetForceA(), *GetTYVDynFactory(), {x, y, z}, relativeTo);
    SetApplicationPoint(bushing.GetForceB(), *GetTYVDynFactory(), {x, y, z}, relativeTo);
}

void TYVDynBushing::SetFramesOrientation(const double quaternion[4], TYVDynRigidBody* relativeTo) {
    if (RefuseBadNumbers(*this, HostTurn{quaternion})) return;
    VEQDynBushing& bushing = GetTYVDynBushingImpl();
    // Only the matrix of the result is used, so the position passed in has no influence.
    const VEQTYV3x3Matrix rotation = ReadPlacement(*GetTYVDynFactory(), {}, quaternion, relativeTo).GetMatrix();
    for (const VEQDynForce* force : {&bushing.GetForceA(), &bushing.GetForceB()}) {
        VEQDynPositionableNode& node = *force->GetApplicationNode();
        // Each node keeps its own world position and takes the shared rotation, so frames that
        // were apart stay apart.
        node.SetWorldTransformation({node.GetTransformation().GetVector(), rotation});
    }
}

void TYVDynBushing::SetFrames(double xA, double yA, double zA, const double quaternionA[4], double xB, double yB,
                              double zB, const double quaternionB[4], TYVDynRigidBody* relativeToA,
                              TYVDynRigidBody* relativeToB) {
    // The quaternions are checked here as plain arrays and not as turns, because one made of zeros
    // is allowed and dealt with for each frame below. Other bad numbers stop the call before
    // either frame has moved.
    if (RefuseBadNumbers(*this, xA, yA, zA, HostArray{quaternionA, 4}, xB, yB, zB, HostArray{quaternionB, 4})) return;
    const VEQDynBushing& bushing = GetTYVDynBushingImpl();
    const auto set = [this, call = HostCall(*this)](const VEQDynForce& force, const VEQTYV3Vector& position,
                                                    const double* quaternion, const TYVDynRigidBody* relativeTo) {
        VEQDynPositionableNode& node = *force.GetApplicationNode();
        // The placement is not const because its rotation may be replaced below. The new position
        // applies in either case.
        VEQTYVTransformation placement = ReadPlacement(*GetTYVDynFactory(), position, quaternion, relativeTo);
        if (RefuseBadNumbers(call, HostTurn{quaternion}))  // zeros: it stays turned as it is
            placement = {placement.GetVector(), node.GetTransformation().GetMatrix()};
        node.SetWorldTransformation(placement);
    };
    set(bushing.GetForceA(), {xA, yA, zA}, quaternionA, relativeToA);
    set(bushing.GetForceB(), {xB, yB, zB}, quaternionB, relativeToB);
}

void TYVDynBushing::GetPosition(double* x, double* y, double* z) const {
    // One position has to stand for both frames, and that of frame A is taken. After SetFrames has
    // put them apart, frame B must be asked for by itself.
    GetFrameAPosition(x, y, z);
}

void TYVDynBushing::GetFrameAPosition(double* x, double* y, double* z) const {
    GetApplicationPoint(GetTYVDynBushingImpl().GetForceA(), *GetTYVDynFactory(), x, y, z);
}

void TYVDynBushing::GetFrameAOrientation(double quaternion[4]) const {
    // The orientation comes from the node's world transformation and needs no unit conversion.
    // GetFrameAOrientationInBody gives it relative to the body.
    WriteOrientation(GetTYVDynBushingImpl().GetForceA().GetApplicationNode()->GetTransformation().GetMatrix(),
                     quaternion);
}

void TYVDynBushing::GetFrameAPositionInBody(double* x, double* y, double* z) const {
    // The position is in model units and relative to body A, so it is still to be converted to the
    // host's distance.
    const VEQTYV3Vector position = GetTYVDynBushingImpl().GetForceA().GetApplicationPointInBody();
    WritePosition(FromImplDistanceVector(*GetTYVDynFactory(), position), x, y, z);
}

void TYVDynBushing::GetFrameAOrientationInBody(double quaternion[4]) const {
    // Taking the body's turn out of the node's world turn leaves a result that does not change
    // when body and frame turn together.
    WriteOrientation(GetInBody(GetTYVDynBushingImpl().GetForceA()).GetMatrix(), quaternion);
}

void TYVDynBushing::GetFrameBPosition(double* x, double* y, double* z) const {
    GetApplicationPoint(GetTYVDynBushingImpl().GetForceB(), *GetTYVDynFactory(), x, y, z);
}

void TYVDynBushing::GetFrameBOrientation(double quaternion[4]) const {
    WriteOrientation(GetTYVDynBushingImpl().GetForceB().GetApplicationNode()->GetTransformation().GetMatrix(),
                     quaternion);
}

void TYVDynBushing::GetFrameBPositionInBody(double* x, double* y, double* z) const {
    // Relative to body B, not to body A, so the local positions of the two frames cannot be
    // compared directly.
    const VEQTYV3Vector position = GetTYVDynBushingImpl().GetForceB().GetApplicationPointInBody();
    WritePosition(FromImplDistanceVector(*GetTYVDynFactory(), position), x, y, z);
}

void TYVDynBushing::GetFrameBOrientationInBody(double quaternion[4]) const {
    WriteOrientation(GetInBody(GetTYVDynBushingImpl().GetForceB()).GetMatrix(), quaternion);
}

// Their parameters follow each other in the enumeration.

void TYVDynBushing::SetParameters(TYVDynOutputParamEnum first, const double* values) {
    // Element i belongs to the id i places after the first, so element 3 goes to first + 3. An
    // enumerator inserted within such a run of six would shift the values after it.
    for (int i = 0; i < 6; ++i)
        SetParameter(static_cast<TYVDynOutputParamEnum>(first + i), values[i]);
}

void TYVDynBushing::GetParameters(TYVDynOutputParamEnum first, double* values) const {
    // Reads in the same order as SetParameters writes, so an array can be read, edited and set
    // again.
    for (int i = 0; i < 6; ++i)
        values[i] = GetParameter(static_cast<TYVDynOutputParamEnum>(first + i));
}

void TYVDynBushing::SetStiffnessValues(const double stiffness[6]) {
    // The whole array is checked up front because SetParameter checks one value at a time. A bad
    // element 3 would otherwise be refused after elements 0 to 2 had been stored.
    if (RefuseBadNumbers(*this, HostArray{stiffness, 6})) return;
    SetParameters(P_Stiffness_TX, stiffness);
}

void TYVDynBushing::GetStiffnessValues(double stiffness[6]) const {
    GetParameters(P_Stiffness_TX, stiffness);
}

void TYVDynBushing::SetDampingValues(const double damping[6]) {
    // Checked as a whole for the same reason as the stiffness: all six values are set or none.
    if (RefuseBadNumbers(*this, HostArray{damping, 6})) return;
    SetParameters(P_Damping_TX, damping);
}

void TYVDynBushing::GetDampingValues(double damping[6]) const {
    GetParameters(P_Damping_TX, damping);
}

void TYVDynBushing::SetActuatorValues(const double actuator[6]) {
    if (RefuseBadNumbers(*this, HostArray{actuator, 6})) return;
    // The six values start at P_Actuator_TX, a separate run from the single P_Actuator of the
    // other springs.
    SetParameters(P_Actuator_TX, actuator);
}

// The array must have room for six values, as all of them are written.
void TYVDynBushing::GetActuatorValues(double actuator[6]) const {
    GetParameters(P_Actuator_TX, actuator);
}
