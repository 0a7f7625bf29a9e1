#pragma once

#include <Eigen/SparseCore>
#include <map>
#include <utility>

#include "Support/SparseDirectSolver.h"

/// What resists when several bodies move and turn at once, each by six rows: way and turn, against force and torque.
class CommonResistance {
public:
    using Block = Eigen::Matrix<double, 6, 6>;
    /// By the first rows of two bodies, that of the lower number first, or twice that of one.
    void Add(Eigen::Index row, Eigen::Index column, const Block& block);
    /// All has been added, for so many rows. Levers are known but for the rounding errors of places that are so far
    /// from the origin.
    void Prepare(Eigen::Index size, double farthest);
    /// From loads to motions. False: there are none, and the loads stay.
    bool Solve(Eigen::VectorXd& loads);

private:
    SparseMatrixView GetView() const {
        return {static_cast<int>(matrix_.rows()), matrix_.outerIndexPtr(), matrix_.innerIndexPtr(), matrix_.valuePtr()};
    }

    std::map<std::pair<Eigen::Index, Eigen::Index>, Block> blocks_;
    Eigen::SparseMatrix<double, Eigen::RowMajor> matrix_;  // upper half
    SparseDirectSolver factor_;
};
