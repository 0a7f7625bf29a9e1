#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include "FunctionGraph/Values/VEQDynBooleanFunction.h"
#include "FunctionGraph/Values/VEQDynRealFunction.h"

// Every operator between functions. What is made from parts (a vector from its components) and read from a whole (the
// rotation of a placement) stands in the header of the value type.

class VEQDynArticulatedInertiaFunction;
class VEQDynDAEFormulationEnumFunction;
class VEQDynForceFunction;
class VEQDynInertiaFunction;
class VEQDynMathDenseMatrixFunction;
class VEQDynMathDenseVectorFunction;
class VEQDynMatrix3x3Function;
class VEQDynMatrixFunction;
class VEQDynPlacementFunction;
class VEQDynQuaternionFunction;
class VEQDynSpatialVectorFunction;
class VEQDynVector3Function;
class VEQDynVectorFunction;

namespace Operation {

// Short names for the tables and for operations.
using ArticulatedInertia = VEQDynArticulatedInertiaFunction;
using Boolean = VEQDynBooleanFunction;
using DAEFormulation = VEQDynDAEFormulationEnumFunction;
using Force = VEQDynForceFunction;
using Inertia = VEQDynInertiaFunction;
using MathDenseMatrix = VEQDynMathDenseMatrixFunction;
using MathDenseVector = VEQDynMathDenseVectorFunction;
using Matrix = VEQDynMatrixFunction;  // m by n
using Matrix3x3 = VEQDynMatrix3x3Function;
using Placement = VEQDynPlacementFunction;
using Quaternion = VEQDynQuaternionFunction;
using Real = VEQDynRealFunction;
using SpatialVector = VEQDynSpatialVectorFunction;
using Vector = VEQDynVectorFunction;  // n components
using Vector3 = VEQDynVector3Function;

// What operations between value types give. What does not stand here cannot be written; nothing is defined.

Real* TypeOfProduct(Real*, Real*);
Real* TypeOfProduct(Vector3*, Vector3*);
Real* TypeOfProduct(Vector*, Vector*);
Vector3* TypeOfProduct(Real*, Vector3*);
Vector3* TypeOfProduct(Matrix3x3*, Vector3*);
Matrix3x3* TypeOfProduct(Real*, Matrix3x3*);
Matrix3x3* TypeOfProduct(Matrix3x3*, Matrix3x3*);
Quaternion* TypeOfProduct(Quaternion*, Quaternion*);
Placement* TypeOfProduct(Placement*, Placement*);
SpatialVector* TypeOfProduct(Real*, SpatialVector*);
SpatialVector* TypeOfProduct(Matrix3x3*, SpatialVector*);
SpatialVector* TypeOfProduct(Placement*, SpatialVector*);
SpatialVector* TypeOfProduct(Inertia*, SpatialVector*);
ArticulatedInertia* TypeOfProduct(Placement*, ArticulatedInertia*);
Vector* TypeOfProduct(Real*, Vector*);
Vector* TypeOfProduct(Matrix*, Vector*);
Matrix* TypeOfProduct(Real*, Matrix*);
Matrix* TypeOfProduct(Matrix*, Matrix*);
MathDenseVector* TypeOfProduct(MathDenseMatrix*, MathDenseVector*);
MathDenseMatrix* TypeOfProduct(Real*, MathDenseMatrix*);
MathDenseMatrix* TypeOfProduct(MathDenseMatrix*, MathDenseMatrix*);

/// All that can be the left factor of a product.
using LeftFactors =
    std::tuple<Real*, Vector3*, Matrix3x3*, Quaternion*, Placement*, Inertia*, Vector*, Matrix*, MathDenseMatrix*>;

/// Sum, difference and negation.
Real* TypeOfSum(Real*, Real*);
Vector3* TypeOfSum(Vector3*, Vector3*);
Matrix3x3* TypeOfSum(Matrix3x3*, Matrix3x3*);
Quaternion* TypeOfSum(Quaternion*, Quaternion*);
SpatialVector* TypeOfSum(SpatialVector*, SpatialVector*);
ArticulatedInertia* TypeOfSum(ArticulatedInertia*, ArticulatedInertia*);
Vector* TypeOfSum(Vector*, Vector*);
Matrix* TypeOfSum(Matrix*, Matrix*);
MathDenseVector* TypeOfSum(MathDenseVector*, MathDenseVector*);
MathDenseMatrix* TypeOfSum(MathDenseMatrix*, MathDenseMatrix*);

Matrix3x3* TypeOfInverse(Matrix3x3*);
Placement* TypeOfInverse(Placement*);

Matrix3x3* TypeOfTranspose(Matrix3x3*);
Quaternion* TypeOfTranspose(Quaternion*);
Matrix* TypeOfTranspose(Matrix*);
MathDenseMatrix* TypeOfTranspose(MathDenseMatrix*);

Boolean* TypeOfChoice(Boolean*, Boolean*);
Real* TypeOfChoice(Real*, Real*);
Vector3* TypeOfChoice(Vector3*, Vector3*);
Matrix3x3* TypeOfChoice(Matrix3x3*, Matrix3x3*);
Placement* TypeOfChoice(Placement*, Placement*);
SpatialVector* TypeOfChoice(SpatialVector*, SpatialVector*);
Force* TypeOfChoice(Force*, Force*);
Vector* TypeOfChoice(Vector*, Vector*);

// The same as handles. An operator whose types are not in the tables does not exist.
template <class Pointer>
using HandleOf = VEQDynFunctionPtr<std::remove_pointer_t<Pointer>>;
template <class A, class B>
using ProductOf = HandleOf<decltype(TypeOfProduct((A*)nullptr, (B*)nullptr))>;
template <class A, class B = A>
using SumOf = HandleOf<decltype(TypeOfSum((A*)nullptr, (B*)nullptr))>;
template <class A>
using InverseOf = HandleOf<decltype(TypeOfInverse((A*)nullptr))>;
template <class A>
using TransposeOf = HandleOf<decltype(TypeOfTranspose((A*)nullptr))>;
template <class A, class B = A>
using ChoiceOf = HandleOf<decltype(TypeOfChoice((A*)nullptr, (B*)nullptr))>;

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

// Variables. Each call makes another one.

VEQDynFunctionPtr<VEQDynRealVariableFunction> CreateVariable(VEQDynFunctionFactory& factory, double value,
                                                             TYVDynVarDimensionEnum dimension);
VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynBooleanFunction>> CreateVariableBool(VEQDynFunctionFactory& factory,
                                                                                    bool value);

/// A real function, variables included.
template <class A>
concept VEQDynReal = std::convertible_to<A*, VEQDynRealFunction*>;

// Arithmetic: a b, a + b, a − b, −a. The product of two vectors is the dot product.

template <class A, class B>
Operation::ProductOf<A, B> operator*(const VEQDynFunctionPtr<A>& a, const VEQDynFunctionPtr<B>& b) {
    return Operation::ProductOf<A, B>::Cast(DynamicProduct(*a.GetFunction(), *b.GetFunction()));
}
/// The factor of a scaled function always stands on the left.
template <class A>
requires(!VEQDynReal<A>) Operation::ProductOf<VEQDynRealFunction, A>
operator*(const VEQDynFunctionPtr<A>& a, const VEQDynFunctionPtr<VEQDynRealFunction>& s) {
    return s * a;
}
template <class A>
Operation::ProductOf<VEQDynRealFunction, A> operator*(double s, const VEQDynFunctionPtr<A>& a) {
    return Constant(a.GetFunction()->GetFactory(), s) * a;
}
template <class A>
Operation::ProductOf<VEQDynRealFunction, A> operator*(const VEQDynFunctionPtr<A>& a, double s) {
    return s * a;
}

template <class A, class B>
Operation::SumOf<A, B> operator+(const VEQDynFunctionPtr<A>& a, const VEQDynFunctionPtr<B>& b) {
    return Operation::SumOf<A, B>::Cast(DynamicSum(*a.GetFunction(), *b.GetFunction()));
}
template <class A, class B>
Operation::SumOf<A, B> operator-(const VEQDynFunctionPtr<A>& a, const VEQDynFunctionPtr<B>& b) {
    return Operation::SumOf<A, B>::Cast(DynamicDifference(*a.GetFunction(), *b.GetFunction()));
}
template <class A>
Operation::SumOf<A> operator-(const VEQDynFunctionPtr<A>& a) {
    return Operation::SumOf<A>::Cast(DynamicMinus(*a.GetFunction()));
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
Operation::InverseOf<A> Inverse(const VEQDynFunctionPtr<A>& a) {
    return Operation::InverseOf<A>::Cast(DynamicInverse(*a.GetFunction()));
}
VEQDynFunctionPtr<VEQDynRealFunction> Inverse(const VEQDynFunctionPtr<VEQDynRealFunction>& a);

template <class A>
Operation::TransposeOf<A> Transpose(const VEQDynFunctionPtr<A>& a) {
    return Operation::TransposeOf<A>::Cast(DynamicTranspose(*a.GetFunction()));
}

/// a where the condition holds, else b; the other one is not computed.
template <class A, class B>
Operation::ChoiceOf<A, B> IfThenElse(const VEQDynFunctionPtr<VEQDynBooleanFunction>& condition,
                                     const VEQDynFunctionPtr<A>& a, const VEQDynFunctionPtr<B>& b) {
    return Operation::ChoiceOf<A, B>::Cast(
        DynamicIfThenElse(*condition.GetFunction(), *a.GetFunction(), *b.GetFunction()));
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
/// a e, with the factor taken into every term of e.
VEQDynFunctionPtr<VEQDynRealFunction> DistributeProduct(const VEQDynFunctionPtr<VEQDynRealFunction>& a,
                                                        const VEQDynFunctionPtr<VEQDynRealFunction>& e);
/// Wraps x into [−d/2, d/2].
VEQDynFunctionPtr<VEQDynRealFunction> mod(const VEQDynFunctionPtr<VEQDynRealFunction>& x, double d);
double GetDivisorOfMod(const VEQDynFunction& mod);
VEQDynFunctionPtr<VEQDynRealFunction> pow(const VEQDynFunctionPtr<VEQDynRealFunction>& x,
                                          const VEQDynFunctionPtr<VEQDynRealFunction>& y);
VEQDynFunctionPtr<VEQDynRealFunction> pow(const VEQDynFunctionPtr<VEQDynRealFunction>& x, int n);
VEQDynFunctionPtr<VEQDynRealFunction> sin(const VEQDynFunctionPtr<VEQDynRealFunction>& x);
/// 0 for a negative x.
VEQDynFunctionPtr<VEQDynRealFunction> sqrt(const VEQDynFunctionPtr<VEQDynRealFunction>& x);
VEQDynFunctionPtr<VEQDynRealFunction> tan(const VEQDynFunctionPtr<VEQDynRealFunction>& x);
