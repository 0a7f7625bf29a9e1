/*
 * Runs loops on teams of threads and checks which thread gets which index, and that a team still
 * works after a loop body has thrown or the process has forked. Loops are repeated because a wrong
 * order between threads may show in few runs.
 */
#include "Support/ThreadTeam.h"

#include <gtest/gtest.h>
#include <sys/wait.h>

#include <atomic>
#include <latch>
#include <stdexcept>
#include <thread>

namespace {

TEST(ThreadTeam, DoesEveryPieceOfWorkOnce) {
    for (const int nbThreads : {1, 2, 8}) {
        ThreadTeam team(nbThreads);
        for (const int n : {0, 1, 7, 1000}) {
            for (int repetition = 0; repetition < 100; ++repetition) {
                std::vector<int> nbCalls(static_cast<std::size_t>(n));
                team.Run(n, 3, [&](int i, int thread) {
                    EXPECT_LT(thread, team.GetNbThreads());
                    // Needs no lock: each index has its own counter, read only after Run has
                    // returned.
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
        // With 0 as the last argument the calling thread does all the work, so a plain int can
        // count.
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

TEST(ThreadTeam, LeavesALoopInsideALoopToTheThreadThatComesToIt) {
    ThreadTeam team(4);
    std::atomic<int> nbCalls = 0;
    team.Run(8, 1, [&](int, int) {
        const std::thread::id outside = std::this_thread::get_id();
        // Adds 1 only if the inner call stays on the outer body's thread: 8 * 10 = 80.
        team.Run(10, 1, [&](int, int) { nbCalls += std::this_thread::get_id() == outside; });
    });
    EXPECT_EQ(nbCalls, 80);
}

TEST(ThreadTeam, GivesEachThreadTheSamePartOfEachLoopFirst) {
    constexpr int part = 5;
    ThreadTeam team(8);
    for (int repetition = 0; repetition < 100; ++repetition) {
        // Holds each thread at its first index until all have one, so that none finishes early and
        // takes another's part. Of 40 indices for 8 threads, thread 3 must start at 15.
        std::latch haveAllBegun(team.GetNbThreads());
        std::vector<int> first(static_cast<std::size_t>(team.GetNbThreads()), -1);
        team.Run(part * team.GetNbThreads(), 1, [&](int i, int thread) {
            if (first[static_cast<std::size_t>(thread)] >= 0) return;
            first[static_cast<std::size_t>(thread)] = i;
            haveAllBegun.arrive_and_wait();
        });
        for (int thread = 0; thread < team.GetNbThreads(); ++thread)
            EXPECT_EQ(first[static_cast<std::size_t>(thread)], part * thread);
    }
}

TEST(ThreadTeam, HandsExceptionsToTheCallerAndWorksOn) {
    ThreadTeam team(4);
    for (int repetition = 0; repetition < 100; ++repetition) {
        EXPECT_THROW(team.Run(1000, 1,
                              [](int i, int) {
                                  // Indices 9, 19 and so on throw, so several threads may do so in
                                  // one loop.
                                  if (i % 10 == 9) throw std::runtime_error("no");
                              }),
                     std::runtime_error);
    }
    std::atomic<int> sum = 0;
    team.Run(100, 1, [&](int i, int) { sum += i; });
    EXPECT_EQ(sum, 4950);
}

/// A fork right after a loop may find the helpers anywhere.
TEST(ThreadTeam, ServesAChildOfTheProcess) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "a child may find the sanitizer's own locks taken by threads that it does not have";
#endif
    for (int repetition = 0; repetition < 20; ++repetition) {
        ThreadTeam team(4);
        std::atomic<int> nbCalls = 0;
        const auto count = [&](int, int) { ++nbCalls; };
        team.Run(100, 1, count);
        const pid_t child = ::fork();
        // The child has only the thread that forked. Its copy of nbCalls starts at 100 and must
        // reach 200.
        if (child == 0) {
            ::alarm(10);
            team.Run(100, 1, count);
            // Called by hand, as ::_exit runs no destructors. If it hangs, the alarm ends the
            // child and the status is not 0.
            team.~ThreadTeam();
            ::_exit(nbCalls == 200 ? 0 : 1);
        }
        int status = -1;
        ::waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
}

}  // namespace
