#pragma once

#include "Model/Contacts/VEQDynCollision.h"
#include "Solvers/Impulses.h"

/// Adds a contact; what its impulses do has been written, and is told. This is how every solver prepares one, whatever
/// its bodies belong to. Its speeds are those without any impulse, along the normal and two tangents; for the bend see
/// `VEQDynCollision::ComputeDrift`.
inline Impulses::Contact& AddContact(Impulses& impulses, const VEQDynCollision& contact, ContactResponse response,
                                     const Four& speed, double h, VEQDynCollision::Pressure pressure,
                                     const VEQTYV3Vector& bend = {}) {
    pressure.gain += Dot(contact.GetSliding(), contact.GetContactInfo().normal) - speed[0];
    const auto own = contact.FindOwnFriction();
    if (own) {
        impulses.Soften(2, own->softness / h);
        response.t22 += own->softness / h;
    }
    Impulses::Contact& added = impulses.AddContact(
        {contact.ComputeNormalLaw(h, response.normal, pressure), contact.ComputeFrictionCoefficient(), response},
        response);
    const double* forces = contact.GetRowMultipliers();
    added.impulse = h * Four{forces[0], forces[1], forces[2]};
    if (own) {
        added.law.BoundFriction({h * own->forces[0], h * own->forces[1]}, response);
        added.speed = speed + Four{0.0, own->speeds[0], own->speeds[1]};
    } else {
        added.speed = speed;
        const VEQTYV3Vector drift = contact.ComputeDrift(h, bend);
        if (drift != VEQTYV3Vector()) {
            const VEQDynCollision::Directions directions = contact.GetDirections();
            added.speed += Four{0.0, Dot(drift, directions.along[1]), Dot(drift, directions.along[2])};
        }
    }
    return added;
}
