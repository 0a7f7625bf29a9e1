#pragma once

class VEQDynIMatrix;

/// Called by the BLAS and LAPACK routines of a host for an illegal argument, whose position `info` gives: reports the
/// routine, the calls that led there and the matrix in use, and returns. The library exports it under the standard name
/// `xerbla_`; a host that loads a BLAS library before this one keeps the handler it has.
void Xerbla(const char* routineName, const int* info, int nameLength);

/// While it lives, error reports of this thread show the matrix.
class MatrixInUse {
public:
    explicit MatrixInUse(const VEQDynIMatrix& matrix);
    ~MatrixInUse();
    MatrixInUse(const MatrixInUse&) = delete;
    MatrixInUse& operator=(const MatrixInUse&) = delete;

private:
    const VEQDynIMatrix* previous_;
};
