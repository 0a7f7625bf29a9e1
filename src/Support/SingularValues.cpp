#include <Eigen/SVD>
#include <algorithm>
#include <cmath>
#include <cstddef>

#include "Support/DenseAlgebra.h"

// Apart from the rest of `DenseAlgebra`, because it takes longer to compile than any other file.

bool Dense::DecomposeSingularValues(int rows, int columns, const double* a, bool economy, double* u, double* s,
                                    double* vt) {
    const int smaller = std::min(rows, columns);
    if (smaller < 1) return true;
    const std::size_t size = static_cast<std::size_t>(rows) * columns;
    if (!std::all_of(a, a + size, [](double value) { return std::isfinite(value); })) return false;
    const int columnsOfU = economy ? smaller : rows, rowsOfVt = economy ? smaller : columns;

    const Eigen::Map<const Eigen::MatrixXd> matrix(a, rows, columns);
    const Eigen::BDCSVD<Eigen::MatrixXd> svd(
        matrix, economy ? Eigen::ComputeThinU | Eigen::ComputeThinV : Eigen::ComputeFullU | Eigen::ComputeFullV);
    if (svd.info() != Eigen::Success) return false;
    Eigen::Map<Eigen::MatrixXd>(u, rows, columnsOfU) = svd.matrixU();
    Eigen::Map<Eigen::VectorXd>(s, smaller) = svd.singularValues();
    Eigen::Map<Eigen::MatrixXd>(vt, rowsOfVt, columns) = svd.matrixV().transpose();
    return true;
}
