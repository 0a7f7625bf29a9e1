#pragma once

#include <vector>

#include "Model/VEQDynConstraint.h"

class VEQDynInitialConditions;
class VEQDynJoint;
class VEQDynPhysical;
class VEQDynRRTree;

/// Speeds that a mechanism is to have at once, besides what its joints hold: those of its motors, and those that the
/// host wants. They are reached with as little change of the motion as possible, measured by the masses.
class VelocityPresolve {
public:
    explicit VelocityPresolve(VEQDynRRTree& tree) : tree_(tree) {}

    void AddMotors(VEQDynJoint& joint);
    /// Where the host wants another rate of a motor's degree of freedom than the motor, nothing that it wants counts.
    void Add(const VEQDynInitialConditions& conditions);
    /// Sum of the differences between what is wanted and what is, times the strength of the motors.
    double MeasureMissingPower() const;
    /// How many speeds cannot be had.
    int Solve();

private:
    struct Wish {
        std::vector<double> factors;  // of the velocities
        double speed;
        double strength;  // of the motor
    };

    void AddPoint(const VEQDynPhysical& body, const VEQDynWrench& direction, double speed);

    VEQDynRRTree& tree_;
    std::vector<Wish> wishes_;
};
