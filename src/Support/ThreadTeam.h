#pragma once

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <exception>
#include <limits>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

/// Threads that sleep until a loop needs them, and then share its work with the caller. Nobody waits for a thread that
/// wakes up when the work is done already, so short loops lose little on a busy machine. Each begins with the same part
/// of the work as in the last loop of that length, which its processor still has at hand, and then helps the others.
/// A child of `fork` has none of its parent's threads, and starts its own.
class ThreadTeam {
public:
    /// The caller counts as one of them. There are fewer when the system has no more.
    explicit ThreadTeam(int nbThreads);
    ~ThreadTeam();
    ThreadTeam(const ThreadTeam&) = delete;
    ThreadTeam& operator=(const ThreadTeam&) = delete;

    int GetNbThreads() const { return nbHelpers_ + 1; }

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

    /// The threads of one process.
    struct Crew {
        const pid_t process = ::getpid();
        std::vector<std::thread> threads{};
        std::mutex mutex{};  // guards what follows
        std::condition_variable loopBegins{};
        std::condition_variable loopEnds{};
        Loop* loop = nullptr;         // that has work left
        std::atomic<int> nbBusy = 0;  // threads at work, without the caller
        int nbToWake = 0;             // others that are still to come
        bool isClosing = false;

        void WakeNext(std::unique_lock<std::mutex>& lock);
    };

    void Gather(int nbHelpers);
    bool IsOfOtherProcess() const { return crew_->process != ::getpid(); }
    void Run(Loop& loop);
    void TakeTurns(Loop& loop, int thread);
    void Serve(Crew& crew, int thread);

    std::vector<Share> shares_;
    std::unique_ptr<Crew> crew_;
    int nbHelpers_ = 0;
};
