/*
 * Measures intervals on the steady clock, so that changes of the system time cannot distort them.
 * Times stay whole nanoseconds and become seconds only when handed out, which keeps the
 * accumulated sum exact. Each Stop measures from the latest Start, so the two belong in pairs.
 */
#include <TYVDynamics/TYVDynTimeMeasure.h>

#include <chrono>
#include <ctime>

#include "Frame/LoadTimeSwitches.h"

namespace {

std::int64_t Now() {
    return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
}

double ToSeconds(std::int64_t nanoseconds) {
    return static_cast<double>(nanoseconds) * 1e-9;
}

}  // namespace

double TYVDynTimeMeasure::Start() {
    lastStart_ = Now();
    if (!started_) firstStart_ = lastStart_;
    started_ = true;
    return ToSeconds(lastStart_);
}

double TYVDynTimeMeasure::Stop() {
    lastStop_ = Now();
    lastInterval_ = lastStop_ - lastStart_;
    accumulated_ += lastInterval_;
    started_ = true;
    return ToSeconds(lastStop_);
}

double TYVDynTimeMeasure::GetWallTime() const {
    return ToSeconds(lastInterval_);
}

double TYVDynTimeMeasure::GetAccumulatedWallTime() const {
    return ToSeconds(accumulated_);
}

double TYVDynTimeMeasure::GetWallTimeBetweenFirstStartAndLastStop() const {
    return ToSeconds(lastStop_ - firstStart_);
}

// With the switch on, this is processor time summed over the threads of the process, which can
// advance faster than wall time.
double VEQDynGetProcessTime() {
    if (!Switches.useProcessTimes) return ToSeconds(Now());
    timespec used{};
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &used);
    return static_cast<double>(used.tv_sec) + static_cast<double>(used.tv_nsec) * 1e-9;
}
