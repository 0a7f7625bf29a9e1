#include "Support/ThreadTeam.h"

#include <system_error>

#include "Support/HelperThread.h"

namespace {

thread_local bool isHelperThread = false;

}  // namespace

bool IsHelperThread() {
    return isHelperThread;
}

ThreadTeam::ThreadTeam(int nbThreads) : shares_(std::max(nbThreads, 1)) {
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

void ThreadTeam::TakeTurns(Loop& loop, int thread) {
    try {
        for (std::size_t i = 0; i < shares_.size(); ++i) {
            Share& share = shares_[(thread + i) % shares_.size()];
            for (int turn; !loop.hasFailed && (turn = share.next.fetch_add(1)) < share.end;)
                loop.runTurn(loop.work, turn * loop.perTurn, std::min((turn + 1) * loop.perTurn, loop.n), thread);
        }
    } catch (...) {
        if (!loop.hasFailed.exchange(true)) loop.failure = std::current_exception();
    }
}

void ThreadTeam::Run(Loop& loop) {
    const int nbTurns = (loop.n + loop.perTurn - 1) / loop.perTurn, nbShares = std::ssize(shares_);
    const int nbHelpers = std::min({nbTurns - 1, loop.mostHelpers, static_cast<int>(threads_.size())});
    if (nbHelpers <= 0) return loop.runTurn(loop.work, 0, loop.n, 0);
    int end = 0;
    for (int i = 0; i < nbShares; ++i) {
        shares_[i].next = end;
        shares_[i].end = end += nbTurns / nbShares + (i < nbTurns % nbShares);
    }
    std::unique_lock lock(mutex_);
    loop_ = &loop;
    nbToWake_ = nbHelpers;
    WakeNext(lock);
    TakeTurns(loop, 0);
    lock.lock();
    loop_ = nullptr;
    lock.unlock();
    constexpr int mostYields = 100;  // most are done sooner than the caller could fall asleep and wake up
    for (int i = 0; i < mostYields && nbBusy_ > 0; ++i)
        std::this_thread::yield();
    lock.lock();
    loopEnds_.wait(lock, [&] { return nbBusy_ == 0; });
    lock.unlock();
    if (loop.failure) std::rethrow_exception(loop.failure);
}

/// It takes long to wake somebody: so the caller wakes two, and each of them two others. Leaves the mutex.
void ThreadTeam::WakeNext(std::unique_lock<std::mutex>& lock) {
    const int nb = std::min(nbToWake_, 2);
    nbToWake_ -= nb;
    lock.unlock();
    for (int i = 0; i < nb; ++i)
        loopBegins_.notify_one();
}

void ThreadTeam::Serve(int thread) {
    isHelperThread = true;
    std::unique_lock lock(mutex_);
    while (true) {
        loopBegins_.wait(lock, [&] { return loop_ || isClosing_; });
        if (isClosing_) return;
        Loop& loop = *loop_;
        ++nbBusy_;
        WakeNext(lock);
        TakeTurns(loop, thread);
        lock.lock();
        loop_ = nullptr;
        if (--nbBusy_ == 0) loopEnds_.notify_one();
    }
}
