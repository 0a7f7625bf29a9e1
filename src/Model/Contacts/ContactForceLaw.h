#pragma once

#include <optional>

#include "Model/Contacts/ContactFriction.h"

class VEQDynCollision;

/// How two bodies push each other when the host's model of their rule is a force: as a spring and damper do, and with a
/// friction that may grow with the sliding. At the present depth and speed; implementation units.
struct ContactForceLaw {
    double stiffness = 0.0;  // the spring's force is this times the depth to the power of the exponent
    double exponent = 1.0;
    double damping = 0.0;
    bool pulls = false;  // the damper also holds back bodies that part
    GrowingFriction friction;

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
