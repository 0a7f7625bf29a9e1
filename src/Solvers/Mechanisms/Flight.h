#pragma once

#include <span>

#include "Solvers/Mechanisms/MechanismBody.h"
#include "Solvers/Momentum.h"

/// How a mechanism moves that no joint holds: as a whole, and how its bodies do so besides. What it takes to close its
/// joints changes only the latter.
class Flight {
public:
    /// Its speeds belonged to its places a while ago.
    Flight(std::span<const MechanismBody> bodies, double lag);

    /// Gives the bodies, which move like this, the momentum of a former flight where they stand now, and no more
    /// energy. Those who have got higher were falling for a shorter time.
    void GoOnLike(const Flight& former, std::span<const MechanismBody> bodies) const;

private:
    double FindTimeOfFall(const Flight& former) const;

    Momentum whole_;
    VEQTYV3Vector velocity_;  // of the centre of mass
    VEQTYV3Vector load_;
    double inner_ = 0.0;   // energy, less that of the centre of mass
    double ofFall_ = 0.0;  // that one, with its height
};
