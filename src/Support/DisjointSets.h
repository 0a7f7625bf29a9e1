#pragma once

#include <numeric>
#include <vector>

/// Numbers 0 to n − 1 that are joined into sets, pair by pair (union by smaller number, path halving).
class DisjointSets {
public:
    explicit DisjointSets(int n = 0) { Reset(n); }

    /// Every number on its own again.
    void Reset(int n) {
        parents_.resize(n);
        std::iota(parents_.begin(), parents_.end(), 0);
    }
    void Join(int i, int j) {
        i = Find(i);
        j = Find(j);
        if (i < j) {
            Parent(j) = i;
        } else {
            Parent(i) = j;
        }
    }
    /// The smallest number of the set.
    int Find(int i) {
        while (Parent(i) != i)
            i = Parent(i) = Parent(Parent(i));
        return i;
    }

private:
    int& Parent(int i) { return parents_[i]; }

    std::vector<int> parents_;
};
