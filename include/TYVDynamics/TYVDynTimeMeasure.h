#pragma once

#include <cstdint>

/// Stop watch over the wall clock; every time is in seconds.
class TYVDynTimeMeasure {
public:
    /// Begins an interval and returns the clock's time.
    double Start();
    /// Ends the interval and returns the clock's time.
    double Stop();

    bool isAlreadyStarted() const { return started_; }
    /// The last interval.
    double GetWallTime() const;
    /// The sum of all intervals.
    double GetAccumulatedWallTime() const;
    double GetWallTimeBetweenFirstStartAndLastStop() const;

private:
    // Nanoseconds of the monotonic clock.
    std::int64_t firstStart_ = 0;
    std::int64_t lastStart_ = 0;
    std::int64_t lastStop_ = 0;
    std::int64_t lastInterval_ = 0;
    std::int64_t accumulated_ = 0;
    bool started_ = false;
};

/// A clock for measuring durations, in seconds: wall time, or processor time of the process when the environment
/// variable VEQDYN_USE_GetProcessTimes was set as the library was loaded.
double VEQDynGetProcessTime();
