/*
 * Finds x within bounds such that w = Mx + q is zero where x lies between them, not negative at
 * the lower bound and not positive at the upper one. Solve checks the input and calls DoSolve of
 * the derived class, which may come back to SolveIterative for projected Gauss-Seidel. A sweep
 * reads x and writes next_; the stop tests then compare the two or check the conditions
 * themselves. The work arrays are members, so a solver can serve one call at a time.
 */
#include <TYVDynamics/VEQMathMLCPSolver.h>

#include <algorithm>
#include <cmath>

namespace {

constexpr double divergedViolation = 10.0;  // of the first row after four sweeps

bool IsFinite(const double* x, int n) {
    return std::all_of(x, x + n, [](double value) { return std::isfinite(value); });
}

}  // namespace

int VEQMathMLCPSolver::Solve(MLCPSolverInfo::SolveMethod method, MLCPSolverInfo::StopTest stopTest, const double* q,
                             double* x) {
    const bool needsBounds = method != MLCPSolverInfo::eLemke;
    // An empty problem counts as solved even with null pointers. Below, the scan of q comes last
    // because it needs a valid pointer and count.
    if (n_ == 0)
        status_ = MLCPSolverInfo::eSolved;
    else if (n_ < 0 || !q || !x || !HasMatrix() || (needsBounds && (!lo_ || !hi_)) || !IsFinite(q, n_))
        status_ = MLCPSolverInfo::eInvalidInput;
    else
        status_ = DoSolve(method, stopTest, q, x);
    return status_;
}

int VEQMathMLCPSolver::SolveIterative(MLCPSolverInfo::StopTest stopTest, const double* q, double* x) {
    iterationCount_ = 0;
    if (IsZeroASolution(q)) {
        std::fill_n(x, n_, 0.0);
        return MLCPSolverInfo::eSolved;
    }
    for (std::pmr::vector<double>* array : {&guess_, &next_, &lowerSums_, &diagonal_, &inverseDiagonal_})
        array->resize(n_);
    GetDiagonal(diagonal_.data(), inverseDiagonal_.data());
    if (!IsFinite(inverseDiagonal_.data(), n_)) return MLCPSolverInfo::eZeroDiagonal;

    // x comes in as the starting guess, which is put back if the iteration diverges.
    std::copy_n(x, n_, guess_.begin());
    double violation = 0.0;
    while (iterationCount_ < maxIterations_) {
        ++iterationCount_;
        // Only the periodic check sets the violation, first after sweep 4; with the other stop
        // tests it stays 0 and this exit is not taken.
        if (violation > divergedViolation && iterationCount_ == 5) break;
        Sweep(q, x);
        // x still holds the iterate before this sweep, and that is what the caller gets if it is
        // finite.
        if (iterationCount_ == maxIterations_ && IsFinite(x, n_)) return MLCPSolverInfo::eIterationLimit;
        if (stopTest != MLCPSolverInfo::ePeriodicSolutionCheck && HasSettled(stopTest, x))
            return MLCPSolverInfo::eSolved;
        std::copy_n(next_.begin(), n_, x);
        if (stopTest == MLCPSolverInfo::ePeriodicSolutionCheck && iterationCount_ % 4 == 0 &&
            CheckSolution(q, x, violation))
            return MLCPSolverInfo::eSolved;
    }
    std::copy_n(guess_.begin(), n_, x);  // it diverges
    return MLCPSolverInfo::eIterationLimit;
}

VEQMathMLCPSolver::Bounds VEQMathMLCPSolver::GetBounds(int i, const double* x) const {
    // The offset counts from row i. With limits of -0.5 and 0.5 and a value of 4 in the row it
    // points to, the range is -2 to 2. It must be negative, because during a sweep the later rows
    // of `next` do not hold values yet.
    const int offset = frictionIndex_ ? frictionIndex_[i] : 0;
    return offset == 0 ? Bounds{lo_[i], hi_[i]} : Bounds{lo_[i] * x[i + offset], hi_[i] * x[i + offset]};
}

// Judges by the unscaled bounds and may miss a case where zero would do; that merely costs sweeps.
bool VEQMathMLCPSolver::IsZeroASolution(const double* q) const {
    for (int i = 0; i < n_; ++i) {
        const bool restsOnBound = lo_[i] == 0.0 && q[i] >= -tolerance_;
        const bool floats = lo_[i] < 0.0 && hi_[i] > 0.0 && std::abs(q[i]) <= tolerance_;
        if (!restsOnBound && !floats) return false;
    }
    return true;
}

/// From x to the next iterate.
void VEQMathMLCPSolver::Sweep(const double* q, const double* x) {
    double* next = next_.data();
    // `next` first takes the upper sums of the old x, then row by row the new values. For rows (2,
    // 1) and (1, 2), q = (-3, -3), x = 0 and wide bounds from 0, row 0 gives 3 / 2 = 1.5 and row 1
    // gives (3 - 1.5) / 2 = 0.75.
    MultiplyUpper(x, next);
    for (int i = 0; i < n_; ++i) {
        lowerSums_[i] = MultiplyLowerRow(i, next);
        const double value = -(q[i] + next[i] + lowerSums_[i]) * inverseDiagonal_[i];
        const Bounds bounds = GetBounds(i, next);
        next[i] = value < bounds.lo ? bounds.lo : value > bounds.hi ? bounds.hi : value;  // a NaN stays one
    }
}

bool VEQMathMLCPSolver::HasSettled(MLCPSolverInfo::StopTest stopTest, const double* x) const {
    for (int i = 0; i < n_; ++i) {
        double change = std::abs(next_[i] - x[i]);
        // Entries near zero keep the absolute change, which avoids dividing by almost nothing.
        // From 100 to 100.5 the relative change is 0.005.
        if (stopTest == MLCPSolverInfo::eRelativeChange && std::abs(x[i]) >= tolerance_) change /= std::abs(x[i]);
        if (!(change <= tolerance_)) return false;
    }
    return true;
}

bool VEQMathMLCPSolver::CheckSolution(const double* q, const double* x, double& violationOfFirstRow) {
    // x is by now a copy of the last sweep's result, so lowerSums_ still fits it and next_ is free
    // to take the upper sums.
    MultiplyUpper(x, next_.data());
    for (int i = 0; i < n_; ++i) {
        const double w = lowerSums_[i] + diagonal_[i] * x[i] + next_[i] + q[i];
        const Bounds bounds = GetBounds(i, x);
        // Exact comparison works because Sweep assigns the bound itself. At the lower bound w =
        // 0.2 gives -0.2, which passes, while w = -0.2 gives a violation of 0.2.
        const double violation = bounds.lo == bounds.hi ? 0.0
                                 : x[i] == bounds.lo    ? -w
                                 : x[i] == bounds.hi    ? w
                                                        : std::abs(w);
        if (i == 0) violationOfFirstRow = violation;
        if (!(violation <= tolerance_)) return false;
    }
    return true;
}
