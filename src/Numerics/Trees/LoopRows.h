#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "Numerics/Trees/RowGroups.h"

/// Rows that tie the coordinates of trees to each other, and go on holding whatever else pushes there: an orthonormal
/// basis of what they hold (Gram and Schmidt). Rows that say nothing new, or nearly nothing, are left out: joints that
/// only rounding keeps from fitting exactly would block each other otherwise.
///
/// It tells news from rounding that are a millionth of what `LoopSystem` can see, and takes far longer for many rows.
class LoopRows : public RowGroups {
public:
    /// Adds a row, which stands in all coordinates. The weight is the size that it counts for.
    void Add(std::span<const double> values, double weight = 1.0, double softness = 0.0);
    /// The first of those come first that say the same. News are squares.
    void Factorize(double leastNews);
    /// The most independent ones come first. If there are more than a given number, they have to be more independent.
    /// Returns the greatest news among those left out.
    double Choose(double leastNews, int usualRank = 0, double leastOfMore = 0.0);

    /// Takes out of what stands in all coordinates what is held here.
    void Hold(double* changes) const;
    /// From the speeds of all rows to the impulses that cause them, in place. What is there already may be given; it
    /// changes as little as possible.
    void Solve(double* x, double* changes = nullptr) const;

private:
    /// Of a group. Its rows are C = L Q, where those of Q are the basis: C Cᵀ + R = L Lᵀ, without the diagonal of L.
    struct Basis {
        int nbRows = 0;                     // that count
        std::size_t rows = 0, factors = 0;  // in `basis_` and `factors_`
    };

    void BeginBases();
    bool Take(int number, double leastNews);
    std::uint64_t FindRegions(const Row& row) const;
    double TakeOutOthers(const Row& row);
    template <class Visit>
    void WithValues(const Group& group, double* changes, const Visit& visit) const;

    const Basis& GetBasis(const Group& group) const { return bases_[&group - groups_.data()]; }
    std::size_t GetRow(const Group& group, int place) const {
        return GetBasis(group).rows + static_cast<std::size_t>(place) * group.nbBlocks;
    }
    std::size_t GetFactors(const Group& group, int place) const {
        return GetBasis(group).factors + static_cast<std::size_t>(place) * group.GetStride();
    }

    std::vector<Basis> bases_;
    std::vector<int> order_;              // rows of each group that count, in the order in which they have been taken
    std::vector<std::uint64_t> regions_;  // of these: where the basis has something of them
    Fours basis_, factors_;
    std::vector<double> news_;       // work space
    mutable Fours values_, shares_;  // likewise
};
