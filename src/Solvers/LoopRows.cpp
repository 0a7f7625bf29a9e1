#include "Solvers/LoopRows.h"

#include <algorithm>
#include <cmath>

namespace {

/// What a row has to say besides the others, as a share of what it says alone; squares.
constexpr double leastNews = 1e-7, rounding = 1e-14;

double Sum(const Four& v) {
    return (v[0] + v[1]) + (v[2] + v[3]);
}

}  // namespace

void LoopRows::Clear(int nbBlocks) {
    nbTreeBlocks_ = nbBlocks_ = nbBlocks;
    leavesRowsOut_ = false;
    rows_.clear();
    parts_.clear();
    basis_.clear();
    factors_.clear();
}

void LoopRows::Add(const std::vector<ImpulseBlock>& blocks, double softness, double alone) {
    const int first = static_cast<int>(parts_.size());
    parts_.insert(parts_.end(), blocks.begin(), blocks.end());
    rows_.push_back({first, static_cast<int>(parts_.size()), softness, alone});
}

void LoopRows::Factorize() {
    FindGroups();
    for (Row& row : rows_)
        AddToBasis(row);
}

/// Rows that meet in a block belong together, and see all blocks of their group.
void LoopRows::FindGroups() {
    sets_.Reset(nbTreeBlocks_);
    groupOf_.assign(nbTreeBlocks_, -1);
    placeInGroup_.assign(nbTreeBlocks_, 0);
    const auto getBlock = [&](int part) { return parts_[part].place / 4; };
    for (const Row& row : rows_) {
        for (int i = row.firstPart; i < row.endPart; ++i) {
            sets_.Join(getBlock(row.firstPart), getBlock(i));
            groupOf_[getBlock(i)] = 0;
        }
    }
    groups_.clear();
    for (int block = 0; block < nbTreeBlocks_; ++block) {
        if (groupOf_[block] < 0) continue;
        const int first = sets_.Find(block);
        if (first == block) groups_.emplace_back();
        groupOf_[block] = first == block ? static_cast<int>(groups_.size()) - 1 : groupOf_[first];
        placeInGroup_[block] = groups_[groupOf_[block]].nbBlocks++;
    }
    for (int k = 0; k < static_cast<int>(rows_.size()); ++k) {
        Row& row = rows_[k];
        if (row.firstPart == row.endPart) continue;
        row.group = groupOf_[getBlock(row.firstPart)];
        Group& group = groups_[row.group];
        row.previous = group.lastRow;
        group.lastRow = k;
        if (row.softness > 0.0) row.ownCoordinate = 4 * group.nbBlocks + group.nbSoftRows++;
    }
    int nbBlocks = 0;
    for (Group& group : groups_) {
        group.firstBlock = nbBlocks;
        nbBlocks += group.nbBlocks += (group.nbSoftRows + 3) / 4;
    }
    blocksOfGroups_.assign(nbBlocks, -1);
    for (int block = 0; block < nbTreeBlocks_; ++block) {
        if (groupOf_[block] >= 0) blocksOfGroups_[groups_[groupOf_[block]].firstBlock + placeInGroup_[block]] = block;
    }
    for (int& block : blocksOfGroups_) {
        if (block < 0) block = nbBlocks_++;
    }
}

void LoopRows::AddToBasis(Row& row) {
    if (row.firstPart == row.endPart) {  // nothing can move there
        row.inverseSize = row.softness > 0.0 ? 1.0 / std::sqrt(row.softness) : 0.0;
        leavesRowsOut_ |= row.softness == 0.0;
        return;
    }
    const int n = groups_[row.group].nbBlocks;
    row.basis = basis_.size();
    row.factor = factors_.size();
    basis_.resize(basis_.size() + n);
    Four* own = &basis_[row.basis];
    for (int i = row.firstPart; i < row.endPart; ++i)
        own[placeInGroup_[parts_[i].place / 4]] += parts_[i].rows[0];
    if (row.ownCoordinate >= 0) own[row.ownCoordinate / 4][row.ownCoordinate % 4] = std::sqrt(row.softness);
    for (const bool isAgain : {false, true}) {  // twice is enough to make it orthogonal
        std::size_t factor = row.factor;
        for (int k = row.previous; k >= 0; k = rows_[k].previous, ++factor) {
            const Four* other = &basis_[rows_[k].basis];
            Four product{};
            for (int i = 0; i < n; ++i)
                product += own[i] * other[i];
            const double share = Sum(product);
            for (int i = 0; i < n; ++i)
                own[i] -= share * other[i];
            if (isAgain) {
                factors_[factor] += share;
            } else {
                factors_.push_back(share);
            }
        }
    }
    Four squares{};
    for (int i = 0; i < n; ++i)
        squares += own[i] * own[i];
    const double rest = Sum(squares);
    const bool isOld = row.softness == 0.0 && rest < leastNews * row.alone;
    leavesRowsOut_ |= isOld;
    row.inverseSize = isOld || !(rest > rounding * (row.alone + row.softness)) ? 0.0 : 1.0 / std::sqrt(rest);
    for (int i = 0; i < n; ++i)
        own[i] *= row.inverseSize;
}

void LoopRows::Hold(std::vector<ImpulseBlock>& blocks, std::size_t first, int nbRows) const {
    const std::size_t end = blocks.size();
    // All ways to a root that meet loops there belong to one group, so two bodies see two groups at most.
    for (std::size_t i = first; i < end; ++i) {
        const int number = blocks[i].place < 0 ? -1 : groupOf_[blocks[i].place / 4];
        if (number < 0) continue;
        const Group& group = groups_[number];
        const std::size_t start = blocks.size();
        for (int k = 0; k < group.nbBlocks; ++k)
            blocks.push_back({4 * blocksOfGroups_[group.firstBlock + k], {}});
        for (std::size_t k = i; k < end; ++k) {
            if (blocks[k].place < 0 || groupOf_[blocks[k].place / 4] != number) continue;
            ImpulseBlock& whole = blocks[start + placeInGroup_[blocks[k].place / 4]];
            std::copy_n(blocks[k].rows, nbRows, whole.rows);
            blocks[k].place = -1;
        }
        for (int k = group.lastRow; k >= 0; k = rows_[k].previous) {
            if (rows_[k].inverseSize == 0.0) continue;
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
    blocks.erase(std::remove_if(own, blocks.end(), [](const ImpulseBlock& block) { return block.place < 0; }),
                 blocks.end());
}

/// C Cᵀ + R = L Lᵀ, where the rows of L are the factors.
void LoopRows::Solve(double* x) const {
    for (std::size_t i = 0; i < rows_.size(); ++i) {
        std::size_t factor = rows_[i].factor;
        for (int k = rows_[i].previous; k >= 0; k = rows_[k].previous)
            x[i] -= factors_[factor++] * x[k];
        x[i] *= rows_[i].inverseSize;
    }
    for (std::size_t i = rows_.size(); i-- > 0;) {
        x[i] *= rows_[i].inverseSize;
        std::size_t factor = rows_[i].factor;
        for (int k = rows_[i].previous; k >= 0; k = rows_[k].previous)
            x[k] -= factors_[factor++] * x[i];
    }
}
