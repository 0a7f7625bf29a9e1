#include "Driver/MobilityTrace.h"

#include <algorithm>

#include "Driver/RelativeMobility.h"
#include "Model/VEQDynPhysical.h"
#include "Numerics/VEQDynMathMatrixHelper.h"
#include "Solvers/JointCoordinates/VEQDynRRTree.h"
#include "Support/PrintOut.h"

namespace {

void Print(const char* title, const VEQTYVMatrix& matrix) {
    PrintOut("%s", title);
    for (int row = 0; row < matrix.GetNbRows(); ++row) {
        for (int column = 0; column < matrix.GetNbColumns(); ++column)
            PrintOut("%g ", matrix(row, column));
        PrintOut("\n");
    }
}

/// How B moves relative to A, at a point, with each degree of freedom of a tree.
VEQTYVMatrix MeasureTreeTwists(VEQDynRRTree& tree, const VEQDynPhysical& a, const VEQDynPhysical& b,
                               const VEQTYV3Point& point) {
    VEQTYVMatrix twists(6, tree.GetEquations().GetNbVelocities());
    for (int row = 0; row < 6; ++row)
        std::ranges::copy(PushApart(tree, a, b, point, row), &twists(row, 0));
    return twists;
}

VEQTYVMatrix GetLoopEquations(const VEQDynRRTree& tree) {
    const std::vector<TreeEquations::Row>& rows = tree.GetEquations().GetRows();
    VEQTYVMatrix equations(rows.size(), tree.GetEquations().GetNbVelocities());
    for (std::size_t i = 0; i < rows.size(); ++i) {
        for (const auto& [dof, derivative] : rows[i].jacobian)
            equations(i, dof) = derivative->GetCurrentResult();
    }
    return equations;
}

int GetRank(const VEQTYVMatrix& matrix) {
    constexpr double nothing = 1e-6;  // beside the largest singular value
    VEQTYVMatrix u, v;
    std::vector<double> values;
    matrix.FactorisationSVD(u, values, v);
    return static_cast<int>(std::ranges::count_if(values, [&](double s) { return s > nothing * values.front(); }));
}

void TraceTree(VEQDynRRTree& tree, const VEQDynPhysical& a, const VEQDynPhysical& b, const VEQTYV3Point& point) {
    Print("Equation Tree:\n", MeasureTreeTwists(tree, a, b, point));
    const VEQTYVMatrix loops = GetLoopEquations(tree);
    Print("Loop Equation: \n", loops);
    VEQTYVMatrix echelon = loops;
    VEQTYVArray<int> permutation;
    for (int row = 0; row < loops.GetNbRows(); ++row)
        permutation.Append(row);
    const int rank = VEQDynMathMatrixHelper::RowEchelonRank(echelon, permutation, 1e-6);
    Print("RowEchelon Loop Equation: \n", echelon);
    PrintOut("Rank of loop Equation Matrix is %d and should be %d.\n", rank, GetRank(loops));
    Print("kernel\n", loops.KernelSVD());
}

}  // namespace

void TraceMobility(const VEQDynPhysical& a, const VEQDynPhysical& b, const VEQTYV3Point& point,
                   const VEQTYVMatrix& motions, int nbMotions) {
    if (a.tree) TraceTree(*a.tree, a, b, point);
    if (b.tree && b.tree != a.tree) TraceTree(*b.tree, a, b, point);
    Print("\nCONSTRAINT EQUATION: \n", motions);
    PrintOut("rank = %d\n", nbMotions);
}
