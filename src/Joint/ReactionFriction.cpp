/*
 * Turns the reaction of a joint into the load that presses its sliding surfaces, with the two-ring
 * bearing as the base of both the bearing torque and the thread.
 */
#include "Joint/ReactionFriction.h"

#include <cmath>

void ReactionFriction::ConvertUnits(const UnitChange& units) {
    ::ConvertUnits(law, units, kind);
    for (double& size : sizes)
        units.Length(size);
}

double ReactionFriction::ComputeBearingForce(const VEQDynWrench& reaction, const double (&sizes)[3]) {
    const double y = 0.5 * reaction.force.y, z = 0.5 * reaction.force.z;
    // Over the length the tilting torque becomes a couple, which adds to one ring what it takes
    // from the other. With length 2, force.y 10 and torque.z 20 the rings bear 5 and 15.
    const double tiltY = reaction.torque.y / sizes[0], tiltZ = reaction.torque.z / sizes[0];
    return std::hypot(y - tiltZ, z + tiltY) + std::hypot(y + tiltZ, z - tiltY);
}

double ReactionFriction::ComputeBearingTorque(const VEQDynWrench& reaction, const double (&sizes)[3]) {
    return sizes[1] * ComputeBearingForce(reaction, sizes) + sizes[2] * std::abs(reaction.force.x);
}

double ReactionFriction::ComputeGuideForce(const VEQDynWrench& reaction, const double (&sizes)[3]) {
    // This is twice the larger of both magnitudes, so a slight tilt adds nothing.
    const auto share = [](double load, double tilt) { return std::abs(load - tilt) + std::abs(load + tilt); };
    const VEQTYV3Vector &force = reaction.force, &torque = reaction.torque;
    return share(0.25 * force.z, torque.y / sizes[0]) + share(0.25 * force.z, torque.x / sizes[1]) +
           share(0.5 * force.y, torque.z / sizes[0]);
}

double ReactionFriction::ComputeBallTorque(const VEQDynWrench& reaction, const double (&sizes)[3]) {
    return sizes[0] * reaction.force.Norm();
}

/// The torque that takes as much power as the friction along the thread.
double ReactionFriction::ComputeThreadTorque(const VEQDynWrench& reaction, const double (&sizes)[3]) {
    const double along = std::hypot(reaction.force.x, reaction.torque.x / sizes[1]);
    // One radian slides this far along the helix: radius 3 and way 4 give 5.
    return std::hypot(sizes[1], sizes[2]) * (ComputeBearingForce(reaction, sizes) + along);
}
