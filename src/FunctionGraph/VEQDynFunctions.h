#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include "FunctionGraph/VEQDynBooleanFunction.h"
#include "FunctionGraph/VEQDynRealFunction.h"
#include "Support/VEQTYVTransformation.h"

// Every operator and maker of functions. Members of the value types are in the headers that bear their names.

class VEQDynMatrix3x3Function;
class VEQDynVector3Function;

namespace Operation {

// Short names for the tables of operations.
using Real = VEQDynRealFunction;
using Boolean = VEQDynBooleanFunction;
using Vector3 = VEQDynVector3Function;
using Matrix3x3 = VEQDynMatrix3x3Function;

/// All types that operators combine.
using ValueTypes = std::tuple<Real*, Boolean*, Vector3*, Matrix3x3*>;

// What the basic operations give. Only types that stand here can be combined; nothing is defined.
Real* TypeOfProduct(Real*, Real*);
Real* TypeOfProduct(Vector3*, Vector3*);
Vector3* TypeOfProduct(Real*, Vector3*);
Vector3* TypeOfProduct(Matrix3x3*, Vector3*);
Matrix3x3* TypeOfProduct(Real*, Matrix3x3*);
Matrix3x3* TypeOfProduct(Matrix3x3*, Matrix3x3*);

Real* TypeOfSum(Real*, Real*);
Vector3* TypeOfSum(Vector3*, Vector3*);
Matrix3x3* TypeOfSum(Matrix3x3*, Matrix3x3*);

Real* TypeOfMinus(Real*);
Vector3* TypeOfMinus(Vector3*);
Matrix3x3* TypeOfMinus(Matrix3x3*);

Matrix3x3* TypeOfInverse(Matrix3x3*);

Matrix3x3* TypeOfTranspose(Matrix3x3*);

Boolean* TypeOfChoice(Boolean*, Boolean*);
Real* TypeOfChoice(Real*, Real*);
Vector3* TypeOfChoice(Vector3*, Vector3*);
Matrix3x3* TypeOfChoice(Matrix3x3*, Matrix3x3*);

/// Handle to a function of the type behind a pointer of the tables.
template <class Pointer>
using HandleOf = VEQDynFunctionPtr<std::remove_pointer_t<Pointer>>;

}  // namespace Operation

// The simplifying operators for functions of any type, which those below give their types to. They return an operand
// or a part of it where they can, put commuting operands in the order of their making (so a + b is b + a), and
// otherwise make the plain function.

VEQDynFunctionPtr<VEQDynFunction> DynamicProduct(VEQDynFunction& a, VEQDynFunction& b);
VEQDynFunctionPtr<VEQDynFunction> DynamicSum(VEQDynFunction& a, VEQDynFunction& b);
VEQDynFunctionPtr<VEQDynFunction> DynamicDifference(VEQDynFunction& a, VEQDynFunction& b);
VEQDynFunctionPtr<VEQDynFunction> DynamicMinus(VEQDynFunction& a);
VEQDynFunctionPtr<VEQDynFunction> DynamicInverse(VEQDynFunction& a);
VEQDynFunctionPtr<VEQDynFunction> DynamicTranspose(VEQDynFunction& a);
VEQDynFunctionPtr<VEQDynFunction> DynamicIfThenElse(VEQDynFunction& condition, VEQDynFunction& a, VEQDynFunction& b);
/// The product as it stands.
VEQDynFunctionPtr<VEQDynFunction> PlainProduct(VEQDynFunction& a, VEQDynFunction& b);

// Constants. Equal ones are one function.

VEQDynFunctionPtr<VEQDynRealFunction> Constant(VEQDynFunctionFactory& factory, double value);
VEQDynFunctionPtr<VEQDynRealFunction> Constant(VEQDynFunctionFactory& factory, int value);
VEQDynFunctionPtr<VEQDynBooleanFunction> Constant(VEQDynFunctionFactory& factory, bool value);
VEQDynFunctionPtr<VEQDynBooleanFunction> Constant(VEQDynFunctionFactory& factory, unsigned char value);
VEQDynFunctionPtr<VEQDynVector3Function> Constant(VEQDynFunctionFactory& factory, const VEQTYV3Vector& value);
VEQDynFunctionPtr<VEQDynMatrix3x3Function> Constant(VEQDynFunctionFactory& factory, const VEQTYV3x3Matrix& value);

// Variables. Each call makes another one.

VEQDynFunctionPtr<VEQDynRealVariableFunction> CreateVariable(VEQDynFunctionFactory& factory, double value,
                                                             TYVDynVarDimensionEnum dimension);
VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynBooleanFunction>> CreateVariableBool(VEQDynFunctionFactory& factory,
                                                                                    bool value);
VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynVector3Function>> CreateVector3Variable(VEQDynFunctionFactory& factory,
                                                                                       const VEQTYV3Vector& value);

// Arithmetic: a b, a + b, a − b, −a. The product of two vectors is the dot product.

template <class A, class B>
requires requires(A* a, B* b) {
    Operation::TypeOfProduct(a, b);
}
auto operator*(const VEQDynFunctionPtr<A>& a, const VEQDynFunctionPtr<B>& b) {
    using Result = Operation::HandleOf<decltype(Operation::TypeOfProduct((A*)nullptr, (B*)nullptr))>;
    return Result::Cast(DynamicProduct(*a.GetFunction(), *b.GetFunction()));
}
/// Scaling from the right: s always stands on the left.
template <class A>
requires(!std::convertible_to<A*, VEQDynRealFunction*> &&
         requires(VEQDynRealFunction * s, A* a) { Operation::TypeOfProduct(s, a); }) VEQDynFunctionPtr<A>
operator*(const VEQDynFunctionPtr<A>& a, const VEQDynFunctionPtr<VEQDynRealFunction>& s) {
    return s * a;
}
template <class A>
requires requires(VEQDynRealFunction* s, A* a) {
    Operation::TypeOfProduct(s, a);
}
auto operator*(double s, const VEQDynFunctionPtr<A>& a) {
    return Constant(a.GetFunction()->GetFactory(), s) * a;
}
template <class A>
requires requires(VEQDynRealFunction* s, A* a) {
    Operation::TypeOfProduct(s, a);
}
auto operator*(const VEQDynFunctionPtr<A>& a, double s) {
    return s * a;
}

template <class A, class B>
requires requires(A* a, B* b) {
    Operation::TypeOfSum(a, b);
}
auto operator+(const VEQDynFunctionPtr<A>& a, const VEQDynFunctionPtr<B>& b) {
    using Result = Operation::HandleOf<decltype(Operation::TypeOfSum((A*)nullptr, (B*)nullptr))>;
    return Result::Cast(DynamicSum(*a.GetFunction(), *b.GetFunction()));
}
template <class A, class B>
requires requires(A* a, B* b) {
    Operation::TypeOfSum(a, b);
}
auto operator-(const VEQDynFunctionPtr<A>& a, const VEQDynFunctionPtr<B>& b) {
    using Result = Operation::HandleOf<decltype(Operation::TypeOfSum((A*)nullptr, (B*)nullptr))>;
    return Result::Cast(DynamicDifference(*a.GetFunction(), *b.GetFunction()));
}
template <class A>
requires requires(A* a) {
    Operation::TypeOfMinus(a);
}
auto operator-(const VEQDynFunctionPtr<A>& a) {
    using Result = Operation::HandleOf<decltype(Operation::TypeOfMinus((A*)nullptr))>;
    return Result::Cast(DynamicMinus(*a.GetFunction()));
}
template <class A, class B>
VEQDynFunctionPtr<A>& operator+=(VEQDynFunctionPtr<A>& a, const B& b) {
    return a = a + b;
}
template <class A, class B>
VEQDynFunctionPtr<A>& operator-=(VEQDynFunctionPtr<A>& a, const B& b) {
    return a = a - b;
}

/// A division by zero leaves the dividend as it is.
VEQDynFunctionPtr<VEQDynRealFunction> operator/(const VEQDynFunctionPtr<VEQDynRealFunction>& a,
                                                const VEQDynFunctionPtr<VEQDynRealFunction>& b);
VEQDynFunctionPtr<VEQDynVector3Function> operator/(const VEQDynFunctionPtr<VEQDynVector3Function>& a,
                                                   const VEQDynFunctionPtr<VEQDynRealFunction>& b);
/// Cross product.
VEQDynFunctionPtr<VEQDynVector3Function> operator^(const VEQDynFunctionPtr<VEQDynVector3Function>& a,
                                                   const VEQDynFunctionPtr<VEQDynVector3Function>& b);

// Inverse (of a 3x3 matrix: its transpose, so only rotations have one), transpose and choice.

template <class A>
requires requires(A* a) {
    Operation::TypeOfInverse(a);
}
VEQDynFunctionPtr<A> Inverse(const VEQDynFunctionPtr<A>& a) {
    return VEQDynFunctionPtr<A>::Cast(DynamicInverse(*a.GetFunction()));
}
VEQDynFunctionPtr<VEQDynRealFunction> Inverse(const VEQDynFunctionPtr<VEQDynRealFunction>& a);

template <class A>
requires requires(A* a) {
    Operation::TypeOfTranspose(a);
}
VEQDynFunctionPtr<A> Transpose(const VEQDynFunctionPtr<A>& a) {
    return VEQDynFunctionPtr<A>::Cast(DynamicTranspose(*a.GetFunction()));
}

/// a where the condition holds, else b; the other one is not computed.
template <class A, class B>
requires requires(A* a, B* b) {
    Operation::TypeOfChoice(a, b);
}
auto IfThenElse(const VEQDynFunctionPtr<VEQDynBooleanFunction>& condition, const VEQDynFunctionPtr<A>& a,
                const VEQDynFunctionPtr<B>& b) {
    using Result = Operation::HandleOf<decltype(Operation::TypeOfChoice((A*)nullptr, (B*)nullptr))>;
    return Result::Cast(DynamicIfThenElse(*condition.GetFunction(), *a.GetFunction(), *b.GetFunction()));
}

// Comparisons and logic.

VEQDynFunctionPtr<VEQDynBooleanFunction> operator==(const VEQDynFunctionPtr<VEQDynRealFunction>& a,
                                                    const VEQDynFunctionPtr<VEQDynRealFunction>& b);
VEQDynFunctionPtr<VEQDynBooleanFunction> operator!=(const VEQDynFunctionPtr<VEQDynRealFunction>& a,
                                                    const VEQDynFunctionPtr<VEQDynRealFunction>& b);
VEQDynFunctionPtr<VEQDynBooleanFunction> operator<(const VEQDynFunctionPtr<VEQDynRealFunction>& a,
                                                   const VEQDynFunctionPtr<VEQDynRealFunction>& b);
VEQDynFunctionPtr<VEQDynBooleanFunction> operator<=(const VEQDynFunctionPtr<VEQDynRealFunction>& a,
                                                    const VEQDynFunctionPtr<VEQDynRealFunction>& b);
VEQDynFunctionPtr<VEQDynBooleanFunction> operator>(const VEQDynFunctionPtr<VEQDynRealFunction>& a,
                                                   const VEQDynFunctionPtr<VEQDynRealFunction>& b);
VEQDynFunctionPtr<VEQDynBooleanFunction> operator>=(const VEQDynFunctionPtr<VEQDynRealFunction>& a,
                                                    const VEQDynFunctionPtr<VEQDynRealFunction>& b);
VEQDynFunctionPtr<VEQDynBooleanFunction> operator!(const VEQDynFunctionPtr<VEQDynBooleanFunction>& a);
VEQDynFunctionPtr<VEQDynBooleanFunction> operator&&(const VEQDynFunctionPtr<VEQDynBooleanFunction>& a,
                                                    const VEQDynFunctionPtr<VEQDynBooleanFunction>& b);
VEQDynFunctionPtr<VEQDynBooleanFunction> operator||(const VEQDynFunctionPtr<VEQDynBooleanFunction>& a,
                                                    const VEQDynFunctionPtr<VEQDynBooleanFunction>& b);

// A number in place of a real function.

template <class A>
concept VEQDynReal = std::convertible_to<A*, VEQDynRealFunction*>;

template <VEQDynReal A>
auto operator+(const VEQDynFunctionPtr<A>& a, double b) {
    return a + Constant(a->GetFactory(), b);
}
template <VEQDynReal A>
auto operator+(double a, const VEQDynFunctionPtr<A>& b) {
    return Constant(b->GetFactory(), a) + b;
}
template <VEQDynReal A>
auto operator-(const VEQDynFunctionPtr<A>& a, double b) {
    return a - Constant(a->GetFactory(), b);
}
template <VEQDynReal A>
auto operator-(double a, const VEQDynFunctionPtr<A>& b) {
    return Constant(b->GetFactory(), a) - b;
}
template <VEQDynReal A>
auto operator/(const VEQDynFunctionPtr<A>& a, double b) {
    return a / Constant(a->GetFactory(), b);
}
template <VEQDynReal A>
auto operator/(double a, const VEQDynFunctionPtr<A>& b) {
    return Constant(b->GetFactory(), a) / b;
}
template <VEQDynReal A>
auto operator<(const VEQDynFunctionPtr<A>& a, double b) {
    return a < Constant(a->GetFactory(), b);
}
template <VEQDynReal A>
auto operator<(double a, const VEQDynFunctionPtr<A>& b) {
    return Constant(b->GetFactory(), a) < b;
}
template <VEQDynReal A>
auto operator<=(const VEQDynFunctionPtr<A>& a, double b) {
    return a <= Constant(a->GetFactory(), b);
}
template <VEQDynReal A>
auto operator<=(double a, const VEQDynFunctionPtr<A>& b) {
    return Constant(b->GetFactory(), a) <= b;
}
template <VEQDynReal A>
auto operator>(const VEQDynFunctionPtr<A>& a, double b) {
    return a > Constant(a->GetFactory(), b);
}
template <VEQDynReal A>
auto operator>(double a, const VEQDynFunctionPtr<A>& b) {
    return Constant(b->GetFactory(), a) > b;
}
template <VEQDynReal A>
auto operator>=(const VEQDynFunctionPtr<A>& a, double b) {
    return a >= Constant(a->GetFactory(), b);
}
template <VEQDynReal A>
auto operator>=(double a, const VEQDynFunctionPtr<A>& b) {
    return Constant(b->GetFactory(), a) >= b;
}
inline VEQDynFunctionPtr<VEQDynBooleanFunction> operator&&(const VEQDynFunctionPtr<VEQDynBooleanFunction>& a, bool b) {
    return a && Constant(a->GetFactory(), b);
}
inline VEQDynFunctionPtr<VEQDynBooleanFunction> operator&&(bool a, const VEQDynFunctionPtr<VEQDynBooleanFunction>& b) {
    return b && a;
}
inline VEQDynFunctionPtr<VEQDynBooleanFunction> operator||(const VEQDynFunctionPtr<VEQDynBooleanFunction>& a, bool b) {
    return a || Constant(a->GetFactory(), b);
}
inline VEQDynFunctionPtr<VEQDynBooleanFunction> operator||(bool a, const VEQDynFunctionPtr<VEQDynBooleanFunction>& b) {
    return b || a;
}

// Scalar mathematics.

VEQDynFunctionPtr<VEQDynRealFunction> abs(const VEQDynFunctionPtr<VEQDynRealFunction>& x);
VEQDynFunctionPtr<VEQDynRealFunction> acos(const VEQDynFunctionPtr<VEQDynRealFunction>& x);
VEQDynFunctionPtr<VEQDynRealFunction> asin(const VEQDynFunctionPtr<VEQDynRealFunction>& x);
VEQDynFunctionPtr<VEQDynRealFunction> atan2(const VEQDynFunctionPtr<VEQDynRealFunction>& y,
                                            const VEQDynFunctionPtr<VEQDynRealFunction>& x);
VEQDynFunctionPtr<VEQDynRealFunction> cos(const VEQDynFunctionPtr<VEQDynRealFunction>& x);
VEQDynFunctionPtr<VEQDynRealFunction> ln(const VEQDynFunctionPtr<VEQDynRealFunction>& x);
VEQDynFunctionPtr<VEQDynRealFunction> max(const VEQDynFunctionPtr<VEQDynRealFunction>& a,
                                          const VEQDynFunctionPtr<VEQDynRealFunction>& b);
VEQDynFunctionPtr<VEQDynRealFunction> min(const VEQDynFunctionPtr<VEQDynRealFunction>& a,
                                          const VEQDynFunctionPtr<VEQDynRealFunction>& b);
/// Wraps x into [−d/2, d/2].
VEQDynFunctionPtr<VEQDynRealFunction> mod(const VEQDynFunctionPtr<VEQDynRealFunction>& x, double d);
VEQDynFunctionPtr<VEQDynRealFunction> pow(const VEQDynFunctionPtr<VEQDynRealFunction>& x,
                                          const VEQDynFunctionPtr<VEQDynRealFunction>& y);
VEQDynFunctionPtr<VEQDynRealFunction> pow(const VEQDynFunctionPtr<VEQDynRealFunction>& x, int n);
VEQDynFunctionPtr<VEQDynRealFunction> sin(const VEQDynFunctionPtr<VEQDynRealFunction>& x);
/// 0 for a negative x.
VEQDynFunctionPtr<VEQDynRealFunction> sqrt(const VEQDynFunctionPtr<VEQDynRealFunction>& x);
VEQDynFunctionPtr<VEQDynRealFunction> tan(const VEQDynFunctionPtr<VEQDynRealFunction>& x);

// Vectors and matrices from their parts.

VEQDynFunctionPtr<VEQDynVector3Function> Vector3(const VEQDynFunctionPtr<VEQDynRealFunction>& x,
                                                 const VEQDynFunctionPtr<VEQDynRealFunction>& y,
                                                 const VEQDynFunctionPtr<VEQDynRealFunction>& z);
/// h / |h|; h itself where |h| = 0.
VEQDynFunctionPtr<VEQDynVector3Function> Normalized(const VEQDynFunctionPtr<VEQDynVector3Function>& h);
/// Row by row.
VEQDynFunctionPtr<VEQDynMatrix3x3Function> Matrix(const VEQDynFunctionPtr<VEQDynRealFunction> (&m)[3][3]);
/// From its columns.
VEQDynFunctionPtr<VEQDynMatrix3x3Function> Matrix(const VEQDynFunctionPtr<VEQDynVector3Function>& a,
                                                  const VEQDynFunctionPtr<VEQDynVector3Function>& b,
                                                  const VEQDynFunctionPtr<VEQDynVector3Function>& c);
/// The matrix with S(v) u = v × u.
VEQDynFunctionPtr<VEQDynMatrix3x3Function> S(const VEQDynFunctionPtr<VEQDynVector3Function>& v);
