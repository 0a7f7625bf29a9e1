#include <algorithm>
#include <cmath>
#include <utility>

#include "Solvers/Dae/VEQDynDAEIntegrator.h"

// One step: prediction, corrector, error test, and the order and length of the next one.

namespace {

constexpr double settled = 0.33;  // what the corrector may leave, in units of what a step may err

}  // namespace

VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::Step() {
    constexpr int maxFailures = 10;
    const double start = data_.t;
    int nbCorrectorFailures = 0, nbErrorTestFailures = 0;
    for (;;) {
        if (follower_) follower_->BeginStep(start);
        SetCoefficients();
        data_.t = start + data_.h;
        if (hasStopTime && data_.t > stopTime - 1e-12 * data_.h) data_.t = stopTime;
        double ratio = 0.25;
        Result result = Correct();
        if (result == Result::eDone && !TestError()) result = Result::eNotExact;
        if (result == Result::eDone) break;

        TakeBack(start);
        if (result == Result::eFatalResidual) return TYVDynDAEFlagRES_FAIL;
        if (result == Result::eFatalMatrix) return TYVDynDAEFlagLSETUP_FAIL;
        bool mayTryAgain = true;
        if (result == Result::eNotExact) {
            ++data_.nbErrorTestFailures;
            mayTryAgain = ++nbErrorTestFailures < maxFailures;
            const double error = wantedOrder_ == data_.order ? error_ : lowerError_;
            data_.order = nbErrorTestFailures > 2 ? 1 : wantedOrder_;
            if (nbErrorTestFailures == 1)
                ratio = std::clamp(0.9 * std::pow(2.0 * error + 1e-4, -1.0 / (data_.order + 1)), 0.25, 0.9);
        } else {
            ++data_.nbCorrectorFailures;
            mayTryAgain = ++nbCorrectorFailures < maxFailures;
        }
        if (!mayTryAgain || !ShortenStep(ratio)) {
            return result == Result::eNotExact         ? TYVDynDAEFlagERR_FAIL
                   : result == Result::eResidualFailed ? TYVDynDAEFlagREP_RES_ERR
                                                       : TYVDynDAEFlagCONV_FAIL;
        }
    }
    if (follower_) follower_->UpdateAfterStep(data_.t, data_.h, current_);
    Complete();
    return TYVDynDAEFlagSUCCESS;
}

/// Prepares the formulas for the present order and step, and brings the past to them.
void VEQDynDAEIntegrator::SetCoefficients() {
    VEQDynDAEIntegratorData& d = data_;
    const int k = d.order;
    if (d.h != d.hUsed || k != d.orderUsed) d.nbEqualSteps = 0;
    d.nbEqualSteps = std::min(d.nbEqualSteps + 1, d.orderUsed + 2);
    if (k + 1 >= d.nbEqualSteps) {
        d.alpha[0] = d.beta[0] = d.sigma[0] = 1.0;
        d.gamma[0] = 0.0;
        double sum = d.h;
        for (int i = 1; i <= k; ++i) {
            const double former = std::exchange(d.psi[i - 1], sum);
            d.beta[i] = d.beta[i - 1] * sum / former;
            sum = former + d.h;
            d.alpha[i] = d.h / sum;
            d.sigma[i] = i * d.sigma[i - 1] * d.alpha[i];
            d.gamma[i] = d.gamma[i - 1] + d.alpha[i - 1] / d.h;
        }
        d.psi[k] = sum;
    }
    double fixed = 0.0, variable = 0.0;
    for (int i = 0; i < k; ++i) {
        fixed += 1.0 / (i + 1);
        variable += d.alpha[i];
    }
    const double former = std::exchange(d.c, fixed / d.h);
    if (d.c != former) d.rateFactor = 100.0;
    errorFactor_ = std::max(std::abs(d.alpha[k] - fixed + variable), d.alpha[k]);
    for (int i = d.nbEqualSteps; i <= k; ++i) {
        for (double& value : d.phi[i])
            value *= d.beta[i];
    }
}

void VEQDynDAEIntegrator::TakeBack(double t) {
    data_.t = t;
    for (int i = 1; i <= data_.order; ++i)
        data_.psi[i - 1] = data_.psi[i] - data_.h;
    for (int i = data_.nbEqualSteps; i <= data_.order; ++i) {
        for (double& value : data_.phi[i])
            value /= data_.beta[i];
    }
    data_.isStarting = false;
}

void VEQDynDAEIntegrator::SetStep(double h) {
    if (data_.nbSteps == 0) {
        for (double& value : data_.phi[1])
            value *= h / data_.h;
        data_.psi[0] = h;
    }
    data_.h = h;
}

/// False when the step is as short as it may be already.
bool VEQDynDAEIntegrator::ShortenStep(double factor) {
    const double smallest = GetSmallestStep();
    if (data_.h <= smallest) return false;
    SetStep(std::max(factor * data_.h, smallest));
    return true;
}

// The corrector

void VEQDynDAEIntegrator::Predict() {
    std::fill(correction_.begin(), correction_.end(), 0.0);
    current_.y = data_.phi[0];
    std::fill(current_.yp.begin(), current_.yp.end(), 0.0);
    for (int j = 1; j <= data_.order; ++j) {
        const std::vector<double>& phi = data_.phi[j];
        const double gamma = data_.gamma[j];
        for (std::size_t i = 0; i < phi.size(); ++i) {
            current_.y[i] += phi[i];
            current_.yp[i] += gamma * phi[i];
        }
    }
}

VEQDynDAEIntegrator::Result VEQDynDAEIntegrator::EvaluateResidual() {
    ++data_.nbResiduals;
    const DAEOutcome outcome = problem_->ComputeResidual(data_.t, current_, delta_);
    return outcome == DAEOutcome::eDone          ? Result::eDone
           : outcome == DAEOutcome::eRecoverable ? Result::eResidualFailed
                                                 : Result::eFatalResidual;
}

/// Newton's method, with a matrix that is kept as long as it serves.
VEQDynDAEIntegrator::Result VEQDynDAEIntegrator::Correct() {
    constexpr double leastChange = 0.6;  // of c, that asks for another matrix
    const double change = data_.c / data_.factorizedC;
    bool isNew = std::exchange(data_.wantsMatrix, false) || !(change >= leastChange && change <= 1.0 / leastChange);
    for (bool hasFailed = false;; hasFailed = isNew = true) {
        Predict();
        if (const Result result = EvaluateResidual(); result != Result::eDone) return result;
        if (isNew) {
            ++data_.nbFactorizations;
            const DAEOutcome outcome = problem_->Factorize(data_.t, current_, data_.c, errors_, hasFailed);
            if (outcome == DAEOutcome::eFatal) return Result::eFatalMatrix;
            data_.wantsMatrix = outcome != DAEOutcome::eDone;
            if (data_.wantsMatrix) return Result::eNotSettled;
            data_.factorizedC = data_.c;
            data_.rateFactor = 20.0;
        }
        const Result result = Iterate();
        if (result != Result::eNotSettled || (isNew && (hasFailed || problem_->IsBestFactorization()))) return result;
    }
}

VEQDynDAEIntegrator::Result VEQDynDAEIntegrator::Iterate() {
    constexpr int maxRounds = 4;
    constexpr double slowestRate = 0.9;
    double first = 0.0;
    for (int round = 0;; ++round) {
        problem_->Solve(data_.c, delta_);
        for (std::size_t i = 0; i < delta_.size(); ++i) {
            double& y = current_.y[i];
            double change = -delta_[i];
            if (!lower_.empty()) change = std::clamp(y + change, lower_[i], upper_[i]) - y;
            y += change;
            current_.yp[i] += data_.c * change;
            correction_[i] += change;
        }
        const double size = Norm(delta_);
        if (!std::isfinite(size)) return Result::eNotSettled;
        if (round == 0) {
            first = size;
            if (size <= 1e-4 * settled) return Result::eDone;
        } else {
            const double rate = std::pow(size / first, 1.0 / round);
            if (rate > slowestRate) return Result::eNotSettled;
            data_.rateFactor = rate / (1.0 - rate);
        }
        if (data_.rateFactor * size <= settled) return Result::eDone;
        if (round + 1 == maxRounds) return Result::eNotSettled;
        if (const Result result = EvaluateResidual(); result != Result::eDone) return result;
    }
}

// What follows from the error

bool VEQDynDAEIntegrator::TestError() {
    const int k = data_.order;
    const double size = Norm(correction_);
    error_ = data_.sigma[k] * size;
    wantedOrder_ = k;
    if (k > 1) {
        // What the error would be at lower orders
        for (std::size_t i = 0; i < work_.size(); ++i)
            work_[i] = data_.phi[k][i] + correction_[i];
        lowerError_ = data_.sigma[k - 1] * Norm(work_);
        const double term = (k + 1) * error_, lowerTerm = k * lowerError_;
        if (k == 2) {
            if (lowerTerm <= 0.5 * term) wantedOrder_ = 1;
        } else {
            for (std::size_t i = 0; i < work_.size(); ++i)
                work_[i] += data_.phi[k - 1][i];
            const double lowestTerm = (k - 1) * data_.sigma[k - 2] * Norm(work_);
            if (std::max(lowerTerm, lowestTerm) <= term) wantedOrder_ = k - 1;
        }
    }
    return errorFactor_ * size <= 1.0;
}

void VEQDynDAEIntegrator::Complete() {
    VEQDynDAEIntegratorData& d = data_;
    ++d.nbSteps;
    const int formerOrder = std::exchange(d.orderUsed, d.order);
    d.hUsed = d.h;
    const int highest = std::clamp(maxOrder, 1, VEQDynDAEIntegratorData::maxOrder);
    if (wantedOrder_ < d.order || d.order >= highest) d.isStarting = false;
    double factor = 1.0;
    if (d.isStarting) {
        if (d.nbSteps > 1) {
            ++d.order;
            factor = 2.0;
        }
    } else {
        factor = ChooseOrder(formerOrder, highest);
    }
    SetStep(maxStep > 0.0 ? std::min(factor * d.h, maxStep) : factor * d.h);

    if (d.orderUsed < VEQDynDAEIntegratorData::maxOrder) d.phi[d.orderUsed + 1] = correction_;
    for (std::size_t i = 0; i < correction_.size(); ++i) {
        double sum = correction_[i];
        for (int j = d.orderUsed; j >= 0; --j)
            sum = d.phi[j][i] += sum;
    }
}

/// Chooses the order for which the error is least; the result is the factor for the step.
double VEQDynDAEIntegrator::ChooseOrder(int formerOrder, int highest) {
    const int k = data_.order;
    double error = error_;
    if (wantedOrder_ < k) {
        error = lowerError_;
        data_.order = k - 1;
    } else if (k < highest && k + 1 < data_.nbEqualSteps && k - formerOrder != 1) {
        for (std::size_t i = 0; i < work_.size(); ++i)
            work_[i] = correction_[i] - data_.phi[k + 1][i];
        const double higherError = Norm(work_) / (k + 2);
        const double term = (k + 1) * error_, higherTerm = (k + 2) * higherError, lowerTerm = k * lowerError_;
        if (k > 1 && lowerTerm <= std::min(term, higherTerm)) {
            error = lowerError_;
            data_.order = k - 1;
        } else if (higherTerm < (k == 1 ? 0.5 * term : term)) {
            error = higherError;
            data_.order = k + 1;
        }
    }
    const double growth = std::pow(2.0 * error + 1e-4, -1.0 / (data_.order + 1));
    return growth >= 2.0 ? 2.0 : growth > 1.0 ? 1.0 : std::clamp(growth, 0.5, 0.9);
}
