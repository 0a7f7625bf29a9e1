/*
 * Supplies the rules for operator nodes and the member functions that typed functions share. A
 * rule holds how an operation computes its value and how its derivative is put together from the
 * derivatives of the arguments. `CreateBasicNode` picks the rule at run time, while `requires`
 * checks drop at compile time what a value type does not have. The members are templates, so a
 * value type gets them by instantiating its base where this is included.
 */
#pragma once

#include "FunctionGraph/VEQDynFunctions.h"
#include "FunctionGraph/VEQDynOperatorNode.h"
#include "Support/VEQTYVStream.h"

// The operations that many value types share, for the .cpp of a value type. `VEQDynFunctions.h` says which types have
// them.

namespace Operation {

// Derivatives of products and inverses. A type whose product is not linear in the stored numbers of its factors
// overloads them in its .cpp, outside this namespace and before it instantiates its base.
template <class A, class B>
auto DifferentiateProduct(const Ptr<A>& a, const Ptr<B>& b, const Ptr<A>& da, const Ptr<B>& db) {
    // The factors keep their order, since matrices do not commute: for M v the result is dM v + M
    // dv.
    return da * b + a * db;
}
template <class T>
Ptr<T> DifferentiateInverse(const Ptr<T>&, const Ptr<T>& da) {
    // Holds where the inverse is the transpose, as for rotation matrices: d(R⁻¹) = d(Rᵀ) = (dR)ᵀ.
    // A type for which this is not so needs its own overload.
    return Transpose(da);
}

template <class A, class B>
struct Product : Rule<eProduct, typename ProductOf<A, B>::Type, A, B> {
    static auto Value(const typename A::ValueType& a, const typename B::ValueType& b) { return ProductValue(a, b); }
    static ProductOf<A, B> Derivative(const ProductOf<A, B>&, const Ptr<A>& a, const Ptr<B>& b, const Ptr<A>& da,
                                      const Ptr<B>& db) {
        // The call is unqualified so that argument-dependent lookup finds the overload of a value
        // type when the template is instantiated.
        return DifferentiateProduct(a, b, da, db);
    }
    static ProductOf<A, B> Rebuild(const Ptr<A>& a, const Ptr<B>& b) { return a * b; }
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
    static Ptr<T> Derivative(const Ptr<T>&, const Ptr<T>& a, const Ptr<T>& da) { return DifferentiateInverse(a, da); }
    // Inside this struct the plain name means the struct itself, so the free function needs the
    // leading colons.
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
    // Returns a reference to one of its arguments, so no value is copied and both must outlive the
    // use of the result.
    static const V& Value(bool condition, const V& a, const V& b) { return condition ? a : b; }
    static Ptr<T> Derivative(const Ptr<T>&, const Ptr<Boolean>& condition, const Ptr<T>&, const Ptr<T>&,
                             const Ptr<Boolean>&, const Ptr<T>& da, const Ptr<T>& db) {
        // The condition is not differentiated: the derivative is that of the branch in force, and
        // a jump where the condition flips does not show in it. For x > 0 ? x : 0 it is x > 0 ? 1
        // : 0.
        return ::IfThenElse(condition, da, db);
    }
    static Ptr<T> Rebuild(const Ptr<Boolean>& condition, const Ptr<T>& a, const Ptr<T>& b) {
        return ::IfThenElse(condition, a, b);
    }
};

/// a b for whatever type a has; null when they cannot be multiplied.
template <class B, class... A>
Ptr<VEQDynFunction> CreateProductNode(VEQDynFunction& a, VEQDynFunction& b, std::tuple<A*...>*) {
    Ptr<VEQDynFunction> product;
    // The type of a is known only at run time, so it is compared with each type of the tuple,
    // whose pointer is null and carries types alone. Left types that have no product with B drop
    // out at compile time, and `product` stays null if nothing matches.
    const auto tryType = [&]<class Left>(Left*) {
        if constexpr (requires { typename ProductOf<Left, B>; }) {
            if (a.GetType() == Left::FunctionType) {
                product = CreateOperatorNode(Product<Left, B>(), Ptr<Left>::Cast(&a), Ptr<B>::Cast(&b));
            }
        }
    };
    (tryType((A*)nullptr), ...);
    return product;
}

}  // namespace Operation

template <class Self, class Value, VEQDynFunctionTypeEnum type>
VEQDynFunctionPtr<VEQDynFunction> VEQDynTypedFunction<Self, Value, type>::CreateBasicNode(VEQDynOperationEnum operation,
                                                                                          VEQDynFunction* other,
                                                                                          VEQDynFunction* condition) {
    using Handle = VEQDynFunctionPtr<Self>;
    const Handle self = Handle::Cast(this);
    switch (operation) {
        case eProduct:
            // In a product this function is the right factor and `other` the left one, the reverse
            // of the sum below. `other` is dereferenced, so it must not be null.
            return Operation::CreateProductNode<Self>(*other, *this, (Operation::LeftFactors*)nullptr);
        case eSum:
            if constexpr (requires { typename Operation::SumOf<Self>; }) {
                return CreateOperatorNode(Operation::Sum<Self>(), self, Handle::Cast(other));
            }
            break;
        case eMinus:
            if constexpr (requires { typename Operation::SumOf<Self>; }) {
                return CreateOperatorNode(Operation::Minus<Self>(), self);
            }
            break;
        case eInverse:
            if constexpr (requires { typename Operation::InverseOf<Self>; }) {
                return CreateOperatorNode(Operation::Inverse<Self>(), self);
            }
            break;
        case eTranspose:
            if constexpr (requires { typename Operation::TransposeOf<Self>; }) {
                return CreateOperatorNode(Operation::Transpose<Self>(), self);
            }
            break;
        case eIfThenElse:
            if constexpr (requires { typename Operation::ChoiceOf<Self>; }) {
                // This function is the value while the condition holds, `other` the value while it
                // does not.
                return CreateOperatorNode(Operation::IfThenElse<Self>(),
                                          VEQDynFunctionPtr<VEQDynBooleanFunction>::Cast(condition), self,
                                          Handle::Cast(other));
            }
            break;
        default:
            break;
    }
    // Null tells the caller that the value type does not have the operation.
    return nullptr;
}

template <class Self, class Value, VEQDynFunctionTypeEnum type>
VEQDynFunctionPtr<Self> VEQDynTypedFunction<Self, Value, type>::Differentiate(
    const VEQDynFunctionPtr<VEQDynRealVariableFunction>& x) const {
    // A null derivative stands for zero. It is replaced by a zero node and stored, so that the
    // next call for the same variable finds it.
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
    using ::IsZero;
    return IsZero(result_);
}
template <class Self, class Value, VEQDynFunctionTypeEnum type>
bool VEQDynTypedFunction<Self, Value, type>::ResultIsOne() const {
    using ::IsOne;
    return IsOne(result_);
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
        // A type without `OneLike` gets its zero instead, so callers cannot count on a one for
        // every type.
        return DoCreateZero();
    }
}
template <class Self, class Value, VEQDynFunctionTypeEnum type>
VEQDynFunctionPtr<VEQDynFunction> VEQDynTypedFunction<Self, Value, type>::DoCreateConstant() const {
    // Freezes the result as it stands. Nothing here updates it first, so it has to be up to date
    // before the call.
    return CreateConstantNode<Self>(GetFactory(), result_);
}
