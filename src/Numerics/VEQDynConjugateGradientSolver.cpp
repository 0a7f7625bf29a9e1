#include "Numerics/VEQDynConjugateGradientSolver.h"

#include <algorithm>
#include <cmath>

#include "Numerics/NumberLists.h"

VEQDynConjugateGradientSolver::VEQDynConjugateGradientSolver(VEQDynConjGradInterface* problem) : problem_(problem) {
    if (!problem) return;
    maxIterations_ = problem->GetNbRows();
    const std::size_t size = maxIterations_;
    product_.resize(size);
    direction_.resize(size);
    residual_.resize(size);
}

double VEQDynConjugateGradientSolver::Measure(double squareNorm) const {
    double sum = 0, largest = 0;
    switch (residualKind_) {
        case Residual::MeanMagnitude:
            for (const double value : residual_)
                sum += std::abs(value);
            return sum / static_cast<double>(residual_.size());
        case Residual::NormPerRow:
            return std::sqrt(squareNorm) / static_cast<double>(residual_.size());
        case Residual::LargestMagnitude:
            for (const double value : residual_)
                largest = std::max(largest, std::abs(value));
            return largest;
    }
    return 0;
}

int VEQDynConjugateGradientSolver::Solve(double tolerance, double* x) {
    if (!problem_) return -1;
    const std::size_t size = residual_.size();
    const double* b = problem_->GetRightHandSide();
    problem_->MultiplyMatrix(x, product_.data());
    for (std::size_t i = 0; i < size; ++i)
        direction_[i] = residual_[i] = b[i] - product_[i];
    double squareNorm = SquareNorm(residual_);

    for (int iteration = 0; iteration < maxIterations_; ++iteration) {
        lastResidual_ = 0;
        if (squareNorm == 0) return iteration;
        problem_->MultiplyMatrix(direction_.data(), product_.data());
        const double curvature = Dot(direction_, product_);
        if (curvature == 0) return -1;  // the matrix is not definite and the residual stays
        const double step = squareNorm / curvature;
        for (std::size_t i = 0; i < size; ++i) {
            x[i] += step * direction_[i];
            residual_[i] -= step * product_[i];
        }
        const double previous = squareNorm;
        squareNorm = SquareNorm(residual_);
        lastResidual_ = Measure(squareNorm);
        if (tolerance > lastResidual_) return iteration;
        for (std::size_t i = 0; i < size; ++i)
            direction_[i] = residual_[i] + squareNorm / previous * direction_[i];
    }
    return -1;
}
