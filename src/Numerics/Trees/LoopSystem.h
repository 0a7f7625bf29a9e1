#pragma once

#include <cstddef>
#include <vector>

#include "Numerics/Trees/ImpulseBlock.h"
#include "Numerics/Trees/RowGroups.h"

/// Rows that close the loops of a mechanism, however many, as in a net. Those that say nothing new, or nearly nothing,
/// are left out: joints that only rounding keeps from fitting exactly would block each other otherwise.
///
/// With C the rows in the coordinates of the trees and R their softness, C Cᵀ + R tells how they answer each other. It
/// is factorised into L D Lᵀ, column by column. What is left of the matrix, but for the last columns, which leave it
/// together, shows what the other rows have still to say.
class LoopSystem : public RowGroups {
public:
    /// News that can be told from rounding errors, as the square of a share.
    static constexpr double rounding = 1e-12;

    /// Adds a row, the first of those in the blocks.
    void Add(const std::vector<ImpulseBlock>& blocks, double softness);
    /// Finds out how the rows answer each other, once all have been added.
    void Prepare();
    /// Chooses which of them count, by the square of what each sees of its bodies without any joints. One that is to
    /// count for nothing sees endlessly much.
    void Choose(double leastNews, const std::vector<double>& alone);

    /// Takes out of rows what is held here; they are in the blocks from the first one on.
    void Hold(std::vector<ImpulseBlock>& blocks, std::size_t first, int nbRows) const;
    /// From the speeds of all rows to the impulses that cause them, in place.
    void Solve(double* x) const;

private:
    void FindAnswers();
    void BeginElimination();
    bool Take(Row& row, double leastNews);
    double MeasureRest(const Row& row);
    void TakeOutColumns();
    void TakeOut(const Group& group, Four* values) const;
    void SolveGroup(const Group& group, double* x) const;

    /// Of one of the matrices below.
    std::size_t GetLine(const Group& group, int place) const {
        return matrixOf_[&group - groups_.data()] + static_cast<std::size_t>(place) * group.GetStride();
    }
    const Row& GetRow(const Group& group, int place) const { return rows_[members_[group.firstRow + place]]; }

    std::vector<int> members_;           // rows of the groups
    std::vector<std::size_t> matrixOf_;  // of the groups: where it begins
    Fours answers_, rest_;               // lower halves: the matrix, and what is left of it
    Fours factors_;                      // L without its diagonal, column by column
    struct Stretch {
        int first, end;
    };
    std::vector<Stretch> stretches_;  // in fours, by place: where a column of L has something; the rest is not written
    std::vector<int> order_, nbTaken_;  // places of the rows that count, as they have been taken, and how many
    std::vector<double> areOpen_;       // 1: the row has not been taken yet
    double leastNews_ = 0.0;
    std::vector<double> alone_;
    /// The last ones that have been taken, which are not out of the rest yet, and what each row has of them.
    static constexpr int mostColumns = 8;
    Fours columns_, shares_;
    int nbColumns_ = 0, columnsOf_ = -1;  // how many, and of which group
    mutable Fours values_, unknowns_;     // work space
    mutable std::vector<double> speeds_;  // likewise
};
