#include <TYVDynamics/VEQDynTracer.h>

#include <algorithm>
#include <string>

#include "Support/Environment.h"
#include "Support/EnvironmentVariables.h"

void VEQDynTracer::SetDebugMode(int level, const char* name) {
    level_ = level == -1 ? VEQTYVGetEnvI(Listed("VEQDynTraceLevel")) : level;
    if (level_ == 0) return;
    log_.reset();  // writes its rest before a new log of the same name begins
    log_ = std::make_unique<std::ofstream>(std::string(name ? name : "") + ".log");
}

std::ostream& VEQDynTracer::GetTraceStream(int level) {
    std::ostream& stream = log_ ? *log_ : std::cout;
    return stream << '[' << level << "] " << std::string(std::max(indentation_, 0), ' ');
}
