#pragma once

#include <array>
#include <vector>

#include "Joint/MobilityListener.h"
#include "Solvers/Mechanisms/MechanismImpulses.h"

/// What the joints and contacts of an island have carried in a step, which may have several parts.
class MechanismReactions : public MechanismImpulses {
public:
    /// Visits what has pushed within bounds in the last step, or in the last part of it: a joint or a contact, and its
    /// loads on both bodies, about their centres of mass.
    template <class Visit>
    void ForEachPush(Visit visit) const {
        for (std::size_t i = 0; i < acting_.size(); ++i)
            visit(*acting_[i].relation, GetLoads(acting_[i].row, impulses_.GetDrives()[i].impulse / timeOfLoads_));
        for (std::size_t i = 0; i < touching_.size(); ++i) {
            const Four force = 1.0 / timeOfLoads_ * impulses_.GetContacts()[i].impulse;
            visit(*touching_[i].contact, touching_[i].GetLoads(touching_[i].contact->ComputePush(force)));
        }
    }
    /// The same for rows of joints that have held their motion, with the loads for a force of one.
    template <class Visit>
    void ForEachHold(Visit visit) const {
        for (std::size_t i = 0; i < acting_.size(); ++i) {
            if (acting_[i].Holds(impulses_.GetDrives()[i])) visit(*acting_[i].relation, GetLoads(acting_[i].row, 1.0));
        }
    }

protected:
    ~MechanismReactions() = default;

    /// A part of the step is over. Adds loads about the centres of the bodies, where these have begun it, about the
    /// joint's frames.
    void CarryLoads();
    void CarryLoads(const Link& link, const Loads& loads, Loads& sum) const;
    /// Tells grips how what they hold on to answers, before the bodies move.
    void TellMobilities();
    /// Tells joints and contacts.
    void StoreReactions();
    /// From the centre of a body to the joint's frame on it: now, or where the last part of the way has begun.
    VEQTYV3Vector GetArm(const Link& link, int side, bool atStart) const;

private:
    void ShareLoads();
    void MeasureMobility(int body, double* mobility);
    void StoreTieLoads(const Link* link, double h);

    Values toldImpulses_;  // `hardImpulses_`, as hosts hear of them
    /// Work space of `MeasureMobility`.
    struct Probe {
        std::vector<std::size_t> holding;        // rows that hold against it
        std::vector<std::array<int, 2>> bodies;  // of these
        Values bias, impulses, changes;
        MobilityListener::Motors motors;
    };
    Probe probe_;
};
