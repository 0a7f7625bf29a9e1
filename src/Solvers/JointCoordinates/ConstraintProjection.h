#pragma once

#include <algorithm>
#include <vector>

/// Finds the point nearest to a given one that fulfils the equations Zᵀ x = c, by orthonormal directions taken from the
/// columns of Z one after the other, the most independent first. Equations that follow from those before are left out:
/// redundant constraints do no harm.
class ConstraintProjection {
public:
    /// Room for columns of this length, filled with zeros; the caller then writes them.
    void Init(int size, int nbColumns);
    double* GetColumn(int j) { return columns_.data() + static_cast<std::ptrdiff_t>(j) * size_; }
    const double* GetColumn(int j) const { return columns_.data() + static_cast<std::ptrdiff_t>(j) * size_; }
    /// Takes the equations that the last choice has found independent.
    void Factorize();
    /// Chooses anew. What is left of a column of length one counts as nothing below the given length; more columns than
    /// the last choice has found have to be more independent than that.
    void Choose(double leastIndependence, double leastOfMore = 0.0);
    /// The next choice may begin with any number of columns.
    void ForgetChoice() { nbChosen_ = 0; }
    /// Of each column whether it was found independent, as 1 or 0.
    std::vector<int> GetChoice() const { return {isChosen_.begin(), isChosen_.end()}; }
    void SetChoice(const std::vector<int>& choice) {
        isChosen_.assign(choice.begin(), choice.end());
        nbChosen_ = static_cast<int>(std::ranges::count(choice, 1));
    }
    /// Length, up to one, that a column has for the next choice.
    void SetWeight(int j, double weight) { weights_[j] = weight; }
    bool IsChosen(int j) const { return isChosen_[j]; }
    int GetRank() const { return rank_; }
    int GetNbColumns() const { return nbColumns_; }

    /// Moves x to the nearest solution for the right-hand sides c; then Z · multipliers is the way that x went.
    void Project(const double* c, double* x, double* multipliers);

    /// Takes from x what lies along the columns.
    void RemoveColumns(double* x) const;

private:
    void Orthogonalize(double leastIndependence, double leastOfMore);
    double& R(int i, int k) { return triangle_[i * nbColumns_ + k]; }

    int size_ = 0;
    int nbColumns_ = 0;
    int rank_ = 0;
    std::vector<double> columns_;  // after `Factorize` the first ones, in the order of `order_`, are orthonormal
    std::vector<double> scale_;    // by which each column was multiplied to get its length; 0: it was zero
    std::vector<char> isChosen_;
    int nbChosen_ = 0;
    std::vector<double> weights_;
    std::vector<int> order_;
    std::vector<double> lengths_;   // squared, of what is left of each column
    std::vector<double> triangle_;  // scaled column k = Σ direction i · R(i, k)
    std::vector<double> work_;
};
