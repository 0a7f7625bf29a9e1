#include "Model/VEQDynInertia.h"

namespace {

void UpdateInverse(double value, double& inverse) {
    if (value > 1e-20) inverse = 1.0 / value;
}

}  // namespace

void VEQDynInertia::SetMass(double mass) {
    mass_ = mass;
    UpdateInverse(mass, inverseMass_);
    SetChanged();
}

void VEQDynInertia::SetCenterOfGravity(const VEQTYV3Vector& center) {
    centerOfGravity_ = center;
    SetChanged();
}

void VEQDynInertia::SetPrincipalInertia(const VEQTYV3Vector& moments, const VEQTYVQuaternion& axes) {
    moments_ = moments;
    axes_ = axes;
    for (int i = 0; i < 3; ++i)
        UpdateInverse(moments_[i], inverseMoments_[i]);
    SetChanged();
}
