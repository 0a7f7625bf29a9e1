#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <algorithm>
#include <cmath>
#include <optional>

/// What the host has set for the motion. The solver of a simulation holds it, and whatever moves bodies reads it there.
struct MotionSettings {
    /// Takes what the environment says.
    MotionSettings();

    bool isInJointCoordinates = false;
    /// `TYVDyn_Symplectic_Euler` unless the environment says otherwise.
    TYVDynIntegratorType integratorType;
    double newmarkBeta = 0.25;
    double newmarkGamma = 0.5;

    /// How exactly the impulses of a step are found: the relative change that still counts, and the most rounds. More
    /// may follow while they change some speed by more than a calm one: so size costs time, and not what holds. None
    /// follow once they change all speeds by less than one that counts as standing still.
    struct Exactness {
        double tolerance;
        int maxIterations;
        int mostIterations = 0;
        double calm = HUGE_VAL, still = 0.0;
    };
    std::optional<double> tolerance;
    std::optional<int> maxIterations;
    /// Until the host sets them, mechanisms in joint coordinates have first values of their own.
    Exactness GetExactness(bool ofJointCoordinates) const {
        const Exactness first = ofJointCoordinates ? Exactness{0.001, 250} : Exactness{0.01, firstMaxIterations_};
        return {tolerance.value_or(first.tolerance), maxIterations.value_or(first.maxIterations),
                HasFewerThan(first.maxIterations) ? 0 : GetMostIterations()};
    }

    /// The same for what comes to rest, also on joints, but not in joint coordinates: exact enough for the test whether
    /// it does, and rounds enough to reach through a tower of some twenty.
    Exactness GetExactnessOfSettling() const {
        const int first = 4 * firstMaxIterations_;
        if (HasFewerThan(firstMaxIterations_)) return {tolerance.value_or(1e-4), *maxIterations};
        return {tolerance.value_or(1e-4), std::max(maxIterations.value_or(first), first), GetMostIterations()};
    }

    /// Bodies lose their velocities after each step.
    bool isSpecialMode = false;
    /// Likewise, and bodies answer contacts as if they had unit mass and inertia.
    bool isInertiaIgnored = false;
    bool LosesVelocities() const { return isSpecialMode || isInertiaIgnored; }

private:
    /// Whether the host wants to wait for fewer rounds than at first. More of them take none away from anybody.
    bool HasFewerThan(int first) const { return maxIterations && *maxIterations < first; }
    int GetMostIterations() const { return 40 * firstMaxIterations_; }

    int firstMaxIterations_;
};
