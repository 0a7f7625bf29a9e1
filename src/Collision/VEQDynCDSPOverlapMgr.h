#pragma once

#include <span>
#include <vector>

/// Pairs of indices whose bounds overlap, each once, in ascending order. As long as a pair lasts, it has a number of
/// its own, by which others keep what they know of it.
class VEQDynCDSPOverlapMgr {
public:
    /// Forgets all pairs; indices run from 0 to n − 1 from now on.
    void Reset(int n);

    /// The indices change: −1 for those that go; the order stays. They run from 0 to n − 1 afterwards.
    void Renumber(std::span<const int> newNumbers, int n);

    void AddPair(int i, int j);
    void RemovePair(int i, int j);

    /// Calls f(lower, higher, number) for every pair.
    template <class Function>
    void ForEachPair(Function f) const {
        for (std::size_t i = 0; i < partners_.size(); ++i) {
            for (const Partner& partner : partners_[i])
                f(i, partner.index, partner.number);
        }
    }
    /// All numbers are below this.
    int GetNbNumbers() const { return nbNumbers_; }
    /// That pairs have got since the last call of `BeginPass`; others may have had them before.
    const std::vector<int>& GetNewNumbers() const { return newNumbers_; }
    void BeginPass() { newNumbers_.clear(); }

private:
    struct Partner {
        int index, number;
    };

    std::vector<std::vector<Partner>> partners_;  // of each index: the higher ones, ascending
    int nbNumbers_ = 0;
    std::vector<int> freeNumbers_, newNumbers_;
};
