#include "Numerics/SmallMatrices.h"

#include <Eigen/Cholesky>
#include <Eigen/Eigenvalues>

namespace {

// Without memory of their own
using Matrix = Eigen::Matrix<double, Eigen::Dynamic, Eigen::Dynamic, Eigen::ColMajor, 6, 6>;
using Vector = Eigen::Matrix<double, Eigen::Dynamic, 1, Eigen::ColMajor, 6, 1>;

}  // namespace

bool FindModes(int size, const double* k, const double* r, double* values, double* w) {
    const Eigen::LLT<Matrix> root(Eigen::Map<const Matrix>(r, size, size));
    if (root.info() != Eigen::Success) return false;
    const Matrix l = root.matrixL();
    const Eigen::SelfAdjointEigenSolver<Matrix> modes(l.transpose() * Eigen::Map<const Matrix>(k, size, size) * l);
    Eigen::Map<Vector>(values, size) = modes.eigenvalues();
    Eigen::Map<Matrix>(w, size, size) = l.transpose().triangularView<Eigen::Upper>().solve(modes.eigenvectors());
    return true;
}

void SolveSymmetric(int size, const double* matrix, int nbColumns, double* columns) {
    const Eigen::LDLT<Matrix> factors(Eigen::Map<const Matrix>(matrix, size, size));
    Eigen::Map<Matrix> solutions(columns, size, nbColumns);
    solutions = factors.solve(Matrix(solutions));
}
