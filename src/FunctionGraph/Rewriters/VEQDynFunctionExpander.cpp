#include "FunctionGraph/Rewriters/VEQDynFunctionExpander.h"

#include "FunctionGraph/Values/VEQDynMathDenseMatrixFunction.h"
#include "FunctionGraph/Values/VEQDynMathDenseVectorFunction.h"
#include "FunctionGraph/Values/VEQDynMatrixFunction.h"
#include "FunctionGraph/Values/VEQDynPlacementFunction.h"
#include "FunctionGraph/Values/VEQDynQuaternionFunction.h"
#include "FunctionGraph/Values/VEQDynTupleFunction.h"
#include "FunctionGraph/Values/VEQDynVectorFunction.h"
#include "Support/VEQTYVStream.h"

namespace {

template <class T>
using Ptr = VEQDynFunctionPtr<T>;
using Function = Ptr<VEQDynFunction>;
using Real = Ptr<VEQDynRealFunction>;
using Vector3d = Ptr<VEQDynVector3Function>;
using QuaternionPtr = Ptr<VEQDynQuaternionFunction>;
using Reals = VEQTYVArray<Real>;

// Every value is a table of numbers here; a vector is a column.

struct Size {
    int rows, columns;
};
Size SizeOf(const VEQDynVector3Function&) {
    return {3, 1};
}
Size SizeOf(const VEQDynMatrix3x3Function&) {
    return {3, 3};
}
Size SizeOf(const VEQDynQuaternionFunction&) {
    return {4, 1};
}
Size SizeOf(const VEQDynVectorFunction& v) {
    return {v.GetN(), 1};
}
Size SizeOf(const VEQDynMathDenseVectorFunction& v) {
    return {v.GetN(), 1};
}
Size SizeOf(const VEQDynMatrixFunction& m) {
    return {m.GetM(), m.GetN()};
}
Size SizeOf(const VEQDynMathDenseMatrixFunction& m) {
    return {m.GetNbRow(), m.GetNbCol()};
}

template <class T>
Real EntryOf(const Ptr<T>& f, int i, int j) {
    if constexpr (requires { (*f)(i, j); }) {
        return f(i, j);
    } else {
        return f[i];
    }
}

Function Make(const VEQDynVector3Function&, const Reals& e) {
    return Vector3(e[0], e[1], e[2]);
}
Function Make(const VEQDynMatrix3x3Function&, const Reals& e) {
    return Matrix(e[0], e[1], e[2], e[3], e[4], e[5], e[6], e[7], e[8]);
}
Function Make(const VEQDynQuaternionFunction&, const Reals& e) {
    return Quaternion(e[0], e[1], e[2], e[3]);
}
Function Make(const VEQDynVectorFunction& like, const Reals& e) {
    return Vector(like.GetFactory(), e);
}
Function Make(const VEQDynMathDenseVectorFunction&, const Reals& e) {
    return MathDenseVector(e);
}
Function Make(const VEQDynMatrixFunction& like, const Reals& e) {
    return Matrix(like.GetFactory(), like.GetM(), like.GetN(), e);
}
Function Make(const VEQDynMathDenseMatrixFunction& like, const Reals& e) {
    return MathDenseMatrix(like.GetFactory(), like.GetNbRow(), like.GetNbCol(), e);
}

/// A value of this one's type and size from its entries.
template <class T, class Entry>
Function FromEntries(const Ptr<T>& like, Entry&& entry) {
    const auto [rows, columns] = SizeOf(*like);
    Reals entries;
    for (int i = 0; i < rows; ++i) {
        for (int j = 0; j < columns; ++j)
            entries.Append(entry(i, j));
    }
    const Function made = entries.IsEmpty() ? nullptr : Make(*like, entries);
    return made ? made : like;  // there are vectors too long to be made from components
}

/// Sum of the products of n pairs of numbers.
template <class Term>
Real SumOfProducts(int n, Term&& term) {
    Real sum = term(0);
    for (int i = 1; i < n; ++i)
        sum += term(i);
    return sum;
}
template <class T>
Real DotProduct(const Ptr<T>& x, const Ptr<T>& y) {
    return SumOfProducts(SizeOf(*x).rows, [&](int i) { return x[i] * y[i]; });
}
template <class M, class T>
Function MatrixProduct(const Ptr<T>& product, bool transposeLeft) {
    const auto a = product->template GetTypedArgument<M>(0);
    const auto b = product->template GetTypedArgument<T>(1);
    return FromEntries(product, [&](int i, int j) {
        return SumOfProducts(SizeOf(*b).rows,
                             [&](int k) { return (transposeLeft ? a(k, i) : a(i, k)) * EntryOf(b, k, j); });
    });
}

template <class T>
Function Choice(const Ptr<T>& choice) {
    const auto condition = choice->template GetTypedArgument<VEQDynBooleanFunction>(0);
    const auto a = choice->template GetTypedArgument<T>(1), b = choice->template GetTypedArgument<T>(2);
    return FromEntries(choice, [&](int i, int j) {
        const Real entry = IfThenElse(condition, EntryOf(a, i, j), EntryOf(b, i, j));
        const bool isNew = entry->GetOperation() == eIfThenElse && !entry->GetNameSetByUser();
        if (isNew) entry->SetName(EntryOf(a, i, j)->GetName());
        return entry;
    });
}

/// The operations that vectors and matrices share. M is the matrix that T can be multiplied with.
template <class M, class T>
Function Expand(const Ptr<T>& f) {
    const auto x = f->template GetTypedArgument<T>(0), y = f->template GetTypedArgument<T>(1);
    switch (f->GetOperation()) {
        case eSum:
            return FromEntries(f, [&](int i, int j) { return EntryOf(x, i, j) + EntryOf(y, i, j); });
        case eMinus:
            return FromEntries(f, [&](int i, int j) { return -EntryOf(x, i, j); });
        case eInverse:  // of a rotation
        case eTranspose:
            return FromEntries(f, [&](int i, int j) { return EntryOf(x, j, i); });
        case eProduct: {
            if (f->Argument(0).GetType() != eReal) return MatrixProduct<M>(f, false);
            const Real s = f->template GetTypedArgument<VEQDynRealFunction>(0);
            return FromEntries(f, [&](int i, int j) { return s * EntryOf(y, i, j); });
        }
        case eIfThenElse:
            return Choice(f);
        case eRotation:
        case eInertiaI:
        case eMatrix3x3Line:
        case eCast:
            return FromEntries(f, [&](int i, int j) { return EntryOf(f, i, j); });
        default:
            return f;
    }
}

/// Variable that stands for a number of another variable.
Real Component(const VEQDynFunction& variable, const VEQTYVString& place) {
    const auto component = CreateVariable(variable.GetFactory(), 0.0, TYVDynDim_Unknown);
    component->SetName(variable.GetName() + place);
    return component;
}

Function ExpandVector3(const Vector3d& f) {
    switch (f->GetOperation()) {
        case eVariable:
            return FromEntries(f, [&](int i, int) { return Component(*f, VEQTYVString("_") + (i + 1)); });
        case eDivision: {
            const Vector3d x = f->GetTypedArgument<VEQDynVector3Function>(0);
            const Real s = f->GetTypedArgument<VEQDynRealFunction>(1);
            return Vector3(x[0] / s, x[1] / s, x[2] / s);
        }
        case eOuterProduct: {
            const Vector3d x = f->GetTypedArgument<VEQDynVector3Function>(0);
            const Vector3d y = f->GetTypedArgument<VEQDynVector3Function>(1);
            return Vector3(x[1] * y[2] - x[2] * y[1], x[2] * y[0] - x[0] * y[2], x[0] * y[1] - x[1] * y[0]);
        }
        default:
            return Expand<VEQDynMatrix3x3Function>(f);
    }
}

Function ExpandMatrix3x3(const Ptr<VEQDynMatrix3x3Function>& f) {
    switch (f->GetOperation()) {
        case eVariable:
            return FromEntries(
                f, [&](int i, int j) { return Component(*f, VEQTYVString("_") + (i + 1) + "_" + (j + 1)); });
        case eS: {
            const Vector3d u = f->GetTypedArgument<VEQDynVector3Function>(0);
            const Real zero = Constant(f->GetFactory(), 0);
            return Matrix({{zero, -u[2], u[1]}, {u[2], zero, -u[0]}, {-u[1], u[0], zero}});
        }
        default:
            return Expand<VEQDynMatrix3x3Function>(f);
    }
}

Function ExpandQuaternion(const QuaternionPtr& f) {
    const auto a = f->GetTypedArgument<VEQDynQuaternionFunction>(0),
               b = f->GetTypedArgument<VEQDynQuaternionFunction>(1);
    switch (f->GetOperation()) {
        case eProduct:
            return Quaternion(a[0] * b[0] - a[1] * b[1] - a[2] * b[2] - a[3] * b[3],
                              a[0] * b[1] + a[1] * b[0] + a[2] * b[3] - a[3] * b[2],
                              a[0] * b[2] + a[2] * b[0] + a[3] * b[1] - a[1] * b[3],
                              a[0] * b[3] + a[3] * b[0] + a[1] * b[2] - a[2] * b[1]);
        case eTranspose:
            return Quaternion(a[0], -a[1], -a[2], -a[3]);
        default:
            return Expand<VEQDynMatrixFunction>(f);
    }
}

Function ExpandReal(const Real& f) {
    if (f->IsConstant()) return f->CreateConstant();
    switch (f->GetOperation()) {
        case eProduct:
            if (f->Argument(0).GetType() == eVector3) {
                return DotProduct(f->GetTypedArgument<VEQDynVector3Function>(0),
                                  f->GetTypedArgument<VEQDynVector3Function>(1));
            }
            if (f->Argument(0).GetType() == eVector) {
                return DotProduct(f->GetTypedArgument<VEQDynVectorFunction>(0),
                                  f->GetTypedArgument<VEQDynVectorFunction>(1));
            }
            return f;
        case eVector3Norm: {
            const Vector3d v = f->GetTypedArgument<VEQDynVector3Function>(0);
            return sqrt(DotProduct(v, v));
        }
        case eVariable:
        case eDivision:
        case eSum:
        case eMinus:
        case eMatrixCoefficient:
        case eVectornVariableCoefficient:
        case eMatrix3x3Coefficient:
        case eVector3Coefficient:
        case eIfThenElse:
        case eKJx:
        case ePow:
        case eSqrt:
        case eLn:
        case eCos:
        case eSin:
        case eTan:
        case eAcos:
        case eAsin:
        case eAtan2:
        case eAbs:
        case eMod:
            return f;
        default:
            VEQTYVStream(stdout) << "Expander Not implemented for Type"
                                 << TYVDynGetStringVEQDynFunctionTypeEnum(f->GetType()) << " Operation "
                                 << TYVDynGetStringVEQDynOperationEnum(f->GetOperation()) << "\n";
            return f;
    }
}

Vector3d NewVector(VEQDynFunctionFactory& factory, const char* name) {
    const auto vector = CreateVector3Variable(factory, {});
    vector->SetName(name);
    return vector;
}

Function ExpandTuple(const Function& f) {
    const auto vector = [&f](const char* name) { return NewVector(f->GetFactory(), name); };
    switch (f->GetOperation()) {
        case eCurveEvaluator:
            return MakeTuple(vector("curve_point"), vector("curve_dpoint"), vector("curve_ddpoint"),
                             vector("curve_dddpoint"));
        case eSkinEvaluator:
            return MakeTuple(vector("skin_point"), vector("skin_dupoint"), vector("skin_dvpoint"),
                             vector("skin_du2point"), vector("skin_duvpoint"), vector("skin_dv2point"));
        default:
            return f;
    }
}

Function ExpandPlacement(const Function& f) {
    if (f->GetOperation() != eVariable) return f;
    const auto rotation = CreateMatrix3x3Variable(f->GetFactory(), {});
    rotation->SetName("_r");
    return Placement(rotation, NewVector(f->GetFactory(), "_t"));
}

}  // namespace

Function VEQDynFunctionExpander::Do(Function function) {
    const Function f = function->Rewrite(*this);
    switch (f->GetType()) {
        case eReal:
            return ExpandReal(Real::Cast(f));
        case eVector3:
            return ExpandVector3(Vector3d::Cast(f));
        case eMatrix3x3:
            return ExpandMatrix3x3(Ptr<VEQDynMatrix3x3Function>::Cast(f));
        case eQuaternion:
            return ExpandQuaternion(QuaternionPtr::Cast(f));
        case ePlacement:
            return ExpandPlacement(f);
        case eVector:
            return Expand<VEQDynMatrixFunction>(Ptr<VEQDynVectorFunction>::Cast(f));
        case eMatrix:
            if (f->GetOperation() == eMultLeftBy) {
                const auto product = Ptr<VEQDynMatrixFunction>::Cast(f);
                return MatrixProduct<VEQDynMatrixFunction>(product, IsTransposeLeft(product));
            }
            return Expand<VEQDynMatrixFunction>(Ptr<VEQDynMatrixFunction>::Cast(f));
        case eMathDenseVector:
            return Expand<VEQDynMathDenseMatrixFunction>(Ptr<VEQDynMathDenseVectorFunction>::Cast(f));
        case eMathDenseMatrix:
            return Expand<VEQDynMathDenseMatrixFunction>(Ptr<VEQDynMathDenseMatrixFunction>::Cast(f));
        case eTuple:
            return ExpandTuple(f);
        default:
            return f;
    }
}
