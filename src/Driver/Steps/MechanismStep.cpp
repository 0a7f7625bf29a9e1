/*
 * Holds what steps in joint coordinates share: the first trial with its messages about depth, and
 * the exchange of contacts around a trial. TryFirst() sets the marks that later trials are
 * compared with, namely the events' values, the worst depth and the refusal by a host's detector.
 * LookForContacts() then puts contacts at the trial's end in place of those it was solved with,
 * and RestoreContacts() brings these back when the trial is good.
 */
#include "Driver/Steps/MechanismStep.h"

#include <cstdio>
#include <utility>

#include "Driver/Steps/StateEvents.h"
#include "Driver/VEQDynSolver.h"
#include "Frame/HostMessages.h"
#include "Frame/UnitScaling.h"

namespace {

std::string AddNames(const char* text, const VEQDynCollision& contact) {
    return AddName(AddName(text, *contact.GetCollidableA()), *contact.GetCollidableB());
}

}  // namespace

MechanismStep::MechanismStep(VEQDynSolver& solver, VEQDynMotionSolverImpSC& mechanisms)
    : StepInParts(solver),
      mechanisms_(mechanisms),
      configuration_(solver.GetConfiguration()),
      detector_(solver.GetCollisionDetection()),
      events_(solver.GetStateEvents()) {}

// Events are measured before the trial, since their values at the start decide later whether they
// have passed 0. Without a configuration there is no permitted depth, and the ratio keeps its
// former value.
TakenStep MechanismStep::TryFirst(double h, bool mayGoBack) {
    events_.Await();
    const bool isNewModel = solver_.HasModelChanged();
    TakenStep step = solver_.TryStep(h, mayGoBack);
    wasRefused_ = solver_.GetHostDetectors().HaveRefused();
    if (configuration_) {
        const double tolerance = configuration_->maxPenetrationDepth;
        const auto worst = detector_.FindWorstPenetration(tolerance);
        startPenetrationRatio_ = worst.ratio;
        // In a changed model the worst pair is reported whenever its ratio exceeds 1: a depth of 3
        // where 2 is permitted gives 1.5. Otherwise FindNews() decides whether there is anything
        // to tell.
        if (isNewModel) {
            if (worst.ratio > 1.0) ReportClash(*worst.contact);
        } else if (const auto news = solver_.GetDeepPairs().FindNews(detector_, tolerance); news.contact) {
            ReportPenetration(news);
        }
    }
    return step;
}

// Prints `startPenetrationRatio_`, which therefore has to be set before. The ratio has no unit;
// the tolerance is converted to the host's.
void MechanismStep::ReportClash(const VEQDynCollision& worst) const {
    char text[512];
    std::snprintf(text, sizeof(text), "Clash At Init %.17g > maxdepttol( %.17g)", startPenetrationRatio_,
                  FromImplDistance(solver_.GetFactory(), configuration_->maxPenetrationDepth));
    solver_.SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_BAD_INPUT_CLASH_AT_INIT,
                        AddNames(text, worst).c_str(), nullptr);
}

void MechanismStep::ReportPenetration(const VEQDynCollisionDetection::Penetration& worst) const {
    char text[512];
    std::snprintf(text, sizeof(text),
                  "Penetration is too big   %.17g try to reduce speed,force or timestep or increase the penetration "
                  "tolerance. Two bodies are %g deep in each other, that many times as far as they may",
                  worst.ratio, FromImplDistance(solver_.GetFactory(), worst.contact->GetContactInfo().depth));
    // The ratio goes along as a number too, so that the host need not read it out of the text.
    SendData(solver_, TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_PENETRATION_DEPTH_GT_MAX,
             AddNames(text, *worst.contact), std::make_shared<double>(worst.ratio));
}

void MechanismStep::Keep(TakenStep step) {
    StepInParts::Keep(std::move(step));
    solver_.GetJointErrors().NoteStep();
}

// Emptied before the swap, so that the detector starts with no contacts and the old ones are kept
// here.
void MechanismStep::LookForContacts() {
    formerContacts_.clear();
    detector_.SwapCollisions(formerContacts_);
    solver_.DetectCollisions();
}

// A swap as well: the contacts found at the end of the trial now lie in `formerContacts_` until
// the next search clears them. A second call would undo the first.
void MechanismStep::RestoreContacts() {
    detector_.SwapCollisions(formerContacts_);
}
