#pragma once

#include "Numerics/Four.h"

// Turns rows of three numbers into columns of four, and back again.

/// The first three numbers of four rows, column by column.
[[gnu::always_inline]] inline void ToColumns(const Four& a, const Four& b, const Four& c, const Four& d,
                                             Four (&columns)[3]) {
    const Four ab = __builtin_shufflevector(a, b, 0, 4, 2, 6), cd = __builtin_shufflevector(c, d, 0, 4, 2, 6);
    columns[0] = __builtin_shufflevector(ab, cd, 0, 1, 4, 5);
    columns[1] = __builtin_shufflevector(__builtin_shufflevector(a, b, 1, 5, 3, 7),
                                         __builtin_shufflevector(c, d, 1, 5, 3, 7), 0, 1, 4, 5);
    columns[2] = __builtin_shufflevector(ab, cd, 2, 3, 6, 7);
}

/// The last number of each row is 0.
[[gnu::always_inline]] inline void ToRows(const Four (&columns)[3], Four (&rows)[4]) {
    const Four &x = columns[0], &y = columns[1], &z = columns[2], none{};
    const Four even = __builtin_shufflevector(x, y, 0, 4, 2, 6), odd = __builtin_shufflevector(x, y, 1, 5, 3, 7);
    const Four evenZ = __builtin_shufflevector(z, none, 0, 4, 2, 6),
               oddZ = __builtin_shufflevector(z, none, 1, 5, 3, 7);
    rows[0] = __builtin_shufflevector(even, evenZ, 0, 1, 4, 5);
    rows[1] = __builtin_shufflevector(odd, oddZ, 0, 1, 4, 5);
    rows[2] = __builtin_shufflevector(even, evenZ, 2, 3, 6, 7);
    rows[3] = __builtin_shufflevector(odd, oddZ, 2, 3, 6, 7);
}
