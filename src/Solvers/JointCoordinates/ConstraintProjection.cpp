#include "Solvers/JointCoordinates/ConstraintProjection.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

double Dot(const double* a, const double* b, int n) {
    double sum = 0.0;
    for (int i = 0; i < n; ++i)
        sum += a[i] * b[i];
    return sum;
}

void AddMultiple(double* a, double factor, const double* b, int n) {
    for (int i = 0; i < n; ++i)
        a[i] += factor * b[i];
}

/// What is left of a unit column that follows from the others: far above rounding, far below what a mechanism shows
/// that passes a singular position in steps.
constexpr double smallestIndependence = 1e-9;

}  // namespace

void ConstraintProjection::Init(int size, int nbColumns) {
    size_ = size;
    nbColumns_ = nbColumns;
    const auto count = static_cast<std::size_t>(nbColumns);
    columns_.assign(size * count, 0.0);
    scale_.resize(count);
    weights_.assign(count, 1.0);
    if (isChosen_.size() != count) isChosen_.assign(count, 1);
    order_.resize(count);
    lengths_.resize(count);
    triangle_.resize(count * count);
    work_.resize(count);
}

void ConstraintProjection::Factorize() {
    Orthogonalize(smallestIndependence, 0.0);
}

void ConstraintProjection::Choose(double leastIndependence, double leastOfMore) {
    std::fill(isChosen_.begin(), isChosen_.end(), 1);
    Orthogonalize(std::max(leastIndependence, smallestIndependence), leastOfMore);
    std::fill(isChosen_.begin(), isChosen_.end(), 0);
    nbChosen_ = rank_;
    for (int k = 0; k < rank_; ++k)
        isChosen_[order_[k]] = 1;
}

/// Gram-Schmidt with exchanges of columns; each direction is made orthogonal twice, which is enough (Kahan, Parlett).
void ConstraintProjection::Orthogonalize(double leastIndependence, double leastOfMore) {
    std::iota(order_.begin(), order_.end(), 0);
    for (int j = 0; j < nbColumns_; ++j) {
        double* column = GetColumn(j);
        const double length = std::sqrt(Dot(column, column, size_));
        const double weight = weights_[j], scale = length > 0.0 ? weight / length : 0.0;
        scale_[j] = scale;
        lengths_[j] = length > 0.0 && isChosen_[j] ? weight * weight : 0.0;
        for (int i = 0; i < size_; ++i)
            column[i] *= scale;
    }
    const auto at = [](auto& list, int i) -> auto& {
        return list[i];
    };
    for (rank_ = 0; rank_ < nbColumns_; ++rank_) {
        const auto first = order_.begin() + rank_;
        const auto best =
            std::max_element(first, order_.end(), [&](int a, int b) { return at(lengths_, a) < at(lengths_, b); });
        if (!(at(lengths_, *best) > 0.0)) break;
        if (best != first) {
            for (int i = 0; i < rank_; ++i)
                std::swap(R(i, rank_), R(i, static_cast<int>(best - order_.begin())));
            std::iter_swap(first, best);
        }
        double* direction = GetColumn(*first);
        for (int i = 0; i < rank_; ++i) {
            const double* other = GetColumn(at(order_, i));
            const double share = Dot(other, direction, size_);
            R(i, rank_) += share;
            AddMultiple(direction, -share, other, size_);
        }
        const double length = std::sqrt(Dot(direction, direction, size_));
        if (!(length > leastIndependence) || (rank_ >= nbChosen_ && !(length > leastOfMore))) {
            at(lengths_, *first) = 0.0;  // and look for another one
            --rank_;
            continue;
        }
        R(rank_, rank_) = length;
        for (int i = 0; i < size_; ++i)
            direction[i] /= length;
        for (int k = rank_ + 1; k < nbColumns_; ++k) {
            const int j = at(order_, k);
            if (!(at(lengths_, j) > 0.0)) continue;
            double* column = GetColumn(j);
            const double share = Dot(direction, column, size_);
            R(rank_, k) = share;
            if (share == 0.0) continue;
            AddMultiple(column, -share, direction, size_);
            const double left = Dot(column, column, size_);
            at(lengths_, j) = left > leastIndependence * leastIndependence ? left : 0.0;
        }
    }
}

void ConstraintProjection::Project(const double* c, double* x, double* multipliers) {
    std::fill_n(multipliers, nbColumns_, 0.0);
    for (int k = 0; k < rank_; ++k) {
        const int j = order_[k];
        double sum = scale_[j] * c[j];
        for (int i = 0; i < k; ++i)
            sum -= R(i, k) * work_[i];
        work_[k] = sum / R(k, k);
    }
    // From where x stands along each direction to where it has to be.
    for (int k = 0; k < rank_; ++k) {
        const double* direction = GetColumn(order_[k]);
        double& way = work_[k];
        way -= Dot(direction, x, size_);
        AddMultiple(x, way, direction, size_);
    }
    for (int k = rank_ - 1; k >= 0; --k) {
        double sum = work_[k];
        for (int i = k + 1; i < rank_; ++i)
            sum -= R(k, i) * work_[i];
        work_[k] = sum / R(k, k);
        const int j = order_[k];
        multipliers[j] = scale_[j] * work_[k];
    }
}

void ConstraintProjection::RemoveColumns(double* x) const {
    for (int k = 0; k < rank_; ++k) {
        const double* direction = GetColumn(order_[k]);
        AddMultiple(x, -Dot(direction, x, size_), direction, size_);
    }
}
