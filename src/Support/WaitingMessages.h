#pragma once

#include <functional>
#include <utility>
#include <vector>

/// What a part of a step has to say to the host, who listens to one thread at a time. It is told when all parts are
/// done, so that the host hears it in the same order whatever the number of threads.
class WaitingMessages {
public:
    /// While it lives, everything that its thread has to say waits.
    class Scope {
    public:
        explicit Scope(WaitingMessages& messages) : outer_(std::exchange(ofThread_, &messages)) {}
        ~Scope() { ofThread_ = outer_; }
        Scope(const Scope&) = delete;
        Scope& operator=(const Scope&) = delete;

    private:
        WaitingMessages* outer_;
    };

    /// Whether there is no asking the host now.
    static bool AreWaiting() { return ofThread_; }
    /// Calls `tell`, now or when it is this thread's turn.
    template <class Tell>
    static void TellInTurn(Tell tell) {
        if (ofThread_) {
            ofThread_->messages_.emplace_back(std::move(tell));
        } else {
            tell();
        }
    }

    /// In the host's own thread.
    void Tell() {
        for (const auto& tell : std::exchange(messages_, {}))
            tell();
    }
    void Clear() { messages_.clear(); }

private:
    static inline thread_local WaitingMessages* ofThread_ = nullptr;

    std::vector<std::function<void()>> messages_;
};
