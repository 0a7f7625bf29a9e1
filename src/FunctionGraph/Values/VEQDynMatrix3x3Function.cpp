/*
 * Builds 3x3 matrix nodes from entries, columns or the cross product of a vector, and reads rows
 * and entries back out of them. Entry access looks first at how the matrix was made: assembled
 * entries are returned as they are, entries of a matrix cast from a quaternion are expressed
 * through the quaternion, and otherwise a reading node is added. Transposition has rules of its
 * own that cancel double transposes and move the operation inside products. The derivatives are
 * built with the same public functions, since these operations are linear in their arguments.
 */
#include "FunctionGraph/Values/VEQDynMatrix3x3Function.h"

#include "FunctionGraph/VEQDynBasicOperations.h"
#include "FunctionGraph/Values/VEQDynQuaternionFunction.h"
#include "FunctionGraph/Values/VEQDynVector3Function.h"

template class VEQDynTypedFunction<VEQDynMatrix3x3Function, VEQTYV3x3Matrix, eMatrix3x3>;

namespace Operation {

struct Matrix3x3Line : Rule<eMatrix3x3Line, Vector3, Matrix3x3> {
    int row;

    explicit Matrix3x3Line(int i) : row(i) {}
    auto Key() const { return std::tuple(row); }
    VEQTYVString Name() const { return VEQTYVString("Matrix3x3Line ") + row; }
    VEQTYV3Vector Value(const VEQTYV3x3Matrix& m) const { return m.GetRow(row); }
    // The row number is fixed, so the derivative of a row is the same row of the derivative
    // matrix.
    Ptr<Vector3> Derivative(const Ptr<Vector3>&, const Ptr<Matrix3x3>&, const Ptr<Matrix3x3>& dm) const {
        return dm->GetLine(row);
    }
};

struct Matrix3x3Coefficient : Rule<eMatrix3x3Coefficient, Real, Matrix3x3> {
    int row;
    int column;

    Matrix3x3Coefficient(int i, int j) : row(i), column(j) {}
    auto Key() const { return std::tuple(row, column); }
    VEQTYVString Name() const { return VEQTYVString("Matrix3x3Coefficient ") + row + " " + column; }
    double Value(const VEQTYV3x3Matrix& m) const { return m(row, column); }
    Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Matrix3x3>&, const Ptr<Matrix3x3>& dm) const {
        return dm(row, column);
    }
    // Repeats the entry access on the new matrix, so the shortcuts in `operator()` get another
    // chance once the argument has changed.
    Ptr<Real> Rebuild(const Ptr<Matrix3x3>& m) const { return m(row, column); }
};

struct Matrix3x3FromCoefficients
    : Rule<eMatrix3x3FromCoefficients, Matrix3x3, Real, Real, Real, Real, Real, Real, Real, Real, Real> {
    template <class... Numbers>
    static VEQTYV3x3Matrix Value(Numbers... m) {
        // The nine numbers fill the matrix in argument order, which has to be row by row to agree
        // with the index 3 · i + j used in `operator()`.
        return {m...};
    }
    using P = const Ptr<Real>&;
    static Ptr<Matrix3x3> Derivative(const Ptr<Matrix3x3>&, P, P, P, P, P, P, P, P, P, P d00, P d01, P d02, P d10,
                                     P d11, P d12, P d20, P d21, P d22) {
        // The nine unnamed parameters are the entries themselves; a linear assembly needs only
        // their derivatives.
        return ::Matrix({{d00, d01, d02}, {d10, d11, d12}, {d20, d21, d22}});
    }
};

struct S : Rule<eS, Matrix3x3, Vector3> {
    static VEQTYV3x3Matrix Value(const VEQTYV3Vector& v) { return VEQTYV3x3Matrix::CrossProduct(v); }
    // S is linear in v, so dS(v) = S(dv).
    static Ptr<Matrix3x3> Derivative(const Ptr<Matrix3x3>&, const Ptr<Vector3>&, const Ptr<Vector3>& dv) {
        return ::S(dv);
    }
};

}  // namespace Operation

using Real = VEQDynFunctionPtr<VEQDynRealFunction>;
using Vector = VEQDynFunctionPtr<VEQDynVector3Function>;
using Matrix3x3 = VEQDynFunctionPtr<VEQDynMatrix3x3Function>;

Matrix3x3 Constant(VEQDynFunctionFactory& factory, const VEQTYV3x3Matrix& value) {
    return CreateConstantNode<VEQDynMatrix3x3Function>(factory, value);
}
VEQDynFunctionPtr<VEQDynVariableFunction<VEQDynMatrix3x3Function>> CreateMatrix3x3Variable(
    VEQDynFunctionFactory& factory, const VEQTYV3x3Matrix& value) {
    return CreateVariableNode<VEQDynVariableFunction<VEQDynMatrix3x3Function>>(factory, value);
}

Matrix3x3 Matrix(const Real (&m)[3][3]) {
    return Matrix(m[0][0], m[0][1], m[0][2], m[1][0], m[1][1], m[1][2], m[2][0], m[2][1], m[2][2]);
}
Matrix3x3 Matrix(const Real& m00, const Real& m01, const Real& m02, const Real& m10, const Real& m11, const Real& m12,
                 const Real& m20, const Real& m21, const Real& m22) {
    return CreateOperatorNode(Operation::Matrix3x3FromCoefficients(), m00, m01, m02, m10, m11, m12, m20, m21, m22);
}
Matrix3x3 Matrix(const Vector& a, const Vector& b, const Vector& c) {
    // Each vector becomes a column, so row i collects component i of all three: with a = (1, 2,
    // 3), the first column reads 1, 2, 3 downwards.
    return Matrix({{a[0], b[0], c[0]}, {a[1], b[1], c[1]}, {a[2], b[2], c[2]}});
}
Matrix3x3 S(const Vector& v) {
    return CreateOperatorNode(Operation::S(), v);
}

Real VEQDynMatrix3x3Function::operator()(int i, int j) const {
    // Entry (2, 1) is argument 3 · 2 + 1 = 7.
    if (GetOperation() == eMatrix3x3FromCoefficients) return GetTypedArgument<VEQDynRealFunction>(3 * i + j);
    // A matrix made by a cast has a quaternion as its argument, so the entry is taken from that
    // and the matrix node is bypassed.
    if (GetOperation() == eCast) return GetRotationEntry(GetTypedArgument<VEQDynQuaternionFunction>(0), i, j);
    return CreateOperatorNode(Operation::Matrix3x3Coefficient(i, j), Matrix3x3::Cast(this));
}
Vector VEQDynMatrix3x3Function::GetLine(int i) const {
    return CreateOperatorNode(Operation::Matrix3x3Line(i), Matrix3x3::Cast(this));
}
Real VEQDynMatrix3x3Function::GetLineCoefficient(const VEQDynVector3Function& line, int j) const {
    using Line = VEQDynTemplateFunctionBase<Operation::Matrix3x3Line>;
    // The cast is unchecked: `line` must be a node made by `GetLine`, because its row number is
    // read from the operation's data. The entry is then taken from this matrix, so the shortcuts
    // for single entries apply and the row node drops out.
    return (*this)(static_cast<const Line&>(line).GetOperationData().row, j);
}
Matrix3x3 VEQDynMatrix3x3Function::GetInverse() const {
    return Inverse(Matrix3x3::Cast(this));
}

VEQDynFunctionPtr<VEQDynFunction> VEQDynMatrix3x3Function::TryOwnRule(VEQDynOperationEnum operation, VEQDynFunction*) {
    if (operation != eTranspose) return nullptr;
    // The identity is its own transpose. This and the next rule return a node that already exists.
    if (IsOne()) return Matrix3x3::Cast(this);
    if (GetOperation() == eTranspose) return GetArgument(0);
    // (A B)ᵀ = Bᵀ Aᵀ, so the factors change places. A scalar first factor has no transpose and
    // stays in front: (s B)ᵀ = s Bᵀ. Both factors are handled through the dynamic functions,
    // because their types are known only at run time.
    if (GetOperation() == eProduct) {
        VEQDynFunction& a = Argument(0);
        VEQDynFunction& b = Argument(1);
        const auto transposedB = DynamicTranspose(b);
        return a.GetType() == eReal ? DynamicProduct(a, *transposedB)
                                    : DynamicProduct(*transposedB, *DynamicTranspose(a));
    }
    return nullptr;
}
