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
        const auto worst = detector_.FindWorstPenetration(configuration_->maxPenetrationDepth);
        startPenetrationRatio_ = worst.ratio;
        if (worst.ratio > 1.0) ReportPenetration(*worst.contact, isNewModel);
    }
    return step;
}

void MechanismStep::ReportPenetration(const VEQDynCollision& worst, bool isNewModel) const {
    const auto toHost = [this](double length) { return FromImplDistance(solver_.GetFactory(), length); };
    const auto addNames = [&](const char* text) {
        return AddName(AddName(text, *worst.GetCollidableA()), *worst.GetCollidableB());
    };
    char text[512];
    if (isNewModel) {
        std::snprintf(text, sizeof(text), "Clash At Init %.17g > maxdepttol( %.17g)", startPenetrationRatio_,
                      toHost(configuration_->maxPenetrationDepth));
        solver_.SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_BAD_INPUT_CLASH_AT_INIT, addNames(text).c_str(),
                            nullptr);
    } else {
        std::snprintf(
            text, sizeof(text),
            "Penetration is too big   %.17g try to reduce speed,force or timestep or increase the penetration "
            "tolerance. Two bodies are %g deep in each other, that many times as far as they may",
            startPenetrationRatio_, toHost(worst.GetContactInfo().depth));
        SendData(solver_, TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_PENETRATION_DEPTH_GT_MAX, addNames(text),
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
