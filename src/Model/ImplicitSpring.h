#pragma once

#include <cmath>

// Springs that are solved together with what they push: their force depends on the speed at the end of a step.

/// What of a step's way counts for the force: shares of h times the speed before and after the step, and before the
/// former one.
struct SpeedShares {
    double before, after, former = 0.0;
};

/// How stiff a spring is for the step, from 0 to 1: nothing for what swings slowly, everything for what is too fast for
/// the step. `a` is the square of the angle by which the spring swings on in a step.
constexpr double GetBraking(double a) {
    return a * a / (16.0 + a * a);
}

/// The same where steps are as long as the last one. There `a` is that of the spring's bodies alone, and what these
/// carry may be far slower: so nothing is braked as long as steps can follow the bodies at all.
constexpr double GetBrakingInEvenSteps(double a) {
    const double third = a * a * a / 64.0;
    return 1.0 - 1.0 / (1.0 + third * third);
}

/// With these a slow swing keeps its energy. For bodies that go by the speed at the end of the step its period is right
/// up to the fourth order of the step, too (Numerov's method); for those that go by the mean speed, up to the second.
/// What is too fast for the step comes to rest without ever getting farther than its speed can stretch the spring
/// (implicit Euler method): there the change of the speed has to come at once (`GetSoftnessAtOnce`).
inline SpeedShares GetSpeedShares(bool usesMeanSpeed, double a, bool areStepsEven = false) {
    const SpeedShares slow = usesMeanSpeed ? SpeedShares{0.25, 0.25} : SpeedShares{-1.0 / 12.0, 1.0 / 12.0};
    const double stiff = areStepsEven ? GetBrakingInEvenSteps(a) : GetBraking(a);
    return {std::lerp(slow.before, 0.0, stiff), std::lerp(slow.after, 1.0, stiff)};
}

/// Where bodies go by the mean speed, what is too stiff for the step has to change their speed at once. There it gives
/// way by this softness: not at all where it hardly does so anyway, and far more where it is softer than the bodies'
/// response. The power matters little: a higher one keeps more of the energy of slow swings.
inline double GetSoftnessAtOnce(double softness, double response) {
    return response * std::pow(softness / response, 4);
}

/// For what is too fast for the step and is to come to rest within a few steps, without braking a steady motion or what
/// swings slowly: only changes of the speed count. That takes the speed before the former step, too (the method of H.
/// Hilber, T. Hughes and R. Taylor, 1977, with their α = −1/3).
constexpr SpeedShares stiffSharesOfChange{-7.0 / 27.0, 8.0 / 27.0, -1.0 / 27.0};

/// For what may be stiff for the step and yet follow something slow: beams that are parts of a long one, lines whose
/// pull turns with them, or bearings whose load goes round with a shaft. What swings slowly keeps its energy up to the
/// third order of the step. There is a like method for bodies that go by the mean speed.
inline SpeedShares GetLastingSpeedShares(bool usesMeanSpeed, double a) {
    const SpeedShares slow = GetSpeedShares(usesMeanSpeed, 0.0),
                      stiff = usesMeanSpeed ? SpeedShares{0.225, 0.325, -0.05} : stiffSharesOfChange;
    const double share = GetBraking(a);
    return {std::lerp(slow.before, stiff.before, share), std::lerp(slow.after, stiff.after, share),
            share * stiff.former};
}

/// How much the speed at the end of a step counts for a damping, and not the one before, so that the speed decays as it
/// should: from the half for what decays slowly to all of it. `decay` is the rate times the length of the step.
inline double GetShareOfEndSpeed(double decay) {
    constexpr double small = 1e-3;  // below it the series is exact enough
    return decay < small ? 0.5 + decay / 12.0 : 1.0 / -std::expm1(-decay) - 1.0 / decay;
}
