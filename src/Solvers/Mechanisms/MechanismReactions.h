#pragma once

#include "Solvers/Mechanisms/MechanismImpulses.h"

/// What the joints and contacts of an island have carried in a step, which may have several parts.
class MechanismReactions : public MechanismImpulses {
protected:
    ~MechanismReactions() = default;

    /// A part of the step is over. Adds loads about the centres of the bodies, where these have begun it, about the
    /// joint's frames.
    void CarryLoads();
    void CarryLoads(const Link& link, const Loads& loads, Loads& sum) const;
    /// Tells joints and contacts.
    void StoreReactions();
    /// From the centre of a body to the joint's frame on it: now, or where the last part of the way has begun.
    VEQTYV3Vector GetArm(const Link& link, int side, bool atStart) const;

private:
    void ShareLoads();
    void StoreTieLoads(const Link* link, double h);

    Values toldImpulses_;  // `hardImpulses_`, as hosts hear of them
};
