#pragma once

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <exception>
#include <limits>
#include <mutex>
#include <thread>
#include <vector>

/// Threads that sleep until a loop needs them, and then share its work with the caller. Nobody waits for a thread that
/// wakes up when the work is done already, so short loops lose little on a busy machine. Each begins with the same part
/// of the work as in the last loop of that length, which its processor still has at hand, and then helps the others.
class ThreadTeam {
public:
    /// The caller counts as one of them. There are fewer when the system has no more.
    explicit ThreadTeam(int nbThreads);
    ~ThreadTeam();
    ThreadTeam(const ThreadTeam&) = delete;
    ThreadTeam& operator=(const ThreadTeam&) = delete;

    int GetNbThreads() const { return static_cast<int>(threads_.size()) + 1; }

    /// Calls `work(i, thread)` once for every i from 0 to n − 1, in turns of neighbours. Threads are numbered from 0,
    /// the caller. The first exception ends the loop and comes back to the caller. No loop inside a loop.
    /// To wake a thread takes the caller's time: short loops say how many are worth it.
    template <class Work>
    void Run(int n, int perTurn, Work work, int mostHelpers = std::numeric_limits<int>::max()) {
        Loop loop{n, perTurn, mostHelpers, &work, [](void* context, int first, int end, int thread) {
                      for (int i = first; i < end; ++i)
                          (*static_cast<Work*>(context))(i, thread);
                  }};
        Run(loop);
    }

private:
    struct Loop {
        int n;
        int perTurn;
        int mostHelpers;
        void* work;
        void (*runTurn)(void* work, int first, int end, int thread);
        std::atomic<bool> hasFailed = false;
        std::exception_ptr failure = nullptr;
    };
    /// Of the turns of a loop: those with which one thread begins.
    struct alignas(64) Share {
        std::atomic<int> next = 0;
        int end = 0;
    };

    void Run(Loop& loop);
    void WakeNext(std::unique_lock<std::mutex>& lock);
    void TakeTurns(Loop& loop, int thread);
    void Serve(int thread);

    std::vector<std::thread> threads_;
    std::vector<Share> shares_;
    std::mutex mutex_;  // guards what follows
    std::condition_variable loopBegins_;
    std::condition_variable loopEnds_;
    Loop* loop_ = nullptr;         // that has work left
    std::atomic<int> nbBusy_ = 0;  // threads at work, without the caller
    int nbToWake_ = 0;             // others that are still to come
    bool isClosing_ = false;
};
