/*
 * Tests solvers that look for x between bounds such that w = m·x + q is zero in rows between their
 * bounds, not negative at a lower bound and not positive at an upper one. Problem holds the
 * numbers and can judge an answer or find the answers by trying all combinations; the fixture
 * draws random problems and runs the dense solver on them. Most tests compare the solver's result
 * with one of these two references. The rest fix statuses, iteration counts, memory use and the
 * agreement of sparse matrices with dense ones.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include <TYVDynamics/VEQMathFullMLCPSolver.h>
#include <TYVDynamics/VEQMathSparseMLCPSolver.h>

#include "Numerics/VEQDynRRMatrixmxn.h"
#include "tests/CountingAllocator.h"
#include "tests/CountingNew.h"

namespace {

using Info = MLCPSolverInfo;
using Numbers = std::vector<double>;

constexpr double infinity = std::numeric_limits<double>::infinity();

struct Problem {
    int n;
    Numbers m, q, lo, hi;
    std::vector<int> friction;  // empty: no coupling

    // A nonzero friction[i] is an offset from row i to the row whose value scales its bounds. With
    // friction[1] = -1, a bound of 0.4 and x[0] = 5, row 1 is limited to 2, so the bounds move
    // with x.
    double Bound(const Numbers& bounds, int i, const Numbers& x) const {
        return friction.empty() || friction[i] == 0 ? bounds[i] : bounds[i] * x[i + friction[i]];
    }
    /// How far x is from a solution: distance between x and the projection of x − w on the box.
    double Residual(const Numbers& x) const {
        double worst = 0;
        for (int i = 0; i < n; ++i) {
            double w = q[i];
            for (int j = 0; j < n; ++j)
                w += m[i * n + j] * x[j];
            // Taking the step x − w and clipping it to the box leaves a solution where it is. For
            // m = 2, q = -4 and bounds 0 and 10, x = 2 gives w = 0 and distance 0, while x = 0
            // gives w = -4, lands on 4 and counts as 4 away.
            const double projected = std::max(std::min(x[i] - w, Bound(hi, i, x)), Bound(lo, i, x));
            worst = std::max(worst, std::abs(x[i] - projected));
        }
        return worst;
    }
    /// Tries every choice of rows at their lower bounds, at their upper bounds and between them.
    std::vector<Numbers> FindAllSolutions() const {
        std::vector<Numbers> solutions;
        // Three states for each row make 3ⁿ choices, 243 for five rows, so this suits small
        // problems only. Rounding guards against a power that comes out just below the whole
        // number.
        const int nbChoices = static_cast<int>(std::lround(std::pow(3, n)));
        for (int choice = 0; choice < nbChoices; ++choice) {
            VEQDynRRMatrixmxn a(n, n), b(n, 1);
            // The base-3 digits of the choice are the states of the rows, the lowest digit first:
            // 0 is between the bounds, 1 at the lower and 2 at the upper one. Choice 5 is 2 + 1·3,
            // which puts row 0 at its upper bound, row 1 at its lower bound and leaves the others
            // free.
            for (int i = 0, digits = choice; i < n; ++i, digits /= 3) {
                // A row between its bounds must have w = 0, so its equation is the matrix row with
                // -q on the right.
                if (digits % 3 == 0) {
                    for (int j = 0; j < n; ++j)
                        a(i, j) = m[i * n + j];
                    b(i, 0) = -q[i];
                    continue;
                }
                const double bound = digits % 3 == 1 ? lo[i] : hi[i];
                a(i, i) = 1;
                // A coupled bound still contains an unknown, so it moves to the left side as x[i]
                // − bound·x[i + friction[i]] = 0, and the right side stays zero.
                if (!friction.empty() && friction[i] != 0)
                    a(i, i + friction[i]) = -bound;
                else
                    b(i, 0) = bound;
            }
            const VEQDynRRMatrixmxn product = a.GetInverse() * b;
            const Numbers x(product.GetBuffer(), product.GetBuffer() + n);
            // The equations alone ignore whether a free row leaves its box or w has the wrong sign
            // at a bound; the residual sorts such candidates out. The same point can be listed
            // twice, for instance when a free value falls exactly on a bound.
            if (Residual(x) < 1e-9) solutions.push_back(x);
        }
        return solutions;
    }
};

class MLCP : public testing::Test {
protected:
    double Number(double from, double to) { return std::uniform_real_distribution<double>(from, to)(random_); }

    /// Problem with a positive definite matrix A Aᵀ + strength·1 plus a skew part.
    Problem RandomProblem(int n, double strength, double skew = 0) {
        Problem p{n, Numbers(n * n), Numbers(n), Numbers(n), Numbers(n), {}};
        Numbers a(n * n);
        for (double& entry : a)
            entry = Number(-1, 1);
        // A Aᵀ alone can be singular; a positive strength on the diagonal makes the matrix
        // positive definite, and with fixed bounds the problem then has exactly one solution.
        for (int i = 0; i < n; ++i) {
            for (int j = 0; j < n; ++j) {
                for (int k = 0; k < n; ++k)
                    p.m[i * n + j] += a[i * n + k] * a[j * n + k];
            }
            p.m[i * n + i] += strength;
            for (int j = 0; j < i; ++j) {
                // What is added at (i, j) is subtracted at (j, i), so the part cancels in xᵀ·m·x.
                // The matrix loses its symmetry but stays positive definite, and the solution
                // stays unique.
                const double part = skew * Number(-1, 1);
                p.m[i * n + j] += part;
                p.m[j * n + i] -= part;
            }
            p.q[i] = Number(-3, 3);
            p.lo[i] = Number(-1, 0.5);
            // The upper bound is built from the lower one, so the two cannot cross. A lower bound
            // may be positive, which keeps zero out of the box.
            p.hi[i] = p.lo[i] + Number(0, 2);
        }
        return p;
    }

    static int Solve(Problem& p, Info::SolveMethod method, Numbers& x, int maxIterations = 10000,
                     double tolerance = 1e-11) {
        // Declared before the solver, so it is destroyed after it and is still there when the
        // solver gives back its memory.
        CountingAllocator allocator;
        VEQMathFullMLCPSolver solver(allocator, p.n, p.m.data(), p.lo.data(), p.hi.data(),
                                     p.friction.empty() ? nullptr : p.friction.data());
        solver.SetTolerance(tolerance);
        solver.SetMaxIterations(maxIterations);
        // Fills with zeros only what is missing: an empty x becomes a start at zero, while an x
        // that already has n entries goes to the solver with its old values.
        x.resize(p.n);
        return solver.Solve(method, Info::eAbsoluteChange, p.q.data(), x.data());
    }

private:
    // The seed is fixed and each test gets its own fixture, so a test sees the same problems no
    // matter which tests ran before it.
    std::mt19937 random_{11};
};

// Runs over the length of the expected values, so x must be at least that long.
void ExpectNear(const Numbers& x, const Numbers& expected, double tolerance) {
    for (std::size_t i = 0; i < expected.size(); ++i)
        EXPECT_NEAR(x[i], expected[i], tolerance);
}

TEST_F(MLCP, BoxProblemsAgreeWithBruteForce) {
    for (int trial = 0; trial < 600; ++trial) {
        // The remainders of the trial number mix sizes 1 to 5, symmetric and skewed matrices, and
        // two kinds of bounds, so that the kinds meet in different combinations.
        const int n = 1 + trial % 5;
        Problem p = RandomProblem(n, 0.3, trial % 2 ? 0.3 : 0);
        if (trial % 3 == 0) {
            p.lo.assign(n, 0);
            p.hi.assign(n, 1e31);
        }
        const std::vector<Numbers> solutions = p.FindAllSolutions();
        // The matrices are positive definite, so there is one solution and comparing with the
        // first entry is enough.
        ASSERT_FALSE(solutions.empty());
        Numbers x;
        ASSERT_EQ(Solve(p, Info::eProjectedGaussSeidel, x), Info::eSolved);
        ExpectNear(x, solutions[0], 1e-8);
        // Clears the answer of the run before, so the second method does not start from the
        // solution.
        x.assign(n, 0);
        // Few sweeps and a tolerance of zero leave the last digits to the pivoting, hence the
        // limit of 1e-11 below instead of 1e-8.
        ASSERT_EQ(Solve(p, Info::eProjectedGaussSeidelThenLemke, x, 4 * n, 0), Info::eSolved);
        ExpectNear(x, solutions[0], 1e-11);
        if (trial % 3 == 0) {
            ASSERT_EQ(Solve(p, Info::eLemke, x), Info::eSolved);
            ExpectNear(x, solutions[0], 1e-11);
        }
    }
}

TEST_F(MLCP, FrictionFollowsItsNormalForce) {
    for (int trial = 0; trial < 300; ++trial) {
        Problem p = RandomProblem(4, 1.5);  // two contacts of a normal and a tangential row each
        p.friction = {0, -1, 0, -1};
        p.lo = {0, -0.4, 0, -0.7};
        p.hi = {1e31, 0.4, 1e31, 0.7};
        const std::vector<Numbers> solutions = p.FindAllSolutions();
        Numbers x;
        ASSERT_EQ(Solve(p, Info::eProjectedGaussSeidel, x), Info::eSolved);
        // Bounds that depend on x can admit several solutions even with a positive definite
        // matrix, so matching one of those found is enough.
        EXPECT_TRUE(std::any_of(solutions.begin(), solutions.end(), [&](const Numbers& solution) {
            return std::equal(x.begin(), x.end(), solution.begin(),
                              [](double a, double b) { return std::abs(a - b) < 1e-8; });
        }));
    }
}

TEST_F(MLCP, PivotingSolvesLargeProblemsWithRedundantRows) {
    for (const double unit : {1e-5, 1.0, 1e5}) {
        // Without the extra diagonal and with repeated rows and columns, the matrix has at most
        // rank 30 for 60 unknowns.
        Problem p = RandomProblem(60, 0);
        for (int i = 0; i < 60; ++i) {
            // The second half repeats the first.
            p.q[i] = p.q[i % 30] * unit;
            p.lo[i] = std::min(p.lo[i], 0.0);
            p.hi[i] = i % 4 ? infinity : 1;
            // Entries are read after they were scaled: the upper left quarter is multiplied by
            // unit in place, and the other three copy it later with factor 1. Scaling these too
            // would apply unit more than once.
            for (int j = 0; j < 60; ++j)
                p.m[i * 60 + j] = p.m[i % 30 * 60 + j % 30] * (i < 30 && j < 30 ? unit : 1);
        }
        Numbers x;
        ASSERT_EQ(Solve(p, Info::eProjectedGaussSeidelThenLemke, x, 300, 0), Info::eSolved);
        // w grows with unit, so the permitted residual does as well: 1e-14 for a unit of 1e-5 and
        // 1e-4 for 1e5.
        EXPECT_LT(p.Residual(x) / unit, 1e-9);
    }
}

/// A block rests on many corners and is pushed sideways; friction pyramids as a linear complementarity problem.
TEST_F(MLCP, PivotingFindsTheFrictionThatHoldsABlock) {
    // The 54 unknowns are 9 normal forces at 0 to 8, 36 pushes at 9 to 44 with the four of contact
    // i starting at 9 + 4i, and 9 slacks at 45 to 53.
    const int m = 9, n = 6 * m;  // normal forces, four pushes along the sides, slack of the pyramid
    const double friction = 0.5;
    for (const double push : {0.3, 0.7}) {
        Problem p{n, Numbers(n * n), Numbers(n), Numbers(n), Numbers(n, infinity), {}};
        // Rows of contacts in the six velocities of a unit cube whose centre is half a unit above the ground.
        const auto row = [&](int contact, int direction) {
            // The contacts form a 3 by 3 grid under the block. Contact 5 has column 2 and row 5 /
            // 3 = 1 in whole numbers, which gives (0.5, 0, -0.5).
            const VEQTYV3Vector arm(contact % 3 * 0.5 - 0.5, contact / 3 * 0.5 - 0.5, -0.5);
            const VEQTYV3Vector axes[] = {{1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}, {0, 0, 1}};
            return VEQDynRRSpatialVector(Cross(arm, axes[direction]), axes[direction], VEQDynRRSpatialVector::eForce);
        };
        // Unknown 14 lies 5 beyond the normal forces, so it belongs to contact 5 / 4 = 1 and
        // pushes along direction 5 % 4 = 1, the positive y axis.
        const auto force = [&](int k) { return k < m ? row(k, 4) : row((k - m) / 4, (k - m) % 4); };
        const VEQDynRRSpatialVector fall({0, 0, 0}, {push, 0, -1}, VEQDynRRSpatialVector::eMotion);
        for (int i = 0; i < 5 * m; ++i) {
            p.q[i] = force(i).Dot(fall);
            // Velocity change in row i per unit of force j, for mass 1. A unit cube of that mass
            // has the moment of inertia 1/6 about each axis through its centre, hence the factor 6
            // on the angular part.
            for (int j = 0; j < 5 * m; ++j)
                p.m[i * n + j] = 6 * Dot(force(i).GetW(), force(j).GetW()) + Dot(force(i).GetV(), force(j).GetV());
        }
        // The slack row has w = friction · normal − sum of the four pushes, which must not become
        // negative: a normal force of 2 allows pushes of 1 in total. The slack in turn enters the
        // four push rows with factor 1 and lets the contact slide once that limit is reached.
        for (int i = 0; i < m; ++i) {
            p.m[(5 * m + i) * n + i] = friction;
            for (int k = m + 4 * i; k < m + 4 * i + 4; ++k) {
                p.m[k * n + 5 * m + i] = 1;
                p.m[(5 * m + i) * n + k] = -1;
            }
        }
        Numbers x;
        ASSERT_EQ(Solve(p, Info::eLemke, x), Info::eSolved);
        EXPECT_LT(p.Residual(x), 1e-12);
        VEQDynRRSpatialVector sum;
        for (int i = 0; i < 5 * m; ++i)
            sum += force(i) * x[i];
        // The contacts together must stop the fall of speed 1. Sideways they cancel a push of 0.3
        // completely, but of 0.7 only the 0.5 that friction allows.
        EXPECT_NEAR(sum.GetV().z, 1, 1e-12);
        EXPECT_NEAR(sum.GetV().x, -std::min(push, friction), 1e-12);
    }
}

TEST_F(MLCP, ReportsHowItEnded) {
    // The expected answers treat this size as no bound at all. For m = -1 and q = -1, w is
    // negative at every x ≥ 0, so a real bound at 1e31 would be a solution there, yet the case
    // expects none.
    const double big = 1e31;
    // The last three columns are the expected status, iteration count and x. Cases that end in a
    // zero diagonal, invalid input or an unknown method expect the guess 7 back; the one without a
    // solution expects 0. With a zero diagonal and an upper bound of 3, w is -1 everywhere, so x
    // ends at 3.
    const struct {
        const char* what;
        double m, q, lo, hi, guess;
        Info::SolveMethod method;
        int status, iterations;
        double x;
    } cases[] = {
        {"iteration", 2, -4, 0, 10, 0, Info::eProjectedGaussSeidel, Info::eSolved, 2, 2},
        {"pivoting", 2, -4, 0, 10, 0, Info::eLemke, Info::eSolved, 0, 2},
        {"separating", 2, 1, 0, 10, 7, Info::eProjectedGaussSeidel, Info::eSolved, 0, 0},
        {"pulling motor", 1, 5, -10, 10, 0, Info::eProjectedGaussSeidel, Info::eSolved, 2, -5},
        {"no solution", -1, -1, 0, big, 7, Info::eLemke, Info::eNoSolution, 0, 0},
        {"zero diagonal", 0, -1, 0, big, 7, Info::eProjectedGaussSeidel, Info::eZeroDiagonal, 0, 7},
        {"zero diagonal with a bound", 0, -1, 0, 3, 7, Info::eProjectedGaussSeidelThenLemke, Info::eSolved, 1, 3},
        {"unknown method", 2, -4, 0, 10, 7, static_cast<Info::SolveMethod>(3), Info::eUnknownMethod, 0, 7},
        {"matrix not a number", NAN, -4, 0, 10, 7, Info::eProjectedGaussSeidel, Info::eZeroDiagonal, 0, 7},
        {"not a number", 2, NAN, 0, 10, 7, Info::eProjectedGaussSeidelThenLemke, Info::eInvalidInput, 0, 7},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        double m = c.m, x = c.guess;
        CountingAllocator allocator;
        VEQMathFullMLCPSolver solver(allocator, 1, &m, &c.lo, &c.hi, nullptr);
        EXPECT_EQ(solver.Solve(c.method, Info::eAbsoluteChange, &c.q, &x), c.status);
        EXPECT_EQ(solver.GetIterationCount(), c.iterations);
        EXPECT_EQ(x, c.x);
    }
}

TEST_F(MLCP, MissingInputChangesNothing) {
    CountingAllocator allocator;
    double m = 1, q = -1, x = 7;
    // One solver goes through all the failures and must still work at the end. Its size says 1
    // while the matrix is absent, then the size is negative, then the bounds or q are missing.
    VEQMathFullMLCPSolver solver(allocator, 1, nullptr, nullptr, nullptr, nullptr);
    EXPECT_EQ(solver.Solve(Info::eLemke, Info::eAbsoluteChange, &q, &x), Info::eInvalidInput);
    solver.SetMatrix(-1, &m);
    EXPECT_EQ(solver.Solve(Info::eLemke, Info::eAbsoluteChange, &q, &x), Info::eInvalidInput);
    solver.SetMatrix(1, &m);
    EXPECT_EQ(solver.Solve(Info::eProjectedGaussSeidel, Info::eAbsoluteChange, &q, &x), Info::eInvalidInput);
    EXPECT_EQ(solver.Solve(Info::eLemke, Info::eAbsoluteChange, nullptr, &x), Info::eInvalidInput);
    EXPECT_EQ(x, 7);
    // Pivoting manages without bounds, unlike the sweeps above: x − 1 = 0 gives 1.
    EXPECT_EQ(solver.Solve(Info::eLemke, Info::eAbsoluteChange, &q, &x), Info::eSolved);
    EXPECT_EQ(x, 1);
}

TEST_F(MLCP, ADivergingIterationIsNotASolution) {
    // Gauss-Seidel grows by a factor of 81 a sweep.
    double m[] = {1, 9, 9, 1};
    const double q[] = {-1, -1}, lo[] = {-1e9, -1e9}, hi[] = {1e9, 1e9};
    // The first sweep gives x0 = 1 − 9·0.25 = -1.25 and x1 = 1 + 9·1.25 = 12.25, moving away from
    // the point (0.1, 0.1) where both rows are zero. After the failure x must still hold the
    // guess.
    double x[] = {0.5, 0.25};
    CountingAllocator allocator;
    VEQMathFullMLCPSolver solver(allocator, 2, m, lo, hi, nullptr);
    EXPECT_EQ(solver.Solve(Info::eProjectedGaussSeidel, Info::ePeriodicSolutionCheck, q, x), Info::eIterationLimit);
    EXPECT_EQ(x[0], 0.5);
    EXPECT_EQ(x[1], 0.25);
}

TEST_F(MLCP, SolvingAgainAllocatesNothing) {
    Problem large = RandomProblem(40, 0.1), small = RandomProblem(20, 0.1);
    Numbers x(40);
    CountingAllocator allocator;
    VEQMathFullMLCPSolver solver(allocator, 0, nullptr, nullptr, nullptr, nullptr);
    solver.SetTolerance(0);
    int nbNewsOfFirstRound = 0, nbBlocksOfFirstRound = 0;
    for (int round = 0; round < 3; ++round) {
        // The large problem comes first, so its buffers should serve the small one and, in later
        // rounds, the large one again.
        for (Problem* p : {&large, &small}) {
            solver.SetMatrix(p->n, p->m.data());
            solver.SetBounds(p->lo.data(), p->hi.data());
            EXPECT_EQ(solver.Solve(Info::eProjectedGaussSeidelThenLemke, Info::eAbsoluteChange, p->q.data(), x.data()),
                      Info::eSolved);
        }
        if (round > 0) continue;
        // The first round may allocate; its counts are the baseline that two further rounds must
        // not raise.
        nbNewsOfFirstRound = nbNews;
        nbBlocksOfFirstRound = allocator.GetNbAllocations();
    }
    EXPECT_EQ(nbNews, nbNewsOfFirstRound);
    EXPECT_EQ(allocator.GetNbAllocations(), nbBlocksOfFirstRound);
    // Without this, the comparison above would also hold for a solver that never used the
    // allocator.
    EXPECT_GT(nbBlocksOfFirstRound, 0);
}

TEST_F(MLCP, SparseMatricesGiveWhatTheDenseOneGives) {
    for (int trial = 0; trial < 50; ++trial) {
        const int n = 12;
        Problem p = RandomProblem(n, 1, trial % 2);
        for (int i = 0; i < n; ++i) {
            for (int j = 0; j < n; ++j) {
                // The condition treats (i, j) and (j, i) alike, so a symmetric matrix stays
                // symmetric, as the symmetric storage in even trials requires.
                if ((i + j) % 3 == 1 && i != j) p.m[i * n + j] = 0;
            }
        }
        Numbers expected;
        ASSERT_EQ(Solve(p, Info::eProjectedGaussSeidel, expected), Info::eSolved);

        CountingAllocator allocator;
        VEQMathGeneralSparseMatrix* matrix =
            trial % 2 ? static_cast<VEQMathGeneralSparseMatrix*>(
                            VEQMemAllocator::NewObject<VEQMathCRSMatrix>(allocator, allocator, n))
                      : VEQMemAllocator::NewObject<VEQMathSymmetricCRSMatrix>(allocator, allocator, n);
        matrix->Resize(n, 4);
        for (int k = 0; k < n; ++k) {
            // Trials 0 and 1 of every four fill the rows upward, 2 and 3 downward, so both kinds
            // of storage meet both orders.
            const int i = trial % 4 < 2 ? k : n - 1 - k;  // rows in any order
            for (int j = 0; j < n; ++j)
                matrix->AddValue(i, j, p.m[i * n + j]);
        }
        VEQMathSparseMLCPSolver solver(allocator, n, matrix, p.lo.data(), p.hi.data(), nullptr);
        solver.SetTolerance(1e-11);
        Numbers x(n);
        ASSERT_EQ(solver.Solve(Info::eProjectedGaussSeidel, Info::eAbsoluteChange, p.q.data(), x.data()),
                  Info::eSolved);
        ExpectNear(x, expected, 1e-12);
        // The sparse solver offers no pivoting and answers this method as an unknown one.
        EXPECT_EQ(solver.Solve(Info::eLemke, Info::eAbsoluteChange, p.q.data(), x.data()), Info::eUnknownMethod);
        solver.ReleaseMatrix();
    }
}

TEST(CRSMatrix, MultipliesByItsParts) {
    const double x[] = {1, 2};
    double y[2];
    int status;

    CountingAllocator allocator;

    VEQMathSymmetricCRSMatrix symmetric(allocator, 2);
    symmetric.AddValue(0, 0, 4);
    symmetric.AddValue(1, 1, 3);
    symmetric.AddValue(1, 0, 1);
    symmetric.AddValue(0, 1, 9);  // above the diagonal
    symmetric.AddValue(2, 0, 9);
    // The entries above the diagonal and outside the matrix are ignored, and the 1 below the
    // diagonal counts on both sides: 4·1 + 1·2 = 6 and 1·1 + 3·2 = 7.
    symmetric.Multiply(x, y);
    EXPECT_THAT(y, testing::ElementsAre(6, 7));
    symmetric.MultiplyUpper(x, y);
    EXPECT_THAT(y, testing::ElementsAre(2, 0));

    VEQMathCRSMatrix general(allocator, 2);
    general.AddValue(0, 0, 4);
    general.AddValue(0, 1, 9);
    general.AddValue(1, 0, 1);
    general.AddValue(1, 1, 3);
    general.Multiply(x, y);
    EXPECT_THAT(y, testing::ElementsAre(22, 7));
    // Only what lies above the diagonal counts: 9·2 = 18 in row 0 and nothing in row 1.
    general.MultiplyUpper(x, y);
    EXPECT_THAT(y, testing::ElementsAre(18, 0));
    // Successive calls move from row to row and give the part below the diagonal: nothing in row
    // 0, then 1·1 in row 1.
    EXPECT_EQ(general.MultiplyNextRow(x), 0);
    EXPECT_EQ(general.MultiplyNextRow(x), 1);

    EXPECT_EQ(general.GetScaledDiagonal(1, &status)[0], 8);
    EXPECT_EQ(general.GetInverseDiagonal(0, &status)[0], 0.25);
    EXPECT_EQ(status, 0);

    EXPECT_GT(allocator.GetNbBlocksOut(), 0);
    general.Resize(3, 0);  // nothing of the old filling stays; a row can be empty
    general.AddValue(2, 0, 5);
    const double z[] = {1, 1, 1};
    double sums[3];
    general.Multiply(z, sums);
    EXPECT_THAT(sums, testing::ElementsAre(0, 0, 5));
    // Only entry (2, 0) was filled after the change of size, so diagonal entries are missing and
    // the status is no longer 0.
    general.GetScaledDiagonal(0, &status);
    EXPECT_EQ(status, 1);
}

}  // namespace
