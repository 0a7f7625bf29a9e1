#include "Support/VEQTYVEquationSolver.h"

#include <Eigen/QR>
#include <algorithm>

namespace {

using Vector = Eigen::VectorXd;
using Matrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::RowMajor>;

constexpr double minDamping = 1e-6;

/// The equations near one place, f(x) + J Δx. Each is divided by the length of its gradient, which makes its value a
/// distance in the space of the unknowns, whatever unit it has.
class LinearizedSystem {
public:
    LinearizedSystem(const VEQTYVSystemOfEquations& system, const VEQTYVParams& x)
        : system_(system), scales_(system.GetNbOfEquations()) {
        Matrix derivatives(system.GetNbOfEquations(), system.GetNbOfVariables());
        system.EvalDeriv(x, derivatives.data());
        for (Eigen::Index i = 0; i < scales_.size(); ++i) {
            const double length = derivatives.row(i).norm();
            scales_[i] = length > 0.0 ? 1.0 / length : 1.0;
        }
        inverse_.setThreshold(1e-12);
        inverse_.compute(scales_.asDiagonal() * derivatives);
    }

    Vector ComputeResidual(const VEQTYVParams& x) const {
        Vector values(scales_.size());
        system_.Eval(x, values.data());
        return scales_.cwiseProduct(values);
    }
    /// The shortest step that brings the residual as near to 0 as it can be.
    Vector ComputeStep(const Vector& residual) const { return inverse_.solve(-residual); }

private:
    const VEQTYVSystemOfEquations& system_;
    Vector scales_;
    Eigen::CompleteOrthogonalDecomposition<Eigen::MatrixXd> inverse_;
};

VEQTYVParams Add(VEQTYVParams x, double factor, const Vector& step) {
    for (std::size_t i = 0; i < x.size(); ++i)
        x[i] += factor * step[static_cast<Eigen::Index>(i)];
    return x;
}

}  // namespace

/// Damped by the natural monotonicity test: the next step, estimated with the same derivatives, must be shorter. See
/// P. Deuflhard, Newton Methods for Nonlinear Problems, 2011, section 3.3.
int VEQTYVEquationSolver::Run() {
    if (!system_ || std::ssize(params_) != system_->GetNbOfVariables()) return 2;
    if (params_.empty() || system_->GetNbOfEquations() == 0) return 0;

    double damping = 1.0;
    for (int iteration = 0; iteration < maxIterations_; ++iteration) {
        const LinearizedSystem linearized(*system_, params_);
        const Vector step = linearized.ComputeStep(linearized.ComputeResidual(params_));
        if (!step.allFinite()) return 1;
        const double size = std::max(1.0, Eigen::Map<const Vector>(params_.data(), step.size()).norm());
        if (step.norm() <= tolerance_ * size) {
            params_ = Add(std::move(params_), 1.0, step);
            // Equations that contradict each other leave a residual that no step can take away.
            const double residual = linearized.ComputeResidual(params_).norm();
            return residual <= 10.0 * tolerance_ * size ? 0 : 1;
        }

        damping = std::min(1.0, 4.0 * damping);
        for (;; damping *= 0.5) {
            if (damping < minDamping) return 1;
            VEQTYVParams next = Add(params_, damping, step);
            const Vector nextStep = linearized.ComputeStep(linearized.ComputeResidual(next));
            if (!nextStep.allFinite() || nextStep.norm() > (1.0 - 0.25 * damping) * step.norm()) continue;
            params_ = std::move(next);
            break;
        }
    }
    return 1;
}

VEQTYVEquationSolver* VEQCreateTYVEquationSolver() {
    return new VEQTYVEquationSolver;
}
