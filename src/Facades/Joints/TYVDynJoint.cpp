/*
 * Common host side of the joints, together with the part shared by joints that have an axis. Calls
 * reach the implementation joint through GetTYVDynJointImpl, with lengths, forces and torques
 * converted on the way in and back on the way out. Public objects for the frames are made only on
 * demand, while bodies and solvers are looked up through the public object they already carry.
 * Degrees of freedom are addressed by index, and their kind decides which unit applies.
 */
#include <TYVDynamics/TYVDynJoint.h>

#include <TYVDynamics/TYVDynRigidBody.h>
#include <TYVDynamics/TYVDynSolver.h>

#include "Driver/VEQDynSolver.h"
#include "Facades/Joints/HostJoints.h"

TYVDynJoint::TYVDynJoint(VEQDynJoint& implementation, TYVDynFactory& factory) : TYVDynObject(factory, implementation) {}

VEQDynJoint& TYVDynJoint::GetTYVDynJointImpl() const {
    return static_cast<VEQDynJoint&>(*GetImplementation());
}

void TYVDynJoint::ScaleMass(double factor) {
    // The pair holds the distance factor first and the mass factor second, so the 1.0 leaves
    // distances alone; ScaleDistance does the reverse.
    GetTYVDynJointImpl().ConvertUnits({1.0, factor});
}

void TYVDynJoint::ScaleDistance(double factor) {
    GetTYVDynJointImpl().ConvertUnits({factor, 1.0});
}

void TYVDynJoint::TranslateOrigin(double x, double y, double z) {
    GetTYVDynJointImpl().TranslateOrigin({x, y, z});
}

TYVDynJointTypeEnum TYVDynJoint::GetJointType() const {
    return GetTYVDynJointImpl().GetJointType();
}

namespace {

TYVDynRigidBody* GetRigidBody(const VEQDynPhysical& body) {
    TYVDynObject* object = body.GetPublicObject();
    // Null both for a body without a public object and for one that is not rigid. The cast relies
    // on a body's public object being a collidable.
    return object ? static_cast<TYVDynCollidable*>(object)->AsRigidBody() : nullptr;
}

/// Public object of a joint's frame, made when the host first asks for it. The joint and the body hold it as well.
TYVDynPositionableNode* GetPublicFrame(VEQDynPositionableNode& frame, TYVDynFactory& factory,
                                       const VEQTYVString& name) {
    // A second request returns the same object, so the references below are added only once per
    // frame.
    if (TYVDynObject* object = frame.GetPublicObject()) return static_cast<TYVDynPositionableNode*>(object);
    // The frame already belongs to its joint, so the new public object needs a reference of its
    // own.
    frame.AddRef();
    auto* node = factory.Publish<TYVDynPositionableNode>(&frame);
    if (!node) return nullptr;
    factory.AddRef(node);  // the joint keeps it, even while it holds on by another
    // A frame placed under a parent is held from there too, which takes one more reference.
    if (frame.GetParent()) factory.AddRef(node);
    // Named only on creation, so renaming the joint later does not rename the frame.
    node->SetUniqueStringId(name);
    return node;
}

}  // namespace

TYVDynRigidBody* TYVDynJoint::GetRigidBodyA() const {
    return GetRigidBody(GetTYVDynJointImpl().GetBodyA());
}

TYVDynRigidBody* TYVDynJoint::GetRigidBodyB() const {
    return GetRigidBody(GetTYVDynJointImpl().GetBodyB());
}

// Loads

bool TYVDynJoint::IsBreakable() const {
    return GetTYVDynJointImpl().IsBreakable();
}

bool TYVDynJoint::IsBroken() const {
    return GetTYVDynJointImpl().IsBroken();
}

void TYVDynJoint::SetBreakingForceAndTorque(double force, double torque) {
    // Either threshold may be infinite.
    if (RefuseBadNumbers(*this, OrInfinite{force}, OrInfinite{torque})) return;
    TYVDynFactory& factory = *GetTYVDynFactory();
    GetTYVDynJointImpl().SetBreakingForceAndTorque(ToImplForce(factory, force), ToImplTorque(factory, torque));
}

void TYVDynJoint::GetBreakingForceAndTorque(double& force, double& torque) const {
    force = FromImplForce(*GetTYVDynFactory(), GetTYVDynJointImpl().GetBreakingForce());
    torque = FromImplTorque(*GetTYVDynFactory(), GetTYVDynJointImpl().GetBreakingTorque());
}

void TYVDynJoint::SetReactionForceComputed(bool computed) {
    VEQDynJoint& joint = GetTYVDynJointImpl();
    // Switching on goes through AskForReactions rather than the plain setter; only switching off
    // sets the flag directly.
    computed ? joint.AskForReactions() : joint.SetReactionForceComputed(false);
}

bool TYVDynJoint::IsReactionForceComputed() const {
    return GetTYVDynJointImpl().IsReactionForceComputed();
}

void TYVDynJoint::GetReactionForces(double onA[6], double onB[6]) const {
    // Not a cheap read: each call runs the computation.
    ComputeReactionForces(onA, onB);
}

void TYVDynJoint::ComputeReactionForces(double onA[6], double onB[6]) const {
    VEQDynWrench a, b;
    GetTYVDynJointImpl().ComputeReactionForces(a, b);
    // A wrench is six numbers in the host's units, so both arrays need room for six.
    WriteWrench(*GetTYVDynFactory(), a, onA);
    WriteWrench(*GetTYVDynFactory(), b, onB);
}

void TYVDynJoint::GetReactionForceInFrame(int frame, double wrench[6]) const {
    // Frames are numbered 1 for A and 2 for B. Any other number leaves the caller's array
    // untouched.
    if (frame != 1 && frame != 2) return;
    VEQDynWrench reaction;
    GetTYVDynJointImpl().GetReactionForceInFrame(frame, reaction);
    WriteWrench(*GetTYVDynFactory(), reaction, wrench);
}

void TYVDynJoint::GetConstraintWrench(double wrench[6]) const {
    WriteWrench(*GetTYVDynFactory(), GetTYVDynJointImpl().constraintWrench, wrench);
}

void TYVDynJoint::SetActiveForces(const double load[6]) {
    if (RefuseBadNumbers(*this, HostArray{load, 6})) return;
    GetTYVDynJointImpl().SetActiveForces(ReadWrench(*GetTYVDynFactory(), load));
}

void TYVDynJoint::GetActiveForces(double load[6]) const {
    WriteWrench(*GetTYVDynFactory(), GetTYVDynJointImpl().GetActiveForces(), load);
}

void TYVDynJoint::EnableActiveForces() {
    GetTYVDynJointImpl().EnableActiveForces();
}

// Frames

void TYVDynJoint::GetFrameWorldPlacement(int frame, double position[3], double quaternion[4]) const {
    const VEQDynJoint& joint = GetTYVDynJointImpl();
    VEQTYVTransformation placement;
    // The body's pose comes first, then the frame's place within the body. With an unrotated body
    // at (1, 0, 0) and a frame at (0, 2, 0), the result is (1, 2, 0).
    if (frame == 1) placement = joint.GetBodyA().GetTransformationRef() * joint.GetFrameAPlacement();
    if (frame == 2) placement = joint.GetBodyB().GetTransformationRef() * joint.GetFrameBPlacement();
    WriteVector(FromImplPosition(*GetTYVDynFactory(), placement.GetVector()), position);
    VEQTYVQuaternion q;
    // The rotation is turned into a quaternion before it is copied out, in the quaternion's own
    // index order.
    q.ImportMatrix(placement.GetMatrix());
    for (int i = 0; i < 4; ++i)
        quaternion[i] = q[i];
}

TYVDynPositionableNode* TYVDynJoint::GetFrameA() const {
    // The name is built from the joint's, so a joint called Door gives DoorInA, and DoorInB for
    // the other side.
    return GetPublicFrame(*GetTYVDynJointImpl().GetFrameA(), *GetTYVDynFactory(), GetUniqueStringId() + "InA");
}

TYVDynPositionableNode* TYVDynJoint::GetFrameB() const {
    return GetPublicFrame(*GetTYVDynJointImpl().GetFrameB(), *GetTYVDynFactory(), GetUniqueStringId() + "InB");
}

void TYVDynJoint::SetFrameA(TYVDynPositionableNode* node) {
    // Null is ignored, so a frame can be replaced this way but not removed.
    if (node) GetTYVDynJointImpl().SetFrameA(node->GetTYVDynPositionableNodeImpl());
}

void TYVDynJoint::SetFrameB(TYVDynPositionableNode* node) {
    if (node) GetTYVDynJointImpl().SetFrameB(node->GetTYVDynPositionableNodeImpl());
}

// Degrees of freedom

void TYVDynJoint::UpdateDofValues() {
    GetTYVDynJointImpl().UpdateDofValues(true);
}

int TYVDynJoint::GetNbDof(bool freeOnly) const {
    return GetTYVDynJointImpl().GetNbDof(freeOnly);
}

void TYVDynJoint::GetDofValues(int i, double& value, double& rate, double& acceleration) const {
    VEQDynJoint& joint = GetTYVDynJointImpl();
    TYVDynFactory& factory = *GetTYVDynFactory();
    // The joint is still asked, for the sake of its report. With two degrees of freedom, index 2
    // leaves the outputs as the caller had them; with none, they become zero.
    if (i < 0 || i >= joint.GetNbDof()) {
        VEQDynDofValues none;
        joint.GetDofValues(i, none);  // which reports it
        if (joint.GetNbDof() == 0) value = rate = acceleration = 0.0;
        return;
    }
    // The steps of the default mode do not need them.
    const Simulation* solver = joint.GetSolver();
    // Without a solver the values are read as they were last stored.
    if (solver && !solver->IsInJointCoordinates()) joint.UpdateDofValues(true);
    VEQDynDofValues values;
    joint.GetDofValues(i, values);
    // Only translations carry a length. If one host unit were 1000 implementation units, a stored
    // 2500 would read as 2.5, and the rate and acceleration scale alike. Other kinds divide by 1.
    const double unit = joint.GetDofKind(i) == DOF_TRANSLATE ? ToImplDistance(factory, 1.0) : 1.0;
    value = values.value / unit;
    rate = values.rate / unit;
    acceleration = values.acceleration / unit;
}

void TYVDynJoint::GetDofInfo(int i, double origin[3], double direction[3], VEQDynDofKind* kind) const {
    const VEQDynDofInfo info = GetTYVDynJointImpl().GetDofInfo(i);
    // The origin uses the conversion for distance vectors, not the one for positions used by the
    // frame and anchor getters.
    WriteVector(FromImplDistanceVector(*GetTYVDynFactory(), info.origin), origin);
    WriteVector(info.axis, direction);
    // The kind is optional; the two arrays are not.
    if (kind) *kind = info.kind;
}

void TYVDynJoint::SetDofLocked(int i, bool locked) {
    GetTYVDynJointImpl().SetDofLocked(i, locked);
}

bool TYVDynJoint::IsDofLocked(int i) const {
    return GetTYVDynJointImpl().IsDofLocked(i);
}

namespace {

/// Implementation units for one newton, or newton metre, of the host's along a degree of freedom.
double GetForceUnit(const VEQDynJoint& joint, int i, TYVDynFactory& factory) {
    // Setters multiply by this and getters divide by it. Every kind except rotation takes the
    // force unit.
    return joint.GetDofKind(i) == DOF_ROTATE ? ToImplTorque(factory, 1.0) : ToImplForce(factory, 1.0);
}

}  // namespace

double TYVDynJoint::GetDofLockValue(int i) const {
    const VEQDynJoint& joint = GetTYVDynJointImpl();
    // If one host newton were 1000 implementation units, a stored 5000 would read as 5.
    return joint.GetDofLockValue(i) / GetForceUnit(joint, i, *GetTYVDynFactory());
}

void TYVDynJoint::SetDofActiveForce(int i, double force) {
    if (RefuseBadNumbers(*this, force)) return;
    VEQDynJoint& joint = GetTYVDynJointImpl();
    joint.SetDofActiveForce(i, force * GetForceUnit(joint, i, *GetTYVDynFactory()));
}

double TYVDynJoint::GetDofActiveForce(int i) const {
    const VEQDynJoint& joint = GetTYVDynJointImpl();
    // Tested before the kind is asked for, so an index out of range gives zero.
    if (i < 0 || i >= joint.GetNbDof()) return 0.0;
    return joint.GetDofActiveForce(i) / GetForceUnit(joint, i, *GetTYVDynFactory());
}

void TYVDynJoint::GetRelativePosition(double position[6]) const {
    double relative[6];
    GetTYVDynJointImpl().GetRelativePosition(relative);
    // The first three entries are lengths and are converted; the last three are copied as they
    // are.
    for (int i = 0; i < 6; ++i)
        position[i] = i < 3 ? FromImplDistance(*GetTYVDynFactory(), relative[i]) : relative[i];
}

// In the solver

void TYVDynJoint::SetPriority(int priority) {
    GetTYVDynJointImpl().SetPriority(priority);
}

int TYVDynJoint::GetPriority() const {
    return GetTYVDynJointImpl().GetPriority();
}

bool TYVDynJoint::IsTreeJoint() const {
    return GetTYVDynJointImpl().isTreeEdge;
}

bool TYVDynJoint::IsInSolver() const {
    return GetNbOwnerSolvers() > 0;
}

int TYVDynJoint::GetNbOwnerSolvers() const {
    // A motion index of zero or more marks a joint that is in a solver. There is one index, so the
    // count is 0 or 1, and IsInSolver follows from it.
    return GetTYVDynJointImpl().motionIndex >= 0 ? 1 : 0;
}

TYVDynSolver* TYVDynJoint::GetOwnerSolver(int i) const {
    // Only index 0 can name a solver, and only while the joint is in one. Other cases give null,
    // as does a solver without a public object.
    const Simulation* solver = i == 0 && IsInSolver() ? GetTYVDynJointImpl().GetSolver() : nullptr;
    return solver ? static_cast<TYVDynSolver*>(solver->GetPublicObject()) : nullptr;
}

// Joints with an axis

void TYVDynAxisJoint::SetAxis(double x, double y, double z, TYVDynPhysical* relativeTo) {
    // An axis has a test of its own instead of the plain number test. It needs no unit conversion,
    // whereas the anchor point below does.
    if (RefuseAxis(*this, {x, y, z})) return;
    GetTYVDynJointImpl().SetAxis({x, y, z}, GetBody(relativeTo));
}

void TYVDynAxisJoint::GetAxis(double& x, double& y, double& z) const {
    WriteVector(GetTYVDynJointImpl().GetAxis(), x, y, z);
}

void TYVDynAxisJoint::SetAnchorPoint(double x, double y, double z, TYVDynPhysical* relativeTo) {
    if (RefuseBadNumbers(*this, x, y, z)) return;
    // The same body goes to both calls, because the converted point must be read relative to the
    // body it was converted for.
    GetTYVDynJointImpl().SetAnchorPoint(ToImplPoint(*GetTYVDynFactory(), {x, y, z}, relativeTo), GetBody(relativeTo));
}

void TYVDynAxisJoint::GetAnchorPoint(double& x, double& y, double& z) const {
    WriteVector(FromImplPosition(*GetTYVDynFactory(), GetTYVDynJointImpl().GetAnchorPoint()), x, y, z);
}
