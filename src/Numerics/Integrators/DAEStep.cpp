#include <algorithm>
#include <cmath>

#include "Numerics/Integrators/VEQDynDAEIntegrator.h"

// One step: a prediction from the past, its correction, the error test, and the order and length of the next step.

namespace {

constexpr double settled = 0.33;  // what the corrector may leave, in units of what a step may err

}  // namespace

VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::Step() {
    constexpr int maxFailures = 10;  // of either kind
    VEQDynDAEIntegratorData& d = data_;
    int nbCorrectorFailures = 0, nbErrorTestFailures = 0;
    for (;;) {
        const Flag flag = Try();
        if (flag == TYVDynDAEFlagSUCCESS) break;
        if (flag == TYVDynDAEFlagRES_FAIL || flag == TYVDynDAEFlagLSETUP_FAIL) return flag;
        d.isStarting = false;
        double factor = 0.25;
        if (flag == TYVDynDAEFlagERR_FAIL) {
            d.order = ++nbErrorTestFailures > 2 ? 1 : ChooseOrder(false);
            if (nbErrorTestFailures == 1) factor = std::clamp(0.9 * GetGrowth(), 0.25, 0.9);
        } else {
            ++nbCorrectorFailures;
        }
        const double smallest = GetSmallestStep();
        if (std::max(nbErrorTestFailures, nbCorrectorFailures) == maxFailures || d.h <= smallest) return flag;
        d.h = std::max(factor * d.h, smallest);
    }
    Accept();
    return TYVDynDAEFlagSUCCESS;
}

/// Leaves the past as it is: a step that fails has changed nothing.
VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::Try() {
    VEQDynDAEIntegratorData& d = data_;
    const int k = d.order;
    if (d.nbSteps == 0) {  // as if the solution had come straight from one step before
        for (double& value : d.phi[1])
            value *= d.h / d.psi[0];
        d.psi[0] = d.h;
    }
    nextPsi_[0] = d.h;
    for (int i = 1; i <= VEQDynDAEIntegratorData::maxOrder; ++i)
        nextPsi_[i] = d.psi[i - 1] + d.h;
    double leading = 0.0, ofEqualSteps = 0.0;
    for (int i = 0; i < k; ++i) {
        leading += d.h / nextPsi_[i];
        ofEqualSteps += 1.0 / (i + 1);
    }
    const double c = ofEqualSteps / d.h;
    if (c != d.c) d.rateFactor = 100.0;
    d.c = c;
    end_ = d.t + d.h;
    if (hasStopTime && end_ > stopTime - 1e-12 * d.h) end_ = stopTime;
    if (const Flag flag = Correct(); flag != TYVDynDAEFlagSUCCESS) return flag;
    ContinueDifferences();
    const double last = d.h / nextPsi_[k];
    const double error = std::max(last, std::abs(last + leading - ofEqualSteps)) * Norm(nextPhi_[k + 1]);
    return error <= 1.0 ? TYVDynDAEFlagSUCCESS : TYVDynDAEFlagERR_FAIL;
}

// The corrector

/// Newton's method, with a matrix that is kept as long as it serves.
VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::Correct() {
    constexpr double leastChange = 0.6;  // of c, that asks for another matrix
    const double change = data_.c / data_.factorizedC;
    bool isNew = data_.wantsMatrix || !(change >= leastChange && change <= 1.0 / leastChange);
    for (bool hasFailed = false;; hasFailed = isNew = true) {
        Evaluate(end_, data_.order, current_);
        if (const Flag flag = ComputeResidual(); flag != TYVDynDAEFlagSUCCESS) return flag;
        if (isNew) {
            const DAEOutcome outcome = problem_->Factorize(end_, current_, data_.c, errors_, hasFailed);
            if (outcome == DAEOutcome::eFatal) return TYVDynDAEFlagLSETUP_FAIL;
            data_.wantsMatrix = outcome != DAEOutcome::eDone;
            if (data_.wantsMatrix) return TYVDynDAEFlagCONV_FAIL;
            data_.factorizedC = data_.c;
            data_.rateFactor = 20.0;
        }
        const Flag flag = Iterate();
        if (flag != TYVDynDAEFlagCONV_FAIL || (isNew && (hasFailed || problem_->IsBestFactorization()))) return flag;
    }
}

VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::ComputeResidual() {
    const DAEOutcome outcome = problem_->ComputeResidual(end_, current_, residual_);
    return outcome == DAEOutcome::eDone          ? TYVDynDAEFlagSUCCESS
           : outcome == DAEOutcome::eRecoverable ? TYVDynDAEFlagREP_RES_ERR
                                                 : TYVDynDAEFlagRES_FAIL;
}

VEQDynDAEIntegrator::Flag VEQDynDAEIntegrator::Iterate() {
    constexpr int maxRounds = 4;
    constexpr double slowestRate = 0.9;
    Values& correction = nextPhi_[data_.order + 1];
    std::ranges::fill(correction, 0.0);
    double first = 0.0;
    for (int round = 0; round < maxRounds; ++round) {
        if (round > 0) {
            if (const Flag flag = ComputeResidual(); flag != TYVDynDAEFlagSUCCESS) return flag;
        }
        problem_->Solve(data_.c, residual_);
        for (std::size_t i = 0; i < residual_.size(); ++i) {
            double& y = current_.y[i];
            double change = -residual_[i];
            if (!lower_.empty()) change = std::clamp(y + change, lower_[i], upper_[i]) - y;
            y += change;
            current_.yp[i] += data_.c * change;
            correction[i] += change;
        }
        const double size = Norm(residual_);
        if (!std::isfinite(size)) return TYVDynDAEFlagCONV_FAIL;
        if (round == 0) {
            first = size;
            if (size <= 1e-4 * settled) return TYVDynDAEFlagSUCCESS;
        } else {
            const double rate = std::pow(size / first, 1.0 / round);
            if (rate > slowestRate) return TYVDynDAEFlagCONV_FAIL;
            data_.rateFactor = rate / (1.0 - rate);
        }
        if (data_.rateFactor * size <= settled) return TYVDynDAEFlagSUCCESS;
    }
    return TYVDynDAEFlagCONV_FAIL;
}

// What follows from the error

/// The divided differences at the end of the step.
void VEQDynDAEIntegrator::ContinueDifferences() {
    double beta = 1.0;
    for (int j = 0; j <= data_.order; ++j) {
        if (j > 0) beta *= nextPsi_[j - 1] / data_.psi[j - 1];
        for (std::size_t i = 0; i < residual_.size(); ++i)
            nextPhi_[j][i] = beta * data_.phi[j][i];
    }
    for (int j = data_.order; j >= 0; --j) {
        for (std::size_t i = 0; i < residual_.size(); ++i)
            nextPhi_[j][i] += nextPhi_[j + 1][i];
    }
}

/// Of the formula of some order in this step; at most of one more than has been used.
double VEQDynDAEIntegrator::GetError(int order) const {
    double sigma = 1.0;
    for (int i = 1; i <= order; ++i)
        sigma *= i * data_.h / nextPsi_[i];
    return sigma * Norm(nextPhi_[order + 1]);
}

/// The order for which the solution looks smoothest.
int VEQDynDAEIntegrator::ChooseOrder(bool mayRise) {
    const int k = data_.order;
    const auto getTerm = [&](int order) { return (order + 1) * GetError(order); };
    const double own = getTerm(k), lower = k > 1 ? getTerm(k - 1) : HUGE_VAL;
    if (k == 2 ? lower <= 0.5 * own : k > 2 && std::max(lower, getTerm(k - 2)) <= own) return k - 1;
    if (!mayRise) return k;
    for (std::size_t i = 0; i < residual_.size(); ++i)
        nextPhi_[k + 2][i] = nextPhi_[k + 1][i] - data_.phi[k + 1][i];
    const double higher = getTerm(k + 1);
    if (lower <= std::min(own, higher)) return k - 1;
    return higher < (k == 1 ? 0.5 * own : own) ? k + 1 : k;
}

/// By what the step could grow at the chosen order.
double VEQDynDAEIntegrator::GetGrowth() const {
    return std::pow(2.0 * GetError(data_.order) + 1e-4, -1.0 / (data_.order + 1));
}

/// The end of the step becomes the latest point of the past.
void VEQDynDAEIntegrator::Accept() {
    VEQDynDAEIntegratorData& d = data_;
    const int k = d.order, highest = std::clamp(maxOrder, 1, VEQDynDAEIntegratorData::maxOrder);
    d.nbEqualSteps = d.h == d.hUsed && k == d.orderUsed ? d.nbEqualSteps + 1 : 1;
    ++d.nbSteps;
    const int chosen = ChooseOrder(k < highest && d.nbEqualSteps > k + 1);
    d.isStarting &= chosen == k && k < highest;
    double factor = 1.0;
    if (!d.isStarting) {
        d.order = chosen;
        const double growth = GetGrowth();
        factor = growth >= 2.0 ? 2.0 : growth > 1.0 ? 1.0 : std::clamp(growth, 0.5, 0.9);
    } else if (d.nbSteps > 1) {
        ++d.order;
        factor = 2.0;
    }
    d.t = end_;
    d.psi = nextPsi_;
    for (int j = 0; j <= std::min(k + 1, VEQDynDAEIntegratorData::maxOrder); ++j)
        d.phi[j].swap(nextPhi_[j]);
    d.orderUsed = k;
    d.hUsed = d.h;
    d.h = std::min(factor * d.h, maxStep > 0.0 ? maxStep : HUGE_VAL);
}
