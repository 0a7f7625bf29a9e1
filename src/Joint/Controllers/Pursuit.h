#pragma once

#include <algorithm>
#include <cmath>

/// A drive with limited strength on its way to a place that may move on.
///
/// Who has kept up may do whatever it takes to be there. Who is behind goes to where the place would come to rest if it
/// did so as the drive could, with half its force; the other half is for what else pushes. But a place that runs away
/// may stop as suddenly. So the drive counts on a pace that has grown no faster than that, either, nor by more than a
/// turn after which the load is another one.
struct Pursuit {
    double room;        // to where the place is when the time is over
    double pace;        // of the place
    double formerPace;  // on which the drive has counted in the step before
    double strongest;   // acceleration
    double mostGain;    // by which the pace may grow

    /// Leaves the pace on which the drive counts now.
    double ChooseSpeed(double step, double timeLeft) {
        const double wanted = room / timeLeft, present = pace;
        const bool hasKeptUp = std::abs(room - pace * timeLeft) <= strongest * timeLeft * timeLeft;
        const double gain = std::min((hasKeptUp ? 1.0 : 0.5) * strongest * step, mostGain);
        const double reached = (formerPace * pace > 0.0 ? std::abs(formerPace) : 0.0) + gain;
        pace = std::copysign(std::min(std::abs(pace), reached), pace);
        if ((hasKeptUp && pace == present) || !(strongest > 0.0)) return wanted;
        const double behind = room - pace * timeLeft, toRest = behind + pace * std::abs(pace) / strongest,
                     fastest = std::min(std::abs(toRest) / timeLeft, std::sqrt(strongest * std::abs(toRest))),
                     bearable = std::copysign(fastest, toRest);
        return behind > 0.0 ? std::min(wanted, bearable) : std::max(wanted, bearable);
    }
};
