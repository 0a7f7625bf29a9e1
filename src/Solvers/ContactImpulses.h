#pragma once

#include "Model/Contacts/VEQDynCollision.h"
#include "Solvers/Impulses.h"

/// Adds a contact with friction; what its impulses do has been written. This is how every solver prepares one, whatever
/// its bodies belong to. Its speeds are those without any impulse, along the normal and two tangents.
inline Impulses::Contact& AddContact(Impulses& impulses, const VEQDynCollision& contact,
                                     const ContactResponse& response, const Four& speed, double h,
                                     VEQDynCollision::Pressure pressure) {
    const VEQDynCollision::Directions directions = contact.GetDirections();
    const VEQTYV3Vector drift = contact.ComputeDrift(h);
    pressure.gain += Dot(contact.GetSliding(), directions.along[0]) - speed[0];
    Impulses::Contact& added = impulses.AddContact(
        {contact.ComputeNormalLaw(h, response.normal, pressure), contact.ComputeFrictionCoefficient(), response},
        response);
    const double* forces = contact.GetRowMultipliers();
    added.speed = speed + Four{0.0, Dot(drift, directions.along[1]), Dot(drift, directions.along[2])};
    added.impulse = h * Four{forces[0], forces[1], forces[2]};
    return added;
}
