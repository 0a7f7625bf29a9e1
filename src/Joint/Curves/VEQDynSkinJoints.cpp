#include "Joint/Curves/VEQDynSkinJoints.h"

#include <algorithm>
#include <utility>

void VEQDynSkinJoint::SetSkin(VEQDynSkin* skin) {
    follower_.SetSkin(skin, GetBodyB());
    follower_.SetStart(start_.get());
    WakeBodies();
}

void VEQDynSkinJoint::SetSkinParameter(std::unique_ptr<TYVDynSkinParam> place) {
    start_ = std::move(place);
    follower_.SetStart(start_.get());
    WakeBodies();
}

void VEQDynSkinJoint::GetRelativePosition(double (&position)[6]) const {
    std::fill_n(position, 6, 0.0);
    const VEQTYV3Point anchor = GetAnchorPoint();
    const SkinFollower::Place place = follower_.FindPlace(anchor);
    position[0] = Dot(anchor - place.point, place.normal);
}

VEQDynDofInfo VEQDynPointSkinJoint::GetOwnDofInfo(int i) const {
    return i < 3 ? DofAlongFrameA(i, DOF_ROTATE) : VEQDynDofInfo();
}

void VEQDynPointSkinJoint::UpdateDofValues(bool withPositions) {
    VEQDynJoint::UpdateDofValues(withPositions);
    const VEQTYV3Point anchor = GetAnchorPoint();
    follower_.FindPlace(anchor);
    VEQDynDofValues values[2];
    follower_.ComputeParameterRates(GetBodyA().GetPointVelocity(anchor) - GetBodyB().GetPointVelocity(anchor),
                                    values[0].rate, values[1].rate);
    SetDofValues(3, values[0]);
    SetDofValues(4, values[1]);
}
