#include "Support/CholeskyPanels.h"

#include <algorithm>
#include <cmath>

void CholeskyPanels::Build(int size, const int* starts, const int* rows, const double* values) {
    panels_.clear();
    rows_.clear();
    roughEntries_.clear();
    panelOfColumn_.resize(size);
    const auto count = [&](int column) { return starts[column + 1] - starts[column]; };
    std::size_t nbEntries = 0;
    for (int first = 0, end; first < size; first = end) {
        // The next column has the same rows but for this one's own.
        for (end = first + 1; end < size && end - first < mostColumns; ++end) {
            const bool isNext = count(end - 1) > 1 && rows[starts[end - 1] + 1] == end;
            if (!isNext || count(end - 1) != count(end) + 1) break;
        }
        const int width = end - first, nbRows = count(end - 1) - 1;
        panels_.push_back({first, width, static_cast<int>(rows_.size()), nbRows, nbEntries});
        rows_.insert(rows_.end(), rows + starts[end - 1] + 1, rows + starts[end]);
        std::fill(panelOfColumn_.begin() + first, panelOfColumn_.begin() + end, static_cast<int>(panels_.size()) - 1);
        nbEntries += static_cast<std::size_t>(width) * (width + nbRows);
    }
    entries_.assign(nbEntries, 0.0);
    for (const Panel& panel : panels_) {
        for (int c = 0; c < panel.width; ++c) {
            const double* value = values + starts[panel.first + c];
            for (int r = c; r < panel.width + panel.nbRows; ++r)
                entries_[panel.entries + r * panel.width + c] = *value++;
        }
    }
}

namespace {

/// One panel of a substitution, with a fixed number of columns: L y = b.
template <int width, class Four, class Scalar>
[[gnu::always_inline]] inline void GoForward(const Scalar* l, const int* rows, int nbRows, Four* own, Four* y) {
    for (int c = 0; c < width; ++c, l += width) {
        for (int k = 0; k < c; ++k)
            own[c] -= l[k] * own[k];
        own[c] *= Scalar(1) / l[c];
    }
    Four solved[width];
    std::copy_n(own, width, solved);
    for (int r = 0; r < nbRows; ++r, l += width) {
        Four sum = l[0] * solved[0];
        for (int k = 1; k < width; ++k)
            sum += l[k] * solved[k];
        y[rows[r]] -= sum;
    }
}

/// Lᵀ x = y.
template <int width, class Four, class Scalar>
[[gnu::always_inline]] inline void GoBackward(const Scalar* l, const int* rows, int nbRows, Four* own, const Four* y) {
    Four sums[width];
    std::copy_n(own, width, sums);
    const Scalar* below = l + width * width;
    for (int r = 0; r < nbRows; ++r, below += width) {
        const Four x = y[rows[r]];
        for (int k = 0; k < width; ++k)
            sums[k] -= below[k] * x;
    }
    for (int c = width; c-- > 0;) {
        sums[c] *= Scalar(1) / l[c * width + c];
        for (int k = 0; k < c; ++k)
            sums[k] -= l[c * width + k] * sums[c];
    }
    std::copy_n(sums, width, own);
}

/// Calls `visit` with the width as a constant.
template <int width, class Visit>
[[gnu::always_inline]] inline void WithWidth(int wanted, const Visit& visit) {
    if constexpr (width > 0) {
        if (wanted == width) return visit(std::integral_constant<int, width>());
        WithWidth<width - 1>(wanted, visit);
    }
}

}  // namespace

template <class Four, class Scalar>
[[gnu::always_inline]] inline void CholeskyPanels::Substitute(const std::vector<Scalar>& entries,
                                                              std::vector<Four>& vectors) const {
    Four* const y = vectors.data();
    for (const Panel& panel : panels_) {
        WithWidth<mostColumns>(
            panel.width, [&](auto width) __attribute__((always_inline)) {
                GoForward<width>(&entries[panel.entries], rows_.data() + panel.firstRow, panel.nbRows, y + panel.first,
                                 y);
            });
    }
    for (auto panel = panels_.rbegin(); panel != panels_.rend(); ++panel) {
        WithWidth<mostColumns>(
            panel->width, [&](auto width) __attribute__((always_inline)) {
                GoBackward<width>(&entries[panel->entries], rows_.data() + panel->firstRow, panel->nbRows,
                                  y + panel->first, y);
            });
    }
}

void CholeskyPanels::Solve(std::vector<Eigen::Array4d>& vectors) const {
    Substitute(entries_, vectors);
}

void CholeskyPanels::SolveRoughly(std::vector<Eigen::Array4f>& vectors) {
    static const bool isWide = __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma");
    if (roughEntries_.empty()) roughEntries_.assign(entries_.begin(), entries_.end());
    isWide ? SubstituteWide(vectors) : Substitute(roughEntries_, vectors);
}

void CholeskyPanels::SubstituteWide(std::vector<Eigen::Array4f>& vectors) const {
    Substitute(roughEntries_, vectors);
}

/// Davis, Direct Methods for Sparse Linear Systems, 2006, section 4.10: only columns on the way from the row to the
/// root of the elimination tree change.
void CholeskyPanels::ChangeDiagonal(int row, double change) {
    work_.assign(panelOfColumn_.size(), 0.0);
    double* w = work_.data();
    w[row] = std::sqrt(std::abs(change));
    const double sign = change > 0.0 ? 1.0 : -1.0;
    double beta = 1.0;
    for (int k = row; k >= 0;) {
        const Panel& panel = panels_[panelOfColumn_[k]];
        const int* rows = rows_.data() + panel.firstRow;
        const int column = k - panel.first;
        const auto getIndex = [&](int r) { return panel.entries + r * panel.width + column; };
        double& root = entries_[getIndex(column)];
        const double alpha = w[k] / root, square = beta * beta + sign * alpha * alpha;
        if (!(square > 0.0)) break;
        const double next = std::sqrt(square);
        const double keep = sign > 0.0 ? beta / next : next / beta, add = sign * alpha / (next * beta);
        root = keep * root + (sign > 0.0 ? add * w[k] : 0.0);
        beta = next;
        const auto update = [&](int r, double& work) {
            double& entry = entries_[getIndex(r)];
            const double before = work, after = before - alpha * entry;
            work = after;
            entry = keep * entry + add * (sign > 0.0 ? before : after);
        };
        for (int r = column + 1; r < panel.width; ++r)
            update(r, w[panel.first + r]);
        for (int r = 0; r < panel.nbRows; ++r)
            update(panel.width + r, w[rows[r]]);
        if (!roughEntries_.empty()) {
            for (int r = column; r < panel.width + panel.nbRows; ++r)
                roughEntries_[getIndex(r)] = static_cast<float>(entries_[getIndex(r)]);
        }
        k = column + 1 < panel.width ? k + 1 : panel.nbRows > 0 ? rows[0] : -1;
    }
}
