#pragma once

#include <cstddef>
#include <span>

#include "Model/Contacts/VEQDynCollision.h"
#include "Solvers/BoundedImpulses.h"

/// The rows of a contact between bodies that joints may hold, ready for impulses within bounds.
struct ContactRows {
    int count;
    bool hasCone;  // for its friction; else each row has bounds of its own
    VEQDynConstraintRow rows[3] = {};
    BoundedImpulses::Row measured[3];
    double parting;  // speed at which the bodies part without any impulse

    /// `measure` finds out what the rows do.
    template <class Measure>
    ContactRows(VEQDynCollision& contact, double h, Measure measure) : count(contact.GetNbConstraintRows()) {
        contact.ComputeConstraintRows(h, rows);
        measure(std::span<const VEQDynConstraintRow>(rows, static_cast<std::size_t>(count)), measured);
        hasCone = contact.HasFrictionCone();
        parting = measured[0].speed - rows[0].bias;
        if (!hasCone) return;
        measured[0].speed = parting;  // the law says the rest
        measured[0].way = 0.0;
    }

    /// Begins with the impulses of the last step.
    void GoOnFrom(const VEQDynCollision& contact, double h) {
        for (int k = 0; k < count; ++k)
            measured[k].impulse = h * contact.GetRowMultipliers()[k];
    }

    /// Adds them with the law that the library has for contacts, or another one for the normal.
    void AddTo(BoundedImpulses& impulses, const VEQDynCollision& contact, double h,
               VEQDynCollision::Pressure pressure) {
        GiveWay(impulses, contact);
        if (!hasCone) return impulses.AddContactRows(measured, count);
        const VEQTYV3Vector drift = contact.ComputeDrift(h), &tangent = contact.GetFrictionDirection();
        measured[1].speed += Dot(drift, tangent);
        measured[2].speed += Dot(drift, Cross(tangent, contact.GetContactInfo().normal));
        pressure.gain += Dot(contact.GetSliding(), contact.GetContactInfo().normal) - parting;
        const double response = impulses.ComputeResponse(measured[0]) + measured[0].softness;
        impulses.AddContact(measured,
                            {contact.ComputeFrictionCoefficient(), contact.ComputeNormalLaw(h, response, pressure)});
    }
    void AddTo(BoundedImpulses& impulses, const VEQDynCollision& contact, const ContactNormalLaw& normal) {
        GiveWay(impulses, contact);
        impulses.AddContact(measured, {contact.ComputeFrictionCoefficient(), normal});
    }

private:
    void GiveWay(const BoundedImpulses& impulses, const VEQDynCollision& contact) {
        for (int k = 0; k < count; ++k)
            measured[k].softness += contact.ComputeLeastSoftness(rows[k], impulses.ComputeResponse(measured[k]));
    }
};
