#pragma once

#include <cstddef>
#include <vector>

/// Symmetric positive definite matrix over the degrees of freedom of a tree, which couples each one only with those on
/// the way to the ground and those that hang on it. It is factorised as Lᵀ L, which fills in nothing (Featherstone,
/// Efficient Factorization of the Joint-Space Inertia Matrix for Branched Kinematic Trees, 2005).
class TreeMatrix {
public:
    /// For each degree of freedom the one before it on the way to the ground, which has a smaller number (−1: none),
    /// and how far a rate of one moves masses, about: without that, inertias could not be compared with masses.
    void SetStructure(const std::vector<int>& parents, const std::vector<double>& reaches);

    int GetSize() const { return static_cast<int>(rows_.size()); }
    /// The degrees of freedom from the ground to i, i itself last, and the values of row i in this order.
    const int* GetPath(int i) const { return paths_.data() + rows_[i].start; }
    int GetPathLength(int i) const { return rows_[i].size; }
    double* GetRow(int i) { return values_.data() + rows_[i].start; }
    const double* GetRow(int i) const { return values_.data() + rows_[i].start; }

    /// The values become those of L. What moves no mass gets a tiny one.
    void Factorize();
    /// Solve Lᵀ x = b and L x = b in place; one after the other they solve for the matrix.
    void SolveTransposed(double* x) const;
    void SolveFactor(double* x) const;

    /// Product of a vector, the matrix and another vector.
    double Multiply(const std::vector<double>& x, const std::vector<double>& y) const;

private:
    struct Row {
        std::size_t start;
        int size;
    };
    std::vector<Row> rows_;
    std::vector<int> paths_;
    std::vector<double> values_;
    std::vector<double> perSquareReach_;
};
