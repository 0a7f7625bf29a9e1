#pragma once

#include <functional>
#include <utility>
#include <vector>

/// What an operation, or a part of a step, has to say to the host. Operations speak when they are done: whoever listens
/// may then change, remove and release whatever he hears of. Parts of a step, which may have threads of their own,
/// speak when all of them are done, so that the host hears it in the same order whatever the number of threads.
class WaitingMessages {
public:
    enum Of { eOperation, ePart };
    explicit WaitingMessages(Of of = ePart) : of_(of) {}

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

    static bool AreWaiting() { return ofThread_; }
    /// Whether there is no asking the host now.
    static bool AreOfPart() { return ofThread_ && ofThread_->of_ == ePart; }
    /// To be called when they wait no more, or when it is this thread's turn.
    template <class Tell>
    static void Add(Tell tell) {
        ofThread_->messages_.emplace_back(std::move(tell));
    }
    /// Calls `tell`, which changes nothing for the host, now or when it is this thread's turn.
    template <class Tell>
    static void TellInTurn(Tell tell) {
        AreOfPart() ? Add(std::move(tell)) : tell();
    }

    /// In the host's own thread.
    void Tell() {
        for (const auto& tell : std::exchange(messages_, {}))
            tell();
    }
    void Clear() { messages_.clear(); }

private:
    static inline thread_local WaitingMessages* ofThread_ = nullptr;

    const Of of_;
    std::vector<std::function<void()>> messages_;
};
