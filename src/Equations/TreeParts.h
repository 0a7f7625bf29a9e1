#pragma once

#include <vector>

#include "Joint/DofRelation.h"

class VEQDynJoint;
class VEQDynPhysical;
class VEQDynSpringBase;

/// A mechanism as a tree: every body hangs on another one, or on the ground, by one joint. The joints that are left
/// over close loops. All fixed bodies are the ground.
struct TreeParts {
    static constexpr int ground = -1;

    struct Link {
        VEQDynPhysical* body;
        VEQDynJoint* joint;  // null: the body moves freely
        int parent;          // smaller than the link's own number
        bool isReversed;     // the body is the joint's body A
        /// A joint that closes a loop may have coordinates of its own all the same. It then carries a part of the body,
        /// which a weld holds to the first one.
        bool isPart = false;
        double share = 1.0;    // of the body's mass
        bool isInner = false;  // massless body inside a joint that is made of others; the next link hangs on it

        friend bool operator==(const Link&, const Link&) = default;
    };
    struct Loop {
        VEQDynJoint* joint;  // null: welds two parts of a body
        int a, b;            // links that the joint's frames belong to

        friend bool operator==(const Loop&, const Loop&) = default;
    };
    std::vector<Link> links;
    std::vector<Loop> loops;
    std::vector<DofRelation> relations;      // of joints that have coordinates
    std::vector<VEQDynSpringBase*> springs;  // between bodies of the mechanism or the ground
    bool holdsBeams = false;                 // in its equations, like other springs

    friend bool operator==(const TreeParts&, const TreeParts&) = default;
};
