#pragma once

#include "FunctionGraph/VEQDynFunctions.h"
#include "FunctionGraph/VEQDynOperatorNode.h"
#include "Support/VEQTYVStream.h"

// The operations that many value types share, for the .cpp of a value type. `VEQDynFunctions.h` says which types have
// them.

namespace Operation {

template <class A, class B>
using ProductOf = std::remove_pointer_t<decltype(TypeOfProduct((A*)nullptr, (B*)nullptr))>;

// Derivatives of products and inverses. A type whose product is not linear in the stored numbers of its factors
// overloads them beside its class.
template <class A, class B>
auto DifferentiateProduct(const Ptr<A>& a, const Ptr<B>& b, const Ptr<A>& da, const Ptr<B>& db) {
    return da * b + a * db;
}
template <class T>
Ptr<T> DifferentiateInverse(const Ptr<T>&, const Ptr<T>& da) {
    return Transpose(da);
}

template <class A, class B>
struct Product : Rule<eProduct, ProductOf<A, B>, A, B> {
    using Result = ProductOf<A, B>;
    static auto Value(const typename A::ValueType& a, const typename B::ValueType& b) { return ProductValue(a, b); }
    static Ptr<Result> Derivative(const Ptr<Result>&, const Ptr<A>& a, const Ptr<B>& b, const Ptr<A>& da,
                                  const Ptr<B>& db) {
        return DifferentiateProduct(a, b, da, db);
    }
    static Ptr<Result> Rebuild(const Ptr<A>& a, const Ptr<B>& b) { return a * b; }
};

template <class T>
struct Sum : Rule<eSum, T, T, T> {
    using V = typename T::ValueType;
    static V Value(const V& a, const V& b) { return a + b; }
    static Ptr<T> Derivative(const Ptr<T>&, const Ptr<T>&, const Ptr<T>&, const Ptr<T>& da, const Ptr<T>& db) {
        return da + db;
    }
    static Ptr<T> Rebuild(const Ptr<T>& a, const Ptr<T>& b) { return a + b; }
};

template <class T>
struct Minus : Rule<eMinus, T, T> {
    static typename T::ValueType Value(const typename T::ValueType& a) { return -a; }
    static Ptr<T> Derivative(const Ptr<T>&, const Ptr<T>&, const Ptr<T>& da) { return -da; }
    static Ptr<T> Rebuild(const Ptr<T>& a) { return -a; }
};

template <class T>
struct Inverse : Rule<eInverse, T, T> {
    static typename T::ValueType Value(const typename T::ValueType& a) { return InverseValue(a); }
    static Ptr<T> Derivative(const Ptr<T>& self, const Ptr<T>&, const Ptr<T>& da) {
        return DifferentiateInverse(self, da);
    }
    static Ptr<T> Rebuild(const Ptr<T>& a) { return ::Inverse(a); }
};

template <class T>
struct Transpose : Rule<eTranspose, T, T> {
    static typename T::ValueType Value(const typename T::ValueType& a) { return TransposeValue(a); }
    static Ptr<T> Derivative(const Ptr<T>&, const Ptr<T>&, const Ptr<T>& da) { return ::Transpose(da); }
};

template <class T>
struct IfThenElse : Rule<eIfThenElse, T, Boolean, T, T> {
    using V = typename T::ValueType;
    static const V& Value(bool condition, const V& a, const V& b) { return condition ? a : b; }
    static Ptr<T> Derivative(const Ptr<T>&, const Ptr<Boolean>& condition, const Ptr<T>&, const Ptr<T>&,
                             const Ptr<Boolean>&, const Ptr<T>& da, const Ptr<T>& db) {
        return ::IfThenElse(condition, da, db);
    }
    static Ptr<T> Rebuild(const Ptr<Boolean>& condition, const Ptr<T>& a, const Ptr<T>& b) {
        return ::IfThenElse(condition, a, b);
    }
};

/// a b for whatever type b has; null when they cannot be multiplied.
template <class A, class... B>
Ptr<VEQDynFunction> CreateProductNode(VEQDynFunction& a, VEQDynFunction& b, std::tuple<B*...>*) {
    Ptr<VEQDynFunction> product;
    const auto tryType = [&]<class Right>(Right*) {
        if constexpr (requires { TypeOfProduct((A*)nullptr, (Right*)nullptr); }) {
            if (b.GetType() == Right::FunctionType) {
                product = CreateOperatorNode(Product<A, Right>(), Ptr<A>::Cast(&a), Ptr<Right>::Cast(&b));
            }
        }
    };
    (tryType((B*)nullptr), ...);
    return product;
}

}  // namespace Operation

template <class Self, class Value, VEQDynFunctionTypeEnum type>
VEQDynFunctionPtr<VEQDynFunction> VEQDynTypedFunction<Self, Value, type>::CreateBasicNode(VEQDynOperationEnum operation,
                                                                                          VEQDynFunction* second,
                                                                                          VEQDynFunction* condition) {
    using Handle = VEQDynFunctionPtr<Self>;
    const Handle self = Handle::Cast(this);
    Self* const t = nullptr;
    switch (operation) {
        case eProduct:
            return Operation::CreateProductNode<Self>(*this, *second, (Operation::ValueTypes*)nullptr);
        case eSum:
            if constexpr (requires { Operation::TypeOfSum(t, t); }) {
                return CreateOperatorNode(Operation::Sum<Self>(), self, Handle::Cast(second));
            }
            break;
        case eMinus:
            if constexpr (requires { Operation::TypeOfMinus(t); }) {
                return CreateOperatorNode(Operation::Minus<Self>(), self);
            }
            break;
        case eInverse:
            if constexpr (requires { Operation::TypeOfInverse(t); }) {
                return CreateOperatorNode(Operation::Inverse<Self>(), self);
            }
            break;
        case eTranspose:
            if constexpr (requires { Operation::TypeOfTranspose(t); }) {
                return CreateOperatorNode(Operation::Transpose<Self>(), self);
            }
            break;
        case eIfThenElse:
            if constexpr (requires { Operation::TypeOfChoice(t, t); }) {
                return CreateOperatorNode(Operation::IfThenElse<Self>(),
                                          VEQDynFunctionPtr<VEQDynBooleanFunction>::Cast(condition), self,
                                          Handle::Cast(second));
            }
            break;
        default:
            break;
    }
    return nullptr;
}

template <class Self, class Value, VEQDynFunctionTypeEnum type>
VEQDynFunctionPtr<Self> VEQDynTypedFunction<Self, Value, type>::Differentiate(
    const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const {
    VEQDynFunctionPtr<VEQDynFunction> derivative = DifferentiateImp(x);
    if (!derivative) {
        derivative = DoCreateZero();
        SetDerivative(x, derivative);
    }
    return Typed(derivative);
}

template <class Self, class Value, VEQDynFunctionTypeEnum type>
void VEQDynTypedFunction<Self, Value, type>::PrintResult(VEQTYVStream& stream) const {
    stream << result_;
}

template <class Self, class Value, VEQDynFunctionTypeEnum type>
bool VEQDynTypedFunction<Self, Value, type>::ResultIsZero() const {
    return ::IsZero(result_);
}
template <class Self, class Value, VEQDynFunctionTypeEnum type>
bool VEQDynTypedFunction<Self, Value, type>::ResultIsOne() const {
    return ::IsOne(result_);
}

template <class Self, class Value, VEQDynFunctionTypeEnum type>
VEQDynFunctionPtr<VEQDynFunction> VEQDynTypedFunction<Self, Value, type>::DoCreateZero() const {
    return CreateConstantNode<Self>(GetFactory(), ZeroLike(result_));
}
template <class Self, class Value, VEQDynFunctionTypeEnum type>
VEQDynFunctionPtr<VEQDynFunction> VEQDynTypedFunction<Self, Value, type>::DoCreateOne() const {
    if constexpr (requires { OneLike(result_); }) {
        return CreateConstantNode<Self>(GetFactory(), OneLike(result_));
    } else {
        return DoCreateZero();
    }
}
template <class Self, class Value, VEQDynFunctionTypeEnum type>
VEQDynFunctionPtr<VEQDynFunction> VEQDynTypedFunction<Self, Value, type>::DoCreateConstant() const {
    return CreateConstantNode<Self>(GetFactory(), result_);
}
