#pragma once

#include <algorithm>
#include <vector>

/// What a check of a convex decomposition found wrong, with the whole and with each hull. All zero at first.
struct VEQDynACDIndicators {
    struct Hull {
        int counts[3] = {};
        double measures[2] = {};
    };

    /// Begins again with n hulls; false for a negative number.
    bool CreateConvexHullIndicators(int n) {
        hulls.assign(std::max(n, 0), Hull());
        return n >= 0;
    }
    bool HasErrors() const {
        const auto isPositive = [](auto value) { return value > 0; };
        return nbErrors > 0 || std::any_of(hulls.begin(), hulls.end(), [&](const Hull& hull) {
                   return std::any_of(hull.counts, hull.counts + 3, isPositive) ||
                          std::any_of(hull.measures, hull.measures + 2, isPositive);
               });
    }

    /// For clients that print them; there is nothing to say.
    void Write() const {}

    int nbErrors = 0;
    std::vector<Hull> hulls;
};
