#pragma once

#include <span>

#include "Model/LastWay.h"
#include "Solvers/Meetings/MechanismMeetings.h"
#include "Solvers/Meetings/StepContacts.h"
#include "Solvers/Meetings/SunkBodies.h"
#include "Solvers/Meetings/ThrownBodies.h"
#include "Solvers/Meetings/Travellers.h"

class VEQDynMotionSolverImp;

/// Looks back on the ways that bodies have gone in a step: contacts are only found where they touch when it begins.
class Meetings {
public:
    explicit Meetings(VEQDynCollisionDetection& detector)
        : contacts_(detector),
          travellers_(detector, contacts_),
          mechanisms_(detector, contacts_),
          thrown_(detector, contacts_, mechanisms_),
          sunk_(detector, contacts_) {}

    /// Looks back on the step that has just been taken, after its contacts were looked for: these bodies may have gone
    /// through others. Returns after which share of the step the first two have met, and gone on; 1 for none. It is a
    /// guess from where they stand now, by the speeds that loads or, for steady ways, blows would have given them.
    double FindFirst(const FarGone& bodies, bool areSteady);

    /// Once that step holds: puts all that have moved to where the next one is to begin. Mechanisms only go back where
    /// nobody has met their contacts as events on the way.
    void Settle(VEQDynMotionSolverImp& solver, bool mayMechanismsGoBack);

private:
    StepContacts contacts_;
    Travellers travellers_;
    MechanismMeetings mechanisms_;
    ThrownBodies thrown_;
    SunkBodies sunk_;
};
