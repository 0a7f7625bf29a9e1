#pragma once

#include <cstddef>
#include <vector>

#include "Frame/VEQDynPublicRef.h"
#include "Joint/DriveForces.h"
#include "Joint/VEQDynJoint.h"

/// What joints carry in a step that is taken in parts, and what drives them meanwhile. They tell the mean of it, as if
/// the step had been taken at once: a tug in one of them counts as little as that lasts, but it counts.
class JointLoads {
public:
    void Clear();
    /// Of all parts; 0: there have been none.
    double GetDuration() const { return drives_.GetDuration(); }
    /// A part is over.
    template <class Joints>
    void Add(double duration, Joints&& joints) {
        drives_.Add(duration, joints);
        next_ = 0;
        for (const auto& joint : joints)
            AddJoint(duration, *joint);
    }
    /// After the last one, in which these joints have taken part.
    template <class Joints>
    void Tell(Joints&& joints) const {
        drives_.Tell(joints);
        TellReactions();
    }

    /// The same for their loads alone.
    void TellReactions() const;

private:
    struct Carried {
        VEQDynPublicRef<VEQDynJoint> joint;
        VEQDynWrench onA, onB;  // impulses
    };
    void AddJoint(double duration, VEQDynJoint& joint);

    DriveForces drives_;
    std::vector<Carried> joints_;  // and those that they are made of
    std::size_t next_ = 0;         // of these: each part asks them in the same order
};
