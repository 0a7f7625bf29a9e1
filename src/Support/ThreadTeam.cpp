#include "Support/ThreadTeam.h"

#include <system_error>

#include "Support/HelperThread.h"

namespace {

thread_local bool isHelperThread = false;

}  // namespace

bool IsHelperThread() {
    return isHelperThread;
}

ThreadTeam::ThreadTeam(int nbThreads) {
    try {
        for (int thread = 1; thread < nbThreads; ++thread)
            threads_.emplace_back([this, thread] { Serve(thread); });
    } catch (const std::system_error&) {
        // The others do the work.
    }
}

ThreadTeam::~ThreadTeam() {
    {
        const std::lock_guard lock(mutex_);
        isClosing_ = true;
    }
    loopBegins_.notify_all();
    for (std::thread& thread : threads_)
        thread.join();
}

void ThreadTeam::Loop::TakeTurns(int thread) {
    try {
        for (int first; (first = next.fetch_add(perTurn)) < n;)
            runTurn(work, first, std::min(first + perTurn, n), thread);
    } catch (...) {
        next = n;
        if (!hasFailed.exchange(true)) failure = std::current_exception();
    }
}

void ThreadTeam::Run(Loop& loop) {
    const int nbHelpers = std::min({(loop.n - 1) / loop.perTurn, loop.mostHelpers, static_cast<int>(threads_.size())});
    if (nbHelpers > 0) {
        const std::lock_guard lock(mutex_);
        loop_ = &loop;
    }
    for (int i = 0; i < nbHelpers; ++i)
        loopBegins_.notify_one();
    loop.TakeTurns(0);
    if (nbHelpers > 0) {
        std::unique_lock lock(mutex_);
        loop_ = nullptr;
        loopEnds_.wait(lock, [&] { return nbBusy_ == 0; });
    }
    if (loop.failure) std::rethrow_exception(loop.failure);
}

void ThreadTeam::Serve(int thread) {
    isHelperThread = true;
    std::unique_lock lock(mutex_);
    while (true) {
        loopBegins_.wait(lock, [&] { return loop_ || isClosing_; });
        if (isClosing_) return;
        Loop& loop = *loop_;
        ++nbBusy_;
        lock.unlock();
        loop.TakeTurns(thread);
        lock.lock();
        loop_ = nullptr;
        if (--nbBusy_ == 0) loopEnds_.notify_one();
    }
}
