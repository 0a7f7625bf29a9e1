#pragma once

#include <array>
#include <cmath>

/// A number with its derivatives by N variables, which every operation takes along (W. Clifford, 1873).
template <int N>
struct DualNumber {
    double value = 0.0;
    std::array<double, N> slopes = {};

    DualNumber() = default;
    DualNumber(double constant) : value(constant) {}
    static DualNumber MakeVariable(double value, int i) {
        DualNumber variable(value);
        variable.slopes[i] = 1.0;
        return variable;
    }

    friend DualNumber operator+(const DualNumber& a, const DualNumber& b) {
        return Join(a.value + b.value, 1.0, a, 1.0, b);
    }
    friend DualNumber operator-(const DualNumber& a, const DualNumber& b) {
        return Join(a.value - b.value, 1.0, a, -1.0, b);
    }
    friend DualNumber operator*(const DualNumber& a, const DualNumber& b) {
        return Join(a.value * b.value, b.value, a, a.value, b);
    }
    friend DualNumber operator/(const DualNumber& a, const DualNumber& b) {
        const double quotient = a.value / b.value;
        return Join(quotient, 1.0 / b.value, a, -quotient / b.value, b);
    }
    friend bool operator<(const DualNumber& a, const DualNumber& b) { return a.value < b.value; }

    friend DualNumber sqrt(const DualNumber& a) {
        const double root = std::sqrt(a.value);
        return Join(root, 0.5 / root, a, 0.0, a);
    }
    friend DualNumber atan2(const DualNumber& y, const DualNumber& x) {
        const double square = x.value * x.value + y.value * y.value;
        return Join(std::atan2(y.value, x.value), x.value / square, y, -y.value / square, x);
    }

private:
    static DualNumber Join(double value, double ofA, const DualNumber& a, double ofB, const DualNumber& b) {
        DualNumber result(value);
        for (int i = 0; i < N; ++i)
            result.slopes[i] = ofA * a.slopes[i] + ofB * b.slopes[i];
        return result;
    }
};
