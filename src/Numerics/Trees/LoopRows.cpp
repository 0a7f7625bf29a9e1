#include "Numerics/Trees/LoopRows.h"

#include <algorithm>
#include <cmath>
#include <utility>

void LoopRows::Clear(int nbCoordinates) {
    nbCoordinates_ = nbCoordinates;
    nbTreeBlocks_ = nbBlocks_ = (nbCoordinates + 3) / 4;
    leavesRowsOut_ = false;
    rows_.clear();
    parts_.clear();
}

void LoopRows::Add(const std::vector<ImpulseBlock>& blocks, double alone, double softness) {
    const int first = parts_.size();
    for (const ImpulseBlock& block : blocks)
        parts_.push_back({block.index / 4, block.rows[0]});
    rows_.push_back({first, static_cast<int>(parts_.size()), softness, alone});
}

void LoopRows::Add(std::span<const double> values, double weight) {
    const int first = parts_.size();
    double square = 0.0;
    const auto get = [&](std::size_t i) { return i < values.size() ? values[i] : 0.0; };
    for (std::size_t i = 0; i < values.size(); i += 4) {
        const Four part{get(i), get(i + 1), get(i + 2), get(i + 3)};
        const double size = Sum(part * part);
        square += size;
        if (size > 0.0) parts_.push_back({static_cast<int>(i / 4), part});
    }
    rows_.push_back({first, static_cast<int>(parts_.size()), 0.0, square / (weight * weight)});
}

void LoopRows::Factorize(double leastNews) {
    FindGroups();
    for (int i = 0; i < GetNbRows(); ++i)
        leavesRowsOut_ |= !Take(i, leastNews);
}

/// What each row has still to say follows from what has been taken, but for rounding.
double LoopRows::Choose(double leastNews, int usualRank, double leastOfMore) {
    FindGroups();
    news_.clear();
    for (const Row& row : rows_) {
        double square = 0.0;
        for (int i = row.firstPart; i < row.endPart; ++i)
            square += Sum(parts_[i].values * parts_[i].values);
        news_.push_back(square > 0.0 ? square / row.alone : -1.0);
    }
    constexpr double done = -1.0;
    double leftOut = 0.0;
    while (true) {
        const auto best = std::ranges::max_element(news_);
        if (best == news_.end() || *best == done) return leftOut;
        const double news = std::exchange(*best, done);
        const int number = best - news_.begin();
        const Row& taken = rows_[number];
        if (!Take(number, GetRank() < usualRank ? leastNews : std::max(leastNews, leastOfMore))) {
            leftOut = std::max(leftOut, news);
            continue;
        }
        const Four* held = &basis_[taken.basis];
        for (int j = 0; j < GetNbRows(); ++j) {
            const Row& row = rows_[j];
            if (news_[j] == done || row.group != taken.group) continue;
            Four product{};
            for (int i = row.firstPart; i < row.endPart; ++i)
                product += held[indexInGroup_[parts_[i].block]] * parts_[i].values;
            news_[j] = std::max(news_[j] - Sum(product) * Sum(product) / row.alone, 0.0);
        }
    }
}

/// Rows that meet in a block belong together, and see all blocks of their group.
void LoopRows::FindGroups() {
    order_.clear();
    basis_.clear();
    factors_.clear();
    sets_.Reset(nbTreeBlocks_);
    groupOf_.assign(nbTreeBlocks_, -1);
    indexInGroup_.assign(nbTreeBlocks_, 0);
    for (const Row& row : rows_) {
        for (int i = row.firstPart; i < row.endPart; ++i) {
            sets_.Join(parts_[row.firstPart].block, parts_[i].block);
            groupOf_[parts_[i].block] = 0;
        }
    }
    groups_.clear();
    for (int block = 0; block < nbTreeBlocks_; ++block) {
        if (groupOf_[block] < 0) continue;
        const int first = sets_.Find(block);
        if (first == block) groups_.emplace_back();
        groupOf_[block] = first == block ? static_cast<int>(groups_.size()) - 1 : groupOf_[first];
        indexInGroup_[block] = groups_[groupOf_[block]].nbBlocks++;
    }
    for (Row& row : rows_) {
        if (row.firstPart == row.endPart) continue;
        row.group = groupOf_[parts_[row.firstPart].block];
        Group& group = groups_[row.group];
        if (row.softness > 0.0) row.ownCoordinate = 4 * group.nbBlocks + group.nbSoftRows++;
    }
    int nbBlocks = 0;
    for (Group& group : groups_) {
        group.firstBlock = nbBlocks;
        nbBlocks += group.nbBlocks += (group.nbSoftRows + 3) / 4;
    }
    blocksOfGroups_.assign(nbBlocks, -1);
    for (int block = 0; block < nbTreeBlocks_; ++block) {
        if (groupOf_[block] >= 0) blocksOfGroups_[groups_[groupOf_[block]].firstBlock + indexInGroup_[block]] = block;
    }
    for (int& block : blocksOfGroups_) {
        if (block < 0) block = nbBlocks_++;
    }
}

/// Adds a row to the basis. False: it says next to nothing besides those that are there.
bool LoopRows::Take(int number, double leastNews) {
    constexpr double rounding = 1e-14;  // of rows that give way, which always say something
    Row& row = rows_[number];
    row.basis = basis_.size();
    row.factor = factors_.size();
    double rest = row.softness;
    if (row.group >= 0) {
        Group& group = groups_[row.group];
        const int n = group.nbBlocks;
        row.previous = group.lastRow;
        basis_.resize(basis_.size() + n);
        Four* own = &basis_[row.basis];
        for (int i = row.firstPart; i < row.endPart; ++i)
            own[indexInGroup_[parts_[i].block]] += parts_[i].values;
        if (row.ownCoordinate >= 0) own[row.ownCoordinate / 4][row.ownCoordinate % 4] = std::sqrt(row.softness);
        const auto measure = [&] {
            Four squares{};
            for (int i = 0; i < n; ++i)
                squares += own[i] * own[i];
            return Sum(squares);
        };
        const auto subtract = [&](double share, const Four* other) {
            for (int i = 0; share != 0.0 && i < n; ++i)
                own[i] -= share * other[i];
        };
        const double whole = measure();
        for (int k = row.previous; k >= 0; k = rows_[k].previous) {
            const Four* other = &basis_[rows_[k].basis];
            Four product{};
            for (int i = row.firstPart; i < row.endPart; ++i)
                product += parts_[i].values * other[indexInGroup_[parts_[i].block]];
            factors_.push_back(Sum(product));
            subtract(factors_.back(), other);
        }
        rest = measure();
        constexpr double much = 0.5;  // less than that is left with rounding errors of the rest; once more is enough
        std::size_t factor = row.factor;
        for (int k = row.previous; k >= 0 && rest < much * whole; k = rows_[k].previous) {
            const Four* other = &basis_[rows_[k].basis];
            Four product{};
            for (int i = 0; i < n; ++i)
                product += own[i] * other[i];
            factors_[factor++] += Sum(product);
            subtract(Sum(product), other);
        }
        if (rest < much * whole) rest = measure();
    }
    if (!(rest > (row.softness > 0.0 ? rounding : leastNews) * (row.alone + row.softness))) {
        row.inverseSize = 0.0;
        basis_.resize(row.basis);
        factors_.resize(row.factor);
        return false;
    }
    row.inverseSize = 1.0 / std::sqrt(rest);
    for (std::size_t i = row.basis; i < basis_.size(); ++i)
        basis_[i] *= row.inverseSize;
    if (row.group >= 0) groups_[row.group].lastRow = number;
    order_.push_back(number);
    return true;
}

void LoopRows::Hold(std::vector<ImpulseBlock>& blocks, std::size_t first, int nbRows) const {
    const std::size_t end = blocks.size();
    // All ways to a root that meet loops there belong to one group, so two bodies see two groups at most.
    for (std::size_t i = first; i < end; ++i) {
        const int number = blocks[i].index < 0 ? -1 : groupOf_[blocks[i].index / 4];
        if (number < 0) continue;
        const Group& group = groups_[number];
        const std::size_t start = blocks.size();
        for (int k = 0; k < group.nbBlocks; ++k)
            blocks.push_back({4 * blocksOfGroups_[group.firstBlock + k], {}});
        for (std::size_t k = i; k < end; ++k) {
            if (blocks[k].index < 0 || groupOf_[blocks[k].index / 4] != number) continue;
            ImpulseBlock& whole = blocks[start + indexInGroup_[blocks[k].index / 4]];
            std::copy_n(blocks[k].rows, nbRows, whole.rows);
            blocks[k].index = -1;
        }
        for (int k = group.lastRow; k >= 0; k = rows_[k].previous) {
            const Four* held = &basis_[rows_[k].basis];
            for (int r = 0; r < nbRows; ++r) {
                Four product{};
                for (int b = 0; b < group.nbBlocks; ++b)
                    product += held[b] * blocks[start + b].rows[r];
                const double share = Sum(product);
                for (int b = 0; b < group.nbBlocks; ++b)
                    blocks[start + b].rows[r] -= share * held[b];
            }
        }
    }
    const auto own = blocks.begin() + static_cast<std::ptrdiff_t>(first);
    blocks.erase(std::remove_if(own, blocks.end(), [](const ImpulseBlock& block) { return block.index < 0; }),
                 blocks.end());
}

/// How fast a row of the basis is.
double LoopRows::MeasureSpeed(const Row& row, const Four* changes) const {
    if (row.group < 0) return 0.0;
    const Group& group = groups_[row.group];
    Four product{};
    for (int b = 0; b < group.nbBlocks; ++b)
        product += basis_[row.basis + b] * changes[blocksOfGroups_[group.firstBlock + b]];
    return Sum(product);
}

void LoopRows::Change(const Row& row, double share, Four* changes) const {
    if (row.group < 0) return;
    const Group& group = groups_[row.group];
    for (int b = 0; b < group.nbBlocks; ++b)
        changes[blocksOfGroups_[group.firstBlock + b]] += share * basis_[row.basis + b];
}

/// Each row that counts, with the changes in blocks.
template <class Visit>
void LoopRows::VisitAll(double* changes, Visit visit) const {
    changes_.assign(nbBlocks_, Four{});
    for (int i = 0; i < nbCoordinates_; ++i)
        changes_[i / 4][i % 4] = changes[i];
    for (const int i : order_)
        visit(i, changes_.data());
    for (int i = 0; i < nbCoordinates_; ++i)
        changes[i] = changes_[i / 4][i % 4];
}

void LoopRows::Hold(double* changes) const {
    VisitAll(changes, [&](int i, Four* all) { Change(rows_[i], -MeasureSpeed(rows_[i], all), all); });
}

/// C Cᵀ + R = L Lᵀ, where the rows of L are the factors.
void LoopRows::Solve(double* x, double* changes) const {
    for (const int i : order_) {
        std::size_t factor = rows_[i].factor;
        for (int k = rows_[i].previous; k >= 0; k = rows_[k].previous)
            x[i] -= factors_[factor++] * x[k];
        x[i] *= rows_[i].inverseSize;
    }
    if (changes) {
        VisitAll(changes, [&](int i, Four* all) {
            x[i] -= MeasureSpeed(rows_[i], all);
            Change(rows_[i], x[i], all);
        });
    }
    for (auto i = order_.rbegin(); i != order_.rend(); ++i) {
        x[*i] *= rows_[*i].inverseSize;
        std::size_t factor = rows_[*i].factor;
        for (int k = rows_[*i].previous; k >= 0; k = rows_[k].previous)
            x[k] -= factors_[factor++] * x[*i];
    }
    for (int i = 0; i < GetNbRows(); ++i) {
        if (!Counts(i)) x[i] = 0.0;
    }
}
