#pragma once

#include <algorithm>
#include <vector>

#include "Support/ThreadTeam.h"

/// What a loop finds that several threads share, in the order in which one would find it: each turn has a list of its
/// own.
template <class T>
class SharedFindings {
public:
    /// Calls `look(i, found)` once for every i from 0 to n − 1, which adds to the list `found`. A turn takes some
    /// microseconds: others only help where there are many.
    template <class Look>
    void Find(ThreadTeam& threads, int n, int perTurn, const Look& look) {
        nbTurns_ = (n + perTurn - 1) / perTurn;
        if (std::ssize(turns_) < nbTurns_) turns_.resize(nbTurns_);
        constexpr int turnsPerHelper = 8;  // take longer than it takes to wake one, and to get him what he reads
        const auto takeTurn = [&](int turn, int) {
            std::vector<T>& found = turns_[turn].found;
            found.clear();
            for (int i = turn * perTurn, end = std::min(i + perTurn, n); i < end; ++i)
                look(i, found);
        };
        threads.Run(nbTurns_, 1, takeTurn, nbTurns_ / turnsPerHelper);
    }
    /// Calls `visit` with each of them.
    template <class Function>
    void Visit(const Function& visit) const {
        for (int turn = 0; turn < nbTurns_; ++turn)
            std::ranges::for_each(turns_[turn].found, visit);
    }

private:
    struct alignas(64) Turn {  // threads write to them side by side
        std::vector<T> found;
    };
    std::vector<Turn> turns_;
    int nbTurns_ = 0;
};
