#include "Numerics/VEQDynMathMatrixHelper.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>

#include "Support/PrintOut.h"

namespace {

/// Entries up to this magnitude are no pivots of a Gauss-Jordan elimination.
constexpr double negligiblePivot = 1e-9;

}  // namespace

VEQTYVMatrix VEQDynMathMatrixHelper::ComputePseudoInverse(const VEQTYVMatrix& a, double tolerance, int& rank) {
    rank = 0;
    const int rows = a.GetNbRows(), columns = a.GetNbColumns();
    if (rows < columns) return ComputePseudoInverse(a.Transpose(), tolerance, rank).Transpose();

    VEQTYVMatrix u, v;
    std::vector<double> s;
    if (columns == 0 || !a.FactorisationSVD(u, s, v)) return VEQTYVMatrix(columns, rows);
    double reference = s[0];
    for (int k = 0; k < columns; ++k) {
        const double value = s[k];
        const bool isKept = value > 0 && value >= tolerance * reference;
        if (isKept) {
            reference = (rank * reference + value) / (rank + 1);
            ++rank;
        }
        for (int i = 0; i < columns; ++i)
            v(i, k) = isKept ? v(i, k) / value : 0.0;
    }
    return v * u.Transpose();
}

VEQTYVMatrix VEQDynMathMatrixHelper::ExtractSubMatrix(const VEQTYVMatrix& source, const VEQTYVArray<int>& index) {
    VEQTYVMatrix result(index.Size(), index.Size());
    for (int i = 0; i < index.Size(); ++i) {
        for (int j = 0; j < index.Size(); ++j)
            result(i, j) = source(index[i], index[j]);
    }
    return result;
}

int VEQDynMathMatrixHelper::RowEchelonRank(VEQTYVMatrix& m, VEQTYVArray<int>& permutation, double tolerance) {
    const int rows = m.GetNbRows(), columns = m.GetNbColumns();
    int rank = 0;
    for (int column = 0; column < columns && rank < rows; ++column) {
        double best = tolerance / VEQTYVGausPivThreshold;
        int pivot = -1;
        for (int i = rank; i < rows; ++i) {
            if (std::abs(m(i, column)) > VEQTYVGausPivThreshold * best) {
                best = std::abs(m(i, column));
                pivot = i;
            }
        }
        if (pivot < 0) continue;
        if (pivot != rank) {
            std::swap(permutation[rank], permutation[pivot]);
            for (int j = column; j < columns; ++j)
                std::swap(m(rank, j), m(pivot, j));
        }
        for (int i = rank + 1; i < rows; ++i) {
            const double factor = m(i, column) / m(rank, column);
            m(i, column) = 0.0;  // exactly, or the rounding error of a large entry would pass for a pivot
            for (int j = column + 1; j < columns; ++j)
                m(i, j) -= factor * m(rank, j);
        }
        ++rank;
    }
    return rank;
}

void VEQDynMathMatrixHelper::FindMaxPivot(const VEQTYVMatrix& m, int firstRow, int firstColumn, int& pivotColumn,
                                          int& pivotRow) {
    pivotRow = pivotColumn = -1;
    double best = negligiblePivot / VEQTYVGausPivThreshold;
    for (int i = firstRow; i < m.GetNbRows(); ++i) {
        for (int j = firstColumn; j < m.GetNbColumns(); ++j) {
            if (std::abs(m(i, j)) > VEQTYVGausPivThreshold * best) {
                best = std::abs(m(i, j));
                pivotRow = i;
                pivotColumn = j;
            }
        }
    }
}

void VEQDynMathMatrixHelper::GaussJordanFullPivot(VEQTYVArray<int>& permutation, VEQTYVMatrix& m, int& pivotCount,
                                                  int maxPivots) {
    const int rows = m.GetNbRows(), columns = m.GetNbColumns();
    const int steps = maxPivots > 0 ? std::min({rows, columns, maxPivots}) : std::min(rows, columns);
    pivotCount = 0;
    int pivotRow = -1, pivotColumn = -1;
    if (steps > 0) FindMaxPivot(m, 0, 0, pivotColumn, pivotRow);
    for (int k = 0; k < steps && pivotRow >= 0; ++k) {
        ++pivotCount;
        if (pivotColumn != k) {
            for (int i = 0; i < rows; ++i)
                std::swap(m(i, k), m(i, pivotColumn));
        }
        if (pivotRow != k) {
            std::swap(permutation[k], permutation[pivotRow]);
            std::swap_ranges(&m(k, 0), &m(k, 0) + columns, &m(pivotRow, 0));
        }
        // The elimination finds the next pivot on its way.
        pivotRow = pivotColumn = -1;
        double best = negligiblePivot / VEQTYVGausPivThreshold;
        for (int i = 0; i < rows; ++i) {
            if (i == k) continue;
            const double factor = m(i, k) / m(k, k);
            for (int j = 0; j < columns; ++j) {
                m(i, j) -= factor * m(k, j);
                if (i > k && j > k && std::abs(m(i, j)) > VEQTYVGausPivThreshold * best) {
                    best = std::abs(m(i, j));
                    pivotRow = i;
                    pivotColumn = j;
                }
            }
            m(i, k) = 0.0;
        }
    }
}

void VEQDynMathMatrixHelper::PrintSystem(const VEQTYVMatrix& m, const double* a, const double* b, const double* c) {
    PrintOut("\n---------------------------------\nSize[ Row=%d ,Line%d]\n", m.GetNbRows(), m.GetNbColumns());
    for (int i = 0; i < m.GetNbRows(); ++i) {
        for (int j = 0; j < m.GetNbColumns(); ++j)
            PrintOut("%.10E;", m(i, j));
        for (const double* column : {a, b, c}) {
            if (column) PrintOut(" : %.10E", column[i]);
        }
        PrintOut("\n");
    }
    std::fflush(stdout);
}

int CompareIntAscending(const void* a, const void* b) {
    const int x = *static_cast<const int*>(a), y = *static_cast<const int*>(b);
    return (x > y) - (x < y);
}
