/*
 * Finds which part of the impulses of a step comes at once, as a blow, and lets islands rebound
 * between steps. SolveBlows starts from the impulses already found in impulses_, asks for blows in
 * a second system, blows_, and writes the answers back to the drives and contacts they came from.
 * The entries of acting_ and touching_ go by the same indices as the drives and contacts of
 * impulses_, so their order must not change in between. TakeBackPushes corrects the velocities
 * before a step, while Rebound gathers the movers anew and fills and solves impulses_ itself.
 */
#include "Solvers/JointCoordinates/Blows.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Joint/Controllers/DriveOwner.h"
#include "Model/Contacts/ContactForceLaw.h"
#include "Model/ImplicitSpring.h"
#include "Model/VEQDynPhysical.h"
#include "Model/VEQDynWorld.h"
#include "Solvers/JointCoordinates/TreeStep.h"
#include "Solvers/VEQDynMSSimuIsland.h"

// Before a step

void Blows::TakeBackPushes(const VEQDynMSSimuIsland& island) {
    // Holds one time per mover. The first loop sets it for trees that touch something that is no
    // mover, and the longest touch counts.
    timesInTouch_.assign(movers_.size(), 0.0);
    justMet_.clear();
    const auto raise = [&](int mover, double time) { timesInTouch_[mover] = std::max(timesInTouch_[mover], time); };
    for (VEQDynCollision* contact : island.GetContacts()) {
        const int movers[] = {GetMover(GetBody(*contact, 0)), GetMover(GetBody(*contact, 1))};
        const int mover = std::max(movers[0], movers[1]);
        // What others lie on goes on with them.
        if (mover < 0 || !movers_[mover].tree || std::min(movers[0], movers[1]) >= 0) continue;
        const double time = contact->MeasureTimeInTouch();
        if (!(time > 0.0)) continue;
        raise(mover, time);
        justMet_.push_back(contact);
    }
    if (justMet_.empty()) return;
    // A tree's time applies to all its contacts: after touches of 0.002 and 0.005, the pushes of
    // 0.005 are taken back at both. Only times of trees are read here, so one raised for a loose
    // body does not spread to its other contacts.
    for (const VEQDynCollision* contact : island.GetContacts()) {
        const int movers[] = {GetMover(GetBody(*contact, 0)), GetMover(GetBody(*contact, 1))};
        double time = 0.0;
        for (const int mover : movers)
            time = std::max(time, mover >= 0 && movers_[mover].tree ? timesInTouch_[mover] : 0.0);
        if (!(time > 0.0)) continue;
        const Loads taken = GetLoads(*contact, -time * contact->lastingPush);
        for (const int side : {0, 1}) {
            TreeStep* tree = GetTree(GetBody(*contact, side));
            if (tree) {
                tree->Kick(GetBody(*contact, side)->link, taken[side]);
            } else if (movers[side] >= 0 && contact->lastingPush != VEQTYV3Vector()) {
                raise(movers[side], time);
            }
        }
    }
    for (std::size_t i = 0; i < movers_.size(); ++i) {
        auto& [tree, body, first, end] = movers_[i];
        if (tree) {
            tree->TakeKicks();
        } else if (timesInTouch_[i] > 0.0 && body.body->GetWorld()) {
            // What is clamped may be so light that the least error of these pushes would throw it.
            const VEQTYV3Vector fall = timesInTouch_[i] * body.body->GetWorld()->GetGravity();
            body.startVelocity.linear += fall;
            body.velocity.linear += fall;
        }
    }
    // This comes last, so that sliding is measured from the start velocities as corrected above.
    for (VEQDynCollision* contact : justMet_)
        contact->SetSliding(GetStartVelocity(*contact, 0) - GetStartVelocity(*contact, 1));
}

/// Of a body where it touches another one.
VEQTYV3Vector Blows::GetStartVelocity(const VEQDynCollision& contact, int side) const {
    const VEQDynPhysical* body = GetBody(contact, side);
    const int index = GetMover(body);
    // What is no mover counts as at rest.
    if (index < 0) return {};
    const Mover& mover = movers_[index];
    const VEQDynTwist velocity = mover.tree ? mover.tree->GetVelocity(body->link) : mover.body.startVelocity;
    return velocity.linear + Cross(velocity.angular, contact.GetMeetingPoint() - body->GetState().comPosition);
}

// Within a step

void Blows::SolveBlows(double h) {
    waysOn_.assign(acting_.size(), 0.0);
    hasBlows_ = false;
    if (impulses_.IsEmpty()) return;
    haveMeanSpeed_.clear();
    // There is one flag for each block of four coordinates. resize fills only what it appends, so
    // movers must stand in the order of their coordinates: ends at 8 and 12 give two flags of the
    // first mover and one of the second.
    for (const Mover& mover : movers_)
        haveMeanSpeed_.resize(mover.endCoordinate / 4, mover.HasMeanSpeed());
    blows_.Begin(haveMeanSpeed_.size());
    blowsOfRows_.clear();
    asked_.clear();
    for (std::size_t i = 0; i < acting_.size(); ++i)
        AskDrive(acting_[i], impulses_.GetDrives()[i]);
    for (std::size_t i = 0; i < touching_.size(); ++i)
        AskContact(touching_[i], impulses_.GetContacts()[i], impulses_.GetRebound(i));
    if (!hasBlows_) return;
    blows_.TakeAnswersOf(impulses_);
    blows_.Solve({1e-11, 20}, 0.0);
    LetBrakesTakeTime(h);
    auto blow = blowsOfRows_.begin();
    // Drives come before contacts, as they were asked. blowsOfRows_ has one pointer for each row,
    // into acting_ or touching_, so neither may be reallocated before this is done.
    for (const ModelArray<Impulses::Row>* rows : {&std::as_const(blows_).GetDrives(), &blows_.GetRows()}) {
        for (const Impulses::Row& row : *rows)
            **blow++ = row.impulse;
    }
}

double Blows::MeasureBlow(const Impulses::Run& run) const {
    if (!hasBlows_) return 0.0;
    Four change{};
    impulses_.VisitBlocks(run, [&](int index, const Four(&rows)[3]) { change += rows[0] * blows_.GetChange(index); });
    return Sum(change);
}

/// A brake that stops its joint within the step lets it go on until then. Pushing throughout the step, it takes the
/// joint as far if a share of its impulse comes at once: that by which it could do more. Motors bring others to their
/// speeds at once, and what rests is held at once.
void Blows::LetBrakesTakeTime(double h) {
    constexpr double slight = 1e-3;  // share of what a brake can do in the step
    constexpr double own = 0.1;      // of the speed that it takes: that with which its joint has come
    const bool haveMet = !impulses_.GetBlows().ofContacts.empty();
    std::vector<std::size_t> late;
    for (std::size_t i = 0; i < asked_.size(); ++i) {
        const Acting& acting = acting_[asked_[i]];
        Impulses::Row& row = blows_.GetDrives()[i];
        // The limits leave the rest of the impulse within what the drive can do, so left is how
        // much more it could push to that side. With a most of 10 and an impulse of 6 that all
        // comes at once, left is 4.
        const double size = std::abs(row.impulse), side = row.impulse > 0.0 ? 1.0 : -1.0,
                     left = side > 0.0 ? -row.lower : row.upper;
        // Its speed at the start must oppose the blow and exceed a tenth of what the blow takes:
        // for a blow of 3 and a response of 2, more than 0.6.
        const bool slowsDown =
            !acting.row.isToPlace && acting.row.bias == 0.0 && -side * acting.motion.start > own * size * row.response;
        if (!BoundedImpulses::TakesTime(impulses_.GetDrives()[asked_[i]]) || !(haveMet || slowsDown)) continue;
        if (!(size > slight * (left + size))) continue;
        // In the example, 4 / 10 of the blow stays. The brake would stop the joint after 0.6 of
        // the step, 0.3 v h further on; losing 0.4 v at once and the rest steadily leads just as
        // far.
        row.Fix(left / (left + size) * row.impulse);
        late.push_back(i);
    }
    if (late.empty()) return;
    // The other rows must answer anew to the brakes that are now fixed.
    blows_.Solve({1e-11, 20}, 0.0);
    // The speed that is left falls steadily to zero over the step, so its mean is half of it.
    for (const std::size_t i : late)
        waysOn_[asked_[i]] = 0.5 * h * blows_.MeasureSpeed(blows_.GetDrives()[i]);
}

void Blows::AskDrive(Acting& acting, const Impulses::Row& found) {
    constexpr double mostSoftness = 10.0;  // of the response, from which on next to nothing comes at once
    const auto add = [&]() -> Impulses::Row& {
        asked_.push_back(&acting - acting_.data());
        return blows_.AddDriveOf(impulses_, found.run, &haveMeanSpeed_);
    };
    acting.blow = 0.0;
    // The whole rebound comes at once, hence equal limits. hasBlows_ is set here because Ask sets
    // it only for a row with some speed to change.
    if (acting.rebound != 0.0 && found.impulse == acting.rebound) {
        Ask(add(), {0.0, 0.0, found.impulse, found.impulse}, acting.blow);
        hasBlows_ = true;
        return;
    }
    // A drive at its limit gets no blow. A soft one gets none either, unless it may come at once
    // and its softness is at most ten times the response: up to 5 for a response of 0.5.
    const bool isFree = found.impulse > found.lower && found.impulse < found.upper;
    const bool isSlow = found.softness > (acting.mayComeAtOnce ? mostSoftness * found.response : 0.0);
    if (!isFree || !(found.mass > 0.0) || isSlow) return;
    // Whose speed is to grow steadily begins with that of the last step.
    const double growth = acting.row.owner ? 2.0 * static_cast<const DriveOwner*>(acting.row.owner)->GetLag() : 0.0;
    // What remains after the blow has to stay within the drive's own limits: with 6 found between
    // -10 and 10, the blow may lie between -4 and 16.
    Ask(add(),
        {acting.motion.gain - growth, GetSoftnessAtOnce(found.softness, found.response), found.impulse - found.upper,
         found.impulse - found.lower},
        acting.blow);
}

void Blows::AskContact(Touching& touching, const Impulses::Contact& found, const Four* rebound) {
    constexpr double slips = 1.0 - 1e-6;
    const Four& impulse = found.impulse;
    std::ranges::fill(touching.blow, 0.0);
    if (impulse[0] == 0.0) return;
    for (int k = 0; rebound && k < 3; ++k)
        Ask(blows_.AddRowOf(impulses_, found.run, k, &haveMeanSpeed_), {0.0, 0.0, (*rebound)[k], (*rebound)[k]},
            touching.blow[k]);
    if (rebound) return;
    const double friction = found.law.friction * impulse[0];
    const bool sticks =
        !found.law.HasOwnFriction() && (std::hypot(impulse[1], impulse[2]) <= slips * friction || HasStopped(found));
    // The rest may not pull, nor exceed friction: with a normal impulse of 5, a coefficient of 0.4
    // and 1 found along an axis, the blow there lies between -1 and 3. The friction is that of the
    // whole normal impulse, not of what the blow leaves.
    const double least[] = {-HUGE_VAL, impulse[1] - friction, impulse[2] - friction},
                 most[] = {impulse[0], impulse[1] + friction, impulse[2] + friction};
    // A contact with a law of its own gets no normal row, and one that slides gets no rows of
    // friction.
    for (int k = touching.law ? 1 : 0; k < (sticks ? 3 : 1); ++k)
        Ask(blows_.AddRowOf(impulses_, found.run, k, &haveMeanSpeed_),
            {touching.motions[k].gain, 0.0, least[k], most[k]}, touching.blow[k]);
}

// Turns the row's speed into the change that the blow has to bring: 3 with a gain of 1 becomes -4.
// A row without response gets zero limits but keeps its place, so that rows and blowsOfRows_ stay
// in step.
void Blows::Ask(Impulses::Row& row, const AtOnce& wanted, double& blow) {
    const bool answers = row.response > 0.0;
    row.speed = answers ? -(row.speed + wanted.gain) : 0.0;
    row.softness = wanted.softness;
    row.lower = answers ? wanted.least : 0.0;
    row.upper = answers ? wanted.most : 0.0;
    hasBlows_ |= row.speed != 0.0;
    blowsOfRows_.push_back(&blow);
}

/// Whether friction has ended the sliding, although it may have taken all there is: where joints hold the bodies
/// besides, several answers do.
bool Blows::HasStopped(const Impulses::Contact& contact) const {
    constexpr double little = 0.1;  // far more than what the sweeps leave
    const double changes[] = {impulses_.MeasureChange(contact.run, 1), impulses_.MeasureChange(contact.run, 2)};
    // A sliding of 2 changed by -1.9 leaves 0.1, less than 0.19, and has stopped; changed by -1.5
    // it leaves 0.5 and goes on. Without any sliding or change, this is true as well.
    return std::hypot(contact.speed[1] + changes[0], contact.speed[2] + changes[1]) <=
           little * std::hypot(changes[0], changes[1]);
}

// Between two steps

void Blows::Rebound(const VEQDynMSSimuIsland& island, const std::vector<TreeStep*>& trees, double leastSpeed,
                    double h) {
    GatherMovers(island, trees, 0.0);
    Begin(GetNbCoordinates() / 4);
    for (VEQDynJoint* joint : island.GetJoints()) {
        if (joint->GetConstraintKind() == VEQDynConstraint::eJointKind) AddStops(*joint);
    }
    for (VEQDynCollision* contact : island.GetContacts()) {
        if (!FindContactForceLaw(*contact)) AddBlow(*contact, leastSpeed);
    }
    constexpr double exact = 1e-11;
    if (!impulses_.IsEmpty()) impulses_.Solve({exact, 100});
    // The impulse is handed on as the steady force that would give it within h, so h must not be
    // zero. B gets the opposite of A.
    for (std::size_t i = 0; i < touching_.size(); ++i) {
        VEQDynCollision& contact = *touching_[i].contact;
        const VEQTYV3Vector onA = contact.ComputePush(1.0 / h * impulses_.GetContacts()[i].impulse);
        contact.SetReactionForces(onA, -onA);
    }
    // Velocities are written back even if there was nothing to solve. Resetting moverIndex ends
    // the tree's membership in this gathering.
    for (const Mover& mover : movers_) {
        const double* change = impulses_.GetChanges(mover.firstCoordinate);
        if (mover.tree) {
            mover.tree->EndBlow(change);
            mover.tree->moverIndex = -1;
        } else {
            const VEQDynTwist velocity = mover.body.velocity + mover.body.ToTwist(change);
            mover.body.body->SetVelocity(velocity.linear, velocity.angular);
        }
    }
}

/// A blow goes through motors, friction and springs, but not through stops.
void Blows::AddStops(VEQDynJoint& joint) {
    constexpr double arrived = 1e-6;
    for (const auto& part : joint.GetElementaryJoints())
        AddStops(*part);
    VEQDynConstraintRow rows[2 * VEQDynJoint::maxRows] = {};
    const int nbRows = joint.BuildRows(0.0, rows);
    for (int i = 0; i < nbRows; ++i) {
        // Rows that hold are needed only where the tree does not hold the joint already. Each
        // elementary part goes by its own flag.
        const bool isHeld = !joint.isHeldByTree && rows[i].role == VEQDynConstraintRow::Role::eHolds;
        // A stop counts once it is reached to within 1e-6: a product of -0.01 leaves it out, while
        // -1e-7 or anything positive takes it in.
        const bool isStop = rows[i].IsHardStop() && rows[i].side * rows[i].room > -arrived;
        if (!isHeld && !isStop) continue;
        Impulses::Row& row = AddDrive(rows[i], joint, 1.0);
        // What runs into the stop at the same moment is about to rebound from it.
        if (isStop && row.speed * rows[i].side < 0.0) row.speed = 0.0;
    }
}

void Blows::AddBlow(VEQDynCollision& contact, double leastSpeed) {
    const double rebound = contact.ComputeReboundSpeed(leastSpeed);
    // AddTouch runs as an argument of this call, once per contact, which keeps touching_ and the
    // contacts of impulses_ at equal indices for Rebound.
    impulses_.AddContact(AddTouch(contact), contact.ComputeFrictionCoefficient(),
                         {.drive = rebound, .partingSpeed = rebound});
}
