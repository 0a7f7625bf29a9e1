#include "Driver/Steps/MechanismStep.h"

#include <cstdio>
#include <utility>

#include "Driver/Steps/StateEvents.h"
#include "Driver/VEQDynSolver.h"
#include "Frame/HostMessages.h"
#include "Frame/UnitScaling.h"

MechanismStep::MechanismStep(VEQDynSolver& solver, VEQDynMotionSolverImpSC& mechanisms)
    : StepInParts(solver),
      mechanisms_(mechanisms),
      configuration_(solver.GetConfiguration()),
      detector_(solver.GetCollisionDetection()),
      events_(solver.GetStateEvents()) {}

TakenStep MechanismStep::TryFirst(double h, bool mayGoBack) {
    events_.Await();
    const bool isNewModel = solver_.HasModelChanged();
    TakenStep step = solver_.TryStep(h, mayGoBack);
    wasRefused_ = solver_.GetHostDetectors().HaveRefused();
    if (configuration_) {
        startPenetrationRatio_ = detector_.GetMaxPenetrationRatio(configuration_->maxPenetrationDepth);
        if (startPenetrationRatio_ > 1.0) ReportPenetration(isNewModel);
    }
    return step;
}

void MechanismStep::ReportPenetration(bool isNewModel) const {
    char text[256];
    if (isNewModel) {
        std::snprintf(text, sizeof(text), "Clash At Init %.17g > maxdepttol( %.17g)", startPenetrationRatio_,
                      FromImplDistance(solver_.GetFactory(), configuration_->maxPenetrationDepth));
        solver_.SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_BAD_INPUT_CLASH_AT_INIT, text, nullptr);
    } else {
        std::snprintf(text, sizeof(text),
                      "Penetration is too big   %.17gtry to reduce speed,force or timestep or increase the penetration "
                      "tolerance.",
                      startPenetrationRatio_);
        SendData(solver_, TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_PENETRATION_DEPTH_GT_MAX, text,
                 std::make_shared<double>(startPenetrationRatio_));
    }
}

void MechanismStep::Accept(TakenStep step) {
    StepInParts::Accept(std::move(step));
    solver_.GetJointErrors().NoteStep();
}

void MechanismStep::LookForContacts() {
    formerContacts_.clear();
    detector_.SwapCollisions(formerContacts_);
    solver_.DetectCollisions();
}

void MechanismStep::RestoreContacts() {
    detector_.SwapCollisions(formerContacts_);
}
