#include <TYVDynamics/TYVDynJoint.h>
#include <TYVDynamics/TYVDynMessage.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>
#include <utility>

#include "Driver/VEQDynSolver.h"
#include "Frame/UnitScaling.h"
#include "Joint/Controllers/VEQDynKeyframedController.h"
#include "Joint/VEQDynJoint.h"
#include "Solvers/JointCoordinates/VEQDynMotionSolverImpSC.h"
#include "Solvers/JointCoordinates/VEQDynRRTree.h"
#include "Solvers/MotionStep.h"

// What the step of mechanisms in joint coordinates has besides: it is done again, shorter, when its result is too
// rough.

namespace {

/// Whether it belongs to a mechanism that cannot be put together, in steps of any length.
bool HasGivenUp(const VEQDynJoint& joint) {
    const auto hasGivenUp = [](const VEQDynPhysical& body) { return body.tree && body.tree->HasGivenUp(); };
    return hasGivenUp(joint.GetBodyA()) || hasGivenUp(joint.GetBodyB());
}

/// How far and how much a joint's frames are apart that its mechanism has to hold together.
struct JointError {
    VEQTYV3Vector offset, turn;

    bool Exceeds(double linear, double angular) const { return offset.Norm() > linear || turn.Norm() > angular; }
};

/// Of a joint that is made of others, the worst offset and the worst turn count. One that holds nothing has no error.
JointError MeasureError(const VEQDynJoint& joint) {
    JointError worst;
    const auto note = [](const VEQTYV3Vector& error, VEQTYV3Vector& largest) {
        if (error.SquareNorm() > largest.SquareNorm()) largest = error;
    };
    for (const auto& part : joint.GetElementaryJoints()) {
        const JointError error = MeasureError(*part);
        note(error.offset, worst.offset);
        note(error.turn, worst.turn);
    }
    if (joint.IsDecomposed() || !joint.HoldsPlaces()) return worst;
    double position[6];
    joint.GetRelativePosition(position);
    return {{position[0], position[1], position[2]}, {position[3], position[4], position[5]}};
}

}  // namespace

void VEQDynSolver::PrepareModel() {
    if (mechanisms_) mechanisms_->Prepare();
}

bool VEQDynSolver::SamplesMotion() const {
    return mechanisms_ && configuration_ && configuration_->samplingStep > 0.0;
}

/// In as many steps as it takes. The last two share the rest, so that none is far shorter than the others.
unsigned VEQDynSolver::SimulateSample() {
    constexpr double rounding = 1e-9;  // of a step
    const double end = GetTime() + std::min(configuration_->samplingStep, GetTimeLeftInRun());
    unsigned outcome = eDone;
    for (double left = end - GetTime(); left > 0.0 && !hasStopped_; left = end - GetTime()) {
        PlanSubsteps();
        const double nbSteps = left / substep_;
        if (nbSteps < 2.0 - rounding) substep_ = nbSteps > 1.0 + rounding ? 0.5 * left : left;
        PrepareControllers(1.0);
        outcome = std::max(outcome, Substep());
        if (substep_ == left && !hasStopped_) SetTime(end);
    }
    return outcome;
}

bool VEQDynSolver::CanShortenStep() const {
    return mechanisms_ && IsVariableTimeStepEnabled() && configuration_ &&
           substep_ > variableStep_.GetMinimum() * (1.0 + 1e-9);
}

/// Takes the step back and chooses a shorter one; false when the step holds.
bool VEQDynSolver::ShortenStep(TakenStep& step) {
    if (!CanShortenStep()) return false;
    formerContacts_.clear();
    detector_.SwapCollisions(formerContacts_);
    DetectCollisions();
    double share = 1.0;
    const bool hasFailed = step.GetStatus() == -1 && !mechanisms_->HasGivenUpAny();  // these need the host, not time
    if (hasFailed || IsSunkTooDeep() || HaveForcesJumped() || mechanisms_->IsLimitViolated()) {
        share = 0.1;
    } else if (step.GetStatus() == 1 || AreJointsOpen()) {
        share = 0.6;
    } else if (!stateEvents_.empty()) {
        MeasureStateEventsAtEnd();
        if (HasPassedStateEvent()) share = 0.55;
    }
    if (share == 1.0) {
        detector_.SwapCollisions(formerContacts_);  // the host wants to know what they have carried
        return false;
    }
    variableStep_.SetTimeStep(share * substep_);
    std::move(step).TakeBack();
    substep_ = outputStep_ = variableStep_.GetCurrent();
    return true;
}

bool VEQDynSolver::PreSolve(bool settle, bool velocities) {
    constexpr double settled = 0.001;
    if (settle) {
        double power = motionSolver_->MeasureMissingPower();
        for (double former = HUGE_VAL; power > settled && power < former;) {
            if (Simulate() != eDone) return false;
            former = std::exchange(power, motionSolver_->MeasureMissingPower());
        }
        if (power > settled) return false;
    }
    return !velocities || motionSolver_->PreSolveVelocities() == 0;
}

/// Forces let bodies sink in as much as they need; what counts is that they do not sink much more in one step. Those
/// that were too deep before do not leave any sooner in shorter steps.
bool VEQDynSolver::IsSunkTooDeep() const {
    const double ratio = detector_.GetMaxPenetrationRatio(configuration_->maxPenetrationDepth);
    const TYVDynCollisionModelType type = defaultModel_->GetType();
    const bool isForce = type == CollisionModelImpact || type == CollisionModelArea;
    return ratio > (isForce ? startPenetrationRatio_ + 0.5 : std::max(startPenetrationRatio_, 1.0));
}

/// Contacts that answer by forces have to be met and left gently.
bool VEQDynSolver::HaveForcesJumped() const {
    constexpr double largestFirstForce = 5000.0;  // in the host's units
    constexpr double shallow = 1e-3;              // share of the tolerance
    return std::ranges::any_of(rules_, [&](const auto& rule) {
        const VEQDynCollisionModel& model = *rule->GetCollisionModel();
        if (rule->GetType() != CollisionReaction ||
            (model.GetType() != CollisionModelImpact && model.GetType() != CollisionModelArea))
            return false;
        double depth = 0.0, area = 0.0;
        for (const auto& contact : detector_.GetCollisions()) {
            if (contact->GetCollisionRule() != rule.Get()) continue;
            depth = std::max(depth, contact->GetContactInfo().depth);
            area += contact->GetContactInfo().area;
        }
        const double tolerance = rule->GetEffectiveTolerance(configuration_->maxPenetrationDepth);
        const double former = rule->MaxResponseDepth(nullptr, nullptr, VEQDynCollisionRule::eHandedOver);
        if (former != 0.0) return depth == 0.0 && former > shallow * tolerance && former < tolerance;
        if (!(depth > 0.0)) return false;
        const double force = model.GetType() == CollisionModelImpact
                                 ? static_cast<const VEQDynImpactCollisionModel&>(model).stiffness * depth
                                 : static_cast<const VEQDynAreaCollisionModel&>(model).stiffness * depth * area;
        return FromImplForce(factory_, force) > largestFirstForce || depth > shallow * tolerance;
    });
}

bool VEQDynSolver::AreJointsOpen() const {
    if (!configuration_->daeOptionFlag) return false;
    return std::ranges::any_of(motionSolver_->GetJoints(), [&](const auto& joint) {
        return !HasGivenUp(*joint) &&
               MeasureError(*joint).Exceeds(configuration_->linearTolerance, configuration_->angularTolerance);
    });
}

// What the host hears of it

/// Of the contacts with which a step begins.
void VEQDynSolver::ReportPenetration(bool isNewModel) {
    if (!configuration_) return;
    startPenetrationRatio_ = detector_.GetMaxPenetrationRatio(configuration_->maxPenetrationDepth);
    if (!(startPenetrationRatio_ > 1.0)) return;
    char text[256];
    if (isNewModel) {
        std::snprintf(text, sizeof(text), "Clash At Init %.17g > maxdepttol( %.17g)", startPenetrationRatio_,
                      FromImplDistance(factory_, configuration_->maxPenetrationDepth));
        SendMessage(TYVDynMessageLevel_WARNING, TYVDynMessageID_BAD_INPUT_CLASH_AT_INIT, text, nullptr);
    } else {
        std::snprintf(text, sizeof(text),
                      "Penetration is too big   %.17gtry to reduce speed,force or timestep or increase the penetration "
                      "tolerance.",
                      startPenetrationRatio_);
        SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_PENETRATION_DEPTH_GT_MAX, text,
                    &startPenetrationRatio_);
    }
}

void VEQDynSolver::ReportTolerances() {
    for (const auto& joint : motionSolver_->GetJoints()) {
        const auto [offset, turn] = MeasureError(*joint);
        largestLinearError_ = std::max(largestLinearError_, offset.Norm());
        largestAngularError_ = std::max(largestAngularError_, turn.Norm());
        if (configuration_ && configuration_->daeOptionFlag) ReportTolerances(*joint);
    }
}

void VEQDynSolver::ReportTolerances(const VEQDynJoint& joint) {
    if (!configuration_ || !IsMessageLevelActive(TYVDynMessageLevel_ERROR)) return;
    const auto [offset, turn] = MeasureError(joint);
    TYVDynJointError error = {};
    for (const int i : {0, 1, 2}) {
        error.errors[i] = FromImplDistance(factory_, offset[i]);
        error.errors[3 + i] = turn[i];
    }
    error.isLinearBroken = offset.Norm() > configuration_->linearTolerance;
    error.isAngularBroken = turn.Norm() > configuration_->angularTolerance;
    error.joint = static_cast<TYVDynJoint*>(joint.GetPublicObject());
    const auto report = [&](const char* kind, const double* e) {
        char numbers[96];
        std::snprintf(numbers, sizeof(numbers), "%.17g, %.17g, %.17g", e[0], e[1], e[2]);
        const std::string name = error.joint ? joint.GetUniqueStringId().GetText() : "";
        SendMessage(TYVDynMessageLevel_ERROR, TYVDynMessageID_SOLVER_JOINT_BREAK_AFTER_RUN,
                    ("This joint " + name + " break the " + kind + " tolerance. " + numbers).c_str(), &error);
    };
    if (error.isLinearBroken) report("linear", error.errors);
    if (error.isAngularBroken) report("angular", error.errors + 3);
}

bool VEQDynSolver::IsBroken(const VEQDynJoint& joint, double size) const {
    constexpr double misfit = 1e-3, tilt = 1e-2;  // far more than what rounded coordinates do
    return MeasureError(joint).Exceeds(std::max(configuration_ ? configuration_->linearTolerance : 0.0, misfit * size),
                                       std::max(configuration_ ? configuration_->angularTolerance : 0.0, tilt));
}
