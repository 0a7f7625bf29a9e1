#include "Support/VEQTYVEquationSolver.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "Support/DenseAlgebra.h"

namespace {

using Values = std::vector<double>;

constexpr double minDamping = 1e-6;

double Norm(const Values& x) {
    return std::sqrt(std::inner_product(x.begin(), x.end(), x.begin(), 0.0));
}

/// The equations near one place, f(x) + J Δx. Each is divided by the length of its gradient, which makes its value a
/// distance in the space of the unknowns, whatever unit it has.
class LinearizedSystem {
public:
    LinearizedSystem(const VEQTYVSystemOfEquations& system, const VEQTYVParams& x)
        : system_(system), scales_(system.GetNbOfEquations(), 1.0) {
        const int nbUnknowns = system.GetNbOfVariables();
        const std::size_t size = scales_.size() * nbUnknowns;
        Values derivatives(size), gradient(nbUnknowns);
        system.EvalDeriv(x, derivatives.data());
        for (std::size_t i = 0; i < scales_.size(); ++i) {
            double* row = derivatives.data() + i * nbUnknowns;
            gradient.assign(row, row + nbUnknowns);
            if (const double length = Norm(gradient); length > 0.0) scales_[i] = 1.0 / length;
            for (int k = 0; k < nbUnknowns; ++k)
                row[k] *= scales_[i];
        }
        // Row by row they are the transposed matrix column by column, and so is the inverse.
        inverse_.resize(size);
        Dense::ComputePseudoInverse(nbUnknowns, system.GetNbOfEquations(), derivatives.data(), 1e-12, inverse_.data());
    }

    Values ComputeResidual(const VEQTYVParams& x) const {
        Values values(scales_.size());
        system_.Eval(x, values.data());
        std::ranges::transform(scales_, values, values.begin(), std::multiplies());
        return values;
    }
    /// The shortest step that brings the residual as near to 0 as it can be.
    Values ComputeStep(const Values& residual) const {
        Values step(system_.GetNbOfVariables());
        Dense::Multiply(system_.GetNbOfVariables(), 1, system_.GetNbOfEquations(), inverse_.data(), true,
                        residual.data(), step.data());
        for (double& value : step)
            value = -value;
        return step;
    }

private:
    const VEQTYVSystemOfEquations& system_;
    Values scales_, inverse_;
};

VEQTYVParams Add(VEQTYVParams x, double factor, const Values& step) {
    for (std::size_t i = 0; i < x.size(); ++i)
        x[i] += factor * step[i];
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
        const Values step = linearized.ComputeStep(linearized.ComputeResidual(params_));
        const double length = Norm(step);
        if (!std::isfinite(length)) return 1;
        const double size = std::max(1.0, Norm(params_));
        if (length <= tolerance_ * size) {
            params_ = Add(std::move(params_), 1.0, step);
            // Equations that contradict each other leave a residual that no step can take away.
            const double residual = Norm(linearized.ComputeResidual(params_));
            return residual <= 10.0 * tolerance_ * size ? 0 : 1;
        }

        damping = std::min(1.0, 4.0 * damping);
        for (;; damping *= 0.5) {
            if (damping < minDamping) return 1;
            VEQTYVParams next = Add(params_, damping, step);
            const Values nextStep = linearized.ComputeStep(linearized.ComputeResidual(next));
            if (!(Norm(nextStep) <= (1.0 - 0.25 * damping) * length)) continue;
            params_ = std::move(next);
            break;
        }
    }
    return 1;
}

VEQTYVEquationSolver* VEQCreateTYVEquationSolver() {
    return new VEQTYVEquationSolver;
}
