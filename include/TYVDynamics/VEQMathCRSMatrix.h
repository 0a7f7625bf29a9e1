#pragma once

#include <TYVDynamics/VEQMemoryResource.h>

#include <vector>

/// Square sparse matrix, as the projected Gauss-Seidel sweep needs it: diagonal apart, the part below it row by row,
/// the part above it as a whole. All of it lives in the memory of the allocator.
class VEQMathGeneralSparseMatrix {
public:
    virtual ~VEQMathGeneralSparseMatrix() = default;
    VEQMathGeneralSparseMatrix(const VEQMathGeneralSparseMatrix&) = delete;
    VEQMathGeneralSparseMatrix& operator=(const VEQMathGeneralSparseMatrix&) = delete;

    int GetSize() const { return n_; }
    virtual const char* GetTypeName() const = 0;

    /// Makes an n x n matrix of zeros with room for so many entries beside the diagonal; more are added as needed.
    virtual void Resize(int n, int capacity);
    /// Sets an entry of the diagonal; any other entry adds to what is there. Zeros and positions outside the matrix are
    /// ignored. Quickest when the rows come in order.
    virtual void AddValue(int i, int j, double value) = 0;

    /// y = M x
    virtual void Multiply(const double* x, double* y) const = 0;
    /// y = U x with the part above the diagonal.
    virtual void MultiplyUpper(const double* x, double* y) const = 0;
    /// Next row of L x with the part below the diagonal.
    double MultiplyNextRow(const double* x) { return lower_.MultiplyRow(cursor_++, x); }
    void ResetRowCursor() { cursor_ = 0; }

    /// The diagonal times 1 + f, where it stays so until another factor is asked for. The status is 1 when an entry is
    /// too small to be divided by.
    const double* GetScaledDiagonal(double f, int* status);
    /// The inverse of the same.
    const double* GetInverseDiagonal(double f, int* status);
    double GetDiagonalValue(int i) const { return diagonal_[i]; }
    /// Number of entries beside the diagonal.
    virtual int GetMaxRowPointer() const { return lower_.GetNbEntries(); }

protected:
    /// Entries in compressed rows.
    class Store {
    public:
        explicit Store(std::pmr::memory_resource* memory) : values_(memory), columns_(memory), rowEnd_(memory) {}

        void Resize(int n, int capacity);
        void Add(int i, int j, double value);
        int GetNbEntries() const { return static_cast<int>(values_.size()); }
        double MultiplyRow(int i, const double* x) const;
        /// y += factor · (row i)ᵀ
        void AddTransposedRow(int i, double factor, double* y) const;

    private:
        int GetRowEnd(int i) const { return i < lastRow_ ? rowEnd_[i] : GetNbEntries(); }

        std::pmr::vector<double> values_;
        std::pmr::vector<int> columns_;
        std::pmr::vector<int> rowEnd_;  // of the rows before the last one that has an entry
        int lastRow_ = 0;
    };

    explicit VEQMathGeneralSparseMatrix(VEQMemAllocator* allocator) : memory_(allocator) {}
    /// 1 / d, and whether that makes sense.
    virtual bool Invert(double d, double& inverse) const = 0;

    VEQMemoryResource memory_;
    int n_ = 0;
    std::pmr::vector<double> diagonal_{&memory_};
    Store lower_{&memory_};

private:
    std::pmr::vector<double> inverseDiagonal_{&memory_};
    double factor_ = 0.0;
    int cursor_ = 0;
};

/// Any square matrix.
class VEQMathCRSMatrix final : public VEQMathGeneralSparseMatrix {
public:
    VEQMathCRSMatrix(VEQMemAllocator& allocator, int n) : VEQMathGeneralSparseMatrix(&allocator) { Resize(n, 0); }
    /// In the memory of the process.
    VEQMathCRSMatrix() : VEQMathGeneralSparseMatrix(nullptr) {}

    const char* GetTypeName() const override { return "CRS"; }
    void Resize(int n, int capacity) override;
    void AddValue(int i, int j, double value) override;
    void Multiply(const double* x, double* y) const override;
    void MultiplyUpper(const double* x, double* y) const override;
    int GetMaxRowPointer() const override { return lower_.GetNbEntries() + upper_.GetNbEntries(); }

protected:
    bool Invert(double d, double& inverse) const override;

private:
    Store upper_{&memory_};
};

/// Symmetric matrix, filled and kept by its lower triangle; entries above the diagonal are ignored.
class VEQMathSymmetricCRSMatrix final : public VEQMathGeneralSparseMatrix {
public:
    VEQMathSymmetricCRSMatrix(VEQMemAllocator& allocator, int n) : VEQMathGeneralSparseMatrix(&allocator) {
        Resize(n, 0);
    }
    /// In the memory of the process.
    VEQMathSymmetricCRSMatrix() : VEQMathGeneralSparseMatrix(nullptr) {}

    const char* GetTypeName() const override { return "CRSSym"; }
    void AddValue(int i, int j, double value) override;
    void Multiply(const double* x, double* y) const override;
    void MultiplyUpper(const double* x, double* y) const override;

protected:
    /// A zero has the inverse zero.
    bool Invert(double d, double& inverse) const override;
};
