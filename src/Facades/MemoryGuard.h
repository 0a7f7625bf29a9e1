#pragma once

#include "Facades/HostValues.h"
#include "Frame/Memory/Shortage.h"
#include "Support/WaitingMessages.h"

/// Tells the host that memory has run out in this operation.
void ReportShortage(const HostCall& call);

/// Does something during which the host had better change nothing, and then tells him what there is to say. He may
/// release the called object meanwhile: nothing of it is touched afterwards.
template <class Work>
auto SpeakAfterwards(const Work& work) {
    WaitingMessages messages(WaitingMessages::eOperation);
    auto result = [&] {
        const WaitingMessages::Scope scope(messages);
        return work();
    }();
    messages.Tell();
    return result;
}

/// Does what a host has asked for and may take much memory. When that runs out meanwhile, the host is told so, and gets
/// `failure`. Operations that need little don't need this (`Frame/Memory/Shortage.h`); the others are written like
/// this:
///
///     int TYVDynStaticAnalysisSolver::Run() {
///         return WithinMemory(*this, 1, [&] { return GetTYVDynStaticAnalysisSolverImpl().Run(); });
///     }
template <class Result, class Work>
Result WithinMemory(const HostCall& call, Result failure, const Work& work) {
    return SpeakAfterwards([&] {
        bool isDone = false;
        Result result = DoOrGiveUp(std::move(failure), [&] {
            Result ofWork = work();
            isDone = true;
            return ofWork;
        });
        if (!isDone) ReportShortage(call);
        return result;
    });
}
template <class Work>
void WithinMemory(const HostCall& call, const Work& work) {
    WithinMemory(call, false, [&] {
        work();
        return true;
    });
}
