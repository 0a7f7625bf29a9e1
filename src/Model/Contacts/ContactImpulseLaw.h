#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "Model/Contacts/ContactForceLaw.h"
#include "Numerics/Four.h"

/// What a contact does along its normal: it drives the bodies apart, and gives way to their load.
struct ContactNormalLaw {
    double drive = 0.0;         // speed, without load
    double softness = 0.0;      // how much the speed falls for an impulse of one
    double partingSpeed = 0.0;  // most that the bodies get of the speed
    double deepestWay = 0.0;    // most that they go apart in the step besides
    /// No load brings them nearer faster than this: it would squeeze them through each other.
    double leastSpeed = -std::numeric_limits<double>::infinity();
    double pull = 0.0;  // most that it may pull

    /// Speed at which the bodies part under an impulse.
    double ComputeSpeed(double impulse) const {
        return std::min(std::max(drive - softness * impulse, leastSpeed), partingSpeed);
    }

    /// The way apart that the bodies still have to go in the step, without gaining speed; negative when their own speed
    /// takes them far enough.
    double ComputeCorrection(double h, double impulse, double speed) const {
        return std::min(h * (drive - softness * impulse - speed), deepestWay);
    }
};

/// Speeds that an impulse of one gives the points of a contact, along its normal and two tangents.
struct ContactResponse {
    double normal = 0.0;
    double coupling[2] = {};                 // between the normal and each tangent
    double t11 = 0.0, t12 = 0.0, t22 = 0.0;  // of the tangents
};

/// How the three impulses of a contact follow from the speeds of its points, everywhere in the library: along the
/// normal as `ContactNormalLaw` says, along the tangents within a cone.
struct ContactImpulseLaw {
    ContactNormalLaw normal;
    double friction = 0.0;  // coefficient
    // Masses that the impulses feel
    double driveMass = 0.0;   // with the softness
    double normalMass = 0.0;  // without
    double tangentMass = 0.0;
    double coupling[2] = {};
    GrowingFriction creeping{};  // takes the place of the friction where that grows with the speed

    ContactImpulseLaw() = default;
    ContactImpulseLaw(const ContactNormalLaw& ofNormal, double coefficient, const ContactResponse& response)
        : normal(ofNormal),
          friction(coefficient),
          driveMass(Invert(response.normal + ofNormal.softness)),
          normalMass(Invert(response.normal)),
          // One mass for both tangents, or friction would not point against the sliding: that of the direction which
          // gives way most.
          tangentMass(Invert(0.5 * (response.t11 + response.t22) +
                             std::sqrt(0.25 * (response.t11 - response.t22) * (response.t11 - response.t22) +
                                       response.t12 * response.t12))),
          coupling{response.coupling[0], response.coupling[1]} {}

    /// The next impulse along the normal, after one that has left the speed. Driven apart, and giving way under load;
    /// but never faster than bodies may part, or come nearer.
    double SolveNormal(double impulse, double speed) const {
        const double byDrive = impulse - driveMass * (speed - normal.drive + normal.softness * impulse);
        const double byStop = impulse - normalMass * (speed - normal.partingSpeed);
        const double byLoad = impulse - normalMass * (speed - normal.leastSpeed);
        return std::max(std::min(byDrive, std::max(byStop, 0.0)), std::max(-normal.pull, byLoad));
    }

    /// The impulses along both tangents that would keep the surfaces from sliding, with a new one along the normal.
    void Hold(const Four& impulse, const Four& speed, double alongNormal, double& t1, double& t2) const {
        const double change = alongNormal - impulse[0];
        t1 = impulse[1] - tangentMass * (speed[1] + coupling[0] * change);
        t2 = impulse[2] - tangentMass * (speed[2] + coupling[1] * change);
    }
    /// Friction can do no more than this.
    static void LimitFriction(double most, double& t1, double& t2) {
        const double square = t1 * t1 + t2 * t2;
        if (square <= most * most) return;
        const double share = most / std::sqrt(square);
        t1 *= share;
        t2 *= share;
    }

    /// The next impulses, after those that have left the speeds.
    void Solve(const Four& impulse, const Four& speed, Four& next) const {
        const double alongNormal = SolveNormal(impulse[0], speed[0]);
        double t1, t2;
        Hold(impulse, speed, alongNormal, t1, t2);
        const double pressure = std::max(alongNormal, 0.0);
        if (creeping.fullSpeed > 0.0 && tangentMass > 0.0) [[unlikely]] {
            const double free = std::hypot(t1, t2) / tangentMass;  // the sliding speed without friction
            LimitFriction(pressure * creeping.GetCoefficient(creeping.Brake(free, pressure / tangentMass)), t1, t2);
        } else {
            LimitFriction(friction * pressure, t1, t2);
        }
        next = Four{alongNormal, t1, t2, 0.0};
    }

private:
    static double Invert(double response) { return response > 1e-14 ? 1.0 / response : 0.0; }
};
