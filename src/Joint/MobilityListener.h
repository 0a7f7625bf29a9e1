#pragma once

#include <span>
#include <vector>

#include "Support/VEQTYV3Vector.h"

/// A grip by which a load hangs on a body A that joints hold. It has to know how these, springs and motors let the body
/// answer pushes.
class MobilityListener {
public:
    /// Motors that hold the body, or push it as hard as they can.
    struct Motors {
        std::vector<double> impulses, lower, upper;  // in the step, and what they can give
        std::vector<double> gains;                   // of the speeds of their joints in the step
        std::vector<double> missing;                 // what these still lack to be as fast as they are to
        // What an impulse of one does, a column for each motor: to the body, and to the joints of all.
        std::vector<double> effects, responses;
    };
    /// In each step: by how much an impulse of one changes the velocity of the centre of mass, then the spin, while the
    /// grip resists as well and motors do not; a column of six for each direction, in world axes. Where other loads
    /// hang on the same mechanism, they may push as well: it is the most that all of them can do together.
    virtual void NoteMobility(const double* mobility, const Motors& motors) = 0;

    /// Whether another load on the same body stands for this one, too, as they pull together.
    virtual bool IsFollowing() const { return false; }

    struct Pull {
        VEQTYV3Vector impulse, arm;  // from the centre of mass
    };
    /// By which the load makes joints taut in the whole step. The body knows of them already.
    virtual std::span<const Pull> GetPulls() const = 0;

protected:
    ~MobilityListener() = default;
};
