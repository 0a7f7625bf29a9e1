/*
 * Checks the choice of a spanning tree that keeps the loops short which the remaining lines close.
 * MeasureLoops adds up, over those lines, the tree lines between their two ends; the closing line
 * itself does not count.
 */
#include "Numerics/Trees/ShortLoops.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

/// A ladder that hangs on the ground by both rails: place 0.
Network MakeLadder(int nbStages) {
    Network ladder{1, {}};
    int left = 0, right = 0;
    for (int i = 0; i < nbStages; ++i) {
        // A stage adds three places: the left rail, the right rail and the middle of the rung. The
        // first stage adds 1, 2 and 3, with 3 as the rung.
        const int rung = ladder.nbPlaces + 2;
        ladder.lines.insert(ladder.lines.end(),
                            {{left, rung - 2}, {right, rung - 1}, {rung - 2, rung}, {rung - 1, rung}});
        left = rung - 2;
        right = rung - 1;
        ladder.nbPlaces += 3;
    }
    return ladder;
}

TEST(ShortLoops, ClosesEachStageOfALadderByItself) {
    constexpr int nbStages = 200;
    const Network ladder = MakeLadder(nbStages);
    const std::vector<char> isInTree = FindTreeOfShortLoops(ladder);
    EXPECT_EQ(std::count(isInTree.begin(), isInTree.end(), 1), ladder.nbPlaces - 1);
    EXPECT_LE(MeasureLoops(ladder, isInTree), 10U * nbStages);
    std::vector<char> alongRails;
    for (int i = 0; i < nbStages; ++i)
        alongRails.insert(alongRails.end(), {1, 1, 1, 0});
    // With both rails in the tree, every loop runs down to the ground: 3, 5, 7 … tree lines, which
    // add up to n (n + 2).
    EXPECT_EQ(MeasureLoops(ladder, alongRails), nbStages * (nbStages + 2U));
}

TEST(ShortLoops, TakesWhatHangsTogetherForItself) {
    const Network network{6, {{1, 2}, {2, 3}, {3, 1}, {4, 5}, {5, 4}, {5, 5}}};
    const std::vector<char> isInTree = FindTreeOfShortLoops(network);
    // The triangle gives two tree lines and the double line one; the line from 5 to itself can
    // never be in a tree and adds a loop of length 0.
    EXPECT_EQ(std::count(isInTree.begin(), isInTree.end(), 1), 3);
    EXPECT_EQ(MeasureLoops(network, isInTree), 2U + 1U);
}

}  // namespace
