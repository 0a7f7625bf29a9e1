/*
 * Prints a report when a linear algebra routine rejects an argument. Code about to call such a
 * routine puts a MatrixInUse on the stack, which notes the matrix for its thread, and Xerbla
 * prints that matrix after the routine name and the call stack.
 */
#include "Numerics/Xerbla.h"

#include <cstdio>

#include "Frame/VEQDynDbgStackTrace.h"
#include "Numerics/VEQDynIMatrix.h"
#include "Support/PrintOut.h"

namespace {

thread_local const VEQDynIMatrix* gMatrixInUse = nullptr;

}  // namespace

// Remembers the matrix noted before, so scopes can nest; they must end in reverse order. The
// matrix must outlive the scope.
MatrixInUse::MatrixInUse(const VEQDynIMatrix& matrix) : previous_(gMatrixInUse) {
    gMatrixInUse = &matrix;
}

MatrixInUse::~MatrixInUse() {
    gMatrixInUse = previous_;
}

void Xerbla(const char* routineName, const int* info, int nameLength) {
    PrintOut("XERBLA_MSG_START\n");
    // Fortran passes the name without an end mark.
    PrintOut("\nTYVDyn xerbla is called :%.*s:%d\n", nameLength, routineName, *info);
    if (const auto tracer = createStackTracer()) {
        tracer->Capture(1, 100);
        tracer->Print(stdout);
    }
    // Brings out what is known so far before the matrix is read.
    std::fflush(nullptr);
    // Limits the rows only; a wide matrix is printed in full.
    if (gMatrixInUse && gMatrixInUse->GetNbRows() < 500) {
        const int rows = gMatrixInUse->GetNbRows(), columns = gMatrixInUse->GetNbColumns();
        PrintOut("Calling Matrix %dx%d:\n", rows, columns);
        for (int i = 0; i < rows; ++i) {
            for (int j = 0; j < columns; ++j)
                PrintOut("%g ", gMatrixInUse->GetValue(i, j));
            PrintOut("\n");
        }
    }
    PrintOut("XERBLA_MSG_END\n");
    std::fflush(nullptr);
}

extern "C" void xerbla_(const char* routineName, const int* info, int nameLength) {
    Xerbla(routineName, info, nameLength);
}
