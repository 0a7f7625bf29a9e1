#include "Joint/Curves/PointGuide.h"

#include "Driver/VEQDynSolver.h"
#include "Joint/VEQDynJoint.h"
#include "Solvers/VEQDynMotionSolverImp.h"

void ReportNewGuide(const VEQDynJoint& joint) {
    if (VEQDynSolver* solver = joint.GetSolver()) solver->GetMotionSolver().SetModified(true);
    joint.WakeBodies();
}
