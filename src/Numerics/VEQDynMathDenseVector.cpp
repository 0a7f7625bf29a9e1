#include "Numerics/VEQDynMathDenseVector.h"

#include "Support/Numbers.h"
#include "Support/PrintOut.h"
#include "Support/VEQTYVStream.h"

void VEQDynMathDenseVector::Init(int n) {
    if (n < 0) {
        PrintOut("Invalid vector size %d.\n", n);
        return;
    }
    values_.assign(n, 0.0);
}

VEQDynMathDenseVector& VEQDynMathDenseVector::operator+=(const VEQDynMathDenseVector& b) {
    for (int i = 0; i < GetSize(); ++i)
        (*this)[i] += b[i];
    return *this;
}

VEQDynMathDenseVector& VEQDynMathDenseVector::operator-=(const VEQDynMathDenseVector& b) {
    for (int i = 0; i < GetSize(); ++i)
        (*this)[i] -= b[i];
    return *this;
}

VEQDynMathDenseVector& VEQDynMathDenseVector::operator*=(double s) {
    for (double& value : values_)
        value *= s;
    return *this;
}

void VEQDynMathDenseVector::WriteVector(const char* name, std::FILE* file) const {
    if (!file) return;
    std::fprintf(file, "%s := Vector(%d,[", name, GetSize());
    for (int i = 0; i < GetSize(); ++i)
        std::fprintf(file, i ? ",%g" : "%g", (*this)[i]);
    std::fputs("]);\n", file);
}

VEQDynMathDenseVector operator+(VEQDynMathDenseVector a, const VEQDynMathDenseVector& b) {
    return a += b;
}

VEQDynMathDenseVector operator-(VEQDynMathDenseVector a, const VEQDynMathDenseVector& b) {
    return a -= b;
}

VEQDynMathDenseVector operator-(VEQDynMathDenseVector a) {
    return a *= -1.0;
}

int Compare(const VEQDynMathDenseVector& a, const VEQDynMathDenseVector& b) {
    if (a.GetSize() != b.GetSize()) return a.GetSize() < b.GetSize() ? -1 : 1;
    return CompareNumbers(a.GetBuffer(), b.GetBuffer(), a.GetSize());
}

VEQTYVStream& operator<<(VEQTYVStream& stream, const VEQDynMathDenseVector& v) {
    stream << '[';
    for (int i = 0; i < v.GetSize(); ++i)
        stream << (i ? "," : "") << v[i];
    return stream << ']';
}
