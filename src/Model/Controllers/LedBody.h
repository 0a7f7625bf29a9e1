#pragma once

#include <algorithm>

#include "Model/VEQDynPhysical.h"

inline bool IsHand(const VEQDynConstraint* constraint) {
    return constraint->GetConstraintKind() == VEQDynConstraint::eKeyframeKind;
}

/// Whether the host takes a body to a keyframe: then it goes where it is led, whatever speed it has.
inline bool IsLed(const VEQDynPhysical& body) {
    return std::ranges::any_of(body.constraints, IsHand);
}
