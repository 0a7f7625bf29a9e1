#include "Support/ThreadTeam.h"

#include <gtest/gtest.h>

#include <stdexcept>

namespace {

TEST(ThreadTeam, DoesEveryPieceOfWorkOnce) {
    for (const int nbThreads : {1, 2, 8}) {
        ThreadTeam team(nbThreads);
        for (const int n : {0, 1, 7, 1000}) {
            for (int repetition = 0; repetition < 100; ++repetition) {
                std::vector<int> nbCalls(static_cast<std::size_t>(n));
                team.Run(n, 3, [&](int i, int thread) {
                    EXPECT_LT(thread, team.GetNbThreads());
                    ++nbCalls[static_cast<std::size_t>(i)];
                });
                EXPECT_EQ(nbCalls, std::vector<int>(static_cast<std::size_t>(n), 1));
            }
        }
    }
}

TEST(ThreadTeam, WakesNobodyForALoopThatIsWorthNoHelper) {
    ThreadTeam team(8);
    int nbCalls = 0;
    for (int repetition = 0; repetition < 100; ++repetition) {
        team.Run(
            100, 1,
            [&](int, int thread) {
                EXPECT_EQ(thread, 0);
                ++nbCalls;
            },
            0);
    }
    EXPECT_EQ(nbCalls, 10000);
}

TEST(ThreadTeam, HandsExceptionsToTheCallerAndWorksOn) {
    ThreadTeam team(4);
    for (int repetition = 0; repetition < 100; ++repetition) {
        EXPECT_THROW(team.Run(1000, 1,
                              [](int i, int) {
                                  if (i % 10 == 9) throw std::runtime_error("no");
                              }),
                     std::runtime_error);
    }
    std::atomic<int> sum = 0;
    team.Run(100, 1, [&](int i, int) { sum += i; });
    EXPECT_EQ(sum, 4950);
}

}  // namespace
