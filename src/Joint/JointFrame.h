#pragma once

#include "Model/VEQDynPositionable.h"

/// Where a joint holds on to a body. Soft bodies, which carry other frames along, leave it in its place: what hung on
/// them without being felt could push them on for ever.
class JointFrame final : public VEQDynPositionableNode {
public:
    using VEQDynPositionableNode::VEQDynPositionableNode;
};
