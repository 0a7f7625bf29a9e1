#pragma once

#include <algorithm>
#include <cmath>

/// A drive with limited strength on its way to a place that may move on.
///
/// Who has kept up may do whatever it takes to be there. Who is behind goes to where the place would come to rest if it
/// did so as the drive could, with half its force; the other half is for what else pushes. But a place that runs away
/// may stop as suddenly. So the drive counts on a pace that has grown no faster than that, either, nor by more than a
/// turn after which the load is another one.
///
/// Where hosts move the place once in several steps, its pace leaps in the first of them, and the drive spreads that
/// over all: it may be a little behind meanwhile, and has kept up all the same.
struct Pursuit {
    double room;        // to where the place is when the time is over
    double pace;        // of the place
    double formerPace;  // on which the drive has counted in the step before
    double strongest;   // acceleration
    double mostGain;    // by which the pace may grow
    double interval;    // in which the pace stays as it is; 0: a step

    /// Leaves the pace on which the drive counts now.
    double ChooseSpeed(double step, double timeLeft) {
        const double wanted = room / timeLeft, present = pace;
        const double lag = std::abs(room - pace * timeLeft);
        const bool isThere = lag <= strongest * timeLeft * timeLeft,
                   hasKeptUp = isThere || lag <= strongest * interval * interval;
        const double gain = std::min(strongest * (hasKeptUp ? std::max(step, interval) : 0.5 * step), mostGain);
        const double reached = (formerPace * pace > 0.0 ? std::abs(formerPace) : 0.0) + gain;
        pace = std::copysign(std::min(std::abs(pace), reached), pace);
        if ((isThere && pace == present) || !(strongest > 0.0)) return wanted;
        const double behind = room - pace * timeLeft;
        if (hasKeptUp && pace == present)  // it can be as slow as the place again when it is there
            return pace + std::copysign(std::min(lag / timeLeft, std::sqrt(strongest * lag)), behind);
        const double toRest = behind + pace * std::abs(pace) / strongest,
                     fastest = std::min(std::abs(toRest) / timeLeft, std::sqrt(strongest * std::abs(toRest))),
                     bearable = std::copysign(fastest, toRest);
        return behind > 0.0 ? std::min(wanted, bearable) : std::max(wanted, bearable);
    }
};
