#pragma once

#include <vector>

/// A system A x = b with a symmetric positive definite matrix that only its owner knows.
class VEQDynConjGradInterface {
public:
    virtual ~VEQDynConjGradInterface() = default;
    virtual const double* GetRightHandSide() = 0;
    /// y := A x
    virtual void MultiplyMatrix(const double* x, double* y) = 0;
    /// z := an approximate solution of A z = r. The plain method does not ask for it.
    virtual void Precondition(const double* r, double* z) = 0;
    virtual int GetNbRows() = 0;
    virtual int GetNbColumns() = 0;
};

/// Solves such a system by the method of conjugate gradients.
class VEQDynConjugateGradientSolver {
public:
    enum class Residual {
        MeanMagnitude = 0,
        NormPerRow = 1,  ///< Euclidean norm divided by the number of rows
        LargestMagnitude = 2,
    };

    /// The problem stays the caller's and keeps its size.
    explicit VEQDynConjugateGradientSolver(VEQDynConjGradInterface* problem);

    /// As many as the system has rows, unless set.
    void SetMaxIterations(int count) { maxIterations_ = count; }
    /// The measure that the tolerance is compared with; `NormPerRow` unless set.
    void SetResidual(Residual kind) { residualKind_ = kind; }
    double GetLastResidual() const { return lastResidual_; }

    /// Improves x until the residual is below the tolerance. Gives the number of iterations completed before the one
    /// that got there, or −1 when that did not happen.
    int Solve(double tolerance, double* x);

private:
    double Measure(double squareNorm) const;

    VEQDynConjGradInterface* problem_;
    int maxIterations_ = 0;
    Residual residualKind_ = Residual::NormPerRow;
    double lastResidual_ = 0;
    std::vector<double> product_, direction_, residual_;
};
