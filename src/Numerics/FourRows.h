#pragma once

#include <algorithm>
#include <cstddef>
#include <vector>

#include "Numerics/Four.h"

// Vectors and rows of matrices that stand in fours; the last one is filled up with zeros.

/// Where the processor reads four numbers at once, they begin at a multiple of their size.
constexpr std::size_t alignmentOfFour = sizeof(Four);

class Fours {
public:
    void Clear() { cells_.clear(); }
    /// New ones are zero.
    void Resize(std::size_t size) { cells_.resize(size); }
    void SetZero(std::size_t size) { cells_.assign(size, {}); }
    std::size_t GetSize() const { return cells_.size(); }

    Four& operator[](std::size_t i) { return cells_[i].values; }
    const Four& operator[](std::size_t i) const { return cells_[i].values; }

private:
    struct alignas(alignmentOfFour) Cell {
        Four values{};
    };
    std::vector<Cell> cells_;
};

inline double* ToNumbers(Four* fours) {
    return reinterpret_cast<double*>(fours);
}
inline const double* ToNumbers(const Four* fours) {
    return reinterpret_cast<const double*>(fours);
}

/// Writes numbers that are computed one by one. The processor has to wait for fours that have been stored in parts.
template <class Get>
[[gnu::always_inline]] inline void WriteFours(int nbFours, Four* to, const Get& get) {
    for (int i = 0; i < nbFours; ++i)
        to[i] = Four{get(4 * i), get(4 * i + 1), get(4 * i + 2), get(4 * i + 3)};
}

/// Four numbers wherever they stand.
using AnyFour = double __attribute__((vector_size(sizeof(Four)), aligned(alignof(double)), may_alias));

/// Reads six numbers as fours.
[[gnu::always_inline]] inline void ReadSix(const double* numbers, Four* to) {
    to[0] = *reinterpret_cast<const AnyFour*>(numbers);
    to[1] = __builtin_shufflevector(Four(*reinterpret_cast<const AnyFour*>(numbers + 2)), Four{}, 2, 3, 4, 5);
}

[[gnu::always_inline]] inline double Multiply(int nbFours, const Four* a, const Four* b) {
    Four sum = a[0] * b[0];
    for (int i = 1; i < nbFours; ++i)
        sum += a[i] * b[i];
    return Sum(sum);
}

/// The same of each row of a matrix. Its products are added up four at a time.
[[gnu::always_inline]] inline void MultiplyRows(int nbRows, int nbFours, const Four* rows, const Four* b, Four* to) {
    for (int first = 0; first < nbRows; first += 4) {
        Four parts[4] = {};
        for (int k = 0; k < 4 && first + k < nbRows; ++k) {
            const Four* a = rows + nbFours * (first + k);
            parts[k] = a[0] * b[0];
            for (int i = 1; i < nbFours; ++i)
                parts[k] += a[i] * b[i];
        }
        const Four pairs = __builtin_shufflevector(parts[0], parts[1], 0, 4, 2, 6) +
                           __builtin_shufflevector(parts[0], parts[1], 1, 5, 3, 7),
                   others = __builtin_shufflevector(parts[2], parts[3], 0, 4, 2, 6) +
                            __builtin_shufflevector(parts[2], parts[3], 1, 5, 3, 7);
        to[first / 4] =
            __builtin_shufflevector(pairs, others, 0, 1, 4, 5) + __builtin_shufflevector(pairs, others, 2, 3, 6, 7);
    }
}

[[gnu::always_inline]] inline void AddMultiple(int nbFours, double factor, const Four* a, Four* to) {
    for (int i = 0; i < nbFours; ++i)
        to[i] += factor * a[i];
}

/// Adds each row of a matrix as often as its factor says. Two sums side by side take half the time.
[[gnu::always_inline]] inline void AddRows(int nbRows, int nbFours, const double* factors, const Four* rows, Four* to) {
    for (int i = 0; i < nbFours; ++i) {
        Four sum = to[i], other{};
        for (int c = 0; c + 1 < nbRows; c += 2) {
            sum += factors[c] * rows[nbFours * c + i];
            other += factors[c + 1] * rows[nbFours * (c + 1) + i];
        }
        if (nbRows % 2 != 0) sum += factors[nbRows - 1] * rows[nbFours * (nbRows - 1) + i];
        to[i] = sum + other;
    }
}

/// For inner loops: does work that is built twice, for every processor and for those that add four doubles at once.
/// Both do the same operations in the same order.
template <class Work>
[[gnu::target("avx2"), gnu::flatten]] void DoWide(const Work& work) {
    work();
}
template <class Work>
void DoFast(const Work& work) {
    __builtin_cpu_supports("avx2") ? DoWide(work) : work();
}
