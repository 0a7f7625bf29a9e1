/*
 * Checks a fixed set of slots, each of which can run one thread at a time. A slot goes from free
 * to started, to finished, and becomes free again only when it is closed. The caller fills free
 * slots, waits, collects the results and closes the slots.
 */
#include "Frame/VEQDynWorkerThreadSet.h"

#include <gtest/gtest.h>

#include <atomic>
#include <numeric>

namespace {

TEST(WorkerThreadSet, HandsOutAllWorkAndHarvestsIt) {
    struct Task {
        int input = 0;
        int output = 0;
    };
    const auto square = [](void* argument) -> unsigned {
        auto& task = *static_cast<Task*>(argument);
        task.output = task.input * task.input;
        return 0;
    };
    VEQDynWorkerThreadSet threads(square, 3);
    Task tasks[3];
    int next = 1, sum = 0;
    constexpr int last = 40;
    while (next <= last || threads.GetThreadCount() > 0) {
        // The search continues after the given slot, so -1 starts at the beginning.
        for (int slot = -1; next <= last && threads.FindFreeSlot(slot);) {
            tasks[slot].input = next++;
            ASSERT_TRUE(threads.StartThread(slot, &tasks[slot]));
            EXPECT_FALSE(threads.StartThread(slot, &tasks[slot])) << "the slot is busy until it is closed";
        }
        // While work remains, one finished thread is enough to go on. Once the last number is
        // handed out, the call waits for all threads.
        ASSERT_TRUE(threads.WaitForThreads(next > last));
        int nbFinished = 0;
        for (int slot = -1; threads.FindFinishedThread(slot); ++nbFinished) {
            // The output is read before the slot is closed, because the next round reuses the task
            // of a free slot.
            sum += tasks[slot].output;
            threads.CloseThread(slot);
        }
        EXPECT_GT(nbFinished, 0);
    }
    // The sum of the squares from 1 to 40 is 40 * 41 * 81 / 6 = 22140.
    EXPECT_EQ(sum, last * (last + 1) * (2 * last + 1) / 6);
    EXPECT_FALSE(threads.WaitForThreads(true)) << "there is nobody to wait for";
    threads.CloseAll();
    EXPECT_FALSE(threads.StartThread(0, &tasks[0]));
}

TEST(WorkerThreadSet, HasFromOneToThirtyTwoSlots) {
    const std::pair<int, int> cases[] = {{-3, 1}, {0, 1}, {32, 32}, {40, 32}};
    // The function may be null here because no thread is started.
    for (const auto& [wanted, given] : cases)
        EXPECT_EQ(VEQDynWorkerThreadSet(nullptr, wanted).GetNbSlots(), given);
}

TEST(WorkerThreadSet, FindsOnlyThreadsThatHaveEnded) {
    // Being static, the flag can be used by the lambda without a capture, which keeps the lambda
    // convertible to a plain function pointer.
    static std::atomic<bool> go;
    go = false;
    const auto wait = [](void* argument) -> unsigned {
        while (argument && !go)
            std::this_thread::yield();
        return 0;
    };
    VEQDynWorkerThreadSet threads(wait, 3);
    threads.StartThread(0, &go);
    // A null argument ends this thread at once, while thread 0 spins until go is set.
    threads.StartThread(1, nullptr);
    EXPECT_TRUE(threads.WaitForThreads(false));
    int slot = -1;
    EXPECT_TRUE(threads.FindFinishedThread(slot));
    EXPECT_EQ(slot, 1);
    EXPECT_FALSE(threads.FindFinishedThread(slot));
    slot = -1;
    EXPECT_TRUE(threads.FindFreeSlot(slot));
    // Slot 1 has finished but is not closed, so it is not free yet, and slot 2 is the first that
    // is.
    EXPECT_EQ(slot, 2);
    // Thread 0 must be let go before the set is destroyed at the end of the test, or it would spin
    // on.
    go = true;
}

}  // namespace
