#pragma once

#include <algorithm>

#include "Model/VEQDynPhysical.h"

/// Whether the host takes a body to a keyframe: then it goes where it is led, whatever speed it has.
inline bool IsLed(const VEQDynPhysical& body) {
    return std::ranges::any_of(body.constraints, [](const VEQDynConstraint* constraint) {
        return constraint->GetConstraintKind() == VEQDynConstraint::eKeyframeKind;
    });
}
