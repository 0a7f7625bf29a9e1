#pragma once

#include <mutex>

/// Lock for host programs. The thread that holds it may lock it again.
class VEQDynMutex {
public:
    void Lock() { mutex_.lock(); }
    void Unlock() { mutex_.unlock(); }

private:
    std::recursive_mutex mutex_;
};
