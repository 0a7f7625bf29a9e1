#pragma once

#include <Eigen/Core>
#include <vector>

/// Factor L of a sparse matrix L Lᵀ, for many solutions with four right-hand sides at once.
///
/// Neighbouring columns that are filled in the same rows make a panel, a small full matrix: each row of the solution is
/// then read and written once a panel instead of once a column (supernodes; Ng and Peyton, Block Sparse Cholesky
/// Algorithms on Advanced Uniprocessor Computers, 1993).
class CholeskyPanels {
public:
    /// Takes over the columns of L, whose diagonal entries come first.
    void Build(int size, const int* starts, const int* rows, const double* values);

    /// In place: right-hand sides become solutions, row by row. Rough ones take half the time and have half the digits.
    void Solve(std::vector<Eigen::Array4d>& vectors) const;
    void SolveRoughly(std::vector<Eigen::Array4f>& vectors);

    /// The factor of the matrix with this added to the diagonal. It has to stay positive definite.
    void ChangeDiagonal(int row, double change);

private:
    static constexpr int mostColumns = 8;  // whose sums fit into the registers
    struct Panel {
        int first, width;      // columns
        int firstRow, nbRows;  // in `rows_`: those below the columns' own
        std::size_t entries;   // row by row; those of the columns themselves come first
    };

    template <class Four, class Scalar>
    void Substitute(const std::vector<Scalar>& entries, std::vector<Four>& vectors) const;
    /// The same with the newer instructions of most processors.
    [[gnu::target("avx2,fma")]] void SubstituteWide(std::vector<Eigen::Array4f>& vectors) const;

    std::vector<Panel> panels_;
    std::vector<int> panelOfColumn_;
    std::vector<int> rows_;
    std::vector<double> entries_;
    std::vector<float> roughEntries_;  // the same, once somebody has asked for them
    std::vector<double> work_;
};
