#include "Solvers/ActingRows.h"

#include "Solvers/EnergyBalance.h"

void ActingRows::TellWork(EnergyBalance& balance) const {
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

/// Next to a hinge bodies have no lever, and nothing would limit what holds them apart. So a contact answers with at
/// least a small share of what the heavier body would do if nothing held it (E. Todorov, Convex and
/// analytically-invertible dynamics with contacts and constraints, 2014); a share of the lighter one's answer would let
/// a heavy load through a light body that joints hold.
BoundedImpulses::Touch ActingRows::AddTouch(VEQDynCollision& contact) {
    Touching& touching = touching_.emplace_back(&contact);
    constexpr double leastAnswer = 0.01;  // how much hardly matters
    const VEQDynCollision::Directions directions = contact.GetDirections();
    Loads loads[3];
    BoundedImpulses::Touch touch;
    for (int k = 0; k < 3; ++k)
        loads[k] = GetLoads(contact, directions.along[k]);
    Measure(contact, loads, touching.motions);
    Four alone{};
    for (int k = 0; k < 3; ++k) {
        touch.speed[k] = touching.motions[k].end;
        alone[k] = touching.motions[k].alone;
    }
    touch.leastAnswer = leastAnswer * alone;
    const ContactResponse answer = impulses_.Impulses::MeasureResponse();
    if (answer.normal < touch.leastAnswer[0] || answer.t11 < touch.leastAnswer[1] || answer.t22 < touch.leastAnswer[2])
        CountOwnMotion(contact, loads, {answer.normal, answer.t11, answer.t22}, touch);
    return touch;
}

/// What answers little may be heavy instead, such as a pad that a ram or a stiff spring has at its back. Then a push
/// moves others more than the body itself. So only the share counts that the body has in the energy of the answer.
void ActingRows::CountOwnMotion(const VEQDynCollision& contact, const Loads (&loads)[3], const double (&answers)[3],
                                BoundedImpulses::Touch& touch) {
    const VEQDynPhysical* body = nullptr;  // the one that is harder to move
    int side = 0;
    double ofBody = HUGE_VAL;
    for (const int other : {0, 1}) {
        const VEQDynPhysical* moved = GetBody(contact, other);
        if (!moved || !moved->IsActive()) continue;
        const double own = ComputePower(loads[0][other], moved->ComputeResponse(loads[0][other]));
        if (!(own > 0.0) || own >= ofBody) continue;
        ofBody = own;
        body = moved;
        side = other;
    }
    if (!body) return;
    ofContact_ = response_;
    // What an impulse along the contact does to a speed of the body is what one along that speed does to the contact.
    double velocities[3][6] = {};
    for (int first = 0; first < 6; first += 3) {
        Loads units[3];
        Motion unused[3];
        for (int i = 0; i < 3; ++i) {
            const VEQTYV3Vector unit(i == 0, i == 1, i == 2);
            units[i][side] = first == 0 ? VEQDynWrench{unit, {}} : VEQDynWrench{{}, unit};
        }
        Respond(contact, units, unused);
        for (const ImpulseBlock& seen : response_) {
            for (const ImpulseBlock& changed : ofContact_) {
                if (seen.index != changed.index) continue;
                for (int k = 0; k < 3; ++k) {
                    for (int i = 0; i < 3; ++i) {
                        const Four product = changed.rows[k] * seen.rows[i];
                        velocities[k][first + i] += (product[0] + product[1]) + (product[2] + product[3]);
                    }
                }
            }
        }
    }
    for (int k = 0; k < 3; ++k) {
        const VEQTYV3Vector v = ToVector(velocities[k]), w = ToVector(velocities[k] + 3);
        const double energy = v.SquareNorm() / body->GetState().inverseMass +
                              Dot(w, body->ComputeSpin(w, body->GetState().principalAxes));
        if (energy < answers[k]) touch.leastAnswer[k] *= energy / answers[k];
    }
}

ActingRows::Loads ActingRows::GetLoads(const VEQDynCollision& contact, const VEQTYV3Vector& onA) {
    Loads loads;
    for (const int side : {0, 1}) {
        const VEQDynPhysical* body = GetBody(contact, side);
        if (!body) continue;
        const VEQTYV3Vector force = side == 0 ? onA : -onA;
        loads[side] = {force, Cross(contact.GetMeetingPoint() - body->GetState().comPosition, force)};
    }
    return loads;
}
