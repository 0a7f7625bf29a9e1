#include <algorithm>
#include <cmath>

#include "Model/VEQDynWorld.h"
#include "Solvers/Mechanisms/ActingRows.h"

// What an arm throws flies off with the speed that the arm has where an end stop holds it.

/// Whether one of two bodies hangs on no joint: only that flies off.
static bool IsWithLooseBody(const VEQDynCollision& contact) {
    const auto isLoose = [](const VEQDynCollidable& one) {
        const VEQDynPhysical& body = *one.AsPhysical();
        return !body.IsFixed() && body.constraints.empty() && !body.tree;
    };
    return isLoose(*contact.GetCollidableA()) || isLoose(*contact.GetCollidableB());
}

double ActingRows::FindEndOfThrow(double h) {
    constexpr double soonest = 1e-6, nearly = 0.99;  // shares of the step
    if (touching_.empty() || !GoOnPastStops()) return HUGE_VAL;
    double time = h;
    for (std::size_t i = 0; i < acting_.size(); ++i) {
        const VEQDynConstraintRow& row = acting_[i].row;
        if (!IsStoppedInStep(i)) continue;
        const double reached = row.room / (goingOn_.MeasureSpeed(goingOn_.GetDrives()[i]) - row.bias);
        if (reached > soonest * h) time = std::min(time, reached);  // others never come to it once nothing holds them
    }
    if (!(time < nearly * h)) return HUGE_VAL;
    for (std::size_t i = 0; i < touching_.size(); ++i) {
        const VEQDynCollision& contact = *touching_[i].contact;
        if (IsWithLooseBody(contact) && MeasureSpeedMissed(i) > (1.0 - time / h) * MeasureFall(contact, h)) return time;
    }
    return HUGE_VAL;
}

/// Whether a row is an end stop that holds its joint, which was not there yet when the step began: it lets that go on
/// for more than a small share of the way that it would have gone.
bool ActingRows::IsStoppedInStep(std::size_t row) const {
    constexpr double slight = 0.01;
    const VEQDynConstraintRow& asked = acting_[row].row;
    const Impulses::Row& found = impulses_.GetDrives()[row];
    return asked.IsHardStop() && asked.restitution == 0.0 && found.impulse != 0.0 &&
           asked.side * asked.bias > slight * std::abs(found.impulse) * found.response;
}

/// Finds what would be different if no such stop held: motors go on within their bounds. False: there is none.
bool ActingRows::GoOnPastStops() {
    bool isAnyStopped = false;
    for (std::size_t i = 0; i < acting_.size(); ++i)
        isAnyStopped |= IsStoppedInStep(i);
    if (!isAnyStopped) return false;
    goingOn_.Begin(impulses_.GetNbBlocks());
    for (std::size_t i = 0; i < acting_.size(); ++i) {
        const Impulses::Row& drive = impulses_.GetDrives()[i];
        Impulses::Row& row = goingOn_.AddDriveOf(impulses_, drive.run);
        row.Act(drive);
        row.speed = impulses_.MeasureRest(drive);
        row.lower -= drive.impulse;
        row.upper -= drive.impulse;
        if (IsStoppedInStep(i)) row.Fix(-drive.impulse);
    }
    goingOn_.Solve();
    return true;
}

/// By how much faster the bodies of a contact would be pushed apart then.
double ActingRows::MeasureSpeedMissed(std::size_t contact) const {
    const Impulses::Contact& found = impulses_.GetContacts()[contact];
    double parting = impulses_.MeasureNormalSpeed(found);
    impulses_.VisitBlocks(found.run, [&](std::size_t index, const Four(&rows)[3]) {
        if (index < goingOn_.GetNbBlocks()) parting += Sum(rows[0] * goingOn_.GetChange(index));
    });
    return -parting;
}

/// Speed that weight gives a body in a step: what is thrown more slowly does not fly.
double ActingRows::MeasureFall(const VEQDynCollision& contact, double h) {
    const VEQDynWorld* world = contact.GetCollidableA()->AsPhysical()->GetWorld();
    return world ? h * world->GetGravity().Norm() : 0.0;
}
