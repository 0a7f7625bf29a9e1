#include <TYVDynamics/TYVDynRealMatrix.h>

#include <climits>

#include "Frame/PublishObject.h"
#include "Numerics/VEQDynRealMatrix.h"

namespace {

bool Contains(const VEQDynMathDenseMatrix& matrix, int i, int j) {
    return i >= 0 && i < matrix.GetNbRows() && j >= 0 && j < matrix.GetNbColumns();
}

}  // namespace

TYVDynRealMatrix::TYVDynRealMatrix(VEQDynRealMatrix& implementation, TYVDynFactory& factory)
    : TYVDynObject(factory, implementation) {}

void TYVDynRealMatrix::SetValue(int i, int j, double value) {
    VEQDynMathDenseMatrix& matrix = GetTYVDynRealMatrixImpl()->GetMatrix();
    if (!Contains(matrix, i, j) || matrix.GetValue(i, j) == value) return;
    matrix(i, j) = value;
    GetTYVDynRealMatrixImpl()->SetChanged();
}

double TYVDynRealMatrix::GetValue(int i, int j) const {
    const VEQDynMathDenseMatrix& matrix = GetTYVDynRealMatrixImpl()->GetMatrix();
    return Contains(matrix, i, j) ? matrix.GetValue(i, j) : 0.0;
}

int TYVDynRealMatrix::GetNbRows() const {
    return GetTYVDynRealMatrixImpl()->GetMatrix().GetNbRows();
}

int TYVDynRealMatrix::GetNbColumns() const {
    return GetTYVDynRealMatrixImpl()->GetMatrix().GetNbColumns();
}

VEQDynRealMatrix* TYVDynRealMatrix::GetTYVDynRealMatrixImpl() const {
    return static_cast<VEQDynRealMatrix*>(GetImplementation());
}

TYVDynRealMatrix* TYVDynFactory::CreateRealMatrix(int rows, int columns, const double* values) {
    const bool isCountable = rows >= 0 && columns >= 0 && (columns == 0 || rows <= INT_MAX / columns);
    if (!isCountable) return nullptr;
    TYVDynRealMatrix* matrix = Create<TYVDynRealMatrix>(allocator_, rows, columns);
    if (!matrix || !values) return matrix;
    for (int i = 0; i < matrix->GetNbRows(); ++i) {
        for (int j = 0; j < matrix->GetNbColumns(); ++j)
            matrix->SetValue(i, j, *values++);
    }
    return matrix;
}
