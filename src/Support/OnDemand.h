#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <utility>

/// Value that the first thread that needs it makes; the others wait for it. `Reset` is for a time without readers.
template <class T>
class OnDemand {
public:
    /// Null until the value is made.
    const T* Find() const { return made_.load(std::memory_order_acquire); }

    /// `make` gives a `std::unique_ptr<const T>` that is not null.
    template <class Make>
    const T& Get(Make make) {
        if (const T* made = Find()) return *made;
        const std::lock_guard lock(mutex_);
        if (!value_) {
            value_ = make();
            made_.store(value_.get(), std::memory_order_release);
        }
        return *value_;
    }

    void Reset(std::unique_ptr<const T> value = nullptr) {
        made_ = value.get();
        value_ = std::move(value);
    }

private:
    std::mutex mutex_;
    std::unique_ptr<const T> value_;
    std::atomic<const T*> made_ = nullptr;
};
