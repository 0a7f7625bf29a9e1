#include "Numerics/VEQDynIMatrix.h"

void VEQDynIMatrix::SetZero() {
    const int rows = GetNbRows(), columns = GetNbColumns();
    for (int i = 0; i < rows; ++i) {
        for (int j = 0; j < columns; ++j)
            SetValue(i, j, 0.0);
    }
}

void VEQDynIMatrix::WriteMatrix(const char* name, std::FILE* file) const {
    if (!file) return;
    const int rows = GetNbRows(), columns = GetNbColumns();
    std::fprintf(file, "%s := Matrix(%d,%d,[\n", name, rows, columns);
    for (int i = 0; i < rows; ++i) {
        for (int j = 0; j < columns; ++j)
            std::fprintf(file, "%g,", GetValue(i, j));
        std::fputc('\n', file);
    }
    std::fputs("]);\n", file);
}
