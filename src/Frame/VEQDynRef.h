#pragma once

#include <concepts>
#include <cstddef>
#include <utility>

/// Counts the references of an object by its `AddRef` and `Release`.
struct VEQDynCounting {
    static void AddRef(auto& object) { object.AddRef(); }
    static void Release(auto& object) { object.Release(); }
};

/// Owning handle to a counted object: a copy adds a reference.
template <class T, class Counting = VEQDynCounting>
class VEQDynRef {
public:
    VEQDynRef() = default;
    VEQDynRef(std::nullptr_t) {}
    /// Adds a reference of its own.
    explicit VEQDynRef(T* object) : object_(object) {
        if (object_) Counting::AddRef(*object_);
    }
    /// Takes over the reference that the caller holds, such as that of a new object.
    static VEQDynRef Adopt(T* object) {
        VEQDynRef handle;
        handle.object_ = object;
        return handle;
    }

    VEQDynRef(const VEQDynRef& other) : VEQDynRef(other.object_) {}
    VEQDynRef(VEQDynRef&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template <class U>
    requires std::convertible_to<U*, T*> VEQDynRef(const VEQDynRef<U, Counting>& other) : VEQDynRef(other.Get()) {}
    ~VEQDynRef() {
        if (object_) Counting::Release(*object_);
    }

    /// References the new object before it releases the old one.
    VEQDynRef& operator=(VEQDynRef other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    T* Get() const { return object_; }
    T* operator->() const { return object_; }
    T& operator*() const { return *object_; }
    explicit operator bool() const { return object_ != nullptr; }

    void Reset() { *this = VEQDynRef(); }
    /// Hands the reference over to the caller.
    [[nodiscard]] T* Detach() { return std::exchange(object_, nullptr); }

    friend bool operator==(const VEQDynRef& a, const VEQDynRef& b) { return a.object_ == b.object_; }
    friend bool operator==(const VEQDynRef& a, const T* b) { return a.object_ == b; }

private:
    T* object_ = nullptr;
};
