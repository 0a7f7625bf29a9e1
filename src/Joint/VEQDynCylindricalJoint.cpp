#include "Joint/VEQDynCylindricalJoint.h"

#include <cmath>

VEQDynCylindricalJoint::VEQDynCylindricalJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynJoint(allocator, a, b, eCylindrical, 2) {
    if (IsComplete()) HoldAsTheyStand();
}

void VEQDynCylindricalJoint::SetFrictionGeometry(const Bearing& bearing) {
    Change(*this, bearing_, bearing);
}

void VEQDynCylindricalJoint::AddRows(JointRows& rows) const {
    const JointPose& pose = rows.GetPose();
    rows.HoldPoint(pose.GetAxisA(1));
    rows.HoldPoint(pose.GetAxisA(2));
    rows.HoldMainAxis();

    double frictionForce = 0.0, frictionTorque = 0.0;
    if (HasFriction(laws_[0].friction) || HasFriction(laws_[1].friction)) {
        const BearingLoad load(*this, pose);
        double across = std::hypot(load.force.y, load.force.z);
        if (bearing_.length != 0.0) across += std::hypot(load.torque.y, load.torque.z) / bearing_.length;
        const FrictionLaw& ofSlide = laws_[1].friction;
        if (ofSlide.staticCoefficient != 0.0) across += bearing_.preloadForce / ofSlide.staticCoefficient;
        frictionForce = load.ComputeFriction(ofSlide, eSliding, across, 0.0);
        frictionTorque =
            load.ComputeFriction(laws_[0].friction, eTurning, bearing_.pinRadius * across, bearing_.preloadTorque);
    }
    const VEQTYV3Vector axis = pose.GetAxisA(0);
    rows.AddLaw(DOF_TRANSLATE, axis, Dot(pose.GetOffset(), axis), laws_[1], frictionForce);
    const double angle = laws_[0].limits.IsOn() ? CountAngle(pose, 0, 0) : 0.0;
    rows.AddLaw(DOF_ROTATE, axis, angle, laws_[0], frictionTorque);
}

void VEQDynCylindricalJoint::GetRelativePosition(double (&position)[6]) const {
    VEQDynJoint::GetRelativePosition(position);
    position[0] = position[3] = 0.0;
}

void VEQDynCylindricalJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    laws_[0].ConvertUnits(units, DOF_ROTATE);
    laws_[1].ConvertUnits(units, DOF_TRANSLATE);
    units.Length(bearing_.pinRadius);
    units.Length(bearing_.length);
    units.Force(bearing_.preloadForce);
    units.Torque(bearing_.preloadTorque);
}
