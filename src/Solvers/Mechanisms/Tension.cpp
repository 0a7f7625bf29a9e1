/*
 * Sums the loads on a body into a stiffness against turns, and reshapes symmetric matrices by
 * their eigenvalues. Add has to take in the forces before a stiffness is asked for, as the results
 * are worked out from its three sums alone. The free functions keep no state.
 */
#include "Solvers/Mechanisms/Tension.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

namespace {

/// The same matrix with other eigenvalues.
template <class Change>
VEQTYV3x3Matrix ChangeEigenvalues(const VEQTYV3x3Matrix& symmetric, Change change) {
    using Matrix = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;
    const Eigen::SelfAdjointEigenSolver<Matrix> modes(Eigen::Map<const Matrix>(symmetric.GetBuffer()));
    VEQTYV3x3Matrix changed;
    Eigen::Map<Matrix>(changed.GetBuffer()) =
        modes.eigenvectors() * modes.eigenvalues().unaryExpr(change).asDiagonal() * modes.eigenvectors().transpose();
    return changed;
}

}  // namespace

// A force of 10 along z at an arm of 2 along z gives along = 20 and 10 at zz in across, so it adds
// diag(20, 20, 0): nothing about z.
void BodyTension::Add(const VEQTYV3Vector& force, const VEQTYV3Vector& arm) {
    const double along = Dot(force, arm);
    const VEQTYV3x3Matrix across = VEQTYV3x3Matrix::OuterProduct(0.5 * force, arm);
    stiffness_ += VEQTYV3x3Matrix::Diagonal(along, along, along) - across - across.Transpose();
    arms_ += VEQTYV3x3Matrix::OuterProduct(arm, arm);
    torque_ += Cross(arm, force);
}

VEQTYV3x3Matrix BodyTension::ComputeStiffnessInBalance() const {
    constexpr double little = 1e-9;  // forces on a line do not turn the body about it
    const double square = arms_(0, 0) + arms_(1, 1) + arms_(2, 2), most = (1.0 + little) * square;
    if (!(square > 0.0)) return stiffness_;
    // Solves Σ r × (α × r) = torque for α. With all arms on one line, only the 1e-9 keeps the
    // matrix invertible. As α × r is at right angles to r, leaving it out changes only the across
    // terms.
    const VEQTYV3Vector turn = (VEQTYV3x3Matrix::Diagonal(most, most, most) - arms_).Inverse() * torque_;
    const auto half = [&](int k) { return Cross(0.5 * turn, arms_.GetColumn(k)); };
    const VEQTYV3x3Matrix across = VEQTYV3x3Matrix::FromColumns(half(0), half(1), half(2));  // ½ Σ (α × r) rᵀ
    return stiffness_ + across + across.Transpose();
}

double BodyTension::MeasureStiffness(const VEQTYV3x3Matrix& toPrincipalAxes) const {
    const VEQTYV3x3Matrix share = toPrincipalAxes * ComputeStiffnessInBalance() * toPrincipalAxes.Transpose();
    return std::sqrt(share.GetRow(0).SquareNorm() + share.GetRow(1).SquareNorm() + share.GetRow(2).SquareNorm());
}

VEQTYV3x3Matrix KeepPullingBack(const VEQTYV3x3Matrix& stiffness) {
    return ChangeEigenvalues(stiffness, [](double value) { return std::max(value, 0.0); });
}

// With fastest = 4, eigenvalues of 0.5, 3 and 8 become 0, 2 and 6.
VEQTYV3x3Matrix ComputeStiffening(const VEQTYV3x3Matrix& tension, double fastest) {
    return ChangeEigenvalues(tension,
                             [&](double value) { return std::max(value - std::max(value / fastest, 1.0), 0.0); });
}

VEQTYV3x3Matrix ComputeSoftening(const VEQTYV3x3Matrix& stiffening) {
    return ChangeEigenvalues(stiffening, [](double value) { return 1.0 / std::sqrt(1.0 + std::max(value, 0.0)); });
}

VEQTYV3Vector FindSharedTurn(const VEQTYV3Vector& own, const VEQTYV3Vector& beside, const VEQTYV3x3Matrix& tension) {
    const VEQTYV3Vector held = tension * beside;
    const double square = Dot(held, beside);
    // Least squares weighted by the tension. Where that does not resist the turn beside, or there
    // is none, the result is zero instead of a division by zero.
    return (square > 0.0 ? std::clamp(Dot(own, held) / square, 0.0, 1.0) : 0.0) * beside;
}
