/*
 * Provides the graph nodes for general matrices: assembly from columns, entries, 3x3 blocks, a
 * placement or a single vector, and multiplication, row access and entry access. The main concern
 * is to keep the graph small. `MatrixCoefficient` follows an entry back to the function it came
 * from, `MultLeftBy` drops factors that are one or zero, and `TryOwnRule` sends products to
 * `MultLeftBy` or writes them out by component. Derivatives and rebuilt nodes go through these
 * same entry points, so simplifications apply to them too.
 */
#include "FunctionGraph/Values/VEQDynMatrixFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"
#include "FunctionGraph/Values/VEQDynPlacementFunction.h"
#include "FunctionGraph/Values/VEQDynVectorFunction.h"

VEQDynRRMatrixmxn OneLike(const VEQDynRRMatrixmxn& m) {
    VEQDynRRMatrixmxn one = ZeroLike(m);
    // The diagonal of a matrix that is not square ends with its shorter side.
    for (int i = 0; i < std::min(m.GetM(), m.GetN()); ++i)
        one(i, i) = 1.0;
    return one;
}

template class VEQDynTypedFunction<VEQDynMatrixFunction, VEQDynRRMatrixmxn, eMatrix>;

namespace Operation {

struct GetRow : Rule<eGetRow, Vector, Matrix> {
    int row;

    explicit GetRow(int i) : row(i) {}
    auto Key() const { return std::tuple(row); }
    VEQTYVString Name() const { return VEQTYVString("GetRow ") + row; }
    VEQDynRRVectorn Value(const VEQDynRRMatrixmxn& m) const {
        // The buffer holds the matrix row by row, so row 2 of a matrix with 6 columns starts at
        // number 12.
        return VEQDynRRVectorn(m.GetN(), m.GetBuffer() + row * m.GetN());
    }
    Ptr<Vector> Derivative(const Ptr<Vector>&, const Ptr<Matrix>&, const Ptr<Matrix>& dm) const {
        return dm->GetRow(row);
    }
};

// The product of a, or of aᵀ when the flag is set, with b. Keeping the transposition as a flag
// spares a separate node for aᵀ.
struct MultLeftBy : Rule<eMultLeftBy, Matrix, Matrix, Matrix> {
    bool transposeLeft;

    explicit MultLeftBy(bool transpose) : transposeLeft(transpose) {}
    // The flag belongs to the key, because a b and aᵀ b have the same two arguments.
    auto Key() const { return std::tuple(transposeLeft); }
    VEQDynRRMatrixmxn Value(const VEQDynRRMatrixmxn& a, VEQDynRRMatrixmxn b) const {
        return b.MultLeftBy(a, transposeLeft);
    }
    Ptr<Matrix> Derivative(const Ptr<Matrix>&, const Ptr<Matrix>& a, const Ptr<Matrix>& b, const Ptr<Matrix>& da,
                           const Ptr<Matrix>& db) const {
        // The product rule: da b + a db, with the transposition applied to the left factor in both
        // terms. When a factor is constant, `MultLeftBy` can reduce the term with its zero
        // derivative to a zero constant.
        return b->MultLeftBy(da, transposeLeft) + db->MultLeftBy(a, transposeLeft);
    }
    // A new argument may have become one or zero, so the checks in `MultLeftBy` are run again.
    Ptr<Matrix> Rebuild(const Ptr<Matrix>& a, const Ptr<Matrix>& b) const { return b->MultLeftBy(a, transposeLeft); }
};

struct MatrixCoefficient : Rule<eMatrixCoefficient, Real, Matrix> {
    int row;
    int column;

    MatrixCoefficient(int i, int j) : row(i), column(j) {}
    auto Key() const { return std::tuple(row, column); }
    VEQTYVString Name() const { return VEQTYVString("MatrixCoefficient ") + row + " " + column; }
    double Value(const VEQDynRRMatrixmxn& m) const { return m(row, column); }
    Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<Matrix>&, const Ptr<Matrix>& dm) const { return dm(row, column); }
    Ptr<Real> Rebuild(const Ptr<Matrix>& m) const { return m(row, column); }
};

// A 6x6 matrix from four blocks in the order upper left, upper right, bottom left, bottom right.
// `MatrixCoefficient` relies on this order when it looks for the block of an entry.
struct MatrixFromBlocks : Rule<eMatrixFromBlocks, Matrix, Matrix3x3, Matrix3x3, Matrix3x3, Matrix3x3> {
    using V = const VEQTYV3x3Matrix&;
    static VEQDynRRMatrixmxn Value(V a, V b, V c, V d) {
        VEQDynRRMatrixmxn m(6, 6);
        m.SetUpperLeftMatrix(a);
        m.SetUpperRightMatrix(b);
        m.SetBottomLeftMatrix(c);
        m.SetBottomRightMatrix(d);
        return m;
    }
    using P = const Ptr<Matrix3x3>&;
    static Ptr<Matrix> Derivative(const Ptr<Matrix>&, P, P, P, P, P da, P db, P dc, P dd) {
        return ::Matrix(da, db, dc, dd);
    }
};

struct MatrixFromColumns : StarRule<eMatrixFromColumns, Matrix, Vector> {
    static VEQDynRRMatrixmxn Value(const VEQDynValues<Vector>& columns) {
        // The first column sets the number of rows, so the others must be as long. No columns at
        // all give a 0x0 matrix, and the test keeps `columns[0]` from being read then.
        VEQDynRRMatrixmxn m(columns.Size() ? columns[0].GetN() : 0, columns.Size());
        for (int i = 0; i < m.GetM(); ++i) {
            for (int j = 0; j < m.GetN(); ++j)
                m(i, j) = columns[j][i];
        }
        return m;
    }
    static Ptr<Matrix> Derivative(const Ptr<Matrix>& self, std::span<const Ptr<Vector>>,
                                  std::span<const Ptr<Vector>> columns) {
        return CreateStarOperatorNode(self->GetFactory(), MatrixFromColumns(), columns);
    }
};

struct MatrixFromCoefficients : StarRule<eMatrixFromCoefficients, Matrix, Real> {
    int nbRows;
    int nbColumns;

    MatrixFromCoefficients(int m, int n) : nbRows(m), nbColumns(n) {}
    auto Key() const { return std::tuple(nbRows, nbColumns); }
    VEQDynRRMatrixmxn Value(const VEQDynValues<Real>& entries) const {
        VEQDynRRMatrixmxn m(nbRows, nbColumns);
        // Entries and buffer are both row by row, so one running index is enough; m · n entries
        // must be there.
        for (int i = 0; i < m.GetM() * m.GetN(); ++i)
            m.GetBuffer()[i] = entries[i];
        return m;
    }
    Ptr<Matrix> Derivative(const Ptr<Matrix>& self, std::span<const Ptr<Real>>,
                           std::span<const Ptr<Real>> entries) const {
        return CreateStarOperatorNode(self->GetFactory(), *this, entries);
    }
};

// Makes a vector the single column of a matrix. `MatrixCoefficient` therefore takes component i
// for such a node and does not look at j.
struct VectorToMatrix : Rule<eCast, Matrix, Vector> {
    static VEQDynRRMatrixmxn Value(const VEQDynRRVectorn& v) { return VEQDynRRMatrixmxn(v); }
    static Ptr<Matrix> Derivative(const Ptr<Matrix>&, const Ptr<Vector>&, const Ptr<Vector>& dv) {
        return ::Matrix(dv);
    }
};

}  // namespace Operation

namespace {

using Real = VEQDynFunctionPtr<VEQDynRealFunction>;
using Vector3d = VEQDynFunctionPtr<VEQDynVector3Function>;
using Vectorn = VEQDynFunctionPtr<VEQDynVectorFunction>;
using Matrix3x3 = VEQDynFunctionPtr<VEQDynMatrix3x3Function>;
using Matrixmxn = VEQDynFunctionPtr<VEQDynMatrixFunction>;

/// The only number that is not zero among n; `index` is −1 when all are, and −2 when there are several.
struct SingleEntry {
    int index = -1;
    double value = 0.0;
};
template <class Entry>
SingleEntry FindSingleEntry(int n, Entry&& entry) {
    SingleEntry single;
    for (int i = 0; i < n; ++i) {
        if (entry(i) == 0.0) continue;
        if (single.index >= 0) return {-2, 0.0};
        single = {i, entry(i)};
    }
    return single;
}

/// Entry (i, j) of a product whose one factor is constant and has but one number that counts for it; null otherwise.
Real EntryOfSparseProduct(const VEQDynMatrixFunction& product, int i, int j) {
    const Matrixmxn a = product.GetTypedArgument<VEQDynMatrixFunction>(0);
    const Matrixmxn b = product.GetTypedArgument<VEQDynMatrixFunction>(1);
    const bool transposeLeft = IsTransposeLeft(Matrixmxn::Cast(&product));
    const auto constant = [&](double value) { return Constant(product.GetFactory(), value); };
    // Entry (i, j) is the sum over l of left(i, l) · b(l, j). The numbers of a are read now, while
    // the graph is built, which holds good later only because a is constant. If row i of the left
    // factor is 0, 2, 0, the sum shrinks to 2 · b(1, j). With `transposeLeft` that row is column i
    // of a.
    if (a->IsConstant()) {
        const auto [k, value] =
            FindSingleEntry(b->GetM(), [&](int l) { return transposeLeft ? a->Eval(l, i) : a->Eval(i, l); });
        return k == -1 ? constant(0.0) : k < 0 ? nullptr : constant(value) * b(k, j);
    }
    if (b->IsConstant()) {
        const auto [k, value] = FindSingleEntry(b->GetM(), [&](int l) { return b->Eval(l, j); });
        // The mirrored case: column j of b picks out one column of the left factor. The sum runs
        // over the rows of b in both cases, as that is the inner dimension with or without
        // transposition.
        return k == -1 ? constant(0.0) : k < 0 ? nullptr : (transposeLeft ? a(k, i) : a(i, k)) * constant(value);
    }
    return nullptr;
}

/// A constant matrix times a vector of functions, written out: zeros and ones in the matrix make it short.
Vectorn Expand(const VEQDynMatrixFunction& m, const Vectorn& v) {
    VEQTYVArray<Real> rows;
    for (int i = 0; i < m.GetM(); ++i) {
        // The first column starts the sum, so the matrix needs at least one. For the row 1, 0, 2
        // the terms are 1 · v[0], 0 · v[1] and 2 · v[2].
        rows.Append(m.Eval(i, 0) * v[0]);
        for (int j = 1; j < m.GetN(); ++j)
            rows.Last() += m.Eval(i, j) * v[j];
    }
    return Vector(m.GetFactory(), rows);
}

}  // namespace

Matrixmxn Constant(VEQDynFunctionFactory& factory, const VEQDynRRMatrixmxn& value) {
    return CreateConstantNode<VEQDynMatrixFunction>(factory, value);
}
Matrixmxn Matrix(VEQDynFunctionFactory& factory, const VEQTYVArray<Vectorn>& columns) {
    return CreateStarOperatorNode(factory, Operation::MatrixFromColumns(), std::span<const Vectorn>(columns));
}
Matrixmxn Matrix(VEQDynFunctionFactory& factory, int m, int n, const VEQTYVArray<Real>& entries) {
    return CreateStarOperatorNode(factory, Operation::MatrixFromCoefficients(m, n), std::span<const Real>(entries));
}
Matrixmxn Matrix(const Matrix3x3& a, const Matrix3x3& b, const Matrix3x3& c, const Matrix3x3& d) {
    return CreateOperatorNode(Operation::MatrixFromBlocks(), a, b, c, d);
}
Matrixmxn Matrix(const VEQDynFunctionPtr<VEQDynPlacementFunction>& placement) {
    const Matrix3x3 r = placement.GetRotation();
    // t~ R = R (Rᵀ t)~
    return Matrix(r, r->CreateZero(), r * S(Inverse(r) * placement.GetTranslation()), r);
}
Matrixmxn Matrix(const Vectorn& column) {
    return CreateOperatorNode(Operation::VectorToMatrix(), column);
}

Real MatrixCoefficient(const Matrixmxn& m, int i, int j) {
    // Finds the function behind an entry without computing the whole matrix. Transposition swaps
    // the indices, negation moves outwards, and the assembling operations lead to one of their
    // arguments. The recursion goes down until no case applies.
    switch (m->GetOperation()) {
        case eTranspose:
            return MatrixCoefficient(m->GetTypedArgument<VEQDynMatrixFunction>(0), j, i);
        case eMinus:
            return -MatrixCoefficient(m->GetTypedArgument<VEQDynMatrixFunction>(0), i, j);
        case eComputeDofValuesFromRRDof:
        case eMatrixFromColumns:
            // Argument j is column j, and the entry is its component i.
            return m->GetTypedArgument<VEQDynVectorFunction>(j)[i];
        case eMatrixFromCoefficients:
            return m->GetTypedArgument<VEQDynRealFunction>(m->GetN() * i + j);
        case eCast:
            return m->GetTypedArgument<VEQDynVectorFunction>(0)[i];
        case eMatrixFromBlocks:
            // The division picks the block and the remainder the place within it: entry (4, 2)
            // lies in block 1 · 2 + 0 = 2, the bottom left one, at (1, 2).
            return m->GetTypedArgument<VEQDynMatrix3x3Function>(i / 3 * 2 + j / 3)(i % 3, j % 3);
        case eMultLeftBy:
            // Null means that no single term was found; the entry is then read from the computed
            // product by the general node below.
            if (Real entry = EntryOfSparseProduct(*m, i, j)) return entry;
            break;
        default:
            break;
    }
    return CreateOperatorNode(Operation::MatrixCoefficient(i, j), m);
}
bool IsTransposeLeft(const Matrixmxn& product) {
    using Node = VEQDynTemplateFunctionBase<Operation::MultLeftBy>;
    // The cast is unchecked, so `product` must be a node of the operation `MultLeftBy`.
    return static_cast<const Node&>(*product).GetOperationData().transposeLeft;
}

Real VEQDynMatrixFunction::operator()(int i, int j) const {
    return MatrixCoefficient(Matrixmxn::Cast(this), i, j);
}
Vectorn VEQDynMatrixFunction::GetRow(int i) const {
    return CreateOperatorNode(Operation::GetRow(i), Matrixmxn::Cast(this));
}
Vectorn VEQDynMatrixFunction::GetBuffer() const {
    return Vector(Matrixmxn::Cast(this));
}

Matrixmxn VEQDynMatrixFunction::MultLeftBy(const Matrixmxn& a, bool transposeLeft) const {
    const Matrixmxn b = Matrixmxn::Cast(this);
    // The identity equals its transpose, so the flag does not matter here. In the next case it
    // does, since a itself is the result.
    if (a->IsOne()) return b;
    if (IsOne()) return transposeLeft ? Transpose(a) : a;
    if (IsZero() || a->IsZero()) {
        // The zero result needs the size of the product, not that of a factor: a 6x2 matrix,
        // transposed, times a 6x4 matrix gives 2x4.
        return Constant(GetFactory(), VEQDynRRMatrixmxn(transposeLeft ? a->GetN() : a->GetM(), GetN()));
    }
    return CreateOperatorNode(Operation::MultLeftBy(transposeLeft), a, b);
}

// Recovers rotation R and translation r from a matrix whose upper left block is R and whose bottom
// left block is −R r~. Only the first three columns of the first six rows are read.
void VEQDynMatrixFunction::ToTransformation(Vector3d& translation, Matrix3x3& rotation) const {
    const auto block = [this](int row) {
        const auto entry = [this, row](int i, int j) { return (*this)(row + i, j); };
        return Matrix({{entry(0, 0), entry(0, 1), entry(0, 2)},
                       {entry(1, 0), entry(1, 1), entry(1, 2)},
                       {entry(2, 0), entry(2, 1), entry(2, 2)}});
    };
    rotation = block(0);
    const Matrix3x3 inverse = Inverse(rotation);
    // −R r~ = −(R r)~ R, so multiplying by the inverse of R on the right leaves the cross product
    // matrix of t = −R r.
    const Matrix3x3 t = block(3) * inverse;
    // In t~ the components x, y and z stand at (2, 1), (0, 2) and (1, 0). Solving t = −R r gives r
    // = −R⁻¹ t; with R = 1 and t = (1, 2, 3), the translation is (−1, −2, −3).
    translation = -inverse * Vector3(t(2, 1), t(0, 2), t(1, 0));
}

VEQDynFunctionPtr<VEQDynFunction> VEQDynMatrixFunction::TryOwnRule(VEQDynOperationEnum operation,
                                                                   VEQDynFunction* second) {
    // This check has to come first, because `second` is dereferenced from here on and must not be
    // null.
    if (operation != eProduct) return nullptr;
    if (second->GetType() == eMatrix) {
        const Matrixmxn b = Matrixmxn::Cast(second);
        // For a product Aᵀ B, the transpose node is skipped: its argument A goes to `MultLeftBy`
        // with the flag set.
        return GetOperation() == eTranspose ? b->MultLeftBy(GetTypedArgument<VEQDynMatrixFunction>(0), true)
                                            : b->MultLeftBy(Matrixmxn::Cast(this), false);
    }
    // A vector that is made from its components has six of them at most.
    const bool canExpand = IsConstant() && second->GetOperation() == eVectorFromCoefficients && GetM() <= 6 &&
                           GetN() == second->GetNbArguments();
    // `Expand` reads the matrix numbers while the graph is built, so the matrix must be constant,
    // and its column count must match the number of components. Null leaves the product without a
    // rule from this type.
    return canExpand ? Expand(*this, Vectorn::Cast(second)) : nullptr;
}
