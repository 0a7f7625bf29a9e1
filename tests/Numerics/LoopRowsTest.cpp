#include "Numerics/Trees/LoopRows.h"

#include <gtest/gtest.h>

namespace {

/// Both hold the same coordinate. One sees next to nothing of it, like a joint's row across the plane of a linkage that
/// leans a little; it must not take the place of the other, whichever comes first.
TEST(LoopRows, CountWhereTheySayMostOfWhatSeveralHold) {
    constexpr double faint = 1e-3, fair = 0.3;
    for (const bool isFaintFirst : {true, false}) {
        LoopRows rows;
        rows.Clear(1);
        for (const double share : {isFaintFirst ? faint : fair, isFaintFirst ? fair : faint})
            rows.Add(std::vector{share}, share);
        rows.Factorize(1e-9);
        EXPECT_EQ(rows.GetRank(), 1);
        EXPECT_TRUE(rows.Counts(isFaintFirst ? 1 : 0));
    }
}

}  // namespace
