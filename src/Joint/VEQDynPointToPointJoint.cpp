/*
 * Sets up a ball joint's frames and its friction. The frames' z axes follow the line between the
 * centres of mass or a direction from the host, and on each AddActions the load in the bearing is
 * turned into a braking torque.
 */
#include "Joint/VEQDynPointToPointJoint.h"

VEQDynPointToPointJoint::VEQDynPointToPointJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b)
    : VEQDynJoint(allocator, a, b, ePointToPoint, {JointStep::eTurnX, JointStep::eTurnY, JointStep::eTurnZ}) {
    if (IsComplete()) RefreshFrames();
}

void VEQDynPointToPointJoint::SetFrameDirection(VEQTYV3Vector direction) {
    // Leaves before the basis is built, as no axes can be derived from a zero vector.
    if (direction.Normalize() == 0.0) return;
    VEQTYV3Vector u, w;
    ComputeOrthonormalBasis(direction, u, w);
    SetFrameOrientation(VEQTYV3x3Matrix::FromColumns(u, w, direction));
}

void VEQDynPointToPointJoint::RefreshFrames() {
    const VEQTYV3Vector way = GetBodyB().GetState().comPosition - GetBodyA().GetState().comPosition;
    // SetFrameDirection would keep the old frames here, so world axes are set explicitly.
    if (way == VEQTYV3Vector()) {
        SetFrameOrientation(VEQTYV3x3Matrix());
    } else {
        SetFrameDirection(way);
    }
}

bool VEQDynPointToPointJoint::SetFrictionParameters(double staticCoefficient, double lowSpeed,
                                                    double dynamicCoefficient, double highSpeed) {
    return SetFrictionLaw(*this, friction_, staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed);
}

void VEQDynPointToPointJoint::SetFrictionGeometry(const Bearing& bearing) {
    Change(*this, bearing_, bearing);
}

void VEQDynPointToPointJoint::AddActions(JointRows& rows) const {
    if (!HasFriction(friction_)) return;
    const BearingLoad load(*this, rows.GetPose());
    // The force acts at the ball's radius: 200 at a radius of 0.05 gives 10, with the preload
    // passed beside it.
    rows.RubBall(load.ComputeFriction(friction_, eTurning, bearing_.ballRadius * load.force.Norm(), bearing_.preload));
}

void VEQDynPointToPointJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    units.Length(bearing_.ballRadius);
    units.Torque(bearing_.preload);
}
