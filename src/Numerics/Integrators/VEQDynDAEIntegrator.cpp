#include "Numerics/Integrators/VEQDynDAEIntegrator.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace {

constexpr double epsilon = std::numeric_limits<double>::epsilon();

}  // namespace

void VEQDynDAEIntegrator::SetTolerances(const Values& relative, const Values& absolute) {
    relative_ = relative;
    absolute_ = absolute;
}

void VEQDynDAEIntegrator::SetConstraints(const Values& lower, const Values& upper,
                                         const std::vector<TYVDynDAEConstraintType>& types) {
    lower_.assign(types.size(), -HUGE_VAL);
    upper_.assign(types.size(), HUGE_VAL);
    for (std::size_t i = 0; i < types.size(); ++i) {
        if (types[i] == TYVDyn_MinConstraint || types[i] == TYVDyn_MinMaxConstraint) lower_[i] = lower[i];
        if (types[i] == TYVDyn_MaxConstraint || types[i] == TYVDyn_MinMaxConstraint) upper_[i] = upper[i];
    }
}

/// False where an error of nothing at all is asked for.
bool VEQDynDAEIntegrator::FindAllowedErrors() {
    const Values& y = data_.phi[0];
    for (std::size_t i = 0; i < y.size(); ++i)
        errors_[i] = relative_[i] * std::abs(y[i]) + absolute_[i];
    return std::ranges::all_of(errors_, [](double error) { return error > 0.0; });
}

/// Root mean square, in units of the tolerances.
double VEQDynDAEIntegrator::Norm(const Values& x) const {
    double sum = 0.0;
    for (std::size_t i = 0; i < x.size(); ++i)
        sum += x[i] / errors_[i] * (x[i] / errors_[i]);
    return x.empty() ? 0.0 : std::sqrt(sum / static_cast<double>(x.size()));
}

VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::Init(double t, const State& state) {
    isReady_ = false;
    if (!problem_) return TYVDynDAEFlagMEM_NULL;
    const std::size_t n = problem_->GetSize();
    if (state.y.size() != n || state.yp.size() != n || relative_.size() != n || absolute_.size() != n)
        return TYVDynDAEFlagILL_INPUT;
    for (std::size_t i = 0; i < lower_.size(); ++i) {
        if (state.y[i] < lower_[i] || state.y[i] > upper_[i]) return TYVDynDAEFlagILL_INPUT;
    }
    VEQDynDAEIntegratorData data;
    data.t = t;
    data.psi[0] = 1.0;
    data.phi.fill(Values(n, 0.0));
    data.phi[0] = state.y;
    data.phi[1] = state.yp;
    SetData(data);
    isReady_ = FindAllowedErrors();
    return isReady_ ? TYVDynDAEFlagSUCCESS : TYVDynDAEFlagBAD_EWT;
}

void VEQDynDAEIntegrator::SetData(const VEQDynDAEIntegratorData& data, bool hasMatrix) {
    data_ = data;
    data_.wantsMatrix |= !hasMatrix;
    const std::size_t n = data_.phi[0].size();
    errors_.resize(n);
    residual_.resize(n);
    for (Values& difference : nextPhi_)
        difference.resize(n);
    rightValues_ = middleValues_ = data_.rootValues;
    roots_.assign(data_.rootValues.size(), 0);
    isReady_ = problem_ && static_cast<std::size_t>(problem_->GetSize()) == n && relative_.size() == n;
}

double VEQDynDAEIntegrator::GetSmallestStep() const {
    return std::max(minStep, 16.0 * epsilon * std::abs(data_.t));
}

/// Chooses the first step.
VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::Start(double target) {
    const double end = hasStopTime ? std::min(stopTime, target) : target;
    const double way = end - data_.t;
    if (way <= 4.0 * epsilon * (std::abs(data_.t) + std::abs(end))) return TYVDynDAEFlagILL_INPUT;
    if (!StartRoots()) return TYVDynDAEFlagRTFUNC_FAIL;
    const double speed = Norm(data_.phi[1]);
    double h = initialStep > 0.0 ? initialStep : std::min(0.001 * way, 0.5 / speed);
    if (maxStep > 0.0) h = std::min(h, maxStep);
    data_.h = std::min(std::max(h, GetSmallestStep()), way);
    return TYVDynDAEFlagSUCCESS;
}

void VEQDynDAEIntegrator::FitStepToStopTime() {
    if (!hasStopTime) return;
    const double way = stopTime - data_.t;
    if (data_.h >= way * (1.0 - 1e-9)) {
        data_.h = way;
    } else if (2.0 * data_.h > way) {
        data_.h = 0.5 * way;  // rather than leave a tiny rest
    }
}

VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::Solve(double target, double& reached, State& solution) {
    reached = data_.t;
    if (!isReady_) return problem_ ? TYVDynDAEFlagNO_MALLOC : TYVDynDAEFlagMEM_NULL;
    const auto leave = [&](double t, Flag flag) {
        reached = t;
        Interpolate(t, solution);
        return flag;
    };
    const double former = std::max(data_.rootTime, data_.t - data_.hUsed);
    if (!(target >= former) || (hasStopTime && stopTime < data_.t && stopTime < target))
        return leave(data_.t, TYVDynDAEFlagILL_INPUT);
    if (data_.h == 0.0) {
        if (const Flag flag = Start(target); flag != TYVDynDAEFlagSUCCESS) return leave(data_.t, flag);
    }
    for (int n = 0;; ++n) {
        // What the last step has passed already
        if (const Flag flag = FindRoot(std::min(data_.t, target)); flag != TYVDynDAEFlagSUCCESS)
            return leave(data_.rootTime, flag);
        if (hasStopTime && data_.t >= stopTime && target >= stopTime) {
            hasStopTime = false;
            return leave(stopTime, stopTimeReached);
        }
        if (data_.t >= target) return leave(target, TYVDynDAEFlagSUCCESS);
        if (returnsSteps && n > 0) return leave(data_.t, TYVDynDAEFlagSUCCESS);

        if (maxNbSteps > 0 && n >= maxNbSteps) return leave(data_.t, TYVDynDAEFlagTOO_MUCH_WORK);
        if (!FindAllowedErrors()) return leave(data_.t, TYVDynDAEFlagBAD_EWT);
        if (epsilon * Norm(data_.phi[0]) > 0.1) return leave(data_.t, TYVDynDAEFlagTOO_MUCH_ACC);
        FitStepToStopTime();
        if (const Flag flag = Step(); flag != TYVDynDAEFlagSUCCESS) return leave(data_.t, flag);
    }
}

/// The polynomial through the latest points of the solution, by Newton's formula.
void VEQDynDAEIntegrator::Evaluate(double t, int order, State& state) const {
    state.y = data_.phi[0];
    state.yp.assign(state.y.size(), 0.0);
    double factor = 1.0, rate = 0.0;  // of a difference, and how it changes with t
    for (int j = 1; j <= order; ++j) {
        const double psi = data_.psi[j - 1], way = t - data_.t + (j > 1 ? data_.psi[j - 2] : 0.0);
        rate = (rate * way + factor) / psi;
        factor *= way / psi;
        const Values& phi = data_.phi[j];
        for (std::size_t i = 0; i < phi.size(); ++i) {
            state.y[i] += factor * phi[i];
            state.yp[i] += rate * phi[i];
        }
    }
}

void VEQDynDAEIntegrator::Interpolate(double t, State& state) const {
    Evaluate(t, std::max(data_.orderUsed, 1), state);
}

VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::GetSolution(double t, State& solution) const {
    if (!isReady_) return TYVDynDAEFlagMEM_NULL;
    const double fuzz = 100.0 * epsilon * (std::abs(data_.t) + data_.h);
    if (!(t >= data_.t - data_.hUsed - fuzz) || t > data_.t + fuzz) return TYVDynDAEFlagBAD_T;
    Interpolate(t, solution);
    return TYVDynDAEFlagSUCCESS;
}

const char* VEQDynDAEIntegrator::GetText(Flag flag) {
    static constexpr std::pair<Flag, const char*> texts[] = {
        {TYVDynDAEFlagTOO_MUCH_WORK, "At  MSG_TIME , mxstep steps taken before reaching tout."},
        {TYVDynDAEFlagTOO_MUCH_ACC, "At  MSG_TIME too much accuracy requested."},
        {TYVDynDAEFlagERR_FAIL, "At  MSG_TIME_H the error test failed repeatedly or with |h| = hmin."},
        {TYVDynDAEFlagCONV_FAIL, "At  MSG_TIME_H the corrector convergence failed repeatedly or with |h| = hmin."},
        {TYVDynDAEFlagLSETUP_FAIL, "At  MSG_TIME the linear solver setup failed unrecoverably."},
        {TYVDynDAEFlagRES_FAIL, "At  MSG_TIME the residual function failed unrecoverably."},
        {TYVDynDAEFlagREP_RES_ERR, "At  MSG_TIME repeated recoverable residual errors."},
        {TYVDynDAEFlagRTFUNC_FAIL, "At  MSG_TIME , the rootfinding routine failed in an unrecoverable manner."},
        {TYVDynDAEFlagBAD_EWT, "At  MSG_TIME some ewt component has become <= 0.0."},
        {TYVDynDAEFlagBAD_T, "Illegal value for t. MSG_TIME_INT"},
        {TYVDynDAEFlagILL_INPUT, "tout too close to t0 to start integration."},
    };
    const auto text = std::ranges::find(texts, flag, &std::pair<Flag, const char*>::first);
    return text == std::end(texts) ? "mem = nullptr illegal." : text->second;
}
