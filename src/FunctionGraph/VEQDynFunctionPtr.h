#pragma once

#include <concepts>
#include <cstddef>

#include "FunctionGraph/VEQDynFunction.h"

/// Owning handle to a function; T says which value it has. A copy adds a reference.
///
/// `f->Member()` reaches everything that the function's class offers; the operations that equations are full of can be
/// called on the handle itself: `v.GetX()`, `m(i, j)`, `p.GetRotation()`.
///
/// The handle needs no definition of T until a member is called. `==` between two real handles makes an equation, so
/// identity is asked with `Is`.
template <class T>
class VEQDynFunctionPtr {
public:
    using Type = T;

    VEQDynFunctionPtr() = default;
    VEQDynFunctionPtr(std::nullptr_t) {}
    /// Adds a reference of its own.
    explicit VEQDynFunctionPtr(T* function) : function_(function) {}
    /// To a handle of a base class.
    template <class U>
    requires(std::same_as<T, VEQDynFunction> || std::convertible_to<U*, T*>)
        VEQDynFunctionPtr(const VEQDynFunctionPtr<U>& other)
        : function_(other.GetFunction()) {}

    /// A handle of a type that the caller knows the function to have; unchecked.
    static VEQDynFunctionPtr Cast(const VEQDynFunction* function) {
        VEQDynFunctionPtr handle;
        handle.function_ = VEQDynRef<VEQDynFunction>(const_cast<VEQDynFunction*>(function));
        return handle;
    }
    template <class U>
    static VEQDynFunctionPtr Cast(const VEQDynFunctionPtr<U>& function) {
        return Cast(function.GetFunction());
    }

    T* Get() const { return static_cast<T*>(function_.Get()); }
    T* operator->() const { return Get(); }
    T& operator*() const { return *Get(); }
    VEQDynFunction* GetFunction() const { return function_.Get(); }
    bool IsNull() const { return !function_; }
    /// Not for Booleans: `if (a == b)` must not compile for an equation.
    explicit operator bool() const requires(!std::same_as<T, VEQDynBooleanFunction>) { return !IsNull(); }
    /// The same function. Equal expressions of one factory are.
    template <class U>
    bool Is(const VEQDynFunctionPtr<U>& other) const {
        return function_.Get() == other.GetFunction();
    }

    // Members of the value types, callable on the handle.
    template <class Index>
    auto operator[](const Index& i) const {
        return (*Get())[i];
    }
    auto operator()(int i, int j) const { return (*Get())(i, j); }
    auto GetX() const { return Get()->GetX(); }
    auto GetY() const { return Get()->GetY(); }
    auto GetZ() const { return Get()->GetZ(); }
    auto GetNorm() const { return Get()->GetNorm(); }
    auto SquareNorm() const { return Get()->SquareNorm(); }
    auto DotProduct(const VEQDynFunctionPtr& w) const { return *this * w; }
    auto OuterProduct(const VEQDynFunctionPtr& w) const { return *this ^ w; }
    auto GetLine(int i) const { return Get()->GetLine(i); }
    auto GetTranspose() const { return Transpose(*this); }
    auto GetInverse() const { return Inverse(*this); }
    auto GetRotation() const { return Get()->GetRotation(); }
    auto GetOrientation() const { return Get()->GetRotation(); }
    auto GetTranslation() const { return Get()->GetTranslation(); }
    auto GetPosition() const { return Get()->GetTranslation(); }
    auto GetN() const { return Get()->GetN(); }
    auto Cross(const VEQDynFunctionPtr& w) const { return Get()->Cross(w); }
    /// The moved handle is replaced in place.
    template <class U>
    void ChildToParent(VEQDynFunctionPtr<U>& moved) const {
        Get()->ChildToParent(moved);
    }
    template <class U>
    void ChildToParentVector(VEQDynFunctionPtr<U>& moved) const {
        Get()->ChildToParentVector(moved);
    }
    template <class U>
    void ChildToParentMatrix(VEQDynFunctionPtr<U>& moved) const {
        Get()->ChildToParentMatrix(moved);
    }
    template <class U>
    void ParentToChild(VEQDynFunctionPtr<U>& moved) const {
        Get()->ParentToChild(moved);
    }
    template <class U>
    void ParentToChildVector(VEQDynFunctionPtr<U>& moved) const {
        Get()->ParentToChildVector(moved);
    }
    template <class U>
    void ParentToChildMatrix(VEQDynFunctionPtr<U>& moved) const {
        Get()->ParentToChildMatrix(moved);
    }
    /// Replace this handle, not the function.
    void Invert() { *this = Inverse(*this); }
    void Normalize() { *this = Normalized(*this); }

private:
    VEQDynRef<VEQDynFunction> function_;
};

template <class T>
bool operator==(const VEQDynFunctionPtr<T>& function, std::nullptr_t) {
    return function.IsNull();
}
