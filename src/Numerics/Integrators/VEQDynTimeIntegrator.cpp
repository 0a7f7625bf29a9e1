#include "Numerics/Integrators/VEQDynTimeIntegrator.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <functional>
#include <numeric>
#include <utility>

#include "Numerics/NumberLists.h"

namespace {

/// Radians that a mechanism may turn by in a step of a method before its errors show.
double GetFarthestTurn(TYVDynIntegratorType type) {
    switch (type) {
        case TYVDyn_MidPoint:
        case TYVDyn_Verlet:
        case TYVDyn_Newmark:
        case TYVDyn_BDF2Gear:
            return 0.05;
        case TYVDyn_RK4:
            return 0.2;
        default:  // they divide the step by themselves, or brake what is too fast for it
            return HUGE_VAL;
    }
}

/// Radians of a vibration in a step. Explicit methods diverge from twice as many on, and what is found of a vibration
/// is rather too slow.
constexpr double fastest = 1.0;

/// Of a change of speed, for who looks ahead: impulses are found to the same share.
constexpr double exactAhead = 1e-4;

/// Share by which a step lets a vibration grow that nothing damps; the step is so many radians of it.
double GetGrowth(TYVDynIntegratorType type, double turn) {
    return type == TYVDyn_MidPoint ? std::pow(turn, 4) / 8.0 : 0.0;
}

}  // namespace

const VEQDynTimeIntegrator::Tableau VEQDynTimeIntegrator::midpoint = {2, {{}, {0.5}}, {0.0, 1.0}, {}};
/// W. Kutta, 1901; compared with the midpoint method.
const VEQDynTimeIntegrator::Tableau VEQDynTimeIntegrator::kutta3 = {
    3, {{}, {0.5}, {-1.0, 2.0}}, {1.0 / 6, 2.0 / 3, 1.0 / 6}, {1.0 / 6, -1.0 / 3, 1.0 / 6}};
const VEQDynTimeIntegrator::Tableau VEQDynTimeIntegrator::rungeKutta4 = {
    4, {{}, {0.5}, {0.0, 0.5}, {0.0, 0.0, 1.0}}, {1.0 / 6, 1.0 / 3, 1.0 / 3, 1.0 / 6}, {}};
/// Dormand and Prince, A family of embedded Runge-Kutta formulae, 1980.
const VEQDynTimeIntegrator::Tableau VEQDynTimeIntegrator::dormandPrince = {
    7,
    {{},
     {1.0 / 5},
     {3.0 / 40, 9.0 / 40},
     {44.0 / 45, -56.0 / 15, 32.0 / 9},
     {19372.0 / 6561, -25360.0 / 2187, 64448.0 / 6561, -212.0 / 729},
     {9017.0 / 3168, -355.0 / 33, 46732.0 / 5247, 49.0 / 176, -5103.0 / 18656},
     {35.0 / 384, 0.0, 500.0 / 1113, 125.0 / 192, -2187.0 / 6784, 11.0 / 84}},
    {35.0 / 384, 0.0, 500.0 / 1113, 125.0 / 192, -2187.0 / 6784, 11.0 / 84, 0.0},
    {71.0 / 57600, 0.0, -71.0 / 16695, 71.0 / 1920, -17253.0 / 339200, 22.0 / 525, -1.0 / 40}};

/// A fast link or a blow takes some hundred parts to get past, in a large mechanism as well. Who could not go on in the
/// last step hardly can in this one, and gets no more than that; now and then he does, and ever more rarely, because
/// something may have changed that leaves him a long way to go.
void VEQDynTimeIntegrator::BeginStep(int nbFunctions, bool isAnother) {
    nbPartsBefore_ = isAnother ? 0 : nbPartsBefore_ + nbParts_;
    nbParts_ = 0;
    if (isAnother) {
        nbFormerFailures_ = memory_.nbFailures;
        nbFormerLongSteps_ = memory_.nbLongSteps;
    }
    const auto nbFailures = static_cast<unsigned>(memory_.nbFailures);
    const bool isHopeful = nbFailures == 0 || (isAnother && nbFailures >= 8 && std::has_single_bit(nbFailures));
    mostParts_ = isHopeful ? std::clamp(mostWork / std::max(nbFunctions, 1), fewestParts, usualParts) : fewestParts;
    mostPartsOfStep_ = nbLooks * mostParts_;
    nbPartsLeft_ = std::max(mostPartsOfStep_ - nbPartsBefore_, fewestParts);
}

bool VEQDynTimeIntegrator::Integrate(TYVDynIntegratorType type, double h, const Accelerations& accelerationsOf,
                                     State& state) {
    const bool hasArrived = Step(type, h, accelerationsOf, state, false);
    memory_.nbFailures = hasArrived ? 0 : nbFormerFailures_ + 1;
    memory_.nbLongSteps = nbParts_ > costlyParts ? nbFormerLongSteps_ + 1 : 0;
    memory_.hasFormer = hasArrived && type == TYVDyn_BDF2Gear;
    if (memory_.hasFormer) memory_.former = initial_;
    return hasArrived;
}

bool VEQDynTimeIntegrator::Step(TYVDynIntegratorType type, double h, const Accelerations& accelerationsOf, State& state,
                                bool isAhead) {
    if (isStuck_) return false;
    const double end = state.time + h;
    bool isDone = true;
    initial_ = state;
    switch (type) {
        case TYVDyn_MidPoint:
            RunStages(midpoint, h, accelerationsOf, state);
            break;
        case TYVDyn_RK4:
            RunStages(rungeKutta4, h, accelerationsOf, state);
            isDone = MeasureRoughness() <= fastest;
            break;
        case TYVDyn_Verlet:
            StepVerlet(h, accelerationsOf, state);
            break;
        case TYVDyn_Newmark:
            isDone = StepNewmark(h, accelerationsOf, state);
            break;
        case TYVDyn_ImplicitEuler:
            isDone = Settle(h, h, 0.0, accelerationsOf, initial_, state);
            break;
        case TYVDyn_BDF2Gear:
            isDone = StepBackwardDifferences(h, accelerationsOf, state);
            break;
        default:
            isDone = false;
    }
    if (!isDone || initial_.MeasureTurn(h, state) > GetFarthestTurn(type)) {
        state = initial_;
        const bool isTried = mayBeSimple && type == TYVDyn_DOPRI45;
        isStuck_ = !(isTried && StepAtOnce(h, accelerationsOf, state, isAhead)) &&
                   !StepWithErrorControl(h, accelerationsOf, state, isTried);
    }
    if (isStuck_) {
        state = initial_;
        return false;
    }
    state.time = end;
    return true;
}

// How rough a step may be

const VEQDynTimeIntegrator::Values& VEQDynTimeIntegrator::Subtract(const Values& to, const Values& from) {
    difference_.resize(to.size());
    std::ranges::transform(to, from, difference_.begin(), std::minus());
    return difference_;
}

/// How many radians of the vibration that moves now the step of the method with four stages was. With ω its frequency,
/// the accelerations of the second and the third stage differ by (h ω / 2)² times that of the first one.
double VEQDynTimeIntegrator::MeasureRoughness() {
    const double difference = initial_.FindFastest(Subtract(stageAccelerations_[2], stageAccelerations_[1]));
    return difference > 0.0 ? 2.0 * std::sqrt(difference / initial_.FindFastest(stageAccelerations_[0])) : 0.0;
}

/// How fast accelerations answer a displacement (0) or a change of velocity (1): the largest eigenvalue, by one more
/// round of the power method.
double VEQDynTimeIntegrator::MeasureStiffness(int kind, const Accelerations& accelerationsOf, const State& state) {
    constexpr double small = 1e-6;
    constexpr double rounding = 1e-9;  // such a change has no direction worth following
    Values& probe = memory_.probes[kind];
    stage_ = state;
    kind == 0 ? stage_.Move(small, probe) : stage_.AddVelocities(small, probe);
    accelerationsOf(stage_, formerA_);
    const double change = state.FindFastest(Subtract(formerA_, a_));
    if (!std::isfinite(change)) {
        probe.clear();  // begin anew next time
        return 0.0;
    }
    for (std::size_t i = 0; change > rounding * state.FindFastest(a_) && i < probe.size(); ++i)
        probe[i] = difference_[i] / change;
    return change / small;
}

void VEQDynTimeIntegrator::BeginTrial() {
    isStuck_ = false;
    firstPart_ = HUGE_VAL;
}

bool VEQDynTimeIntegrator::IsTooFastFor(TYVDynIntegratorType type, double h, const Accelerations& accelerationsOf,
                                        const State& state) {
    constexpr int interval = 8, nbFirstRounds = 6;
    if (type == TYVDyn_DOPRI45 || type == TYVDyn_DASSL || state.velocities.empty()) return false;
    std::array<Values, 2>& probes = memory_.probes;
    const bool isFirst =
        std::ranges::any_of(probes, [&](const Values& probe) { return probe.size() != state.velocities.size(); });
    if (isFirst) {
        for (Values& probe : probes) {
            probe.resize(state.velocities.size());
            for (const CoordinateRun& run : *state.layout) {
                for (int i = run.velocity; i < run.velocity + run.count; ++i)
                    probe[i] = run.unit * std::sin(1.0 + 2.0 * i);  // all take part
            }
        }
    }
    if (!isFirst && ++memory_.nbChoices % interval != 0) return memory_.isTooFast;
    accelerationsOf(state, a_);
    double stiffness = 0.0, damping = 0.0;
    for (int round = 0; round < (isFirst ? nbFirstRounds : 1); ++round) {
        if (probes[0].empty() || probes[1].empty()) return false;
        stiffness = MeasureStiffness(0, accelerationsOf, state);
        damping = MeasureStiffness(1, accelerationsOf, state);
    }
    const double turn = h * std::sqrt(stiffness), brake = h * damping;
    constexpr double slow = 1e-3;  // growth a second that nobody sees for minutes
    memory_.isTooFast = turn > fastest || brake > fastest || GetGrowth(type, turn) > slow * h + 0.5 * brake;
    return memory_.isTooFast;
}

// Explicit methods with stages

void VEQDynTimeIntegrator::Combine(const State& from, double h, const double* weights, int nbStages, State& to) {
    const auto goOn = [&](const auto& stages, const Values& start, Values& mean, Values& end) {
        const double* rates[Tableau::maxStages];
        double shares[Tableau::maxStages];
        int nbShares = 0;
        for (int k = 0; k < nbStages; ++k) {
            if (weights[k] == 0.0) continue;
            rates[nbShares] = stages[k].data();
            shares[nbShares++] = weights[k];
        }
        mean.resize(start.size());
        end.resize(start.size());
        for (std::size_t i = 0; i < start.size(); ++i) {
            double sum = 0.0;
            for (int k = 0; k < nbShares; ++k)
                sum += shares[k] * rates[k][i];
            mean[i] = sum;
            end[i] = start[i] + h * sum;
        }
    };
    goOn(stageRates_, from.positions, rates_, to.positions);
    goOn(stageAccelerations_, from.velocities, a_, to.velocities);
    to.time = from.time;
    to.accelerations = from.accelerations;
    to.layout = from.layout;
    to.Normalize();
}

void VEQDynTimeIntegrator::RunStages(const Tableau& method, double h, const Accelerations& accelerationsOf,
                                     State& state, int nbKnownStages) {
    for (int k = nbKnownStages; k < method.nbStages; ++k) {
        Combine(state, h, method.stages[k], k, stage_);
        stage_.time += h * std::accumulate(method.stages[k], method.stages[k] + k, 0.0);
        accelerationsOf(stage_, stageAccelerations_[k]);
        stage_.ComputePositionRates(stage_.velocities, stageRates_[k]);
    }
    Combine(state, h, method.weights, method.nbStages, stage_);
    stage_.time += h;
    std::swap(state, stage_);
}

double VEQDynTimeIntegrator::MeasureError(const Tableau& method, double part, double h) const {
    double ofPositions = 0.0, ofVelocities = 0.0;
    for (const CoordinateRun& run : *start_.layout) {
        const auto measure = [&](const auto& rates, int first, int count, double& largest) {
            for (int i = first; i < first + count; ++i) {
                double error = 0.0;
                for (int k = 0; k < method.nbStages; ++k)
                    error += method.errors[k] * rates[k][i];
                largest = std::isfinite(error) ? std::max(largest, std::abs(part * error) / run.unit) : HUGE_VAL;
            }
        };
        measure(stageRates_, run.position, run.isQuaternion ? 4 : run.count, ofPositions);
        measure(stageAccelerations_, run.velocity, run.count, ofVelocities);
    }
    const double fastest = start_.FindFastest(start_.velocities);
    // An error of the speed grows until the end of the step. What whips about far in that time may err by a share.
    return std::max(ofPositions, h * ofVelocities / (1.0 + h * fastest));
}

/// By few stages, if these are exact enough. Otherwise the first one stays for the next method.
bool VEQDynTimeIntegrator::StepAtOnce(double h, const Accelerations& accelerationsOf, State& state, bool isAhead) {
    start_ = state;
    const auto isShort = [&] { return !(getLongestPart && getLongestPart() < h); };
    if (isAhead) {
        RunStages(midpoint, h, accelerationsOf, state);
        if (IsToldByMiddle(h) && isShort()) return true;
        state = start_;
    }
    RunStages(kutta3, h, accelerationsOf, state, isAhead ? midpoint.nbStages : 0);  // they begin alike
    const bool isSmooth =
        MeasureError(kutta3, h, h) <= tolerance || (isAhead && MeasureErrorOfSpeeds(kutta3) <= exactAhead);
    if (isSmooth && isShort()) return true;
    state = start_;
    return mayBeSimple = false;
}

/// Whether the acceleration in the middle of the step is as good as the mean one. They differ by the square of how much
/// it changes on the way there, and of how far that leads.
bool VEQDynTimeIntegrator::IsToldByMiddle(double h) {
    const Values &first = stageAccelerations_[0], &middle = stageAccelerations_[1];
    const double way = 0.5 * h * (start_.FindFastest(start_.velocities) + 0.5 * h * start_.FindFastest(first)),
                 size = start_.FindFastest(middle), change = start_.FindFastest(Subtract(middle, first));
    return change * change + way * way * size * size <= exactAhead * size * size;
}

/// As a share of their change, once the stages have been combined.
double VEQDynTimeIntegrator::MeasureErrorOfSpeeds(const Tableau& method) {
    formerA_.assign(a_.size(), 0.0);
    for (int k = 0; k < method.nbStages; ++k)
        AddMultiple(method.errors[k], stageAccelerations_[k], formerA_);
    const double error = start_.FindFastest(formerA_);
    return error > 0.0 ? error / start_.FindFastest(a_) : 0.0;
}

/// Divides the step where it would be too rough: a light link that whips through its stretched position may need a
/// billionth of it, once. False: there is no end in sight, by how far all parts or the last ones have come, or what is
/// left of the whole step's work is not enough. Who stands still after that, and is pushed as before, would get no
/// further.
bool VEQDynTimeIntegrator::StepWithErrorControl(double h, const Accelerations& accelerationsOf, State& state,
                                                bool hasFirstStage) {
    const int manyParts = std::max(mostParts_ / 20, 1);
    const double smallest = 1e-9 * h;
    double done = 0.0, formerlyDone = 0.0, part = std::min(h, firstPart_);
    for (int nbParts = 0; done < h; ++nbParts) {
        bool hasNoEnd = nbParts >= manyParts && done * mostParts_ < nbParts * h;
        if (nbParts > 0 && nbParts % manyParts == 0)
            hasNoEnd |= (done - std::exchange(formerlyDone, done)) * nbPartsLeft_ < manyParts * (h - done);
        if (hasNoEnd) {
            deadEnd_ = {h, mostParts_, initial_};
            return false;
        }
        ++nbParts_;
        if (--nbPartsLeft_ < 0) return false;
        if (getLongestPart) part = std::min(part, getLongestPart());
        part = std::min(std::max(part, smallest), h - done);
        start_ = state;
        RunStages(dormandPrince, part, accelerationsOf, state, hasFirstStage ? 1 : 0);
        if (nbParts == 0) {
            initial_.accelerations = stageAccelerations_.front();
            if (h == deadEnd_.h && mostParts_ <= deadEnd_.mostParts && initial_.IsAt(deadEnd_.from) &&
                initial_.accelerations == deadEnd_.from.accelerations)
                return false;
        }
        const double error = MeasureError(dormandPrince, part, h);
        if (!std::isfinite(error) && part <= smallest) return false;
        const double growth =
            std::isfinite(error) ? std::clamp(0.9 * std::pow(tolerance / std::max(error, 1e-300), 0.2), 0.2, 5.0) : 0.2;
        hasFirstStage = true;
        if (!(error <= tolerance) && part > smallest) {
            state = start_;
        } else {
            if (done == 0.0) firstPart_ = part;
            done = done + part >= h * (1.0 - 1e-12) ? h : done + part;
            // The last stage has been taken at the end of the part.
            stageAccelerations_.front().swap(stageAccelerations_.back());
            stageRates_.front().swap(stageRates_.back());
            if (closeLoops && done < h) {
                closeLoops(state);
                hasFirstStage = false;
            }
        }
        part *= growth;
    }
    return true;
}

void VEQDynTimeIntegrator::StepVerlet(double h, const Accelerations& accelerationsOf, State& state) {
    accelerationsOf(state, formerA_);
    stage_ = state;
    stage_.AddVelocities(0.5 * h, formerA_);
    state.Move(h, stage_.velocities);
    state.AddVelocities(h, formerA_);  // forces depend on how things move, too
    accelerationsOf(state, a_);
    for (std::size_t i = 0; i < a_.size(); ++i)
        a_[i] = 0.5 * (a_[i] + formerA_[i]);
    state.velocities = initial_.velocities;
    state.AddVelocities(h, a_);
}

// Implicit methods

bool VEQDynTimeIntegrator::Settle(double c, double d, double e, const Accelerations& accelerationsOf, const State& base,
                                  State& state) {
    constexpr int maxRounds = 100;
    constexpr double exact = 1e-10;  // relative change of the accelerations
    formerA_.assign(base.velocities.size(), 0.0);
    double formerChange = HUGE_VAL;
    for (int round = 0; round < maxRounds; ++round) {
        accelerationsOf(state, a_);
        const double change = base.FindFastest(Subtract(a_, formerA_));
        state = base;
        state.AddVelocities(c, a_);
        if (d != 0.0) state.Move(d, state.velocities);
        if (e != 0.0) state.Move(e, a_);
        if (change <= exact * base.FindFastest(a_)) return true;
        if (round > 2 && !(change < 2.0 * formerChange)) return false;
        formerChange = change;
        std::swap(formerA_, a_);
    }
    return false;
}

bool VEQDynTimeIntegrator::StepNewmark(double h, const Accelerations& accelerationsOf, State& state) {
    accelerationsOf(state, a_);
    start_ = state;
    start_.Move(h, state.velocities);
    start_.Move(h * h * (0.5 - newmarkBeta), a_);
    start_.AddVelocities(h * (1.0 - newmarkGamma), a_);
    state = start_;
    return Settle(h * newmarkGamma, 0.0, h * h * newmarkBeta, accelerationsOf, start_, state);
}

/// Gear's formula of second order; the first step is one of implicit Euler.
bool VEQDynTimeIntegrator::StepBackwardDifferences(double h, const Accelerations& accelerationsOf, State& state) {
    if (!HasHistory(h, state)) return Settle(h, h, 0.0, accelerationsOf, initial_, state);
    // A third of the way that led here, and of the change of velocity, goes on.
    start_ = initial_;
    initial_.ComputeMotion(Subtract(initial_.positions, memory_.former.positions), formerA_);
    start_.Move(1.0 / 3.0, formerA_);
    start_.AddVelocities(1.0 / 3.0, Subtract(initial_.velocities, memory_.former.velocities));
    state = start_;
    return Settle(2.0 * h / 3.0, 2.0 * h / 3.0, 0.0, accelerationsOf, start_, state);
}
