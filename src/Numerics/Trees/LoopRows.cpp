#include "Numerics/Trees/LoopRows.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <ranges>
#include <utility>

namespace {

/// Rows of a basis stand one after the other: what they see of some values. Four at a time, so that the processor need
/// not wait for each sum.
[[gnu::always_inline]] inline void MeasureShares(int nbRows, int nbFours, const Four* rows, const Four* values,
                                                 double* shares) {
    int k = 0;
    for (; k + 4 <= nbRows; k += 4, rows += 4 * nbFours) {
        const Four *a = rows, *b = a + nbFours, *c = b + nbFours, *d = c + nbFours;
        Four ofA{}, ofB{}, ofC{}, ofD{};
        for (int i = 0; i < nbFours; ++i) {
            ofA += a[i] * values[i];
            ofB += b[i] * values[i];
            ofC += c[i] * values[i];
            ofD += d[i] * values[i];
        }
        shares[k] = Sum(ofA);
        shares[k + 1] = Sum(ofB);
        shares[k + 2] = Sum(ofC);
        shares[k + 3] = Sum(ofD);
    }
    for (; k < nbRows; ++k, rows += nbFours)
        shares[k] = Multiply(nbFours, rows, values);
}

/// Adds each of them as often as its share says, or takes it away.
[[gnu::always_inline]] inline void AddShares(double sign, int nbRows, int nbFours, const Four* rows,
                                             const double* shares, Four* values) {
    int k = 0;
    for (; k + 4 <= nbRows; k += 4, rows += 4 * nbFours) {
        const Four *a = rows, *b = a + nbFours, *c = b + nbFours, *d = c + nbFours;
        const double ofA = sign * shares[k], ofB = sign * shares[k + 1], ofC = sign * shares[k + 2],
                     ofD = sign * shares[k + 3];
        for (int i = 0; i < nbFours; ++i)
            values[i] += (ofA * a[i] + ofB * b[i]) + (ofC * c[i] + ofD * d[i]);
    }
    for (; k < nbRows; ++k, rows += nbFours)
        AddMultiple(nbFours, sign * shares[k], rows, values);
}

/// Leaves of some values what they do not see, and tells the rest.
[[gnu::always_inline]] inline void TakeOut(int nbRows, int nbFours, const Four* rows, Four* values, double* shares) {
    MeasureShares(nbRows, nbFours, rows, values, shares);
    AddShares(-1.0, nbRows, nbFours, rows, shares, values);
}

}  // namespace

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

void LoopRows::Add(std::span<const double> values, double weight, double softness) {
    const int first = parts_.size();
    double square = 0.0;
    const auto get = [&](std::size_t i) { return i < values.size() ? values[i] : 0.0; };
    for (std::size_t i = 0; i < values.size(); i += 4) {
        const Four part{get(i), get(i + 1), get(i + 2), get(i + 3)};
        const double size = Sum(part * part);
        square += size;
        if (size > 0.0) parts_.push_back({static_cast<int>(i / 4), part});
    }
    rows_.push_back({first, static_cast<int>(parts_.size()), softness, square / (weight * weight)});
}

/// Where some are left out, weak ones count only for what no other tells clearly: in a dead centre a row that says
/// little there would take the place of one that says it well. So would, among the weak ones, one that only leans a
/// little to where the others hold: each round asks for less.
void LoopRows::Factorize(double leastNews) {
    constexpr double clear = 0.25, fall = 0.01;
    FindGroups();
    for (int i = 0; i < GetNbRows(); ++i)
        leavesRowsOut_ |= !Take(i, leastNews);
    const auto isWeak = [&](int i) { return Counts(i) && GetNews(i) < clear; };
    if (!leavesRowsOut_ || std::ranges::none_of(std::views::iota(0, GetNbRows()), isWeak)) return;
    FindGroups();
    weak_.resize(GetNbRows());
    std::iota(weak_.begin(), weak_.end(), 0);
    for (double least = clear; !weak_.empty(); least = std::max(fall * least, leastNews)) {
        std::erase_if(weak_, [&](int i) { return Take(i, least); });
        if (least == leastNews) break;
    }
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
        const Four* held = &basis_[groups_[taken.group].GetBasis(taken.place)];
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
    rank_ = 0;
    nbBlocks_ = nbTreeBlocks_;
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
        ++group.mostRows;
        if (row.softness > 0.0) row.ownCoordinate = 4 * group.nbBlocks + group.nbSoftRows++;
    }
    int nbBlocks = 0, nbRows = 0;
    std::size_t basis = 0, factors = 0;
    for (Group& group : groups_) {
        group.firstBlock = nbBlocks;
        nbBlocks += group.nbBlocks += (group.nbSoftRows + 3) / 4;
        group.firstRow = nbRows;
        nbRows += group.mostRows;
        group.basis = basis;
        basis += static_cast<std::size_t>(group.mostRows) * group.nbBlocks;
        group.factors = factors;
        factors += static_cast<std::size_t>(group.mostRows) * group.GetStride();
    }
    order_.resize(nbRows);
    basis_.Resize(basis);
    factors_.Resize(factors);
    blocksOfGroups_.assign(nbBlocks, -1);
    for (int block = 0; block < nbTreeBlocks_; ++block) {
        if (groupOf_[block] >= 0) blocksOfGroups_[groups_[groupOf_[block]].firstBlock + indexInGroup_[block]] = block;
    }
    for (int& block : blocksOfGroups_) {
        if (block < 0) block = nbBlocks_++;
    }
}

/// Writes what a row says besides the others of its group behind these in the basis. Returns its square.
double LoopRows::TakeOutOthers(const Row& row) {
    constexpr double much = 0.5;  // less than that is left with rounding errors of the rest; once more is enough
    const Group& group = groups_[row.group];
    const int nbOthers = group.nbRows, n = group.nbBlocks, stride = group.GetStride();
    const Four* const basis = &basis_[group.basis];
    Four *own = &basis_[group.GetBasis(nbOthers)], *factors = &factors_[group.GetFactors(nbOthers)];
    std::fill_n(own, n, Four{});
    for (int i = row.firstPart; i < row.endPart; ++i)
        own[indexInGroup_[parts_[i].block]] += parts_[i].values;
    if (row.ownCoordinate >= 0) ToNumbers(own)[row.ownCoordinate] = std::sqrt(row.softness);
    std::fill_n(factors, stride, Four{});
    shares_.SetZero(stride);
    double rest = 0.0;
    DoFast([&] {
        const double whole = Multiply(n, own, own);
        rest = whole;
        for (int round = 0; nbOthers > 0 && (round == 0 || (round == 1 && rest < much * whole)); ++round) {
            ::TakeOut(nbOthers, n, basis, own, ToNumbers(&shares_[0]));
            AddMultiple(stride, 1.0, &shares_[0], factors);
            rest = Multiply(n, own, own);
        }
    });
    return rest;
}

/// Adds a row to the basis. False: it says next to nothing besides those that are there.
bool LoopRows::Take(int number, double leastNews) {
    constexpr double rounding = 1e-14;  // of rows that give way, which always say something
    Row& row = rows_[number];
    const double rest = row.group < 0 ? row.softness : TakeOutOthers(row);
    if (!(rest > (row.softness > 0.0 ? rounding : leastNews) * (row.alone + row.softness))) {
        row.inverseSize = 0.0;
        return false;
    }
    row.inverseSize = 1.0 / std::sqrt(rest);
    ++rank_;
    if (row.group < 0) return true;
    Group& group = groups_[row.group];
    row.place = group.nbRows++;
    order_[group.firstRow + row.place] = number;
    for (Four& values : std::span(&basis_[group.GetBasis(row.place)], group.nbBlocks))
        values *= row.inverseSize;
    return true;
}

void LoopRows::Hold(std::vector<ImpulseBlock>& blocks, std::size_t first, int nbRows) const {
    const std::size_t end = blocks.size();
    // All ways to a root that meet loops there belong to one group, so two bodies see two groups at most.
    for (std::size_t i = first; i < end; ++i) {
        const int number = blocks[i].index < 0 ? -1 : groupOf_[blocks[i].index / 4];
        if (number < 0) continue;
        const Group& group = groups_[number];
        const int n = group.nbBlocks;
        values_.SetZero(static_cast<std::size_t>(nbRows) * n);
        for (std::size_t k = i; k < end; ++k) {
            if (blocks[k].index < 0 || groupOf_[blocks[k].index / 4] != number) continue;
            for (int r = 0; r < nbRows; ++r)
                values_[r * n + indexInGroup_[blocks[k].index / 4]] = blocks[k].rows[r];
            blocks[k].index = -1;
        }
        for (int r = 0; r < nbRows; ++r)
            TakeOut(group, &values_[r * n]);
        for (int k = 0; k < n; ++k) {
            ImpulseBlock& block = blocks.emplace_back(4 * blocksOfGroups_[group.firstBlock + k]);
            for (int r = 0; r < nbRows; ++r)
                block.rows[r] = values_[r * n + k];
        }
    }
    const auto own = blocks.begin() + static_cast<std::ptrdiff_t>(first);
    blocks.erase(std::remove_if(own, blocks.end(), [](const ImpulseBlock& block) { return block.index < 0; }),
                 blocks.end());
}

/// Leaves of some values what the rows do not see.
void LoopRows::TakeOut(const Group& group, Four* values) const {
    shares_.Resize(group.GetStride());
    DoFast([&] { ::TakeOut(group.nbRows, group.nbBlocks, &basis_[group.basis], values, ToNumbers(&shares_[0])); });
}

/// The changes that the rows of a group see, in its blocks, while `visit` works on them.
template <class Visit>
void LoopRows::WithValues(const Group& group, double* changes, const Visit& visit) const {
    const auto forEach = [&](const auto& copy) {
        for (int b = 0; b < group.nbBlocks; ++b) {
            const int first = 4 * blocksOfGroups_[group.firstBlock + b];
            for (int i = first; i < std::min(first + 4, nbCoordinates_); ++i)
                copy(changes[i], ToNumbers(&values_[b])[i - first]);
        }
    };
    values_.SetZero(group.nbBlocks);
    forEach([](double change, double& value) { value = change; });
    visit(&values_[0]);
    forEach([](double& change, double value) { change = value; });
}

void LoopRows::Hold(double* changes) const {
    for (const Group& group : groups_)
        WithValues(group, changes, [&](Four* values) { TakeOut(group, values); });
}

void LoopRows::Solve(double* x, double* changes) const {
    for (int i = 0; i < GetNbRows(); ++i) {
        const Row& row = rows_[i];
        if (!Counts(i)) x[i] = 0.0;
        if (row.group < 0) x[i] *= row.inverseSize * row.inverseSize;
    }
    for (const Group& group : groups_) {
        const int* const order = order_.data() + group.firstRow;
        const int stride = group.GetStride();
        shares_.SetZero(2 * stride);
        double *own = ToNumbers(&shares_[0]), *seen = own + 4 * stride;
        for (int k = 0; k < group.nbRows; ++k)
            own[k] = x[order[k]];
        DoFast([&] {
            for (int k = 0; k < group.nbRows; ++k) {
                const Four* factors = &factors_[group.GetFactors(k)];
                if (k >= 4) own[k] -= Multiply(k / 4, factors, &shares_[0]);
                for (int i = k / 4 * 4; i < k; ++i)
                    own[k] -= ToNumbers(factors)[i] * own[i];
                own[k] *= rows_[order[k]].inverseSize;
            }
        });
        if (changes) {
            WithValues(group, changes, [&](Four* values) {
                DoFast([&] {
                    MeasureShares(group.nbRows, group.nbBlocks, &basis_[group.basis], values, seen);
                    for (int k = 0; k < group.nbRows; ++k)
                        own[k] -= seen[k];
                    AddShares(1.0, group.nbRows, group.nbBlocks, &basis_[group.basis], own, values);
                });
            });
        }
        DoFast([&] {
            for (int k = group.nbRows; k-- > 0;) {
                own[k] *= rows_[order[k]].inverseSize;
                AddMultiple((k + 3) / 4, -own[k], &factors_[group.GetFactors(k)], &shares_[0]);
            }
        });
        for (int k = 0; k < group.nbRows; ++k)
            x[order[k]] = own[k];
    }
}
