#pragma once

#include <new>
#include <utility>

#include "Facades/HostValues.h"

/// Tells the host that memory has run out in this operation.
void ReportShortage(const HostCall& call);

/// Does what a host has asked for. No exception reaches a host: when memory runs out meanwhile, it is told so, and gets
/// `failure`. An operation that may take much memory is written like this:
///
///     int TYVDynStaticAnalysisSolver::Run() {
///         return WithinMemory(*this, 1, [&] { return GetTYVDynStaticAnalysisSolverImpl().Run(); });
///     }
template <class Result, class Work>
Result WithinMemory(const HostCall& call, Result failure, const Work& work) {
    try {
        return work();
    } catch (const std::bad_alloc&) {
        ReportShortage(call);
        return failure;
    }
}
template <class Work>
void WithinMemory(const HostCall& call, const Work& work) {
    WithinMemory(call, false, [&] {
        work();
        return true;
    });
}
