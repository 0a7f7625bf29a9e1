/*
 * Carries a solution of differential equations from time to time with steps of varying size, and
 * hands out values between the steps by interpolation. `Init` or `SetData` must succeed before
 * `Solve` does any work, and the tolerances have to be set before either. All progress lives in
 * `data_`: `phi` holds the newest solution and its scaled differences, `psi` the time spans
 * belonging to them. `Solve` loops over root search, stop time, target and limits, and takes
 * another step only if none of them ends the call. A step may run past the target, so results come
 * from the polynomial rather than from the step's end.
 */
#include "Solvers/Dae/VEQDynDAEIntegrator.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

constexpr double epsilon = std::numeric_limits<double>::epsilon();

}  // namespace

void VEQDynDAEIntegrator::SetTolerances(const std::vector<double>& relative, const std::vector<double>& absolute) {
    relative_ = relative;
    absolute_ = absolute;
}

void VEQDynDAEIntegrator::SetConstraints(const std::vector<double>& lower, const std::vector<double>& upper,
                                         const std::vector<TYVDynDAEConstraintType>& types) {
    // Infinite bounds let variables without a constraint pass each comparison, so nobody has to
    // look at the types again.
    lower_.assign(types.size(), -HUGE_VAL);
    upper_.assign(types.size(), HUGE_VAL);
    for (std::size_t i = 0; i < types.size(); ++i) {
        if (types[i] == TYVDyn_MinConstraint || types[i] == TYVDyn_MinMaxConstraint) lower_[i] = lower[i];
        if (types[i] == TYVDyn_MaxConstraint || types[i] == TYVDyn_MinMaxConstraint) upper_[i] = upper[i];
    }
}

/// False where an error of nothing at all is asked for.
bool VEQDynDAEIntegrator::ComputeWeights() {
    const std::vector<double>& y = data_.phi[0];
    for (std::size_t i = 0; i < errors_.size(); ++i) {
        errors_[i] = relative_[i] * std::abs(y[i]) + absolute_[i];
        // Written as a negation so that NaN fails, too. With a relative tolerance of 1e-3, an
        // absolute one of 1e-6 and y = -2 the weight is 0.002001.
        if (!(errors_[i] > 0.0)) return false;
    }
    return true;
}

/// Root mean square, in units of the tolerances.
double VEQDynDAEIntegrator::Norm(const std::vector<double>& x) const {
    // An x that equals the weights everywhere gives exactly 1, whatever the number of variables.
    double sum = 0.0;
    for (std::size_t i = 0; i < x.size(); ++i)
        sum += x[i] / errors_[i] * (x[i] / errors_[i]);
    return x.empty() ? 0.0 : std::sqrt(sum / static_cast<double>(x.size()));
}

VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::Init(double t, const State& state) {
    // Stays false on every early return below, so that `Solve` refuses to work after a failed
    // start.
    isReady_ = false;
    if (!problem_) return TYVDynDAEFlagMEM_NULL;
    const std::size_t n = problem_->GetSize();
    if (state.y.size() != n || state.yp.size() != n || relative_.size() != n || absolute_.size() != n)
        return TYVDynDAEFlagILL_INPUT;
    errors_.resize(n);
    correction_.resize(n);
    delta_.resize(n);
    work_.resize(n);
    data_ = {};
    data_.t = t;
    for (std::vector<double>& difference : data_.phi)
        difference.assign(n, 0.0);
    data_.phi[0] = state.y;
    data_.phi[1] = state.yp;
    current_ = state;
    // Reads `phi[0]`, which must therefore be filled by now.
    if (!ComputeWeights()) return TYVDynDAEFlagBAD_EWT;
    for (std::size_t i = 0; i < lower_.size(); ++i) {
        if (state.y[i] < lower_[i] || state.y[i] > upper_[i]) return TYVDynDAEFlagILL_INPUT;
    }
    isReady_ = true;
    return TYVDynDAEFlagSUCCESS;
}

void VEQDynDAEIntegrator::SetData(const VEQDynDAEIntegratorData& data, bool hasMatrix) {
    data_ = data;
    current_.y = data_.phi[0];
    current_.yp = data_.phi[0];
    const std::size_t n = current_.y.size();
    for (std::vector<double>* values : {&errors_, &correction_, &delta_, &work_})
        values->resize(n);
    // Differences can be taken over, a factorised matrix may not be there: without one the next
    // step has to ask for it, while a request already in the data is kept.
    data_.wantsMatrix |= !hasMatrix;
    roots_.assign(data_.rootValues.size(), 0);
    isReady_ = problem_ && static_cast<std::size_t>(problem_->GetSize()) == n && relative_.size() == n;
}

double VEQDynDAEIntegrator::GetSmallestStep() const {
    // Near a large time a tiny step would vanish in rounding: at t = 1000 the limit is about
    // 3.6e-12. At t = 0 only `minStep` counts.
    return std::max(minStep, 16.0 * epsilon * std::abs(data_.t));
}

/// Chooses the first step.
VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::Start(double target) {
    const double end = hasStopTime ? std::min(stopTime, target) : target;
    const double way = end - data_.t;
    if (way <= 4.0 * epsilon * (std::abs(data_.t) + std::abs(end))) return TYVDynDAEFlagILL_INPUT;
    data_.h = initialStep;
    if (!(data_.h > 0.0)) {
        const double speed = Norm(data_.phi[1]);
        data_.h = 0.001 * way;
        // Keeps the first change of the solution within half a tolerance. For a way of 1 and a
        // speed of 1000, the step of 0.001 would change it by 1, so it becomes 0.0005.
        if (speed * data_.h > 0.5) data_.h = 0.5 / speed;
    }
    if (maxStep > 0.0) data_.h = std::min(data_.h, maxStep);
    // The smallest step outweighs `maxStep`, but the way to the end outweighs both.
    data_.h = std::min(std::max(data_.h, GetSmallestStep()), way);
    if (!StartRoots()) return TYVDynDAEFlagRTFUNC_FAIL;
    // From here on `phi[1]` is a difference over one step, no longer a derivative. `psi[0]` has to
    // change along with it, since `Interpolate` divides by it and `Solve` takes zero there as not
    // yet started.
    for (double& value : data_.phi[1])
        value *= data_.h;
    data_.psi[0] = data_.h;
    return TYVDynDAEFlagSUCCESS;
}

void VEQDynDAEIntegrator::FitStepToStopTime() {
    if (!hasStopTime) return;
    const double way = stopTime - data_.t;
    // For a way of 1, a step of 1 or more is cut to 1, one of 0.6 becomes 0.5 so that two equal
    // ones remain, and one of 0.4 stays.
    if (data_.h >= way * (1.0 - 1e-9)) {
        SetStep(way);
    } else if (2.0 * data_.h > way) {
        SetStep(0.5 * way);  // rather than leave a tiny rest
    }
}

VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::Solve(double target, double& reached, State& solution) {
    reached = data_.t;
    if (!isReady_) return problem_ ? TYVDynDAEFlagNO_MALLOC : TYVDynDAEFlagMEM_NULL;
    // Fills the solution at the time reported, on failures as well.
    const auto leave = [&](double t, Flag flag) {
        reached = t;
        Interpolate(t, solution);
        return flag;
    };
    // The earliest time that may still be asked for: within the last step, but not before the time
    // up to which roots are settled.
    const double former = std::max(data_.rootTime, data_.t - data_.hUsed);
    if (!(target >= former) || (hasStopTime && stopTime < data_.t && stopTime < target))
        return leave(data_.t, TYVDynDAEFlagILL_INPUT);
    if (data_.nbSteps == 0 && data_.psi[0] == 0.0) {
        if (const Flag flag = Start(target); flag != TYVDynDAEFlagSUCCESS) return leave(data_.t, flag);
    }
    for (int n = 0;; ++n) {
        // What the last step has passed already
        const double seen = std::min(data_.t, target);
        // Comes before the checks of stop time and target, as a root on the way there must be
        // reported first. Nothing beyond the target is searched yet.
        if (seen > data_.rootTime) {
            const Search search = FindRoot(seen);
            if (search == Search::eFailed) return leave(data_.rootTime, TYVDynDAEFlagRTFUNC_FAIL);
            if (search == Search::eFound) return leave(data_.rootTime, TYVDynDAEFlagRootFound);
        }
        if (hasStopTime && data_.t >= stopTime && target >= stopTime) {
            // A stop time holds once; going on afterwards needs no reset.
            hasStopTime = false;
            return leave(stopTime, stopTimeReached);
        }
        if (data_.t >= target) return leave(target, TYVDynDAEFlagSUCCESS);
        // With n > 0 at least one new step is taken in this call before returning.
        if (returnsSteps && n > 0) return leave(data_.t, TYVDynDAEFlagSUCCESS);

        if (maxNbSteps > 0 && n >= maxNbSteps) return leave(data_.t, TYVDynDAEFlagTOO_MUCH_WORK);
        if (!ComputeWeights()) return leave(data_.t, TYVDynDAEFlagBAD_EWT);
        // Tolerances close to rounding cannot be met: a relative one of 1e-16 alone gives a norm
        // of 1e16, and the product is about 2.2.
        if (epsilon * Norm(data_.phi[0]) > 0.1) return leave(data_.t, TYVDynDAEFlagTOO_MUCH_ACC);
        FitStepToStopTime();
        if (const Flag flag = Step(); flag != TYVDynDAEFlagSUCCESS) return leave(data_.t, flag);
    }
}

/// The polynomial through the last solutions.
void VEQDynDAEIntegrator::Interpolate(double t, State& state) const {
    state.y = data_.phi[0];
    state.yp.assign(state.y.size(), 0.0);
    if (data_.nbSteps == 0) {
        const double scale = data_.psi[0] > 0.0 ? data_.psi[0] : 1.0;  // by which `Start` has multiplied it
        for (std::size_t i = 0; i < state.y.size(); ++i) {
            state.yp[i] = data_.phi[1][i] / scale;
            state.y[i] += (t - data_.t) * state.yp[i];
        }
        return;
    }
    double c = 1.0, d = 0.0, way = (t - data_.t) / data_.psi[0];
    for (int j = 1; j <= data_.orderUsed; ++j) {
        // `d` is the derivative of `c` by the product rule and needs the old `c`, so it must be
        // updated first. At t = `data_.t`, `c` becomes 0 at once and y stays `phi[0]`.
        d = d * way + c / data_.psi[j - 1];
        c *= way;
        way = (t - data_.t + data_.psi[j - 1]) / data_.psi[j];
        const std::vector<double>& phi = data_.phi[j];
        for (std::size_t i = 0; i < phi.size(); ++i) {
            state.y[i] += c * phi[i];
            state.yp[i] += d * phi[i];
        }
    }
}

VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::GetSolution(double t, State& solution) const {
    if (!isReady_) return TYVDynDAEFlagMEM_NULL;
    const double fuzz = 100.0 * epsilon * (std::abs(data_.t) + data_.h);
    // The polynomial is only offered over the last step, give or take rounding; the negated
    // comparison also turns NaN away.
    if (!(t >= data_.t - data_.hUsed - fuzz) || t > data_.t + fuzz) return TYVDynDAEFlagBAD_T;
    Interpolate(t, solution);
    return TYVDynDAEFlagSUCCESS;
}

const char* VEQDynDAEIntegrator::GetText(Flag flag) {
    switch (flag) {
        case TYVDynDAEFlagTOO_MUCH_WORK:
            return "At  MSG_TIME , mxstep steps taken before reaching tout.";
        case TYVDynDAEFlagTOO_MUCH_ACC:
            return "At  MSG_TIME too much accuracy requested.";
        case TYVDynDAEFlagERR_FAIL:
            return "At  MSG_TIME_H the error test failed repeatedly or with |h| = hmin.";
        case TYVDynDAEFlagCONV_FAIL:
            return "At  MSG_TIME_H the corrector convergence failed repeatedly or with |h| = hmin.";
        case TYVDynDAEFlagLSETUP_FAIL:
            return "At  MSG_TIME the linear solver setup failed unrecoverably.";
        case TYVDynDAEFlagRES_FAIL:
            return "At  MSG_TIME the residual function failed unrecoverably.";
        case TYVDynDAEFlagREP_RES_ERR:
            return "At  MSG_TIME repeated recoverable residual errors.";
        case TYVDynDAEFlagRTFUNC_FAIL:
            return "At  MSG_TIME , the rootfinding routine failed in an unrecoverable manner.";
        case TYVDynDAEFlagBAD_EWT:
            return "At  MSG_TIME some ewt component has become <= 0.0.";
        case TYVDynDAEFlagBAD_T:
            return "Illegal value for t. MSG_TIME_INT";
        case TYVDynDAEFlagILL_INPUT:
            return "tout too close to t0 to start integration.";
        default:
            return "mem = nullptr illegal.";
    }
}
