#pragma once

#include <span>
#include <vector>

/// Pairs of indices whose bounds overlap, each once, in ascending order.
class VEQDynCDSPOverlapMgr {
public:
    /// Forgets all pairs; indices run from 0 to n − 1 from now on.
    void Reset(int n);

    /// The indices change: −1 for those that go; the order stays. They run from 0 to n − 1 afterwards.
    void Renumber(std::span<const int> newNumbers, int n);

    void AddPair(int i, int j);
    void RemovePair(int i, int j);

    /// Calls f(lower, higher) for every pair.
    template <class Function>
    void ForEachPair(Function f) const {
        for (std::size_t i = 0; i < partners_.size(); ++i) {
            for (const int j : partners_[i])
                f(i, j);
        }
    }

private:
    std::vector<std::vector<int>> partners_;  // of each index: the higher ones, ascending
};
