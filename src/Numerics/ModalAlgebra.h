#pragma once

#include "Support/VEQTYVArray.h"
#include "Support/VEQTYVMatrix.h"

// Eigenmodes and matrix tests for the modal reduction of flexible bodies.

enum class EigenproblemStatus {
    Solved = 0,
    NotConverged = 2,  ///< as with entries that are not finite
    MassNotPositiveDefinite = 4,
    InvalidSizes = 5,
};

/// Solves K x = λ M x for symmetric matrices of one size, M positive definite, and keeps the modes with
/// lower ≤ λ ≤ upper in ascending order. Row k of the eigenvectors is mode k, with unit modal mass: xᵀ M x = 1. A
/// failure leaves the outputs as they were.
EigenproblemStatus SolveGeneralizedEigenproblem(const VEQTYVMatrix& k, const VEQTYVMatrix& m, int& count,
                                                VEQTYVArray<double>& eigenvalues, VEQTYVMatrix& eigenvectors,
                                                double lower, double upper);

/// The same for C x = λ x on arrays column by column: room for n eigenvalues and n × n eigenvectors, whose columns are
/// the modes. C, of which the lower triangle counts, is destroyed.
EigenproblemStatus SolveSymmetricEigenproblemInBand(double* c, int n, int& count, double* eigenvalues,
                                                    double* eigenvectors, double lower, double upper);

/// All entries below the tolerance; true without rows.
bool IsZeroMatrix(const VEQTYVMatrix& m, double tolerance);
bool IsDiagonalMatrix(const VEQTYVMatrix& m, double tolerance);
bool IsIdentityMatrix(const VEQTYVMatrix& m, double tolerance);
/// Exactly.
bool IsSymmetricMatrix(const VEQTYVMatrix& m);
bool IsEmptyMatrix(const VEQTYVMatrix& m);
void SymmetrizeFromLower(VEQTYVMatrix& m);
void CopyMatrixRow(const VEQTYVMatrix& source, int sourceRow, VEQTYVMatrix& destination, int destinationRow);
