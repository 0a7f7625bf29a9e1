#include "Facades/HostValues.h"

#include "Facades/MemoryGuard.h"
#include "Frame/HostMessages.h"

void Report(const HostCall& call, const char* what) {
    ReportCall(call.factory, call.object, call.place, what);
}

bool IsBodyMissing(const HostCall& call, const TYVDynPhysical* a, const TYVDynPhysical* b) {
    if (a && b) return false;
    Report(call, "a body is missing; what holds on to the world needs a fixed one");
    return true;
}

void ReportBadNumber(const HostCall& call) {
    Report(call, "a number is NaN, infinite or too small; nothing has been changed");
}

void ReportShortage(const HostCall& call) {
    Report(call, "memory has run out");
}
