#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "Model/Contacts/ContactForceLaw.h"
#include "Numerics/Four.h"

/// What a contact does along its normal: it drives the bodies apart, and gives way to their load. A number may stand
/// for one contact or, as `Four`, for four side by side.
template <class Number>
struct ContactNormalLawOf {
    Number drive{};         // speed, without load
    Number softness{};      // how much the speed falls for an impulse of one
    Number partingSpeed{};  // most that the bodies get of the speed
    Number deepestWay{};    // most that they go apart in the step besides
    /// No load brings them nearer faster than this: it would squeeze them through each other.
    Number leastSpeed = Number{} - std::numeric_limits<double>::infinity();
    Number pull{};  // most that it may pull

    /// Speed at which the bodies part under an impulse.
    double ComputeSpeed(double impulse) const {
        return std::min(std::max(drive - softness * impulse, leastSpeed), partingSpeed);
    }

    /// The way apart that the bodies still have to go in the step, without gaining speed; negative when their own speed
    /// takes them far enough. No load counts here: bodies that are wedged into each other press each other apart, so
    /// the load would seem to explain any depth.
    double ComputeCorrection(double h, double speed) const { return std::min(h * (drive - speed), deepestWay); }
};
using ContactNormalLaw = ContactNormalLawOf<double>;

/// Speeds that an impulse of one gives the points of a contact, along its normal and two tangents.
struct ContactResponse {
    double normal = 0.0;
    double coupling[2] = {};                 // between the normal and each tangent
    double t11 = 0.0, t12 = 0.0, t22 = 0.0;  // of the tangents
};

/// How the three impulses of a contact follow from the speeds of its points, everywhere in the library: along the
/// normal as `ContactNormalLaw` says, along the tangents within a cone.
template <class Number>
struct ContactImpulseLawOf {
    ContactNormalLawOf<Number> normal;
    Number friction{};  // coefficient
    // Masses that the impulses feel
    Number driveMass{};   // with the softness
    Number normalMass{};  // without
    Number tangentMass{};
    Number coupling[2] = {};

    /// Calls `visit` with each number of this law, and with the same one of another law.
    template <class Other, class Visit>
    [[gnu::always_inline]] void VisitWith(const ContactImpulseLawOf<Other>& other, const Visit& visit) {
        visit(normal.drive, other.normal.drive);
        visit(normal.softness, other.normal.softness);
        visit(normal.partingSpeed, other.normal.partingSpeed);
        visit(normal.deepestWay, other.normal.deepestWay);
        visit(normal.leastSpeed, other.normal.leastSpeed);
        visit(normal.pull, other.normal.pull);
        visit(friction, other.friction);
        visit(driveMass, other.driveMass);
        visit(normalMass, other.normalMass);
        visit(tangentMass, other.tangentMass);
        visit(coupling[0], other.coupling[0]);
        visit(coupling[1], other.coupling[1]);
    }

    /// The next impulses, after those that have left the speeds.
    void Solve(const Number (&impulse)[3], const Number (&speed)[3], Number (&next)[3]) const {
        SolveNormal(impulse[0], speed[0], next[0]);
        Hold(impulse, speed, next);
        LimitFriction(friction * (next[0] > 0.0 ? next[0] : Number{}), next);
    }

protected:
    /// Driven apart, and giving way under load; but never faster than bodies may part, or come nearer.
    void SolveNormal(const Number& impulse, const Number& speed, Number& next) const {
        const Number byDrive = impulse - driveMass * (speed - normal.drive + normal.softness * impulse);
        const Number byStop = impulse - normalMass * (speed - normal.partingSpeed);
        const Number byLoad = impulse - normalMass * (speed - normal.leastSpeed);
        const Number most = byStop > 0.0 ? byStop : Number{}, least = byLoad > -normal.pull ? byLoad : -normal.pull;
        next = byDrive < most ? byDrive : most;
        next = next > least ? next : least;
    }

    /// The impulses along both tangents that would keep the surfaces from sliding, with a new one along the normal.
    void Hold(const Number (&impulse)[3], const Number (&speed)[3], Number (&next)[3]) const {
        const Number change = next[0] - impulse[0];
        next[1] = impulse[1] - tangentMass * (speed[1] + coupling[0] * change);
        next[2] = impulse[2] - tangentMass * (speed[2] + coupling[1] * change);
    }
    /// Friction can do no more than this.
    static void LimitFriction(const Number& most, Number (&next)[3]) {
        const Number square = next[1] * next[1] + next[2] * next[2], squareOfMost = most * most;
        if (!HoldsForAny(square > squareOfMost)) return;  // roots take long, and most surfaces stick
        Number length = square;
        TakeRoot(length);
        const Number share = square > squareOfMost ? most / length : Number{} + 1.0;
        next[1] *= share;
        next[2] *= share;
    }
};

/// Of a single contact, whose friction may also grow with the speed, or not follow the load.
struct ContactImpulseLaw : ContactImpulseLawOf<double> {
    GrowingFriction creeping{};  // takes the place of the friction where that grows with the speed
    bool hasBounds = false;      // of its own, along each tangent
    bool holdsRound = false;     // the first of them holds for all directions together
    double bounds[2] = {}, tangentMasses[2] = {};
    double across = 0.0;  // between the tangents

    ContactImpulseLaw() = default;
    ContactImpulseLaw(const ContactNormalLaw& ofNormal, double coefficient, const ContactResponse& response)
        : ContactImpulseLawOf{ofNormal,
                              coefficient,
                              Invert(response.normal + ofNormal.softness),
                              Invert(response.normal),
                              // One mass for both tangents, or friction would not point against the sliding: that of
                              // the direction which gives way most.
                              Invert(0.5 * (response.t11 + response.t22) +
                                     std::sqrt(0.25 * (response.t11 - response.t22) * (response.t11 - response.t22) +
                                               response.t12 * response.t12)),
                              {response.coupling[0], response.coupling[1]}} {}

    /// Another law for the normal of the same bodies.
    void SetNormal(const ContactNormalLaw& ofNormal) {
        normal = ofNormal;
        driveMass = normalMass / (1.0 + normalMass * ofNormal.softness);
    }

    bool Creeps() const { return creeping.fullSpeed > 0.0 && tangentMass > 0.0; }
    /// Whether the friction is no simple cone.
    bool HasOwnFriction() const { return hasBounds || Creeps(); }
    void BoundFriction(const double (&most)[2], const ContactResponse& response) {
        hasBounds = true;
        std::copy_n(most, 2, bounds);
        tangentMasses[0] = Invert(response.t11);
        tangentMasses[1] = Invert(response.t22);
        across = response.t12;
    }

    void Solve(const double (&impulse)[3], const double (&speed)[3], double (&next)[3]) const {
        if (!HasOwnFriction()) [[likely]]
            return ContactImpulseLawOf::Solve(impulse, speed, next);
        SolveNormal(impulse[0], speed[0], next[0]);
        for (int k = 0; hasBounds && !holdsRound && k < 2; ++k) {
            double sliding = speed[k + 1] + coupling[k] * (next[0] - impulse[0]);
            if (k == 1) sliding += across * (next[1] - impulse[1]);
            next[k + 1] = std::clamp(impulse[k + 1] - tangentMasses[k] * sliding, -bounds[k], bounds[k]);
        }
        if (hasBounds && !holdsRound) return;
        Hold(impulse, speed, next);
        if (hasBounds) return LimitFriction(bounds[0], next);
        const double pressure = std::max(next[0], 0.0);
        const double free = std::hypot(next[1], next[2]) / tangentMass;  // the sliding speed without friction
        LimitFriction(pressure * creeping.GetCoefficient(creeping.Brake(free, pressure / tangentMass)), next);
    }

private:
    static double Invert(double response) { return response > 1e-14 ? 1.0 / response : 0.0; }
};
