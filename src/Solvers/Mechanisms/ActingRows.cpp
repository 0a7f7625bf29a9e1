#include "Solvers/Mechanisms/ActingRows.h"

#include "Joint/Controllers/DriveOwner.h"
#include "Solvers/Mechanisms/EnergyBalance.h"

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

void ActingRows::GoToPlace(std::size_t drive, double response, double timeLeft) {
    VEQDynConstraintRow& asked = acting_[drive].row;
    const double speed = static_cast<DriveOwner*>(asked.owner)->ChooseSpeed(asked, response, timeLeft);
    impulses_.GetDrives()[drive].speed -= asked.bias + speed;
    asked.bias = -speed;
}

/// Next to a hinge bodies have no lever, and nothing would limit what holds them apart. So a contact answers with at
/// least a small share of what the heavier body would do if nothing held it (E. Todorov, Convex and
/// analytically-invertible dynamics with contacts and constraints, 2014); a share of the lighter one's answer would let
/// a heavy load through a light body that joints hold.
BoundedImpulses::Touch ActingRows::AddTouch(VEQDynCollision& contact, const VEQTYV3Vector& turn, double rolls) {
    constexpr double leastAnswer = 0.01;  // how much hardly matters
    Touching& touching = touching_.emplace_back(&contact);
    touching.turn = turn;
    touching.rolls = rolls;
    const VEQDynCollision::Directions directions = contact.GetDirections();
    Loads loads[3];
    BoundedImpulses::Touch touch;
    for (int k = 0; k < 3; ++k)
        loads[k] = touching.GetLoads(directions.along[k]);
    Measure(contact, loads, touching.motions);
    touch.response = impulses_.Impulses::MeasureResponse();
    const double answers[] = {touch.response.normal, touch.response.t11, touch.response.t22};
    bool isAnyWeak = false;
    for (int k = 0; k < 3; ++k) {
        touch.speed[k] = touching.motions[k].end;
        touch.leastAnswer[k] = leastAnswer * touching.motions[k].alone;
        isAnyWeak |= answers[k] < touch.leastAnswer[k];
    }
    if (!isAnyWeak) return touch;
    // What answers little may have a lever, but be heavy: a pad with a ram or a stiff spring at its back. Then a push
    // moves these more than the two bodies. So is what stands on a fine thread: it neither slides beside the contact
    // nor turns away from it.
    const std::array<OwnAnswer, 3> own = MeasureOwnAnswers(contact, directions);
    for (int k = 0; k < 3; ++k) {
        if (own[k].energy < answers[k]) touch.leastAnswer[k] *= own[k].energy / answers[k];
        if (answers[k] > 0.0) touch.leastAnswer[k] *= own[k].across / (own[k].across + answers[k]);
    }
    return touch;
}

/// How easily a body slides along axes at right angles to a direction, or turns about them, as far as a block shows it.
static double MeasureAcross(const ImpulseBlock& seen, const VEQTYV3Vector& direction) {
    const auto& rows = seen.rows;
    const auto along = direction.x * rows[0] + direction.y * rows[1] + direction.z * rows[2];
    return Sum(rows[0] * rows[0] + rows[1] * rows[1] + rows[2] * rows[2] - along * along);
}

/// Of the contact measured last, for each of its rows.
std::array<ActingRows::OwnAnswer, 3> ActingRows::MeasureOwnAnswers(const VEQDynCollision& contact,
                                                                   const VEQDynCollision::Directions& directions) {
    std::array<OwnAnswer, 3> answers{};
    std::swap(ofContact_, response_);
    for (const int side : {0, 1}) {
        const VEQDynPhysical* body = GetBody(contact, side);
        if (!body || !body->IsActive() || !body->GetInertia()) continue;
        // An impulse along the contact changes a speed of the body as one along that speed changes the contact's.
        VEQTYV3Vector changes[2][3];
        for (const int isTurn : {0, 1}) {
            Loads units[3];
            Motion unused[3];
            for (int i = 0; i < 3; ++i) {
                const VEQTYV3Vector unit(i == 0, i == 1, i == 2);
                units[i][side] = isTurn ? VEQDynWrench{{}, unit} : VEQDynWrench{unit, {}};
            }
            Respond(contact, units, unused);
            for (const ImpulseBlock& seen : response_) {
                const double lever = isTurn ? body->GetRadius() : 1.0;
                for (int k = 0; k < 3; ++k)
                    answers[k].across += lever * lever * MeasureAcross(seen, directions.along[k]);
                for (const ImpulseBlock& changed : ofContact_) {
                    if (seen.index != changed.index) continue;
                    for (int k = 0; k < 3; ++k) {
                        const auto see = [&](int i) { return Sum(changed.rows[k] * seen.rows[i]); };
                        changes[isTurn][k] += VEQTYV3Vector(see(0), see(1), see(2));
                    }
                }
            }
        }
        for (int k = 0; k < 3; ++k)
            answers[k].energy += MeasureEnergy(*body, {changes[0][k], changes[1][k]});
    }
    return answers;
}

ActingRows::Loads ActingRows::GetLoads(const VEQDynCollision& contact, const VEQTYV3Vector& onA,
                                       const VEQTYV3Vector& turn, double rolls) {
    Loads loads;
    for (const int side : {0, 1}) {
        const VEQDynCollidable* collidable = side == 0 ? contact.GetCollidableA() : contact.GetCollidableB();
        const VEQDynPhysical* body = collidable->AsPhysical();
        if (!body) continue;
        const VEQTYV3Vector force = side == 0 ? onA : -onA;
        VEQTYV3Vector arm = contact.GetMeetingPoint() - body->GetState().comPosition;
        if (rolls > 0.0) arm += rolls * (contact.GetTravel() - body->GetState().linearVelocity);
        loads[side] = {force, Cross(arm + Cross(turn, arm), force) + contact.ComputeTwist(force)};
    }
    return loads;
}
