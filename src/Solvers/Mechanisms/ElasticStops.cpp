#include <algorithm>
#include <cmath>
#include <ranges>

#include "Solvers/Mechanisms/ActingRows.h"
#include "Solvers/Mechanisms/EnergyBalance.h"

// Elastic end stops throw joints back one after the other, each with the speed at which it is met by then, until
// nothing gets to them any more (B. Smith, D. Kaufman, E. Vouga, R. Tamstorf and E. Grinspun, Reflections on
// simultaneous impact, 2012). So all together they give back what they have taken, and no more.

void ActingRows::ReboundFromStops(double h, bool mayDivide) {
    constexpr int mostBlows = 100;
    constexpr double rounding = 1e-10;
    if (std::ranges::none_of(acting_, &Acting::IsElasticStop)) return;
    DriveAlone();
    approaches_.resize(acting_.size());
    for (std::size_t i = 0; i < acting_.size(); ++i) {
        const auto& [start, end, ofMeanSpeed, alone] = acting_[i].motion;
        const Impulses::Row& row = rebounds_.GetDrives()[i];
        // Who goes by his speed at the end of a step has it in the middle of his way.
        const double now = start + 0.5 * (end - start - ofMeanSpeed);
        // What loops do not let move is not thrown, either. A light link may carry a heavy chain, though.
        const bool rests = row.response < rounding * alone;
        approaches_[i] = {now,
                          now,
                          end - start + rebounds_.MeasureChange(row.run),
                          row.impulse,
                          std::max(-acting_[i].row.side * acting_[i].row.room, 0.0),
                          rests};
    }
    double left = h;
    for (int i = 0; i < mostBlows; ++i) {
        const int next = FindNextBlow(left);
        if (next < 0) break;
        ThrowBack(next);
    }
    for (std::size_t i = 0; i < acting_.size(); ++i) {
        Acting& acting = acting_[i];
        if (!Throws(i)) continue;
        const int side = acting.row.side;
        Impulses::Row& drive = impulses_.GetDrives()[i];
        acting.rebound = rebounds_.GetDrives()[i].impulse;
        if (acting.rebound != 0.0) (side > 0 ? drive.lower : drive.upper) = drive.impulse = acting.rebound;
        const double arrival = -side * (approaches_[i].speed + approaches_[i].gain), most = side * acting.row.bias;
        const bool flies = -side * acting.row.restitution * approaches_[i].speed > -side * approaches_[i].gain;
        acting.passesStop = mayDivide && flies && arrival > most;
        // The stop still holds what something else throws there: that would be much faster.
        if (acting.passesStop) drive.speed += side * (2.0 * arrival - most);
    }
}

void ActingRows::TellRebounds(EnergyBalance& balance) const {
    if (std::ranges::none_of(acting_, [](const Acting& acting) { return acting.rebound != 0.0; })) return;
    double passing = 0.0;
    for (std::size_t i = 0; i < acting_.size(); ++i) {
        const double arrival = approaches_[i].speed + approaches_[i].gain;
        if (acting_[i].passesStop) passing += 0.5 * arrival * arrival / impulses_.GetDrives()[i].response;
    }
    balance.NoteRebound(passing);
}

void ActingRows::DriveAlone() {
    rebounds_.Begin(impulses_.GetNbBlocks());
    bool areAny = false;
    for (std::size_t i = 0; i < acting_.size(); ++i) {
        const Impulses::Row& drive = impulses_.GetDrives()[i];
        Impulses::Row& row = rebounds_.AddDriveOf(impulses_, drive.run);
        row.Act(drive);
        if (acting_[i].IsElasticStop()) row.Fix(0.0);
        areAny |= !acting_[i].row.IsStop();
    }
    if (areAny) rebounds_.Solve();
}

double ActingRows::MeasurePush(const VEQDynCollision& contact) {
    const Loads loads = GetLoads(contact, contact.GetContactInfo().normal);
    Motion unused;
    Respond(contact, {&loads, 1}, &unused);
    double parting = 0.0;
    for (const ImpulseBlock& block : response_)
        parting += Sum(block.rows[0] * rebounds_.GetChange(block.index / 4));
    return std::max(-parting, 0.0);
}

/// Mean speed towards a stop.
double ActingRows::GetArrival(std::size_t stop) const {
    return -acting_[stop].row.side * (approaches_[stop].speed + 0.5 * approaches_[stop].gain);
}

/// Number of the elastic stop to which something gets first in the time that is left; −1: nothing does.
int ActingRows::FindNextBlow(double& left) {
    const double atOnce = 1e-9 * left;
    int next = -1;
    double soonest = left, hardest = 0.0;
    for (std::size_t i = 0; i < acting_.size(); ++i) {
        const double arrival = GetArrival(i);
        if (!Throws(i) || !(approaches_[i].room < left * arrival)) continue;
        const double time = approaches_[i].room / arrival, response = impulses_.GetDrives()[i].response;
        const double energy = response > 0.0 ? arrival * arrival / response : 0.0;
        if (time > soonest + atOnce || (time > soonest - atOnce && energy < hardest)) continue;
        soonest = time;
        hardest = energy;
        next = static_cast<int>(i);
    }
    if (next < 0) return next;
    for (std::size_t i = 0; i < acting_.size(); ++i)
        approaches_[i].room = std::max(approaches_[i].room - soonest * GetArrival(i), 0.0);
    left -= soonest;
    return next;
}

void ActingRows::ThrowBack(std::size_t stop) {
    SolveRebounds(stop);
    if (!IsBackAtOnce(stop)) return;
    approaches_[stop].rests = true;
    SolveRebounds(acting_.size());
}

/// Lets an elastic stop throw back what has got to it. All other drives hold their joints meanwhile, as far as they can
/// besides what they do anyway.
void ActingRows::SolveRebounds(std::size_t stop) {
    ModelArray<Impulses::Row>& rows = rebounds_.GetDrives();
    for (std::size_t i = 0; i < rows.size(); ++i) {
        const VEQDynConstraintRow& asked = acting_[i].row;
        const Approach& approach = approaches_[i];
        const double former = rows[i].impulse;
        if (i != stop && Throws(i)) {
            rows[i].Fix(former);
            continue;
        }
        rows[i].Act(impulses_.GetDrives()[i]);
        if (i == stop) {
            rows[i].speed = approach.start + asked.restitution * approach.speed;
            (asked.side > 0 ? rows[i].lower : rows[i].upper) = former;
        } else if (asked.IsHardStop()) {
            rows[i].speed = approach.start + asked.bias;
        } else if (stop < rows.size() && impulses_.AreAlong(impulses_.GetDrives()[i], impulses_.GetDrives()[stop])) {
            rows[i].Fix(0.0);  // it only brings the joint back afterwards
        } else {
            rows[i].speed = 0.0;
            rows[i].lower -= approach.push;
            rows[i].upper -= approach.push;
        }
    }
    rebounds_.Solve();
    for (std::size_t i = 0; i < rows.size(); ++i)
        approaches_[i].speed = approaches_[i].start + rebounds_.MeasureChange(rows[i].run);
}

/// Whether what lasts drives a joint back to its stop before the step is over: then it comes to rest there.
bool ActingRows::IsBackAtOnce(std::size_t stop) {
    ModelArray<Impulses::Row>& rows = rebounds_.GetDrives();
    for (std::size_t i = 0; i < rows.size(); ++i) {
        const double former = rows[i].impulse;
        if (!Throws(i)) rows[i].Act(impulses_.GetDrives()[i]);
        if (Throws(i)) rows[i].Fix(former);
    }
    rebounds_.Solve();
    const double end = acting_[stop].motion.end + rebounds_.MeasureChange(rows[stop].run);
    return acting_[stop].row.side * end <= 0.0;
}
