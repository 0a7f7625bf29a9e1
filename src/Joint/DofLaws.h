#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>

#include <TYVDynamics/TYVDynEnumerations.h>

#include "Frame/Revision.h"
#include "Model/VEQDynPhysicHelper.h"

/// Factors by which the units of a model change: new value = factor · old value.
struct UnitChange {
    double distance = 1.0;
    double mass = 1.0;

    void Length(double& x) const { x *= distance; }
    void Force(double& x) const { x *= distance * mass; }
    void Torque(double& x) const { x *= distance * distance * mass; }
};

/// End stop of a degree of freedom.
struct VEQDynDofLimit {
    bool isOn = false;
    double value = 0.0;  // radians or a length
    double restitution = 0.0;

    /// The restitution is brought into [0, 1].
    void Set(double newValue, double newRestitution) { *this = {true, newValue, std::clamp(newRestitution, 0.0, 1.0)}; }
    /// The value stays.
    void Remove() { *this = {false, value, 0.0}; }
    friend bool operator==(const VEQDynDofLimit&, const VEQDynDofLimit&) = default;
};

/// Both end stops of a degree of freedom.
struct VEQDynDofLimits {
    VEQDynDofLimit lower, upper;

    bool IsOn() const { return lower.isOn || upper.isOn; }
    /// Of the angles that stand for the same attitude, the nearest one that the stops allow; the given one if there is
    /// none.
    double FindTurn(double angle) const {
        constexpr double turn = 2.0 * std::numbers::pi;
        if (!std::isfinite(angle) || FindSide(angle) == 0) return angle;
        const double beyond = upper.isOn && angle > upper.value ? upper.value - angle : lower.value - angle;
        const double other = angle + turn * (beyond < 0.0 ? std::floor(beyond / turn) : std::ceil(beyond / turn));
        return FindSide(other) == 0 ? other : angle;
    }
    /// +1 at or past the upper stop, −1 at or past the lower one, 0 between them; the upper one counts first.
    int FindSide(double value) const {
        if (upper.isOn && value >= upper.value) return 1;
        return lower.isOn && value <= lower.value ? -1 : 0;
    }
    void ConvertUnits(const UnitChange& units, VEQDynDofKind kind) {
        if (kind != DOF_TRANSLATE) return;
        units.Length(lower.value);
        units.Length(upper.value);
    }
    friend bool operator==(const VEQDynDofLimits&, const VEQDynDofLimits&) = default;
};

/// Drives a degree of freedom towards a speed, with limited strength.
struct VEQDynDofMotor {
    bool isOn = false;
    double target = 0.0;     // of B relative to A
    double maximum = 0.0;    // force or torque
    bool isToPlace = false;  // the target is the way that is left, to go in this step

    void Set(double newTarget, double newMaximum) { *this = {true, newTarget, newMaximum}; }
    void Remove() { *this = {}; }
    bool IsDriving() const { return isOn && target != 0.0; }
    friend bool operator==(const VEQDynDofMotor&, const VEQDynDofMotor&) = default;
    void ConvertUnits(const UnitChange& units, VEQDynDofKind kind) {
        if (kind == DOF_TRANSLATE) {
            units.Length(target);
            units.Force(maximum);
        } else {
            units.Torque(maximum);
        }
    }
};

/// What a bearing may have on a degree of freedom: end stops, a motor and friction.
struct VEQDynDofLaw {
    VEQDynDofLimits limits;
    VEQDynDofMotor motor;
    FrictionLaw friction;

    void ConvertUnits(const UnitChange& units, VEQDynDofKind kind);
};

/// Whether the law rubs at all.
inline bool HasFriction(const FrictionLaw& law) {
    return law.staticCoefficient > 0.0 || law.dynamicCoefficient > 0.0;
}
/// The speeds of a law for sliding are lengths per second.
inline void ConvertUnits(FrictionLaw& law, const UnitChange& units, VEQDynDofKind kind) {
    if (kind != DOF_TRANSLATE) return;
    units.Length(law.lowSpeed);
    if (law.highSpeed != FrictionLaw::speedIndependent) units.Length(law.highSpeed);
}
/// As hosts name the four values; false when some had to be corrected.
inline bool SetFrictionLaw(FrictionLaw& law, double staticCoefficient, double lowSpeed, double dynamicCoefficient,
                           double highSpeed) {
    law = {staticCoefficient, dynamicCoefficient, lowSpeed, highSpeed};
    return ValidateFrictionLaw(law);
}
/// The same for a joint, whose bodies wake when it is another law.
template <class Joint>
bool SetFrictionLaw(Joint& joint, FrictionLaw& law, double staticCoefficient, double lowSpeed,
                    double dynamicCoefficient, double highSpeed) {
    FrictionLaw newLaw;
    const bool isGood = SetFrictionLaw(newLaw, staticCoefficient, lowSpeed, dynamicCoefficient, highSpeed);
    Change(joint, law, newLaw);
    return isGood;
}

inline void VEQDynDofLaw::ConvertUnits(const UnitChange& units, VEQDynDofKind kind) {
    limits.ConvertUnits(units, kind);
    motor.ConvertUnits(units, kind);
    ::ConvertUnits(friction, units, kind);
}
