#include "Driver/VEQDynSolver.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"
#include "tests/Host/Scene.h"
#include "tests/Support/CheckEquations.h"

namespace {

/// Holds the equations of every mechanism that any test of this program moves against central differences.
void CheckEquations(TYVDynSolver& solver) {
    VEQDynSolver& implementation = solver.GetTYVDynSolverImpl();
    if (!implementation.IsInJointCoordinates()) return;
    for (const auto& tree : static_cast<VEQDynMotionSolverImpSC&>(implementation.GetMotionSolver()).GetTrees())
        EquationsCheck(*tree).RunBriefly();
}

[[maybe_unused]] const bool isInspected = (Scene::inspect = CheckEquations);

}  // namespace
