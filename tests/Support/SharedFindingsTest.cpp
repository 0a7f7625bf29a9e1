/*
 * Checks that findings collected by a team of threads are visited in the order in which a plain
 * loop on one thread adds them.
 */
#include "Support/SharedFindings.h"

#include <gtest/gtest.h>

namespace {

TEST(SharedFindings, AreThoseOfOneThreadInItsOrder) {
    const auto addDivisors = [](int i, std::vector<int>& found) {
        // Index 0 adds nothing and 6 adds 1, 2, 3 and 6.
        for (int divisor = 1; divisor <= i; ++divisor) {
            if (i % divisor == 0) found.push_back(divisor);
        }
    };
    ThreadTeam team(4);
    SharedFindings<int> shared;
    for (const int n : {1000, 0, 7, 500}) {  // shorter loops forget what longer ones have found
        std::vector<int> ofOne, ofAll;
        for (int i = 0; i < n; ++i)
            addDivisors(i, ofOne);
        shared.Find(team, n, 3, addDivisors);
        shared.Visit([&](int divisor) { ofAll.push_back(divisor); });
        EXPECT_EQ(ofAll, ofOne);
    }
}

}  // namespace
