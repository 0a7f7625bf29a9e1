#include "Facades/HostValues.h"

#include <TYVDynamics/TYVDynMessage.h>

#include <cstdio>
#include <string_view>

#include "Facades/MemoryGuard.h"
#include "Frame/HostMessages.h"

namespace {

/// `Class::Operation` of a signature.
std::string_view FindName(std::string_view signature) {
    signature = signature.substr(0, signature.find('('));
    return signature.substr(signature.rfind(' ') + 1);
}

/// An error message that begins with the operation.
void Report(const HostCall& call, const char* what) {
    TYVDynMessageReceiverInterface* receiver = call.factory.GetTYVDynMessageReceiver();
    if (!receiver || !receiver->IsMessageLevelActive(TYVDynMessageLevel_ERROR)) return;
    const std::string_view name = FindName(call.place.function_name());
    char text[200];
    std::snprintf(text, sizeof text, "%.*s: %s", static_cast<int>(name.size()), name.data(), what);
    Tell(*receiver, TYVDynMessageLevel_ERROR, TYVDynMessageID_UNDEFINE, text, {std::shared_ptr<void>(), call.object});
}

}  // namespace

void ReportBadNumber(const HostCall& call) {
    Report(call, "a number is NaN, infinite or too small; nothing has been changed");
}

void ReportShortage(const HostCall& call) {
    Report(call, "memory has run out");
}
