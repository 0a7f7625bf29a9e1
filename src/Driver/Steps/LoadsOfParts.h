#pragma once

#include <vector>

#include "Frame/VEQDynPublicRef.h"
#include "Frame/VEQDynRef.h"
#include "Joint/JointLoads.h"
#include "Model/Contacts/VEQDynCollision.h"

/// What joints and contacts carry in a step that is taken in parts. Hosts hear of the mean, as if it had been taken at
/// once: a blow in a short part counts as little as that part lasts.
class LoadsOfParts {
public:
    using Joints = std::vector<VEQDynPublicRef<VEQDynJoint>>;
    using Contacts = std::vector<VEQDynRef<VEQDynCollision>>;

    /// Forgets all parts.
    void Begin();
    const JointLoads& GetJointLoads() const { return ofJoints_; }
    bool IsEmpty() const { return ofJoints_.GetDuration() == 0.0; }
    /// A part is over, in which these bodies have touched, and these others no longer at its end.
    void Add(double duration, const Joints& joints, const Contacts& touching, const Contacts& parted = {});
    /// After the last one: its joints and contacts tell for all, and others may begin. Returns contacts of those who no
    /// longer touch.
    Contacts Tell(const Joints& joints);

private:
    JointLoads ofJoints_;
    Contacts former_, latest_;  // that have pushed in parts before the last one, and all of that
    std::vector<const VEQDynRef<VEQDynCollision>*> byPair_;  // of the latest
};
