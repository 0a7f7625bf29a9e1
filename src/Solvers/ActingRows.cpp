#include "Solvers/ActingRows.h"

#include "Solvers/EnergyBalance.h"

void ActingRows::TellWork(EnergyBalance& balance) const {
    if (!balance.HaveGained()) return;
    for (std::size_t i = 0; i < acting_.size(); ++i)
        balance.AddWork(*acting_[i].relation, acting_[i].row, impulses_.GetDrives()[i].impulse);
}

void ActingRows::Begin(std::size_t nbBlocks) {
    impulses_.Begin(nbBlocks);
    acting_.clear();
    touching_.clear();
}

Impulses::Row& ActingRows::AddDrive(const VEQDynConstraintRow& asked, VEQDynConstraint& relation, double h) {
    Acting& acting = acting_.emplace_back(&relation, asked);
    const Loads loads = GetLoads(asked, 1.0);
    Measure(relation, {&loads, 1}, &acting.motion);
    Impulses::Row& row = impulses_.AddDrive();
    row.Ask(asked, acting.motion.end, h);
    return row;
}

BoundedImpulses::Touch ActingRows::AddTouch(VEQDynCollision& contact) {
    Touching& touching = touching_.emplace_back(&contact);
    const VEQDynCollision::Directions directions = contact.GetDirections();
    Loads loads[3];
    BoundedImpulses::Touch touch;
    for (int k = 0; k < 3; ++k)
        loads[k] = GetLoads(contact, directions.along[k]);
    Measure(contact, loads, touching.motions);
    for (int k = 0; k < 3; ++k) {
        touch.speed[k] = touching.motions[k].end;
        touch.alone[k] = touching.motions[k].alone;
    }
    return touch;
}

ActingRows::Loads ActingRows::GetLoads(const VEQDynCollision& contact, const VEQTYV3Vector& onA) {
    Loads loads;
    for (const int side : {0, 1}) {
        const VEQDynCollidable* collidable = side == 0 ? contact.GetCollidableA() : contact.GetCollidableB();
        const VEQDynPhysical* body = collidable->AsPhysical();
        if (!body) continue;
        const VEQTYV3Vector force = side == 0 ? onA : -onA;
        loads[side] = {force, Cross(contact.GetMeetingPoint() - body->GetState().comPosition, force)};
    }
    return loads;
}
