#include "Solvers/VEQDynMSSimuIsland.h"

#include "Joint/VEQDynJoint.h"
#include "Solvers/VEQDynConstraintSolverSimulator.h"

void VEQDynMSSimuIsland::AddConstraint(VEQDynConstraint* relation) {
    if (!relation) return;
    VEQDynCollision* contact = relation->AsCollision();
    if (!contact) {
        joints_.push_back(static_cast<VEQDynJoint*>(relation));
    } else if (contact->PushesApart()) {
        contacts_.push_back(contact);
    }
}

void VEQDynMSSimuIsland::Reset() {
    bodies_.clear();
    contacts_.clear();
    joints_.clear();
    messages_.Clear();
}

void VEQDynMSSimuIsland::Advance(VEQDynConstraintSolverSimulator& simulator, double step) {
    const WaitingMessages::Scope scope(messages_);
    isFollowed = hasSolution = true;
    status_ = simulator.Advance(*this, step);
    hasSolution &= status_ >= 0;
}

int VEQDynMSSimuIsland::TellOutcome() {
    messages_.Tell();
    for (VEQDynJoint* joint : joints_)
        joint->TellStops();
    return status_;
}
