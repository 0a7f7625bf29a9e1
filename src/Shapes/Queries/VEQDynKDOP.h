#pragma once

#include <algorithm>
#include <cstddef>
#include <limits>
#include <vector>

/// Part of an axis that a projected shape covers. Empty, as at first, while `lower` lies above `upper`.
struct VEQDynInterval {
    double lower = std::numeric_limits<double>::infinity();
    double upper = -std::numeric_limits<double>::infinity();

    constexpr bool IsEmpty() const { return !(lower <= upper); }
    constexpr bool Meets(const VEQDynInterval& other) const { return lower <= other.upper && other.lower <= upper; }
    /// Grows to hold the other interval too; an empty one adds nothing.
    constexpr void Add(const VEQDynInterval& other) {
        lower = std::min(lower, other.lower);
        upper = std::max(upper, other.upper);
    }
};
constexpr VEQDynInterval operator+(const VEQDynInterval& interval, double shift) {
    return {interval.lower + shift, interval.upper + shift};
}

/// Discrete oriented polytope around a placed shape: its projections on the axes of the broad phase, in their order.
class VEQDynKDOP {
public:
    explicit VEQDynKDOP(int nbAxes = 0) { Resize(nbAxes); }

    int GetNbAxes() const { return intervals_.size(); }
    void Resize(int nbAxes) { intervals_.resize(nbAxes); }
    VEQDynInterval& operator[](int axis) { return intervals_[axis]; }
    const VEQDynInterval& operator[](int axis) const { return intervals_[axis]; }
    /// Those without axes are nowhere.
    bool Overlaps(const VEQDynKDOP& other) const {
        return !intervals_.empty() && std::ranges::equal(intervals_, other.intervals_, &VEQDynInterval::Meets);
    }

private:
    std::vector<VEQDynInterval> intervals_;
};
