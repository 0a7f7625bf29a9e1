#pragma once

#include <unordered_map>
#include <vector>

#include "Frame/VEQDynPublicRef.h"
#include "Frame/VEQDynRef.h"
#include "Joint/VEQDynJoint.h"
#include "Model/Contacts/VEQDynCollision.h"

class VEQDynEventManager;

/// What joints and contacts carry in a step that is taken in parts. Hosts hear of the mean, as if it had been taken at
/// once: a blow in a short part counts as little as that part lasts.
class LoadsOfParts {
public:
    using Joints = std::vector<VEQDynPublicRef<VEQDynJoint>>;
    using Contacts = std::vector<VEQDynRef<VEQDynCollision>>;

    /// A part is over, which has lasted this share of the step; these are its contacts.
    void Add(double share, const Joints& joints, const Contacts& contacts);
    /// The last one, too: its joints and contacts tell for all. Who no longer touches makes an event of his own.
    void Tell(VEQDynEventManager& events);

private:
    struct Carried {
        VEQDynPublicRef<VEQDynJoint> keptAlive;
        VEQDynWrench onA, onB;
    };
    void AddJoint(double share, const VEQDynPublicRef<VEQDynJoint>& joint);

    std::unordered_map<VEQDynJoint*, Carried> joints_;  // and those that they are made of
    Contacts former_, latest_;  // that have pushed in parts before the last one, and all of that
};
