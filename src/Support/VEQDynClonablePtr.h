#pragma once

#include <memory>

/// Owns an object of a class that only its maker knows, and copies it by `Clone`.
template <class T>
class VEQDynClonablePtr {
public:
    VEQDynClonablePtr() = default;
    VEQDynClonablePtr(std::unique_ptr<T> object) : object_(std::move(object)) {}
    VEQDynClonablePtr(const VEQDynClonablePtr& other) : object_(other ? other->Clone() : nullptr) {}
    VEQDynClonablePtr(VEQDynClonablePtr&&) = default;
    VEQDynClonablePtr& operator=(VEQDynClonablePtr other) {
        object_ = std::move(other.object_);
        return *this;
    }

    T* Get() const { return object_.get(); }
    T& operator*() const { return *object_; }
    T* operator->() const { return Get(); }
    explicit operator bool() const { return object_ != nullptr; }

private:
    std::unique_ptr<T> object_;
};
