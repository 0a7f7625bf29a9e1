/*
 * Checks the solver for K x = λ M x, which returns the eigenvalues within given bounds and their
 * modes, and the predicates that classify matrices. A chain of masses with known eigenvalues tests
 * the accuracy; small diagonal matrices test the bounds, the order of the results and the
 * failures.
 */
#include "Numerics/ModalAlgebra.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <numbers>

namespace {

/// n equal masses in a row, held by n + 1 equal springs; lambda_k = 4 (c/m) sin²(k π / (2 (n + 1))).
struct Chain {
    // Each mass has a spring on both sides, hence 2c on the diagonal, also at the ends where the
    // outer springs are fixed. Entries not written here count on a new matrix being zero.
    explicit Chain(int n, double springRate, double mass) : stiffness(n, n), masses(n, n) {
        for (int i = 0; i < n; ++i) {
            stiffness(i, i) = 2 * springRate;
            if (i) stiffness(i, i - 1) = stiffness(i - 1, i) = -springRate;
            masses(i, i) = mass;
        }
    }
    VEQTYVMatrix stiffness, masses;
};

TEST(ModalAlgebra, FindsTheVibrationsOfAChainOfMasses) {
    const int n = 60;
    const double rate = 3e5, mass = 0.2;
    const Chain chain(n, rate, mass);
    const auto eigenvalue = [&](int k) {
        return 4 * rate / mass * std::pow(std::sin(k * std::numbers::pi / (2 * (n + 1))), 2);
    };
    int count = 0;
    VEQTYVArray<double> eigenvalues;
    VEQTYVMatrix modes;
    // The bounds lie halfway between neighbouring eigenvalues, so exactly the 3rd to the 9th are
    // inside: 7 modes, and index 0 holds the 3rd.
    ASSERT_EQ(
        SolveGeneralizedEigenproblem(chain.stiffness, chain.masses, count, eigenvalues, modes,
                                     0.5 * (eigenvalue(2) + eigenvalue(3)), 0.5 * (eigenvalue(9) + eigenvalue(10))),
        EigenproblemStatus::Solved);
    ASSERT_EQ(count, 7);
    for (int k = 0; k < count; ++k)
        EXPECT_NEAR(eigenvalues[k] / eigenvalue(k + 3), 1, 1e-11);
    // The modes are the rows of the matrix, scaled so that each has modal mass 1.
    EXPECT_TRUE(IsIdentityMatrix(modes * chain.masses * modes.Transpose(), 1e-12));
    const VEQTYVMatrix modalStiffness = modes * chain.stiffness * modes.Transpose();
    EXPECT_TRUE(IsDiagonalMatrix(modalStiffness, 1e-6 * rate));
    EXPECT_FALSE(IsDiagonalMatrix(chain.stiffness, 1e-6 * rate));
}

TEST(ModalAlgebra, KeepsEigenvaluesOnTheBoundsAndItsOutputsOnFailure) {
    VEQTYVMatrix k(3, 3), m(3, 3), modes;
    k(0, 0) = 4;
    k(1, 1) = 1;
    k(2, 2) = 9;
    m(0, 0) = m(1, 1) = m(2, 2) = 1;
    int count = 0;
    VEQTYVArray<double> eigenvalues;
    // The eigenvalues are 4, 1 and 9; both bounds count as inside. Results ascend, so the first
    // mode belongs to the second variable.
    ASSERT_EQ(SolveGeneralizedEigenproblem(k, m, count, eigenvalues, modes, 1, 4), EigenproblemStatus::Solved);
    ASSERT_EQ(count, 2);
    EXPECT_EQ(eigenvalues[0], 1);
    EXPECT_EQ(eigenvalues[1], 4);
    // The sign of a mode is arbitrary.
    EXPECT_EQ(std::abs(modes(0, 1)), 1);
    EXPECT_EQ(std::abs(modes(1, 0)), 1);

    VEQTYVMatrix bad = m;
    bad(2, 2) = 0;
    EXPECT_EQ(SolveGeneralizedEigenproblem(k, bad, count, eigenvalues, modes, 0, 9),
              EigenproblemStatus::MassNotPositiveDefinite);
    bad = k;
    bad(1, 1) = std::numeric_limits<double>::quiet_NaN();
    EXPECT_EQ(SolveGeneralizedEigenproblem(bad, m, count, eigenvalues, modes, 0, 9), EigenproblemStatus::NotConverged);
    EXPECT_EQ(SolveGeneralizedEigenproblem(k, VEQTYVMatrix(2, 2), count, eigenvalues, modes, 0, 9),
              EigenproblemStatus::InvalidSizes);
    // The three failed calls must leave the results of the successful one in place.
    EXPECT_EQ(count, 2);
    EXPECT_EQ(eigenvalues.Size(), 2);
    EXPECT_EQ(modes.GetNbRows(), 2);
}

TEST(ModalAlgebra, ClassifiesMatrices) {
    // A matrix without entries has none that differs from zero, yet it is not empty while it has
    // columns.
    EXPECT_TRUE(IsZeroMatrix(VEQTYVMatrix(0, 5), 1e-10));
    EXPECT_FALSE(IsEmptyMatrix(VEQTYVMatrix(0, 5)));
    EXPECT_TRUE(IsEmptyMatrix(VEQTYVMatrix()));
    EXPECT_TRUE(IsDiagonalMatrix(VEQTYVMatrix(), 1e-10));
    EXPECT_FALSE(IsDiagonalMatrix(VEQTYVMatrix(2, 3), 1e-10));
    VEQTYVMatrix m(2, 2);
    m(1, 0) = 1e-15;
    // Symmetry is exact, so even 1e-15 on one side breaks it, while the other tests allow a
    // tolerance.
    EXPECT_FALSE(IsSymmetricMatrix(m));
    EXPECT_TRUE(IsDiagonalMatrix(m, 1e-10));
    EXPECT_TRUE(IsZeroMatrix(m, 1e-10));
    EXPECT_FALSE(IsIdentityMatrix(m, 1e-10));
    SymmetrizeFromLower(m);
    EXPECT_EQ(m(0, 1), 1e-15);
    m(1, 1) = std::numeric_limits<double>::quiet_NaN();
    EXPECT_FALSE(IsZeroMatrix(m, 1e-10));
    // NaN differs from itself, so it breaks symmetry even on the diagonal.
    EXPECT_FALSE(IsSymmetricMatrix(m));
}

}  // namespace
