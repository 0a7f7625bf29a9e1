#pragma once

#include <vector>

class VEQDynJoint;
class VEQDynPhysical;

/// A mechanism as a tree: every body hangs on another one, or on the ground, by one joint. The joints that are left
/// over close loops. All fixed bodies are the ground.
struct TreeParts {
    static constexpr int ground = -1;

    struct Link {
        VEQDynPhysical* body;
        VEQDynJoint* joint;  // null: the body moves freely
        int parent;          // smaller than the link's own number
        bool isReversed;     // the body is the joint's body A
    };
    struct Loop {
        VEQDynJoint* joint;
        int a, b;  // links that the joint's frames belong to
    };

    std::vector<Link> links;
    std::vector<Loop> loops;
};
