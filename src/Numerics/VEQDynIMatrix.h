#pragma once

#include <cstdio>

class VEQDynMathDenseMatrix;
class VEQDynMathDenseVector;

/// Matrix that is filled and read without knowing how it is stored. Indices begin at 0 and are not checked.
class VEQDynIMatrix {
public:
    /// What `AddValue` does with an entry that is already there.
    enum CheckOption {
        Append = 0,   ///< the caller knows that there is none; dense matrices replace
        Add = 1,      ///< adds to it
        Replace = 2,  ///< replaces it
    };

    virtual ~VEQDynIMatrix() = default;

    virtual int GetNbRows() const = 0;
    virtual int GetNbColumns() const = 0;
    virtual double GetValue(int i, int j) const = 0;
    virtual void AddValue(int i, int j, double value, CheckOption option) = 0;
    virtual void SetValue(int i, int j, double value) { AddValue(i, j, value, Replace); }
    virtual void SetZero();
    /// Writes the matrix as a Maple assignment to the name; nothing when the file is null.
    virtual void WriteMatrix(const char* name, std::FILE* file) const;

protected:
    VEQDynIMatrix() = default;
    VEQDynIMatrix(const VEQDynIMatrix&) = default;
    VEQDynIMatrix& operator=(const VEQDynIMatrix&) = default;
};

/// Matrix that solves A x = b.
class VEQDynIMatrixSolvable : public VEQDynIMatrix {
public:
    /// False when the matrix is singular to rounding.
    virtual bool Factorize() = 0;
    /// Solves for every column of the right-hand sides b. b and x may be one object. Sparse matrices improve the
    /// solution with up to `steps` steps of iterative refinement.
    virtual bool DirectSolve(const VEQDynMathDenseMatrix& b, VEQDynMathDenseMatrix& x, int steps = 0) = 0;
    virtual bool DirectSolve(const VEQDynMathDenseVector& b, VEQDynMathDenseVector& x, int steps = 0) = 0;
};
