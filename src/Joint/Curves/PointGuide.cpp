/*
 * Notifies the solver, if there is one, and wakes the bodies.
 */
#include "Joint/Curves/PointGuide.h"

#include "Joint/VEQDynJoint.h"
#include "Model/Simulation.h"

void ReportNewGuide(const VEQDynJoint& joint) {
    if (Simulation* solver = joint.GetSolver()) solver->JointsHaveChanged();
    joint.WakeBodies();
}
