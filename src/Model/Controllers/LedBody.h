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

/// What joints hold goes where they lead it. The hand that takes a loose body to a keyframe waits where that is
/// stopped.
inline bool IsLedByJoints(const VEQDynPhysical& body) {
    return body.tree || !std::ranges::all_of(body.constraints, IsHand);
}

inline bool IsLoose(const VEQDynPhysical& body) {
    return body.IsActive() && body.GetInertia() && !IsLedByJoints(body);
}
