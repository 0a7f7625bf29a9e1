#pragma once

#include <cstdio>
#include <vector>

class VEQTYVStream;

/// Dense vector of doubles. The operators expect vectors of one size and do not check it.
class VEQDynMathDenseVector {
public:
    VEQDynMathDenseVector() = default;
    /// n zeros.
    explicit VEQDynMathDenseVector(int n) { Init(n); }

    /// n zeros. A negative size is refused and changes nothing.
    void Init(int n);
    int GetSize() const { return values_.size(); }
    double& operator[](int i) { return values_[i]; }
    const double& operator[](int i) const { return values_[i]; }
    double* GetBuffer() { return values_.data(); }
    const double* GetBuffer() const { return values_.data(); }

    VEQDynMathDenseVector& operator+=(const VEQDynMathDenseVector& b);
    VEQDynMathDenseVector& operator-=(const VEQDynMathDenseVector& b);
    VEQDynMathDenseVector& operator*=(double s);

    /// Writes the vector as a Maple assignment to the name; nothing when the file is null.
    void WriteVector(const char* name, std::FILE* file) const;

    /// Exact; a NaN equals nothing.
    friend bool operator==(const VEQDynMathDenseVector&, const VEQDynMathDenseVector&) = default;

private:
    std::vector<double> values_;
};

VEQDynMathDenseVector operator+(VEQDynMathDenseVector a, const VEQDynMathDenseVector& b);
VEQDynMathDenseVector operator-(VEQDynMathDenseVector a, const VEQDynMathDenseVector& b);
VEQDynMathDenseVector operator-(VEQDynMathDenseVector a);

/// Total order: shorter vectors first, then the entries as in `CompareNumbers`.
int Compare(const VEQDynMathDenseVector& a, const VEQDynMathDenseVector& b);
inline bool operator<(const VEQDynMathDenseVector& a, const VEQDynMathDenseVector& b) {
    return Compare(a, b) < 0;
}

VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynMathDenseVector& v);
