/*
 * Stores a symmetric matrix as packed rows, one per degree of freedom, each holding just the
 * entries on its path from the ground. SetStructure lays out the rows, the caller fills them
 * through GetRow, and Factorize overwrites them with L. SolveTransposed followed by SolveFactor
 * then solves for the matrix, and Multiply also expects the factor.
 */
#include "Solvers/JointCoordinates/TreeMatrix.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double leastShare = 1e-9;  // of the largest mass

}  // namespace

void TreeMatrix::SetStructure(const std::vector<int>& parents, const std::vector<double>& reaches) {
    rows_.clear();
    paths_.clear();
    for (std::size_t i = 0; i < parents.size(); ++i) {
        const std::size_t start = paths_.size();
        if (parents[i] >= 0) {
            // The parent's path is copied and i appended, so parents must come first. Parents {-1,
            // 0, 0} give the paths 0, 0 1 and 0 2, which start at 0, 1 and 3.
            const Row parent = rows_[parents[i]];
            for (int k = 0; k < parent.size; ++k)
                paths_.push_back(paths_[parent.start + k]);
        }
        paths_.push_back(static_cast<int>(i));
        rows_.push_back({start, static_cast<int>(paths_.size() - start)});
    }
    values_.assign(paths_.size(), 0.0);
    perSquareReach_.clear();
    // Turns a diagonal entry into a comparable mass: an inertia of 4 at a reach of 2 counts as 1.
    // A reach must not be zero.
    for (const double reach : reaches)
        perSquareReach_.push_back(1.0 / (reach * reach));
}

void TreeMatrix::Factorize() {
    double largest = 0.0;
    for (int i = 0; i < GetSize(); ++i)
        largest = std::max(largest, GetRow(i)[GetPathLength(i) - 1] * perSquareReach_[i]);
    // Little enough to follow what holds it without a force that one would notice.
    const double leastMass = largest > 0.0 ? leastShare * largest : 1.0;
    // From the tips to the ground, because each row changes those of its ancestors, which must be
    // complete before their own root is taken.
    for (int i = GetSize() - 1; i >= 0; --i) {
        double* row = GetRow(i);
        const int* path = GetPath(i);
        const int last = GetPathLength(i) - 1;
        const double toMass = perSquareReach_[i];
        // With a largest mass of 1000, leastMass is 1e-6, and a pivot worth 1e-12 or less is
        // raised to it. The negated comparison catches NaN as well.
        if (!(row[last] * toMass > 1e-6 * leastMass)) row[last] = leastMass / toMass;
        row[last] = std::sqrt(row[last]);
        const double inverse = 1.0 / row[last];
        for (int k = 0; k < last; ++k)
            row[k] *= inverse;
        for (int k = 0; k < last; ++k) {
            double* above = GetRow(path[k]);
            const double factor = row[k];
            // An ancestor's path is the beginning of this one, so j means the same column in both
            // rows. The rows (5) and (2, 4) become (2) and (1, 2).
            for (int j = 0; j <= k; ++j)
                above[j] -= factor * row[j];
        }
    }
}

void TreeMatrix::SolveTransposed(double* x) const {
    for (int i = GetSize() - 1; i >= 0; --i) {
        const double* row = GetRow(i);
        const int* path = GetPath(i);
        const int last = GetPathLength(i) - 1;
        // A zero has nothing to pass on to its ancestors.
        if (x[i] == 0.0) continue;
        x[i] /= row[last];
        for (int k = 0; k < last; ++k)
            x[path[k]] -= row[k] * x[i];
    }
}

void TreeMatrix::SolveFactor(double* x) const {
    // Ancestors have smaller numbers, so their x is final when row i needs it.
    for (int i = 0; i < GetSize(); ++i) {
        const double* row = GetRow(i);
        const int* path = GetPath(i);
        const int last = GetPathLength(i) - 1;
        double sum = x[i];
        for (int k = 0; k < last; ++k)
            sum -= row[k] * x[path[k]];
        x[i] = sum / row[last];
    }
}

double TreeMatrix::Multiply(const std::vector<double>& x, const std::vector<double>& y) const {
    double product = 0.0;
    for (int i = 0; i < GetSize(); ++i) {
        const int* path = GetPath(i);
        const double* row = GetRow(i);
        double lx = 0.0, ly = 0.0;
        for (int k = 0; k < GetPathLength(i); ++k) {
            lx += row[k] * x[path[k]];
            ly += row[k] * y[path[k]];
        }
        // Sums (Lx)·(Ly), which equals x·(LᵀL)y, without forming the matrix again.
        product += lx * ly;
    }
    return product;
}
