#include "Model/VEQDynInertia.h"

namespace {

void UpdateInverse(double value, double& inverse) {
    if (value > 1e-20) inverse = 1.0 / value;
}

}  // namespace

void VEQDynInertia::SetMass(double mass) {
    Change(revision_, mass_, mass);
    UpdateInverse(mass, inverseMass_);
}

void VEQDynInertia::SetCenterOfGravity(const VEQTYV3Vector& center) {
    Change(revision_, centerOfGravity_, center);
}

void VEQDynInertia::SetPrincipalInertia(const VEQTYV3Vector& moments, const VEQTYVQuaternion& axes) {
    Change(revision_, moments_, moments);
    Change(revision_, axes_, axes);
    for (int i = 0; i < 3; ++i)
        UpdateInverse(moments_[i], inverseMoments_[i]);
}
