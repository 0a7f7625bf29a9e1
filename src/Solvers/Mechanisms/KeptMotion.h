#pragma once

#include <cmath>
#include <span>
#include <vector>

#include "Solvers/Mechanisms/JointedBodies.h"
#include "Solvers/Momentum.h"

/// What mechanisms keep in a step, whatever it takes to close their joints: those that nothing holds the momentum that
/// loads and contacts have given them, and those that only weight drives their energy.
class KeptMotion {
public:
    using Values = JointedBodies::Values;

    /// A step begins, of which nothing is known yet.
    void Begin(const JointedBodies& jointed) { ofMechanisms_.assign(jointed.GetMechanisms().size(), {}); }

    /// Joints do no work. But where rods do not quite fit, a loop is put right each time that it comes from a dead
    /// centre, or that other rods tell its way best. What that takes or gives would add up.
    void ExpectEnergies(const JointedBodies& jointed, double h);
    /// Something has given so much to the mechanism of a body besides.
    void AddEnergy(const JointedBodies& jointed, int body, double energy) {
        ofMechanisms_[jointed.FindMechanism(body)].energy += 2.0 * energy;
    }
    /// Once the bodies have moved. What has driven or stopped them otherwise keeps none.
    void KeepEnergies(const JointedBodies& jointed, double h) const;

    /// A mechanism that nothing holds is to have the momentum that its loads and contacts have given it. What taut
    /// joints make bodies heavier by has none of its own. Takes the impulses of the ties, and what all impulses change.
    /// True: some of them would turn a mechanism as a whole, which has to be put right.
    bool ExpectMomenta(const JointedBodies& jointed, const Values& impulses, const Values& changes);
    bool KeepsMomentum(const JointedBodies& jointed, const Mechanism& mechanism) const {
        return ofMechanisms_[jointed.GetNumber(mechanism)].momentum.mass > 0.0;
    }
    /// A contact has pushed a body on its way, by an impulse along this load: so its mechanism turns otherwise.
    void AddPush(const JointedBodies& jointed, int body, const VEQDynWrench& load, double impulse);
    /// Turns each of them as a whole, which no joint feels.
    void KeepMomenta(const JointedBodies& jointed) const;

    /// Twice the energy that bodies had a while ago, with that of their weight: there the speeds belong.
    static double SumEnergies(std::span<const MechanismBody> bodies, double lag);

private:
    struct Kept {
        double energy = NAN;     // twice that after the step, with that of its weight; NaN: not known
        Momentum momentum = {};  // likewise; without mass: it may change, or is kept anyway
    };
    static bool TakeOutCouples(const JointedBodies& jointed, const Mechanism& mechanism, const Values& impulses,
                               Momentum& momentum);
    static bool IsHit(const JointedBodies& jointed, const Mechanism& mechanism);

    std::vector<Kept> ofMechanisms_;
};
