#include "Joint/Couplings/VEQDynDualAxisJoint.h"

#include <cmath>

VEQDynDualAxisJoint::VEQDynDualAxisJoint(VEQMemAllocator& allocator, VEQDynPhysical& a, VEQDynPhysical& b,
                                         TYVDynJointTypeEnum type, const JointFreedom& freedom, int nbDof)
    : VEQDynJoint(allocator, a, b, type, freedom, nbDof) {
    if (!IsComplete()) return;
    SetFrameOrientation(VEQTYV3x3Matrix());
    HoldAsTheyStand();
}

void VEQDynDualAxisJoint::SetAxisOf(int axis, VEQTYV3Vector direction, VEQTYV3Vector second,
                                    const VEQDynPositionable* relativeTo) {
    constexpr double squareEnough = 1e-6;
    const double length = direction.Normalize(), across = second.Normalize();
    const bool isGiven = across > 0.0;
    Axis& own = axes_[axis];
    const Axis former = own;
    if (!(length > 0.0) || !std::isfinite(length + across) || std::abs(Dot(direction, second)) > squareEnough) {
        own.direction = {};
    } else {
        VEQTYV3Vector third = Cross(direction, second);
        if (!isGiven) ComputeOrthonormalBasis(direction, second, third);
        VEQTYV3x3Matrix world = VEQTYV3x3Matrix::FromColumns(direction, second, third);
        if (relativeTo) world = relativeTo->GetTransformation().GetMatrix() * world;
        const VEQTYV3x3Matrix& body = GetCarrier(axis).GetTransformationRef().GetMatrix();
        own.direction = body.MultTranspose(world.GetColumn(0));
        own.second = body.MultTranspose(world.GetColumn(1));
        TurnFrames(world);
    }
    if (own != former) WakeBodies();
}

/// Both frames stand at the first point.
void VEQDynDualAxisJoint::SetPointOf(int axis, const VEQTYV3Point& point, const VEQDynPositionable* relativeTo) {
    const VEQTYV3Point world = relativeTo ? relativeTo->GetTransformation() * point : point;
    if (!std::isfinite(world.SquareNorm())) return;
    Change(*this, axes_[axis].point, GetCarrier(axis).GetTransformationRef().Inverse() * world);
    SetAnchorPoint(GetPoint(0));
}

void VEQDynDualAxisJoint::ConvertUnits(const UnitChange& units) {
    VEQDynJoint::ConvertUnits(units);
    for (Axis& axis : axes_)
        axis.point = VEQTYV3Point(units.distance * VEQTYV3Vector(axis.point));
}
