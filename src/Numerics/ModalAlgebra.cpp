#include "Numerics/ModalAlgebra.h"

#include <Eigen/Cholesky>
#include <Eigen/Eigenvalues>
#include <algorithm>
#include <cmath>

namespace {

using Eigen::MatrixXd;

/// For symmetric matrices it does not matter that the map reads rows as columns.
Eigen::Map<const MatrixXd> MapOf(const VEQTYVMatrix& m) {
    return {m.GetBuffer(), m.GetNbRows(), m.GetNbColumns()};
}

/// Whether every entry is less than the tolerance away from `diagonal` on the diagonal and 0 elsewhere.
bool IsMultipleOfIdentity(const VEQTYVMatrix& m, double diagonal, double tolerance) {
    for (int i = 0; i < m.GetNbRows(); ++i) {
        for (int j = 0; j < m.GetNbColumns(); ++j) {
            if (!(std::abs(m(i, j) - (i == j ? diagonal : 0.0)) < tolerance)) return false;
        }
    }
    return true;
}

}  // namespace

EigenproblemStatus SolveSymmetricEigenproblemInBand(double* c, int n, int& count, double* eigenvalues,
                                                    double* eigenvectors, double lower, double upper) {
    const Eigen::SelfAdjointEigenSolver<MatrixXd> solver(Eigen::Map<const MatrixXd>(c, n, n));
    if (solver.info() != Eigen::Success || !solver.eigenvalues().allFinite()) return EigenproblemStatus::NotConverged;
    const double* values = solver.eigenvalues().data();  // ascending
    const auto first = std::lower_bound(values, values + n, lower) - values;
    const auto last = std::upper_bound(values, values + n, upper) - values;
    count = static_cast<int>(std::max<std::ptrdiff_t>(last - first, 0));
    std::copy_n(values + first, count, eigenvalues);
    Eigen::Map<MatrixXd>(eigenvectors, n, count) = solver.eigenvectors().middleCols(first, count);
    return EigenproblemStatus::Solved;
}

EigenproblemStatus SolveGeneralizedEigenproblem(const VEQTYVMatrix& k, const VEQTYVMatrix& m, int& count,
                                                VEQTYVArray<double>& eigenvalues, VEQTYVMatrix& eigenvectors,
                                                double lower, double upper) {
    const int n = k.GetNbRows();
    if (k.GetNbColumns() != n || m.GetNbRows() != n || m.GetNbColumns() != n) return EigenproblemStatus::InvalidSizes;
    if (n == 0) {
        count = 0;
        eigenvalues.RemoveAll();
        eigenvectors = VEQTYVMatrix();
        return EigenproblemStatus::Solved;
    }
    // With M = L Lᵀ and x = L⁻ᵀ z the problem becomes L⁻¹ K L⁻ᵀ z = λ z.
    const Eigen::LLT<MatrixXd> mass(MapOf(m));
    if (mass.info() != Eigen::Success) return EigenproblemStatus::MassNotPositiveDefinite;
    MatrixXd standard = MapOf(k);
    mass.matrixL().solveInPlace(standard);
    mass.matrixU().solveInPlace<Eigen::OnTheRight>(standard);

    int nbKept = 0;
    std::vector<double> values(n);
    MatrixXd vectors(n, n);
    const EigenproblemStatus status =
        SolveSymmetricEigenproblemInBand(standard.data(), n, nbKept, values.data(), vectors.data(), lower, upper);
    if (status != EigenproblemStatus::Solved) return status;
    MatrixXd modes = vectors.leftCols(nbKept);
    mass.matrixU().solveInPlace(modes);

    count = nbKept;
    eigenvalues.Resize(count);
    std::copy_n(values.begin(), count, eigenvalues.begin());
    eigenvectors = VEQTYVMatrix(count, n, modes.data());
    return EigenproblemStatus::Solved;
}

bool IsZeroMatrix(const VEQTYVMatrix& m, double tolerance) {
    return IsMultipleOfIdentity(m, 0.0, tolerance);
}

bool IsDiagonalMatrix(const VEQTYVMatrix& m, double tolerance) {
    if (m.GetNbRows() != m.GetNbColumns()) return false;
    for (int i = 0; i < m.GetNbRows(); ++i) {
        for (int j = 0; j < m.GetNbColumns(); ++j) {
            if (i != j && !(std::abs(m(i, j)) < tolerance)) return false;
        }
    }
    return true;
}

bool IsIdentityMatrix(const VEQTYVMatrix& m, double tolerance) {
    return m.GetNbRows() == m.GetNbColumns() && IsMultipleOfIdentity(m, 1.0, tolerance);
}

bool IsSymmetricMatrix(const VEQTYVMatrix& m) {
    return m == m.Transpose();
}

bool IsEmptyMatrix(const VEQTYVMatrix& m) {
    return m.GetNbRows() == 0 && m.GetNbColumns() == 0;
}

void SymmetrizeFromLower(VEQTYVMatrix& m) {
    for (int i = 0; i < m.GetNbRows(); ++i) {
        for (int j = 0; j < i; ++j)
            m(j, i) = m(i, j);
    }
}

void CopyMatrixRow(const VEQTYVMatrix& source, int sourceRow, VEQTYVMatrix& destination, int destinationRow) {
    for (int j = 0; j < source.GetNbColumns(); ++j)
        destination(destinationRow, j) = source(sourceRow, j);
}
