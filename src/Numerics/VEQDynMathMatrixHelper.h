#pragma once

#include "Support/VEQTYVArray.h"
#include "Support/VEQTYVMatrix.h"

/// Rank and pseudo-inverse of constraint matrices, which often hold redundant rows. Tolerances are magnitudes of
/// entries; the callers scale their matrices.
class VEQDynMathMatrixHelper {
public:
    /// Moore-Penrose inverse. A singular value is dropped when it is less than `tolerance` times the mean of those kept
    /// so far (the first one: the largest); `rank` is the number of those kept.
    static VEQTYVMatrix ComputePseudoInverse(const VEQTYVMatrix& a, double tolerance, int& rank);

    /// Entry (i, j) of the result is entry (index[i], index[j]) of the source.
    static VEQTYVMatrix ExtractSubMatrix(const VEQTYVMatrix& source, const VEQTYVArray<int>& index);

    /// Brings the matrix to row-echelon form with row exchanges, applies these to the permutation too, and gives the
    /// number of pivots above the tolerance.
    static int RowEchelonRank(VEQTYVMatrix& m, VEQTYVArray<int>& permutation, double tolerance);

    /// Gauss-Jordan elimination with complete pivoting, with at most maxPivots pivots unless that is 0 or less. Row
    /// exchanges are applied to the permutation too, column exchanges to the matrix only. Pivot rows are not scaled.
    static void GaussJordanFullPivot(VEQTYVArray<int>& permutation, VEQTYVMatrix& m, int& pivotCount, int maxPivots);

    /// Largest entry from a row and a column on; −1 and −1 when all are as good as 0.
    static void FindMaxPivot(const VEQTYVMatrix& m, int firstRow, int firstColumn, int& pivotColumn, int& pivotRow);

    /// Prints the matrix on standard output with up to three columns beside it, each of which may be null.
    static void PrintSystem(const VEQTYVMatrix& m, const double* a, const double* b, const double* c);
};

/// Order of ints for the standard `qsort`.
int CompareIntAscending(const void* a, const void* b);
