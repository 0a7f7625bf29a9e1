/*
 * Provides graph nodes for matrices of any size: constants, matrices assembled from scalar
 * functions, and single entries read from a matrix. An entry request goes through
 * `RealMatrixCoefficient`, which first looks through transposition, negation and assembly for the
 * scalar function behind the entry and adds a reading node only when none of these applies.
 * Derivatives and rebuilt nodes take the same path, so they are shortened in the same way.
 */
#include "FunctionGraph/Values/VEQDynMathDenseMatrixFunction.h"

#include "FunctionGraph/VEQDynBasicOperations.h"
#include "FunctionGraph/Values/VEQDynMathDenseVectorFunction.h"

VEQDynMathDenseMatrix OneLike(const VEQDynMathDenseMatrix& m) {
    VEQDynMathDenseMatrix one = ZeroLike(m);
    // The shorter side bounds the loop: a 2x3 matrix gets ones at (0, 0) and (1, 1), and its third
    // column stays zero.
    for (int i = 0; i < std::min(m.GetNbRows(), m.GetNbColumns()); ++i)
        one(i, i) = 1.0;
    return one;
}
std::uint64_t HashValue(const VEQDynMathDenseMatrix& m) {
    // The dimensions go in first, so that a 2x3 and a 3x2 matrix with the same sequence of entries
    // start from different hashes.
    std::uint64_t hash = CombineHashes(HashValue(m.GetNbRows()), HashValue(m.GetNbColumns()));
    // By entry, because a symmetric matrix is stored otherwise than its general equal.
    for (int i = 0; i < m.GetNbRows(); ++i) {
        for (int j = 0; j < m.GetNbColumns(); ++j)
            hash = CombineHashes(hash, HashValue(m(i, j)));
    }
    return hash;
}

template class VEQDynTypedFunction<VEQDynMathDenseMatrixFunction, VEQDynMathDenseMatrix, eMathDenseMatrix>;

namespace Operation {

struct RealMatrixCoefficient : Rule<eMatrixCoefficient, Real, MathDenseMatrix> {
    int row;
    int column;

    RealMatrixCoefficient(int i, int j) : row(i), column(j) {}
    // Row and column are part of what tells two nodes of this operation apart; without them, two
    // entries of one matrix would have equal keys.
    auto Key() const { return std::tuple(row, column); }
    VEQTYVString Name() const { return VEQTYVString("RealMatrixCoefficient ") + row + " " + column; }
    double Value(const VEQDynMathDenseMatrix& m) const { return m(row, column); }
    Ptr<Real> Derivative(const Ptr<Real>&, const Ptr<MathDenseMatrix>&, const Ptr<MathDenseMatrix>& dm) const {
        return dm(row, column);
    }
    // Goes through the matrix's own access instead of repeating the node, so a new argument that
    // is, say, assembled from entries gives its entry directly.
    Ptr<Real> Rebuild(const Ptr<MathDenseMatrix>& m) const { return m(row, column); }
};

struct MathDenseMatrixFromCoefficients : StarRule<eMathDenseMatrixFromCoefficients, MathDenseMatrix, Real> {
    int nbRows;
    int nbColumns;

    MathDenseMatrixFromCoefficients(int m, int n) : nbRows(m), nbColumns(n) {}
    auto Key() const { return std::tuple(nbRows, nbColumns); }
    VEQDynMathDenseMatrix Value(const VEQDynValues<Real>& entries) const {
        VEQDynMathDenseMatrix m(nbRows, nbColumns);
        for (int i = 0; i < m.GetNbRows(); ++i) {
            // The entries come row by row, so there must be nbRows · nbColumns of them.
            for (int j = 0; j < m.GetNbColumns(); ++j)
                m(i, j) = entries[nbColumns * i + j];
        }
        return m;
    }
    Ptr<MathDenseMatrix> Derivative(const Ptr<MathDenseMatrix>& self, std::span<const Ptr<Real>>,
                                    std::span<const Ptr<Real>> entries) const {
        // Assembly is linear, so the derivative is the same assembly of the entries' derivatives;
        // passing `*this` on keeps the dimensions.
        return CreateStarOperatorNode(self->GetFactory(), *this, entries);
    }
};

}  // namespace Operation

using Real = VEQDynFunctionPtr<VEQDynRealFunction>;
using DenseMatrix = VEQDynFunctionPtr<VEQDynMathDenseMatrixFunction>;

DenseMatrix Constant(VEQDynFunctionFactory& factory, const VEQDynMathDenseMatrix& value) {
    return CreateConstantNode<VEQDynMathDenseMatrixFunction>(factory, value);
}
DenseMatrix MathDenseMatrix(VEQDynFunctionFactory& factory, int m, int n, const VEQTYVArray<Real>& entries) {
    return CreateStarOperatorNode(factory, Operation::MathDenseMatrixFromCoefficients(m, n),
                                  std::span<const Real>(entries));
}
Real RealMatrixCoefficient(const DenseMatrix& m, int i, int j) {
    // Each case moves the request one node down, and the recursion ends at an entry or at a node
    // that has to be read. Entry (1, 2) of a transpose is entry (2, 1) of its argument; entry (2,
    // 1) of a matrix assembled with 4 columns is argument 4 · 2 + 1 = 9.
    switch (m->GetOperation()) {
        case eTranspose:
            return RealMatrixCoefficient(m->GetTypedArgument<VEQDynMathDenseMatrixFunction>(0), j, i);
        case eMinus:
            return -RealMatrixCoefficient(m->GetTypedArgument<VEQDynMathDenseMatrixFunction>(0), i, j);
        case eMathDenseMatrixFromCoefficients:
            return m->GetTypedArgument<VEQDynRealFunction>(m->GetNbCol() * i + j);
        default:
            return CreateOperatorNode(Operation::RealMatrixCoefficient(i, j), m);
    }
}

Real VEQDynMathDenseMatrixFunction::operator()(int i, int j) const {
    return RealMatrixCoefficient(DenseMatrix::Cast(this), i, j);
}
void VEQDynMathDenseMatrixFunction::PrintResult(VEQTYVStream& stream) const {
    stream << "DenseMatrix";
}
VEQDynFunctionPtr<VEQDynFunction> VEQDynMathDenseMatrixFunction::TryOwnRule(VEQDynOperationEnum operation,
                                                                            VEQDynFunction*) {
    // Only the transpose of a constant is worked out here, once, as a new constant. Null means
    // that this type has no rule of its own for the case.
    if (operation != eTranspose || !IsConstant()) return nullptr;
    return Constant(GetFactory(), GetResult().GetTranspose());
}
