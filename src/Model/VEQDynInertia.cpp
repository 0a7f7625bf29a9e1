/*
 * Stores the mass data of a body, keeps the inverse mass in step with the mass, and judges whether
 * a body could have such moments.
 */
#include "Model/VEQDynInertia.h"

#include <algorithm>

void VEQDynInertia::SetMass(double mass) {
    constexpr double leastMass = 1e-20;
    Change(revision_, mass_, mass);
    if (mass > leastMass) inverseMass_ = 1.0 / mass;
}

void VEQDynInertia::SetCenterOfGravity(const VEQTYV3Vector& center) {
    Change(revision_, centerOfGravity_, center);
}

void VEQDynInertia::SetPrincipalInertia(const VEQTYV3Vector& moments, const VEQTYVQuaternion& axes) {
    Change(revision_, moments_, moments);
    Change(revision_, axes_, axes);
}

const char* VEQDynInertia::FindFault() const {
    const auto [lowest, highest] = std::minmax({moments_.x, moments_.y, moments_.z});
    // Written as a negation so that a mass that is not a number fails as well.
    if (!(mass_ > 0.0 && lowest > 0.0)) return "Inertia null or less than 0";
    constexpr double rounding = 0.01;  // hosts may tell them roughly
    const double others = moments_.x + moments_.y + moments_.z - highest;
    // Moments 1, 1 and 2.01 pass, for the limit is 1.01 * 2 = 2.02; 1, 1 and 2.03 are refused.
    return highest > (1.0 + rounding) * others ? "No body has such moments: one is larger than the others together"
                                               : nullptr;
}
