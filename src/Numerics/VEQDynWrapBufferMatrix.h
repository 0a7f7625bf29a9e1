/*
 * Lets code that works on the matrix interface read and write a plain array in place. The array is
 * neither copied nor freed here, so it must outlive this object, and indices are not checked.
 */
#pragma once

#include <algorithm>
#include <cstddef>

#include "Numerics/VEQDynIMatrix.h"

/// Matrix whose values, row by row, are the caller's.
class VEQDynWrapBufferMatrix final : public VEQDynIMatrix {
public:
    // Columns come before rows here.
    VEQDynWrapBufferMatrix(double* data, int columns, int rows) : data_(data), columns_(columns), rows_(rows) {}

    int GetNbRows() const override { return rows_; }
    int GetNbColumns() const override { return columns_; }
    double GetValue(int i, int j) const override { return data_[Index(i, j)]; }
    void AddValue(int i, int j, double value, CheckOption option) override {
        double& entry = data_[Index(i, j)];
        entry = option == Add ? entry + value : value;
    }
    void SetZero() override { std::fill(data_, data_ + Index(rows_, 0), 0.0); }

private:
    // With 3 columns, entry (1, 2) lies at 1 * 3 + 2 = 5.
    std::ptrdiff_t Index(int i, int j) const { return static_cast<std::ptrdiff_t>(i) * columns_ + j; }

    double* data_;
    int columns_;
    int rows_;
};
