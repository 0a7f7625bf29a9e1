#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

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
        return {tolerance.value_or(first.tolerance), maxIterations.value_or(first.maxIterations), GetMostIterations()};
    }

    /// The same for what comes to rest, also on joints, but not in joint coordinates: exact enough for the test whether
    /// it does, and rounds enough to reach through a tower of some twenty.
    Exactness GetExactnessOfSettling() const {
        return {tolerance.value_or(1e-4), maxIterations.value_or(4 * firstMaxIterations_), GetMostIterations()};
    }

    /// Bodies lose their velocities after each step.
    bool isSpecialMode = false;
    /// Likewise, and bodies answer contacts as if they had unit mass and inertia.
    bool isInertiaIgnored = false;
    bool LosesVelocities() const { return isSpecialMode || isInertiaIgnored; }

private:
    /// What the host has set holds.
    int GetMostIterations() const { return maxIterations ? 0 : 40 * firstMaxIterations_; }

    int firstMaxIterations_;
};
