/*
 * Vector and matrix arithmetic on four lanes at once, three for the components and one for
 * padding. Inner loops widen their operands, calculate, and go back to the ordinary types with
 * Narrow. The padding lane must stay zero, because Dot sums over the four lanes; sums, differences
 * and products with finite factors keep it so. A matrix is held as three wide columns, so its
 * products are sums of scaled columns.
 */
#pragma once

#include "Numerics/Four.h"
#include "Support/VEQTYV3x3Matrix.h"

/// A vector whose components the processor handles together, for inner loops (`DoFast`).
struct alignas(sizeof(Four)) WideVector {
    Four values{};  // the last one is zero

    WideVector() = default;
    // Takes the lanes as they are, so the caller must see to it that the last one is zero.
    [[gnu::always_inline]] explicit WideVector(const Four& components) : values(components) {}
    // The lane left out here is set to zero by the initialization.
    [[gnu::always_inline]] explicit WideVector(const VEQTYV3Vector& v) : values{v.x, v.y, v.z} {}
    [[gnu::always_inline]] VEQTYV3Vector Narrow() const { return {values[0], values[1], values[2]}; }
    [[gnu::always_inline]] double operator[](int i) const { return values[i]; }

    [[gnu::always_inline]] WideVector& operator+=(const WideVector& b) {
        values += b.values;
        return *this;
    }
    [[gnu::always_inline]] friend WideVector operator+(const WideVector& a, const WideVector& b) {
        return WideVector(a.values + b.values);
    }
    [[gnu::always_inline]] friend WideVector operator-(const WideVector& a, const WideVector& b) {
        return WideVector(a.values - b.values);
    }
    [[gnu::always_inline]] friend WideVector operator*(double factor, const WideVector& v) {
        return WideVector(factor * v.values);
    }
    [[gnu::always_inline]] friend double Dot(const WideVector& a, const WideVector& b) {
        // The zero in the last lane adds nothing to the sum.
        return Sum(a.values * b.values);
    }
    [[gnu::always_inline]] friend WideVector Cross(const WideVector& a, const WideVector& b) {
        // The difference holds the cross product in the order (z, x, y), and the last rotation
        // puts it right; this way three shuffles are enough. For (1, 0, 0) and (0, 1, 0) the
        // difference is (1, 0, 0), which rotates to (0, 0, 1).
        return (WideVector(a.values * b.Rotate().values) - WideVector(a.Rotate().values * b.values)).Rotate();
    }

private:
    /// (y, z, x)
    [[gnu::always_inline]] WideVector Rotate() const {
        // Index 3 stays in its place, which keeps the zero in the last lane.
        return WideVector(__builtin_shufflevector(values, values, 1, 2, 0, 3));
    }
};

/// The same for the columns of a matrix.
struct WideMatrix {
    WideVector columns[3];

    WideMatrix() = default;
    explicit WideMatrix(const VEQTYV3x3Matrix& matrix)
        : columns{WideVector(matrix.GetColumn(0)), WideVector(matrix.GetColumn(1)), WideVector(matrix.GetColumn(2))} {}
    [[gnu::always_inline]] VEQTYV3x3Matrix Narrow() const {
        return VEQTYV3x3Matrix::FromColumns(columns[0].Narrow(), columns[1].Narrow(), columns[2].Narrow());
    }

    [[gnu::always_inline]] friend WideVector operator*(const WideMatrix& m, const WideVector& v) {
        // Adds the columns weighted by the components of v, so no row has to be gathered.
        return v[0] * m.columns[0] + v[1] * m.columns[1] + v[2] * m.columns[2];
    }
    [[gnu::always_inline]] friend WideMatrix operator*(const WideMatrix& a, const WideMatrix& b) {
        WideMatrix product;
        for (int i = 0; i < 3; ++i)
            product.columns[i] = a * b.columns[i];
        return product;
    }
    /// Times the transpose of another one.
    [[gnu::always_inline]] WideMatrix MultiplyTransposed(const WideMatrix& other) const {
        WideMatrix product;
        for (int i = 0; i < 3; ++i) {
            // Column i of the transpose is row i of `other`, so its three entries weight the
            // columns of this matrix; no transposed copy is made.
            product.columns[i] =
                other.columns[0][i] * columns[0] + other.columns[1][i] * columns[1] + other.columns[2][i] * columns[2];
        }
        return product;
    }
};
