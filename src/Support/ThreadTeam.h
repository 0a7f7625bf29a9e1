#pragma once

#include <algorithm>
#include <atomic>
#include <exception>
#include <limits>
#include <memory>
#include <thread>
#include <vector>

/// Threads that share the work of loops with the caller. Between the loops of a step they stay awake, as to wake them
/// takes longer than many a loop; half a millisecond after the last one, or when others need their processors, they
/// sleep. Nobody waits for a thread that wakes up when the work is done already, so little is lost on a busy machine.
/// Each begins with the same part of the work as in the last loop of that length, which its processor still has at
/// hand, and then helps the others. A child of `fork` has none of its parent's threads, and starts its own.
class ThreadTeam {
public:
    /// The caller counts as one of them. There are fewer when the system has no more.
    explicit ThreadTeam(int nbThreads);
    ~ThreadTeam();
    ThreadTeam(const ThreadTeam&) = delete;
    ThreadTeam& operator=(const ThreadTeam&) = delete;

    int GetNbThreads() const { return nbHelpers_ + 1; }

    /// Calls `work(i, thread)` once for every i from 0 to n − 1, in turns of neighbours. Threads are numbered from 0,
    /// the caller. The first exception ends the loop and comes back to the caller. A loop inside a loop is left to the
    /// thread that comes to it.
    /// To call a thread takes the caller's time: short loops say how many are worth it, and few are not called at all.
    template <class Work>
    void Run(int n, int perTurn, Work work, int mostHelpers = std::numeric_limits<int>::max()) {
        Run({n, perTurn, &work,
             [](void* context, int first, int end, int thread) {
                 for (int i = first; i < end; ++i)
                     (*static_cast<Work*>(context))(i, thread);
             }},
            mostHelpers);
    }

private:
    struct Loop {
        int n = 0;
        int perTurn = 1;
        void* work = nullptr;
        void (*runTurn)(void* work, int first, int end, int thread) = nullptr;
    };
    /// Of the turns of a loop: those with which one thread begins.
    struct alignas(64) Share {
        std::atomic<int> next = 0;
        int end = 0;
    };

    /// The threads of one process, and the loop that they share.
    struct Crew {
        std::vector<std::thread> threads{};
        Loop loop{};  // what follows until `failure` belongs to it, and stays as it is while somebody is at work
        std::vector<Share> shares{};
        std::atomic<bool> hasFailed = false;
        std::exception_ptr failure = nullptr;
        /// Threads at work, without the caller, and `seat` for each that may still join them. Those that sleep, or
        /// are about to, wait for `nbLoops` to change.
        alignas(64) std::atomic<int> state = 0;
        std::atomic<int> nbLoops = 0;
        std::atomic<int> nbAsleep = 0;
        std::atomic<bool> isClosing = false;

        bool Join();
        void Leave();
        void Wake(int nb);
        void TakeTurns(int thread);
        void Serve(int thread);
    };

    void Gather(int nbHelpers);
    void Run(const Loop& loop, int mostHelpers);

    std::unique_ptr<Crew> crew_;
    int nbHelpers_ = 0;
    int process_ = 0;  // in which they are, see `CountForks`
};
