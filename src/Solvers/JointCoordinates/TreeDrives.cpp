/*
 * Turns rows of joints into drives along single coordinates, which an integrator can follow within
 * a step, and corrects afterwards how far motors have got. `Begin` has to come first, as it sets
 * the step length and empties the lists. `Follow` and `KeepPace` then add paces, which are ranges
 * in one shared array of terms. `LetWeakOnesGo` drops followed paces by the number of their drive,
 * and `ReturnToPace` moves the positions by what is left of the others. Holds are kept apart from
 * this, as raw forces that `Hold` turns into rows when it needs them.
 */
#include "Solvers/JointCoordinates/TreeDrives.h"

#include <algorithm>
#include <cmath>

#include "Joint/Controllers/DriveOwner.h"
#include "Joint/VEQDynJoint.h"
#include "Numerics/NumberLists.h"
#include "Numerics/Trees/LoopRows.h"
#include "Solvers/BodyValues.h"
#include "Solvers/JointCoordinates/VEQDynRRTree.h"

namespace {

/// Of directions, and of factors and ways that are about one.
constexpr double rounding = 1e-9;

// A quaternion has four positions for three velocities, so no sum of its positions gives a turn.
// Elsewhere only a factor of one, either way, will do: −0.9999999999 passes, 0.5 does not.
bool IsPlain(const CoordinateRun& run, double factor) {
    return !run.isQuaternion && std::abs(std::abs(factor) - 1.0) <= rounding;
}

}  // namespace

TreeDrives::TreeDrives(VEQDynRRTree& tree)
    : tree_(tree), equations_(tree.GetEquations()), dynamics_(tree.GetDynamics()) {}

void TreeDrives::Begin(double h, double timeLeft) {
    step_ = h;
    timeLeft_ = timeLeft;
    followed_.clear();
    paces_.clear();
    paceTerms_.clear();
    ForgetHolds();
}

// `held_` has one block of n numbers for each hold, so `changes` must have as many entries as the
// forces had that were noted. With n = 3 and six numbers the loop runs for first = 0 and 3.
void TreeDrives::Hold(std::vector<double>& changes) {
    if (held_.empty()) return;
    constexpr double leastNews = 1e-18;
    const std::size_t n = changes.size();
    LoopRows rows;
    rows.Clear(static_cast<int>(n));
    for (std::size_t first = 0; first < held_.size(); first += n) {
        // A copy, as the response overwrites it and `held_` has to stay as it was noted, for
        // `GetHolds`.
        forces_.assign(held_.begin() + first, held_.begin() + first + n);
        dynamics_.ComputeResponse(forces_);
        rows.Add(forces_);
    }
    rows.Choose(leastNews);
    rows.Hold(changes.data());
}

/// Lists what a row moves along. False: that is more than a sum of coordinates.
bool TreeDrives::FindTerms(std::span<const double> forces, Terms& terms) const {
    // Appends to what is there already, as `KeepPace` relies on. It goes on after a factor that
    // does not fit, because `Linearize` needs all terms even where they are no plain sum.
    bool isSum = true;
    for (const CoordinateRun& run : *tree_.GetState().layout) {
        for (int i = 0; i < run.count; ++i) {
            const std::size_t velocity = run.velocity + i;
            const double factor = forces[velocity];
            if (std::abs(factor) <= rounding) continue;
            const bool isPlain = IsPlain(run, factor);
            isSum &= isPlain;
            terms.push_back(
                {static_cast<std::size_t>(run.position + i), velocity, isPlain ? std::copysign(1.0, factor) : factor});
        }
    }
    return isSum;
}

bool TreeDrives::IsSum(const std::vector<double>& forces, const CoordinateLayout& layout) {
    return std::ranges::all_of(layout, [&](const CoordinateRun& run) {
        return std::all_of(forces.begin() + run.velocity, forces.begin() + run.velocity + run.count,
                           [&](double factor) { return std::abs(factor) <= rounding || IsPlain(run, factor); });
    });
}

// Leaves the load of the row in `forces_`, where `Follow` takes it up for the response.
FollowedDrives::Drive TreeDrives::Linearize(VEQDynJoint& joint, int number, const VEQDynConstraintRow& row,
                                            bool* isSum) {
    FollowedDrives::Drive drive{};
    forces_.assign(tree_.GetState().velocities.size(), 0.0);
    tree_.AddLoads(joint, {GetLoad(row, 0), GetLoad(row, 1)}, forces_);
    const bool isExact = FindTerms(forces_, drive.terms);
    if (isSum) *isSum = isExact;
    drive.joint = &joint;
    drive.row = number;
    drive.owner = row.owner;
    drive.isOfFormula = row.isOfFormula;
    drive.role = row.role;
    drive.side = row.side;
    // Places for stops and springs, speeds for the rest: a place of 0.3 with a room of 0.05 gives
    // 0.35, a bias of −2 gives a speed of 2.
    drive.target = drive.IsStop() || drive.IsSpring() ? drive.GetPlace(tree_.GetState()) + row.room : -row.bias;
    drive.restitution = row.restitution;
    drive.stiffness = row.stiffness;
    drive.damping = row.damping;
    drive.lower = row.GetLeastForce();
    drive.upper = row.GetMostForce();
    return drive;
}

// On false nothing has been added to the lists, but an owner may have been told the response by
// then.
bool TreeDrives::Follow(VEQDynJoint& joint, int number, const VEQDynConstraintRow& row) {
    if (row.isForStep || row.role == VEQDynConstraintRow::Role::eHolds) return false;
    // Along a curve or a surface the row soon points elsewhere.
    if (joint.GetFreedom().IsGuided()) return false;
    for (const VEQDynPhysical* body : {&joint.GetBodyA(), &joint.GetBodyB()}) {
        if (!body->IsFixed() && body->tree != &tree_) return false;
    }
    bool isSum = false;
    FollowedDrives::Drive drive = Linearize(joint, number, row, &isSum);
    if (row.owner || row.isToPlace) {
        response_ = forces_;
        dynamics_.ComputeResponse(response_);
        const double response = SquareNorm(response_);
        if (row.owner) row.owner->NoteResponse(response);
        // Such a row needs an owner, who chooses the speed. Once the room is within rounding the
        // target is zero, so that the motor stays.
        if (row.isToPlace) {
            const double speed = static_cast<DriveOwner*>(row.owner)->ChooseSpeed(row, response, timeLeft_);
            drive.target = std::abs(row.room) > rounding ? speed : 0.0;
        }
    }
    // Along a coordinate the row stays as it is wherever the mechanism goes; along several only in a plane.
    const double* onB = row.jacobian + 6;
    const bool isTurn = onB[0] == 0.0 && onB[1] == 0.0 && onB[2] == 0.0;
    const bool isSteady = drive.terms.size() == 1 || (isTurn && TurnsAbout({onB[3], onB[4], onB[5]}));
    if (!isSum || drive.terms.empty() || !isSteady) return false;
    const double lag = row.owner ? static_cast<const DriveOwner*>(row.owner)->GetLag() : 0.0;
    // A speed that grows at this rate and ends at the target is on average `lag` below it. With a
    // step of 0.01, a lag of 0.5 and a target of 3 it grows by 100 per unit of time, and the way
    // is 0.01 · 2.5 = 0.025.
    if (lag != 0.0) drive.growth = 2.0 * lag / step_;
    drive.end = tree_.GetState().time + step_;
    if (lag != 0.0 || (row.isToPlace && drive.target != 0.0)) {  // others go on as they do
        // The pace is made before its terms and its drive are appended, so that both sizes are the
        // indices that these are about to get.
        paces_.push_back({paceTerms_.size(), paceTerms_.size() + drive.terms.size(), step_ * (drive.target - lag),
                          static_cast<int>(followed_.size())});
        paceTerms_.insert(paceTerms_.end(), drive.terms.begin(), drive.terms.end());
    }
    followed_.push_back(drive);
    return true;
}

/// Whether everything in the mechanism that turns does so about one direction.
bool TreeDrives::TurnsAbout(const VEQTYV3Vector& direction) const {
    // The tolerance below is absolute, so the direction has to be of length one. Axes that do not
    // turn give a product of zero and pass, as do those that point the opposite way.
    if (std::abs(direction.SquareNorm() - 1.0) > rounding) return false;
    return std::ranges::all_of(equations_.GetLinks(), [&](const TreeEquations::Link& link) {
        return std::ranges::all_of(link.motion.axes, [&](const SpatialPtr& axis) {
            const VEQTYV3Vector turn = link.inWorld->GetCurrentResult() * axis->GetCurrentResult().GetW();
            return Cross(turn, direction).SquareNorm() <= rounding * rounding;
        });
    });
}

void TreeDrives::KeepPace(const VEQDynConstraintRow& motor, std::span<const double> forces, double wayOn) {
    const std::size_t first = paceTerms_.size();
    if (FindTerms(forces, paceTerms_) && paceTerms_.size() > first) {
        const double lag = motor.owner ? static_cast<const DriveOwner*>(motor.owner)->GetLag() : 0.0;
        paces_.push_back({first, paceTerms_.size(), wayOn - step_ * (motor.bias + lag)});
    } else {
        paceTerms_.resize(first);
    }
}

// `drives` must be in the order of `followed_`. The terms of erased paces stay, since the other
// paces hold indices into the same array.
void TreeDrives::LetWeakOnesGo(const std::vector<Drive>& drives) {
    std::erase_if(paces_, [&](const Pace& pace) {
        return pace.followed >= 0 && drives[pace.followed].manner != FollowedDrives::Drive::eHolds;
    });
}

/// The force of a motor is constant in a step, so that the speed is only right at its ends. Returns how far it still
/// has to go.
double TreeDrives::MeasureRest(const Pace& pace, const VEQDynRRDataForIntegrator& state) const {
    // For factors 1 and −1, a way of 0.02 and coordinates that have moved by 0.015 and −0.003, the
    // sum is 0.018 and 0.002 is left.
    double rest = pace.way;
    for (std::size_t i = pace.firstTerm; i < pace.endTerm; ++i) {
        const FollowedDrives::Drive::Term& term = paceTerms_[i];
        rest -= term.factor * (state.positions[term.position] - tree_.GetBeginning().state.positions[term.position]);
    }
    return rest;
}

/// Without loops each motor has a coordinate of its own. Elsewhere they go by the smallest displacements, one after the
/// other, until all are right.
void TreeDrives::ReturnToPace(VEQDynRRDataForIntegrator& state) {
    if (paces_.empty()) return;
    if (equations_.GetRows().empty()) {
        for (const Pace& pace : paces_) {
            const FollowedDrives::Drive::Term& term = paceTerms_[pace.firstTerm];
            if (pace.endTerm == pace.firstTerm + 1)
                state.positions[term.position] += term.factor * MeasureRest(pace, state);
        }
        return;
    }
    constexpr int maxRounds = 10;
    constexpr double exact = 1e-12;
    // Set once: the responses remain those of this place while `state` moves on. Each correction
    // may also disturb the other motors, hence the rounds.
    dynamics_.SetState(state);
    double largest = HUGE_VAL;
    for (int round = 0; round < maxRounds && largest > exact; ++round) {
        largest = 0.0;
        for (const Pace& pace : paces_) {
            forces_.assign(state.velocities.size(), 0.0);
            for (std::size_t i = pace.firstTerm; i < pace.endTerm; ++i)
                forces_[paceTerms_[i].velocity] = paceTerms_[i].factor;
            dynamics_.ComputeResponse(forces_);
            const double response = SquareNorm(forces_);
            if (!(response > 0.0)) continue;  // in a dead centre nothing moves it
            const double rest = MeasureRest(pace, state);
            // Only after the norm has been taken, as this overwrites the response with rates. With
            // a response of 4 and a rest of 0.002 the state moves along them for 0.0005.
            dynamics_.GetTree().FindRates(forces_.data());
            state.Move(rest / response, forces_);
            largest = std::max(largest, std::abs(rest));
        }
    }
}
