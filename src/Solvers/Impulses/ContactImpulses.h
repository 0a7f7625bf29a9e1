#pragma once

#include "Model/Contacts/CommonBend.h"
#include "Model/Contacts/VEQDynCollision.h"
#include "Solvers/Impulses/Impulses.h"

/// Speeds at which the points of bodies that go by their end speeds part besides, because they turn: along the
/// contact's directions. What a drum presses to its wall would sink in, as it goes straight on while the wall turns.
inline VEQTYV3Vector ComputeDrift(const VEQDynCollision& contact, double h) {
    if (!contact.MayTurnTogether(h)) return {0.5 * h * contact.descent, 0.0, 0.0};
    const VEQDynCollision::CommonTurn turn = contact.FindCommonTurn(h);
    VEQTYV3Vector parting = 0.5 * h * (turn.byTurn + turn.byBend);
    if (turn.share == 1.0) parting += ComputeFurtherBend(turn.velocity, turn.byTurn, h, true);
    if (parting == VEQTYV3Vector()) return {0.5 * h * contact.descent, 0.0, 0.0};
    const VEQDynCollision::Directions directions = contact.GetDirections();
    return {Dot(parting, directions.along[0]) + 0.5 * h * contact.descent, Dot(parting, directions.along[1]),
            Dot(parting, directions.along[2])};
}

/// Adds a contact; what its impulses do has been written, and is told. This is how every solver prepares one, whatever
/// its bodies belong to. Its speeds are those without any impulse, along the normal and two tangents; the drift comes
/// besides, because the bodies turn together.
inline Impulses::Contact& AddContact(Impulses& impulses, const VEQDynCollision& contact, ContactResponse response,
                                     const Four& speed, double h, VEQDynCollision::Pressure pressure,
                                     const VEQTYV3Vector& drift) {
    pressure.gain += Dot(contact.GetSliding(), contact.GetContactInfo().normal) - speed[0];
    const auto own = contact.FindOwnFriction(pressure.delay);
    if (own) {
        impulses.Soften(2, own->softness / h);
        response.t22 += own->softness / h;
    }
    const GrowingFriction friction = contact.FindFriction();
    Impulses::Contact& added = impulses.AddContact(
        {contact.ComputeNormalLaw(h, response.normal, pressure), friction.coefficient, response}, response);
    if (friction.fullSpeed > 0.0) added.law.creeping = friction;
    const VEQDynCollision::Directions directions = contact.GetDirections();
    const VEQTYV3Vector sliding = contact.ComputeSlidingOfFriction();
    added.start = Four{Dot(contact.GetSliding(), directions.along[0]), Dot(sliding, directions.along[1]),
                       Dot(sliding, directions.along[2])};
    const double* forces = contact.GetRowMultipliers();
    added.impulse = h * Four{forces[0], forces[1], forces[2]};
    if (own) {
        added.law.BoundFriction({h * own->forces[0], h * own->forces[1]}, response);
        added.law.holdsRound = own->isRound;
        added.speed = speed + Four{drift.x, own->speeds[0], own->speeds[1]};
    } else {
        added.speed = speed + Four{drift.x, drift.y, drift.z};
    }
    return added;
}
