#pragma once

// Springs that are solved together with what they push: their force depends on the speed at the end of a step.

/// What of a step's way counts for the force: shares of h times the speed before and after the step.
struct SpeedShares {
    double before, after;
};

/// With these a swing keeps its energy. For bodies that go by the speed at the end of the step its period is right up
/// to the fourth order of the step, too (Numerov's method); for those that go by the mean speed, up to the second.
constexpr SpeedShares GetSpeedShares(bool usesMeanSpeed) {
    return usesMeanSpeed ? SpeedShares{0.25, 0.25} : SpeedShares{-1.0 / 12.0, 1.0 / 12.0};
}

/// Further share of the speed at the end that counts: nothing for what swings slowly, everything for what is too fast
/// for the step. `a` is the square of the angle by which the spring swings on in a step.
constexpr double GetBraking(double a) {
    return a * a / (16.0 + a * a);
}
