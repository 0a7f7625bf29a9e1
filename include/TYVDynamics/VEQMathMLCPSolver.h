#pragma once

#include <TYVDynamics/VEQMemoryResource.h>

#include <vector>

struct MLCPSolverInfo {
    enum SolveMethod {
        eProjectedGaussSeidel = 0,
        eLemke = 1,                          ///< dense solver only; reads no bounds, takes 0 ≤ x
        eProjectedGaussSeidelThenLemke = 2,  ///< dense solver only; pivots when the iteration does not converge
    };
    /// When the iteration stops.
    enum StopTest {
        eAbsoluteChange = 0,         ///< no component changed by more than the tolerance
        ePeriodicSolutionCheck = 1,  ///< every fourth sweep, if the conditions on x and w hold within the tolerance
        eRelativeChange = 2,         ///< like the first, but relative to components above the tolerance
    };
    enum Status {
        eSolved = 0,
        eZeroDiagonal = 1,    ///< the iteration divides by the diagonal
        eIterationLimit = 2,  ///< also when the iteration diverges
        eInvalidInput = 3,    ///< a missing array, a negative size or a number that is not finite
        eUnknownMethod = 4,
        eNoSolution = 5,
    };
};

/// Solver of mixed linear complementarity problems: finds x with w = M x + q such that every row has
/// lo < x < hi and w = 0, or x = lo and w ≥ 0, or x = hi and w ≤ 0.
///
/// The arrays that it is given stay the caller's and must live until the next solve is over. Those that it works in
/// come from its allocator. A solver that is used again allocates only when a problem is larger than all before.
class VEQMathMLCPSolver {
public:
    virtual ~VEQMathMLCPSolver() = default;
    VEQMathMLCPSolver(const VEQMathMLCPSolver&) = delete;
    VEQMathMLCPSolver& operator=(const VEQMathMLCPSolver&) = delete;

    void SetBounds(const double* lo, const double* hi) {
        lo_ = lo;
        hi_ = hi;
    }
    /// Couples rows as friction is coupled to its normal force: an entry k ≠ 0 multiplies both bounds of its row i by
    /// the value of row i + k, which must come before row i. Null: no coupling.
    void SetFrictionIndex(const int* offsets) { frictionIndex_ = offsets; }
    void SetTolerance(double tolerance) { tolerance_ = tolerance; }
    double GetTolerance() const { return tolerance_; }
    void SetMaxIterations(int maxIterations) { maxIterations_ = maxIterations; }
    int GetMaxIterations() const { return maxIterations_; }

    /// x holds the first guess of the iteration and receives the solution, or the last iterate if there is none.
    /// Returns the status, an `MLCPSolverInfo::Status`. Invalid input leaves x alone.
    int Solve(MLCPSolverInfo::SolveMethod method, MLCPSolverInfo::StopTest stopTest, const double* q, double* x);
    int GetStatus() const { return status_; }
    int GetIterationCount() const { return iterationCount_; }

    virtual const char* GetTypeName() const = 0;
    /// Destroys the matrix, which must come from the solver's allocator.
    virtual void ReleaseMatrix() = 0;

protected:
    VEQMathMLCPSolver(VEQMemAllocator& allocator, int n, const double* lo, const double* hi, const int* frictionIndex)
        : allocator_(allocator), n_(n), lo_(lo), hi_(hi), frictionIndex_(frictionIndex) {}

    virtual bool HasMatrix() const = 0;
    virtual int DoSolve(MLCPSolverInfo::SolveMethod method, MLCPSolverInfo::StopTest stopTest, const double* q,
                        double* x) = 0;
    virtual void GetDiagonal(double* diagonal, double* inverse) const = 0;
    /// y = U x with the part of M above its diagonal.
    virtual void MultiplyUpper(const double* x, double* y) const = 0;
    /// Row i of L x with the part of M below its diagonal; asked for row by row from row 0 on.
    virtual double MultiplyLowerRow(int i, const double* x) = 0;

    /// Projected Gauss-Seidel iteration.
    int SolveIterative(MLCPSolverInfo::StopTest stopTest, const double* q, double* x);

    VEQMemAllocator& allocator_;
    int n_;
    const double* lo_;
    const double* hi_;
    const int* frictionIndex_;
    double tolerance_ = 0.001;
    int maxIterations_ = 300;
    int status_ = MLCPSolverInfo::eSolved;
    int iterationCount_ = 0;

private:
    struct Bounds {
        double lo, hi;
    };
    /// Bounds of row i; x holds the values that scale them.
    Bounds GetBounds(int i, const double* x) const;
    bool IsZeroASolution(const double* q) const;
    void Sweep(const double* q, const double* x);
    bool HasSettled(MLCPSolverInfo::StopTest stopTest, const double* x) const;
    bool CheckSolution(const double* q, const double* x, double& violationOfFirstRow);

    // Work arrays of n entries
    VEQMemoryResource memory_{&allocator_};
    std::pmr::vector<double> guess_{&memory_}, next_{&memory_}, lowerSums_{&memory_}, diagonal_{&memory_},
        inverseDiagonal_{&memory_};
};
