#include "Model/Flexible/VEQDynKAVStruct.h"

#include <cstdio>
#include <string>

#include "Numerics/ModalAlgebra.h"
#include "Numerics/VEQDynMatrixWrapTYVMatrix.h"

namespace {

VEQTYV3x3Matrix GetOwnInertia(const VEQTYVMatrix& lumped, int point) {
    const double xx = lumped(3, point), xy = lumped(4, point), yy = lumped(5, point), xz = lumped(6, point),
                 yz = lumped(7, point), zz = lumped(8, point);
    return {xx, xy, xz, xy, yy, yz, xz, yz, zz};
}

VEQTYV3x3Matrix CrossWithAxis(int axis) {
    VEQTYV3Vector direction;
    direction[axis] = 1.0;
    return VEQTYV3x3Matrix::CrossProduct(direction);
}

/// Axes of the integrals 3 to 8.
constexpr int pairs[6][2] = {{0, 0}, {1, 1}, {2, 2}, {0, 1}, {1, 2}, {2, 0}};

VEQTYV3x3Matrix ComputeMassTerm(int number, double mass) {
    if (number < 3) return mass * CrossWithAxis(number);
    const auto& [a, b] = pairs[number - 3];
    return mass * CrossWithAxis(a) * CrossWithAxis(b);
}

VEQTYV3x3Matrix ComputeInertiaTerm(int number, const VEQTYV3x3Matrix& inertia) {
    if (number < 3) {
        VEQTYV3Vector v = -inertia.GetColumn(number);
        v[number] += inertia(0, 0) + inertia(1, 1) + inertia(2, 2);
        return 0.5 * VEQTYV3x3Matrix::CrossProduct(v);
    }
    // The first one differs from the others on purpose: that is how such data are defined.
    if (number == 3)
        return 0.5 * VEQTYV3x3Matrix(0, 0, 0, 0, -inertia(2, 2), inertia(1, 2), 0, -inertia(1, 2), -inertia(1, 1));
    const auto& [a, b] = pairs[number - 3];
    return CrossWithAxis(a) * inertia * CrossWithAxis(b);
}

}  // namespace

void VEQDynKAVStruct::ComputeMassInertia(const VEQTYVMatrix& positions, const VEQTYVMatrix& lumped) {
    VEQTYV3x3Matrix sum(0.0);
    VEQTYV3Vector moment;
    mass = 0.0;
    for (int p = 0; p < lumped.GetNbColumns(); ++p) {
        const double m = lumped(0, p);
        const VEQTYV3Vector r(positions(p, 0), positions(p, 1), positions(p, 2));
        const double square = r.SquareNorm();
        mass += m;
        moment += m * r;
        sum += GetOwnInertia(lumped, p) +
               m * (VEQTYV3x3Matrix::Diagonal(square, square, square) - VEQTYV3x3Matrix::OuterProduct(r, r));
    }
    if (mass != 0.0) moment /= mass;
    inertia = VEQTYVMatrix(sum);
    centerOfMass = VEQTYVMatrix(3, 1, &moment.x);
}

bool VEQDynKAVStruct::ComputeSIDBaseFromLumped(const VEQTYVMatrix& interpolation, const VEQTYVMatrix& lumped) {
    const int nbPoints = interpolation.GetNbRows() / 3, nbDofs = interpolation.GetNbColumns();
    const VEQTYVMatrix transposed = interpolation.Transpose();
    const auto integrate = [&](const auto& getTerm) {
        VEQTYVMatrix terms(interpolation.GetNbRows(), nbDofs);
        bool isZero = true;
        for (int p = 0; p < nbPoints; ++p) {
            const VEQTYV3x3Matrix term = getTerm(p);
            for (int i = 0; i < 3; ++i) {
                for (int j = 0; j < 3; ++j) {
                    if (term(i, j) == 0.0) continue;
                    isZero = false;
                    for (int k = 0; k < nbDofs; ++k)
                        terms(3 * p + i, k) += term(i, j) * interpolation(3 * p + j, k);
                }
            }
        }
        return isZero ? VEQTYVMatrix(nbDofs, nbDofs) : transposed * terms;
    };
    for (int i = 0; i < 9; ++i) {
        AssignWithChangeReport(st[i], integrate([&](int p) { return ComputeMassTerm(i, lumped(0, p)); }),
                               ("ST" + std::to_string(i + 1)).c_str());
    }
    for (int i = 0; i < 9; ++i) {
        AssignWithChangeReport(rt[i], integrate([&](int p) { return ComputeInertiaTerm(i, GetOwnInertia(lumped, p)); }),
                               ("RT" + std::to_string(i + 1)).c_str());
    }
    return true;
}

void AssignWithChangeReport(VEQTYVMatrix& target, const VEQTYVMatrix& value, const char* name) {
    const bool isSameSize = target.GetNbRows() == value.GetNbRows() && target.GetNbColumns() == value.GetNbColumns();
    if (isSameSize && !IsZeroMatrix(target - value, 1e-10)) {
        const auto write = [](const VEQTYVMatrix& matrix, const char* label) {
            VEQDynMatrixWrapTYVMatrix text;
            text.SetMatrix(matrix);
            text.WriteMatrix(label, stdout);
        };
        write(target, name);
        write(value, "newMatrix");
        write(target - value, "delta");
    }
    target = value;
}
