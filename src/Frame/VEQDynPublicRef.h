#pragma once

#include <utility>

/// Owning handle to a model object that keeps its public object alive as well, so that what the host sees of a shape or
/// a material lives as long as somebody uses it.
template <class T>
class VEQDynPublicRef {
public:
    VEQDynPublicRef() = default;
    explicit VEQDynPublicRef(T* object) : object_(object) {
        if (object_) object_->AddRefWithPublicObject();
    }
    VEQDynPublicRef(const VEQDynPublicRef& other) : VEQDynPublicRef(other.object_) {}
    VEQDynPublicRef(VEQDynPublicRef&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    ~VEQDynPublicRef() {
        if (object_) object_->ReleaseWithPublicObject();
    }

    /// References the new object before it releases the old one.
    VEQDynPublicRef& operator=(VEQDynPublicRef other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    T* Get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }
    void Reset() { *this = VEQDynPublicRef(); }

    friend bool operator==(const VEQDynPublicRef& a, const T* b) { return a.object_ == b; }

private:
    T* object_ = nullptr;
};
