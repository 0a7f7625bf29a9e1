#pragma once

#include <optional>

#include "Model/Contacts/ContactFriction.h"

class VEQDynCollision;

/// How two bodies push each other when the host's model of their rule is a force: as a spring and damper do, and with a
/// friction that may grow with the sliding. Implementation units.
struct ContactForceLaw {
    double stiffness = 0.0;  // the spring's force is this times the depth to the power of the exponent
    double exponent = 1.0;
    double damping = 0.0;    // once the bodies are deep enough in each other: the damper begins gently
    double fullDepth = 0.0;  // so deep; 0: it does not
    bool risesSmoothly = false;
    bool pulls = false;  // the damper also holds back bodies that part
    // Some models leave out one of the two while bodies part.
    bool springsBack = true, dampsParting = true;
    GrowingFriction friction;

    double GetDamping(double depth) const;
    /// What of it acts while the bodies part at a speed; negative: they come nearer.
    ContactForceLaw GetPart(double partingSpeed) const;

    /// Force of the spring in a step that takes the bodies from one depth to another: what it loses of its energy, for
    /// the length of the way. So it gives back all that it has taken, however long the step is (O. Gonzalez, Time
    /// integration and discrete Hamiltonian systems, 1996).
    double ComputeMeanForce(double from, double to) const;
    /// How much that grows with the second depth.
    double ComputeSlope(double from, double to) const;

private:
    double GetForce(double depth) const;
};

/// None where the bodies are simply to keep apart: without such a model, without a stiffness or damping, or where a
/// model counts by area and nobody has told the contact's.
std::optional<ContactForceLaw> FindContactForceLaw(const VEQDynCollision& contact);
