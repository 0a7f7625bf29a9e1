// Kernels on column-major arrays. DenseAlgebra.cpp includes this text once for each instruction set, in a namespace of
// its own that says how many doubles (`lanes`) a register holds. Padded arrays (see `Factorisation`) have their columns
// a multiple of 8 doubles apart and zeros below their last row.

typedef double Pack __attribute__((vector_size(8 * lanes), aligned(8), may_alias));

inline Pack& PackAt(double* p) {
    return *reinterpret_cast<Pack*>(p);
}
inline const Pack& PackAt(const double* p) {
    return *reinterpret_cast<const Pack*>(p);
}

double Dot(int n, const double* a, const double* b) {
    Pack sums[2] = {};
    int i = 0;
    for (; i + 2 * lanes <= n; i += 2 * lanes) {
        sums[0] += PackAt(a + i) * PackAt(b + i);
        sums[1] += PackAt(a + i + lanes) * PackAt(b + i + lanes);
    }
    sums[0] += sums[1];
    double sum = 0;
    for (int r = 0; r < lanes; ++r)
        sum += sums[0][r];
    for (; i < n; ++i)
        sum += a[i] * b[i];
    return sum;
}

/// c += s a b for one column b, its entries bRow apart.
void AddProductWithVector(double s, int m, int k, const double* a, Stride lda, const double* b, Stride bRow,
                          double* c) {
    for (int l = 0; l < k; l += 4) {
        const int count = std::min(4, k - l);
        double f[4] = {};
        const double* column[4] = {a, a, a, a};
        for (int t = 0; t < count; ++t) {
            f[t] = s * b[(l + t) * bRow];
            column[t] = a + (l + t) * lda;
        }
        if (count < 4) {  // one by one: a factor 0 would not hide an infinite entry
            for (int t = 0; t < count; ++t) {
                for (int i = 0; i < m; ++i)
                    c[i] += f[t] * column[t][i];
            }
            return;
        }
        int i = 0;
        for (; i + lanes <= m; i += lanes) {
            PackAt(c + i) += f[0] * PackAt(column[0] + i) + f[1] * PackAt(column[1] + i) +
                             (f[2] * PackAt(column[2] + i) + f[3] * PackAt(column[3] + i));
        }
        for (; i < m; ++i)
            c[i] += f[0] * column[0][i] + f[1] * column[1][i] + (f[2] * column[2][i] + f[3] * column[3][i]);
    }
}

/// c += s a b for a tile of c that stays in registers: `packs` registers high and a few columns wide.
template <int packs, int columns>
inline void AddTile(double s, int k, const double* a, Stride lda, const double* b, Stride bRow, Stride bColumn,
                    double* c, Stride ldc) {
    Pack sum[columns][packs] = {};
    for (int l = 0; l < k; ++l, a += lda, b += bRow) {
#pragma GCC unroll 4
        for (int j = 0; j < columns; ++j) {
            const double factor = b[j * bColumn];
#pragma GCC unroll 2
            for (int p = 0; p < packs; ++p)
                sum[j][p] += PackAt(a + p * lanes) * factor;
        }
    }
#pragma GCC unroll 4
    for (int j = 0; j < columns; ++j) {
#pragma GCC unroll 2
        for (int p = 0; p < packs; ++p)
            PackAt(c + j * ldc + p * lanes) += s * sum[j][p];
    }
}

template <int packs>
inline void AddStrip(double s, int n, int k, const double* a, Stride lda, const double* b, Stride bRow, Stride bColumn,
                     double* c, Stride ldc) {
    int j = 0;
    for (; j + 4 <= n; j += 4)
        AddTile<packs, 4>(s, k, a, lda, b + j * bColumn, bRow, bColumn, c + j * ldc, ldc);
    for (; j < n; ++j)
        AddTile<packs, 1>(s, k, a, lda, b + j * bColumn, bRow, bColumn, c + j * ldc, ldc);
}

/// c += s a b, where a has m rows and k columns, c has n columns and entry (l, j) of b lies at b[l bRow + j bColumn].
void AddProduct(double s, int m, int n, int k, const double* a, Stride lda, const double* b, Stride bRow,
                Stride bColumn, double* c, Stride ldc) {
    if (n == 1) {
        AddProductWithVector(s, m, k, a, lda, b, bRow, c);
        return;
    }
    constexpr int height = 2 * lanes, depth = 256, width = 128;  // such a block of b fits the second cache
    for (; n > width; n -= width, b += width * bColumn, c += width * ldc)
        AddProduct(s, m, width, k, a, lda, b, bRow, bColumn, c, ldc);
    double copy[height * depth];
    for (int first = 0; first < k; first += depth, a += depth * lda, b += depth * bRow) {
        const int count = std::min(depth, k - first);
        const bool isSpread = lda * count > 4096;  // more than half the first cache: copy the rows that are at work
        int i = 0;
        for (; i + height <= m; i += height) {
            if (isSpread) {
                for (int l = 0; l < count; ++l)
                    std::copy(a + i + l * lda, a + i + height + l * lda, copy + l * height);
            }
            AddStrip<2>(s, n, count, isSpread ? copy : a + i, isSpread ? height : lda, b, bRow, bColumn, c + i, ldc);
        }
        for (; i + lanes <= m; i += lanes)
            AddStrip<1>(s, n, count, a + i, lda, b, bRow, bColumn, c + i, ldc);
        if (i == m) continue;
        // The last rows do not fill a register: zeros do, and the sums come from a tile of their own.
        std::fill(copy, copy + count * lanes, 0.0);
        for (int l = 0; l < count; ++l)
            std::copy(a + i + l * lda, a + m + l * lda, copy + l * lanes);
        for (int j = 0; j < n; j += 4) {
            const int nbColumns = std::min(4, n - j);
            double sums[4 * lanes] = {};
            AddStrip<1>(s, nbColumns, count, copy, lanes, b + j * bColumn, bRow, bColumn, sums, lanes);
            for (int t = 0; t < nbColumns; ++t) {
                for (int r = 0; i + r < m; ++r)
                    c[i + r + (j + t) * ldc] += sums[t * lanes + r];
            }
        }
    }
}

/// Solves T x = b in place for a lower or upper triangle T of up to 8 rows. Right-hand sides lie side by side in the
/// registers, as far as they fill one.
template <bool lower, bool unit, int fixedSize>
inline void SolveBlock(int givenSize, int n, const double* t, Stride ldt, double* b, Stride ldb) {
    const int size = fixedSize ? fixedSize : givenSize;
    int j = 0;
    for (; j + lanes <= n; j += lanes, b += lanes * ldb) {
        Pack x[8] = {};
#pragma GCC unroll 8
        for (int i = 0; i < size; ++i) {
            Pack row = {};
#pragma GCC unroll 8
            for (int r = 0; r < lanes; ++r)
                row[r] = b[i + r * ldb];
            x[i] = row;
        }
#pragma GCC unroll 8
        for (int step = 0; step < size; ++step) {
            const int k = lower ? step : size - 1 - step;
            if (!unit) x[k] /= t[k + k * ldt];
#pragma GCC unroll 8
            for (int i = lower ? k + 1 : 0; i < (lower ? size : k); ++i)
                x[i] -= x[k] * t[i + k * ldt];
        }
#pragma GCC unroll 8
        for (int i = 0; i < size; ++i) {
#pragma GCC unroll 8
            for (int r = 0; r < lanes; ++r)
                b[i + r * ldb] = x[i][r];
        }
    }
    for (; j < n; ++j, b += ldb) {
        for (int step = 0; step < size; ++step) {
            const int k = lower ? step : size - 1 - step;
            if (!unit) b[k] /= t[k + k * ldt];
            for (int i = lower ? k + 1 : 0; i < (lower ? size : k); ++i)
                b[i] -= b[k] * t[i + k * ldt];
        }
    }
}

/// Solves T x = b in place for a triangle T and n columns of right-hand sides; `unit`: the diagonal counts as ones.
template <bool lower, bool unit>
void SolveTriangle(int size, int n, const double* t, Stride ldt, double* b, Stride ldb) {
    if (size < 8) {
        SolveBlock<lower, unit, 0>(size, n, t, ldt, b, ldb);
    } else if (size == 8) {
        SolveBlock<lower, unit, 8>(size, n, t, ldt, b, ldb);
    } else {
        const int half = (size / 2 + 7) / 8 * 8, rest = size - half;
        const double* corner = t + half + half * ldt;
        if (lower) {
            SolveTriangle<lower, unit>(half, n, t, ldt, b, ldb);
            AddProduct(-1.0, rest, n, half, t + half, ldt, b, 1, ldb, b + half, ldb);
            SolveTriangle<lower, unit>(rest, n, corner, ldt, b + half, ldb);
        } else {
            SolveTriangle<lower, unit>(rest, n, corner, ldt, b + half, ldb);
            AddProduct(-1.0, half, n, rest, t + half * ldt, ldt, b + half, 1, ldb, b, ldb);
            SolveTriangle<lower, unit>(half, n, t, ldt, b, ldb);
        }
    }
}

/// Passes over a NaN.
double LargestMagnitude(int n, const double* a) {
    Pack largest = {};
    int i = 0;
    for (; i + lanes <= n; i += lanes) {
        const Pack value = PackAt(a + i), magnitude = value < 0 ? -value : value;
        largest = magnitude > largest ? magnitude : largest;
    }
    double result = 0;
    for (int r = 0; r < lanes; ++r)
        result = std::max(result, largest[r]);
    for (; i < n; ++i)
        result = std::max(result, std::abs(a[i]));
    return result;
}

/// Row of the largest magnitude from row `first` on.
int FindPivot(int first, int rows, const double* column) {
    const double largest = LargestMagnitude(rows - first, column + first);
    for (int i = first; i < rows; ++i) {
        if (std::abs(column[i]) == largest) return i;
    }
    return first;
}

/// Scales column k below its diagonal and takes its multiples off the columns after it, up to `last`: one step of an
/// elimination on up to 8 columns.
inline void EliminateColumn(int rows, int k, int last, double scale, const double* factors, double* a, Stride lda) {
    double* column = a + k * lda;
    const int head = k / lanes * lanes;  // the register with row k also holds rows that are done
    Pack l = {};
    for (int r = k - head + 1; r < lanes; ++r)
        l[r] = column[head + r] *= scale;
    for (int j = k + 1; j < last; ++j)
        PackAt(a + head + j * lda) -= l * factors[j - k - 1];
    for (int i = head + lanes; i < rows; i += lanes) {
        l = PackAt(column + i) *= scale;
        for (int j = k + 1; j < last; ++j)
            PackAt(a + i + j * lda) -= l * factors[j - k - 1];
    }
}

/// LU factorisation with partial pivoting of the columns from `first` to `last` of a padded array, on the rows from
/// `first` on. Halves the columns until few are left, so that nearly all work is products. Gives the number of columns
/// that found a pivot.
int FactorizeLU(int rows, int first, int last, double* a, Stride lda, int* pivots) {
    if (last - first > 8) {
        const int middle = first + ((last - first) / 2 + 7) / 8 * 8, width = middle - first;
        int done = FactorizeLU(rows, first, middle, a, lda, pivots);
        if (done < middle) return done;
        double* right = a + middle * lda;
        ExchangeRows(first, middle, pivots, last - middle, right, lda);
        SolveTriangle<true, true>(width, last - middle, a + first + first * lda, lda, right + first, lda);
        AddProduct(-1.0, Padded(rows) - middle, last - middle, width, a + middle + first * lda, lda, right + first, 1,
                   lda, right + middle, lda);
        done = FactorizeLU(rows, middle, last, a, lda, pivots);
        ExchangeRows(middle, done, pivots, width, a + first * lda, lda);
        return done;
    }
    for (int k = first; k < last; ++k) {
        const int pivot = FindPivot(k, rows, a + k * lda);
        const double magnitude = std::abs(a[pivot + k * lda]);
        if (!(magnitude >= smallestNormal && magnitude < infinity)) return k;
        pivots[k] = pivot + 1;
        ExchangeRows(k, k + 1, pivots, last - first, a + first * lda, lda);
        double factors[8];
        for (int j = k + 1; j < last; ++j)
            factors[j - k - 1] = a[k + j * lda];
        EliminateColumn(rows, k, last, 1.0 / a[k + k * lda], factors, a, lda);
    }
    return last;
}

/// Cholesky factorisation L Lᵀ in the same manner; reads and writes the lower triangle and leaves the upper one
/// undefined.
int FactorizeCholesky(int rows, int first, int last, double* a, Stride lda) {
    if (last - first > 8) {
        const int middle = first + ((last - first) / 2 + 7) / 8 * 8;
        const int done = FactorizeCholesky(rows, first, middle, a, lda);
        if (done < middle) return done;
        const int strip = std::max(16, Padded((last - middle) / 8));  // strips stay near the triangle
        for (int j = middle; j < last; j += strip) {
            AddProduct(-1.0, Padded(rows) - j, std::min(strip, last - j), middle - first, a + j + first * lda, lda,
                       a + j + first * lda, lda, 1, a + j + j * lda, lda);
        }
        return FactorizeCholesky(rows, middle, last, a, lda);
    }
    for (int k = first; k < last; ++k) {
        double* column = a + k * lda;
        if (!(column[k] >= smallestNormal && column[k] < infinity)) return k;
        column[k] = std::sqrt(column[k]);
        const double scale = 1.0 / column[k];
        double factors[8];
        for (int j = k + 1; j < last; ++j)
            factors[j - k - 1] = column[j] * scale;
        EliminateColumn(rows, k, last, scale, factors, a, lda);
    }
    return last;
}

/// L D Lᵀ factorisation of a symmetric matrix, given by its lower triangle, with the pivoting of Bunch and Kaufman: D
/// has blocks of one or two rows. A block of two that begins in row k has its third number in offDiagonal[k], which is
/// 0 elsewhere. Works through the columns in panels and takes the product of a panel off the rest at once. `panel` has
/// room for symmetricPanel + 1 columns. Gives the number of columns that found a pivot.
int FactorizeSymmetric(int rows, double* a, Stride lda, int* pivots, double* offDiagonal, double* panel) {
    constexpr double alpha = 0.6403882032022076;  // (1 + √17) / 8 bounds the growth of the entries
    for (int first = 0, k = 0; first < rows; first = k) {
        // Column j of the panel is column first + j of L D. `column` is the next one, or a rival of it.
        const auto loadColumn = [&](int j, double* column) {
            for (int i = k; i < j; ++i)
                column[i] = a[j + i * lda];
            std::copy(a + j + j * lda, a + rows + j * lda, column + j);
            AddProductWithVector(-1.0, rows - k, k - first, a + k + first * lda, lda, panel + j, lda, column + k);
        };
        for (const int last = std::min(first + symmetricPanel, rows); k < last;) {
            double *column = panel + (k - first) * lda, *next = column + lda;
            loadColumn(k, column);
            const int rival = k + 1 < rows ? FindPivot(k + 1, rows, column) : k;
            const double diagonal = std::abs(column[k]), largest = std::abs(column[rival]);
            if (!(std::max(diagonal, largest) >= smallestNormal && largest < infinity && diagonal < infinity)) return k;
            int pivot = k, size = 1;
            if (diagonal < alpha * largest) {
                loadColumn(rival, next);
                const double largestOfRival = std::max(LargestMagnitude(rival - k, next + k),
                                                       LargestMagnitude(rows - rival - 1, next + rival + 1));
                if (diagonal * largestOfRival < alpha * largest * largest) {
                    pivot = rival;
                    if (std::abs(next[rival]) >= alpha * largestOfRival)
                        std::copy(next + k, next + rows, column + k);
                    else
                        size = 2;
                }
            }

            const int target = k + size - 1;
            if (pivot != target) {
                // Of the columns ahead only the pivot's is still needed; it takes the target's entries.
                a[pivot + pivot * lda] = a[target + target * lda];
                for (int i = target + 1; i < pivot; ++i)
                    a[pivot + i * lda] = a[i + target * lda];
                std::copy(a + pivot + 1 + target * lda, a + rows + target * lda, a + pivot + 1 + pivot * lda);
                for (int j = 0; j < k; ++j)
                    std::swap(a[target + j * lda], a[pivot + j * lda]);
                for (int j = 0; j <= target - first; ++j)
                    std::swap(panel[target + j * lda], panel[pivot + j * lda]);
            }
            pivots[target] = pivot + 1;
            double* l = a + k * lda;
            l[k] = column[k];
            if (size == 1) {
                const double inverse = 1.0 / column[k];
                for (int i = k + 1; i < rows; ++i)
                    l[i] = column[i] * inverse;
            } else {
                const double e = offDiagonal[k] = column[k + 1], d22 = next[k + 1] / e, d11 = column[k] / e;
                const double scale = 1.0 / ((d22 * d11 - 1.0) * e);
                l[k + 1] = 0.0;
                l[k + 1 + lda] = next[k + 1];
                for (int i = k + 2; i < rows; ++i) {
                    l[i] = scale * (d22 * column[i] - next[i]);
                    l[i + lda] = scale * (d11 * next[i] - column[i]);
                }
            }
            k += size;
        }
        const int strip = std::max(16, Padded((rows - k) / 8));  // strips stay near the triangle
        for (int j = k; j < rows; j += strip) {
            AddProduct(-1.0, rows - j, std::min(strip, rows - j), k - first, a + j + first * lda, lda, panel + j, lda,
                       1, a + j + j * lda, lda);
        }
    }
    return rows;
}
