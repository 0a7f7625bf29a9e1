#pragma once

struct MotionSettings;
class VEQDynMSSimuIsland;

/// Advances one simulation island after the other. A motion solver owns one and hands it every island in turn.
class VEQDynConstraintSolverSimulator {
public:
    virtual ~VEQDynConstraintSolverSimulator() = default;

    /// One step. 0: success; −1: hard failure; 1: the step should be repeated with a shorter one.
    virtual int Advance(VEQDynMSSimuIsland& island, double step) = 0;

protected:
    explicit VEQDynConstraintSolverSimulator(const MotionSettings& settings) : settings_(settings) {}

    const MotionSettings& settings_;
};
