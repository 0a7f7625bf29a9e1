#pragma once

#include <cstddef>
#include <span>
#include <utility>
#include <vector>

/// Pairs of indices whose bounds overlap, each once, in ascending order. As long as a pair lasts, it has a number of
/// its own, by which others keep what they know of it. They are chosen from candidates, which overlap along some
/// directions.
class VEQDynCDSPOverlapMgr {
public:
    /// Forgets all; indices run from 0 to n − 1 from now on.
    void Reset(int n);

    /// The indices change: −1 for those that go; the order stays. They run from 0 to n − 1 afterwards.
    void Renumber(std::span<const int> newNumbers, int n);

    void AddCandidate(int i, int j);
    void RemoveCandidate(int i, int j);
    /// Chooses the pairs among the candidates: `overlap(lower, higher, haveOverlapped)` tells them.
    template <class Function>
    void ChoosePairs(const Function& overlap) {
        constexpr int ahead = 8;  // so many lists ahead of the one that is needed the next one is fetched
        newNumbers_.clear();
        nbPairs_ = 0;
        for (std::size_t i = 0; i < partners_.size(); ++i) {
            if (i + ahead < partners_.size()) __builtin_prefetch(partners_[i + ahead].data());
            if (pairs_.size() < nbPairs_ + partners_[i].size()) pairs_.resize(2 * (nbPairs_ + partners_[i].size()));
            for (Partner& partner : partners_[i]) {
                // Every candidate is written down, and the next one takes its place if it was no pair: nobody can
                // foretell which of them are.
                const bool isPair = overlap(i, partner.index, partner.number >= 0);
                if (isPair != (partner.number >= 0)) [[unlikely]]
                    isPair ? TakeNumber(partner) : FreeNumber(partner);
                pairs_[nbPairs_] = {static_cast<int>(i), partner.index, partner.number};
                nbPairs_ += isPair;
            }
        }
    }

    /// Calls f(lower, higher, number) for every pair.
    template <class Function>
    void ForEachPair(Function f) const {
        for (const Pair& pair : std::span(pairs_.data(), nbPairs_))
            f(pair.lower, pair.higher, pair.number);
    }
    /// That of a pair, in any order; −1 for any other two.
    int GetNumber(int i, int j) const;
    /// All numbers are below this.
    int GetNbNumbers() const { return nbNumbers_; }
    /// That pairs have got when they were chosen last; others may have had them before.
    const std::vector<int>& GetNewNumbers() const { return newNumbers_; }

private:
    struct Partner {
        int index, number;  // −1 for a mere candidate
    };
    struct Pair {
        int lower, higher, number;
    };

    void TakeNumber(Partner& partner);
    void FreeNumber(Partner& partner) {
        if (partner.number >= 0) freeNumbers_.push_back(std::exchange(partner.number, -1));
    }

    std::vector<std::vector<Partner>> partners_;  // of each index: the higher ones, ascending
    std::vector<Pair> pairs_;                     // the first ones
    std::size_t nbPairs_ = 0;
    int nbNumbers_ = 0;
    std::vector<int> freeNumbers_, newNumbers_;
};
